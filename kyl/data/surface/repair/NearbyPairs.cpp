// The tip of a cone may have 100,000 triangles, and no octree can part them there: that would make billions of pairs.
// But triangles are convex. So if two with a common corner meet anywhere else, they meet all the way from there to the
// corner, and some direction from the corner leads into both. So the triangles of such a fan are seen from its centre,
// as short arcs on the unit sphere, and only those are paired whose arcs come close to each other.
//
// For that, the boxes of the arcs are swept along the axis on which they are spread most.
//
// Where such a fan is cut, the pieces have no common corner any more, and still stand in one leaf by the hundred. They
// lie side by side there: so a crowded leaf is swept across its triangles, each of which counts as far as it is in the
// leaf.
#include "kyl/data/surface/repair/NearbyPairs_internal.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>
#include <optional>
#include <unordered_set>
#include <utility>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/PlaceHash_internal.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Data::Surface::Details {

using Partition::Octree3D::TriangleTree;
using Partition::Octree3D::VoxOctree3D;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Primitive::TriangleSearchOctree;

namespace {

constexpr std::size_t FewAroundCorner = 100;                    // triangles: all pairs of them are soon compared
constexpr std::size_t FewInLeaf = TriangleTree::MostTriangles;  // pairing them costs no more than sorting them out
constexpr std::size_t ManyInLeaf = 4 * FewInLeaf;               // from here on, a sweep pays
constexpr double Safety = 10.0;                                 // for all that is computed on the way to a contact
constexpr std::uint32_t NoFan = ~0u;

struct Leaf {
    std::span<Triangle* const> All;
    TriangleTree::Box Cell;
};

void AddLeaves(const VoxOctree3D* node, const TriangleTree::Box& cell, std::vector<Leaf>& leaves) {
    if (!node) return;
    if (node->IsInternal()) {
        for (int i = 0; i < 8; ++i) AddLeaves(node->children[i], cell.Child(i), leaves);
    } else if (node->kind == Partition::Octree3D::VoxelType::TwoTables && TriangleTree::TrianglesOf(*node).size() > 1) {
        leaves.push_back({TriangleTree::TrianglesOf(*node), cell});
    }
}

// Triangles that lie on each other share hundreds of leaves, as no octree can part them. Of those that hold no other
// triangles than a larger leaf does, none has a pair of its own.
void RemoveRepeated(std::vector<Leaf>& leaves, std::size_t triangleCount) {
    constexpr std::size_t MostKnown = 4;  // for each triangle: what a few large leaves don't cover is worth its pairs
    std::vector<std::uint32_t> crowded;
    for (std::uint32_t i = 0; i < leaves.size(); ++i)
        if (leaves[i].All.size() > 2 * FewInLeaf) crowded.push_back(i);
    if (crowded.size() < 2) return;
    std::ranges::stable_sort(crowded, std::greater(), [&](std::uint32_t i) { return leaves[i].All.size(); });

    std::vector<std::vector<std::uint32_t>> leavesOf(triangleCount);  // the first of those that stay
    std::vector<bool> isRepeated(leaves.size());
    for (const std::uint32_t leaf : crowded) {
        const std::span<Triangle* const> triangles = leaves[leaf].All;
        isRepeated[leaf] = std::ranges::any_of(leavesOf[triangles[0]->TableIndex], [&](std::uint32_t larger) {
            return std::ranges::all_of(triangles, [&](const Triangle* t) {
                return std::ranges::find(leavesOf[t->TableIndex], larger) != leavesOf[t->TableIndex].end();
            });
        });
        if (isRepeated[leaf]) continue;
        for (const Triangle* const t : triangles)
            if (leavesOf[t->TableIndex].size() < MostKnown) leavesOf[t->TableIndex].push_back(leaf);
    }
    std::uint32_t i = 0;
    std::erase_if(leaves, [&](const Leaf&) { return isRepeated[i++]; });
}

std::vector<Leaf> GatherLeaves(const MeshCore& mesh, const TriangleSearchOctree& octree) {
    std::vector<Leaf> leaves;
    AddLeaves(octree.GetFirstVoxel(), {octree.GetCenter(), octree.GetSize() / 4}, leaves);
    RemoveRepeated(leaves, mesh.Triangles.size());
    return leaves;
}

// How far a triangle reaches along an axis within a leaf.
struct Extent {
    double Low, High;
    bool Meets(const Extent& other) const { return Low <= other.High && other.Low <= High; }
};

// Seen across its longest edge, a triangle is nowhere wider than its height there.
class LongestEdge {
public:
    explicit LongestEdge(const Triangle& t) {
        for (const int k : {0, 1, 2}) {
            const GVector3 along = t.Corner(NextCorner(k)) - t.Corner(k);
            if (k > 0 && along.SquareLength() <= m_Along.SquareLength()) continue;
            m_Start = t.Corner(k);
            m_Along = along;
        }
        const GVector3 normal = Cross(t.Corner(1) - t.Corner(0), t.Corner(2) - t.Corner(0));
        const double length = m_Along.Length();
        m_Height = length > 0.0 ? 1.01 * normal.Length() / length : 0.0;  // for rounding
        m_Across = Cross(normal, m_Along).Normalized();
    }
    const GVector3& GetAcross() const { return m_Across; }  // in the triangle's plane
    Extent ClipTo(const TriangleTree::Box& cell, const GVector3& axis, double tolerance) const {
        const double margin = m_Height + tolerance;
        double range[2] = {0.0, 1.0};
        Partition::LineMeetsCell<3>(cell.Centre, 4 * cell.Quarter + 2 * margin, m_Start, m_Along, range);
        const double start = Dot(m_Start - cell.Centre, axis), along = Dot(m_Along, axis);
        const auto [low, high] = std::minmax(
            {start + std::clamp(range[0], 0.0, 1.0) * along, start + std::clamp(range[1], 0.0, 1.0) * along});
        // A large triangle counts only as far as the leaf goes: else a single one would hide how the others lie.
        const double reach = 2 * cell.Quarter * (std::abs(axis.x) + std::abs(axis.y) + std::abs(axis.z));
        return {std::clamp(low - margin, -reach, reach), std::clamp(high + margin, -reach, reach)};
    }

private:
    GPointDouble m_Start;
    GVector3 m_Along, m_Across;
    double m_Height;
};

// How far each triangle of a crowded leaf reaches across its slivers. Empty where they can't be told apart so.
std::vector<Extent> FindExtents(std::span<Triangle* const> triangles, const TriangleTree::Box& cell, double tolerance) {
    constexpr std::size_t Tries = 4;      // slivers of several sheets may stand in the leaf
    constexpr double MostCovered = 0.25;  // by a triangle, of the way across: more isn't worth the sweep
    std::vector<LongestEdge> edges;
    edges.reserve(triangles.size());
    for (const Triangle* const t : triangles) edges.emplace_back(*t);
    std::vector<Extent> best, extents;
    double leastCovered = MostCovered;
    for (std::size_t i = 0; i < Tries; ++i) {
        const GVector3 axis = edges[i * edges.size() / Tries].GetAcross();
        extents.clear();
        Extent all{std::numeric_limits<double>::max(), std::numeric_limits<double>::lowest()};
        double sum = 0.0;
        for (const LongestEdge& edge : edges) {
            const Extent extent = extents.emplace_back(edge.ClipTo(cell, axis, tolerance));
            all = {std::min(all.Low, extent.Low), std::max(all.High, extent.High)};
            sum += extent.High - extent.Low;
        }
        const double covered = sum / (double(edges.size()) * (all.High - all.Low));
        if (covered < leastCovered) leastCovered = covered, std::swap(best, extents);
    }
    return best;
}

// Pairs the first triangles with all behind them: hands out a few neighbours at a time, with all that one of them may
// meet, and their number.
template <class Visit>
void Sweep(std::span<Triangle* const> triangles, std::size_t firstCount, std::span<const Extent> extents,
           const Visit& visit) {
    constexpr std::size_t RunLength = 8;
    std::vector<std::uint32_t> order(triangles.size());
    std::iota(order.begin(), order.end(), 0u);
    std::ranges::stable_sort(order.begin(), order.begin() + std::ptrdiff_t(firstCount), {},
                             [&](std::uint32_t i) { return extents[i].Low; });
    for (std::size_t start = 0; start < firstCount; start += RunLength) {
        const std::size_t end = std::min(start + RunLength, firstCount);
        Extent run = extents[order[start]];
        std::vector<Triangle*> near;
        for (std::size_t i = start; i < order.size(); ++i) {
            const Extent& extent = extents[order[i]];
            if (i < end)
                run.High = std::max(run.High, extent.High);
            else if (!extent.Meets(run))
                continue;
            near.push_back(triangles[order[i]]);
        }
        if (near.size() > 1) visit(std::move(near), std::min(end - start, near.size() - 1));
    }
}

// What a triangle covers of the unit sphere around one of its corners.
struct Arc {
    Triangle* Of;
    GVector3 Low, High;

    bool Meets(const Arc& other) const {
        for (const std::size_t axis : {0, 1, 2})
            if (Low[axis] > other.High[axis] || other.Low[axis] > High[axis]) return false;
        return true;
    }
};

// None for a triangle that is too wide or too small there.
std::optional<Arc> FindArc(Triangle& t, int corner, double tolerance) {
    constexpr double MostWidth = 0.5;  // of an arc on the unit sphere: wider ones would meet most others
    const GPointDouble &centre = t.Corner(corner), &a = t.Corner(NextCorner(corner)),
                       &b = t.Corner(PreviousCorner(corner));
    const GVector3 toA = (a - centre).Normalized(), toB = (b - centre).Normalized();
    const double width = (toB - toA).Length();
    // The nearer the far side, the wider the angle within which another triangle may still touch it.
    const double reach = Safety * tolerance / std::sqrt(Math::Distance::SquareDistPtLine3D(centre, a, b));
    if (!(width + reach < MostWidth)) return {};

    const double margin = reach + width * width / 4;  // an arc rises over its chord by about an eighth of the square
    Arc arc{&t, toA, toA};
    for (const std::size_t axis : {0, 1, 2}) {
        arc.Low[axis] = std::min(toA[axis], toB[axis]) - margin;
        arc.High[axis] = std::max(toA[axis], toB[axis]) + margin;
    }
    return arc;
}

// The triangles around each place that is the corner of very many, but for those without an arc. One between two such
// places belongs to the fan of the first.
class Fans {
    struct CornerOf {
        Triangle* Of;
        int Corner;
        const MeshVertex* Vertex() const { return Of->Vertex[Corner]; }
        const GPointDouble& Place() const { return Vertex()->Position; }
    };

public:
    // All triangles of such a fan are in the leaf of its centre.
    Fans(const MeshCore& mesh, std::span<const Leaf> leaves, double tolerance, CommonCorner kind,
         const Thermometer* gauge)
        : m_FanOf(mesh.Triangles.size(), NoFan) {
        std::vector<CornerOf> corners;
        std::vector<bool> isTaken(mesh.Triangles.size());
        for (const Leaf& leaf : leaves) {
            if (leaf.All.size() <= FewAroundCorner) continue;
            for (Triangle* const t : leaf.All) {
                if (isTaken[t->TableIndex]) continue;
                isTaken[t->TableIndex] = true;
                for (const int k : {0, 1, 2}) corners.push_back({t, k});
            }
        }
        ThrowIfStopped(gauge);
        RemoveSparse(corners);
        std::ranges::stable_sort(corners, std::less<GPointDouble>(), &CornerOf::Place);

        for (auto first = corners.begin(); first != corners.end();) {
            ThrowIfStopped(gauge);
            const auto end = std::find_if(first, corners.end(), [&](const CornerOf& corner) {
                return std::less<GPointDouble>()(first->Place(), corner.Place());
            });
            if (std::size_t(end - first) > FewAroundCorner) {
                if (kind == CommonCorner::AnyAtOnePlace)
                    AddFan({first, end}, tolerance);
                else
                    AddLinkedFans({first, end}, tolerance);
            }
            first = end;
        }
    }

    std::uint32_t Of(const Triangle* t) const { return m_FanOf[t->TableIndex]; }

    // Hands out each triangle with those after it on the sweep that it may meet.
    template <class Visit>
    void ForEachNeighborhood(const Visit& visit) {
        for (std::vector<Arc>& arcs : m_Arcs) {
            GVector3 low = arcs[0].Low, high = low;
            for (const Arc& arc : arcs)
                for (const std::size_t axis : {0, 1, 2}) {
                    low[axis] = std::min(low[axis], arc.Low[axis]);
                    high[axis] = std::max(high[axis], arc.Low[axis]);
                }
            const GVector3 spread = high - low;
            const std::size_t axis = spread.x >= std::max(spread.y, spread.z) ? 0 : spread.y >= spread.z ? 1 : 2;
            std::ranges::stable_sort(arcs, {}, [axis](const Arc& arc) { return arc.Low[axis]; });
            for (std::size_t i = 0; i < arcs.size(); ++i) {
                std::vector<Triangle*> near{arcs[i].Of};
                for (std::size_t j = i + 1; j < arcs.size() && arcs[j].Low[axis] <= arcs[i].High[axis]; ++j)
                    if (arcs[i].Meets(arcs[j])) near.push_back(arcs[j].Of);
                if (near.size() > 1) visit(std::move(near));
            }
        }
    }

private:
    // Most places have a few triangles, and to sort all takes long. They are counted by their hashes: some may stay.
    static void RemoveSparse(std::vector<CornerOf>& corners) {
        std::vector<std::uint32_t> counts(std::bit_ceil(corners.size() + 1));
        const auto countAt = [&](const CornerOf& corner) -> std::uint32_t& {
            return counts[PlaceHash(corner.Place()) & (counts.size() - 1)];
        };
        for (const CornerOf& corner : corners) ++countAt(corner);
        std::erase_if(corners, [&](const CornerOf& corner) { return countAt(corner) <= FewAroundCorner; });
    }

    void AddFan(std::span<const CornerOf> corners, double tolerance) {
        std::vector<Arc> arcs;
        for (const auto& [t, corner] : corners) {
            if (Of(t) != NoFan) continue;
            const std::optional<Arc> arc = FindArc(*t, corner, tolerance);
            if (!arc) continue;
            m_FanOf[t->TableIndex] = std::uint32_t(m_Arcs.size());
            arcs.push_back(*arc);
        }
        if (!arcs.empty()) m_Arcs.push_back(std::move(arcs));
    }

    void AddLinkedFans(std::span<const CornerOf> corners, double tolerance) {
        std::vector<std::vector<CornerOf>> fans;
        std::unordered_set<const Triangle*> left;
        for (const CornerOf& corner : corners) left.insert(corner.Of);
        for (const CornerOf& start : corners) {
            if (!left.contains(start.Of)) continue;
            std::vector<CornerOf>& fan = fans.emplace_back();
            Primitive::WalkFan(start.Of, start.Of->Vertex[start.Corner], [&](Triangle& t, int corner) {
                if (left.erase(&t) > 0) fan.push_back({&t, corner});
            });
        }
        JoinFlat(fans);
        for (const std::vector<CornerOf>& fan : fans)
            if (fan.size() > FewAroundCorner) AddFan(fan, tolerance);
    }

    // Joins those that lie in the plane of the largest one, as far as they have its vertex.
    static void JoinFlat(std::vector<std::vector<CornerOf>>& fans) {
        std::vector<CornerOf>& largest = *std::ranges::max_element(fans, {}, &std::vector<CornerOf>::size);
        const CornerOf first = largest[0];
        const auto normalOf = [](const Triangle& t) { return t.GetNormal(1); };
        const GVector3 normal = normalOf(*first.Of);
        const auto isInPlane = [&](const CornerOf& corner) {
            constexpr double MostTilt = 5e-5;  // radians: callers take triangles for parallel up to three times as much
            const GVector3 own = normalOf(*corner.Of);
            return corner.Vertex() == first.Vertex() && own.IsValid() &&
                   Cross(own, normal).SquareLength() < MostTilt * MostTilt;
        };
        if (!std::ranges::all_of(largest, isInPlane)) return;
        for (std::vector<CornerOf>& fan : fans) {
            if (&fan == &largest || !std::ranges::all_of(fan, isInPlane)) continue;
            largest.insert(largest.end(), fan.begin(), fan.end());
            fan.clear();
        }
    }

    std::vector<std::uint32_t> m_FanOf;  // by the index of the triangle
    std::vector<std::vector<Arc>> m_Arcs;
};

// Puts the triangles of the largest fan behind the others, where they aren't paired with each other. Returns the number
// of the others.
std::size_t MoveFanBehind(std::vector<Triangle*>& triangles, const Fans& fans) {
    std::vector<std::uint32_t> present;
    for (const Triangle* const t : triangles)
        if (fans.Of(t) != NoFan) present.push_back(fans.Of(t));
    if (present.size() <= FewInLeaf) return triangles.size();
    std::ranges::sort(present);
    std::uint32_t largest = NoFan;
    std::size_t most = 0;
    for (auto first = present.begin(); first != present.end();) {
        const auto end = std::upper_bound(first, present.end(), *first);
        if (std::size_t(end - first) > most) most = std::size_t(end - first), largest = *first;
        first = end;
    }
    const auto behind = std::stable_partition(triangles.begin(), triangles.end(),
                                              [&](const Triangle* t) { return fans.Of(t) != largest; });
    return std::size_t(behind - triangles.begin());
}

}  // namespace

NearbyPairs::NearbyPairs(const MeshCore& mesh) {
    const auto* const octree = mesh.OptimStruct(MeshCore::Operation::Create, MeshCore::WaitMode::Wait);
    if (!octree) return;
    for (const Leaf& leaf : GatherLeaves(mesh, *octree)) m_Groups.push_back({leaf.All, leaf.All.size()});
}

NearbyPairs::NearbyPairs(const MeshCore& mesh, double tolerance, CommonCorner kind, Thermometer* gauge) {
    Thermometer onlyForStop(0.0, gauge);
    const auto* octree = mesh.OptimStruct(MeshCore::Operation::Get, MeshCore::WaitMode::Wait);
    if (!octree) {
        m_Octree = std::make_unique<TriangleSearchOctree>(TriangleSearchOctree::Cells::Coarse);
        m_Octree->Init(mesh, &onlyForStop, nullptr);
        octree = m_Octree.get();
    }
    const std::vector<Leaf> leaves = GatherLeaves(mesh, *octree);
    ThrowIfStopped(gauge);
    Fans fans(mesh, leaves, tolerance, kind, gauge);
    for (const Leaf& leaf : leaves) {
        ThrowIfStopped(gauge);
        if (leaf.All.size() <= FewInLeaf) {
            m_Groups.push_back({leaf.All, leaf.All.size()});
            continue;
        }
        std::vector<Triangle*> triangles(leaf.All.begin(), leaf.All.end());
        const std::size_t firstCount = MoveFanBehind(triangles, fans);
        if (firstCount == 0) continue;
        std::vector<Extent> extents;
        if (triangles.size() > ManyInLeaf) extents = FindExtents(triangles, leaf.Cell, Safety * tolerance);
        if (!extents.empty())
            Sweep(triangles, firstCount, extents,
                  [this](auto near, std::size_t count) { AddOwn(std::move(near), count); });
        else if (firstCount == triangles.size())
            m_Groups.push_back({leaf.All, firstCount});
        else
            AddOwn(std::move(triangles), firstCount);
    }
    fans.ForEachNeighborhood([&](std::vector<Triangle*> near) {
        ThrowIfStopped(gauge);
        AddOwn(std::move(near), 1);
    });
}

NearbyPairs::~NearbyPairs() = default;

void NearbyPairs::AddOwn(std::vector<Triangle*> triangles, std::size_t firstCount) {
    assert(0 < firstCount && firstCount < triangles.size());
    m_Own.push_back(std::move(triangles));
    m_Groups.push_back({m_Own.back(), firstCount});
}

}  // namespace kyl::Data::Surface::Details
