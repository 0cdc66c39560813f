// The rectangle and the round slot nearest to points along their outline. OutlineFit.cpp does the work for both.
#include "kyl/data/cloud/fit/OutlineFit_internal.h"
#include "kyl/data/cloud/fit/Rejection_internal.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"

namespace kyl::Data::Cloud {

using namespace Fit;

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
        .FewestPoints = 4,
        .FewestKept = 4,
        .IsOutline = true,
        .FitOnce = fitOnce,
        .ResidualOf = [&](const GPointDouble& p) { return outline.Meet(p).Square; },
        .MakeFeature =
            [&] { return std::make_unique<Feature::FSquareSlot>(centre, normal, direction, length, width); }};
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
        .FewestPoints = 6,
        .FewestKept = 4,
        .IsOutline = true,
        .FitOnce = fitOnce,
        .ResidualOf = [&](const GPointDouble& p) { return outline.Meet(p).Square; },
        .MakeFeature = [&] { return std::make_unique<Feature::FRoundSlot>(centre, normal, direction, length, width); }};
    return FitWithRejection(*this, rejectCount, fit, maxDeviation, rmsDeviation, rejected, kept, progress);
}

}  // namespace kyl::Data::Cloud
