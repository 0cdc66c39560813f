// A breadth-first search counts the rings of an old grid outwards from the edge of what it yields. Where it gets one
// ring farther than the depth, the grid is wide, and this news is handed back inwards. The rest is a sliver: it is
// sampled on the new grid's lattice, and taken out of the old one.
#include <utility>

#include "kyl/scanner/grid/merge/MergeHexGrids_internal.h"
#include "kyl/scanner/grid/merge/RasterizeRows_internal.h"

namespace kyl::MergeHexGrids {

namespace {

// Returns the last ring reached. Of the marked cells, it enters only those that touch the rest of the grid.
int PropagateDistance(GridStencil<int>& rings, const Marks& stencil, const GridHex& grid, int ringCount) {
    const auto mayEnter = [&](GPoint2DIndex c) {
        const auto isUnmarked = [&](GPoint2DIndex step) { return !stencil.Find(c + step) && grid.Find(c + step); };
        return grid.FindValid(c) && (!stencil.Find(c) || std::ranges::any_of(HexNeighbours, isUnmarked));
    };
    std::vector<GPoint2DIndex> front;
    rings.ForEach([&](GPoint2DIndex c, int) { front.push_back(c); });
    int reached = 0;
    while (reached < ringCount) {
        for (const GPoint2DIndex from : std::exchange(front, {})) {
            for (const GPoint2DIndex step : HexNeighbours) {
                if (rings.Find(from + step) || !mayEnter(from + step)) continue;
                *rings.GetOrCreate(from + step) = reached + 1;
                front.push_back(from + step);
            }
        }
        if (front.empty()) break;
        ++reached;
    }
    return reached;
}

void SpreadFarRing(GridStencil<int>& rings, int far) {
    for (int pass = 0; pass < far; ++pass) {
        rings.ForEach([&](GPoint2DIndex c, int ring) {
            if (ring != far) return;
            for (const GPoint2DIndex step : HexNeighbours)
                if (int* const beside = rings.Find(c + step); beside && *beside != 0) *beside = far;
        });
    }
}

// The sample is in the target's skewed frame. A cell that exists stays as it is.
bool TransferCellSample(Party& target, const PointWithScore& sample, GPoint2DIndex c, std::uint8_t state) {
    if (target.Grid.Find(c)) return false;
    *target.Grid.GetOrCreate(c) = {
        .normal = {}, .height = float(sample.point.z), .score = sample.score, .state = state};
    target.Grid.box.Update(target.Grid.CellPoint(c));  // or later grids would miss the cell
    target.IsChanged = true;
    return true;
}

void TransferByRasterizing(const GridHex& source, const Marks& band, Party& target, const GridOptions& options) {
    std::uint8_t transferState = GridCellHex::Written;
    const auto select = [&](const GridHex::LatticeTriangle& tri) {
        const auto isSeam = [&](GPoint2DIndex c) { return source.Find(c)->state == GridCellHex::Seam; };
        transferState = std::ranges::any_of(tri, isSeam) ? GridCellHex::Seam : GridCellHex::Written;
        return band.Find(tri[0]) || band.Find(tri[1]) || band.Find(tri[2]);
    };
    TriangleLambda interpolator(target.Grid, [&](const PointWithScore& sample, GPoint2DIndex c) {
        return TransferCellSample(target, sample, c, transferState);
    });
    RasterizeRows(source, band, interpolator, options.MaxTriangleFactor, select,
                  [&] { interpolator.Rasterize(/*fillEmpty=*/false); });
}

// For a cell at the rim, whose counterpart no triangle covers.
void TransferByProjection(const GridHex& source, GPoint2DIndex c, Party& target) {
    const SkewCoorSys& frame = target.Grid.frame;
    const GPointDouble skewed = frame.worldToSkew * source.CellPoint(c);
    const GPoint2DIndex at = GridHex::PointToCell(skewed);
    GridHex::LatticeTriangle tri{{c, {c.i + 1, c.j}, {c.i, c.j - 1}}};
    if (!GridHex::IsInReach(skewed) || target.Grid.Find(at) || !source.CompleteTriangle(tri)) return;
    PointWithScore foot;
    if (!target.Grid.ProjectOnTri(frame.skewToWorld * GPointDouble(at.i, at.j, 0.0), source, tri, foot)) return;
    foot.point *= frame.worldToSkew;
    TransferCellSample(target, foot, at, source.Find(c)->state);
}

void RemoveTransferredCell(Party& old, GPoint2DIndex c) {
    old.Stencil.Remove(c);
    old.Grid.Remove(c);
    old.IsChanged = true;
}

}  // namespace

Marks ComputeTransferBand(const GridHex& grid, const Marks& stencil, int depth) {
    GridStencil<int> rings;
    stencil.ForEach([&](GPoint2DIndex c, WhereToInsert mark) {
        if (mark == Yield && !stencil.IsSurrounded(c)) rings.GetOrCreate(c);
    });
    const int far = std::min(depth, GridHex::Reach) + 1;
    if (PropagateDistance(rings, stencil, grid, far) == far) SpreadFarRing(rings, far);

    const auto isInBand = [&](GPoint2DIndex c) {
        const int* const ring = rings.Find(c);
        return ring && *ring != 0 && *ring != far;
    };
    Marks band;
    rings.ForEach([&](GPoint2DIndex c, int ring) {
        if (isInBand(c)) {
            *band.GetOrCreate(c) = Yield;
        } else if (ring == 0 &&
                   std::ranges::any_of(HexNeighbours, [&](GPoint2DIndex step) { return isInBand(c + step); })) {
            *band.GetOrCreate(c) = BesideBand;
        }
    });
    return band;
}

void TransferCells(Party& old, Party& newer, const GridOptions& options) {
    const Marks band = ComputeTransferBand(old.Grid, old.Stencil, options.TransferDepth);
    TransferByRasterizing(old.Grid, band, newer, options);
    band.ForEach([&](GPoint2DIndex c, WhereToInsert) { TransferByProjection(old.Grid, c, newer); });
    band.ForEach([&](GPoint2DIndex c, WhereToInsert mark) {
        if (mark != BesideBand) RemoveTransferredCell(old, c);
    });
}

}  // namespace kyl::MergeHexGrids
