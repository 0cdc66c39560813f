#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/algo/surveying/ground/GroundGridOperations_internal.h"
#include "kyl/algo/surveying/ground/GroundWalks_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/math/Tolerances.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/shape/SelPrcSph.h"

namespace kyl::Algo::Surveying {
namespace {

constexpr std::uint32_t LeastGrowingRegion = 20;  // nodes; a smaller one may be noise
constexpr std::size_t NoiseCellCount = 200;

template <class Visit>
void ForEachCell(const SelPrcGroundGrid& grid, const Visit& visit) {
    for (int i = 0; i <= grid.m_LastColumn; ++i)
        for (int j = 0; j <= grid.m_LastRow; ++j) visit(GridIndex{i, j});
}

template <class Visit>
void ForEachNeighbour(const SelPrcGroundGrid& grid, GridIndex at, const Visit& visit) {
    for (const GridIndex next : {GridIndex{at.i - 1, at.j}, {at.i, at.j - 1}, {at.i + 1, at.j}, {at.i, at.j + 1}})
        if (grid.HasNode(next) && grid.Node(next).Record) visit(next, *grid.Node(next).Record);
}

// Goes on to the neighbours, of those that have a record, wherever enter(at, record) returns true.
template <class Enter>
void Flood(SelPrcGroundGrid& grid, GridIndex start, const Enter& enter) {
    for (std::vector<GridIndex> stack{start}; !stack.empty();) {
        const GridIndex at = stack.back();
        stack.pop_back();
        if (enter(at, *grid.Node(at).Record))
            ForEachNeighbour(grid, at, [&](GridIndex next, const GroundCellRecord&) { stack.push_back(next); });
    }
}

void MergeRegions(SelPrcGroundGrid& grid, GroundRegion& from, GroundRegion& into) {
    Flood(grid, from.First, [&](GridIndex, GroundCellRecord& record) {
        if (record.m_Region != &from) return false;
        record.m_Region = &into;
        --from.NodeCount, ++into.NodeCount;
        return true;
    });
    assert(from.NodeCount == 0);
    into.Border.insert(into.Border.end(), from.Border.begin(), from.Border.end());
    from.Border.clear();
}

bool StandsTooHigh(const SelPrcGroundGrid& grid, GridIndex at, const GroundRegion& region) {
    const GPointDouble p = grid.Node(at).DefiningPoint();
    bool isTooHigh = false;
    ForEachNeighbour(grid, at, [&](GridIndex, const GroundCellRecord& beside) {
        isTooHigh |=
            beside.m_Region == &region && IsInsideCone(p - WorldPosition(beside.m_Point), 4.0 * grid.m_TanAngle2);
    });
    return isTooHigh;
}

// Breadth first. The border list is the queue: what joins the region is appended to it.
void GrowRegion(SelPrcGroundGrid& grid, GroundRegion& region) {
    for (std::size_t next = 0; next < region.Border.size(); ++next) {
        const GridIndex at = region.Border[next];
        bool isBlocked = false;
        ForEachNeighbour(grid, at, [&](GridIndex beside, GroundCellRecord& record) {
            if (record.m_Region == &region) return;
            if (StandsTooHigh(grid, beside, region)) {
                isBlocked = true;
                return;
            }
            if (record.m_Region) {
                MergeRegions(grid, *record.m_Region, region);
            } else {
                record.m_Region = &region;
                ++region.NodeCount;
            }
            region.Border.push_back(beside);
        });
        grid.Node(at).Record->m_Border = isBlocked;
    }
    std::erase_if(region.Border, [&](GridIndex at) { return !grid.Node(at).Record->m_Border; });
}

// The span of the heights of the points that define its corners, if the cell can tell the noise.
std::optional<double> SpreadOf(const SelPrcGroundGrid& grid, GridIndex cell, bool isSparse) {
    GBBox box;
    for (const GridIndex at : SelPrcGroundGrid::Corners(cell)) {
        const GroundNode& node = grid.Node(at);
        if (!node.IsDefined() || !node.IsFrozen) return std::nullopt;
        const GPointDouble p = node.DefiningPoint();
        if (!isSparse && std::hypot(p.x - node.Position.x, p.y - node.Position.y) > grid.m_Step / 10.0)
            return std::nullopt;
        box.Update(p);
    }
    return box.GetDiagonal().z;
}

double RoundToTwoDigits(double value) {  // a half is rounded down
    if (!std::isnormal(value)) return 0.0;
    const double scale = std::pow(10.0, 1.0 - std::floor(std::log10(value)));
    return std::ceil(value * scale - 0.5) / scale;
}

// A triangle with one free edge is a sliver when the centre of its circle lies beyond that edge. One with two is the
// tip of the terrain, and stays.
bool IsSteepSliver(const Triangle& t, const std::vector<bool>& isGone, double leastNormalZ) {
    int freeEdges = 0, edge = 0;
    for (int k = 0; k < 3; ++k)
        if (!t.Neighbor[k] || isGone[t.Neighbor[k]->TableIndex]) ++freeEdges, edge = k;
    if (freeEdges == 0 || freeEdges == 2) return false;
    const GVector3 normal = t.GetNormal(1);
    if (normal.z >= leastNormalZ) return false;
    if (freeEdges == 3) return true;

    const GVector3 along = t.Corner((edge + 1) % 3) - t.Corner(edge), apex = t.Corner((edge + 2) % 3) - t.Corner(edge);
    GPointDouble centre;
    double squaredRadius = 0.0;
    Math::Extraction::Circle3Points3D(centre, squaredRadius, {}, GPointDouble() + along, GPointDouble() + apex);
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

void ComputeThresholdHeights(SelPrcGroundGrid& grid, double margin) {
    ForEachCell(grid, [&](GridIndex cell) {
        GroundCellRecord& record = grid.m_Records[grid.Offset(cell)];
        record.m_Points.clear();
        std::optional<double> highest;
        for (const GridIndex at : SelPrcGroundGrid::Corners(cell))
            if (const GroundNode& corner = grid.Node(at); corner.IsDefined())
                highest = std::max(highest.value_or(corner.Position.z), corner.Position.z);

        GroundNode& node = grid.Node(cell);
        if (!node.Record) record.m_Point = {}, record.m_Region = nullptr;
        node.Record = highest ? &record : nullptr;
        if (highest) record.m_Threshold = *highest + 2.0 * margin;
    });
}

void FreezeDefinedNodes(SelPrcGroundGrid& grid, bool resetHeight) {
    for (GroundNode& node : grid.m_Nodes) {
        node.IsFrozen = node.Record != nullptr;
        if (!node.Record && resetHeight) node.Position.z = grid.m_StartHeight;
    }
}

void CollectCraterPoints(const Craters& craters, const VoxOcExplo3D& root, std::unordered_set<const void*>& excluded) {
    using namespace Partition::Selection;
    for (const Data::Primitive::VertexBase& crater : craters) {
        const std::size_t before = excluded.size();
        const double wholeCloud = (crater.Position - root.centre).Length() + root.size;
        for (double radius = Math::Utility::s_AbsoluteAccuracy; excluded.size() == before; radius *= 2.0) {
            SelPrcSph ball(radius, crater.Position, false);
            SelectedList points;
            // A ball around the whole octree is answered without a list.
            if (Select(root, ball, &points, nullptr, nullptr, nullptr) == SelectResult::RootIn)
                Partition::Selection::Details::AddAllCompsInList<SelPrcSph>(*root.voxel, points);
            for (const SelectedComp& point : points) excluded.insert(point.m_Comp);
            if (!(radius > 0.0 && radius < wholeCloud)) break;
        }
    }
}

void RemoveCraterNodes(SelPrcGroundGrid& grid, const Craters& craters, bool recompute) {
    const double tolerance = std::max(grid.m_Step / 1000.0, Math::Utility::s_AbsoluteAccuracy);
    for (const Data::Primitive::VertexBase& crater : craters) {
        for (const GridIndex at : SelPrcGroundGrid::Corners(grid.NearestCell(crater.Position.x, crater.Position.y))) {
            GroundNode& node = grid.Node(at);
            if (!node.IsDefined() || (node.DefiningPoint() - crater.Position).Length() > tolerance) continue;
            node.Record = nullptr;
            node.IsFrozen = false;
        }
    }
    if (recompute) grid.RecomputeEnvelope();
}

void LabelNodeRegions(SelPrcGroundGrid& grid) {
    const auto isOpen = [&](GridIndex at) {
        const GroundNode& node = grid.Node(at);
        return node.IsFrozen && node.Record && !node.Record->m_Region;
    };
    for (int i = 0; i < grid.m_ColumnCount; ++i) {
        for (int j = 0; j < grid.m_RowCount; ++j) {
            if (!isOpen({i, j})) continue;
            GroundRegion& region = grid.m_Regions.emplace_back();
            region.First = {i, j};
            Flood(grid, region.First, [&](GridIndex at, GroundCellRecord& record) {
                if (!isOpen(at)) return false;
                record.m_Region = &region;
                ++region.NodeCount;
                return true;
            });
        }
    }
}

void FindRegionBorders(SelPrcGroundGrid& grid) {
    for (GroundRegion& region : grid.m_Regions) {
        region.Border.clear();
        const std::uint32_t stamp = grid.Node(region.First).Record->m_Stamp + 1;
        Flood(grid, region.First, [&](GridIndex at, GroundCellRecord& record) {
            if (record.m_Region != &region || record.m_Stamp == stamp) return false;
            record.m_Stamp = stamp;
            record.m_Border = false;
            ForEachNeighbour(grid, at, [&](GridIndex, const GroundCellRecord& beside) {
                record.m_Border |= beside.m_Region != &region;
            });
            if (record.m_Border) region.Border.push_back(at);
            return true;
        });
    }
}

void GrowLargeRegions(SelPrcGroundGrid& grid) {
    for (GroundRegion& region : grid.m_Regions)
        if (region.NodeCount >= LeastGrowingRegion) GrowRegion(grid, region);
}

void DropUnlabelledNodes(SelPrcGroundGrid& grid) {
    for (GroundNode& node : grid.m_Nodes)
        if (node.Record && !node.Record->m_Region) node.Record = nullptr;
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
    std::ranges::stable_sort(cells, {}, &std::pair<double, GridIndex>::first);

    CellNoise all;
    std::size_t measured = 0;
    for (const auto& [spread, cell] : cells) {
        if (measured == NoiseCellCount) break;
        const CellNoise noise = MeasureCellNoise(grid, cell, isSparse, root);
        measured += noise.PointCount > 0;
        all.PointCount += noise.PointCount;
        all.SumOfSquares += noise.SumOfSquares;
    }
    return all.PointCount == 0 ? 0.0 : RoundToTwoDigits(std::sqrt(all.SumOfSquares / double(all.PointCount)));
}

void RemoveSteepBorderTriangles(double angleDegrees, GPolyhedron& mesh) {
    const double leastNormalZ = std::cos(angleDegrees * std::numbers::pi / 180.0);
    std::vector<bool> isGone(mesh.Triangles.size());
    std::vector<Triangle*> gone, stack;
    for (std::uint32_t current = mesh.Triangles.size(); current-- > 0;) {
        for (stack.push_back(mesh.Triangles[current]); !stack.empty();) {
            Triangle* const t = stack.back();
            stack.pop_back();
            if (isGone[t->TableIndex] || !IsSteepSliver(*t, isGone, leastNormalZ)) continue;
            isGone[t->TableIndex] = true;
            gone.push_back(t);
            for (Triangle* const next : t->Neighbor)
                if (next && next->TableIndex >= current) stack.push_back(next);  // the others are still to come
        }
    }
    if (gone.empty()) return;
    const Data::Surface::MeshEdit edit(mesh);
    for (Triangle* const t : gone) mesh.RemoveTriAndDel(t);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
}

}  // namespace kyl::Algo::Surveying
