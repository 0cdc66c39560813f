/*
 * Exercises the manifold check of a polyhedron, first as a mere look and then as a repair. The
 * tests damage small meshes or let several fans meet in one vertex, then compare the verdict, the
 * count of repairs and what is left with known values. Four of the five go through the same two
 * helpers, and the repairing one ends by asking the looking one whether its result passes.
 */
#include <gtest/gtest.h>

#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;

short Check(GPolyhedron& mesh) { return mesh.ManifoldCheck(true, nullptr, nullptr, true); }
int Repair(GPolyhedron& mesh) {
    // No test expects -1, so a count that was never written can't pass for a result.
    int repairs = -1;
    EXPECT_EQ(mesh.ManifoldCheck(false, &repairs, nullptr, true), 0);
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_EQ(Check(mesh), 0);
    return repairs;
}

TEST(OldManifoldCheck, LeavesSoundMeshesAlone) {
    for (auto& [name, mesh] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        const GPolyhedron before = mesh;
        EXPECT_EQ(mesh.CheckValidity(2, true), 0u);
        EXPECT_EQ(Repair(mesh), 0);
        EXPECT_TRUE(mesh == before);
    }
}

TEST(OldManifoldCheck, MendsBrokenLinks) {
    const std::pair<const char*, void (*)(GPolyhedron&, Triangle&)> damages[] = {
        {"one way", [](GPolyhedron&, Triangle& t) { t.Neighbor[1] = nullptr; }},
        {"a slit",
         [](GPolyhedron&, Triangle& t) {
             // The shared edge may have another index in the neighbor, so the link back is found
             // by its value. This must come first, as the next line drops the only way to the
             // neighbor.
             std::replace(t.Neighbor[1]->Neighbor, t.Neighbor[1]->Neighbor + 3, &t, static_cast<Triangle*>(nullptr));
             t.Neighbor[1] = nullptr;
         }},
        {"exchanged", [](GPolyhedron&, Triangle& t) { std::swap(t.Neighbor[0], t.Neighbor[1]); }},
        {"turned over", [](GPolyhedron&, Triangle& t) { t.Invert(0); }},
        {"turned over, without links",
         [](GPolyhedron&, Triangle& t) {
             t.Invert(0);
             for (Triangle*& n : t.Neighbor) {
                 std::replace(n->Neighbor, n->Neighbor + 3, &t, static_cast<Triangle*>(nullptr));
                 n = nullptr;
             }
         }},
        {"astray", [](GPolyhedron& mesh, Triangle& t) { t.Neighbor[2] = mesh.Triangles[(t.TableIndex + 40) % 80]; }},
    };
    // The damages and the loop below count on 80 triangles: from triangle 60, the stray link leads
    // to (60 + 40) % 80 = 20.
    const GPolyhedron sphere = Shapes::Sphere(1);
    for (const auto& [name, damage] : damages) {
        for (unsigned i = 0; i < 80; i += 3) {
            SCOPED_TRACE(name + std::to_string(i));
            GPolyhedron mesh = sphere;
            damage(mesh, *mesh.Triangles[i]);
            const GPolyhedron damaged = mesh;
            EXPECT_EQ(Check(mesh), 1);
            EXPECT_TRUE(mesh == damaged);
            EXPECT_GT(Repair(mesh), 0);
            // A mismatch ends the whole test here, while the expectations above let it go on.
            ASSERT_TRUE(mesh == sphere);
        }
    }
}

TEST(OldManifoldCheck, KeepsTheBestFanOfAVertex) {
    const std::vector<GPointDouble> points{{0, 0, 0},   {2, -1, 0},  {2, 1, 0},    {-1, 1, 0},
                                           {-1, -1, 0}, {-1, 0, -1}, {-1, -1, -1}, {0, -1, -1}};
    // A closed fan wins over an open one, though its area is 2.28 against 3.5. Between open ones
    // the angle at the vertex decides, not the area: 90 degrees with area 1 beat 53 degrees with
    // area 2.
    const struct {
        const char* name;
        std::vector<Shapes::Corners> triangles;
        int repairs;
        double area;
    } cases[] = {
        {"fans that can be joined", {{0, 1, 2}, {0, 3, 4}}, 0, 3.0},
        {"folded: the wider one", {{0, 1, 2}, {0, 4, 3}}, 1, 1.0},
        {"the closed one",
         {{0, 1, 2}, {0, 2, 3}, {0, 5, 6}, {0, 6, 7}, {0, 7, 5}},
         1,
         std::sqrt(2.0) + std::sqrt(0.75)},
        {"a corner twice", {{0, 1, 2}, {3, 3, 4}}, 0, 2.0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GPolyhedron mesh = Shapes::FromArrays(points, c.triangles);
        const short found = Check(mesh);
        EXPECT_EQ(Repair(mesh), c.repairs);
        // The verdict dates from before the repair, the number of triangles from after it.
        EXPECT_EQ(found, mesh.Triangles.size() < c.triangles.size());
        EXPECT_NEAR(mesh.GetSurface(), c.area, 1e-12);
        EXPECT_EQ(mesh.GetOptimStructState(), GPolyhedron::OptimStructState::None);
    }
}

// The narrower cone loses the apex: by a collapse where its triangles needn't turn far, else with its triangles.
TEST(OldManifoldCheck, PartsTwoClosedConesWithOneApex) {
    for (const double height : {0.3, 3.0}) {
        SCOPED_TRACE(height);
        std::vector<GPointDouble> points{{0, 0, 0}};
        std::vector<Shapes::Corners> triangles;
        for (const double z : {-height, 0.2}) {  // of the rim; the far tip lies 2 beyond that
            // Taken before the points are added: the rims start at 1 and 6, the tips are 5 and 10.
            const unsigned rim = unsigned(points.size()), tip = rim + 4;
            points.insert(points.end(), {{1, 0, z}, {0, 1, z}, {-1, 0, z}, {0, -1, z}, {0, 0, z + (z < 0 ? -2 : 2)}});
            for (unsigned k = 0; k < 4; ++k) {
                // The lower cone runs around its rim the other way, so that both face outwards.
                const unsigned a = rim + (z < 0 ? k : (k + 1) % 4), b = rim + (z < 0 ? (k + 1) % 4 : k);
                triangles.insert(triangles.end(), {{0, a, b}, {tip, b, a}});
            }
        }
        GPolyhedron mesh = Shapes::FromArrays(points, triangles);
        EXPECT_EQ(Check(mesh), 1);
        EXPECT_EQ(Repair(mesh), 1);
        // Of 16 triangles the collapse takes two and leaves no hole; else the four at the apex go,
        // which opens the cone.
        EXPECT_EQ(mesh.Triangles.size(), height < 1 ? 14u : 12u);
        EXPECT_EQ(mesh.IsClosed(), height < 1);
        EXPECT_EQ(mesh.Vertices.size(), points.size());
        // Triangles are built with the apex first, so corner 1 is on the rim and its height tells
        // the cone.
        for (const Triangle* const t : mesh.Triangles)
            EXPECT_TRUE(t->FindVertexIndex(mesh.Vertices[0]) < 0 || t->Corner(1).z > 0);
    }
}

TEST(OldManifoldCheck, KeepsTheOctreeOfAMeshThatIsThereTwiceInPart) {
    for (unsigned seed = 0; seed < 20; ++seed) {
        SCOPED_TRACE(seed);
        // One generator serves both copies, so they lose different triangles and coincide only in
        // part.
        Testing::Random random(seed);
        Mesh mesh, other;
        for (Mesh* const each : {&mesh, &other}) {
            *each = Mesh(Shapes::Sphere(1));
            std::vector<unsigned> gone;
            for (unsigned i = 0; i < each->GetTriangleCount(); ++i)
                if (random.Index(3) == 0) gone.push_back(i);
            // Deleted in one go, since the indices were gathered from the whole mesh.
            each->DeleteTriangles(gone);
        }
        mesh.AddMesh(std::move(other), false, nullptr);
        // The octree has to be complete before the repair, or the last expectation would say
        // nothing about keeping it.
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        mesh.Convert().ManifoldCheck(false, nullptr, nullptr, true);
        EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
        EXPECT_TRUE(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
