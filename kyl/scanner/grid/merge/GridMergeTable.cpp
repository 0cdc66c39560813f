/*
 * Merges a new grid with those whose boxes lie near it. Each grid gets a Party, whose stencil and
 * merged copies hold the outcome until Apply writes it back, while the sliver transfer moves cells
 * at once. The order matters: mark the overlap, share it out, average, apply.
 */
#include "kyl/scanner/grid/merge/GridMergeTable.h"

#include "kyl/scanner/grid/merge/MergeHexGrids_internal.h"

namespace kyl {

using namespace MergeHexGrids;

namespace {

// The transfer adds cells to the new grid and takes some out of the old ones, so the overlap is
// marked afresh afterwards.
void TransferSlivers(Party& newer, std::span<Party> older, const GridOptions& options) {
    for (Party& old : older) {
        MajorityFilter(old.Stencil);
        TransferCells(old, newer, options);
    }
    MarkOverlap(newer, older, options);
}

void ShareOut(Party& newer, std::span<Party> older, const GridOptions& options) {
    MajorityFilter(newer.Stencil);
    for (Party& old : older) MajorityFilter(old.Stencil);
    ResolveBorders(newer, older, options);
    for (Party& old : older) {
        MirrorStencil(old, newer);
        ClearMixedMarks(old.Stencil, options);
        if (options.BorderRadius > 0) CoverCracks(old, newer, options);
    }
}

// All heights are read before any is changed.
void AverageHeights(Party& newer, std::span<Party> older, const GridOptions& options) {
    for (Party& old : older) {
        CalculateUpdatedCells(newer, old, options);
        MergeCells(old, newer, options);
        MergeBorderProjection(old, newer.Grid, options);
    }
    // A projection that fits starts again from the cell's own height and replaces its merged copy,
    // so of several older grids the last one wins.
    for (const Party& old : older) MergeBorderProjection(newer, old.Grid, options);
}

// ApplyMergedCells looks its cells up unchecked, so they must still exist, and it records the
// Moves that SmoothSeams spreads.
void Apply(Party& party, const GridOptions& options) {
    ApplyMergedCells(party);
    ApplyWhereToInsert(party);
    SmoothSeams(party, options);
}

}  // namespace

void GridMergeTable::SetAlreadyMergedGrids(const Collection::TableSimpleOf<GridHex>& table) {
    m_Grids.assign(table.begin(), table.end());
    updatedGrids.resize(m_Grids.size());
}

void GridMergeTable::MergeInto(GridHex& grid) {
    std::vector<std::size_t> overlappingIndices;
    const Data::Primitive::GOrientedBBox within = grid.box.Grown(m_Options.MaxMergingDist);
    for (std::size_t k = 0; k < m_Grids.size(); ++k)
        if (within.Intersects(m_Grids[k]->box)) overlappingIndices.push_back(k);
    m_Grids.push_back(&grid);
    updatedGrids.resize(m_Grids.size());
    if (overlappingIndices.empty()) {
        // The first grid of all gets 0; a second one far from it gets 1.
        updatedGrids.back() = m_Grids.size() > 1;
        return;
    }

    Party newer{grid};
    std::vector<Party> older;
    older.reserve(overlappingIndices.size());
    for (const std::size_t k : overlappingIndices) older.push_back({*m_Grids[k]});

    MarkOverlap(newer, older, m_Options);
    if (m_Options.TransferDepth != 0) TransferSlivers(newer, older, m_Options);
    ShareOut(newer, older, m_Options);
    AverageHeights(newer, older, m_Options);
    for (std::size_t k = 0; k < older.size(); ++k) {
        Apply(older[k], m_Options);
        // A flag set by an earlier merge stays set.
        updatedGrids[overlappingIndices[k]] |= older[k].IsChanged;
    }
    Apply(newer, m_Options);
    updatedGrids.back() |= newer.IsChanged;
}

}  // namespace kyl
