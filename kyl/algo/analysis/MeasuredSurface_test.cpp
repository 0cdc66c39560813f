/*
 * Puts two points close above the middle of each triangle of a box and one far above a single
 * triangle, and expects just the corners of that triangle to lose their values.
 */
#include "kyl/algo/analysis/MeasuredSurface_internal.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Analysis::Inspection_internal {
namespace {

using Data::Primitive::MeshVertex;
using Data::Primitive::PointOnMesh;

// Of more than a million points, some feet aren't kept.
TEST(MeasuredSurface, AStrayIsFoundAmongMillionsOfPoints) {
    // One point more than the million feet that Expect allows, so (1'000'001 + 999'999) /
    // 1'000'000 gives 2 points per foot.
    constexpr std::size_t PointCount = 1'000'001, PointsPerFoot = 2;
    constexpr double Deviation = 0.1, Far = 1e3;
    Data::Surface::GPolyhedron mesh = Testing::Shapes::Box({20.0, 20.0, 5.0}, 10);
    const auto above = [](const Triangle& t, double height) {
        const GPointDouble foot = (t.Corner(0) + t.Corner(1) + t.Corner(2)) / 3.0;
        return PointOnMesh::Inside(foot + height * t.GetNormal(1), t, foot);
    };
    // Set keeps one index of each pair. After two points per triangle, index is even, so index + i
    // tries the stray at both places of its pair.
    for (std::size_t i = 0; i < PointsPerFoot; ++i) {
        MeasuredSurface surface;
        surface.Expect(PointCount, mesh.Triangles.size());
        std::size_t index = 0;
        for (const Triangle* const t : mesh.Triangles)
            for (std::size_t k = 0; k < PointsPerFoot; ++k) surface.Set(index++, above(*t, Deviation), Deviation);
        const Triangle& below = *mesh.Triangles[7];
        surface.Set(index + i, above(below, Far), Far);
        surface.Finish(nullptr);
        ASSERT_TRUE(surface.IsKnown());
        EXPECT_LT(surface.GetReach(), Far);

        for (MeshVertex* const v : mesh.Vertices) v->Colour.SetValueFloat(float(Deviation));
        surface.ForgetStrays(mesh);
        for (const MeshVertex* const v : mesh.Vertices) EXPECT_EQ(v->Colour.HasValue(), below.FindVertexIndex(v) < 0);
    }
}

}  // namespace
}  // namespace kyl::Algo::Analysis::Inspection_internal
