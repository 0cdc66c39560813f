/*
 * Builds a closed strip with a half twist and checks that FindTurnedTriangles turns none of its
 * triangles, though one link runs one way.
 */
#include "kyl/data/surface/TriangleLinks_internal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

// Its triangles run alike but at one joint, and turning some would only shift that.
TEST(TriangleLinks, AMoebiusStripStaysAsItIs) {
    constexpr unsigned Cells = 20;
    std::vector<GPointDouble> points;
    std::vector<Testing::Shapes::Corners> corners;
    for (unsigned i = 0; i < Cells; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / Cells;
        for (const double side : {-1.0, 1.0}) {
            const double radius = 5.0 + side * std::cos(angle / 2.0);
            points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), side * std::sin(angle / 2.0));
        }
        // After a full turn angle / 2 is pi and its cosine -1, so the rims have changed places:
        // low 38 goes on to vertex 1, high 39 to vertex 0.
        const bool isLast = i + 1 == Cells;
        const unsigned low = 2 * i, high = low + 1, nextLow = isLast ? 1 : low + 2, nextHigh = isLast ? 0 : low + 3;
        corners.insert(corners.end(), {{low, nextLow, high}, {nextLow, nextHigh, high}});
    }
    GPolyhedron strip = Testing::Shapes::FromArrays(points, corners);
    ASSERT_FALSE(HasLinkRunningOneWay(strip));
    // Edge 2 of triangle 0 {0, 2, 1} and edge 0 of triangle 39 {1, 0, 39} both run from 1 to 0.
    Link(strip.Triangles[0], 2, strip.Triangles[2 * Cells - 1], 0);
    ASSERT_TRUE(HasLinkRunningOneWay(strip));
    // Links that agree reach all 40 triangles first, so the odd one turns none.
    EXPECT_EQ(std::ranges::count(FindTurnedTriangles(strip.Triangles), true), 0);
}

}  // namespace
}  // namespace kyl::Data::Surface
