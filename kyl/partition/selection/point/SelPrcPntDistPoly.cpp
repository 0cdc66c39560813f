// Within a cell the distance differs from that of the centre by the radius at most. So does the signed distance from a
// closed mesh. Around an open one the side also changes in mid-air: beyond its borders, and halfway between two sheets
// that face the same way. There a cell is only decided when both sides give the same answer.
#include "kyl/partition/selection/point/SelPrcPntDistPoly.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Partition::Selection {

using Data::Primitive::PointOnMesh;
using Math::Utility::s_AbsoluteAccuracy;
using Octree3D::VoxOctree3D;

namespace {

constexpr double Farthest = 1e17;  // which callers know for no limit

bool HasFreeEdge(const VoxOctree3D* node) {
    if (!node) return false;
    if (node->IsInternal()) return std::ranges::any_of(node->children, HasFreeEdge);
    return std::ranges::any_of(Octree3D::TriangleTree::TrianglesOf(*node),
                               [](const Triangle* t) { return !t->Neighbor[0] || !t->Neighbor[1] || !t->Neighbor[2]; });
}

}  // namespace

SelPrcPntDistPoly::SelPrcPntDistPoly(Data::Primitive::TriangleSearchOctree& tree, double minDist, double maxDist)
    : m_SearchTree(tree),
      m_MinDist(std::clamp(std::min(minDist, maxDist), -Farthest, Farthest)),
      m_MaxDist(std::clamp(std::max(minDist, maxDist), -Farthest, Farthest)) {
    if (m_MaxDist - m_MinDist < s_AbsoluteAccuracy) {
        m_MinDist -= s_AbsoluteAccuracy;
        m_MaxDist += s_AbsoluteAccuracy;
    }
    m_MaxAbsDist = std::max(std::abs(m_MinDist), std::abs(m_MaxDist));
    m_IsSideSteady = m_MinDist == -m_MaxDist || !HasFreeEdge(tree.GetFirstVoxel());
}

std::optional<PointOnMesh> SelPrcPntDistPoly::FootOf(const GPointDouble& p, double margin) const {
    const double reach = m_MaxAbsDist + margin + s_AbsoluteAccuracy;  // rounding must not lose those on a bound
    const auto nearest = NearestTriangleTo(m_SearchTree, p, reach);
    if (!nearest.Found) return {};
    return PointOnMesh::Below(p, *nearest.Found, nearest.Where);
}

std::optional<PointOnMesh> SelPrcPntDistPoly::FootOfSelected(const GPointDouble& p) const {
    const std::optional<PointOnMesh> foot = FootOf(p, 0.0);
    if (!foot) return {};
    const double distance = foot->SignedDistance();
    return distance >= m_MinDist && distance <= m_MaxDist ? foot : std::nullopt;
}

SelProc_VoxSelectedOutput SelPrcPntDistPoly::Judge(double low, double high) const {
    if (low > m_MaxDist || high < m_MinDist) return SelProc_VoxAllOut;
    return low >= m_MinDist && high <= m_MaxDist ? SelProc_VoxAllIn : SelProc_VoxExplore;
}

SelProc_VoxSelectedOutput SelPrcPntDistPoly::VoxSelected(VoxOcExplo3D* cell) const {
    const double radius = cell->size * HalfDiagonal;
    const std::optional<PointOnMesh> foot = FootOf(cell->centre, radius);
    if (!foot) return SelProc_VoxAllOut;
    const double distance = foot->SignedDistance();
    const SelProc_VoxSelectedOutput answer = Judge(distance - radius, distance + radius);
    return m_IsSideSteady || answer == Judge(-distance - radius, -distance + radius) ? answer : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcPntDistPoly::CompSelected(void* point, const GCloudSubset* subset,
                                                           SelectedComp*) const {
    return FootOfSelected(WorldPoint(point, subset)) ? SelProc_CompIn : SelProc_CompOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcPntDistPoly&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcPntDistPoly&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}
