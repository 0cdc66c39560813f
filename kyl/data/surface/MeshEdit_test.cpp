#include "kyl/data/surface/MeshEdit.h"

#include <gtest/gtest.h>

#include <optional>

#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;
using Operation = GPolyhedron::Operation;
using WaitMode = GPolyhedron::WaitMode;

std::vector<Triangle*> Around(const GPolyhedron& mesh, const MeshVertex* v) {
    std::vector<Triangle*> around;
    for (Triangle* const t : mesh.Triangles)
        if (t->FindVertexIndex(v) >= 0) around.push_back(t);
    return around;
}

double TopOf(const GPolyhedron& mesh) {
    GPointDouble low, high;
    mesh.GetBoundingBox(low, high);
    return high.z;
}

TEST(MeshEdit, BoxAndOctreeFollowALiftedVertex) {
    enum Way { Whole, InBackground, Dropping, Few, OneByOne, Many };
    for (const Way way : {Whole, InBackground, Dropping, Few, OneByOne, Many}) {
        for (const bool hasOctree : {false, true}) {
            SCOPED_TRACE(std::to_string(way) + (hasOctree ? " with an octree" : ""));
            GPolyhedron sheet = Shapes::Sheet(8, 8);
            const auto* const before = hasOctree ? sheet.OptimStruct(Operation::Create, WaitMode::Wait) : nullptr;
            ASSERT_EQ(TopOf(sheet), 0.0);
            MeshVertex* const v = sheet.Vertices[12];
            const std::vector<Triangle*> around = Around(sheet, v), all(sheet.Triangles.begin(), sheet.Triangles.end());

            std::optional<MeshEdit> edit;
            if (way == Whole) edit.emplace(sheet);
            if (way == InBackground) edit.emplace(sheet, MeshEdit::Octree::RebuildInBackground);
            if (way == Dropping) edit.emplace(sheet, MeshEdit::Octree::Drop);
            if (way == Few || way == Many) edit.emplace(sheet, way == Few ? around : all);
            if (way == OneByOne) edit.emplace(sheet, std::vector{around[0], around[0]});
            for (Triangle* const t : around) edit->TakeOut(t);
            v->Position.z = 30.0;
            edit.reset();

            EXPECT_EQ(TopOf(sheet), 30.0);
            EXPECT_EQ(sheet.GetBrokenInvariant(), "");
            const auto* const after = sheet.OptimStruct(Operation::Get, WaitMode::Wait);
            EXPECT_EQ(after != nullptr, hasOctree && way != Dropping);
            EXPECT_TRUE(way < Few || after == before);
        }
    }
}

TEST(MeshEdit, TrianglesComeAndGo) {
    for (const bool borrows : {false, true}) {
        GPolyhedron sheet = Shapes::Sheet(8, 8);
        sheet.OptimStruct(Operation::Create, WaitMode::Wait);
        ASSERT_EQ(sheet.GetNumberOfPieces(true), 1);
        {
            const std::vector<Triangle*> around = Around(sheet, sheet.Vertices[12]);
            MeshEdit edit(sheet, around);
            auto* const octree = borrows ? edit.BorrowOctree() : nullptr;
            auto* const loose = new Triangle(around[0]->Vertex[0], around[0]->Vertex[1], around[0]->Vertex[2]);
            edit.Delete(around[0]);
            edit.Delete(sheet.Triangles[100]);
            sheet.InsertInTable(loose);
            if (octree) octree->InsertTriangle(loose);
        }
        EXPECT_EQ(sheet.GetBrokenInvariant(), "");
        EXPECT_EQ(sheet.GetOptimStructState(), GPolyhedron::OptimStructState::Ready);
        EXPECT_EQ(sheet.GetNumberOfPieces(false), 2);
    }
}

TEST(MeshEdit, TellsOfAMeshThatItSpoiltButNotOfOneThatCameBroken) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto spoil = [](GPolyhedron& mesh) {
        const MeshEdit edit(mesh);
        mesh.Vertices[0]->TriUsing = nullptr;
    };
    GPolyhedron cube = Shapes::Cube();
    EXPECT_DEBUG_DEATH(spoil(cube), "vertex 0 is used, but has no triangle");
    cube.Vertices[1]->TriUsing = nullptr;
    spoil(cube);
}

TEST(ScratchOf, FindsOnlyItsOwnRecordsAndLeavesNothingBehind) {
    GPolyhedron cube = Shapes::Cube();
    for (Triangle* const t : cube.Triangles) t->Scratch = &cube;  // left by another algorithm
    {
        ScratchOf<Triangle, std::string> names(cube);
        ScratchOf<MeshVertex, int> counts(cube);
        EXPECT_EQ(names.Find(cube.Triangles[3]), nullptr);
        Triangle* const last = cube.Triangles[11];
        names.Emplace(*last, 40, 'x');
        cube.RemoveTriAndDel(cube.Triangles[0]);  // the last one moves here
        EXPECT_EQ(names[*cube.Triangles[0]].size(), 40u);
        for (const Triangle* const t : cube.Triangles)
            for (MeshVertex* const v : t->Vertex) ++counts[*v];
        for (MeshVertex* const v : cube.Vertices) EXPECT_EQ(counts[*v], std::ssize(Around(cube, v)));

        GTEST_FLAG_SET(death_test_style, "threadsafe");
        EXPECT_DEBUG_DEATH(ScratchClaim<Triangle>{cube}, "another algorithm");
    }
    for (const Triangle* const t : cube.Triangles) EXPECT_EQ(t->Scratch, nullptr);
    for (const MeshVertex* const v : cube.Vertices) EXPECT_EQ(v->Scratch, nullptr);
}

TEST(FloodTriangles, StopsWhereItMayNotCross) {
    const GPolyhedron cube = Shapes::Cube();
    const auto isFlat = [](const Triangle& from, int edge) {
        return Dot(from.GetNormal(1), std::as_const(*from.Neighbor[edge]).GetNormal(1)) > 0.9;
    };
    Triangle* const seed = cube.Triangles[5];
    EXPECT_EQ(FloodTriangles(seed, AcrossAnyEdge).size(), 12u);
    const std::vector<Triangle*> face = FloodTriangles(std::vector{seed, seed}, isFlat);
    ASSERT_EQ(face.size(), 2u);
    EXPECT_EQ(face[0], seed);

    std::vector<bool> isReached;
    int faces = 0;
    for (Triangle* const t : cube.Triangles) faces += !FloodTriangles(t, isFlat, isReached).empty();
    EXPECT_EQ(faces, 6);
}

}  // namespace
}  // namespace kyl::Data::Surface
