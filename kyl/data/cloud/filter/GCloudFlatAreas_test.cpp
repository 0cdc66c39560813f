#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Cloud {
namespace {

using Primitive::ColorValue;
using Testing::Random;

float ValueOf(const GCloud& cloud, std::size_t i) {
    return cloud.GetAddressOfColorValue(i)->GetCompressedValue(cloud.GetValMin(), cloud.GetValMax());
}

// Two level halves that meet in a ridge along x = 0, scanned unevenly.
GCloud Roof(int count, double scale) {
    GCloud cloud;
    Random random;
    for (int i = 0; i < count; ++i) {
        const double x = 2.0 * std::pow(random.Number(), 1.5) - 1.0, y = random.Number();
        cloud.AddPointInMemory(GPointDouble(x * scale, y * scale, (-std::abs(x) + 1e-4 * random.Number()) * scale));
    }
    return cloud;
}

TEST(GCloudFlatAreas, ARidgeStandsOut) {
    for (const double scale : {1.0, 1e-3, 1e3}) {
        for (const unsigned flags : {0u, 1u}) {
            SCOPED_TRACE(testing::Message() << scale << ", " << flags);
            GCloud cloud = Roof(8000, scale);
            const double radius = 0.1 * scale;
            EXPECT_EQ(cloud.ComputeFlatAndCurvedAreas(radius, nullptr, flags), 0);
            EXPECT_EQ(cloud.GetType(), GCloud::Intensity);
            const float low = cloud.GetValMin(), high = cloud.GetValMax();
            if (flags == 1) {
                EXPECT_TRUE(low == 0.0f && high == 1.0f);
            }
            for (std::size_t i = 0; i < cloud.GetNumber(); ++i) {
                const GPointDouble p = cloud.GetPoint(i);
                if (p.y < radius || p.y > scale - radius) continue;
                const float part = (ValueOf(cloud, i) - low) / (high - low);
                if (std::abs(p.x) > 1.02 * radius) {
                    ASSERT_LT(part, 0.05f) << p.x;
                }
                if (std::abs(p.x) < 0.1 * radius) {
                    ASSERT_GT(part, 0.5f) << p.x;
                }
            }
        }
    }
}

// The slow and obvious way, among the points that count. Negative without a value.
template <class Weight>
double MeasureByAllPoints(const std::vector<GPointDouble>& points, std::size_t own, double radius,
                          const Weight& weightOf) {
    std::map<std::array<double, 3>, std::pair<double, std::size_t>> cells;
    for (std::size_t i = 0; i < points.size(); ++i) {
        const GVector3 d = (points[i] - points[own]) * (4.0 / radius);
        if (d.SquareLength() >= 16.0 || weightOf(i) < 0.0) continue;
        const GVector3 corner(std::floor(d.x), std::floor(d.y), std::floor(d.z));
        const std::pair offered((d - corner - GVector3(0.5, 0.5, 0.5)).SquareLength(), i);
        auto& nearest = cells.try_emplace({corner.x, corner.y, corner.z}, offered).first->second;
        nearest = std::min(nearest, offered);
    }
    if (cells.size() < 8) return -1.0;
    GVector3 sum;
    double weights = 0.0;
    for (const auto& [cell, nearest] : cells) {
        sum += (points[nearest.second] - points[own]) * weightOf(nearest.second);
        weights += weightOf(nearest.second);
    }
    Math::Algebra::Matrix3x3 scatter, left, singular, right;
    scatter.InitNull();
    for (const auto& [cell, nearest] : cells) {
        const GVector3 d = points[nearest.second] - points[own] - sum / weights;
        for (int k = 0; k < 9; ++k) scatter.m[k / 3][k % 3] += weightOf(nearest.second) * d[k / 3] * d[k % 3];
    }
    scatter.ComputeSVD(left, singular, right);
    return std::abs(singular.m[2][2]);
}

TEST(GCloudFlatAreas, AreThoseOfASearchThroughAllPoints) {
    constexpr std::size_t Stripe = 2000;
    constexpr double Radius = 0.15;
    const GVector3 directions[] = {
        {0.0, 0.0, 1.0}, {0.6, 0.0, 0.8}, {0.0, 0.6, 0.8}, {-0.8, 0.0, 0.6}, {0.96, 0.0, 0.28}};
    for (const bool hasStripes : {false, true}) {
        SCOPED_TRACE(hasStripes);
        GCloud cloud;
        Random random;
        for (const GVector3& direction : directions) {
            if (hasStripes) cloud.NewStripe("", direction, nullptr);
            for (std::size_t i = 0; i < Stripe; ++i) {
                const double x = 2.0 * random.Number() * random.Number(), y = random.Number();
                cloud.AddPointInMemory(GPointDouble(x, y, 0.2 * std::sin(5.0 * x * y) + 0.01 * random.Number()));
            }
        }
        ASSERT_EQ(cloud.ComputeFlatAndCurvedAreas(Radius, nullptr, 4), 0);
        const std::vector<GPointDouble> points = Testing::Clouds::PointsOf(GCloud(cloud));
        const double low = cloud.GetValMin(), high = cloud.GetValMax();
        for (std::size_t own = 0; own < points.size(); own += 47) {
            const double value = MeasureByAllPoints(points, own, Radius, [&](std::size_t i) {
                if (!hasStripes) return 1.0;
                return i / Stripe == own / Stripe ? -1.0 : Dot(directions[i / Stripe], directions[own / Stripe]);
            });
            const double expected = value < 0.0 ? ColorValue::NoValue : std::clamp(value, low, high);
            EXPECT_NEAR(ValueOf(cloud, own), expected, (high - low) / 120.0) << own;  // a step of the stored values
        }
    }
}

TEST(GCloudFlatAreas, OddPointsAndRadiiDoNoHarm) {
    GCloud cloud = Roof(1000, 1.0);
    for (int i = 0; i < 600; ++i) cloud.AddPointInMemory(GPointDouble(-0.5, 0.5, -0.5));
    cloud.AddPointInMemory(GPointDouble(NAN, 0.0, 0.0));
    EXPECT_EQ(cloud.ComputeFlatAndCurvedAreas(0.3, nullptr, 1), 0);
    EXPECT_LE(ValueOf(cloud, 1599), 1.0f);
    EXPECT_EQ(ValueOf(cloud, 1600), ColorValue::NoValue);
    for (const double radius : {1e-30, -1.0, double(NAN), double(INFINITY)}) {
        EXPECT_EQ(cloud.ComputeFlatAndCurvedAreas(radius, nullptr, 1), 3) << radius;
    }
}

TEST(GCloudFlatAreas, FindsARadiusAndKeepsColours) {
    GCloud cloud = Roof(5000, 1.0);
    cloud.SetColor(1.0f, 0.0f, 0.0f, true);
    const GCloud before(cloud);
    EXPECT_EQ(cloud.ComputeFlatAndCurvedAreas(0.0, nullptr, 1), 0);
    EXPECT_EQ(before.GetType(), GCloud::RgbColor);
    EXPECT_EQ(cloud.GetAddressOfColorValue(0)->GetColorRef(), 0x0000FF);
}

TEST(GCloudFlatAreas, TellsWhatIsMissing) {
    GCloud cloud;
    EXPECT_EQ(cloud.ComputeFlatAndCurvedAreas(0.0, nullptr, 0), 1);
    for (int i = 0; i < 5; ++i) cloud.AddPointInMemory(GPointDouble(i, 0.0, i * i));
    EXPECT_EQ(cloud.ComputeFlatAndCurvedAreas(100.0, nullptr, 0), 3);
    EXPECT_EQ(cloud.GetType(), GCloud::Intensity);

    cloud = Roof(2000, 1.0);
    cloud.AddPointInMemory(GPointDouble(50.0, 0.0, 0.0));
    EXPECT_EQ(cloud.ComputeFlatAndCurvedAreas(0.2, nullptr, 0), 0);
    EXPECT_EQ(ValueOf(cloud, 2000), ColorValue::NoValue);
    EXPECT_LT(ValueOf(cloud, 0), 1.0f);
}

// Two stripes a little above each other: each by itself shows only its own noise.
TEST(GCloudFlatAreas, LooksAcrossStripesAndSides) {
    for (const int stripes : {2, 3, 6}) {
        SCOPED_TRACE(stripes);
        GCloud cloud;
        Random random;
        for (int stripe = 0; stripe < stripes; ++stripe) {
            cloud.NewStripe("stripe " + std::to_string(stripe), GVector3(0.0, 0.0, 1.0), nullptr);
            for (int i = 0; i < 1000; ++i) cloud.AddPointInMemory(GPointDouble{random.Number(), random.Number(), 0.0});
        }
        // A value needs two stripes beside the point's own one.
        EXPECT_EQ(cloud.ComputeFlatAndCurvedAreas(0.2, nullptr, 0), stripes > 2 ? 0 : 3);
    }

    // A thin sheet, flat when its sides don't mix.
    GCloud sheet;
    Random random;
    for (const double side : {1.0, -1.0}) {
        const GPointDouble scanner(0.5, 0.5, 1000.0 * side);
        sheet.NewPatch(std::size_t(2.0 + side), &scanner, nullptr, nullptr);
        for (int i = 0; i < 3000; ++i) {
            sheet.AddPointInMemory(
                GPointDouble{random.Number(), random.Number(), side * (0.02 + 0.0001 * random.Number())});
        }
    }
    float mixed = 0.0f;
    for (const unsigned flags : {0u, 2u, 4u}) {
        SCOPED_TRACE(flags);
        GCloud cloud(sheet);
        EXPECT_EQ(cloud.ComputeFlatAndCurvedAreas(0.2, nullptr, flags), 0);
        if (flags == 0) mixed = cloud.GetValMin();
        if (flags != 0) {
            EXPECT_LT(cloud.GetValMax(), 0.01f * mixed);
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
