#include "kyl/data/line/iS3_MultiLineHelper_internal.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Line {
namespace {

TEST(iS3_MultiLineHelper, NeighboursOfAPoint) {
    const auto sheet = Testing::Shapes::Sheet(2, 2);  // six triangles meet at its middle
    const auto holding = [&sheet](const GPointDouble& p) {
        for (Triangle* t : sheet.Triangles) {
            GPointDouble foot;
            if (t->ProjPtTri(p, nullptr, foot, nullptr) < 6 && p.IsEqual(foot)) return t;
        }
        return static_cast<Triangle*>(nullptr);
    };
    const struct {
        const char* Name;
        GPointDouble Point;
        int Result;
        std::uint32_t Count;
    } cases[] = {
        {"inside", {0.2, 0.3, 0}, 1, 0},  {"on an edge", {1, 0.5, 0}, 0, 1},  {"on a free edge", {0, 0.5, 0}, 2, 0},
        {"at a corner", {1, 1, 0}, 0, 5}, {"at the border", {1, 0, 0}, 2, 2},
    };
    for (const auto& c : cases) {
        Triangle* const t = holding(c.Point);
        ASSERT_TRUE(t) << c.Name;
        Collection::TableSimpleOf<Triangle> found;
        EXPECT_EQ(iS3_MultiLineHelper::AddNeigTri(*t, c.Point, found), c.Result) << c.Name;
        EXPECT_EQ(found.size(), c.Count) << c.Name;
    }
}

TEST(iS3_MultiLineHelper, LineAsLongAsACloud) {
    Cloud::PointCloud cloud;
    GPointDouble start, end(9, 9, 9);
    const GPointDouble a(5, 7, 0), b(6, 7, 0);
    EXPECT_EQ(iS3_MultiLineHelper::RetrieveBestLineExtremities(cloud.Convert(), a, b, start, end), 1);
    EXPECT_EQ(end.x, 9.0);
    cloud.AddPoint({0, 0, 0});
    cloud.AddPoint({2, 1, 1});
    EXPECT_EQ(iS3_MultiLineHelper::RetrieveBestLineExtremities(cloud.Convert(), b, a, start, end), 0);
    EXPECT_EQ(start, GPointDouble(2, 7, 0));
    EXPECT_EQ(end, GPointDouble(0, 7, 0));
}

}  // namespace
}  // namespace kyl::Data::Line
