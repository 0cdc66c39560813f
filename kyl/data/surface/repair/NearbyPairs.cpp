// The tip of a cone may have 100,000 triangles, and no octree can part them there: that would make billions of pairs.
// But triangles are convex. So if two with a common corner meet anywhere else, they meet all the way from there to the
// corner, and some direction from the corner leads into both. So the triangles of such a fan are seen from its centre,
// as short arcs on the unit sphere, and only those are paired whose arcs come close to each other.
//
// For that, the boxes of the arcs are swept along the axis on which they are spread most.
//
// Where such a fan is cut, the pieces have no common corner any more, and still stand in one leaf by the hundred; so do
// the slivers of fans that cross. These are looked for in trees of turned boxes.
#include "kyl/data/surface/repair/NearbyPairs_internal.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <optional>
#include <unordered_set>
#include <utility>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/boolean/SliverTree_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/PlaceHash_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Data::Surface::Details {

using Partition::Octree3D::TriangleTree;
using Partition::Octree3D::VoxOctree3D;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Primitive::TriangleSearchOctree;

namespace {

constexpr std::size_t FewAroundCorner = 100;                         // triangles: all pairs of them are soon compared
constexpr std::size_t ManyInLeaf = 4 * TriangleTree::MostTriangles;  // from here on, a tree pays
constexpr double Safety = 10.0;                                      // for all that is computed on the way to a contact
constexpr std::uint32_t NoFan = ~0u;

using Leaf = std::span<Triangle* const>;

void AddLeaves(const VoxOctree3D* node, std::vector<Leaf>& leaves) {
    if (!node) return;
    if (node->IsInternal()) {
        for (const VoxOctree3D* const child : node->children) AddLeaves(child, leaves);
    } else if (node->kind == Partition::Octree3D::VoxelType::TwoTables && TriangleTree::TrianglesOf(*node).size() > 1) {
        leaves.push_back(TriangleTree::TrianglesOf(*node));
    }
}

// Triangles that lie on each other share hundreds of leaves, as no octree can part them. Of those that hold no other
// triangles than a larger leaf does, none has a pair of its own.
void RemoveRepeated(std::vector<Leaf>& leaves, std::size_t triangleCount) {
    constexpr std::size_t MostKnown = 4;  // for each triangle: what a few large leaves don't cover is worth its pairs
    std::vector<std::uint32_t> crowded;
    for (std::uint32_t i = 0; i < leaves.size(); ++i)
        if (2 * leaves[i].size() > ManyInLeaf) crowded.push_back(i);
    if (crowded.size() < 2) return;
    std::ranges::stable_sort(crowded, std::greater(), [&](std::uint32_t i) { return leaves[i].size(); });

    std::vector<std::vector<std::uint32_t>> leavesOf(triangleCount);  // the first of those that stay
    std::vector<bool> isRepeated(leaves.size());
    for (const std::uint32_t leaf : crowded) {
        const std::span<Triangle* const> triangles = leaves[leaf];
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
    AddLeaves(octree.GetFirstVoxel(), leaves);
    RemoveRepeated(leaves, mesh.Triangles.size());
    return leaves;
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
            if (leaf.size() <= FewAroundCorner) continue;
            for (Triangle* const t : leaf) {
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

    std::uint32_t Of(std::uint32_t triangle) const { return m_FanOf[triangle]; }

    // Hands out each triangle with those after it on the sweep that it may meet. With marks, only pairs with a marked
    // one.
    template <class Visit>
    void ForEachNeighborhood(const std::vector<char>* isMarked, const Visit& visit) {
        const auto isWanted = [isMarked](const Arc& arc) { return !isMarked || (*isMarked)[arc.Of->TableIndex]; };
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
            std::vector<Triangle*> near;
            for (std::size_t i = 0; i < arcs.size(); ++i) {
                const bool areAllWanted = isWanted(arcs[i]);
                near.assign(1, arcs[i].Of);
                for (std::size_t j = i + 1; j < arcs.size() && arcs[j].Low[axis] <= arcs[i].High[axis]; ++j)
                    if (arcs[i].Meets(arcs[j]) && (areAllWanted || isWanted(arcs[j]))) near.push_back(arcs[j].Of);
                if (near.size() > 1) visit(near);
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
            if (m_FanOf[t->TableIndex] != NoFan) continue;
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

// The triangles of leaves that are full of slivers. Each fan has a tree of its own, and so have all others together.
// With marks, there are trees of the marked ones only, in which all look for their partners.
class Slivers {
public:
    Slivers(const MeshCore& mesh, const std::vector<std::uint32_t>& triangles, const Fans& fans, double tolerance,
            const std::vector<char>* isMarked, Thermometer* gauge)
        : m_Mesh(mesh), m_Fans(fans), m_Tolerance(tolerance), m_IsMarked(isMarked), m_Boxes({}, {}) {
        std::map<std::uint32_t, std::vector<std::uint32_t>> members;
        const auto isInTree = [isMarked](std::uint32_t t) { return !isMarked || (*isMarked)[t]; };
        for (const std::uint32_t t : triangles)
            if (isInTree(t)) members[fans.Of(t)].push_back(t);
        std::vector<GBBox> boxes;
        for (const auto& [fan, own] : members) {
            ThrowIfStopped(gauge);
            const SliverTree& tree =
                m_Trees
                    .emplace_back(fan, SliverTree(
                                           own, [this](std::uint32_t t) { return CornersOf(t); }, tolerance))
                    .second;
            m_FirstOfLast = std::uint32_t(m_Triangles.size());
            for (std::uint32_t i = 0; i < tree.CountTriangles(); ++i) m_Triangles.push_back(tree.TriangleAt(i));
            GBBox& box = boxes.emplace_back();
            for (const std::uint32_t t : own)
                for (const GPointDouble& p : CornersOf(t)) box.Update(p);
        }
        std::ranges::copy_if(triangles, std::back_inserter(m_Triangles), std::not_fn(isInTree));
        std::vector<std::uint32_t> numbers(boxes.size());
        std::iota(numbers.begin(), numbers.end(), 0u);
        m_Boxes = BoxTree(numbers, [&](std::uint32_t i) { return Widened(boxes[i], tolerance); });
    }

    // Hands out lists, and how many of their triangles are to be paired with those behind them. Those of one fan
    // needn't.
    template <class Visit>
    void ForEachGroup(const Visit& visit, Thermometer* gauge) const {
        std::vector<Triangle*> heaped, others;
        std::vector<char> isHeaped(m_Triangles.size());
        std::vector<std::vector<Triangle*>> neighborhoods = FindNeighborhoods(isHeaped, gauge);
        for (std::size_t i = 0; i < m_Triangles.size(); ++i)
            (isHeaped[i] ? heaped : others).push_back(m_Mesh.Triangles[m_Triangles[i]]);
        for (std::vector<Triangle*>& near : neighborhoods)
            if (!near.empty()) visit(std::move(near), 1);
        if (heaped.empty()) return;
        const auto boxAround = [](const Triangle* t) {
            GBBox box;
            for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
            return box;
        };
        std::vector<std::uint32_t> numbers(heaped.size());
        std::iota(numbers.begin(), numbers.end(), 0u);
        const BoxTree heap(numbers, [&](std::uint32_t i) { return Widened(boxAround(heaped[i]), m_Tolerance); });
        std::erase_if(others, [&](const Triangle* t) { return !heap.MeetsAny(boxAround(t)); });
        constexpr std::size_t Parts = 64;  // for the threads
        const std::size_t size = others.size() / Parts + 1;
        for (std::size_t i = 0; i < others.size(); i += size) {
            const std::size_t count = std::min(size, others.size() - i);
            std::vector<Triangle*> part(others.begin() + std::ptrdiff_t(i), others.begin() + std::ptrdiff_t(i + count));
            part.insert(part.end(), heaped.begin(), heaped.end());
            visit(std::move(part), count);
        }
        const std::size_t count = heaped.size() - 1;
        if (count > 0) visit(std::move(heaped), count);
    }

private:
    // Of each triangle that has any, itself first. A pair comes once, or with marks perhaps twice. Where there are too
    // many, as in a heap of equal triangles, their pairs would take all memory: such triangles only get a mark.
    std::vector<std::vector<Triangle*>> FindNeighborhoods(std::vector<char>& isHeaped, Thermometer* gauge) const {
        constexpr std::size_t FewNear = 8, MostNear = 1000;
        std::vector<std::vector<Triangle*>> all(m_Triangles.size());
        Multithread::TBBHelper::ParallelForEach(
            Multithread::Indices(all),
            [&](std::size_t i) {
                const std::uint32_t t = m_Triangles[i], fan = m_Fans.Of(t);
                const SliverTree::Corners corners = CornersOf(t);
                GBBox box;
                for (const GPointDouble& p : corners) box.Update(p);
                std::vector<Triangle*>& own = all[i];
                m_Boxes.ForEachMeeting(box, [&](std::uint32_t number) {
                    const auto& [other, tree] = m_Trees[number];
                    if ((other < fan && !m_IsMarked) || (other == fan && fan != NoFan)) return;
                    const auto add = [&](std::uint32_t near) {
                        if (near == t) return true;
                        if (own.empty()) {
                            own.reserve(FewNear);
                            own.push_back(m_Mesh.Triangles[t]);
                        }
                        own.push_back(m_Mesh.Triangles[near]);
                        return own.size() <= MostNear;
                    };
                    const std::uint32_t from = other == fan && !m_IsMarked ? std::uint32_t(i) + 1 - m_FirstOfLast : 0;
                    tree.ForEach(SliverTree::Wanted::Near, corners, add, from);
                });
                if (own.size() <= MostNear) return;
                isHeaped[i] = true;
                own = {};
            },
            gauge);
        return all;
    }

    SliverTree::Corners CornersOf(std::uint32_t t) const {
        const Triangle& triangle = *m_Mesh.Triangles[t];
        return {triangle.Corner(0), triangle.Corner(1), triangle.Corner(2)};
    }

    const MeshCore& m_Mesh;
    std::vector<std::uint32_t> m_Triangles;  // in the order of their trees; then those in none
    std::uint32_t m_FirstOfLast = 0;         // where those of the last one begin: of no fan, if there are any
    const Fans& m_Fans;
    const double m_Tolerance;
    const std::vector<char>* const m_IsMarked;                  // or null
    std::vector<std::pair<std::uint32_t, SliverTree>> m_Trees;  // by the number of the fan
    BoxTree m_Boxes;                                            // around these
};

bool IsNarrow(const Triangle& t) {
    constexpr double LeastLength = 8.0;  // in widths
    const GVector3 a = t.Corner(1) - t.Corner(0), b = t.Corner(2) - t.Corner(0);
    const double longest = std::max({a.SquareLength(), b.SquareLength(), (b - a).SquareLength()});
    return LeastLength * Cross(a, b).Length() < longest;
}

bool IsFullOfSlivers(Leaf leaf, const Fans& fans) {
    if (leaf.size() <= ManyInLeaf) return false;
    const auto isInFan = [&fans](const Triangle* t) { return fans.Of(t->TableIndex) != NoFan; };
    return std::size_t(std::ranges::count_if(leaf, isInFan)) > FewAroundCorner ||
           2 * std::size_t(std::ranges::count_if(leaf, [](const Triangle* t) { return IsNarrow(*t); })) > leaf.size();
}

// Each thread takes some hundred groups in a row.
void SpreadLargeGroups(std::vector<NearbyTriangles>& groups) {
    constexpr std::size_t ManyPairs = 100'000;
    const auto large = std::ranges::stable_partition(
        groups, [](const NearbyTriangles& group) { return group.FirstCount * group.All.size() < ManyPairs; });
    for (std::size_t i = 0; i < large.size(); ++i) std::swap(large[i], groups[i * groups.size() / large.size()]);
}

}  // namespace

// A sample tells.
bool IsFullOfFans(const MeshCore& mesh) {
    constexpr std::uint32_t Step = 17, Many = 8, LeastPart = 8;
    std::vector<std::uint32_t> counts(mesh.Vertices.size());
    const auto forEachCorner = [&](const auto& visit) {
        for (std::uint32_t i = 0; i < mesh.Triangles.size(); i += Step)
            if (const Triangle* const t = mesh.Triangles[i]; TriangleTree::IsUsable(t))
                for (const MeshVertex* const v : t->Vertex)
                    if (v->TableIndex < counts.size()) visit(counts[v->TableIndex]);  // faulty meshes come here, too
    };
    std::uint32_t inFans = 0;
    forEachCorner([](std::uint32_t& count) { ++count; });
    forEachCorner([&](std::uint32_t count) { inFans += count > Many; });
    return Step * LeastPart * inFans > mesh.Triangles.size();
}

NearbyPairs::NearbyPairs(const MeshCore& mesh) {
    const auto* const octree = mesh.OptimStruct(MeshCore::Operation::Create, MeshCore::WaitMode::Wait);
    if (!octree) return;
    for (const Leaf leaf : GatherLeaves(mesh, *octree)) m_Groups.push_back({leaf, leaf.size()});
}

NearbyPairs::NearbyPairs(const MeshCore& mesh, double tolerance, CommonCorner kind, Thermometer* gauge)
    : NearbyPairs(mesh, mesh.OptimStruct(MeshCore::Operation::Get, MeshCore::WaitMode::Wait), tolerance, kind, gauge) {}

NearbyPairs::NearbyPairs(const MeshCore& mesh, const TriangleSearchOctree* octree, double tolerance, CommonCorner kind,
                         Thermometer* gauge, const std::vector<char>* isMarked, std::span<Triangle* const> list) {
    StopGauge onlyForStop(gauge);
    const bool isFullOfFans = !octree && (!list.empty() || IsFullOfFans(mesh));
    std::vector<Leaf> leaves;
    if (isFullOfFans) {
        std::vector<Triangle*>& all = m_Own.emplace_back();
        if (list.empty())
            std::ranges::copy_if(mesh.Triangles, std::back_inserter(all), TriangleTree::IsUsable);
        else
            std::ranges::copy_if(list, std::back_inserter(all), TriangleTree::IsUsable);
        leaves.push_back(all);
    } else {
        if (!octree) {
            m_Octree = std::make_unique<TriangleSearchOctree>(TriangleSearchOctree::Cells::Coarse);
            m_Octree->Init(mesh, &onlyForStop, nullptr);
            octree = m_Octree.get();
        }
        leaves = GatherLeaves(mesh, *octree);
    }
    ThrowIfStopped(gauge);
    Fans fans(mesh, leaves, tolerance, kind, gauge);
    std::vector<char> isAmongSlivers(mesh.Triangles.size());
    for (const Leaf leaf : leaves)
        if (isFullOfFans || IsFullOfSlivers(leaf, fans))
            for (const Triangle* const t : leaf) isAmongSlivers[t->TableIndex] = true;
    std::vector<std::uint32_t> slivers;
    for (std::uint32_t t = 0; t < isAmongSlivers.size(); ++t)
        if (isAmongSlivers[t]) slivers.push_back(t);
    ThrowIfStopped(gauge);
    const bool hasSlivers = !slivers.empty();
    if (hasSlivers) {
        const Slivers trees(mesh, slivers, fans, Safety * tolerance, isMarked, &onlyForStop);
        trees.ForEachGroup([this](auto triangles, std::size_t count) { AddOwn(std::move(triangles), count); },
                           &onlyForStop);
    }
    // With these, the others are left to be paired.
    const auto isOther = [&isAmongSlivers](const Triangle* t) { return !isAmongSlivers[t->TableIndex]; };
    for (const Leaf leaf : leaves) {
        const auto otherCount = hasSlivers ? std::size_t(std::ranges::count_if(leaf, isOther)) : leaf.size();
        if (otherCount + 1 >= leaf.size()) {
            m_Groups.push_back({leaf, leaf.size()});
        } else if (otherCount > 0) {
            std::vector<Triangle*> triangles(leaf.begin(), leaf.end());
            std::ranges::stable_partition(triangles, isOther);
            AddOwn(std::move(triangles), otherCount);
        }
    }
    fans.ForEachNeighborhood(isMarked, [&](const std::vector<Triangle*>& near) {
        ThrowIfStopped(gauge);
        AddOwn(near, 1);
    });
    SpreadLargeGroups(m_Groups);
}

NearbyPairs::~NearbyPairs() = default;

void NearbyPairs::AddOwn(std::vector<Triangle*> triangles, std::size_t firstCount) {
    assert(0 < firstCount && firstCount < triangles.size());
    m_Own.push_back(std::move(triangles));
    m_Groups.push_back({m_Own.back(), firstCount});
}

}  // namespace kyl::Data::Surface::Details
