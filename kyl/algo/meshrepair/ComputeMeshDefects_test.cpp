/*
 * Checks the search for defects against a test of all pairs, and against small meshes with known
 * answers. WithTree gives a mesh the octree that Compute asks for; the one mesh built without it
 * has to be refused. The random points come from a fixed seed.
 */
#include "kyl/algo/meshrepair/ComputeMeshDefects.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::MeshRepair {
namespace {

using namespace Testing;
using ExitCode = ComputeMeshDefects::ExitCode;

Mesh WithTree(GPolyhedron&& polyhedron) {
    Mesh mesh(std::move(polyhedron));
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return mesh;
}

TEST(ComputeMeshDefects, FindsWhatTestingAllPairsFinds) {
    Random engine(1);
    const auto within = [&](double size) { return size * double(engine()) / double(engine.max()); };
    Shapes::Arrays soup;
    for (unsigned i = 0; i < 1500; i += 3) {
        // Braces evaluate from left to right, which fixes the order in which the random numbers
        // are used.
        const GPointDouble place{within(5), within(5), within(5)};
        for (int k = 0; k < 3; ++k) soup.points.push_back(place + GVector3{within(1.5), within(1.5), within(1.5)});
        soup.triangles.push_back({i, i + 1, i + 2});
    }
    Shapes::Arrays folds;  // flat, and with common corners
    for (unsigned i = 0; i < 60; ++i) {
        folds.points.push_back({within(5), within(5), 1.1});
        // The three triangles of one i have the edge from i to i + 1 in common, and all lie in the
        // plane z = 1.1.
        for (const unsigned step : {2, 5, 11}) folds.triangles.push_back({i, (i + 1) % 60, (i + step) % 60});
    }
    for (const Mesh& mesh :
         {WithTree(Shapes::FromArrays(soup.points, soup.triangles)), WithTree(Shapes::CrumpledFan(500)),
          WithTree(Shapes::FromArrays(folds.points, folds.triangles))}) {
        std::set<std::pair<std::uint32_t, std::uint32_t>> expected;
        // Compute leaves out pairs with degenerate triangles and some with repeated ones, but this
        // loop doesn't. Meshes added here should have neither.
        for (unsigned j = 0; j < mesh.GetTriangleCount(); ++j)
            for (unsigned i = 0; i < j; ++i)
                if (!ComputeIntersections(mesh.GetTriangle(i), mesh.GetTriangle(j), 1e-6).Segments.empty())
                    expected.emplace(i, j);
        // Else two empty lists could agree.
        ASSERT_GT(expected.size(), 100u);

        const auto [defects, code] = ComputeMeshDefects::Compute({mesh, 1e-6});
        EXPECT_EQ(code, ExitCode::Success);
        EXPECT_EQ(defects.IntersectingPairs, expected);
        EXPECT_TRUE(
            std::ranges::equal(defects.TriangleIntersections, expected, [](const auto& record, const auto& pair) {
                return std::pair(record.TriangleIndex1, record.TriangleIndex2) == pair;
            }));
    }
}

TEST(ComputeMeshDefects, RepeatedAndDegenerateTriangles) {
    // Triangles 1 and 4 are triangle 0 begun at other corners; 2 is turned over, and so is no
    // copy. The corners of 3 are on one line through the inside of 0, but being degenerate it
    // makes no pair.
    const Mesh mesh = WithTree(Shapes::FromArrays({{0, 0, 0}, {6, 0, 0}, {0, 6, 0}, {1, 1, -1}, {1, 1, 1}, {1, 1, 2}},
                                                  {{0, 1, 2}, {1, 2, 0}, {0, 2, 1}, {3, 4, 5}, {2, 0, 1}}));
    const auto defects = ComputeMeshDefects::Compute({mesh, 1e-6}).Output;
    EXPECT_EQ(defects.SimilarTriangles, (std::set<std::uint32_t>{1, 4}));
    EXPECT_EQ(defects.DegenerateTriangles, (std::set<std::uint32_t>{3}));
    EXPECT_TRUE(defects.IntersectingPairs.empty());

    // The octree's middle plane runs between these two.
    const GPolyhedron sheet = Shapes::Sheet(8, 8);
    const Mesh layers = WithTree(Shapes::Together(sheet, Shapes::Moved(sheet, {0, 0, 0.005})));
    // The layers are half a tolerance apart, so each of the 128 triangles in one repeats its
    // counterpart in the other.
    EXPECT_EQ(ComputeMeshDefects::Compute({layers, 0.01}).Output.SimilarTriangles.size(), 128u);
}

TEST(ComputeMeshDefects, Refusals) {
    StoppingGauge gauge;
    EXPECT_EQ(ComputeMeshDefects::Compute({Mesh(Shapes::Cube()), 1e-6}).ExitCode, ExitCode::NoSpaceTree);
    // The octree is checked before the tolerance, so this mesh needs one to get that far.
    EXPECT_EQ(ComputeMeshDefects::Compute({WithTree(Shapes::Cube()), 0.0}).ExitCode, ExitCode::InvalidTolerance);
    EXPECT_EQ(ComputeMeshDefects::Compute({WithTree(Shapes::Cube()), 1e-6, &gauge}).ExitCode,
              ExitCode::UnexpectedError);
}

}  // namespace
}  // namespace kyl::Algo::MeshRepair
