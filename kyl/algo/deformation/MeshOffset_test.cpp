/*
 * Offsets generated shapes and checks the copies by what can be measured on them: distance from
 * the centre, exact heights, the way triangles face, volume and triangle count. The tests lead
 * from refused input through the plain offset and the records it keeps to the offset without
 * auto-intersection, where both success and refusal are expected. Each test builds its own shapes,
 * so the records an offset leaves on its input don't reach the next one.
 */
#include "kyl/algo/deformation/MeshOffset.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kyl/algo/deformation/MeshOffset_internal.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Deformation {
namespace {

using enum MeshOffset::ExitCode;
namespace Shapes = Testing::Shapes;

TEST(MeshOffset, RefusesUnfitInput) {
    const Mesh cube = Shapes::Cube();
    // The temporary mesh lives until the whole expression ends, so the reference in Input holds
    // during the call.
    EXPECT_EQ(MeshOffset::Compute({Mesh(), 1.0}).ExitCode, EmptyMesh);
    EXPECT_EQ(
        MeshOffset::Compute({.MeshToBeOffset = cube, .MoveBorders = true, .WithoutAutoIntersection = true}).ExitCode,
        IncompatibleOptions);
    // The offset stays 0 here, so it is the lack of vertex values that has to cause the failure.
    EXPECT_EQ(MeshOffset::Compute({.MeshToBeOffset = cube, .ScaleByVertexValues = true}).ExitCode, Failure);
    EXPECT_EQ(MeshOffset::Compute({cube, NAN}).ExitCode, Failure);
}

TEST(MeshOffset, GrowsAndShrinksACopyOfASphere) {
    const Mesh sphere = Shapes::Sphere(3);
    Mesh turned = sphere.Clone();  // as files may have it
    // Against their neighbours, these three triangles have opposite normals. Summed as they are,
    // they would pull the directions of their vertices off the radius.
    for (const unsigned i : {7u, 8u, 500u}) turned.GetTriangle(i).Invert(0);
    for (const bool outwards : {true, false}) {
        for (const Mesh& mesh : {sphere, turned}) {
            const auto result = MeshOffset::Compute({mesh, 0.25, outwards});
            ASSERT_EQ(result.ExitCode, Success);
            for (const MeshVertex* const v : result.Output.OffsetMesh.GetVertices())
                EXPECT_NEAR(Math::Algebra::GVector3(v->Position).Length(), outwards ? 1.25 : 0.75, 1e-4);
        }
    }
    EXPECT_TRUE(sphere.Convert() == Shapes::Sphere(3));
}

TEST(MeshOffset, ScalesByValuesAndMovesBordersIfAsked) {
    Mesh sheet = Shapes::Sheet(4, 2);
    sheet.Convert().SetType(1);
    sheet.Convert().SetGradientRange(0.0f, 4.0f);
    // Values equal x, except that at x = 3 a huge one counts as none, so those vertices have to
    // stay at 0.
    for (MeshVertex* const v : sheet.GetVertices())
        v->Colour.SetValueFloat(v->Position.x == 3 ? 2e37f : float(v->Position.x));
    for (const bool movesBorders : {false, true}) {
        const auto result = MeshOffset::Compute({sheet, 0.5, true, movesBorders, true});
        ASSERT_EQ(result.ExitCode, Success);
        for (const MeshVertex* const v : result.Output.OffsetMesh.GetVertices()) {
            const auto [x, y, z] = v->Position;
            // The raw value scales the offset, not its share of the gradient range: at (2, 1) the
            // height is 0.5 * 2 = 1. The border at x = 0 needs no exception, as its value 0 gives
            // height 0 either way.
            EXPECT_EQ(z, x != 3 && (movesBorders || (y == 1 && x < 4)) ? 0.5 * x : 0.0);
        }
    }
}

TEST(MeshOffset, LeavesOneRecordOnEachVertexThatLeadsToTheOtherMesh) {
    using Record = MeshOffsetInternal::BlocInfoNormVrtx;
    // The type is looked up by the string from GetStaticType, which is spelt differently from the
    // class. The cast below relies on this id.
    const int type = General::IFactory::GetInstance().GetTypeId("BlocInfoNormVtx");
    const auto recordOf = [&](const MeshVertex* v) {
        return static_cast<const Record*>(v->ExtraData.GetExtraData(type));
    };
    Mesh sheet = Shapes::Sheet(3, 3);
    // This result is dropped at once. The next offset has to replace the records, or they would
    // still point into a mesh that is gone.
    MeshOffset::Compute({sheet, 5.0});
    // Has to outlive the loop, since the counterparts are its vertices.
    const Mesh moved = MeshOffset::Compute({sheet, 1.0}).Output.OffsetMesh;
    for (const MeshVertex* const v : sheet.GetVertices()) {
        const Record* const record = recordOf(v);
        ASSERT_TRUE(record && !v->ExtraData.GetNext(*record));
        EXPECT_EQ(record->Counterpart->Position, v->Position + GVector3::ZDir);
        // Around an inner vertex there are as many neighbours as triangles. On the border there is
        // one more: a corner in a single triangle has two.
        EXPECT_EQ(record->NeighborVertices.size(), record->IncidentTriangles.size() + !!record->BorderSuccessor);
        const Record* const other = recordOf(record->Counterpart);
        EXPECT_EQ(other->Counterpart, v);
        EXPECT_EQ(other->BorderSuccessor ? recordOf(other->BorderSuccessor)->Counterpart : nullptr,
                  record->BorderSuccessor);
    }
    EXPECT_FALSE(moved.Clone().IsExtraDataDefinedOnAllVertices(type));
}

TEST(MeshOffset, TakesOutWhatWouldTurnOver) {
    // A valley with a radius of 2 at its bottom, and an offset of 4.
    const Mesh valley = Shapes::Sheet(16, 16, [](double x, double y) { return std::hypot(x - 8, y - 8, 2.0); });
    const auto countFacingDown = [](const Mesh& mesh) {
        return std::ranges::count_if(mesh.GetTriangles(), [](const auto* t) { return t->GetNormal(0).z < 0.0; });
    };
    // Shows that the plain offset does turn triangles over, without which the zero below would
    // prove nothing. At distance 1 from the axis the slope is about 0.45, so a vertex moves some
    // 1.6 inwards and ends beyond the axis.
    EXPECT_GT(countFacingDown(MeshOffset::Compute({valley, 4.0}).Output.OffsetMesh), 0);

    const auto result = MeshOffset::Compute({.MeshToBeOffset = valley, .Offset = 4.0, .WithoutAutoIntersection = true});
    ASSERT_EQ(result.ExitCode, Success);
    EXPECT_EQ(result.Output.OffsetMesh.Convert().GetBrokenInvariant(), "");
    EXPECT_EQ(countFacingDown(result.Output.OffsetMesh), 0);
    // Keeps a result that lost most of the sheet from passing.
    EXPECT_GT(result.Output.OffsetMesh.GetTriangleCount(), 400u);
}

// The mean normal at an acute edge leads through one of its faces, so the copy cuts the mesh there.
TEST(MeshOffset, BodiesWithAcuteEdgesAreOffset) {
    // Slants one end by 0.6 * 20 = 12 over the thickness of 20, which makes an edge of about 59
    // degrees.
    const Mesh block(Shapes::Mapped(Shapes::Box({300, 20, 160}), [](const GPointDouble& p) {
        return GPointDouble(p.x + (p.x < 1.0 ? 0.6 * p.y : 0.0), p.y, p.z);
    }));
    auto [points, triangles] = Shapes::ToArrays(block.Convert());
    // No triangle uses this point, so it has no normal to move along.
    points.push_back({1, 1, 1});
    const Mesh withUnusedVertex(Shapes::FromArrays(points, triangles));
    for (const Mesh& mesh : {block, withUnusedVertex})
        for (const bool isOutwards : {true, false}) {
            const auto [output, code] = MeshOffset::Compute(
                {.MeshToBeOffset = mesh, .Offset = 0.9, .AlongNormals = isOutwards, .WithoutAutoIntersection = true});
            EXPECT_EQ(code, Success);
            // Moving both wide faces by 0.9 turns a thickness of 20 into about 21.8 or 18.2, hence
            // 1.09 and 0.91. The tolerance covers the narrow sides.
            EXPECT_NEAR(output.OffsetMesh.ComputeVolume() / block.ComputeVolume(), isOutwards ? 1.09 : 0.91, 0.02);
        }

    const Mesh besideRod(
        Shapes::Together(block.Convert(), Shapes::Moved(Shapes::Cylinder(10, 20, 32, 30), {0, 100, 0})));
    const auto [output, code] = MeshOffset::Compute(
        {.MeshToBeOffset = besideRod, .Offset = 0.9, .AlongNormals = false, .WithoutAutoIntersection = true});
    EXPECT_EQ(code, Success);
    EXPECT_LT(output.OffsetMesh.GetTriangleCount(), besideRod.GetTriangleCount());  // some of the rod's had to go
}

// Their sides pass through each other: what was left came out inside out, crossed itself, or lay flat on itself.
TEST(MeshOffset, RefusesBodiesThinnerThanTwiceTheOffset) {
    // The board is 6 thick, so sides that move by 4 pass each other by 2. In a block 4 thick,
    // sides that move by 2 meet exactly and leave a flat body.
    const struct {
        const char* name;
        Mesh mesh;
        double offset;
    } cases[] = {
        {"board", Shapes::Box({20, 20, 6}, 10), 4.0},
        {"cube", Shapes::GriddedCube(10, 10), 6.0},
        {"disc", Shapes::Cylinder(10, 5, 32, 4), 3.0},
        {"ring", Shapes::Torus(20, 5, 48, 24), 6.0},
        {"block", Shapes::Box({10, 10, 4}, 8), 4.0},
        {"block to its middle", Shapes::Box({10, 10, 4}, 4), 2.0},
        {"block to its middle beside a cube",
         Shapes::Together(Shapes::Box({10, 10, 4}, 4), Shapes::Cube(10, {20, 0, 0})), 2.0},
        {"ring beside blocks that cross each other",
         Shapes::Together(Shapes::Torus(20, 5, 48, 24),
                          Shapes::Together(Shapes::Cube(60, {100, 0, 0}), Shapes::Cube(60, {130, 20, 10}))),
         6.0},
        {"ball beside a block", Shapes::Together(Shapes::Cube(10), Shapes::Moved(Shapes::Sphere(2), {20, 0, 0})), 2.0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto shrink = [&c](double offset) {
            return MeshOffset::Compute(
                {.MeshToBeOffset = c.mesh, .Offset = offset, .AlongNormals = false, .WithoutAutoIntersection = true});
        };
        EXPECT_EQ(shrink(c.offset).ExitCode, Failure);
        // Asked before the next call, so that the answer concerns the refused run alone.
        EXPECT_FALSE(c.mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));  // it stays as it was
        // With an eighth of the offset the board keeps 5 of its 6, so the refusal above is due to
        // the distance and not to the shape, even where blocks already cross.
        EXPECT_EQ(shrink(c.offset / 8).ExitCode, Success);
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation
