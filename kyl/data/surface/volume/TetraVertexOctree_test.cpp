#include "kyl/data/surface/volume/TetraVertexOctree.h"

#include <gtest/gtest.h>

#include <deque>

#include "kyl/testing/SurfacePoints.h"

namespace kyl::Data::Surface {
namespace {

using Primitive::TetraVertex;

TEST(TetraVertexOctree, TheFirstTwoVerticesSetTheCube) {
    TetraVertexOctree octree;
    EXPECT_EQ(octree.FindNear({}), nullptr);
    TetraVertex first(1.0, 1.0, 1.0), twin(1.0, 1.0, 1.000001), second(1.0, 3.0, 1.0), close(1.0, 3.0001, 1.0);
    for (TetraVertex* const v : {&first, &twin, &second, &twin, &close}) octree.Insert(v);
    EXPECT_EQ(octree.GetSide(), 20.0);
    EXPECT_EQ(octree.FindNear(twin.Position), &first);
    EXPECT_EQ(octree.FindNear(second.Position), &second);
    EXPECT_EQ(octree.FindNear(close.Position), &close);
    EXPECT_EQ(octree.FindNear({-5, -5, -5}), &first);
    EXPECT_EQ(octree.FindNear({12, 1, 1}), nullptr);
}

TEST(TetraVertexOctree, GrowsInAllDirectionsAndLetsGo) {
    TetraVertexOctree octree;
    octree.SetCube({1, 2, 3}, 0.01);
    std::deque<TetraVertex> vertices;
    for (const GPointDouble& p : Testing::SurfacePoints::Torus(500)) octree.Insert(&vertices.emplace_back(p));
    for (const TetraVertex& v : vertices) ASSERT_EQ(octree.FindNear(v.Position), &v);
    for (const TetraVertex& v : vertices) {
        octree.Remove(&v);
        ASSERT_NE(octree.FindNear(v.Position), &v);
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
