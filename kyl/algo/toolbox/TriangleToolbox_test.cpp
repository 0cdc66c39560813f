/*
 * Checks the kind of location and the index for points in, on and off a right triangle, read from
 * a ProjectionLocationExtraData, and then calls the function itself on a triangle without area.
 */
#include "kyl/algo/toolbox/TriangleToolbox.h"

#include <gtest/gtest.h>

#include <limits>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::TriangleToolbox {
namespace {

using Data::ExtraData::ProjectionLocationExtraData;

TEST(TriangleToolbox, LocatesPoints) {
    // The corners of the second triangle all lie on the x axis, so it has no barycentric
    // coordinates.
    const Data::Surface::GPolyhedron mesh =
        Testing::Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {8, 0, 0}}, {{0, 1, 2}, {0, 1, 3}});
    // Height above the plane doesn't count, as the point at z = 50 shows. Edge i runs from corner
    // i to the next. The points just below edge 0 try the tolerance: y = -1e-6 gives corner 2 a
    // weight of -2.5e-7, still on the edge, and y = -1e-3 gives -2.5e-4, which is outside.
    const struct {
        GPointDouble point;
        LocationType location;
        int index;
    } cases[] = {
        {{1, 1, 0}, LocationType::Inside, 255},
        {{1, 1, 50}, LocationType::Inside, 255},
        {{2, 0, 0}, LocationType::OnEdge, 0},
        {{2, 2, 0}, LocationType::OnEdge, 1},
        {{0, 1, 0}, LocationType::OnEdge, 2},
        {{1, -1e-6, 0}, LocationType::OnEdge, 0},
        {{0, 0, 0}, LocationType::OnVertex, 0},
        {{4, 0, 0}, LocationType::OnVertex, 1},
        {{0, 4, -1}, LocationType::OnVertex, 2},
        {{3, 3, 0}, LocationType::None, 255},
        {{1, -1e-3, 0}, LocationType::None, 255},
        {{std::numeric_limits<double>::quiet_NaN(), 0, 0}, LocationType::None, 255},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.point.x << " " << c.point.y << " " << c.point.z);
        const ProjectionLocationExtraData datum(c.point, *mesh.Triangles[0]);
        EXPECT_EQ(datum.Location.Location, c.location);
        EXPECT_EQ(datum.Location.Index, c.index);
        EXPECT_EQ(datum.Location.Triangle, c.location == LocationType::None ? nullptr : mesh.Triangles[0]);
    }
    EXPECT_FALSE(ComputePointLocationInTriangle({1, 0, 0}, *mesh.Triangles[1]).Triangle) << "without area";
}

}  // namespace
}  // namespace kyl::Algo::TriangleToolbox
