// Walks through the cloud's octree for the grid of ground heights. A cell of the octree is skipped when its bottom lies
// too high to matter to any cell of the grid below it.
#include <algorithm>
#include <cmath>
#include <set>

#include "kyl/algo/surveying/ground/GroundWalks_internal.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/solver/MeanPlane.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Algo::Surveying {

using namespace Partition::Selection;

namespace {

constexpr int WidestTestedSpan = 2;  // a wider cell of the octree is opened sooner than its nodes are read

double BottomOf(const VoxOcExplo3D& cell) { return cell.centre.z - cell.size / 2.0; }

// Whether the test may hold for a corner of some cell of the grid that lies under a cell of the octree.
template <class Test>
bool MayHoldUnder(const SelPrcGroundGrid& grid, const VoxOcExplo3D& cell, const Test& test) {
    // A cell without a voxel, or clear of the grid's box, fails whatever the test, so callers must
    // count its points themselves if they need to.
    if (!cell.voxel || !grid.TouchesBox(cell)) return false;
    const double h = cell.size / 2.0;
    const GridIndex low = grid.NearestCell(cell.centre.x - h, cell.centre.y - h);
    const GridIndex high = grid.NearestCell(cell.centre.x + h, cell.centre.y + h);
    // Answering true without testing is the cautious choice: it costs a further descent but can't
    // lose a point.
    if (std::max(high.i - low.i, high.j - low.j) > WidestTestedSpan) return true;
    // The far corners of the last cell count too, hence the + 1: cells 3 to 4 have corners 3 to 5,
    // which makes nine tests if both directions span as much.
    for (int i = low.i; i <= high.i + 1; ++i)
        for (int j = low.j; j <= high.j + 1; ++j)
            if (test({i, j})) return true;
    return false;
}

// Appends the points in a cube.
struct SelPrcGroundNoise : SelectProc3D {
    // The centre and half size must be set before the walk, as both decide which cells are opened.
    GPointDouble m_Centre;
    double m_HalfSize = 0.0;
    std::vector<GPointDouble> m_Points;

    bool IsWithin(const GPointDouble& p, double reach) const {
        const GVector3 d = p - m_Centre;
        return std::abs(d.x) <= reach && std::abs(d.y) <= reach && std::abs(d.z) <= reach;
    }
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const {
        // Two cubes meet if their centres are no further apart on each axis than their half sizes
        // together. With a half size of 0.5, a cell 4 wide is opened up to 2.5 away.
        return IsWithin(cell->centre, m_HalfSize + cell->size / 2.0) ? SelProc_VoxExplore : SelProc_VoxAllOut;
    }
    SelProc_CompSelectedOutput CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) {
        if (const GPointDouble p = WorldPosition({point, subset}); IsWithin(p, m_HalfSize)) m_Points.push_back(p);
        return SelProc_CompIgnore;
    }
};

}  // namespace

SelPrcLowestPoints::SelPrcLowestPoints(const SelPrcGroundGrid& grid)
    : m_Points(grid.m_Nodes.size()), m_Heights(grid.m_ColumnCount, grid.m_RowCount), m_Grid(grid) {}

void SelPrcLowestPoints::Walk(const VoxOcExplo3D& root) { Select(root, *this); }

// Heights start out infinite, so everything above an empty place is opened. The lower the points
// found so far, the more is skipped: with 12 as the lowest height at all corners tested, a cell
// centred at 14 is skipped if its size is 2 (bottom 13), but opened if it is 6 (bottom 11).
SelProc_VoxSelectedOutput SelPrcLowestPoints::VoxSelected(VoxOcExplo3D* cell) const {
    const auto mayBeLowered = [&](GridIndex at) { return m_Heights.At(at.i, at.j) > BottomOf(*cell); };
    return MayHoldUnder(m_Grid, *cell, mayBeLowered) ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcLowestPoints::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) {
    const GPointDouble p = WorldPosition({point, subset});
    if (!m_Grid.IsInBox(p) || m_Grid.IsExcluded(point)) return SelProc_CompIgnore;
    const GridIndex cell = m_Grid.NearestCell(p.x, p.y);
    // Height and point change together, so that they describe the same point. Of equally low
    // points, the first one met stays.
    if (double& lowest = m_Heights.At(cell.i, cell.j); p.z < lowest) {
        lowest = p.z;
        m_Points[m_Grid.Offset(cell)] = {point, subset};
    }
    return SelProc_CompIgnore;
}

void SelPrcGroundCellExtract::Walk(const VoxOcExplo3D& root) { Select(root, *this); }

SelProc_VoxSelectedOutput SelPrcGroundCellExtract::VoxSelected(VoxOcExplo3D* cell) {
    const auto reachesCell = [&, bottom = BottomOf(*cell)](GridIndex at) {
        const GroundCellRecord* const record = m_Grid.Node(at).Record;
        return record && record->m_Threshold >= bottom;
    };
    // Points above the ground or outside the grid may lie at any height, so nothing can be skipped
    // once either kind is wanted.
    if (m_Wanted.Above || m_Wanted.Other || MayHoldUnder(m_Grid, *cell, reachesCell)) return SelProc_VoxExplore;
    // Skipped points are counted in one go, since CompSelected, which counts the others singly,
    // won't see them.
    if (cell->voxel) m_Progress.Progress(cell->voxel->GetPointCount(), ProgressMode::Increment);
    return SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcGroundCellExtract::CompSelected(void* element, const GCloudSubset* subset,
                                                                 SelectedComp*) {
    m_Progress.Progress(1, ProgressMode::Increment);
    const LightSelectedComp point{element, subset};
    const GPointDouble p = WorldPosition(point);
    if (!m_Grid.IsInBox(p) || m_Grid.IsExcluded(element)) {
        if (m_Wanted.Other) m_OtherTable.New(point);
        return SelProc_CompIgnore;
    }
    // The record is used unchecked below, so IsGround may hold only for a cell whose node has one.
    // It receives its points even if no table of ground is wanted.
    if (const GridIndex cell = m_Grid.NearestCell(p.x, p.y); m_Grid.IsGround(cell, p)) {
        m_Grid.Node(cell).Record->m_Points.push_back(point);
        if (m_Wanted.Ground) m_GroundTable.New(point);
    } else if (m_Wanted.Above) {
        m_AboveTable.New(point);
    }
    return SelProc_CompIgnore;
}

// Fits a plane to the corners and the cloud's points around the middle of the cell, then sums the
// squared distances from it. The sum is left undivided beside the count, so results of several
// cells can be added up before averaging.
CellNoise MeasureCellNoise(const SelPrcGroundGrid& grid, GridIndex cell, bool byDefiningPoints,
                           const VoxOcExplo3D& root) {
    SelPrcGroundNoise cube;
    GBBox corners;
    for (const GridIndex at : SelPrcGroundGrid::Corners(cell)) {
        const GroundNode& node = grid.Node(at);
        cube.m_Points.push_back(byDefiningPoints ? node.DefiningPoint() : node.Position);
        corners.Update(cube.m_Points.back());
    }
    cube.m_Centre = corners.GetCenter();
    // The cube is one step wide in height too, so points more than half a step above or below the
    // middle of the corners stay out.
    cube.m_HalfSize = grid.m_Step / 2.0;
    Select(root, cube);

    Data::Feature::FPlane plane;
    Math::Utility::MeanPlane(cube.m_Points, plane);
    std::set<GPointDouble> places;  // four will do: a cell may hold millions of points
    for (std::size_t i = 0; i < cube.m_Points.size() && places.size() < 4; ++i) places.insert(cube.m_Points[i]);
    if (places.size() < 4 || !plane.Normal.IsValid()) return {};  // these lie in a plane, whatever the noise
    CellNoise noise{cube.m_Points.size()};
    // Distances of 0.1, -0.1, 0.2 and -0.2 add up to 0.1.
    for (const GPointDouble& p : cube.m_Points) noise.SumOfSquares += std::pow(Dot(p - plane.Center, plane.Normal), 2);
    return noise;
}

}  // namespace kyl::Algo::Surveying
