/*
 * Damages sound shapes in a known way, repairs them, and compares what comes out with the shape
 * before. Shapes are often built apart and joined by MergeDoubleVertices, or taken to arrays,
 * given extra triangles and built again, since this yields faults at known places. The repair
 * works in place, so tests that run it in both modes mostly build a new mesh for each run.
 * Triangle count, Euler number, volume or surface then tell whether a fault was mended or merely
 * cut away. The last test traces the boundary lines that the repair uses for its holes.
 */
#include "kyl/algo/meshrepair/RepairNonManifoldMesh.h"

#include <gtest/gtest.h>

#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/meshrepair/NonManifoldBoundaries.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::MeshRepair {
namespace {

using namespace Testing::Shapes;
using Details::ExtractNonManifoldBoundaries;
using ExitCode = RepairNonManifoldMesh::ExitCode;

TEST(RepairNonManifoldMesh, SoundMeshesStay) {
    // One mesh serves both runs, because neither may change it. The mode that looks beyond
    // topological errors also has to search for crossing triangles before it can report that there
    // is nothing to do.
    Mesh mesh(Testing::Shapes::Torus());
    const Mesh before = mesh.Clone();
    RepairNonManifoldMesh::InOut inOut{&mesh};
    for (const bool onlyTopological : {true, false})
        EXPECT_EQ(RepairNonManifoldMesh::Compute({onlyTopological}, inOut).ExitCode,
                  RepairNonManifoldMesh::ExitCode::NothingToRepair);
    EXPECT_TRUE(mesh.Convert() == before.Convert());
}

TEST(RepairNonManifoldMesh, SheetsThatMeetGetVerticesOfTheirOwn) {
    // A strip one cell wide and five high, from the z axis out along the wing. Walls built this
    // way have the same vertices on the axis and so meet there once doubles are merged.
    const auto wall = [](const GVector3& wing) {
        return Testing::Shapes::Patch(
            1, 5, [=](double u, double v) { return GPointDouble() + u * wing + v * GVector3(0, 0, 5); });
    };
    // Three triangles meet at each edge on the axis. Two can be joined and one keeps a border, so
    // the number of odd edges doesn't grow and the result still counts as a success.
    const GPolyhedron three = Together(Together(wall({1, 0, 0}), wall({0, 1, 0})), wall({-2, 0, 0}));
    // The small cube starts at the far corner of the large one, so they share the single point (2,
    // 2, 2).
    const GPolyhedron cubes = Together(Cube(2.0), Cube(1.0, {2, 2, 2}));
    const struct {
        const char* name;
        GPolyhedron mesh;
        ExitCode code;
    } cases[] = {
        {"three walls in a line", three, ExitCode::Success},
        {"four of them", Together(three, wall({0, -2, 0})), ExitCode::Success},
        {"solids in a point", cubes, ExitCode::Success},
        {"solids in an edge", Together(Cube(2.0), Box({2, 2, 2}, 1, {2, 2, 0})), ExitCode::Success},
    };
    for (const auto& c : cases)
        for (const bool onlyTopological : {true, false}) {
            SCOPED_TRACE(c.name);
            // The unmerged mesh is kept as the measure: the repair should undo the joining without
            // losing a triangle or opening a solid.
            const Mesh apart = Together(c.mesh, {});
            Mesh mesh = Details::MergeDoubleVertices::Compute({&apart, 1e-12}).Output.Mesh;
            RepairNonManifoldMesh::InOut inOut{&mesh};
            EXPECT_EQ(RepairNonManifoldMesh::Compute({onlyTopological}, inOut).ExitCode, c.code);
            Testing::ExpectSound(mesh);
            EXPECT_EQ(mesh.IsManifold(), Mesh::ExitCodeManifold::Manifold);
            EXPECT_EQ(mesh.GetTriangleCount(), apart.GetTriangleCount());
            EXPECT_EQ(mesh.IsClosed(), apart.IsClosed());
        }
}

TEST(RepairNonManifoldMesh, OfRepeatedTrianglesOneStays) {
    // Four entries to the repair that must agree on the same input. The two checks differ in their
    // last argument, which chooses the old method.
    const std::pair<const char*, void (*)(Mesh&)> repairs[] = {
        {"repair",
         [](Mesh& mesh) {
             RepairNonManifoldMesh::InOut inOut{&mesh};
             EXPECT_EQ(RepairNonManifoldMesh::Compute({}, inOut).ExitCode, ExitCode::Success);
         }},
        {"check", [](Mesh& mesh) { EXPECT_EQ(mesh.Convert().ManifoldCheck(false, nullptr, nullptr, false), 0); }},
        {"old check", [](Mesh& mesh) { EXPECT_EQ(mesh.Convert().ManifoldCheck(false, nullptr, nullptr, true), 0); }},
        {"fans", [](Mesh& mesh) { mesh.Convert().RemoveNonManifoldFans(); }},
    };
    for (const auto& [name, repair] : repairs)
        for (const std::size_t every : {1, 5, 100})
            for (const GPolyhedron& solid : {Cube(), Sphere(3), Testing::Shapes::Torus()}) {
                SCOPED_TRACE(name + std::to_string(every));
                auto [points, triangles] = ToArrays(solid);
                // The count is taken first because the list grows in the loop; otherwise copies
                // would be copied again. Turning the corners to b, c, a keeps the orientation but
                // hides the repetition from a plain comparison. Even positions get one copy and
                // odd ones two: with a step of 5, triangle 0 is there twice and triangle 5 three
                // times.
                for (std::size_t i = 0, count = triangles.size(); i < count; i += every) {
                    const auto [a, b, c] = triangles[i];
                    triangles.insert(triangles.end(), i % 2 + 1, {b, c, a});
                }
                Mesh mesh(FromArrays(points, triangles));
                repair(mesh);
                // Equal triangle counts alone could hide a hole beside a leftover copy, so the
                // Euler number is checked as well.
                Testing::ExpectSolid(mesh, Testing::EulerNumber(solid));
                EXPECT_EQ(mesh.GetTriangleCount(), solid.Triangles.size());
            }
}

// Some programs write backs for a few triangles. Alone they were leaves, and a solid with them counted as open.
TEST(RepairNonManifoldMesh, BacksOnASurfaceThatGoesOnAroundThemGo) {
    for (const GPolyhedron& solid : {Cube(), Sphere(2), Testing::Shapes::Torus()})
        for (const std::size_t lastBefore : {0, 2, 8}) {  // the backs up to this one come before the surface
            SCOPED_TRACE(std::to_string(solid.Triangles.size()) + " up to " + std::to_string(lastBefore));
            auto [points, triangles] = ToArrays(solid);
            for (const std::size_t i : {2, 3, 8}) {  // two of them share an edge
                // Reads from a fresh copy of the arrays, because inserting at the front shifts the
                // positions in the list being changed.
                const auto [a, b, c] = ToArrays(solid).triangles[i];
                triangles.insert(i <= lastBefore ? triangles.begin() : triangles.end(), {a, c, b});
            }
            const Mesh mesh(FromArrays(points, triangles));
            Mesh repaired = mesh.Clone(), withoutFans = mesh.Clone();
            RepairNonManifoldMesh::InOut inOut{&repaired};
            EXPECT_EQ(RepairNonManifoldMesh::Compute({}, inOut).ExitCode, ExitCode::Success);
            withoutFans.Convert().RemoveNonManifoldFans();
            for (const Mesh& result : {repaired, withoutFans}) {
                Testing::ExpectSolid(result, Testing::EulerNumber(solid));
                EXPECT_EQ(result.GetTriangleCount(), solid.Triangles.size());
            }
        }
}

// One of the two alone would leave an open sheet on the solid.
TEST(RepairNonManifoldMesh, ACopyAndItsBackStayOrGoTogether) {
    const GPolyhedron solid = Sphere(2);
    auto [points, triangles] = ToArrays(solid);
    // Each chosen triangle ends up there three times: twice its own way round and once reversed.
    for (const std::size_t i : {3, 40, 41}) {
        const auto [a, b, c] = triangles[i];
        triangles.insert(triangles.end(), {{a, c, b}, {b, c, a}});
    }
    for (const bool onlyTopological : {true, false}) {
        Mesh mesh(FromArrays(points, triangles));
        RepairNonManifoldMesh::InOut inOut{&mesh};
        EXPECT_EQ(RepairNonManifoldMesh::Compute({onlyTopological}, inOut).ExitCode, ExitCode::Success);
        EXPECT_TRUE(mesh.IsClosed());
        // A copy and its back cancel out in the volume, so this holds whether the two stay or go.
        // If just one were left, the mesh would not be closed.
        EXPECT_NEAR(mesh.ComputeVolume(), solid.GetVolume(), 1e-9);
    }
    Mesh mesh(FromArrays(points, triangles));
    // The old method must take the pairs out, as the triangle count below shows.
    EXPECT_EQ(mesh.Convert().ManifoldCheck(false, nullptr, nullptr, true), 0);
    Testing::ExpectSolid(mesh, 2);
    EXPECT_EQ(mesh.GetTriangleCount(), solid.Triangles.size());
}

TEST(RepairNonManifoldMesh, ACopyGoesWithItsBackThoughAnotherSolidTouchesThem) {
    // The cubes meet along the edge x = 2, y = 2, and each has a wall in the plane x = 2.
    // Triangles of both walls get a copy and a back, so at the common edge the extra ones meet
    // those of the other solid.
    const Mesh apart = Together(GriddedCube(2, 2.0), GriddedCube(2, 2.0, {2, 2, 0}));
    auto [points, triangles] = ToArrays(Details::MergeDoubleVertices::Compute({&apart, 1e-12}).Output.Mesh.Convert());
    for (std::size_t i = 0, count = triangles.size(); i < count; ++i) {
        const auto [a, b, c] = triangles[i];
        if (points[a].x == 2 && points[b].x == 2 && points[c].x == 2)
            triangles.insert(triangles.end(), {{a, c, b}, {b, c, a}});
    }
    Mesh mesh(FromArrays(points, triangles));
    RepairNonManifoldMesh::InOut inOut{&mesh};
    EXPECT_EQ(RepairNonManifoldMesh::Compute({}, inOut).ExitCode, ExitCode::Success);
    EXPECT_TRUE(mesh.IsClosed());
    // Two cubes of side 2 have 2 * 6 * 4 = 48. A pair left behind would add to that, though the
    // mesh would still be closed.
    EXPECT_NEAR(mesh.ComputeSurface(), 48.0, 1e-9);
}

// There, a triangle is linked to its back across two edges.
TEST(RepairNonManifoldMesh, ASheetWithTwoSidesKeepsItsCorners) {
    auto [points, triangles] = ToArrays(Sheet(2, 2));
    for (std::size_t i = 0, count = triangles.size(); i < count; ++i) {
        const auto [a, b, c] = triangles[i];
        triangles.push_back({a, c, b});
    }
    for (const bool onlyTopological : {true, false}) {
        Mesh mesh(FromArrays(points, triangles));
        RepairNonManifoldMesh::InOut inOut{&mesh};
        EXPECT_EQ(RepairNonManifoldMesh::Compute({onlyTopological}, inOut).ExitCode, ExitCode::Success);
        Testing::ExpectSound(mesh);
        // The sheet has an area of 4, so 8 means that both sides are still complete. Taking the
        // backs for spare triangles would halve it.
        EXPECT_NEAR(mesh.ComputeSurface(), 8.0, 1e-9);
    }
}

// Not into one for all of them, and a leaf for each triangle of their walls.
TEST(RepairNonManifoldMesh, SolidsWallToWallComeApart) {
    GPolyhedron blocks;
    // Places the blocks at (0, 0), (1, 0), (0, 1) and (1, 1), so that neighbours share a wall and
    // all four share the edge at x = 1, y = 1.
    for (int i = 0; i < 4; ++i) blocks = Together(blocks, GriddedCube(2, 1.0, {double(i % 2), double(i / 2), 0.0}));
    const Mesh apart(std::move(blocks));
    Mesh mesh = Details::MergeDoubleVertices::Compute({&apart, 1e-12}).Output.Mesh;
    RepairNonManifoldMesh::InOut inOut{&mesh};
    EXPECT_EQ(RepairNonManifoldMesh::Compute({true}, inOut).ExitCode, ExitCode::Success);
    // Four separate closed solids of Euler number 2 each make 8.
    Testing::ExpectSolid(mesh, 8);
    EXPECT_EQ(mesh.CountPieces(false), 4u);
}

// Their common wall is there twice the same way round. A spare triangle beside it goes all the same.
TEST(RepairNonManifoldMesh, SolidsWallToWallStayClosedWhenOneIsInsideOut) {
    for (const int cells : {1, 3}) {
        SCOPED_TRACE(cells);
        // The box stands against the cube's wall at x = 1. Walls of two ordinary solids face
        // opposite ways there; inverting the box makes them face the same way, just as repeated
        // triangles do.
        GPolyhedron insideOut = Box({0.5, 1, 1}, cells, {1, 0, 0});
        insideOut.Invert(GPolyhedron::InvertTriangleNormals);
        const Mesh apart = Together(GriddedCube(cells), insideOut);
        auto [points, triangles] =
            ToArrays(Details::MergeDoubleVertices::Compute({&apart, 1e-12}).Output.Mesh.Convert());
        // This copy has no solid behind it. The repair has to tell it from the doubled wall, and
        // the triangle count below shows that it alone went.
        triangles.push_back(triangles[0]);
        Mesh mesh(FromArrays(points, triangles)), uncrossed = mesh.Clone();
        RepairNonManifoldMesh::InOut inOut{&mesh}, inOutUncrossed{&uncrossed};
        EXPECT_EQ(RepairNonManifoldMesh::Compute({true}, inOut).ExitCode, ExitCode::Success);
        // Two closed solids, with 2 each.
        Testing::ExpectSolid(mesh, 4);
        EXPECT_EQ(mesh.GetTriangleCount(), apart.GetTriangleCount());
        // Without the restriction to topological errors, one of the two walls goes and a solid is
        // left open, so the result can't be a success.
        EXPECT_EQ(RepairNonManifoldMesh::Compute({}, inOutUncrossed).ExitCode, ExitCode::NotAllFilled);
    }
}

// Only one of three triangles has to leave the edge, though all hang together around it.
TEST(RepairNonManifoldMesh, NoSlitStaysBetweenTheOthers) {
    const std::vector<GPointDouble> points{{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {0, 0, 4}, {3, 3, 3}, {-2, 1, 1}};
    // The edge between vertices 1 and 3 occurs in the second, third and fifth triangle, and in all
    // of them it runs from 1 to 3. Vertex 0 belongs to no triangle.
    Mesh mesh = Reconstruction::CreateMesh::Compute({points, {1, 2, 5, 1, 3, 4, 3, 5, 1, 2, 5, 3, 1, 3, 2}}).Output;
    RepairNonManifoldMesh::InOut inOut{&mesh};
    RepairNonManifoldMesh::Compute({.RepairOnlyTopologicalError = true}, inOut);
    for (const Triangle* const t : mesh.GetTriangles())
        for (const Triangle* const other : mesh.GetTriangles())
            for (int k = 0; k < 3; ++k) {
                // Two triangles that still have both vertices of an edge in common must be linked
                // across it. Otherwise there is a slit that can't be seen from the positions. A
                // negative result means that the other triangle has no such edge.
                const int edge = other->GetEdge(t->Vertex[k], t->Vertex[(k + 1) % 3]);
                EXPECT_TRUE(t == other || edge < 0 || t->Neighbor[k] == other);
            }
}

// Each link alone leads to a triangle that knows nothing of it.
TEST(RepairNonManifoldMesh, LinksThatLeadOneWayAreMended) {
    for (const unsigned seed : {1, 2, 3, 4, 5, 6, 7, 8}) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        // Fixed seeds keep a failure repeatable. The links are cleared on one side, so the
        // neighbour may still point to a triangle that no longer points back. Even seeds go
        // through the old method, odd ones through the new.
        Mesh mesh(Testing::Shapes::Torus(2.0, 0.5, 16, 10));
        const std::uint32_t count = mesh.GetTriangleCount();
        for (int i = 0; i < 3; ++i)
            mesh.GetTriangle(std::uint32_t(random.Index(count))).Neighbor[random.Index(3)] = nullptr;
        EXPECT_EQ(mesh.Convert().ManifoldCheck(false, nullptr, nullptr, seed % 2 == 0), 0);
        // A torus has the Euler number 0. With the same triangle count, this shows that the links
        // were restored and nothing was cut out and filled.
        Testing::ExpectSolid(mesh, 0);
        EXPECT_EQ(mesh.GetTriangleCount(), count);
    }
}

TEST(RepairNonManifoldMesh, Stops) {
    Mesh mesh(Testing::Shapes::Sphere(3));
    const auto before = Testing::CornersOf(mesh);
    // The stop is asked for from the outset, so it takes effect before the repair changes a
    // triangle. A stop during a later stage could leave holes.
    Testing::StoppingGauge gauge(0.0);
    RepairNonManifoldMesh::InOut inOut{&mesh};
    EXPECT_EQ(RepairNonManifoldMesh::Compute({false, &gauge}, inOut).ExitCode,
              RepairNonManifoldMesh::ExitCode::UnexpectedError);
    EXPECT_EQ(Testing::CornersOf(mesh), before);
}

// A vertex is pushed through the ball and out at the other side: its triangles go, and so do those that they pierce.
TEST(RepairNonManifoldMesh, HolesAreFilledSmoothly) {
    Mesh mesh(Testing::Shapes::Sphere(3));
    GPointDouble& moved = mesh.GetVertex(100).Position;
    // The factor puts the vertex 1.3 from the centre on the opposite side, and the small shift,
    // about 0.04 long, keeps it off the exact line through the centre.
    moved = moved * -1.3 + Math::Algebra::GVector3(0.02, 0.03, 0.01);
    RepairNonManifoldMesh::InOut inOut{&mesh};
    const auto [output, code] = RepairNonManifoldMesh::Compute({}, inOut);
    EXPECT_EQ(code, RepairNonManifoldMesh::ExitCode::Success);
    EXPECT_GT(output.ChangedVertexCount, 0u);
    EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
    EXPECT_TRUE(mesh.IsClosed());
    EXPECT_EQ(mesh.IsManifold(), Mesh::ExitCodeManifold::Manifold);
    // The moved vertex would be at least 1.26 from the centre, so it must be gone. New vertices
    // have to follow the curve of the sphere to stay within 0.02 of it.
    for (const auto* v : mesh.GetVertices()) EXPECT_NEAR((v->Position - GPointDouble()).Length(), 1.0, 0.02);
}

TEST(RepairNonManifoldMesh, LinksThatDontLeadBack) {
    Mesh mesh(Testing::Shapes::Sheet(2, 2));
    // Triangle 3 now points to three triangles regardless of the edges they share. Triangle 7
    // loses a corner, which no relinking can mend, so it has to be deleted.
    for (int k = 0; k < 3; ++k) mesh.GetTriangle(3).Neighbor[k] = &mesh.GetTriangle(std::uint32_t(k));
    mesh.GetTriangle(7).Vertex[1] = nullptr;
    RepairNonManifoldMesh::InOut inOut{&mesh};
    RepairNonManifoldMesh::Compute({true}, inOut);
    EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
    // The first result isn't checked, but a second run that finds nothing to do shows that one
    // pass is enough.
    EXPECT_EQ(RepairNonManifoldMesh::Compute({true}, inOut).ExitCode, RepairNonManifoldMesh::ExitCode::NothingToRepair);
}

TEST(RepairNonManifoldMesh, AMeshThatIsGoneIsNotRepaired) {
    Mesh mesh(Testing::Shapes::CrumpledFan(30));  // each triangle crosses another
    RepairNonManifoldMesh::InOut inOut{&mesh};
    // As all triangles are at fault, none has a neighbour that stays, and there is no line to
    // fill. An empty mesh is not a success, even without unfilled contours.
    const auto result = RepairNonManifoldMesh::Compute({}, inOut);
    EXPECT_TRUE(mesh.IsEmpty());
    EXPECT_EQ(result.ExitCode, RepairNonManifoldMesh::ExitCode::NotAllFilled);
}

TEST(NonManifoldBoundaries, LinesAroundPartsOfASphere) {
    GPolyhedron sphere = Testing::Shapes::Sphere(3);
    const Triangle* const t = sphere.Triangles[100];
    const std::vector<Multiline> one = ExtractNonManifoldBoundaries({t}, sphere);
    ASSERT_EQ(one.size(), 1u);
    std::vector<GPointDouble> corners;
    for (const GPointDouble& p : one[0]) corners.push_back(p);
    ASSERT_EQ(corners.size(), 4u);  // against the triangle's orientation, and closed
    // The index (3 - i) % 3 runs through 0, 2, 1, 0, the order in which the line passes the
    // corners.
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(corners[std::size_t(i)] == t->Corner((3 - i) % 3));

    const Triangle* apart = sphere.Triangles[900];
    // Triangles that don't touch get a line each, while two neighbours share one around both:
    // tracing it rules out the second as a further start.
    EXPECT_EQ(ExtractNonManifoldBoundaries({t, apart}, sphere).size(), 2u);
    EXPECT_EQ(ExtractNonManifoldBoundaries({t, t->Neighbor[0]}, sphere).size(), 1u);
    GPolyhedron sheet = Testing::Shapes::Sheet(4, 4);
    // This triangle lies at the border of the sheet. The trace reaches an edge without a neighbour
    // and gives up, so no line is returned.
    EXPECT_TRUE(ExtractNonManifoldBoundaries({sheet.Triangles[0]}, sheet).empty());
    EXPECT_FALSE(Details::IsTriangleDegenerated(*t));
}

}  // namespace
}  // namespace kyl::Algo::MeshRepair
