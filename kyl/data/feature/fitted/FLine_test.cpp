#include "kyl/data/feature/fitted/FLine.h"

#include <gtest/gtest.h>

#include <optional>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/OrNull_internal.h"

namespace kyl::Data::Feature {
namespace {

using namespace Math::Algebra;

TEST(FLine, EndsAndDistances) {
    FLine line(Multiline{{0, 0, 0}, {0, 0, 4}, {9, 9, 9}});
    EXPECT_EQ(line.Center, GPointDouble(0, 0, 2));
    EXPECT_EQ(line.GetClosestVertex({5, 0, 2}), GPointDouble(0, 0, 4));
    GPointDouble foot;
    GVector3 normal;
    EXPECT_EQ(line.PointDistance({3, 0, 100}, false, &foot, &normal), 3.0);
    EXPECT_EQ(foot, GPointDouble(0, 0, 100));
    EXPECT_EQ(normal, GVector3(1, 0, 0));

    line.Init(Multiline{{1, 2, 3}});
    EXPECT_FALSE(line.IsInitialized());
    EXPECT_EQ(line.Center, GPointDouble(1, 2, 3));
}

TEST(FLine, FromPointsAndGivenValues) {
    const GPointDouble o;
    const GVector3 x(1, 0, 0);
    const struct {
        const char* Name;
        std::vector<GPointDouble> Points;
        std::optional<GPointDouble> Center;
        std::optional<GVector3> Direction;
        std::optional<double> Length;
        Multiline Ends;  // none: refused
    } cases[] = {
        {"null direction", {}, o, GVector3(), {}, {}},
        {"no length", {}, o, x, 0.0, {}},
        {"direction as half of it", {}, o, x, {}, {{-1, 0, 0}, {1, 0, 0}}},
        {"all given", {{9, 0, 0}}, o, x, 4.0, {{-2, 0, 0}, {2, 0, 0}}},
        {"one point for the length", {{0, 3, 0}}, o, x, {}, {{-3, 0, 0}, {3, 0, 0}}},
        {"feet of points", {{1, 1, 0}, {5, 0, 2}, {-2, 0, 0}}, o, x, {}, {{-2, 0, 0}, {5, 0, 0}}},
        {"a lone point", {{0, 3, 0}}, {}, {}, 2.0, {}},
        {"an end and the centre", {{0, 3, 0}}, o, {}, {}, {{0, -3, 0}, {0, 3, 0}}},
        {"a point and a direction", {{0, 3, 0}}, {}, x, {}, {{-0.5, 3, 0}, {0.5, 3, 0}}},
        {"two points, turned", {{0, 0, 0}, {0, 4, 0}}, {}, x, {}, {{-2, 2, 0}, {2, 2, 0}}},
        {"fitted", {{0, 1, 0}, {0, -1, 0}, {8, 1, 0}, {8, -1, 0}}, {}, {}, {}, {{0, 0, 0}, {8, 0, 0}}},
        {"fitted with a length", {{0, 0, 0}, {1, 0, 0}, {8, 0, 0}}, {}, {}, 2.0, {{3, 0, 0}, {5, 0, 0}}},
        {"fitted along a direction", {{0, 0, 0}, {1, 1, 0}, {2, 5, 0}}, {}, x, {}, {{0, 2, 0}, {2, 2, 0}}},
        {"all in one place", {o, o, o}, {}, {}, {}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        Collection::TableSimpleDOf<GPointDouble> points;
        for (const GPointDouble& p : c.Points) points.Add(new GPointDouble(p));
        FLine line;
        EXPECT_EQ(line.Init(points, OrNull(c.Center), OrNull(c.Direction), OrNull(c.Length)), c.Ends.IsEmpty() ? 1 : 0);
        EXPECT_EQ(line.IsInitialized() ? (Multiline{line.GetStart(), line.GetEnd()}) : Multiline(), c.Ends);
    }
}

TEST(FLine, BestLineWithoutAnOutlier) {
    Cloud::PointCloud cloud, removed, kept;
    for (int i = 0; i < 10; ++i) cloud.AddPoint(GPointDouble(i, 0, 0));
    cloud.AddPoint({4.5, 1, 0});
    FLine line;
    double largest = -1.0, rms = -1.0;
    EXPECT_EQ(line.InitBest(cloud, 0, false, false, &largest, &rms), 0);
    EXPECT_NEAR(largest, 10.0 / 11.0, 1e-9);
    EXPECT_NEAR(rms, std::sqrt(10.0) / 11.0, 1e-9);
    EXPECT_EQ(line.InitBest(cloud, 1, false, false, &largest, nullptr, &removed, &kept), 0);
    EXPECT_NEAR(largest, 0.0, 1e-9);
    EXPECT_NEAR(line.Length, 9.0, 1e-9);
    EXPECT_EQ(removed.GetPointCount(), 1u);
    EXPECT_EQ(kept.GetPointCount(), 10u);
}

}  // namespace
}  // namespace kyl::Data::Feature
