/*
 * Runs the triangle selections on difficult meshes and compares the counts with ones found by
 * simpler means. Selections by circumradius are held against the number of flat triangles, those
 * by solids against a plain test of corner coordinates. The solids are placed so that one pair of
 * expected counts serves them all.
 */
#include <gtest/gtest.h>

#include "kyl/algo/selection/AlphaShape.h"
#include "kyl/algo/selection/SelectTrianglesWithBadAspect.h"
#include "kyl/algo/selection/SelectTrianglesWithBox.h"
#include "kyl/algo/selection/SelectTrianglesWithCylinder.h"
#include "kyl/algo/selection/SelectTrianglesWithPlanes.h"
#include "kyl/algo/selection/SelectTrianglesWithSphere.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::Selection {
namespace {

using namespace Testing;

TEST(HardMeshes, ByCircumradius) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // The circumradius is the product of the sides over four times the area, so it grows
        // without bound as a triangle flattens. With a limit as large as 1000, the flat triangles
        // alone are expected.
        const auto [output, code] = AlphaShape::Compute({mesh, 1000.0});
        c.Succeeds(code == AlphaShape::ExitCode::Success, {"empty"});
        EXPECT_EQ(output.SelectedTriangles.size(), CountFlatTriangles(mesh));
        c.Succeeds(
            SelectTrianglesWithBadAspect::Compute({mesh}).ExitCode == SelectTrianglesWithBadAspect::ExitCode::Success,
            {"empty"});
        // With a direction given, a refusal is acceptable too; only the unexpected error is not.
        EXPECT_NE(AlphaShape::Compute({mesh, 1.0, GVector3::ZDir}).ExitCode, AlphaShape::ExitCode::UnexpectedError);
    });
}

TEST(HardMeshes, BySolids) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        // All solids are so large that, where the mesh lies, they are the same half space.
        constexpr double Radius = 1e5, Limit = 0.713;
        // The centre lies one radius below the limit, so the surface passes through x = 0.713. At
        // 9 units off the axis it has fallen back by just 81 / 200000, about 0.0004.
        const GPointDouble centre = c.At(Limit - Radius, 0, 0);
        std::size_t expected[2] = {};  // strictly inside, and with those that cross
        for (const Triangle* const t : mesh.Convert().Triangles) {
            // For a half space the corners settle both counts: a triangle that reaches into it has
            // at least one corner there. Corners at x = 0, 0.5 and 1 from the origin give two
            // inside, so the triangle counts as crossing but not as strictly inside.
            const auto inside = std::ranges::count_if(
                t->Vertex, [&](const MeshVertex* v) { return v->Position.x < c.origin.x + Limit; });
            expected[0] += inside == 3;
            expected[1] += inside > 0;
        }
        const std::vector<Data::Feature::FPlane> planes{{c.At(Limit, 0, 0), -GVector3::XDir}};
        const Data::Feature::FSphere sphere(centre, Radius);
        const Data::Feature::FCylinder cylinder(centre - GVector3(0, 0, 50), GVector3::ZDir, Radius, 100.0);
        const GBBox box(c.At(-9, -9, -9), c.At(Limit, 9, 9));
        for (const bool crossing : {false, true}) {
            SCOPED_TRACE(crossing);
            const auto type =
                crossing ? Details::SolidSelection::Type::Inside : Details::SolidSelection::Type::StrictlyInside;
            const auto boxType =
                crossing ? SelectTrianglesWithBox::Type::Inside : SelectTrianglesWithBox::Type::StrictlyInside;
            EXPECT_EQ(SelectTrianglesWithPlanes::Compute({mesh, planes, type}).Output.SelectedTriangles.size(),
                      expected[crossing]);
            EXPECT_EQ(SelectTrianglesWithSphere::Compute({mesh, sphere, type}).Output.SelectedTriangles.size(),
                      expected[crossing]);
            EXPECT_EQ(SelectTrianglesWithCylinder::Compute({mesh, cylinder, type}).Output.SelectedTriangles.size(),
                      expected[crossing]);
            EXPECT_EQ(SelectTrianglesWithBox::Compute({mesh, box, boxType}).Output.SelectedTriangles.size(),
                      expected[crossing]);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Selection
