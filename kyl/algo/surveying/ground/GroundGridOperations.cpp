// Single steps on the grid of ground heights, between its sweeps over the cloud. The noise is measured in the flattest
// cells, where hardly anything but noise spreads the heights.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>

#include "kyl/algo/surveying/ground/GroundGridOperations_internal.h"
#include "kyl/algo/surveying/ground/GroundWalks_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Tolerances.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/shape/SelPrcSph.h"

namespace kyl::Algo::Surveying {
namespace {

// Passes heights and craters between the stages of the ground search, and trims the mesh made in
// the end. The functions work together through the grid: a node's Record pointer and its IsFrozen
// flag carry the outcome of one step to the next. ComputeThresholdHeights attaches or detaches the
// records, and FreezeDefinedNodes derives the flags from them. EstimateNoiseLevel accepts frozen
// corners only, so the nodes must be frozen before it. Craters are taken out twice, as points of
// the cloud and as nodes of the grid.
constexpr std::size_t NoiseCellCount = 200;  // cells that are measured for the noise of the ground

struct HeightRange {
    double Low, High;
};

std::optional<HeightRange> DefinedCornersOf(const SelPrcGroundGrid& grid, GridIndex cell) {
    // The range starts inverted, so the first defined corner sets both ends. Without such a corner
    // Low stays above High, which is how the return below recognises an empty cell.
    HeightRange range{std::numeric_limits<double>::max(), std::numeric_limits<double>::lowest()};
    for (const GridIndex at : SelPrcGroundGrid::Corners(cell)) {
        if (!grid.Node(at).IsDefined()) continue;
        range.Low = std::min(range.Low, grid.Node(at).Position.z);
        range.High = std::max(range.High, grid.Node(at).Position.z);
    }
    return range.Low <= range.High ? std::optional(range) : std::nullopt;
}

// The span of the heights of the points that define its corners, if the cell can tell the noise.
std::optional<double> SpreadOf(const SelPrcGroundGrid& grid, GridIndex cell, bool isSparse) {
    GBBox box;
    for (const GridIndex at : SelPrcGroundGrid::Corners(cell)) {
        const GroundNode& node = grid.Node(at);
        if (!node.IsDefined() || !node.IsFrozen) return std::nullopt;
        const GPointDouble p = node.DefiningPoint();
        // Only the horizontal offset counts: with a step of 0.5, a defining point more than 0.05
        // beside its node disqualifies the cell.
        if (!isSparse && std::hypot(p.x - node.Position.x, p.y - node.Position.y) > grid.m_Step / 10.0)
            return std::nullopt;
        box.Update(p);
    }
    return box.GetDiagonal().z;
}

double RoundToTwoDigits(double value) {  // a half is rounded down
    // Zero has no logarithm to scale by, and infinities and NaN would pass through, so all of them
    // become 0.
    if (!std::isnormal(value)) return 0.0;
    // The scale brings two digits before the point: 0.125 gives 10^(1+1) = 100, then ceil(12.5 -
    // 0.5) = 12, and so 0.12.
    const double scale = std::pow(10.0, 1.0 - std::floor(std::log10(value)));
    return std::ceil(value * scale - 0.5) / scale;
}

// A triangle with one free edge is a sliver when the centre of its circle lies beyond that edge. One with two is the
// tip of the terrain, and stays.
bool IsSteepSliver(const Triangle& t, const std::vector<bool>& isGone, double leastNormalZ) {
    int freeEdges = 0, edge = 0;
    for (int k = 0; k < 3; ++k)
        if (!t.Neighbor[k] || isGone[t.Neighbor[k]->TableIndex]) ++freeEdges, edge = k;
    // Neighbours already marked as gone count as free edges, so a triangle inside the mesh can
    // become a candidate later, once one beside it has been peeled off.
    if (freeEdges == 0 || freeEdges == 2) return false;
    const GVector3 normal = t.GetNormal(1);
    if (normal.z >= leastNormalZ) return false;
    if (freeEdges == 3) return true;

    // Both vectors start at the first corner of the free edge, which makes that corner the origin
    // for the circle and the cross product below.
    const GVector3 along = t.Corner((edge + 1) % 3) - t.Corner(edge), apex = t.Corner((edge + 2) % 3) - t.Corner(edge);
    GPointDouble centre;
    double squaredRadius = 0.0;
    Math::Extraction::Circle3Points3D(centre, squaredRadius, {}, GPointDouble() + along, GPointDouble() + apex);
    // The centre must lie strictly on the apex's side of the edge for the triangle to stay. Drawn
    // flat, an edge from (0,0) to (2,0) with its apex at (1,0.5) has its centre at (1,-0.75),
    // beyond the edge, so it goes. The negated comparison also lets a triangle go whose centre
    // lies on the edge or is NaN.
    return !(Dot(Cross(along, GVector3(centre)), normal) > 0.0);
}

}  // namespace

PointCloud ExportNodePoints(const SelPrcGroundGrid& grid, NodePoints which) {
    PointCloud cloud;
    for (const GroundNode& node : grid.m_Nodes)
        if (node.IsDefined() && !(node.IsFrozen && which == NodePoints::DefiningPointsNotFrozen))
            cloud.AddPoint(which == NodePoints::Positions ? node.Position : node.DefiningPoint());
    return cloud;
}

void ComputeThresholdHeights(SelPrcGroundGrid& grid) {
    ForEachCell(grid, [&](GridIndex cell) {
        GroundCellRecord& record = grid.m_Records[grid.Offset(cell)];
        record.m_Points.clear();
        const std::optional<HeightRange> corners = DefinedCornersOf(grid, cell);
        GroundNode& node = grid.Node(cell);
        // A record that was detached may still hold an old point, which must not come back with
        // it. This has to precede the next line, which overwrites the pointer tested here. A node
        // that kept its record keeps its point, too.
        if (!node.Record) record.m_Point = {};
        node.Record = corners ? &record : nullptr;
        if (corners) record.m_Threshold = corners->High;
    });
}

void FreezeDefinedNodes(SelPrcGroundGrid& grid) {
    for (GroundNode& node : grid.m_Nodes) node.IsFrozen = node.Record != nullptr;
}

void CollectCraterPoints(const Craters& craters, const VoxOcExplo3D& root, std::unordered_set<const void*>& excluded) {
    using namespace Partition::Selection;
    for (const Data::Primitive::VertexBase& crater : craters) {
        const std::size_t before = excluded.size();
        const double wholeCloud = (crater.Position - root.centre).Length() + root.size;
        // The ball doubles until the set grows. Points excluded earlier don't enlarge it, so they
        // can't end the search for a later crater. All points in the last ball go: if radius r
        // finds nothing new and 2r does, that is everything within 2r.
        for (double radius = Math::Utility::s_AbsoluteAccuracy; excluded.size() == before; radius *= 2.0) {
            SelPrcSph ball(radius, crater.Position, false);
            SelectedList points;
            // A ball around the whole octree is answered without a list.
            if (Select(root, ball, {.Selected = &points}) == SelectResult::RootIn)
                Partition::Selection::Details::AddAllCompsInList<SelPrcSph>(*root.voxel, points);
            for (const SelectedComp& point : points) excluded.insert(point.m_Comp);
            // Tested after the search, so the first radius to reach the bound is still tried. It
            // also ends the loop for a radius of 0, which doubling would never change, and for NaN
            // coordinates.
            if (!(radius > 0.0 && radius < wholeCloud)) break;
        }
    }
}

void RemoveCraterNodes(SelPrcGroundGrid& grid, const Craters& craters) {
    const double tolerance = std::max(grid.m_Step / 1000.0, Math::Utility::s_AbsoluteAccuracy);
    for (const Data::Primitive::VertexBase& crater : craters) {
        for (const GridIndex at : SelPrcGroundGrid::Corners(grid.NearestCell(crater.Position.x, crater.Position.y))) {
            GroundNode& node = grid.Node(at);
            // Craters carry no link to their nodes, so they are matched by the position of the
            // defining point, within a thousandth of the step or the absolute accuracy, whichever
            // is larger.
            if (!node.IsDefined() || (node.DefiningPoint() - crater.Position).Length() > tolerance) continue;
            node.Record = nullptr;
            node.IsFrozen = false;
        }
    }
    grid.RecomputeEnvelope();
}

double EstimateNoiseLevel(const SelPrcGroundGrid& grid, const VoxOcExplo3D& root) {
    std::vector<std::pair<double, GridIndex>> cells;
    const auto collect = [&](bool isSparse) {
        ForEachCell(grid, [&](GridIndex cell) {
            if (cell.i == grid.m_LastColumn || cell.j == grid.m_LastRow) return;  // these are partly empty
            if (const std::optional<double> spread = SpreadOf(grid, cell, isSparse)) cells.emplace_back(*spread, cell);
        });
    };
    collect(false);
    // In a sparse scan the nodes hover above their points. With a level of 0, averaging would lose half the ground.
    const bool isSparse = cells.empty();
    if (isSparse) collect(true);
    // Only the spreads are compared. Cells with equal ones stay in the order in which they were
    // collected, which matters where the limit on measured cells falls among them.
    std::ranges::stable_sort(cells, {}, &std::pair<double, GridIndex>::first);

    CellNoise all;
    std::size_t measured = 0;
    for (const auto& [spread, cell] : cells) {
        if (measured == NoiseCellCount) break;
        const CellNoise noise = MeasureCellNoise(grid, cell, isSparse, root);
        // Cells that yield no points don't use up the quota, so the loop may go on past the first
        // 200.
        measured += noise.PointCount > 0;
        all.PointCount += noise.PointCount;
        all.SumOfSquares += noise.SumOfSquares;
    }
    // The squares are pooled over points, not averaged over cells: 10 points with a sum of 0.004
    // and 30 with 0.0008 give sqrt(0.0048 / 40) = 0.01095, rounded to 0.011.
    return all.PointCount == 0 ? 0.0 : RoundToTwoDigits(std::sqrt(all.SumOfSquares / double(all.PointCount)));
}

void RemoveSteepBorderTriangles(double angleDegrees, MeshCore& mesh) {
    const double leastNormalZ = std::cos(angleDegrees * Degree);
    // Indexed by TableIndex, which therefore has to match the places in Triangles until the
    // peeling is over.
    std::vector<bool> isGone(mesh.Triangles.size());
    std::vector<Triangle*> gone, stack;
    for (std::uint32_t current = mesh.Triangles.size(); current-- > 0;) {
        for (stack.push_back(mesh.Triangles[current]); !stack.empty();) {
            Triangle* const t = stack.back();
            stack.pop_back();
            if (isGone[t->TableIndex] || !IsSteepSliver(*t, isGone, leastNormalZ)) continue;
            isGone[t->TableIndex] = true;
            gone.push_back(t);
            // A neighbour with a higher index was judged while this edge was still closed, so it
            // needs another look. If triangle 5 goes, 7 is pushed again, while 3 will see the gap
            // when its turn comes. Pushes follow removals only, so the stack runs empty.
            for (Triangle* const next : t->Neighbor)
                if (next && next->TableIndex >= current) stack.push_back(next);  // the others are still to come
        }
    }
    if (gone.empty()) return;
    const Data::Surface::MeshEdit edit(mesh);
    // Deleting waits until here because the search above still reads the neighbours and indices of
    // marked triangles.
    for (Triangle* const t : gone) mesh.RemoveTriAndDel(t);
    mesh.UpdateTriUsing(MeshCore::DeleteUnused);
}

}  // namespace kyl::Algo::Surveying
