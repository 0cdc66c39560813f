// Which points lie on which side of an oblong cylinder, and how closely. Its cross-section is a round slot: two half
// circles, joined by two flats. In its local frame it lies about the origin, long along x, and z doesn't count.
#pragma once

#include <utility>

#include "kyl/data/cloud/fit/GeneralSlotShared.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Approximation::BestOblongCylinder {

using GeneralSlotShared::GeneralSlotData;

struct Side {
    enum : int { None = -1, FrontArc = 0, LeftFlat = 1, BackArc = 2, RightFlat = 3, Count = 4 };  // +x, +y, -x, -y
};

// The layout that the outermost of the local points suggest, with the smaller of two opposite extents on both sides:
// for an arc its centre, for a flat its middle. Both outputs have an entry for each side already.
void computeSidesRefPointsAndNormals(const std::vector<GPointDouble>& points, std::vector<GPointDouble>& refPoints,
                                     std::vector<GVector3>& normals);
// The side of a local point, and its distance from it. The arcs have their centres at x = a and -a, and the radius b.
// Exactly level with a centre, the side is None and the distance 0.
void assignSideToPoint(const GPointDouble& point, const std::vector<GVector3>& normals, double a, double b,
                       std::pair<int, double>& result);
// Fills a list of indices for each of the four sides, by the layout that the points suggest. Points as far as
// maxDistance, unless that is 0, are left out.
void assignSidesToPoints(const std::vector<GPointDouble>& points, const Matrix3x4& toLocal,
                         std::vector<std::vector<std::size_t>>& sides, double maxDistance);
// The largest distance of a point from its side, -1e20 without any, and the standard deviation, which is 0 for up to
// five points. The length of the shape runs from tip to tip.
void computeStatistics(const GCloud* cloud, const GeneralSlotData& shape, double& maxResidual, double& sigma);

}  // namespace kyl::Algo::Approximation::BestOblongCylinder
