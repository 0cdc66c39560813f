// Every fit of clouds and of features, on every hard cloud.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "kyl/data/cloud/fit/ApproxPlaneFromCloud.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/testing/HardInput.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Feature;

// What all fits write to. Those that have no direction or no size leave these as they are.
struct Found {
    GPointDouble Point, Second;
    GVector3 Axis = GVector3::ZDir, XDir = GVector3::XDir;
    // Size and Width start above zero and below 10 * 1e-3, the tightest limit in the test, so a
    // fit that does not write them passes both checks. The unit axes above serve the length checks
    // in the same way.
    double Size = 1e-4, Width = 1e-4, Angle = 0.0, Max = 0.0, Rms = 0.0;
    // Some fits hand out a GCloud and others a PointCloud, hence two pairs. The test does not look
    // into them.
    GCloud Rejected, Kept;
    PointCloud RejectedHandle, KeptHandle;
};

enum class Needs { TwoPlaces, APlane, Depth };  // of the points, to tell the shape
// One fit behind a common signature. Run returns 0 on success, and what it leaves in f counts only
// then. With CanReject false the reject count is ignored, so the test runs such a fit with 0 only.
struct Fit {
    std::string Name;
    Needs Need;
    bool CanReject;
    std::function<int(const PointCloud& cloud, unsigned rejectCount, Found& f)> Run;
};

std::vector<Fit> FitsOfClouds() {
    using enum Needs;
    using Cloud = const PointCloud&;
    return {
        {"plane", APlane, true,
         [](Cloud c, unsigned n, Found& f) {
             return c.Convert().BestPlane(n, f.Point, f.Axis, f.Max, f.Rms, nullptr, &f.Rejected, &f.Kept, 0, nullptr);
         }},
        {"approximate plane", APlane, false,
         [](Cloud c, unsigned, Found& f) {
             // The output is copied even if the code tells of a failure, which does no harm as the
             // test reads f only after a 0.
             const auto [output, code] = Algo::Approximation::ApproxPlaneFromCloud::Compute({c});
             f.Point = output.Plane.Center, f.Axis = output.Plane.Normal;
             return int(code);
         }},
        {"circle", APlane, true,
         [](Cloud c, unsigned n, Found& f) {
             return c.Convert().BestCircle(n, f.Point, f.Axis, f.Size, 0, false, f.Max, f.Rms, nullptr,
                                           &f.RejectedHandle, &f.KeptHandle, nullptr);
         }},
        {"inner circle", APlane, false,
         [](Cloud c, unsigned, Found& f) {
             // The true flattens the points onto their best plane first, so that clouds with depth
             // also give a circle within one plane.
             return c.Convert().BestCircleInner(0, f.Point, f.Axis, f.Size, 0, true, f.Max, f.Rms, nullptr, nullptr,
                                                nullptr);
         }},
        {"outer circle", APlane, false,
         [](Cloud c, unsigned, Found& f) {
             return c.Convert().BestCircleOuter(0, f.Point, f.Axis, f.Size, 0, true, f.Max, f.Rms, nullptr, nullptr,
                                                nullptr);
         }},
        {"circularity", APlane, true,
         [](Cloud c, unsigned n, Found& f) {
             // Only the first two of the four numbers are passed on to the checks. They are still
             // 0 if the fit writes nothing, and a Size of 0 would not pass as sound.
             double ring[4] = {};
             const int failed = c.Convert().BestCircularity(n, f.Point, f.Axis, ring, 0, f.Rms, nullptr,
                                                            &f.RejectedHandle, &f.KeptHandle, nullptr);
             f.Max = ring[0], f.Size = ring[1];
             return failed;
         }},
        {"sphere", Depth, true,
         [](Cloud c, unsigned n, Found& f) {
             return c.Convert().BestSphere(n, f.Point, f.Size, 0, f.Max, f.Rms, nullptr, &f.Rejected, &f.Kept, nullptr,
                                           nullptr);
         }},
        {"cylinder", Depth, true,
         [](Cloud c, unsigned n, Found& f) {
             return c.Convert().BestCylinder(n, 0, f.Point, f.Second, f.Size, f.Max, f.Rms, nullptr, &f.Rejected,
                                             &f.Kept, nullptr);
         }},
        {"cone", Depth, true,
         [](Cloud c, unsigned n, Found& f) {
             // The axis is emptied before the call, unlike in the other fits, so the check for
             // unit length passes only if the fit has written one. The radius stays local and is
             // not checked.
             double radius = 0.0;
             return c.Convert().BestCone(0, f.Point, f.Axis = {}, radius, f.Angle, f.Size, f.Max, f.Rms, nullptr, n,
                                         &f.Rejected, &f.Kept);
         }},
        {"hexagon", APlane, true,
         [](Cloud c, unsigned n, Found& f) {
             return c.Convert().BestN_Polygon(n, 0, 6, f.Point, f.Axis, f.XDir, f.Size, f.Width, f.Max, f.Rms,
                                              &f.Rejected, &f.Kept, nullptr);
         }},
        {"rectangle", APlane, true,
         [](Cloud c, unsigned n, Found& f) {
             return c.Convert().BestRectangle(n, {}, f.Point, f.Axis, f.XDir, f.Size, f.Width, f.Max, f.Rms,
                                              &f.Rejected, &f.Kept, nullptr);
         }},
        {"round slot", APlane, true,
         [](Cloud c, unsigned n, Found& f) {
             return c.Convert().BestRoundSlot(n, {}, f.Point, f.Axis, f.XDir, f.Size, f.Width, f.Max, f.Rms,
                                              &f.Rejected, &f.Kept, nullptr, false);
         }},
    };
}

// initBest(shape, cloud, reject count, found) fits the feature.
template <class Shape, class InitBest>
Fit FitOf(const char* name, Needs need, bool canReject, Shape start, double Shape::*size, InitBest initBest) {
    // All is captured by value: the returned function outlives this call, and each run fits a
    // fresh copy of start, so no result leaks into the next cloud.
    return {name, need, canReject, [=](const PointCloud& cloud, unsigned rejectCount, Found& f) {
                Shape shape = start;
                const int failed = initBest(shape, cloud, rejectCount, f);
                f.Point = shape.Center, f.Size = shape.*size;
                // A shape without a Normal leaves the axis at its unit default. Width is never
                // taken from a feature and keeps its small start value.
                if constexpr (requires { shape.Normal; }) f.Axis = shape.Normal;
                return failed;
            }};
}

std::vector<Fit> FitsOfFeatures() {
    using enum Needs;
    // Shape is named in each call because the {} for start has no type of its own. Where initBest
    // takes no deviations, as for FCircle, Max and Rms stay 0 and only the size is held to the
    // limit.
    return {
        FitOf<FLine>(
            "FLine", TwoPlaces, true, {}, &FLine::Length,
            [](FLine& s, auto& c, unsigned n, Found& f) { return s.InitBest(c, n, false, false, &f.Max, &f.Rms); }),
        FitOf<FPlane>("FPlane", APlane, true, {}, &FPlane::Length,
                      [](FPlane& s, auto& c, unsigned n, Found& f) {
                          return s.InitBest(c, MF_CreateMethod_Plane::LeastSquares, n, 0, nullptr, &f.Max, &f.Rms);
                      }),
        FitOf<FCircle>("FCircle", APlane, true, {}, &FCircle::Radius,
                       [](FCircle& s, auto& c, unsigned n, Found&) {
                           return s.InitBest(c, MF_CreateMethod_Circle::LeastSquares, n, 0);
                       }),
        FitOf<FSphere>("FSphere", Depth, true, {}, &FSphere::Radius,
                       [](FSphere& s, auto& c, unsigned n, Found& f) {
                           return s.InitBest(c, MF_CreateMethod_Sphere::LeastSquares, n, 0, &f.Max, &f.Rms);
                       }),
        FitOf<FCylinder>("FCylinder", Depth, true, {}, &FCylinder::Radius,
                         [](FCylinder& s, auto& c, unsigned n, Found& f) {
                             return s.InitBest(c, MF_CreateMethod_Cylinder::LeastSquares, n, 0, nullptr, &f.Max,
                                               &f.Rms);
                         }),
        FitOf<FCone>(
            "FCone", Depth, true, {}, &FCone::Length,
            [](FCone& s, auto& c, unsigned n, Found& f) { return s.InitBest(c, {}, n, nullptr, &f.Max, &f.Rms); }),
        FitOf<FRegularPolygon>("FRegularPolygon", APlane, false, {{}, GVector3::ZDir, GVector3::XDir, 6, 1.0},
                               &FRegularPolygon::Size,
                               [](FRegularPolygon& s, auto& c, unsigned, Found&) {
                                   return s.InitBest(c, MF_CreateMethod_RegularPolygon::BestFit, 0, nullptr, nullptr,
                                                     FRegularPolygon::FixNormal | FRegularPolygon::FixXDir, nullptr);
                               }),
        FitOf<FSquareSlot>("FSquareSlot", APlane, true, {}, &FSquareSlot::Length,
                           [](FSquareSlot& s, auto& c, unsigned n, Found&) {
                               return s.InitBest(c, MF_CreateMethod_SquareSlot::BestFit, n, nullptr, nullptr, 0,
                                                 nullptr);
                           }),
        FitOf<FRoundSlot>("FRoundSlot", APlane, false, {}, &FRoundSlot::Length,
                          [](FRoundSlot& s, auto& c, unsigned, Found&) { return s.InitBest(c, {}, nullptr, nullptr); }),
    };
}

// Goes by the names that HardInput gives its clouds, so a renamed cloud would silently lose its
// expectation. True means that a success is an error; false allows both outcomes. On "on a plane",
// for example, a sphere must fail but a circle may be found.
bool MustFail(const std::string& cloud, Needs need) {
    return cloud == "empty" || cloud == "one point" || cloud == "all equal" ||
           (cloud == "on a line" && need != Needs::TwoPlaces) || (cloud == "on a plane" && need == Needs::Depth);
}

void ExpectSound(const Found& f) {
    EXPECT_TRUE(f.Point.IsValid());
    EXPECT_NEAR(f.Axis.Length(), 1.0, 1e-9);
    EXPECT_NEAR(f.XDir.Length(), 1.0, 1e-9);
    // A Width that is not a number could slip through std::min here; the sum below catches it.
    EXPECT_GT(std::min(f.Size, f.Width), 0.0);
    // One infinite or undefined term makes the whole sum so, which lets a single check cover all
    // five.
    EXPECT_TRUE(std::isfinite(f.Size + f.Width + f.Angle + f.Max + f.Rms));
}

// Runs each fit on each cloud, without and with rejection. Failing is mostly allowed, but a
// success has to be sound, of plausible size and not on a cloud that cannot tell the shape. Sphere
// fits on sphere clouds are held to more: they must succeed with the right radius.
TEST(HardClouds, EveryFitFailsOrIsSound) {
    constexpr unsigned Strays = 4;  // as many as any cloud has
    std::vector<Fit> fits = FitsOfClouds();
    for (const Fit& fit : FitsOfFeatures()) fits.push_back(fit);
    for (const auto& [name, cloud] : Testing::HardInput::Clouds()) {
        // The scale of the cloud, by which the limits below grow: sizes stay under 0.01 for "tiny"
        // and under 1e7 for "huge".
        const double unit = name == "tiny" ? 1e-3 : name == "huge" ? 1e6 : 1.0;
        const bool hasStrays = name == "not finite" || name == "one at 1e13";
        // These have no strays to reject, so one run without rejection is enough for them.
        const bool isPlainSphere = unit != 1.0 || name == "duplicates" || name == "map coordinates";  // spares refits
        const bool isSphere = isPlainSphere || hasStrays || name == "some removed";
        for (const Fit& fit : fits) {
            for (const unsigned rejectCount : {0u, Strays}) {
                if (rejectCount > 0 && (isPlainSphere || !fit.CanReject)) continue;
                // Names the fit, the cloud and the count in any failure message, as the loops
                // share the same few checks.
                SCOPED_TRACE(fit.Name + ", " + name + ", without " + std::to_string(rejectCount));
                Found f;
                const bool isFound = fit.Run(cloud, rejectCount, f) == 0;
                EXPECT_FALSE(isFound && MustFail(name, fit.Need));
                if (isFound) ExpectSound(f);
                // Strays that take part in the fit may pull the size anywhere, so only soundness
                // is asked. Fits that cannot reject get no further than this on such clouds.
                if (hasStrays && rejectCount == 0) continue;  // they count then
                if (isFound) {
                    EXPECT_LT(std::max(f.Size, f.Rms), 10.0 * unit);
                }
                // The ending without its first letter matches both "sphere" and "FSphere".
                if (isSphere && fit.Name.ends_with("phere")) {
                    // A failed fit counts as radius 0 and so misses the expected 1. Dividing by
                    // unit makes the tolerance relative: for "huge", 1e-5 allows an error of 10 in
                    // a radius of 1e6.
                    EXPECT_NEAR(isFound ? f.Size / unit : 0.0, 1.0, 1e-5);
                }
            }
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
