#include "kyl/data/feature/fitted/FRegularPolygon.h"

#include <gtest/gtest.h>

#include "kyl/data/feature/DiscretizeToMultiline.h"
#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Data::Feature {
namespace {

using namespace Math::Algebra;

TEST(FRegularPolygon, IsSizedByItsInscribedCircle) {
    FRegularPolygon hexagon({}, {0, 0, 1}, {1, 0, 0}, 6, 2.0);
    EXPECT_DOUBLE_EQ(hexagon.GetPerimeter(), 6.928203230275509);
    GPointDouble low, high;
    hexagon.GetBoundingBox(low, high);
    EXPECT_LT((low - GPointDouble(-2.0 / std::sqrt(3.0), -1, 0)).Length(), 1e-12);
    EXPECT_LT((high - GPointDouble(2.0 / std::sqrt(3.0), 1, 0)).Length(), 1e-12);
    EXPECT_EQ(hexagon.GetClosestVertex({5, 0, 0}), GPointDouble(1, 1, 0));

    hexagon *= Matrix3x4(Matrix3x3(2, 0, 0, 0, 3, 0, 0, 0, 1));
    EXPECT_EQ(hexagon.GetFirstDimension(), 3.0);
}

// Against the nearest of many points on the outline.
TEST(FRegularPolygon, Distances) {
    for (const unsigned sides : {3u, 4u, 5u, 8u}) {
        const FRegularPolygon polygon({1, 2, 3}, {1, 2, 9}, {9, 0, -1}, sides, 2.0);
        const Line::Multiline outline =
            Algo::Feature::DiscretizeToMultiline::Compute({.Feature = &polygon, .NumberOfPoints = 20000}).Output;
        for (int i = 0; i < 20; ++i) {
            const double reach = 0.1 + 0.17 * i, height = 0.3 * (i % 3 - 1);
            const GVector3 out = std::cos(i) * polygon.XDir + std::sin(i) * polygon.YDir;
            const GPointDouble p = polygon.Center + reach * out + height * polygon.Normal;
            double least = 1e9;
            for (const GPointDouble& q : outline) least = std::min(least, (q - p).Length());
            GPointDouble foot;
            GVector3 normal;
            const double distance = polygon.PointDistance(p, true, &foot, &normal);
            EXPECT_NEAR(std::abs(distance), least, 1e-4);
            EXPECT_NEAR((foot - p).Length(), least, 1e-4);
            EXPECT_GT(distance * Dot(p - foot, normal), -1e-12);
            EXPECT_LE(std::abs(polygon.PointDistance(p, false, nullptr, nullptr)), std::abs(distance));
        }
        EXPECT_DOUBLE_EQ(polygon.PointDistance(polygon.Center, false, nullptr, nullptr), -1.0);
    }
}

TEST(FRegularPolygon, DistancesWithASizeBelow0) {
    const FRegularPolygon hexagon({1, 2, 3}, {0, 0, 1}, {1, 0, 0}, 6, 2.0);
    FRegularPolygon damaged = hexagon;
    damaged.Size = -2.0;
    EXPECT_EQ(damaged.PointDistance({4, 3, 5}, true, nullptr, nullptr),
              hexagon.PointDistance({4, 3, 5}, true, nullptr, nullptr));
}

TEST(FRegularPolygon, ItsBoxHoldsItsCorners) {
    for (const unsigned sides : {3u, 4u, 5u, 8u}) {
        const FRegularPolygon polygon({1, 2, 3}, {1, 2, 9}, {9, 0, -1}, sides, 2.0);
        GPointDouble low, high;
        polygon.GetBoundingBox(low, high);
        const Line::Multiline outline = FeatureToMultiline(&polygon, 0.0);
        for (const GPointDouble& corner : outline) {
            for (std::size_t i = 0; i < 3; ++i)
                EXPECT_GT(std::min((corner - low)[i], (high - corner)[i]), -1e-12) << sides;
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Feature
