// Sphere tracing: a ray strides on by the distance to the nearest point of the cloud, so it crosses empty space in few
// steps and misses nothing. Where that point lies on the ray and is of another time, all such points there get a vote;
// unless the ray only grazes their surface, as it does the road far ahead.
#include <algorithm>
#include <cmath>

#include "kyl/algo/analysis/LocalPlane_internal.h"
#include "kyl/algo/filter/moving/RayVotes.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::Filter::Details {

using Ballot = MovingObjectsFilterOnMobileMappingData_internal;

namespace {

constexpr double GrazingCosine = 0.1;         // between ray and normal: within 5.7 degrees of the surface
constexpr std::size_t FewestForANormal = 16;  // fewer points tell no surface that could be grazed

}  // namespace

Ballot::MovingObjectsFilterOnMobileMappingData_internal(PointCloud& cloud, double distanceToRay,
                                                        double distanceToStaticObjects, double timestampThreshold)
    : m_Cloud(cloud),
      m_Box(cloud.ComputeBoundingBox()),
      m_DistanceToRay(distanceToRay),
      m_DistanceToStaticObjects(distanceToStaticObjects),
      m_TimestampThreshold(timestampThreshold),
      m_Tree(cloud),
      m_Votes(cloud.GetPointCount()) {
    using namespace Data::Cloud;
    m_Timestamps.reserve(m_Votes.size());
    for (const double time : CloudRange(cloud, Component::ReadExtraData<Data::ExtraData::CloudTimestampExtraData>()))
        m_Timestamps.push_back(time);
}

void Ballot::PlaneFitRadiusResultSet::Visit(const Partition::Octree3D::KNNResult& point) {
    Neighbours.emplace_back(point.Index, float(point.SquareDistance));
    Moments.Add(point.Point, 1.0);
}

// Null when there is none.
GVector3 Ballot::ComputeNeighbourhoodNormal(const ThreadContext& context) {
    if (context.Around.Neighbours.size() < FewestForANormal) return {};
    return Analysis::Details::NormalOf(context.Around.Moments);
}

bool Ballot::IsOfOtherTime(std::uint64_t point, double time) const {
    return std::abs(m_Timestamps[point] - time) > m_TimestampThreshold;
}

bool Ballot::VoteAround(const GPointDouble& place, const GVector3& direction, double time, ThreadContext& context) {
    PlaneFitRadiusResultSet& around = context.Around;
    around.Neighbours.clear();
    around.Moments = {};
    around.Moments.Reference = place - GVector3(m_Tree.GetCentre());
    m_Tree.RadiusSearch(place, Square(m_DistanceToStaticObjects), around);
    const GVector3 normal = ComputeNeighbourhoodNormal(context);
    if (normal.IsValid() && std::abs(Dot(normal, direction)) <= GrazingCosine) return false;

    bool hasVoted = false;
    for (const auto& [point, squareDistance] : around.Neighbours) {
        if (squareDistance > Square(m_DistanceToRay) || !IsOfOtherTime(point, time)) continue;
        m_Votes[point].fetch_add(1, std::memory_order_relaxed);
        hasVoted = true;
    }
    return hasVoted;
}

bool Ballot::Trace(const GPointDouble& from, const GPointDouble& to, double time, ThreadContext& context) {
    if (!from.IsValid() || !to.IsValid() || !m_Box.Intersects(from, to)) return false;
    const double length = (to - from).Length();
    if (length < Math::Utility::s_AbsoluteAccuracy) return false;
    const GVector3 direction = (to - from) / length;
    // A step that rounding swallows would never end the march.
    const double shortestStep = std::max(m_DistanceToRay, 1e-15 * (GVector3(from).MaxAbs() + length));

    bool hasVoted = false;
    for (double travelled = 0.0; travelled < length - m_DistanceToStaticObjects;) {
        const GPointDouble here = from + direction * travelled;
        m_Tree.KnnSearch(here, context.Nearest, true);
        if (context.Nearest.GetResults().empty()) break;
        const Partition::Octree3D::KNNResult& nearest = context.Nearest.GetResults()[0];
        if ((nearest.Point - to).SquareLength() <= Square(m_DistanceToStaticObjects)) break;  // at what the ray hit

        const GPointDouble foot = from + direction * Dot(nearest.Point - from, direction);
        if (IsOfOtherTime(nearest.Index, time) && (nearest.Point - foot).SquareLength() < Square(m_DistanceToRay))
            hasVoted |= VoteAround(foot, direction, time, context);
        travelled += std::max(shortestStep, (nearest.Point - here).Length());
    }
    return hasVoted;
}

}  // namespace kyl::Algo::Filter::Details
