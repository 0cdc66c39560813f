#include "kyl/data/feature/DiscretizeToMultiline.h"

#include <gtest/gtest.h>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"

namespace kyl::Algo::Feature {
namespace {

using namespace Data::Feature;
using ExitCode = DiscretizeToMultiline::ExitCode;

const GPointDouble O;
const GVector3 X(1, 0, 0), Z(0, 0, 1);

FCircle Arc(double degrees) {
    FCircle arc(O, Z, 1.0);
    arc.ArcAngle = degrees;
    return arc;
}

TEST(DiscretizeToMultiline, PointsInTheirOrder) {
    const FCircle circle = Arc(360), half = Arc(180), back = Arc(-180), none = Arc(0);
    const FLine line(O, X, 4.0);
    const FRegularPolygon diamond(O, Z, X, 4, std::sqrt(8.0));
    const FRoundSlot slot(O, Z, X, 6.0, 2.0), disc(O, Z, X, 2.0, 2.0);
    const FSquareSlot box(O, Z, X, 4.0, 2.0);
    const double h = std::sqrt(0.5);
    const struct {
        const char* Name;
        DiscretizeToMultiline::Curve Feature;
        unsigned Count;
        std::vector<double> XY;
    } cases[] = {
        {"circle", &circle, 5, {1, 0, 0, 1, -1, 0, 0, -1, 1, 0}},
        {"there and back", &circle, 3, {1, 0, -1, 0, 1, 0}},
        {"circle of one chord", &circle, 2, {1, 0}},
        {"circle of one point", &circle, 1, {1, 0}},
        {"arc", &half, 3, {1, 0, 0, 1, -1, 0}},
        {"clockwise arc", &back, 3, {1, 0, 0, -1, -1, 0}},
        {"arc without angle", &none, 9, {1, 0}},
        {"ends of a line", &line, 0, {-2, 0, 2, 0}},
        {"line", &line, 5, {-2, 0, -1, 0, 0, 0, 1, 0, 2, 0}},
        {"corners of a polygon", &diamond, 2, {2, 0, 0, 2, -2, 0, 0, -2, 2, 0}},
        {"polygon", &diamond, 11, {2, 0, 1, 1, 0, 2, -1, 1, -2, 0, -1, -1, 0, -2, 1, -1, 2, 0}},
        {"cut slot", &slot, 5, {2, 1, -2, 1, -2, -1, 2, -1, 2, 1}},
        {"cut slot, even", &slot, 6, {2, 1, 0, 1, -2, 1, -2, -1, 2, -1, 2, 1}},
        {"slot", &slot, 7, {-2, 1, -3, 0, -2, -1, 2, -1, 3, 0, 2, 1, -2, 1}},
        {"slot, even", &slot, 8, {0, 1, -2, 1, -3, 0, -2, -1, 2, -1, 3, 0, 2, 1, 0, 1}},
        {"slot without sides", &disc, 9, {0, 1, -h, h, -1, 0, -h, -h, 0, -1, h, -h, 1, 0, h, h, 0, 1}},
        {"corners of a square slot", &box, 7, {2, 1, 2, -1, -2, -1, -2, 1, 2, 1}},
        {"square slot", &box, 8, {2, 1, 2, 0, 2, -1, 0, -1, -2, -1, -2, 0, -2, 1, 0, 1, 2, 1}},
    };
    for (const auto& [name, feature, count, xy] : cases) {
        SCOPED_TRACE(name);
        const auto [points, code] = DiscretizeToMultiline::Compute({.Feature = feature, .NumberOfPoints = count});
        EXPECT_EQ(code, ExitCode::Success);
        ASSERT_EQ(points.GetPointCount(), xy.size() / 2);
        for (unsigned i = 0; i < points.GetPointCount(); ++i) {
            EXPECT_LT((points[i] - GPointDouble(xy[2 * i], xy[2 * i + 1], 0)).Length(), 1e-12) << i;
        }
        EXPECT_EQ(points.IsClosed(), xy.size() > 2 && xy[0] == xy[xy.size() - 2] && xy[1] == xy.back());
    }
}

TEST(DiscretizeToMultiline, OnlyWholeCirclesAreClosed) {
    const FCircle circle = Arc(360), nearly = Arc(359), tiny(O, Z, 1e-4);
    const auto draw = [](const FCircle& c) {
        return DiscretizeToMultiline::Compute({.Feature = &c, .NumberOfPoints = 0}).Output;
    };
    EXPECT_EQ(draw(circle).GetPointCount(), 360u);
    EXPECT_FALSE(draw(nearly).IsClosed());
    EXPECT_TRUE(draw(tiny).IsClosed());  // though most of its points fall together
}

TEST(DiscretizeToMultiline, ByDeviation) {
    const FCircle circle(O, Z, 10.0);
    const FLine line(O, X, 4.0);
    const FRegularPolygon hexagon(O, Z, X, 6, 2.0), noSides;
    const FRoundSlot slot(O, Z, X, 50.0, 20.0);
    const FSquareSlot box(O, Z, X, 4.0, 2.0);
    const std::pair<DiscretizeToMultiline::Curve, unsigned> cases[] = {
        {&circle, 24}, {&line, 2}, {&hexagon, 7}, {&slot, 27}, {&box, 5}, {&noSides, 0}, {{}, 0},
    };
    for (const auto& [feature, count] : cases) {
        const auto [points, code] = DiscretizeToMultiline::Compute({.Feature = feature, .Deviation = 0.1});
        EXPECT_EQ(points.GetPointCount(), count);
        EXPECT_EQ(code, count == 0 ? ExitCode::InvalidInput : ExitCode::Success);
    }
    for (const double deviation : {0.001, 0.1, 1.0, 2.0, 4.0, 6.0}) {
        for (const DiscretizeToMultiline::Curve curve : {cases[0].first, cases[3].first}) {
            const Multiline line = DiscretizeToMultiline::Compute({.Feature = curve, .Deviation = deviation}).Output;
            const GFeature* const feature = std::visit([](const GFeature* f) { return f; }, curve);
            for (unsigned i = 1; i < line.GetPointCount(); ++i) {
                const GPointDouble middle = (line[i - 1] + line[i]) * 0.5;
                EXPECT_LE(std::abs(feature->PointDistance(middle, false, nullptr, nullptr)), deviation);
            }
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Feature
