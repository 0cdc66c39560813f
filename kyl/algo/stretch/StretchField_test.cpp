/*
 * Spreads motions over small meshes where the outcome is known beforehand. The tests seed or move
 * some vertices, let the field spread the motions where needed, and then read either the motions,
 * while the field is attached, or the mesh, once ApplyMotion has released it. Awkward meshes go
 * through the same steps at the end.
 */
#include "kyl/algo/stretch/StretchField.h"

#include <gtest/gtest.h>

#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Stretch {
namespace {

using namespace Testing;
const GVector3 Move(1, 2, 3);

void Seed(StretchField& field, MeshVertex& v, const GVector3& motion) {
    StretchField::SetDestination(v, v.Position + motion);
    field.SetSeedState(v, true);
}

TEST(StretchField, TheRimTakesASheetAlong) {
    Mesh sheet(Shapes::Sheet(20, 20));
    sheet.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const auto before = VerticesOf(sheet);
    StretchField field(sheet);
    // A coordinate of 0 or 20 marks the rim. As all of it moves alike, the averages further in
    // tend to the same motion.
    for (MeshVertex* const v : sheet.GetVertices())
        if (int(v->Position.x) % 20 == 0 || int(v->Position.y) % 20 == 0) Seed(field, *v, Move);
    field.UpdateMotionFromNeighbors(2000, StretchField::MFN_AverageMotion<1, 1>, nullptr, nullptr);
    EXPECT_TRUE(field.ApplyMotion(false, true, nullptr));
    for (unsigned i = 0; i < before.size(); ++i)
        EXPECT_LT((sheet.GetVertex(i).Position - before[i] - Move).Length(), 1e-3 * Move.Length());
    ExpectSound(sheet);
    EXPECT_THROW(field.ApplyMotion(false, false, nullptr), Exception::E_Exception);
}

TEST(StretchField, APassReadsOnlyThePassBefore) {
    Mesh tetrahedron(Shapes::Tetrahedron());
    StretchField field(tetrahedron);
    Seed(field, tetrahedron.GetVertex(0), {0, 0, 3});
    field.UpdateMotionFromNeighbors(1, StretchField::MFN_AverageMotion<0, 0>, nullptr, nullptr);
    // Each vertex neighbours the three others: vertex 0 gets 0 / 3 = 0, the others (3 + 0 + 0) / 3
    // = 1. Had vertex 0 been written at once, they would have read its 0.
    for (unsigned i = 0; i < 4; ++i) EXPECT_EQ(StretchField::GetMotion(tetrahedron.GetVertex(i)).z, i == 0 ? 0.0 : 1.0);
}

TEST(StretchField, AFrontGoesLayerByLayer) {
    Mesh sheet(Shapes::Sheet(5, 3));
    StretchField field(sheet);
    for (MeshVertex* const v : sheet.GetVertices())
        if (v->Position.x == 0.0) Seed(field, *v, Move);
    EXPECT_EQ(field.UpdateMotionFromParents(2, StretchField::MFP_AverageMotion<0>, nullptr, false, nullptr), 2u);
    for (const MeshVertex* const v : sheet.GetVertices())
        EXPECT_EQ(StretchField::GetMotion(*v), v->Position.x <= 2.0 ? Move : GVector3());

    const auto byDistance = [](const MeshVertex&, const StretchField::Vertices&, double distance, void*) {
        return GVector3(0, 0, 3.0 + distance);
    };
    // Columns 1 to 5 make five layers, and the empty one makes six. The seeds keep z = 3, which
    // fits 3 + x at x = 0.
    EXPECT_EQ(field.UpdateMotionFromParents(0, byDistance, nullptr, true, nullptr), 6u);
    for (const MeshVertex* const v : sheet.GetVertices()) EXPECT_EQ(StretchField::GetMotion(*v).z, 3.0 + v->Position.x);
}

TEST(StretchField, NoTriangleIsLeftTurnedOver) {
    Mesh sheet(Shapes::Sheet(8, 8));
    StretchField field(sheet);
    // The move takes the vertex 2.3 along x, past neighbours a unit away, so triangles would turn
    // over.
    for (MeshVertex* const v : sheet.GetVertices())
        if (v->Position == GPointDouble(4, 4, 0)) StretchField::SetMotion(*v, {2.3, 0.4, 0});
    EXPECT_TRUE(field.ApplyMotion(true, false, nullptr));
    for (const Triangle* const t : sheet.GetTriangles()) EXPECT_GT(t->GetNormal(0).z, 0.0);
    ExpectSound(sheet);
}

TEST(HardMeshes, StretchField) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        StretchField field(mesh);
        if (c.Is({"empty"})) {
            EXPECT_THROW(field.ApplyMotion(false, false, nullptr), Exception::E_Exception);
            return;
        }
        Seed(field, mesh.GetVertex(0), 0.1 * Move);
        // This kernel ignores the distances, but asking for them sends the search along the
        // awkward edges too.
        field.UpdateMotionFromParents(0, StretchField::MFP_AverageMotion<1>, nullptr, true, nullptr);
        field.UpdateMotionFromNeighbors(5, StretchField::MFN_AverageMotion<0, 1>, nullptr, nullptr);
        EXPECT_TRUE(field.ApplyMotion(true, true, nullptr));
    });
}

}  // namespace
}  // namespace kyl::Algo::Stretch
