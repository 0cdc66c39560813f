// Which points lie on which side of a regular polygon, and how closely. There is at least one side.
#pragma once

#include "kyl/data/cloud/fit/GeneralSlotShared.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Approximation::BestN_Polygon {

using GeneralSlotShared::GeneralSlotData;

// For as many sides as there are reference points.
void computeSidesRefPointsAndNormals(const std::vector<GPointDouble>& points, const GVector3& axis,
                                     const GVector3& firstNormal, std::vector<GPointDouble>& refPoints,
                                     std::vector<GVector3>& normals);
// Fills a list of indices for each side; of equal sides the first counts. In the local frame, side 0 faces along x.
// Points as far as maxDistance, unless that is 0, are left out, and so are those that aren't numbers.
//
// A point belongs to the side whose outermost point it is most level with. So the polygon's place and sizes needn't be
// known; but a side without points takes the last ones of its neighbours. That is good for a start only.
void assignSidesToPoints(const std::vector<GPointDouble>& points, const Math::Algebra::Matrix3x4& toLocal,
                         std::vector<std::vector<std::size_t>>& sides, double maxDistance);
// The same for a polygon of these sizes about the local origin: a point belongs to the side that it lies farthest
// beyond, or least within.
void assignNearestSides(const std::vector<GPointDouble>& points, const Math::Algebra::Matrix3x4& toLocal, double length,
                        double width, std::vector<std::vector<std::size_t>>& sides);
// How far a point lies outside its nearest side at most, and the standard deviation, which is 0 for up to five points.
void computeStatistics(const Data::Cloud::GCloud* cloud, std::size_t sideCount, const GeneralSlotData& polygon,
                       double& maxResidual, double& sigma);

// Where polygons are exchanged, the direction of one with more than four sides leads to a corner, and the length is the
// larger size.
GeneralSlotData dataFromNormalizedToQzCsv(std::size_t sideCount, const GeneralSlotData& polygon);
GeneralSlotData dataFromQzCsvToNormalized(std::size_t sideCount, const GeneralSlotData& polygon);

}  // namespace kyl::Algo::Approximation::BestN_Polygon
