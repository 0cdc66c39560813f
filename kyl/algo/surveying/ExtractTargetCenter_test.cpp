/*
 * Builds walls of scan points with painted targets and checks what ExtractTargetCenter finds
 * there, then tries the steps beneath it one by one. Wall lays out a jittered grid, colours it by
 * a function of the wall's own coordinates and places it by a pose. SetIntensities stores the
 * colours twice, so that a test can choose the source by the type id. The lower tests use points
 * whose result is known, or just demand finite numbers on awkward clouds.
 */
#include "kyl/algo/surveying/ExtractTargetCenter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>

#include "kyl/algo/surveying/TargetCross.h"
#include "kyl/algo/surveying/TargetPlane.h"
#include "kyl/algo/surveying/TargetSearch_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Surveying {
namespace {

using namespace Testing;
using Data::Cloud::CloudRange;
using Data::ExtraData::CloudInspectionExtraData;
using Data::ExtraData::CloudScoreExtraData;
using ExitCode = ExtractTargetCenter::ExitCode;
namespace Component = Data::Cloud::Component;

constexpr double Diameter = 0.15, Spacing = Diameter / 40;

// As values, and as scores.
void SetIntensities(GCloud& cloud, const std::vector<float>& values) {
    // The cloud is given float values before they are written. The list follows the order of the
    // points and needs an entry for each, as both loops index it without a check.
    cloud.SetType(GCloud::FloatValue, 0.0f, 0.0f, nullptr, true);
    std::size_t i = 0;
    for (auto& value : CloudRange(cloud, Component::WriteExtraData<CloudInspectionExtraData>()))
        value.SetValueFloat(values[i++]);
    i = 0;
    for (double& score : CloudRange(cloud, Component::WriteExtraData<CloudScoreExtraData>())) score = values[i++];
    cloud.UpdateGradientRange();
}

PointCloud Wall(const Matrix3x4& pose, Random& random, const std::function<bool(double, double)>& isDark,
                int reach = 30) {
    // A reach of 30 gives 61 by 61 points, up to about 30 / 40 = 0.75 diameters from the centre.
    // The jitter is up to half a spacing in the plane and a twentieth across it.
    PointCloud cloud;
    std::vector<float> values;
    for (int i = -reach; i <= reach; ++i) {
        for (int j = -reach; j <= reach; ++j) {
            const GVector3 jitter = random.Vector(-0.5, 0.5);
            const GPointDouble p = GPointDouble(i + jitter.x, j + jitter.y, 0.1 * jitter.z) * Spacing;
            cloud.AddPoint(pose * p);
            values.push_back(float((isDark(p.x, p.y) ? 0.1 : 0.9) + random.Gaussian(0.03)));
        }
    }
    SetIntensities(cloud.Convert(), values);
    return cloud;
}

// x * y is positive in two opposite quarters; the other two, and what lies outside the circle, are
// bright.
bool IsDarkQuarter(double x, double y) { return std::hypot(x, y) < Diameter / 2 && x * y > 0; }

TEST(ExtractTargetCenter, FindsTheCrossInAnyPose) {
    Random random;
    for (int trial = 0; trial < 4; ++trial) {
        Matrix3x4 pose = random.Motion();
        // Far from the origin, coordinates have fewer digits left for the small spacing. With the
        // choice by parity below, each source of intensities is tried both near and far.
        if (trial >= 2) pose.t += GVector3(2'600'000, 5'400'000, 300);
        const PointCloud wall = Wall(pose, random, IsDarkQuarter);
        const GPointDouble centre = pose * GPointDouble(), picked = centre + random.Direction() * (Diameter / 2);
        const int typeId = trial % 2 ? General::GetFactoryTypeId<CloudScoreExtraData>() : -1;

        const auto [target, code] = ExtractTargetCenter::Compute({wall, picked, Diameter, typeId});
        ASSERT_EQ(code, ExitCode::Success) << trial;
        EXPECT_LT((target.Center - centre).Length(), Spacing / 2);
        const GVector3 first = target.FirstLine[1] - target.FirstLine[0];
        const GVector3 second = target.SecondLine[1] - target.SecondLine[0];
        EXPECT_NEAR(Dot(first, second), 0.0, 1e-8);
        EXPECT_LT((target.SecondLine[0] + second / 2 - target.Center).Length(), 1e-8);
        const GVector3 inPlane = pose.Inverse() * first / Diameter;
        // Either arm may come first and point either way. The larger of the two shares of its unit
        // vector is the cosine of its angle to the nearer axis, and that angle may be up to 1.5
        // degrees.
        EXPECT_NEAR(std::max(std::abs(inPlane.x), std::abs(inPlane.y)), 1.0,
                    1 - std::cos(1.5 * std::numbers::pi / 180));
    }
}

TEST(ExtractTargetCenter, GivesThePickedOneOfTwoTargets) {
    Random random;
    // The centres are 1.2 diameters apart, so both targets lie within the two diameters searched.
    // As they are painted alike, the distance from the pick has to decide.
    const GPointDouble centre(0.6 * Diameter, 0, 0), other(-centre.x, 0, 0);
    const auto isDark = [&](double x, double y) {
        return IsDarkQuarter(x - centre.x, y) || IsDarkQuarter(x - other.x, y);
    };
    const PointCloud wall = Wall({}, random, isDark, 50);
    for (const GPointDouble& picked : {centre, other}) {
        const auto [target, code] = ExtractTargetCenter::Compute({wall, picked, Diameter});
        ASSERT_EQ(code, ExitCode::Success);
        EXPECT_LT((target.Center - picked).Length(), Spacing / 2);
    }
}

TEST(ExtractTargetCenter, FindsNoTargetWhereThereIsNone) {
    Random random;
    // No contrast, a single straight edge, and noise without a shape.
    const std::function<bool(double, double)> patterns[] = {[](double, double) { return false; },
                                                            [](double x, double) { return x > 0; },
                                                            [&](double, double) { return random.Number() < 0.5; }};
    for (const auto& pattern : patterns)
        EXPECT_EQ(ExtractTargetCenter::Compute({Wall({}, random, pattern), {}, Diameter}).ExitCode,
                  ExitCode::TargetNotFound);

    const PointCloud wall = Wall({}, random, IsDarkQuarter), plain = Clouds::InCube(10, 1.0);
    // The pick is 1 above the wall, beyond the 2 * 0.15 = 0.3 that is searched.
    EXPECT_EQ(ExtractTargetCenter::Compute({wall, {0, 0, 1}, Diameter}).ExitCode, ExitCode::TargetNotFound);
    EXPECT_EQ(ExtractTargetCenter::Compute({plain, {}, Diameter}).ExitCode, ExitCode::NoIntensity);
    // The first id belongs to no type; the second does, but the points have no scores.
    for (const int typeId : {123456, General::GetFactoryTypeId<CloudScoreExtraData>()})
        EXPECT_EQ(ExtractTargetCenter::Compute({plain, {}, Diameter, typeId}).ExitCode, ExitCode::InvalidIntensityPid);
}

TEST(ExtractTargetCenter, TakesHardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        if (cloud.IsEmpty()) return;
        std::vector<float> stripes;
        // Dark and bright alternate by index and not by place, so they draw no cross.
        for (std::size_t i = 0; i < cloud.GetPointCount(); ++i) stripes.push_back(float(i % 2));
        SetIntensities(cloud.Convert(), stripes);
        EXPECT_EQ(ExtractTargetCenter::Compute({cloud, c.origin, c.size}).ExitCode, ExitCode::TargetNotFound);
    });
}

TEST(TargetSearch, FindsTheSameEdgesInAnyOrder) {
    Clouds::Points points = Clouds::PointsOf(Clouds::InCube(200, 1.0));
    Clouds::Points edges[2];
    for (Clouds::Points& found : edges) {
        PointCloud cloud = Clouds::From(points);
        std::vector<float> values;
        for (const GPointDouble& p : points) values.push_back(p.x > 0.0 ? 1.0f : 0.0f);
        SetIntensities(cloud.Convert(), values);
        found = Clouds::PointsOf(Details::ComputeEdgeCenterCloud(cloud, 0.5, -1));
        // The edges may come in another order when the points do, so they are sorted before the
        // comparison.
        std::ranges::sort(found, {}, &GPointDouble::x);
        std::ranges::reverse(points);
    }
    const auto areSame = [](const GPointDouble& a, const GPointDouble& b) { return a.IsEqual(b); };
    EXPECT_TRUE(std::ranges::equal(edges[0], edges[1], areSame));
}

TEST(TargetPlane, IsCentredOnTheExtentAndTheMedianHeight) {
    const PointCloud cloud = Clouds::From({{0, 1, 5}, {0, -1, 5}, {1, 1, 5}, {1, -1, 5}, {10, 0, 5}});
    const Matrix3x4 toPlane = ComputeTransformationMatrixFromWorldToPlane(cloud);
    // Along x the points run from 0 to 10, so the middle is 5, while their mean is 12 / 5 = 2.4.
    EXPECT_EQ(toPlane * GPointDouble(5, 0, 5), GPointDouble());
    // The axis may point either way, so the sign is left out.
    EXPECT_NEAR(std::abs((toPlane * GPointDouble(10, 0, 5)).x), 5.0, 1e-9);
    EXPECT_FALSE(ExtractBestPlaneCloud(PointCloud(), {}, 1.0));
}

TEST(TargetCross, TakesHardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const double tolerance = 0.02 * c.size;
        if (const auto cross = FindCross(cloud, tolerance)) {
            EXPECT_TRUE(IsFinite(cross->first) && std::isfinite(cross->second));
        }
        const auto [centre, angle] = OptimizeCross(cloud, c.origin, 0.3, 5 * tolerance);
        EXPECT_TRUE(IsFinite(centre) && std::isfinite(angle));
        if (const auto plane = ExtractBestPlaneCloud(cloud, c.origin, tolerance)) {
            EXPECT_TRUE(IsFinite(ComputeTransformationMatrixFromWorldToPlane(*plane) * c.origin));
        }
    });
}

TEST(TargetCross, IsFoundAndRefined) {
    const GPointDouble centre(3, 2, 0);
    const GVector3 first(std::cos(0.3), std::sin(0.3), 0), second(-first.y, first.x, 0);
    PointCloud plus;
    for (int i = 1; i <= 20; ++i) plus.AddPoint(centre + first * i), plus.AddPoint(centre - first * i);
    // So far there are 40 points on one line, and a cross needs a second.
    EXPECT_FALSE(FindCross(plus, 0.1));
    for (int i = 1; i <= 12; ++i) plus.AddPoint(centre + second * i), plus.AddPoint(centre - second * i);

    const auto lines = FindPerpendicularLines(plus, 0.1).value();
    EXPECT_EQ(lines.first.PointIds.size(), 40u);
    // The second line has 24 points, numbered 0 to 23 once the 40 of the first are taken out; in
    // the cloud they are 40 to 63.
    EXPECT_EQ(lines.second.PointIds.back(), 23u);  // among the remaining points
    for (const auto& [found, angle] :
         {FindCross(plus, 0.1).value(), OptimizeCross(plus, centre + GVector3(0.3, -0.2, 0), 0.33, 3.0)}) {
        EXPECT_LT((found - centre).Length(), 1e-3);
        EXPECT_NEAR(angle, 0.3, 1e-4);
    }
    // No point is near enough to pull on the cross, so the start comes back unchanged.
    EXPECT_EQ(OptimizeCross(plus, {100, 100, 1}, 0.1, 1.0), std::pair(GPointDouble(100, 100, 1), 0.1));
    EXPECT_EQ(GetRemainingIds(5, {1, 3}), (std::vector<std::uint64_t>{0, 2, 4}));
}

}  // namespace
}  // namespace kyl::Algo::Surveying
