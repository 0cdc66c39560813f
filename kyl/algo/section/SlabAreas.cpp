// A point is on an outline when an empty disk touches it, as the vertices of an alpha shape are. In an area there are
// none: so a leaf of the octree lies deep in one when no such point is around it. On a curve there is none so deep, be
// it some leaves thick. The area is what isn't on an outline near deep leaves; of the leaves beside it, only the points
// on the outline are kept.
#include "kyl/algo/section/SlabAreas_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numbers>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/selection/shape/SelPrcPlane2.h"

namespace kyl::Algo::Section {

using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResultSet;
using Partition::Octree3D::RadiusResultSet;
using Partition::Selection::SelPrcPlane2;
using Leaf = SelPrcPlane2::Leaf;
using Marks = std::vector<char>;  // by leaf; threads write them

namespace {

// In sides of a leaf.
constexpr double DiskRadius = 1.8;      // smaller ones also find room between the points of an uneven area
constexpr double Around = 4.0;          // in sides of a leaf
constexpr double AreaAroundDeep = 8.0;  // as far as its corners

class Outlines {
public:
    Outlines(std::vector<GPointDouble> points, const GVector3& normal) : m_Points(std::move(points)), m_Tree(m_Points) {
        const GVector3 x = GVector3::FindOrthogonal(normal), y = Cross(normal, x);
        for (std::size_t k = 0; k < m_Directions.size(); ++k) {
            const double angle = 2.0 * std::numbers::pi * double(k) / double(m_Directions.size());
            m_Directions[k] = x * std::cos(angle) + y * std::sin(angle);
        }
    }

    // Towards the empty disks that touch a point; null when they lie on opposite sides alike, and nothing without any.
    std::optional<GVector3> OutwardsAt(const GPointDouble& p, double radius) const {
        constexpr double Inner = 0.9;  // for lack of a disk in the very best direction
        RadiusResultSet within(Inner * radius, 1);
        bool isTouched = false;
        GVector3 sum;
        for (const GVector3& direction : m_Directions) {
            m_Tree.RadiusSearch(p + direction * radius, within, false);
            if (!within.Results.empty()) continue;
            isTouched = true;
            sum += direction;
        }
        if (!isTouched) return std::nullopt;
        return sum.Length() > Math::Utility::EPSIL_DBLE ? sum.Normalized() : GVector3();
    }
    // Whether no other point stands before it.
    bool IsOutermost(const GPointDouble& p, double radius) const {
        constexpr double HidingCosine = 0.75;  // between the ways outwards and to the other
        const std::optional<GVector3> outwards = OutwardsAt(p, radius);
        if (!outwards) return false;
        RadiusResultSet around(radius);
        m_Tree.RadiusSearch(p, around, false);
        return std::ranges::none_of(around.Results, [&](const auto& other) {
            const GVector3 offset = m_Points[other.Index] - p;
            return Dot(offset, *outwards) > HidingCosine * offset.Length();
        });
    }

private:
    std::vector<GPointDouble> m_Points;
    KDTree m_Tree;
    std::array<GVector3, 16> m_Directions;
};

std::vector<GPointDouble> FeetOf(const std::vector<Leaf>& leaves) {
    std::vector<GPointDouble> feet;
    for (const Leaf& leaf : leaves) feet.push_back(leaf.Foot);
    return feet;
}

class LeafMap {
public:
    LeafMap(const std::vector<Leaf>& leaves, const GVector3& normal) : m_Leaves(leaves), m_Tree(FeetOf(leaves)) {
        m_Sides.resize(leaves.size());
        ForEachLeaf([&](std::size_t i) {
            KNNResultSet nearest(9);
            m_Tree.KnnSearch(leaves[i].Foot, nearest, false);
            for (const auto& other : nearest.GetResults()) m_Sides[i] = std::max(m_Sides[i], leaves[other.Index].Side);
        });
        FindArea(normal);
    }

    bool HasArea() const { return !m_IsInArea.empty(); }
    bool IsInArea(std::size_t i) const { return m_IsInArea[i] != 0; }
    bool IsBesideArea(std::size_t i) const { return HasAround(i, m_IsInArea); }
    double SideAt(std::size_t i) const { return m_Sides[i]; }  // of the largest leaf there: small ones stand among them

private:
    template <class Call>
    void ForEachLeaf(const Call& call) const {
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices(m_Leaves), call);
    }

    bool HasAround(std::size_t i, const Marks& marks) const {
        RadiusResultSet around(Around * m_Sides[i]);
        m_Tree.RadiusSearch(m_Leaves[i].Foot, around, false);
        return std::ranges::any_of(around.Results, [&](const auto& other) { return marks[other.Index] != 0; });
    }

    void FindArea(const GVector3& normal) {
        Marks isOutline(m_Leaves.size()), isDeep(m_Leaves.size());
        const Outlines outlines(FeetOf(m_Leaves), normal);
        ForEachLeaf([&](std::size_t i) {
            isOutline[i] = outlines.OutwardsAt(m_Leaves[i].Foot, DiskRadius * m_Sides[i]).has_value();
        });
        ForEachLeaf([&](std::size_t i) { isDeep[i] = !HasAround(i, isOutline); });

        std::vector<GPointDouble> deep;
        for (std::size_t i = 0; i < m_Leaves.size(); ++i)
            if (isDeep[i]) deep.push_back(m_Leaves[i].Foot);
        if (deep.empty()) return;
        const KDTree deepTree(deep);
        m_IsInArea.resize(m_Leaves.size());
        ForEachLeaf([&](std::size_t i) {
            RadiusResultSet near(AreaAroundDeep * m_Sides[i], 1);
            deepTree.RadiusSearch(m_Leaves[i].Foot, near, false);
            m_IsInArea[i] = !isOutline[i] && !near.Results.empty();
        });
    }

    const std::vector<Leaf>& m_Leaves;
    KDTree m_Tree;
    std::vector<double> m_Sides;
    Marks m_IsInArea;  // empty without an area
};

}  // namespace

void ReduceAreasToOutlines(SelPrcPlane2& selection) {
    const std::vector<Leaf> leaves = selection.m_Leaves;
    const LeafMap map(leaves, selection.m_Normal);
    if (!map.HasArea()) return;

    std::vector<GPointDouble> feet;  // leaf by leaf
    for (const GPointDouble& foot :
         Data::Cloud::CloudRange(std::as_const(*selection.m_Projected), Data::Cloud::Component::Coordinate()))
        feet.push_back(foot);
    const Outlines outlines(feet, selection.m_Normal);
    selection.m_Projected = std::make_unique<GCloud>();
    selection.m_Representatives = std::make_unique<GCloud>();
    selection.m_Leaves.clear();
    std::size_t end = 0;
    for (std::size_t i = 0; i < leaves.size(); ++i) {
        const std::size_t first = std::exchange(end, end + leaves[i].FootCount);
        if (map.IsInArea(i)) continue;
        const bool isBesideArea = map.IsBesideArea(i);
        std::vector<GPointDouble> kept(feet.begin() + std::ptrdiff_t(first), feet.begin() + std::ptrdiff_t(end));
        if (isBesideArea)
            std::erase_if(kept, [&](const GPointDouble& foot) {
                return !outlines.IsOutermost(foot, DiskRadius * map.SideAt(i));
            });
        if (kept.empty()) continue;

        Leaf leaf = leaves[i];
        if (isBesideArea) leaf = {kept[0], std::max(kept.size(), SelPrcPlane2::FewestRepresented), leaf.Side};
        selection.m_Leaves.push_back(leaf);
        for (const GPointDouble& foot : kept) {
            selection.m_Projected->AddPointInMemory(foot);
            if (isBesideArea) selection.m_Representatives->AddPointInMemory(foot);
        }
        if (!isBesideArea && leaf.FootCount >= SelPrcPlane2::FewestRepresented)
            selection.m_Representatives->AddPointInMemory(leaf.Foot);
    }
}

}  // namespace kyl::Algo::Section
