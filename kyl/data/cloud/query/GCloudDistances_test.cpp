#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Cloud {
namespace {

using Feature::FCone;

const GVector3 Tilted = GVector3(1.0, 2.0, 3.0).Normalized();

// Random points near the plane across Tilted, 4 by 4 large; the heights are even, too.
GCloud NoisyPlane(const GPointDouble& centre, int count, double noise) {
    GCloud cloud;
    Testing::Random random(1);
    const auto next = [&] { return 2.0 * double(random()) / 4294967296.0 - 1.0; };
    const GVector3 x = GVector3(3.0, 0.0, -1.0).Normalized(), y = Cross(Tilted, x);
    for (int i = 0; i < count; ++i) {
        const double u = 2.0 * next(), v = 2.0 * next(), height = noise * next();
        cloud.AddPointInMemory(centre + u * x + v * y + height * Tilted);
    }
    return cloud;
}

GCloud CloudOf(std::initializer_list<GPointDouble> points) {
    GCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPointInMemory(p);
    return cloud;
}

// Asymmetric, in two subsets with frames that turn; large enough for several threads.
GCloud ScatteredCloud() {
    GCloud cloud = NoisyPlane({1.0, 2.0, 3.0}, 20'000, 1.0);
    GCloud other = NoisyPlane({5.0, -2.0, 0.0}, 10'000, 2.0);
    Matrix3x4 turn;
    turn.InitRot({1.0, 1.0, 1.0}, GVector3(0.0, 1.0, 1.0), 1.0, 0);
    other *= turn;
    cloud += other;
    return cloud;
}

TEST(GCloudDistances, AreThoseOfAPlainLoop) {
    const GCloud cloud = ScatteredCloud();
    const GPointDouble origin(1.0, 0.0, -1.0);
    const GVector3 direction(0.0, 2.0, 1.0), unit = direction.Normalized();
    const FCone cone(origin, direction, 3.0, 1.0, 5.0);
    const auto height = [&](const GPointDouble& p) { return Dot(p - origin, unit); };
    using Distance = std::function<double(const GPointDouble&)>;
    struct Case {
        const char* name;
        Distance distance;
        std::function<double()> mean;
        std::function<int(double*)> range;
        std::function<double(const double*)> deviation;
    };
    const Case cases[] = {
        {"point", [&](const GPointDouble& p) { return (p - origin).Length(); },
         [&] { return cloud.GetMeanDist2Point(origin); },
         [&](double* range) { return cloud.GetRangeOfDist2Point(origin, range); },
         [&](const double* mean) { return cloud.GetStdDevOfDist2Point(origin, mean); }},
        {"axis", [&](const GPointDouble& p) { return (p - origin - height(p) * unit).Length(); },
         [&] { return cloud.GetMeanDist2Axis(origin, direction); },
         [&](double* range) { return cloud.GetRangeOfDist2Axis(origin, direction, range); },
         [&](const double* mean) { return cloud.GetStdDevOfDist2Axis(origin, direction, mean); }},
        {"plane", height, [&] { return cloud.GetMeanDist2Plane(origin, direction, false); },
         [&](double* range) { return cloud.GetRangeOfDist2Plane(origin, direction, range, false); },
         [&](const double* mean) { return cloud.GetStdDevOfDist2Plane(origin, direction, mean, false); }},
        {"plane, absolute", [&](const GPointDouble& p) { return std::abs(height(p)); },
         [&] { return cloud.GetMeanDist2Plane(origin, direction, true); },
         [&](double* range) { return cloud.GetRangeOfDist2Plane(origin, direction, range, true); },
         [&](const double* mean) { return cloud.GetStdDevOfDist2Plane(origin, direction, mean, true); }},
        {"cone", [&](const GPointDouble& p) { return cone.PointDistance(p, false, nullptr, nullptr); },
         [&] { return cloud.GetMeanDist2Cone(cone); },
         [&](double* range) { return cloud.GetRangeOfDist2Cone(cone, range); },
         [&](const double* mean) { return cloud.GetStdDevOfDist2Cone(cone, mean); }},
    };
    for (const auto& [name, distance, meanOf, rangeOf, deviationOf] : cases) {
        SCOPED_TRACE(name);
        const double given = 0.5;
        double sum = 0.0, squares = 0.0, squaresFromGiven = 0.0, min = 1e9, max = -1e9;
        const auto count = double(cloud.GetNumber());
        for (std::size_t i = 0; i < cloud.GetNumber(); ++i) {
            const double d = distance(cloud.GetPoint(i));
            sum += d, squares += d * d, squaresFromGiven += (d - given) * (d - given);
            min = std::min(min, d), max = std::max(max, d);
        }
        EXPECT_NEAR(meanOf(), sum / count, 1e-10);
        EXPECT_NEAR(deviationOf(nullptr), std::sqrt(squares / count - sum / count * sum / count), 1e-10);
        EXPECT_NEAR(deviationOf(&given), std::sqrt(squaresFromGiven / count), 1e-10);
        double range[2];
        EXPECT_EQ(rangeOf(range), 0);
        EXPECT_DOUBLE_EQ(range[0], min);
        EXPECT_DOUBLE_EQ(range[1], max);
    }

    double range[2] = {7.0, 8.0};
    EXPECT_EQ(GCloud().GetRangeOfDist2Plane(origin, direction, range, false), 1);
    EXPECT_EQ(range[0], 7.0);
    EXPECT_EQ(GCloud().GetMeanDist2Point(origin), 0.0);
    EXPECT_EQ(GCloud().GetStdDevOfDist2Point(origin, nullptr), 0.0);
}

// ---- Best plane

void ExpectPlane(const GPointDouble& point, const GVector3& normal, const GPointDouble& expectedPoint,
                 const GVector3& expectedNormal, double accuracy) {
    EXPECT_LT(std::abs(Dot(point - expectedPoint, expectedNormal)), accuracy);
    EXPECT_LT(Cross(normal, expectedNormal).Length(), accuracy);
    EXPECT_NEAR(normal.Length(), 1.0, 1e-12);
}

TEST(GCloudBestPlane, KeepsWhatIsGiven) {
    const GPointDouble centre(1.0, 2.0, 3.0), given(4.0, 5.0, 6.0);
    const GCloud cloud = NoisyPlane(centre, 5000, 0.01);
    GPointDouble centroid;
    cloud.GetCentroid(centroid);
    GVector3 fitted;
    GPointDouble fittedPoint;
    EXPECT_EQ(cloud.BestPlane(fittedPoint, fitted, nullptr), 0);
    const GVector3 up(0.0, 0.0, 2.0), unit(0.0, 0.0, 1.0);
    const struct {
        unsigned flags;
        GPointDouble point;
        GVector3 normal;
    } cases[] = {{0, centroid, fitted},  {1, given, fitted},  {2, centroid, unit}, {3, given, unit},
                 {4, centroid, -fitted}, {5, given, -fitted}, {6, centroid, unit}};
    for (const auto& [flags, expectedPoint, expectedNormal] : cases) {
        SCOPED_TRACE(flags);
        GPointDouble point = given;
        GVector3 normal = up;
        Line::Multiline outline{{9, 9, 9}};
        EXPECT_EQ(cloud.BestPlane(point, normal, true, &outline, flags, nullptr), 0);
        EXPECT_LT((point - expectedPoint).Length(), 1e-9);
        EXPECT_LT((normal - expectedNormal).Length(), 1e-12);

        // A square around the cloud, in the plane.
        ASSERT_EQ(outline.GetPointCount(), 6u);
        EXPECT_LT((outline[0] - point).Length(), 1e-12);
        EXPECT_LT((outline[5] - outline[1]).Length(), 1e-12);
        const double diagonal = (cloud.GetUpperPoint() - cloud.GetLowerPoint()).Length();
        for (unsigned i = 1; i < 5; ++i) {
            EXPECT_NEAR(Dot(outline[i] - point, normal), 0.0, 1e-12);
            EXPECT_NEAR((outline[i + 1] - outline[i]).Length(), diagonal, 1e-9);
        }
        GVector3 drawn;
        GPointDouble drawnPoint;
        outline.Convert().GetNormal(drawn, drawnPoint);
        EXPECT_NEAR(Dot(drawn, normal), 1.0, 1e-6);
    }

    GPointDouble point;
    GVector3 normal;
    EXPECT_EQ(cloud.BestPlane(point, normal, true, nullptr, 0, nullptr), 1);
    EXPECT_EQ(cloud.BestPlane(point, normal, false, nullptr, 2, nullptr), 1);  // a null normal
    EXPECT_EQ(GCloud().BestPlane(point, normal, false, nullptr, 0, nullptr), 1);
}

TEST(GCloudBestPlane, TellsHowFlatTheCloudIs) {
    for (const double noise : {0.001, 0.005}) {
        const GCloud cloud = NoisyPlane({}, 20'000, noise);
        GPointDouble point;
        GVector3 normal;
        double max = 0.0, rms = 0.0;
        EXPECT_EQ(cloud.BestPlane(point, normal, false, nullptr, max, rms, 0, nullptr), 0);
        EXPECT_NEAR(max, noise, 0.05 * noise);
        EXPECT_NEAR(rms, noise / std::sqrt(3.0), 0.05 * noise);
        bool isFlat = false;
        EXPECT_EQ(cloud.BestPlane(point, normal, false, nullptr, isFlat, 0, nullptr), 0);
        EXPECT_EQ(isFlat, noise < 0.003);
    }
}

TEST(GCloudBestPlane, LeavesOutTheFarthestPoints) {
    GCloud cloud = NoisyPlane({1.0, 2.0, 3.0}, 5000, 0.001);
    const std::size_t planeCount = cloud.GetNumber();
    for (int i = 0; i < 200; ++i) {
        cloud.AddPointInMemory(GPointDouble(1.0, 2.0, 3.0) + (0.5 + 0.01 * i) * Tilted + GVector3(0.01 * i, 0, 0));
    }
    GPointDouble point;
    GVector3 normal;
    double max = 0.0, rms = 0.0;
    Line::Multiline outline;
    GCloud rejected, kept;
    EXPECT_EQ(cloud.BestPlane(200, point, normal, max, rms, &outline, &rejected, &kept, 0, nullptr), 0);
    ExpectPlane(point, normal, {1.0, 2.0, 3.0}, Tilted, 1e-4);
    EXPECT_LT(max, 0.0011);
    EXPECT_EQ(outline.GetPointCount(), 6u);
    ASSERT_EQ(kept.GetNumber(), planeCount);
    ASSERT_EQ(rejected.GetNumber(), 200u);
    EXPECT_EQ(cloud.GetNumber(), planeCount + 200);
    EXPECT_EQ(cloud.GetType(), GCloud::NoValue);
    for (const GCloud* const part : {&kept, &rejected}) {
        ASSERT_EQ(part->GetType(), GCloud::FloatValue);
        for (std::size_t i = 0; i < part->GetNumber(); i += 50) {
            const double height = Dot(part->GetPoint(i) - point, normal);
            EXPECT_NEAR(part->GetAddressOfColorValue(i)->GetValueFloat(), height, 1e-6);
        }
    }
    EXPECT_NEAR(std::max(-kept.GetValMin(), kept.GetValMax()), max, 1e-7);

    // At least three points stay, and of three none goes.
    const GCloud few = CloudOf({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {0.5, 0.5, 3}});
    EXPECT_EQ(few.BestPlane(100, point, normal, max, rms, nullptr, &rejected, &kept, 0, nullptr), 0);
    EXPECT_EQ(rejected.GetNumber(), 2u);
    EXPECT_EQ(kept.GetNumber(), 3u);
    const GCloud three = CloudOf({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
    EXPECT_EQ(three.BestPlane(1, point, normal, max, rms, nullptr, &rejected, &kept, 0, nullptr), 0);
    EXPECT_EQ(rejected.GetNumber(), 0u);
    EXPECT_EQ(kept.GetNumber(), 3u);
    EXPECT_EQ(kept.GetType(), GCloud::FloatValue);

    PointCloud exact;
    for (int i = 0; i < 400; ++i) exact.AddPoint({double(i / 20), double(i % 20), 0.0});
    EXPECT_EQ(exact.Convert().BestPlane(5, point, normal, max, rms, nullptr, &rejected, &kept, 0, nullptr), 0);
    EXPECT_EQ(rejected.GetNumber(), 0u) << "all lie in the plane";
}

// ---- Deviations as values

TEST(GCloudDeviations, BecomeValues) {
    const FCone cone({0.0, 0.0, 0.0}, GVector3(0.0, 0.0, 1.0), 3.0, 1.0, 5.0);
    for (const int type : {GCloud::NoValue, GCloud::FloatValue, GCloud::RgbColor, GCloud::Intensity}) {
        SCOPED_TRACE(type);
        GCloud cloud = NoisyPlane({1.0, 0.0, 2.0}, 10'000, 1.0);
        cloud.SetType(type, 0.0f, 0.0f, nullptr, true);
        const GCloud before(cloud);
        cloud.ComputeDeviationsToFeature(cone);
        const bool isExact = type == GCloud::NoValue || type == GCloud::FloatValue;
        EXPECT_EQ(cloud.GetType(), isExact ? GCloud::FloatValue : GCloud::Intensity);
        EXPECT_EQ(before.GetType(), type);

        double range[2];
        EXPECT_EQ(cloud.GetRangeOfDist2Cone(cone, range), 0);
        const float width = cloud.GetValMax() - cloud.GetValMin();
        EXPECT_LT(cloud.GetValMin(), range[0]);
        EXPECT_GT(cloud.GetValMax(), range[1]);
        EXPECT_NEAR(width, (range[1] - range[0]) * 1.00002, 2e-6);
        for (std::size_t i = 0; i < cloud.GetNumber(); i += 100) {
            const float value = cloud.GetAddressOfColorValue(i)->GetValue(cloud.GetValMin(), cloud.GetValMax());
            const double expected = cone.PointDistance(cloud.GetPoint(i), false, nullptr, nullptr);
            EXPECT_NEAR(value, expected, isExact ? 1e-5 : width / 100.0);
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
