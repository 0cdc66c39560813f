// Which points lie on which side of a regular polygon, and how closely. A point belongs to the side whose outermost
// point it is most level with: so the sizes of the polygon needn't be known. There is at least one side.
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
void assignSidesToPoints(const std::vector<GPointDouble>& points, const Math::Algebra::Matrix3x4& toLocal,
                         std::vector<std::vector<std::size_t>>& sides, double maxDistance);
// How far a point lies outside its side at most, and the standard deviation, which is 0 for up to five points.
void computeStatistics(const Data::Cloud::GCloud* cloud, std::size_t sideCount, const GeneralSlotData& polygon,
                       double& maxResidual, double& sigma);

// Where polygons are exchanged, the direction of one with more than four sides leads to a corner, and the length is the
// larger size.
GeneralSlotData dataFromNormalizedToQzCsv(std::size_t sideCount, const GeneralSlotData& polygon);
GeneralSlotData dataFromQzCsvToNormalized(std::size_t sideCount, const GeneralSlotData& polygon);

}  // namespace kyl::Algo::Approximation::BestN_Polygon
