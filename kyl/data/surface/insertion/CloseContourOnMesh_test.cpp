#include "kyl/data/surface/insertion/CloseContourOnMesh.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/primitive/LineVertex.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshToolbox {
namespace {

using namespace Testing;
using Data::Primitive::NextCorner;

TEST(CloseContourOnMesh, ClosesAGapInARing) {
    constexpr int Around = 32;
    Mesh mesh(Shapes::Together(Shapes::Cylinder(1.0, 2.0, Around, 8), Shapes::Cube(1.0, {5, 0, 0})));
    std::vector<GPointDouble> points;
    for (int i = 0; i <= Around; ++i) {
        const double angle = 2.0 * M_PI * i / Around;
        if (i < 10 || i > 14) points.emplace_back(std::cos(angle), std::sin(angle), 1.0);
    }
    Multiline line(points);
    SegmentMap segments;
    UnmatchedSegments unmatched;
    FindSegmentsOfMultiline(line, {mesh.GetTriangles().begin(), mesh.GetTriangles().end()}, segments, unmatched);
    ASSERT_EQ(unmatched.size(), 1u);
    EXPECT_EQ(unmatched[0].first->Position, points[9]);
    EXPECT_EQ(segments.size(), Around - 5u);
    const auto isBelow = [](const Triangle* t) { return t->Corner(0).z + t->Corner(1).z + t->Corner(2).z < 3.0; };
    for (const auto& [v, slots] : segments) {
        const auto [leaving, arriving] = slots;
        EXPECT_TRUE(!arriving.OwnerTriangle || arriving.OwnerTriangle->Vertex[arriving.EdgeIndex] == v);
        if (!leaving.OwnerTriangle) continue;
        EXPECT_EQ(leaving.OwnerTriangle->Vertex[NextCorner(leaving.EdgeIndex)], v);
        EXPECT_TRUE(isBelow(leaving.OwnerTriangle));
    }

    CloseContourOnMesh(mesh, segments);
    EXPECT_EQ(segments.size(), std::size_t(Around));
    for (const auto& [v, slots] : segments) {
        const auto [starting, ending] = slots;
        ASSERT_TRUE(starting.OwnerTriangle && ending.OwnerTriangle);
        EXPECT_NEAR(v->Position.z, 1.0, 1e-12);
        EXPECT_EQ(starting.OwnerTriangle->Vertex[starting.EdgeIndex], v);
        EXPECT_EQ(ending.OwnerTriangle->Vertex[NextCorner(ending.EdgeIndex)], v);
        EXPECT_TRUE(isBelow(starting.OwnerTriangle));
    }
}

TEST(CloseContourOnMesh, UnfitAndHardInput) {
    Mesh cube(Shapes::Cube()), other(Shapes::Cube());
    SegmentMap segments{{&cube.GetVertex(0), {}}};
    CloseContourOnMesh(cube, segments);
    EXPECT_TRUE(segments.empty());
    segments[&other.GetVertex(0)][0] = {&other.GetTriangle(0), 0};
    CloseContourOnMesh(cube, segments);
    EXPECT_EQ(segments.at(&other.GetVertex(0))[0].OwnerTriangle, &other.GetTriangle(0));

    for (auto& [name, mesh] : HardInput::Meshes()) {
        if (mesh.IsEmpty()) continue;
        Triangle& t = mesh.GetTriangle(mesh.GetTriangleCount() / 2);
        segments = {{t.Vertex[1], {LineSegment{&t, 0}}}};
        CloseContourOnMesh(mesh, segments);
        EXPECT_EQ(segments.contains(t.Vertex[0]), t.Neighbor[0] != nullptr) << name;
    }
    for (auto& [name, line] : HardInput::Lines()) {
        UnmatchedSegments unmatched;
        FindSegmentsOfMultiline(line, {}, segments, unmatched);
        EXPECT_EQ(unmatched.size(), std::max(1u, line.GetPointCount()) - 1) << name;
    }
}

}  // namespace
}  // namespace kyl::Algo::MeshToolbox
