/*
 * Checks GrowMesh::Compute through the meshes that it returns. FromSoup gives each corner a vertex
 * of its own, so links and common vertices in the output must come from the coordinates alone. The
 * tests go from refused input to a torus put together again, to small soups with known counts, to
 * spheres that touch themselves, and last to the shared hard meshes. Comparing whole corner lists
 * also pins the order of the triangles and of their corners.
 */
#include "kyl/io/surface/grow/GrowMesh.h"

#include <gtest/gtest.h>

#include <numeric>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::IO::Surface::Experimental {
namespace {

using namespace Testing;
using ExitCode = GrowMesh::ExitCode;
using Points = std::vector<GPointDouble>;

Mesh FromSoup(const Points& corners, bool breakNonManifold = false) {
    std::vector<std::uint32_t> indices(corners.size());
    std::iota(indices.begin(), indices.end(), 0u);
    return GrowMesh::Compute({&corners, &indices, true, breakNonManifold}).Output;
}

// The corners of a sphere whose vertices near the south pole are moved onto those near the north pole.
Points SphereThatTouchesItself(bool alongAnEdge) {
    const GPolyhedron sphere = Shapes::Sphere(2);
    const Triangle& top = *sphere.Triangles[100];
    Points corners = CornersOf(sphere);
    // The tolerance only finds the opposite vertex; the assignment then copies the coordinates
    // exactly, as merging needs. One corner gives a touch at a vertex, two give one along an edge.
    for (GPointDouble& p : corners)
        for (int k = 0; k < 1 + alongAnEdge; ++k)
            if ((GVector3(p) + GVector3(top.Corner(k))).Length() < 1e-9) p = top.Corner(k);
    return corners;
}

TEST(GrowMesh, RefusalsAndPlainArrays) {
    const QuietLog quiet;
    const Points two(2), four{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {5, 5, 5}};
    const auto grow = [](const Points& points, const std::vector<std::uint32_t>& indices,
                         Thermometer* gauge = nullptr) {
        return GrowMesh::Compute({&points, &indices, false, false, true, gauge});
    };
    EXPECT_EQ(grow(two, {0, 1, 1}).ExitCode, ExitCode::NotEnoughPoints);
    EXPECT_EQ(grow(four, {}).ExitCode, ExitCode::NoTriangle);
    EXPECT_EQ(grow(four, {0, 1, 2, 3}).ExitCode, ExitCode::BadTriangleIndexCount);
    EXPECT_EQ(grow(four, {0, 1, 4}).ExitCode, ExitCode::UnexpectedError);
    EXPECT_EQ(VerticesOf(grow(four, {0, 1, 2}).Output), four);

    // A stopped run still reports Success, so a caller has to look at the mesh, here an empty one,
    // to notice it.
    StoppingGauge gauge;
    const auto [mesh, code] = grow(four, {0, 1, 2}, &gauge);
    EXPECT_TRUE(code == ExitCode::Success && mesh.IsEmpty());
}

TEST(GrowMesh, ASoupGetsItsTopologyBack) {
    const GPolyhedron torus = Shapes::Torus();
    const Mesh mesh = FromSoup(CornersOf(torus), true);
    ExpectSolid(mesh, 0);
    EXPECT_EQ(mesh.GetVertexCount(), torus.Vertices.size());
    EXPECT_EQ(CornersOf(mesh), CornersOf(torus));
}

TEST(GrowMesh, WhatIsLinked) {
    const GPointDouble a(0, 0, 0), b(1, 0, 0), c(0, 1, 0), d(0, -1, 0), e(0, 0, 1);
    // Free edges are three per triangle less two per link. The first case has 6 - 2 = 4, with -0
    // and 0 as one place. In the second both triangles run from a to b, so they share vertices but
    // no link. The fin has 15 - 12 = 3, as the tetrahedron's six edges are all linked.
    const struct {
        const char* name;
        Points corners;
        unsigned triangles, vertices, freeEdges;
    } cases[] = {
        {"opposite ways", {a, b, c, b, {-0.0, 0, 0}, d}, 2, 4, 4},
        {"the same way", {a, b, c, a, b, d}, 2, 4, 6},
        {"nearly one edge", {a, b, c, b, {1e-30, 0, 0}, d}, 2, 5, 6},
        {"three pieces at an edge", {a, b, c, b, a, d, b, a, e}, 3, 5, 9},
        {"a fin on a tetrahedron", {a, c, b, b, a, d, a, b, e, b, c, e, c, a, e}, 5, 5, 3},
        {"collapsed", {b, a, {1e-11, 0, 0}, a, b, c, d, d, d}, 1, 3, 3},
    };
    // Cutting must change nothing here, as no piece in the table touches itself.
    for (const auto& c : cases)
        for (const bool breakNonManifold : {false, true}) {
            SCOPED_TRACE(c.name);
            const Mesh mesh = FromSoup(c.corners, breakNonManifold);
            ExpectSound(mesh, 1);
            EXPECT_EQ(mesh.GetTriangleCount(), c.triangles);
            EXPECT_EQ(mesh.GetVertexCount(), c.vertices);
            EXPECT_EQ(CountFreeEdges(mesh), c.freeEdges);
        }
}

TEST(GrowMesh, UmbrellasAreCutOffWhereAPieceTouchesItself) {
    for (const bool alongAnEdge : {false, true}) {
        const Points corners = SphereThatTouchesItself(alongAnEdge);
        EXPECT_EQ(FromSoup(corners).CountPieces(true), 1u);
        // The three pieces are the two umbrellas at the touching place and the rest of the sphere.
        // All triangles stay, since only links are cut.
        const Mesh broken = FromSoup(corners, true);
        EXPECT_EQ(broken.CountPieces(true), 3u) << alongAnEdge;
        EXPECT_EQ(broken.GetTriangleCount(), 320u);
    }
    const Mesh cubes = FromSoup(CornersOf(Shapes::Together(Shapes::Cube(), Shapes::Cube(1.0, {1, 1, 1}))), true);
    EXPECT_EQ(CountFreeEdges(cubes), 0u);  // two pieces may touch
}

TEST(HardMeshes, GrowMesh) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const Mesh grown = FromSoup(CornersOf(mesh), true);
        c.ExpectSound(grown);
        EXPECT_EQ(CornersOf(grown), CornersOf(mesh));
    });
}

}  // namespace
}  // namespace kyl::IO::Surface::Experimental
