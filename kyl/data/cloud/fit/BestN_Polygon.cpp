/*
 * Sorts points to the sides of a polygon in two ways and derives the deviations from the second.
 * The first way needs no sizes: it finds the outermost point for each side normal and compares
 * distances to those. The second takes length and width as known and picks the side that a point
 * is farthest beyond. computeStatistics centres the cloud, sorts it in the second way and sums the
 * residuals. The last two functions convert a polygon to and from the form in which it is
 * exchanged.
 */
#include "kyl/data/cloud/fit/BestN_Polygon.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/cloud/fit/BestElementShared.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::Approximation::BestN_Polygon {

using GeneralSlotShared::computeSideNormal;
using Points = std::vector<GPointDouble>;

void computeSidesRefPointsAndNormals(const Points& points, const GVector3& axis, const GVector3& firstNormal,
                                     Points& refPoints, std::vector<GVector3>& normals) {
    // The number of sides is taken from refPoints, so normals must have at least that size
    // already.
    for (std::size_t k = 0; k < refPoints.size(); ++k) {
        normals[k] = computeSideNormal(refPoints.size(), axis, firstNormal, k);
        refPoints[k] = GeneralSlotShared::findSideRefPoint(points, axis, normals[k]);
    }
}

void assignSidesToPoints(const Points& points, const Math::Algebra::Matrix3x4& toLocal,
                         std::vector<std::vector<std::size_t>>& sides, double maxDistance) {
    Points local = points, outermost(sides.size());
    BestElementShared::transformPoints(local, toLocal);
    std::vector<GVector3> normals(sides.size());
    // The points are in the local frame by now, so its own z and x axes stand for the polygon's
    // axis and first normal.
    computeSidesRefPointsAndNormals(local, GVector3::ZDir, GVector3::XDir, outermost, normals);

    for (std::vector<std::size_t>& side : sides) side.clear();
    for (std::size_t i = 0; i < local.size(); ++i) {
        std::vector<std::size_t>* nearest = nullptr;
        double least = maxDistance == 0.0 ? NoLimit : maxDistance;
        for (std::size_t k = 0; k < sides.size(); ++k) {
            const double distance = std::abs(Dot(local[i] - outermost[k], normals[k]));
            // Being strict, this keeps the first of equal sides and drops points at the limit
            // itself. A distance that isn't a number never passes, so nearest stays null for such
            // a point.
            if (distance < least) least = distance, nearest = &sides[k];
        }
        if (nearest) nearest->push_back(i);
    }
}

void assignNearestSides(const Points& points, const Math::Algebra::Matrix3x4& toLocal, double length, double width,
                        std::vector<std::vector<std::size_t>>& sides) {
    std::vector<GVector3> normals;
    for (std::size_t k = 0; k < sides.size(); ++k) {
        normals.push_back(computeSideNormal(sides.size(), GVector3::ZDir, GVector3::XDir, k));
        sides[k].clear();
    }
    for (std::size_t i = 0; i < points.size(); ++i) {
        const GVector3 local(toLocal * points[i]);
        std::vector<std::size_t>* nearest = nullptr;
        double most = -std::numeric_limits<double>::infinity();
        for (std::size_t k = 0; k < sides.size(); ++k) {
            // The value is negative inside. For length 3 and width 5, the point (0.25, -1.5, 0)
            // gets -1.25, -4, -1.75 and -1 for the four sides and so belongs to the last.
            const double beyond = Dot(local, normals[k]) - (k % 2 == 0 ? length : width) / 2.0;
            if (beyond > most) most = beyond, nearest = &sides[k];
        }
        if (nearest) nearest->push_back(i);
    }
}

void computeStatistics(const Data::Cloud::GCloud* cloud, std::size_t sideCount, const GeneralSlotData& polygon,
                       double& maxResidual, double& sigma) {
    constexpr std::size_t Unknowns = 5;
    Points points;
    BestElementShared::transformPointsToCentroid(cloud, polygon.center, points);
    // The origin is null because the points have been moved to the centre already.
    const Math::Algebra::Matrix3x4 toLocal = BestElementShared::GetTransf({}, polygon.axis, polygon.direction);
    std::vector<std::vector<std::size_t>> sides(sideCount);
    assignNearestSides(points, toLocal, polygon.length, polygon.width, sides);

    // Residuals have a sign, so the largest is negative when all points lie inside. This start
    // value remains if no point gets a side.
    maxResidual = -1e20;
    double squares = 0.0;
    for (std::size_t k = 0; k < sideCount; ++k) {
        // The points were centred but not turned, so the normals are built from the frame's rows,
        // in world directions.
        const GVector3 outwards = computeSideNormal(sideCount, toLocal.Row(2), toLocal.Row(0), k);
        for (const std::size_t i : sides[k]) {
            const double residual =
                Dot(GVector3(points[i]), outwards) - (k % 2 == 0 ? polygon.length : polygon.width) / 2.0;
            maxResidual = std::max(maxResidual, residual);
            squares += residual * residual;
        }
    }
    // The check also keeps the unsigned difference from wrapping.
    sigma = points.size() > Unknowns ? std::sqrt(squares / double(points.size() - Unknowns)) : 0.0;
}

GeneralSlotData dataFromNormalizedToQzCsv(std::size_t sideCount, const GeneralSlotData& polygon) {
    GeneralSlotData out = polygon;
    // Step 1 of twice as many sides is half the angle between neighbouring normals, for example 30
    // degrees with six sides.
    if (sideCount > 4) out.direction = computeSideNormal(2 * sideCount, out.axis, out.direction, 1);
    // When the sizes change places, the direction must make a quarter turn with them. Length 3
    // along x and width 5 become length 5 along y and width 3.
    if (out.width > out.length) {
        std::swap(out.length, out.width);
        out.direction = Cross(out.axis, out.direction);
    }
    return out;
}

GeneralSlotData dataFromQzCsvToNormalized(std::size_t sideCount, const GeneralSlotData& polygon) {
    GeneralSlotData out = polygon;
    // The reversed axis turns the direction back by the same half step.
    if (sideCount > 4) out.direction = computeSideNormal(2 * sideCount, -out.axis, out.direction, 1);
    return out;
}

}  // namespace kyl::Algo::Approximation::BestN_Polygon
