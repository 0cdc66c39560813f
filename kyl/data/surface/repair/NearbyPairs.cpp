// The tip of a cone may have 100,000 triangles, and no octree can part them there: that would make billions of pairs.
// But triangles are convex. So if two with a common corner meet anywhere else, they meet all the way from there to the
// corner, and some direction from the corner leads into both. So the triangles of such a fan are seen from its centre,
// as short arcs on the unit sphere, and only those are paired whose arcs come close to each other.
//
// For that, the boxes of the arcs are swept along the axis on which they are spread most.
#include "kyl/data/surface/repair/NearbyPairs_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <functional>
#include <optional>
#include <unordered_set>
#include <utility>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/math/geometry/Distance.h"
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
constexpr std::uint32_t NoFan = ~0u;

void AddLeaves(const VoxOctree3D* node, std::vector<NearbyTriangles>& leaves) {
    if (!node) return;
    if (node->IsInternal()) {
        for (const VoxOctree3D* const child : node->children) AddLeaves(child, leaves);
    } else if (node->kind == Partition::Octree3D::VoxelType::TwoTables && TriangleTree::TrianglesOf(*node).size() > 1) {
        leaves.push_back({TriangleTree::TrianglesOf(*node), TriangleTree::TrianglesOf(*node).size()});
    }
}

// Triangles that lie on each other share hundreds of leaves, as no octree can part them. Of those that hold no other
// triangles than a larger leaf does, none has a pair of its own.
void RemoveRepeated(std::vector<NearbyTriangles>& leaves, std::size_t triangleCount) {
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
    std::erase_if(leaves, [&](const NearbyTriangles&) { return isRepeated[i++]; });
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
    constexpr double Safety = 10.0;    // for all that is computed on the way to a contact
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
        const GPointDouble& Place() const { return Of->Corner(Corner); }
    };

public:
    // All triangles of such a fan are in the leaf of its centre.
    Fans(const MeshCore& mesh, std::span<const NearbyTriangles> leaves, double tolerance, CommonCorner kind)
        : m_FanOf(mesh.Triangles.size(), NoFan) {
        std::vector<CornerOf> corners;
        std::vector<bool> isTaken(mesh.Triangles.size());
        for (const NearbyTriangles& leaf : leaves) {
            if (leaf.All.size() <= FewAroundCorner) continue;
            for (Triangle* const t : leaf.All) {
                if (isTaken[t->TableIndex]) continue;
                isTaken[t->TableIndex] = true;
                for (const int k : {0, 1, 2}) corners.push_back({t, k});
            }
        }
        std::ranges::stable_sort(corners, std::less<GPointDouble>(), &CornerOf::Place);

        for (auto first = corners.begin(); first != corners.end();) {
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

    bool IsEmpty() const { return m_Arcs.empty(); }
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
        std::unordered_set<const Triangle*> left;
        for (const CornerOf& corner : corners) left.insert(corner.Of);
        for (const CornerOf& start : corners) {
            if (!left.contains(start.Of)) continue;
            std::vector<CornerOf> fan;
            Primitive::WalkFan(start.Of, start.Of->Vertex[start.Corner], [&](Triangle& t, int corner) {
                if (left.erase(&t) > 0) fan.push_back({&t, corner});
            });
            if (fan.size() > FewAroundCorner) AddFan(fan, tolerance);
        }
    }

    std::vector<std::uint32_t> m_FanOf;  // by the index of the triangle
    std::vector<std::vector<Arc>> m_Arcs;
};

}  // namespace

NearbyPairs::NearbyPairs(const MeshCore& mesh) {
    const auto* const octree = mesh.OptimStruct(MeshCore::Operation::Create, MeshCore::WaitMode::Wait);
    if (octree) GatherLeaves(mesh, *octree);
}

NearbyPairs::NearbyPairs(const MeshCore& mesh, double tolerance, CommonCorner kind) {
    const auto* octree = mesh.OptimStruct(MeshCore::Operation::Get, MeshCore::WaitMode::Wait);
    if (!octree) {
        m_Octree = std::make_unique<TriangleSearchOctree>(TriangleSearchOctree::Cells::Coarse);
        m_Octree->Init(mesh, nullptr, nullptr);
        octree = m_Octree.get();
    }
    GatherLeaves(mesh, *octree);
    Fans fans(mesh, m_Groups, tolerance, kind);
    if (fans.IsEmpty()) return;

    const std::vector<NearbyTriangles> leaves = std::exchange(m_Groups, {});
    std::vector<std::uint32_t> present;
    for (const NearbyTriangles& leaf : leaves) {
        present.clear();
        if (leaf.All.size() > FewInLeaf)
            for (const Triangle* const t : leaf.All)
                if (fans.Of(t) != NoFan) present.push_back(fans.Of(t));
        if (present.size() <= FewInLeaf) {
            m_Groups.push_back(leaf);
            continue;
        }
        // The triangles of the largest fan go behind the others, where they aren't paired with each other.
        std::ranges::sort(present);
        std::uint32_t largest = NoFan;
        std::size_t most = 0;
        for (auto first = present.begin(); first != present.end();) {
            const auto end = std::upper_bound(first, present.end(), *first);
            if (std::size_t(end - first) > most) most = std::size_t(end - first), largest = *first;
            first = end;
        }
        std::vector<Triangle*> triangles(leaf.All.begin(), leaf.All.end());
        const auto behind = std::stable_partition(triangles.begin(), triangles.end(),
                                                  [&](const Triangle* t) { return fans.Of(t) != largest; });
        const std::size_t firstCount = std::size_t(behind - triangles.begin());
        if (firstCount > 0) AddOwn(std::move(triangles), firstCount);
    }
    fans.ForEachNeighborhood([this](std::vector<Triangle*> near) { AddOwn(std::move(near), 1); });
}

NearbyPairs::~NearbyPairs() = default;

void NearbyPairs::GatherLeaves(const MeshCore& mesh, const TriangleSearchOctree& octree) {
    AddLeaves(octree.GetFirstVoxel(), m_Groups);
    RemoveRepeated(m_Groups, mesh.Triangles.size());
}

void NearbyPairs::AddOwn(std::vector<Triangle*> triangles, std::size_t firstCount) {
    assert(0 < firstCount && firstCount < triangles.size());
    m_Own.push_back(std::move(triangles));
    m_Groups.push_back({m_Own.back(), firstCount});
}

}  // namespace kyl::Data::Surface::Details
