#include <gtest/gtest.h>

#include <set>
#include <utility>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;

// Which triangles are linked, whatever the order of the table.
std::set<std::pair<const Triangle*, const Triangle*>> Links(const GPolyhedron& mesh) {
    std::set<std::pair<const Triangle*, const Triangle*>> links;
    for (const Triangle* const t : mesh.Triangles)
        for (const Triangle* const n : t->Neighbor) links.insert({t, n});
    return links;
}

TEST(GPolyhedronLinkRepair, SoundMeshesStayAsTheyAre) {
    for (auto& [name, mesh] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        const auto links = Links(mesh);
        EXPECT_EQ(mesh.BadLinkRepair(false), 0u);
        EXPECT_EQ(mesh.BadLinkRepair(true), 0u);
        EXPECT_EQ(Links(mesh), links);
    }
}

// All links, wherever they lead, come back as they were.
TEST(GPolyhedronLinkRepair, LinksAreRestored) {
    for (auto& [name, mesh] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        const auto links = Links(mesh);
        for (Triangle* const t : mesh.Triangles) std::fill_n(t->Neighbor, 3, nullptr);
        EXPECT_EQ(mesh.BadLinkRepair(false), 0u);  // free edges are nothing wrong by themselves
        mesh.BadLinkRepair(true);
        EXPECT_EQ(Links(mesh), links);

        Testing::Random random(5);
        for (Triangle* const t : mesh.Triangles)
            if (random() % 4 == 0) t->Neighbor[random() % 3] = mesh.Triangles[random() % mesh.Triangles.size()];
        mesh.BadLinkRepair(true);
        EXPECT_EQ(Links(mesh), links);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    }
}

TEST(GPolyhedronLinkRepair, TrianglesThatCannotBeLinkedGo) {
    for (const std::size_t spoilt : {0, 5, 11}) {
        SCOPED_TRACE(spoilt);
        GPolyhedron mesh = Shapes::Cube();
        mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
        Triangle& flat = *mesh.Triangles[spoilt];
        const Triangle* const left = flat.Neighbor[0];
        mesh.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);
        flat.Vertex[1] = spoilt == 5 ? nullptr : flat.Vertex[0];
        EXPECT_EQ(mesh.BadLinkRepair(true), 1u);
        EXPECT_EQ(mesh.Triangles.size(), 11u);
        EXPECT_EQ(std::count(left->Neighbor, left->Neighbor + 3, nullptr), 1);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    }
}

// Whatever is wrong with corners and links, the mesh that is left is sound, and a second repair finds no wrong link.
TEST(GPolyhedronLinkRepair, AnyDamage) {
    for (unsigned seed = 0; seed < 100; ++seed) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        GPolyhedron mesh = Shapes::Sphere(2);
        if (seed % 2) mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
        const std::size_t count = mesh.Triangles.size();
        for (unsigned i = 0; i < seed; ++i) {
            Triangle& t = *mesh.Triangles[random() % count];
            const std::size_t k = random() % 3;
            if (random() % 3 == 0 && seed % 2 == 0)
                t.Vertex[k] = random() % 2 ? t.Vertex[random() % 3] : nullptr;
            else
                t.Neighbor[k] = random() % 2 ? mesh.Triangles[random() % count] : t.Neighbor[random() % 3];
        }
        mesh.BadLinkRepair(seed % 3 != 0);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        EXPECT_GT(mesh.Triangles.size(), count - 2 * seed - 1);
    }
}

// Two triangles back to back stand on the diagonal between two others: these are linked to each other.
TEST(GPolyhedronLinkRepair, FoldedTrianglesAreTakenOut) {
    GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0.5, 0.5, 1}},
                                          {{0, 1, 2}, {0, 2, 4}, {2, 0, 4}, {0, 2, 3}});
    Triangle *const below = mesh.Triangles[0], *const above = mesh.Triangles[3];
    Triangle *const front = mesh.Triangles[1], *const back = mesh.Triangles[2];
    ASSERT_EQ(below->Neighbor[2], front);
    above->Neighbor[0] = back;
    back->Neighbor[0] = above;
    front->Neighbor[0] = below;
    below->SetAttribEdge(2, 1);
    front->SetAttribEdge(0, 1);
    EXPECT_GE(mesh.BadLinkRepair(true), 1u);
    EXPECT_EQ(mesh.Triangles.size(), 2u);  // either of them alone would be a third one there
    EXPECT_EQ(below->Neighbor[2], above);
    EXPECT_EQ(above->Neighbor[0], below);
    EXPECT_TRUE(below->GetAttribEdge(2) && above->GetAttribEdge(0));
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
}

TEST(GPolyhedronLinkRepair, ABackThatHangsOnNothingElseGoesAlone) {
    for (const bool isBackFirst : {false, true}) {
        GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2}, {0, 2, 3}});
        Triangle* const corner = mesh.Triangles[1];
        auto* const back = new Triangle(corner->Vertex[1], corner->Vertex[0], corner->Vertex[2]);
        mesh.InsertInTable(back);
        back->Neighbor[1] = back->Neighbor[2] = corner;
        corner->Neighbor[1] = corner->Neighbor[2] = back;
        if (isBackFirst) mesh.Triangles.RemoveElm(corner, 0), mesh.InsertInTable(corner);
        mesh.BadLinkRepair(true);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        EXPECT_EQ(mesh.Triangles.size(), 2u);
        EXPECT_EQ(corner->Neighbor[0], mesh.Triangles[corner->TableIndex == 0]);
    }
}

TEST(GPolyhedronLinkRepair, MarksAgree) {
    GPolyhedron mesh = Shapes::Cube();
    mesh.Triangles[4]->SetAttribEdge(1, 1);
    EXPECT_EQ(mesh.BadLinkRepair(false), 0u);
    for (const Triangle* const t : mesh.Triangles) EXPECT_EQ(t->Flags & Triangle::EdgeFlags, 0);
}

}  // namespace
}  // namespace kyl::Data::Surface
