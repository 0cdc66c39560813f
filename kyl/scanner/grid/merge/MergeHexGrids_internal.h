// The steps of GridMergeTable::MergeInto.
#pragma once

#include <span>

#include "kyl/scanner/grid/GridHex.h"
#include "kyl/scanner/grid/GridOptions.h"
#include "kyl/scanner/grid/merge/GridStencil.h"

namespace kyl::MergeHexGrids {

using Scanner::GridOptions;

// A grid while it takes part in a merge.
struct Party {
    GridHex& Grid;
    Marks Stencil = {};                         // only where it has cells
    GridStencil<GridCellHex> MergedCells = {};  // copies of cells, averaged with another grid
    GridStencil<double> Moves = {};             // by how much this merge has raised the cells
    bool IsChanged = false;
};

// ---- Who keeps what (MergeMarks.cpp)
// Marks the cells that another grid has too: Yield where that one has the better incidence, else Keep.
void MarkOverlap(Party& newer, std::span<Party> older, const GridOptions& options);
void MajorityFilter(Marks& stencil);  // of Yield and Keep; a tie keeps
// Near the border of the overlap, the grid that goes on there keeps its cells, whatever its scores.
void ResolveBorders(Party& newer, std::span<Party> older, const GridOptions& options);
void SpreadBorderMarks(Marks& stencil, const Marks& borderMarks, const GridOptions& options);
void ClearMixedMarks(Marks& stencil, const GridOptions& options);  // makes a seam where opposite marks meet
void MirrorStencil(Party& old, const Party& newer);                // the new grid has the last word
// Where a seam is too narrow for the two lattices to overlap, the old grid keeps a ring more.
void CoverCracks(Party& old, const Party& newer, const GridOptions& options);
void ApplyWhereToInsert(Party& party);

// ---- Heights (MergeCells.cpp)
// Both average the surface that the source gives away into the target's MergedCells; the first only at its marks.
void CalculateUpdatedCells(const Party& source, Party& target, const GridOptions& options);
void MergeCells(const Party& source, Party& target, const GridOptions& options);
// Averages each marked cell with its projection on the other grid, which reaches the rim of that one too.
void MergeBorderProjection(Party& party, const GridHex& other, const GridOptions& options);
void ApplyMergedCells(Party& party);
void SmoothSeams(Party& party, const GridOptions& options);  // from the inner borders on

// ---- Slivers (CellTransfer.cpp)
// What would be left of the grid beside the cells it yields, where that is no more than so many rings wide: Yield for
// those cells, and BesideBand for the yielding ones next to them.
Marks ComputeTransferBand(const GridHex& grid, const Marks& stencil, int depth);
void TransferCells(Party& old, Party& newer, const GridOptions& options);  // moves that band

}  // namespace kyl::MergeHexGrids
