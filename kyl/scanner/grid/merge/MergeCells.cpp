// In the overlap each grid moves to the mean of both, weighed by their merge qualities. That leaves a step where the
// overlap ends and a grid goes on with its own heights; Laplacian smoothing of the cells' moves spreads it, one ring
// farther with each pass.
#include "kyl/scanner/grid/merge/MergeHexGrids_internal.h"
#include "kyl/scanner/grid/merge/RasterizeRows_internal.h"

namespace kyl::MergeHexGrids {

namespace {

// The sample is in the party's skewed frame.
bool MergeIntoCopy(Party& party, const PointWithScore& sample, GPoint2DIndex c, const GridOptions& options) {
    const GridCellHex* const cell = party.Grid.Find(c);
    if (!cell || !(std::abs(cell->height - sample.point.z) <= options.MaxMergingDist)) return false;
    (*party.MergedCells.GetOrCreate(c) = *cell).Merge(sample);
    return true;
}

auto MergeCellSample(Party& target, const GridOptions& options) {  // a cell takes the first sample that fits
    return [&](const PointWithScore& sample, GPoint2DIndex c) {
        return !target.MergedCells.Find(c) && MergeIntoCopy(target, sample, c, options);
    };
}

auto MarkedButNotAllKept(const Marks& stencil) {
    return [&](const GridHex::LatticeTriangle& tri) {
        const WhereToInsert *const a = stencil.Find(tri[0]), *const b = stencil.Find(tri[1]),
                                   *const c = stencil.Find(tri[2]);
        return a && b && c && std::max({*a, *b, *c}) > Keep;
    };
}

// The cells that are smoothed from pass 0 on.
GridStencil<int> SeedSmoothing(const Marks& stencil) {
    GridStencil<int> firstPasses;
    stencil.ForEach([&](GPoint2DIndex c, WhereToInsert mark) {
        if (mark == InnerBorder || (mark == InnerBorderSeam && !stencil.IsSurrounded(c))) firstPasses.GetOrCreate(c);
    });
    return firstPasses;
}

// Smooths how far the merge has moved the cells, and not the heights, which would round an edge off with each merge
// that ends there. False for a cell that has to stay: on a seam, at the rim, or beside a step.
bool SmoothCellHeight(Party& party, GPoint2DIndex c, double factor) {
    const GridHex& grid = party.Grid;
    GridCellHex* const cell = party.Grid.Find(c);
    if (!cell || cell->state == GridCellHex::Excluded || cell->state == GridCellHex::Seam || !grid.IsSurrounded(c))
        return false;
    const GPointDouble centre = grid.CellPoint(c);
    GPointDouble previous = grid.CellPoint(c + HexNeighbours.back());
    double sum = 0.0;
    for (const GPoint2DIndex step : HexNeighbours) {
        const GPointDouble next = grid.CellPoint(c + step);
        if (!IsSmallTriangle(centre, previous, next, grid.cellSize * grid.cellSize, factor)) return false;
        if (const double* const move = party.Moves.Find(c + step)) sum += *move;
        previous = next;
    }
    double& move = *party.Moves.GetOrCreate(c);
    const double change = 0.5 * (sum / 6.0 - move);
    move += change;
    cell->height = float(cell->height + change);
    return true;
}

}  // namespace

void CalculateUpdatedCells(const Party& source, Party& target, const GridOptions& options) {
    TriangleLambdaVerify interpolator(target.Grid, MergeCellSample(target, options), target.Stencil);
    RasterizeRows(source.Grid, source.Stencil, interpolator, options.MaxTriangleFactor,
                  MarkedButNotAllKept(source.Stencil), [&] { interpolator.RasterizeVerified(/*fillEmpty=*/false); });
}

void MergeCells(const Party& source, Party& target, const GridOptions& options) {
    TriangleLambda interpolator(target.Grid, MergeCellSample(target, options));
    RasterizeRows(source.Grid, source.Stencil, interpolator, options.MaxTriangleFactor,
                  MarkedButNotAllKept(source.Stencil), [&] { interpolator.Rasterize(/*fillEmpty=*/false); });
}

void MergeBorderProjection(Party& party, const GridHex& other, const GridOptions& options) {
    party.Stencil.ForEach([&](GPoint2DIndex c, WhereToInsert) {
        PointWithScore foot;
        if (!other.ProjectOnBorder(party.Grid.CellPoint(c), party.Grid, foot, options.MaxTriangleFactor)) return;
        foot.point *= party.Grid.frame.worldToSkew;
        MergeIntoCopy(party, foot, c, options);
    });
}

void ApplyMergedCells(Party& party) {
    party.MergedCells.ForEach([&](GPoint2DIndex c, const GridCellHex& merged) {
        GridCellHex& cell = *party.Grid.Find(c);
        *party.Moves.GetOrCreate(c) = double(merged.height) - cell.height;
        cell = merged;
        party.IsChanged = true;
    });
}

void SmoothSeams(Party& party, const GridOptions& options) {
    GridStencil<int> firstPasses = SeedSmoothing(party.Stencil);
    for (int pass = 0; pass < options.SmoothingFactor; ++pass) {
        firstPasses.ForEach([&](GPoint2DIndex c, int firstPass) {
            if (firstPass > pass || !SmoothCellHeight(party, c, options.MaxTriangleFactor)) return;
            for (const GPoint2DIndex step : HexNeighbours)
                if (!firstPasses.Find(c + step)) *firstPasses.GetOrCreate(c + step) = pass + 1;
        });
    }
}

}  // namespace kyl::MergeHexGrids
