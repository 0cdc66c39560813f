// Features fitted to clouds. A measured feature finds the shape, with the feature as it was for its nominal element;
// here its deviations become a report.
#include <optional>

#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/measured/Measuring_internal.h"
#include "kyl/data/feature/measured/MF_Circle.h"
#include "kyl/data/feature/measured/MF_Cone.h"
#include "kyl/data/feature/measured/MF_Cylinder.h"
#include "kyl/data/feature/measured/MF_Plane.h"
#include "kyl/data/feature/measured/MF_RegularPolygon.h"
#include "kyl/data/feature/measured/MF_Sphere.h"
#include "kyl/data/feature/measured/MF_SquareSlot.h"

namespace kyl::Data::Feature {

using Details::Range;

namespace {

// The points of a fit, and what becomes of them.
struct FitClouds {
    GCloud All;
    PointCloud Rejected, Kept;
};

// Whether the outputs get their points in the clouds that they have, which other handles may share, or get new ones.
enum class Outputs { InPlace, Replaced };

// fit(clouds) gives the shape, or nothing. The cloud may also be an output.
template <class Shape, class Fit>
int BecomeBest(Shape& shape, const PointCloud& cloud, PointCloud* rejected, PointCloud* kept, Outputs outputs,
               const Fit& fit) {
    try {
        FitClouds clouds{cloud.Convert(), {}, {}};
        for (PointCloud* const output : {rejected, kept}) {
            if (output && outputs == Outputs::Replaced) *output = PointCloud();
            if (output) output->Convert().Empty();
        }
        if (const std::optional<Shape> best = fit(clouds)) {
            if (rejected) GCloud::Swap(rejected->Convert(), clouds.Rejected.Convert());
            if (kept) GCloud::Swap(kept->Convert(), clouds.Kept.Convert());
            shape = *best;
            return 0;
        }
    } catch (...) {
        HandleException();
    }
    shape.InitNull();
    return 1;
}

// The same with the result of a measured feature.
template <class Shape>
int BecomeMeasured(Shape& shape, auto& measured, const PointCloud& cloud, PointCloud* rejected, PointCloud* kept,
                   Outputs outputs, General::Thermometer* progress = nullptr) {
    return BecomeBest(shape, cloud, rejected, kept, outputs, [&](FitClouds& clouds) -> std::optional<Shape> {
        measured.SetNominal(shape);
        measured.SetMeasuredOn(&clouds.All);
        const int failed = measured.UpdateMeasuredFeature(rejected ? &clouds.Rejected : nullptr, progress);
        measured.ClearMeasuredOnTable();
        if (failed || !measured.getResult()) return {};
        clouds.Kept = measured.MeasuredCloud;
        return *measured.getResult();
    });
}

// The deviations of a measured feature, against the distance that they should be.
Range DeviationsFrom(double distance, const auto& measured) {
    return {measured.LowestDeviation - distance, measured.HighestDeviation - distance};
}

// Into the outputs that are given. 0.
int Report(const auto& measured, double distance, double* spread, double* largest, double* deviation) {
    if (spread) *spread = DeviationsFrom(0.0, measured).Size();
    if (largest) *largest = DeviationsFrom(distance, measured).Reach();
    if (deviation) *deviation = measured.StdDeviation;
    return 0;
}

}  // namespace

int FPlane::InitBest(const PointCloud& cloud, MF_CreateMethod_Plane method, double rejectionCount, unsigned fixedFlags,
                     double* flatness, double* maxDistance, double* deviation, PointCloud* otherPoints,
                     PointCloud* usedPoints) {
    MF_Plane measured;
    measured.CreateMethod = method;
    measured.RejectedPointCount = float(rejectionCount);
    measured.IsCenterFixed = fixedFlags & FixCenter;
    measured.IsNormalFixed = fixedFlags & FixNormal;
    if (BecomeMeasured(*this, measured, cloud, otherPoints, usedPoints, Outputs::InPlace) != 0) return 1;
    return Report(measured, 0.0, flatness, maxDistance, deviation);
}

int FCircle::InitBest(const PointCloud& cloud, MF_CreateMethod_Circle method, unsigned rejectCount, unsigned fixFlags,
                      std::array<double, 5>* results, PointCloud* rejected, PointCloud* kept, Thermometer* progress) {
    MF_Circle measured(method);
    measured.RejectedPointCount = float(rejectCount);
    measured.IsRadiusFixed = fixFlags & FixRadius;
    measured.IsCenterFixed = fixFlags & FixCenter;
    measured.IsNormalFixed = fixFlags & FixNormal;
    if (BecomeMeasured(*this, measured, cloud, rejected, kept, Outputs::InPlace, progress) != 0) return 1;
    const Range off = DeviationsFrom(Radius, measured);
    if (results) *results = {off.High, off.Low, off.Size(), off.Reach(), measured.StdDeviation};
    return 0;
}

int FSphere::InitBest(const PointCloud& cloud, MF_CreateMethod_Sphere method, double rejectionCount,
                      unsigned fixedFlags, double* maxDeviation, double* deviation, PointCloud* rejected,
                      PointCloud* used) {
    MF_Sphere measured;
    measured.CreateMethod = method;
    measured.RejectedPointCount = float(rejectionCount);
    measured.IsRadiusFixed = fixedFlags & FixRadius;
    measured.IsCenterFixed = fixedFlags & FixCenter;
    if (BecomeMeasured(*this, measured, cloud, rejected, used, Outputs::InPlace) != 0) return 1;
    return Report(measured, Radius, nullptr, maxDeviation, deviation);
}

int FCylinder::InitBest(const PointCloud& cloud, MF_CreateMethod_Cylinder method, double rejectionCount,
                        unsigned fixedFlags, double* cylindricity, double* maxDeviation, double* deviation,
                        PointCloud* otherPoints, PointCloud* usedPoints) {
    MF_Cylinder measured;
    measured.CreateMethod = method;
    measured.RejectedPointCount = float(rejectionCount);
    measured.IsRadiusFixed = fixedFlags & FixRadius;
    measured.IsCenterFixed = fixedFlags & FixCenter;
    measured.IsNormalFixed = fixedFlags & FixAxis;
    if (BecomeMeasured(*this, measured, cloud, otherPoints, usedPoints, Outputs::Replaced) != 0) return 1;
    return Report(measured, Radius, cylindricity, maxDeviation, deviation);
}

int FCone::InitBest(const PointCloud& cloud, MF_CreateMethod_Cone, double rejectCount, double* spread,
                    double* maxDeviation, double* deviation, PointCloud* rejected, PointCloud* kept) {
    MF_Cone measured;
    measured.RejectedPointCount = float(rejectCount);
    if (BecomeMeasured(*this, measured, cloud, rejected, kept, Outputs::Replaced) != 0) return 1;
    return Report(measured, 0.0, spread, maxDeviation, deviation);
}

int FRegularPolygon::InitBest(const PointCloud& cloud, MF_CreateMethod_RegularPolygon method, unsigned,
                              PointCloud* rejected, PointCloud* kept, unsigned fixFlags, Thermometer* progress) {
    MF_RegularPolygon measured(method);
    measured.IsCenterFixed = fixFlags & FixCenter;
    measured.IsNormalFixed = fixFlags & FixNormal;
    measured.IsXDirFixed = fixFlags & FixXDir;
    measured.IsInnerDiameterFixed = fixFlags & FixSize;
    return BecomeMeasured(*this, measured, cloud, rejected, kept, Outputs::InPlace, progress);
}

int FSquareSlot::InitBest(const PointCloud& cloud, MF_CreateMethod_SquareSlot method, unsigned rejectCount,
                          PointCloud* rejected, PointCloud* used, unsigned fixFlags, Thermometer* progress) {
    MF_SquareSlot measured(method);
    measured.RejectedPointCount = float(rejectCount);
    measured.IsCenterFixed = fixFlags & FixCenter;
    measured.IsNormalFixed = fixFlags & FixNormal;
    measured.IsXDirFixed = fixFlags & FixXDir;
    measured.IsLengthFixed = fixFlags & FixLength;
    measured.IsWidthFixed = fixFlags & FixWidth;
    return BecomeMeasured(*this, measured, cloud, rejected, used, Outputs::InPlace, progress);
}

// A measured round slot fits nothing, so the clouds are asked themselves.
int FRoundSlot::InitBest(const PointCloud& cloud, MF_CreateMethod_RoundSlot, PointCloud* rejected, PointCloud* used) {
    return BecomeBest(
        *this, cloud, rejected, used, Outputs::InPlace, [&](FitClouds& clouds) -> std::optional<FRoundSlot> {
            GPointDouble centre;
            GVector3 normal, direction;
            double length = 0.0, width = 0.0, largest = 0.0, rms = 0.0;
            if (clouds.All.BestRoundSlot({}, centre, normal, direction, length, width, largest, rms, nullptr, false))
                return {};
            const FRoundSlot best(centre, normal, direction, length, width);
            if (used) {
                clouds.Kept.Convert() = clouds.All;
                clouds.Kept.Convert().ComputeDeviationsToFeature(best);
            }
            return best;
        });
}

}  // namespace kyl::Data::Feature
