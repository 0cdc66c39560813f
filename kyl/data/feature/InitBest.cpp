// Features fitted to clouds. The cloud finds the shape; here its numbers become a feature, and its deviations a report.
#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/FCircle.h"
#include "kyl/data/feature/FCone.h"
#include "kyl/data/feature/FCylinder.h"
#include "kyl/data/feature/FRegularPolygon.h"
#include "kyl/data/feature/FRoundSlot.h"
#include "kyl/data/feature/FSphere.h"
#include "kyl/data/feature/FSquareSlot.h"
#include "kyl/data/feature/Outline.h"

namespace kyl::Data::Feature {

using Cloud::GCloud;
using Cloud::PointCloud;
using Math::Algebra::GPointDouble;
using Math::Algebra::GVector3;

namespace {

// The points of a fit, and what becomes of them.
struct FitClouds {
    const GCloud All;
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

// The lowest and the highest of some distances, against the one that they should be.
struct Spread {
    double Range[2] = {};

    double Width() const { return Range[1] - Range[0]; }
    double Reach(double nominal) const { return std::max(std::abs(Range[0] - nominal), std::abs(Range[1] - nominal)); }
};

void Report(double* output, double value) {
    if (output) *output = value;
}

struct CylinderFit {
    FCylinder Cylinder;
    double Rms = 0.0;
    PointCloud Rejected, Kept;
};

std::optional<CylinderFit> FitCylinder(const GCloud& points, unsigned rejectCount, unsigned flags,
                                       const FCylinder& start) {
    CylinderFit fit;
    GPointDouble first = start.Center, second = first + start.Normal * std::max(start.Length, 1.0);
    double radius = start.Radius, largest = 0.0;
    if (points.BestCylinder(rejectCount, flags, first, second, radius, largest, fit.Rms, nullptr,
                            &fit.Rejected.Convert(), &fit.Kept.Convert(), nullptr) != 0) {
        return {};
    }
    if (Dot(second - first, start.Normal) < 0.0) std::swap(first, second);
    fit.Cylinder.Init(first, second - first, radius, (second - first).Length());
    return fit;
}

}  // namespace

int FCircle::InitBest(const PointCloud& cloud, MF_CreateMethod_Circle method, unsigned rejectCount, unsigned fixFlags,
                      std::array<double, 5>* results, PointCloud* rejected, PointCloud* kept, Thermometer* progress) {
    return BecomeBest(*this, cloud, rejected, kept, Outputs::InPlace, [&](FitClouds& clouds) -> std::optional<FCircle> {
        const unsigned flags = fixFlags & (FixRadius | FixCenter | FixNormal);
        GPointDouble center = Center;
        GVector3 normal = Normal;
        double radius = Radius, largest = 0.0, rms = 0.0;
        int failed = 1;
        if (method == MF_CreateMethod_Circle::LeastSquares) {
            failed = clouds.All.BestCircle(rejectCount, center, normal, radius, flags, true, largest, rms, nullptr,
                                           &clouds.Rejected, &clouds.Kept, progress);
        } else if (method == MF_CreateMethod_Circle::BestCircularity) {  // a ring can only start from a radius
            constexpr unsigned FromRadius = 8, InPlane = 128;
            double ring[4] = {0.0, 0.0, 0.0, radius};
            failed = clouds.All.BestCircularity(rejectCount, center, normal, ring,
                                                flags | InPlane | (flags & FixRadius ? FromRadius : 0u), rms, nullptr,
                                                &clouds.Rejected, &clouds.Kept, progress);
            radius = ring[3];
        }
        if (failed || !normal.IsValid()) return {};

        if (results) {
            const GCloud& inside = clouds.Kept.Convert();
            Spread spread;
            inside.GetRangeOfDist2Axis(center, normal, spread.Range);
            *results = {spread.Range[1] - radius, spread.Range[0] - radius, spread.Width(), spread.Reach(radius),
                        inside.GetStdDevOfDist2Axis(center, normal, nullptr)};
        }
        return FCircle(center, normal, radius);
    });
}

int FSphere::InitBest(const PointCloud& cloud, MF_CreateMethod_Sphere method, double rejectionCount,
                      unsigned fixedFlags, double* maxDeviation, double* deviation, PointCloud* rejected,
                      PointCloud* used) {
    return BecomeBest(*this, cloud, rejected, used, Outputs::InPlace, [&](FitClouds& clouds) -> std::optional<FSphere> {
        GPointDouble center = Center;
        double radius = Radius, largest = 0.0, rms = 0.0;
        GCloud& inside = clouds.Kept.Convert();
        if (method != MF_CreateMethod_Sphere::LeastSquares ||
            clouds.All.BestSphere(Details::WholeCount(rejectionCount), center, radius, fixedFlags, largest, rms,
                                  nullptr, &clouds.Rejected.Convert(), &inside, nullptr, nullptr) != 0) {
            return {};
        }
        Spread spread;
        inside.GetRangeOfDist2Point(center, spread.Range);
        Report(maxDeviation, spread.Reach(radius));
        Report(deviation, inside.GetStdDevOfDist2Point(center, nullptr));
        return FSphere(center, radius);
    });
}

int FCylinder::InitBest(const PointCloud& cloud, MF_CreateMethod_Cylinder method, double rejectionCount,
                        unsigned fixedFlags, double* cylindricity, double* maxDeviation, double* deviation,
                        PointCloud* otherPoints, PointCloud* usedPoints) {
    return BecomeBest(
        *this, cloud, otherPoints, usedPoints, Outputs::Replaced, [&](FitClouds& clouds) -> std::optional<FCylinder> {
            constexpr unsigned FromThis = 2 | 8 | 32;
            constexpr double ClearlyBetter = 0.99;
            const unsigned count =
                method == MF_CreateMethod_Cylinder::LeastSquares ? Details::WholeCount(rejectionCount) : 0;
            const unsigned flags = (fixedFlags & FixRadius ? 1u : 0u) | (fixedFlags & FixCenter ? 4u : 0u) |
                                   (fixedFlags & FixAxis ? 16u : 0u);

            // This cylinder may be null, or so poor a start that it leads to another one: so there is a search without
            // it.
            std::optional<CylinderFit> best =
                IsInitialized() ? FitCylinder(clouds.All, count, flags | FromThis, *this) : std::nullopt;
            if (!best || (best->Rms > Math::Utility::s_AbsoluteAccuracy && !(fixedFlags & FixAxis))) {
                const std::optional<CylinderFit> other = FitCylinder(clouds.All, count, flags, *this);
                if (!best || (other && other->Rms < ClearlyBetter * best->Rms)) best = other;
            }
            if (!best) return {};

            clouds.Rejected = best->Rejected, clouds.Kept = best->Kept;
            const FCylinder& cylinder = best->Cylinder;
            Spread spread;
            best->Kept.Convert().GetRangeOfDist2Axis(cylinder.Center, cylinder.Normal, spread.Range);
            Report(cylindricity, spread.Width());
            Report(maxDeviation, spread.Reach(cylinder.Radius));
            Report(deviation, best->Kept.Convert().GetStdDevOfDist2Axis(cylinder.Center, cylinder.Normal, nullptr));
            return cylinder;
        });
}

int FCone::InitBest(const PointCloud& cloud, MF_CreateMethod_Cone, double rejectCount, double* spread,
                    double* maxDeviation, double* deviation, PointCloud* rejected, PointCloud* kept) {
    return BecomeBest(*this, cloud, rejected, kept, Outputs::Replaced, [&](FitClouds& clouds) -> std::optional<FCone> {
        GPointDouble point;
        GVector3 axis;
        double radius = 0.0, angle = 0.0, length = 0.0, largest = 0.0, sigma = 0.0;
        if (clouds.All.BestCone(0, point, axis, radius, angle, length, largest, sigma, nullptr,
                                Details::WholeCount(rejectCount), &clouds.Rejected.Convert(),
                                &clouds.Kept.Convert()) != 0) {
            return {};
        }
        FCone cone(point, angle, axis, radius, Details::AtLeastTiny(length));
        cone.Reverse();  // its base is the wide end
        Spread distances;
        if (spread || maxDeviation) clouds.All.GetRangeOfDist2Cone(cone, distances.Range);
        Report(spread, distances.Width());
        Report(maxDeviation, distances.Reach(0.0));
        Report(deviation, sigma);
        return cone;
    });
}

int FRegularPolygon::InitBest(const PointCloud& cloud, MF_CreateMethod_RegularPolygon method, unsigned,
                              PointCloud* rejected, PointCloud* kept, unsigned fixFlags, Thermometer* progress) {
    return BecomeBest(
        *this, cloud, rejected, kept, Outputs::InPlace, [&](FitClouds& clouds) -> std::optional<FRegularPolygon> {
            if (method != MF_CreateMethod_RegularPolygon::BestFit || !(fixFlags & FixNormal) || !(fixFlags & FixXDir))
                return {};
            const unsigned flags = (fixFlags & (FixNormal | FixXDir | FixSize | FixCenter)) |
                                   unsigned(GCloud::BestRectangleForce::ForceSquare);
            FRegularPolygon best = *this;
            double width = 0.0, largest = 0.0, rms = 0.0;
            if (clouds.All.BestN_Polygon(0, flags, SideCount, best.Center, best.Normal, best.XDir, best.Size, width,
                                         largest, rms, nullptr, kept ? &clouds.Kept.Convert() : nullptr,
                                         progress) != 0) {
                return {};
            }
            return FRegularPolygon(best.Center, best.Normal, best.XDir, SideCount, best.Size);
        });
}

int FSquareSlot::InitBest(const PointCloud& cloud, MF_CreateMethod_SquareSlot method, unsigned rejectCount,
                          PointCloud* rejected, PointCloud* used, unsigned fixFlags, Thermometer* progress) {
    return BecomeBest(
        *this, cloud, rejected, used, Outputs::InPlace, [&](FitClouds& clouds) -> std::optional<FSquareSlot> {
            const auto flags =
                GCloud::BestRectangleForce(fixFlags & (FixNormal | FixXDir | FixLength | FixWidth | FixCenter));
            FSquareSlot best = *this;
            double largest = 0.0, rms = 0.0;
            if (method != MF_CreateMethod_SquareSlot::BestFit ||
                clouds.All.BestRectangle(rejectCount, flags, best.Center, best.Normal, best.XDir, best.Length,
                                         best.Width, largest, rms, &clouds.Rejected.Convert(),
                                         used ? &clouds.Kept.Convert() : nullptr, progress) != 0) {
                return {};
            }
            return FSquareSlot(best.Center, best.Normal, best.XDir, best.Length, best.Width);
        });
}

int FRoundSlot::InitBest(const PointCloud& cloud, MF_CreateMethod_RoundSlot, PointCloud* rejected, PointCloud* used) {
    return BecomeBest(
        *this, cloud, rejected, used, Outputs::InPlace, [&](FitClouds& clouds) -> std::optional<FRoundSlot> {
            FRoundSlot best;
            double largest = 0.0, rms = 0.0;
            if (clouds.All.BestRoundSlot(0, {}, best.Center, best.Normal, best.XDir, best.Length, best.Width, largest,
                                         rms, nullptr, used ? &clouds.Kept.Convert() : nullptr, nullptr, false) != 0) {
                return {};
            }
            return FRoundSlot(best.Center, best.Normal, best.XDir, best.Length, best.Width);
        });
}

}  // namespace kyl::Data::Feature
