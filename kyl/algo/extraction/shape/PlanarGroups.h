// Cuts a cloud with normals into groups of points that lie in one plane each. A group needn't be connected, and stray
// points make small groups of their own. A face may come in several groups, as a single point beyond the tolerance
// keeps them apart. Points without a normal, or that aren't finite, belong to none.
//
//     for (const auto& [indices, plane] : Helpers::ExtractPlanarPointIds(room, 0.004, 0.1, nullptr)) ...
//
// Made for scenes of flat faces: the time grows with the number of points times that of the groups which face alike.
// Nothing is caught here.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <vector>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Extraction::Helpers {

struct PointIdsAndPlane {
    std::vector<std::uint64_t> PointIds;  // point indices, ascending
    Data::Feature::FPlane Plane;          // without size
};

// The three stages below in a row. The angle is in radians; the progress may be null.
std::deque<PointIdsAndPlane> ExtractPlanarPointIds(const PointCloud& cloud, double tolerance, double angle,
                                                   Thermometer* progress);

// Bins by the direction of the normal. The key is the tenth of a turn around z, from -x, plus ten times the tenth of
// the way from z = -1 to 1.
std::map<std::uint64_t, std::vector<std::uint64_t>> GroupPointIdsByNormalHash(const PointCloud& cloud);

// Each point joins the oldest group whose plane is nearer than the tolerance, or begins one with its tangent plane.
// From its fourth point on, a group's plane is the best fit, and faces as its last point does.
std::vector<PointIdsAndPlane> SplitPointIdsByPlane(const PointCloud& cloud, const std::vector<std::uint64_t>& pointIds,
                                                   const double& tolerance);

// Each group absorbs the later ones that are parallel to it within the angle, if all their points then lie within the
// tolerance of the common best plane, which it takes. A point that both list counts twice in that fit.
std::deque<PointIdsAndPlane> MergePointsWithSimilarPlane(const std::deque<PointIdsAndPlane>& groups,
                                                         const PointCloud& cloud, double tolerance, double angle,
                                                         Thermometer* progress);

// The places of points by their indices, which ascend.
std::vector<GPointDouble> GetPointsOf(const PointCloud& cloud, const std::vector<std::uint64_t>& pointIds);
double ComputeCosAngleBetweenPlanes(const GVector3& a, const GVector3& b);           // of unit normals; never negative
std::uint64_t FindClosestPoint(const PointCloud& cloud, const GPointDouble& point);  // its index; all ones for none

}  // namespace kyl::Algo::Extraction::Helpers
