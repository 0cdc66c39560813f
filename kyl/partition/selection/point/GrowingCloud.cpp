/*
 * Lets a region spread through a cloud by nearest-point searches in the octree of the growing
 * clone. An accepted point goes into that octree at once, so the next search can link to it. The
 * methods are const but change the growing cloud through pointers, and apart from the bool test
 * and GetSquareDistance they need a non-null octree.
 */
#include "kyl/partition/selection/point/GrowingCloud.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/ClosestPoint_internal.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Partition::Selection {

using Octree3D::FindClosestPoint;

GrowingCloud::GrowingCloud(const GCloud* walked, GCloud* growing, double squareDistance)
    : m_SquareDistance(squareDistance) {
    if (!growing || !walked) return;
    GCloud::GetSubsetsMap(*walked, *growing, m_Subsets);
    growing->OptimStructEnable(GCloud::WaitMode::Wait, nullptr, nullptr);
    m_Octree = growing->GetOctree(true);
}

bool GrowingCloud::Score(Octree3D::VoxOcExplo3D& cell) const { return Score(cell, NoLimit); }

bool GrowingCloud::Reaches(Octree3D::VoxOcExplo3D& cell) const {
    // The growing distance plus the radius of the sphere around the cell. With a square distance
    // of 4 and a cell of size 2 that is 2 + 1.73: if nothing grown lies within 3.73 of the centre,
    // no point of the cell can have a link within 2.
    return Score(cell, std::sqrt(m_SquareDistance) + cell.size * HalfDiagonal);
}

bool GrowingCloud::Score(Octree3D::VoxOcExplo3D& cell, double radius) const {
    const PointInfo nearest = FindClosestPoint(*m_Octree, {cell.centre, radius * radius});
    if (!nearest.Point) return false;
    cell.score = (WorldPoint(nearest.Point, nearest.Subset) - cell.centre).SquareLength();
    return true;
}

bool GrowingCloud::Join(const PointInfo& point) const {
    const GPointDouble p = WorldPoint(point.Point, point.Subset);
    const std::optional<GPointDouble> link = FindLink(p);
    // A point that coincides with its link is refused too. Add comes last because it changes the
    // cloud.
    return link && (*link - p).SquareLength() >= Math::Utility::s_AbsoluteAccuracySquare && Add(point);
}

std::optional<GPointDouble> GrowingCloud::FindLink(const GPointDouble& p) const {
    const PointInfo nearest = FindClosestPoint(*m_Octree, {p, m_SquareDistance});
    return nearest.Point ? std::optional(WorldPoint(nearest.Point, nearest.Subset)) : std::nullopt;
}

bool GrowingCloud::Add(const PointInfo& point) const {
    const auto subset = m_Subsets.find(point.Subset);
    // The bit guards against inserting a point twice, so it is set before the octree is touched.
    if (subset == m_Subsets.end() || !subset->second->SetBit(point.Index, true)) return false;
    Math::Algebra::GPointSimple* representative = nullptr;
    m_Octree->Insert({point.Point, subset->second, point.Index}, Octree3D::InsertAlways, representative);
    return true;
}

}  // namespace kyl::Partition::Selection
