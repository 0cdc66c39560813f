// The rectangle and the round slot nearest to points along their outline. OutlineFit.cpp does the work for both.
#include "kyl/data/cloud/fit/iS3_BestRectangle.h"
#include "kyl/data/cloud/fit/OutlineFit_internal.h"
#include "kyl/data/cloud/fit/Rejection_internal.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Projection.h"

namespace kyl::Data::Cloud {

using namespace Fit;

void iS3_BestRectangle::BuildOutline(const GPointDouble& centre, const GVector3& normal, const GVector3& direction,
                                     double length, double width, GMultiLine& outline) {
    const GVector3 along = length / 2.0 * direction, across = width / 2.0 * Cross(direction, normal).Normalized();
    outline.Clear();
    for (const GVector3& corner : {along + across, across - along, -along - across, along - across})
        outline.InsertLast(centre + corner, std::min(length, width) / 2.0);
    outline.Close();
}

void iS3_BestRectangle::ComputeElastic(const GCloud& cloud, const GMultiLine& outline,
                                       std::vector<GPointDouble>& projections, std::vector<GPointDouble>& points) {
    points = PointsOf(cloud);
    projections = points;
    if (outline.GetPointCount() < 2) return;
    for (GPointDouble& p : projections) {
        std::size_t nearest = 0;
        double least = std::numeric_limits<double>::max();
        for (std::size_t side = 0; side + 1 < outline.GetPointCount(); ++side) {
            const double square =
                Math::Distance::SquareDistPtLine3D(p, outline.GetPoint(side), outline.GetPoint(side + 1));
            if (square < least) nearest = side, least = square;
        }
        Math::Projection::ProjPtLine(p, p, outline.GetPoint(nearest), outline.GetPoint(nearest + 1),
                                     Math::Projection::WriteFoot::Always);
    }
}

void iS3_BestRectangle::ComputeDimension(const GCloud& cloud, const GPointDouble& centre, const GVector3& normal,
                                         const GVector3& direction, double length, double width, double& lengthSum,
                                         unsigned& lengthCount, double& widthSum, unsigned& widthCount,
                                         double& squares) {
    const Dimension dimension = Fit::ComputeDimension(
        PointsOf(cloud), Outline(OutlineKind::Rectangle, {centre, normal, direction, length, width}));
    const auto fromMiddle = [](const Deviations& past, double size) { return past.Sum + past.Count * size / 2.0; };
    lengthSum = fromMiddle(dimension.PastEnds, length), lengthCount = unsigned(dimension.PastEnds.Count);
    widthSum = fromMiddle(dimension.PastSides, width), widthCount = unsigned(dimension.PastSides.Count);
    squares = dimension.Squares;
}

double iS3_BestRectangle::ComputeExtentAlongLine(const GCloud& cloud, const GPointDouble& point,
                                                 const GVector3& direction) {
    const Deviations heights = HeightsOf(PointsOf(cloud), point, direction.Normalized());
    return heights.Count > 0.0 ? heights.Highest - heights.Lowest : 0.0;
}

int GCloud::BestRectangle(unsigned flags, GPointDouble& centre, GVector3& normal, GVector3& direction, double& length,
                          double& width, double& maxDeviation, double& rmsDeviation, Thermometer* progress) const {
    if (GetNumber() < 4) return 1;
    return FitOutline(*this, OutlineKind::Rectangle, Forced(flags), false, {centre, normal, direction, length, width},
                      maxDeviation, rmsDeviation, progress);
}

int GCloud::BestRectangle(unsigned rejectCount, BestRectangleForce flags, GPointDouble& centre, GVector3& normal,
                          GVector3& direction, double& length, double& width, double& maxDeviation,
                          double& rmsDeviation, GCloud* rejected, GCloud* kept, Thermometer* progress) const {
    Outline outline(OutlineKind::Rectangle, {});
    const auto fitOnce = [&](const GCloud& points, bool, Thermometer* stage) {
        const int failed = points.BestRectangle(unsigned(flags), centre, normal, direction, length, width, maxDeviation,
                                                rmsDeviation, stage);
        outline = {OutlineKind::Rectangle, {centre, normal, direction, length, width}};
        return failed;
    };
    const RejectingFit fit{
        .FewestKept = 4,
        .FitsAny = 4,
        .IsOutline = true,
        .Restart = Restoring(centre, normal, direction, length, width),
        .FitOnce = fitOnce,
        .ResidualOf = [&](const GPointDouble& p) { return std::sqrt(outline.Meet(p).Square); },
        .MakeFeature = [&] { return std::make_unique<Feature::FSquareSlot>(centre, normal, direction, length, width); },
        .EndsOf =
            [&](const Points& points) {
                return PointsAtEnds(OutlineKind::Rectangle, {centre, normal, direction, length, width},
                                    Forced(unsigned(flags)), points);
            }};
    return FitWithRejection(*this, rejectCount, fit, maxDeviation, rmsDeviation, rejected, kept, progress);
}

int GCloud::BestRoundSlot(BestRoundSlotForce flags, GPointDouble& centre, GVector3& normal, GVector3& direction,
                          double& length, double& width, double& maxDeviation, double& rmsDeviation,
                          Thermometer* progress, bool allPoints) const {
    if (GetNumber() < 6) return 1;
    const Forced forced(unsigned(flags) & ~unsigned(BestRoundSlotForce::ForceSquare));
    return FitOutline(*this, OutlineKind::RoundSlot, forced, allPoints, {centre, normal, direction, length, width},
                      maxDeviation, rmsDeviation, progress);
}

int GCloud::BestRoundSlot(unsigned rejectCount, BestRoundSlotForce flags, GPointDouble& centre, GVector3& normal,
                          GVector3& direction, double& length, double& width, double& maxDeviation,
                          double& rmsDeviation, GCloud* rejected, GCloud* kept, Thermometer* progress,
                          bool allPoints) const {
    Outline outline(OutlineKind::RoundSlot, {});
    const auto fitOnce = [&](const GCloud& points, bool, Thermometer* stage) {
        const int failed = points.BestRoundSlot(flags, centre, normal, direction, length, width, maxDeviation,
                                                rmsDeviation, stage, allPoints);
        outline = {OutlineKind::RoundSlot, {centre, normal, direction, length, width}};
        return failed;
    };
    const RejectingFit fit{
        .FewestKept = 4,
        .FitsAny = 6,
        .IsOutline = true,
        .Restart = Restoring(centre, normal, direction, length, width),
        .FitOnce = fitOnce,
        .ResidualOf = [&](const GPointDouble& p) { return std::sqrt(outline.Meet(p).Square); },
        .MakeFeature = [&] { return std::make_unique<Feature::FRoundSlot>(centre, normal, direction, length, width); },
        .EndsOf =
            [&](const Points& points) {
                return PointsAtEnds(OutlineKind::RoundSlot, {centre, normal, direction, length, width},
                                    Forced(unsigned(flags) & ~unsigned(BestRoundSlotForce::ForceSquare)), points);
            }};
    return FitWithRejection(*this, rejectCount, fit, maxDeviation, rmsDeviation, rejected, kept, progress);
}

}  // namespace kyl::Data::Cloud
