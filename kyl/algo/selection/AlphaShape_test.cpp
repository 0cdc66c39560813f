/*
 * Runs both selections on small meshes whose radii can be worked out by hand. The first test
 * brackets a known radius between two thresholds, for views and in space, and then provokes error
 * codes. The others distort a regular sheet to get a jump in size, a steady growth or one flat
 * triangle, and check what is selected.
 */
#include "kyl/algo/selection/AlphaShape.h"

#include <gtest/gtest.h>

#include "kyl/algo/selection/SelectTrianglesWithBadAspect.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Selection {
namespace {

using BadAspect = SelectTrianglesWithBadAspect;
namespace Shapes = Testing::Shapes;

TEST(AlphaShape, MeasuresCirclesAsSeenOrInSpace) {
    // The circumradius is 0.707 from above, 0.5 times the root of 11 in space.
    Mesh ramp = Shapes::Sheet(2, 2, [](double x, double) { return 3.0 * x; });
    // The normal of the ramp lies along (-3, 0, 1), so a view along (3, 0, -1) meets it squarely
    // from behind and measures the same 1.658 as in space.
    const struct {
        GVector3 direction;
        double alpha;
        std::size_t count;
    } cases[] = {{{0, 0, 1}, 0.70, 8}, {{0, 0, -2}, 0.71, 0}, {{}, 1.65, 8},
                 {{}, 1.66, 0},        {{3, 0, -1}, 1.65, 8}, {{3, 0, -1}, 1.66, 0}};
    for (const auto& c : cases) {
        const auto [output, code] = AlphaShape::Compute({ramp, c.alpha, c.direction});
        EXPECT_EQ(code, AlphaShape::ExitCode::Success);
        EXPECT_EQ(output.SelectedTriangles.size(), c.count) << c.alpha;
    }
    EXPECT_EQ(ramp.GetTriangle(0).Scratch, nullptr);

    Mesh empty, sphere = Shapes::Sphere(1);
    EXPECT_EQ(AlphaShape::Compute({empty, 1.0}).ExitCode, AlphaShape::ExitCode::EmptyMesh);
    EXPECT_EQ(AlphaShape::Compute({ramp, 0.0}).ExitCode, AlphaShape::ExitCode::InvalidAlpha);
    EXPECT_EQ(AlphaShape::Compute({ramp, 1.0, GVector3::YDir}).ExitCode, AlphaShape::ExitCode::MeshNotFacingDirection);
    EXPECT_EQ(BadAspect::Compute({sphere, 3.0, GVector3::ZDir}).ExitCode, BadAspect::ExitCode::MeshNotFacingDirection);
    EXPECT_EQ(BadAspect::Compute({ramp, 0.999}).ExitCode, BadAspect::ExitCode::InvalidAspectThreshold);
}

TEST(SelectTrianglesWithBadAspect, SelectsAJumpInSizeButNoSteadyGrowth) {
    const auto count = [](double threshold, double (*place)(double)) {
        Mesh mesh = Shapes::Sheet(12, 4);
        for (auto* const v : mesh.GetVertices()) v->Position.x = place(v->Position.x);
        return BadAspect::Compute({mesh, threshold, GVector3::ZDir}).Output.SelectedTriangles.size();
    };
    // The stretched squares are 10 by 1, so their radius is half the root of 101, or 5.02, against
    // 0.707 elsewhere. Factor 3 stops at 2.12, factor 8 at 5.66. Four such squares make 8
    // triangles.
    const auto gap = [](double x) { return x > 6.0 ? x + 9.0 : x; };  // a column with circles 7 times as large
    EXPECT_EQ(count(3.0, gap), 8u);
    EXPECT_EQ(count(8.0, gap), 0u);
    // The last column is 43 wide and the first 0.5, but each is just 1.5 times as wide as the one
    // before.
    EXPECT_EQ(count(3.0, [](double x) { return std::pow(1.5, x); }), 0u);
    EXPECT_EQ(count(1.0, [](double x) { return std::pow(1.5, x); }), 0u);
}

TEST(SelectTrianglesWithBadAspect, SparesALoneTriangleAmidOthers) {
    for (const bool isAtBorder : {false, true}) {
        // A vertex comes close to the diagonal of a square in the middle, and makes one triangle flat.
        Mesh mesh = Shapes::Sheet(7, 7);
        auto* flat = &mesh.GetTriangle(0);
        for (auto* const t : mesh.GetTriangles())
            if (t->Corner(0).x == 3.0 && t->Corner(0).y == 3.0) flat = t;
        int corner = 0;  // with the right angle
        while (Dot(flat->Corner((corner + 1) % 3) - flat->Corner(corner),
                   flat->Corner((corner + 2) % 3) - flat->Corner(corner)) != 0.0)
            ++corner;
        const auto middle = (flat->Corner((corner + 1) % 3) + flat->Corner((corner + 2) % 3)) / 2.0;
        // The height shrinks to 0.0071 over a base of 1.414, which makes the radius about 35.
        flat->Vertex[corner]->Position = middle + 0.01 * (flat->Corner(corner) - middle);
        // With a neighbour missing, RestoreSmallPackets no longer takes the flat triangle back.
        if (isAtBorder) mesh.DeleteTriangles({flat->Neighbor[0]->TableIndex});
        EXPECT_EQ(BadAspect::Compute({mesh, 3.0}).Output.SelectedTriangles,
                  isAtBorder ? std::vector<unsigned>{flat->TableIndex} : std::vector<unsigned>{});
    }
}

}  // namespace
}  // namespace kyl::Algo::Selection
