#include "kyl/algo/deformation/MeshOffset.h"

#include <gtest/gtest.h>

#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Deformation {
namespace {

using Data::Primitive::MeshVertex;
using Data::Surface::Mesh;
using enum MeshOffset::ExitCode;
namespace Shapes = Testing::Shapes;

TEST(MeshOffset, RefusesUnfitInput) {
    const Mesh cube = Shapes::Cube();
    EXPECT_EQ(MeshOffset::Compute({Mesh(), 1.0}).ExitCode, EmptyMesh);
    EXPECT_EQ(
        MeshOffset::Compute({.MeshToBeOffset = cube, .MoveBorders = true, .WithoutAutoIntersection = true}).ExitCode,
        IncompatibleOptions);
    EXPECT_EQ(MeshOffset::Compute({.MeshToBeOffset = cube, .ScaleByVertexValues = true}).ExitCode, Failure);
}

TEST(MeshOffset, GrowsAndShrinksACopyOfASphere) {
    const Mesh sphere = Shapes::Sphere(3);
    for (const bool outwards : {true, false}) {
        const auto result = MeshOffset::Compute({sphere, 0.25, outwards});
        ASSERT_EQ(result.ExitCode, Success);
        for (const MeshVertex* const v : result.Output.OffsetMesh.GetVertices())
            EXPECT_NEAR(Math::Algebra::GVector3(v->Position).Length(), outwards ? 1.25 : 0.75, 1e-4);
    }
    EXPECT_TRUE(sphere.Convert() == Shapes::Sphere(3));
}

TEST(MeshOffset, ScalesByValuesAndMovesBordersIfAsked) {
    Mesh sheet = Shapes::Sheet(4, 2);
    sheet.Convert().SetType(1);
    sheet.Convert().SetGradientRange(0.0f, 4.0f);
    for (MeshVertex* const v : sheet.GetVertices())
        v->Colour.SetValueFloat(v->Position.x == 3 ? 2e37f : float(v->Position.x));
    for (const bool movesBorders : {false, true}) {
        const auto result = MeshOffset::Compute({sheet, 0.5, true, movesBorders, true});
        ASSERT_EQ(result.ExitCode, Success);
        for (const MeshVertex* const v : result.Output.OffsetMesh.GetVertices()) {
            const auto [x, y, z] = v->Position;
            EXPECT_EQ(z, x != 3 && (movesBorders || (y == 1 && x < 4)) ? 0.5 * x : 0.0);
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation
