/*
 * Checks that a part taken out of a mesh holds the right surroundings, and that it joins the rest
 * again after being changed. Both tests start from the same thin plate, whose two sides lie close
 * together. While a part lives, the mesh's own counts and lists describe only that part, so the
 * whole is compared before taking and after putting back.
 */
#include "kyl/algo/deformation/refine/PartInWork_internal.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Deformation::Refinement {
namespace {

using namespace Testing;

constexpr double Thickness = 0.03, NoBudget = 1e9;

// A thin plate of 19,200 triangles, selected at the middle of its upper side.
Mesh Plate() {
    Mesh mesh(Shapes::Mapped(Shapes::GriddedCube(40),
                             [](const GPointDouble& p) { return GPointDouble(p.x, p.y, Thickness * p.z); }));
    // The lower side is exactly 0.03 below the middle, so the strict comparison keeps it
    // unselected.
    for (MeshVertex* const v : mesh.GetVertices())
        v->SetAttribSelect((v->Position - GPointDouble(0.5, 0.5, Thickness)).Length() < 0.03);
    return mesh;
}

TEST(PartInWork, HasTheSelectedVerticesAndTheSheetBehindThem) {
    for (const double reach : {2.0 * Thickness, 0.1 * Thickness}) {
        Mesh mesh = Plate();
        // Declared before the part, so it outlives it: the part's destructor puts the mesh back
        // within this edit.
        const Data::Surface::MeshEdit edit(mesh.Convert());
        const auto selected = mesh.CountSelectedVertices();
        const auto part = PartInWork::TakeSelected(mesh.Convert(), reach, NoBudget);
        ASSERT_TRUE(part);
        EXPECT_EQ(mesh.CountSelectedVertices(), selected);
        EXPECT_LT(mesh.GetTriangleCount(), 500u);
        // The lower side is 0.03 away: a reach of 0.06 must bring it in, one of 0.003 must not.
        EXPECT_EQ(std::ranges::any_of(VerticesOf(mesh), [](const GPointDouble& p) { return p.z == 0.0; }),
                  reach > Thickness);
    }
    Mesh mesh = Plate();
    EXPECT_FALSE(PartInWork::TakeSelected(mesh.Convert(), 0.0, mesh.GetTriangleCount() + 10.0));
    mesh.SelectAllVertices();
    EXPECT_FALSE(PartInWork::TakeSelected(mesh.Convert(), 0.0, NoBudget));
}

TEST(PartInWork, FitsTheRestAgainAfterSplitsAndLosses) {
    const Mesh before = Plate();
    for (const bool isLost : {false, true}) {
        Mesh mesh = before.Clone();
        {
            const Data::Surface::MeshEdit edit(mesh.Convert());
            const auto part = PartInWork::TakeSelected(mesh.Convert(), 0.0, NoBudget);
            ASSERT_TRUE(part);
            // Indexed by the part's own table. With all three corners selected, changing these
            // triangles leaves the rim alone.
            std::vector<bool> inner;
            for (const Triangle* const t : mesh.GetTriangles())
                inner.push_back(std::ranges::all_of(t->Vertex, &MeshVertex::GetAttribSelect));
            // Otherwise the search below would dereference the end.
            ASSERT_GT(std::ranges::count(inner, true), 0);
            if (isLost)
                mesh.Convert().RemoveTriAndDel(*std::ranges::find_if(
                    mesh.Convert().Triangles, [&](const Triangle* t) { return inner[t->TableIndex]; }));
            else
                RemeshInternal::SplitEdgesOf(inner, {.SquaredEdgeLength = 1e-6}, mesh);
            EXPECT_TRUE(part->PutBack());
        }
        ExpectSound(mesh);
        EXPECT_EQ(mesh.CountPieces(true), 1u);
        const std::vector<GPointDouble> places = VerticesOf(mesh), former = VerticesOf(before);
        // Compares only as many places as there were before, so vertices added by splits may
        // follow them, but none may come between.
        EXPECT_TRUE(std::equal(former.begin(), former.end(), places.begin()));
        if (isLost)
            EXPECT_EQ(mesh.GetTriangleCount(), before.GetTriangleCount() - 1);
        else
            EXPECT_GT(mesh.GetTriangleCount(), before.GetTriangleCount());
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation::Refinement
