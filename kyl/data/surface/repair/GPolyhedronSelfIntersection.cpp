// Triangles that cross each other stand together in some leaf of the search octree, so only those are paired. Of the
// pairs in a leaf nearly all are close by without crossing: their boxes, or the heights of one triangle's corners over
// the other one, tell so at a small part of the price of the exact answer.
//
// A pair may meet in several leaves. Its answer is the same in each, so repeats are dropped once all are sorted.
#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleIntersection.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/iS3_IntersectionTriTri.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableBits.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Surface {

using Math::Utility::s_AbsoluteAccuracy;
using Partition::Octree3D::TriangleTree;
using Partition::Octree3D::VoxOctree3D;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

using Crossings = std::vector<iS3_IntersectionTriTri>;

void GatherLeaves(const VoxOctree3D* node, std::vector<const VoxOctree3D*>& leaves) {
    if (!node) return;
    if (node->IsInternal()) {
        for (const VoxOctree3D* const child : node->children) GatherLeaves(child, leaves);
    } else if (node->kind == Partition::Octree3D::VoxelType::TwoTables && TriangleTree::TrianglesOf(*node).size() > 1) {
        leaves.push_back(node);
    }
}

bool AreNeighbours(const Triangle& a, const Triangle& b) {
    return a.Neighbor[0] == &b || a.Neighbor[1] == &b || a.Neighbor[2] == &b || b.Neighbor[0] == &a ||
           b.Neighbor[1] == &a || b.Neighbor[2] == &a;
}

// A triangle with what rules out crossings quickly.
struct Candidate {
    const Triangle* triangle;
    GVector3 normal;  // of length 1
    GPointDouble low, high;

    explicit Candidate(const Triangle& t)
        : triangle(&t), normal(t.Corner(0), t.Corner(1), t.Corner(2), true), low(t.Corner(0)), high(t.Corner(0)) {
        for (const int i : {1, 2})
            for (const std::size_t axis : {0, 1, 2}) {
                low[axis] = std::min(low[axis], t.Corner(i)[axis]);
                high[axis] = std::max(high[axis], t.Corner(i)[axis]);
            }
    }
    bool IsApartFrom(const Candidate& other) const {
        const double margin = 2.0 * s_AbsoluteAccuracy;
        for (const std::size_t axis : {0, 1, 2})
            if (low[axis] > other.high[axis] + margin || other.low[axis] > high[axis] + margin) return true;
        return false;
    }
    // Whether the other triangle lies on one side of this one's plane, where it may stand on a common corner.
    bool IsBeside(const Candidate& other) const {
        const Triangle &t = *triangle, &u = *other.triangle;
        int common = -1;
        for (int i = 0; i < 3; ++i)
            if (t.FindVertexIndex(u.Vertex[i]) >= 0) common = i;
        const GPointDouble& onPlane = common < 0 ? t.Corner(0) : u.Corner(common);
        const double margin = 2.0 * s_AbsoluteAccuracy;
        int above = 0, below = 0;
        for (int i = 0; i < 3; ++i) {
            if (i == common) continue;
            const double height = Dot(u.Corner(i) - onPlane, normal);
            above += height > margin;
            below += height < -margin;
        }
        const int needed = common < 0 ? 3 : 2;
        return above == needed || below == needed;
    }
};

// Gives the ends of the segment that they share.
bool DoCross(const Candidate& a, const Candidate& b, GPointDouble* ends) {
    const Triangle *first = a.triangle, *second = b.triangle;
    if (second->TableIndex < first->TableIndex) std::swap(first, second);
    if (AreNeighbours(*first, *second) || a.IsBeside(b) || b.IsBeside(a)) return false;
    return Math::Intersection::IntTriTri(*first, *second, ends) == Math::Intersection::TriangleContact::Segment;
}

// Pairs tested lately. Leaves that lie side by side share many.
class RecentPairs {
public:
    bool Remember(const Triangle& first, const Triangle& second) {  // false when it was there
        const std::uint64_t pair = std::uint64_t{first.TableIndex} << 32 | second.TableIndex;
        return std::exchange(m_Pairs[pair * 0x9E3779B97F4A7C15u >> (64 - Bits)], pair) != pair;
    }

private:
    static constexpr int Bits = 12;
    std::vector<std::uint64_t> m_Pairs = std::vector<std::uint64_t>(1 << Bits);
};

void FindCrossings(std::span<Triangle* const> triangles, std::vector<Candidate>& candidates, RecentPairs& recent,
                   Crossings& found) {
    candidates.clear();
    for (const Triangle* const t : triangles) candidates.emplace_back(*t);
    for (std::size_t i = 0; i < candidates.size(); ++i) {
        for (std::size_t j = i + 1; j < candidates.size(); ++j) {
            const Candidate &a = candidates[i], &b = candidates[j];
            if (a.IsApartFrom(b)) continue;
            const Triangle *first = a.triangle, *second = b.triangle;
            if (second->TableIndex < first->TableIndex) std::swap(first, second);
            if (!recent.Remember(*first, *second)) continue;
            GPointDouble ends[2];
            if (DoCross(a, b, ends)) found.push_back({first, second, ends[0], ends[1]});
        }
    }
}

// Appends the triangles of all leaves that reach into a box.
void GatherTriangles(const VoxOctree3D* node, const TriangleTree::Box& cell, const GPointDouble& low,
                     const GPointDouble& high, std::vector<Triangle*>& found) {
    if (!node) return;
    if (node->IsInternal()) {
        const int first = cell.ChildAt(low), last = cell.ChildAt(high);
        for (int i = first; i <= last; ++i)
            if ((i & first) == first && (i | last) == last)
                GatherTriangles(node->children[i], cell.Child(i), low, high, found);
    } else if (node->kind == Partition::Octree3D::VoxelType::TwoTables) {
        const std::span<Triangle* const> triangles = TriangleTree::TrianglesOf(*node);
        found.insert(found.end(), triangles.begin(), triangles.end());
    }
}

}  // namespace

bool iS3_IntersectionTriTri::DoesAnyCross(const std::vector<Triangle*>& triangles, std::size_t count,
                                          const Primitive::TriangleSearchOctree& octree) {
    std::vector<Candidate> tested;
    Primitive::GBBox box;
    for (const Triangle* const t : std::span(triangles).first(count)) {
        tested.emplace_back(*t);
        box.Update(tested.back().low);
        box.Update(tested.back().high);
    }
    if (tested.empty()) return false;

    std::vector<Triangle*> near = triangles;
    GatherTriangles(octree.GetFirstVoxel(), {octree.GetCenter(), octree.GetSize() / 4}, box.GetLowerPt(),
                    box.GetUpperPt(), near);
    std::ranges::sort(near);
    near.erase(std::unique(near.begin(), near.end()), near.end());
    return std::ranges::any_of(near, [&](const Triangle* t) {
        const Candidate other(*t);
        GPointDouble ends[2];
        return std::ranges::any_of(tested, [&](const Candidate& c) {
            return c.triangle != t && !c.IsApartFrom(other) && DoCross(c, other, ends);
        });
    });
}

short iS3_IntersectionTriTri::GetIntersections(const GPolyhedron& mesh, Collection::QuickTableOfBit& crossing,
                                               std::vector<iS3_IntersectionTriTri>& found,
                                               General::Thermometer* progress) {
    if (crossing.size() != mesh.Triangles.size())
        crossing = Collection::QuickTableOfBit(mesh.Triangles.size());  // all off

    std::vector<const VoxOctree3D*> leaves;
    const auto* const octree = mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    if (octree) GatherLeaves(octree->GetFirstVoxel(), leaves);

    constexpr std::size_t grain = 256;
    Crossings all = TBBHelper::ParallelReduce(
        TBBHelper::MakeBlockedRange(leaves, grain), Crossings(),
        [](const auto& chunk, Crossings crossings) {
            std::vector<Candidate> candidates;
            RecentPairs recent;
            for (const VoxOctree3D* const leaf : chunk)
                FindCrossings(TriangleTree::TrianglesOf(*leaf), candidates, recent, crossings);
            return crossings;
        },
        [](Crossings left, const Crossings& right) {
            left.insert(left.end(), right.begin(), right.end());
            return left;
        },
        progress);

    const auto pair = [](const iS3_IntersectionTriTri& c) {
        return std::pair(c.First->TableIndex, c.Second->TableIndex);
    };
    std::sort(all.begin(), all.end(), [&](const auto& a, const auto& b) { return pair(a) < pair(b); });
    all.erase(std::unique(all.begin(), all.end(), [&](const auto& a, const auto& b) { return pair(a) == pair(b); }),
              all.end());
    for (const iS3_IntersectionTriTri& c : all) {
        crossing.SetBit(c.First->TableIndex, true);
        crossing.SetBit(c.Second->TableIndex, true);
    }
    found.insert(found.end(), all.begin(), all.end());
    return 0;
}

bool GPolyhedron::ListSelfIntersectingTriangles(const GPolyhedron& mesh, std::vector<Triangle*>& triangles,
                                                Thermometer* progress) {
    Collection::QuickTableOfBit isCrossing(mesh.Triangles.size());
    Crossings crossings;
    iS3_IntersectionTriTri::GetIntersections(mesh, isCrossing, crossings, progress);
    triangles.reserve(triangles.size() + isCrossing.GetNumberOnBits());
    for (Triangle* const t : mesh.Triangles)
        if (t && isCrossing.GetBit(t->TableIndex)) triangles.push_back(t);
    return !triangles.empty();
}

namespace {

// Sets of triangles that hang together by edges, each in the order of the mesh.
struct Groups {
    GPolyhedron::TriangleGroups intersecting;  // triangles that cross others
    GPolyhedron::TriangleGroups pieces;        // what remains of the mesh without them
};

// The groups stand in the order of their first triangles.
Groups GroupTriangles(const GPolyhedron& mesh, const Collection::QuickTableOfBit& isCrossing) {
    constexpr std::uint32_t None = ~0u;
    std::vector<std::uint32_t> groupOf(mesh.Triangles.size(), None);
    std::vector<const Triangle*> next;
    const auto group = [&](bool crossing, GPolyhedron::TriangleGroups& groups) {
        const auto reach = [&](const Triangle* t, std::uint32_t number) {
            if (!mesh.Triangles.IsPresent(t) || groupOf[t->TableIndex] != None) return;
            if (isCrossing.GetBit(t->TableIndex) != crossing) return;
            groupOf[t->TableIndex] = number;
            next.push_back(t);
        };
        for (Triangle* const start : mesh.Triangles) {
            if (!start || isCrossing.GetBit(start->TableIndex) != crossing) continue;
            if (groupOf[start->TableIndex] == None) {
                const auto number = std::uint32_t(groups.size());
                groups.New();
                for (reach(start, number); !next.empty();) {
                    const Triangle* const t = next.back();
                    next.pop_back();
                    for (const Triangle* const n : t->Neighbor) reach(n, number);
                }
            }
            groups[groupOf[start->TableIndex]].push_back(start);
        }
    };
    Groups result;
    group(true, result.intersecting);
    group(false, result.pieces);
    return result;
}

}  // namespace

bool GPolyhedron::HasSelfIntersection(Collection::TableSimpleOf<Triangle>* triangles, Thermometer* progress) const {
    if (triangles) triangles->Clear();
    Collection::QuickTableOfBit isCrossing(Triangles.size());
    Crossings crossings;
    iS3_IntersectionTriTri::GetIntersections(*this, isCrossing, crossings, progress);
    if (!triangles || crossings.empty()) return !crossings.empty();

    const Groups groups = GroupTriangles(*this, isCrossing);
    std::vector<const std::vector<Triangle*>*> largestFirst;
    for (const std::vector<Triangle*>& group : groups.intersecting) largestFirst.push_back(&group);
    std::stable_sort(largestFirst.begin(), largestFirst.end(),
                     [](const auto* a, const auto* b) { return a->size() > b->size(); });
    for (const auto* const group : largestFirst)
        for (Triangle* const t : *group) triangles->Add(t);
    return true;
}

}  // namespace kyl::Data::Surface
