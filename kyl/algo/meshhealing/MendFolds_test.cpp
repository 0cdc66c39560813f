/*
 * Most cases take a clean shape, spoil it in a known way and let MendFolds work on it;
 * FindFoldedPairs tells before and after whether neighbours still lie on each other. Where every
 * fold of a solid must go, the case runs through Mended, and the result is measured against the
 * clean cube. The others call MendFolds themselves, since there folds may stay, sheets have open
 * borders, or nothing can be done at all.
 */
#include "kyl/algo/meshhealing/MendFolds_internal.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using Data::Surface::Details::FindFoldedPairs;
using namespace Testing;
using namespace Testing::Shapes;

// The first check keeps a case from passing with an input that had no fold to begin with. The mesh
// gets a copy, so the caller's polyhedron stays as it was.
Mesh Mended(const GPolyhedron& folded) {
    EXPECT_FALSE(FindFoldedPairs(folded).empty());
    Mesh mesh{GPolyhedron(folded)};
    EXPECT_TRUE(MendFolds(mesh, nullptr));
    EXPECT_TRUE(FindFoldedPairs(mesh.Convert()).empty());
    ExpectSolid(mesh);
    return mesh;
}

// Its fourth corner lies in the next triangle.
TEST(MendFolds, RemovesAFlatTetrahedron) {
    const GPolyhedron cube = GriddedCube(10);
    Arrays arrays = ToArrays(cube);
    for (const std::size_t t : {0u, 57u, 300u}) {
        const auto [a, b, c] = arrays.triangles[t];
        const auto tip = unsigned(arrays.points.size());
        // The tip lies in the plane of the triangle, just beyond the edge ab. With a = (0, 0), b =
        // (2, 0) and c = (0, 2), the middle is (1, 0) and the tip (1.1, -0.2), so the triangle a,
        // b, tip faces backwards.
        const GPointDouble middle = arrays.points[a] + 0.5 * (arrays.points[b] - arrays.points[a]);
        arrays.points.push_back(middle + 0.1 * (middle - arrays.points[c]));
        arrays.triangles[t] = {a, b, tip};
        // Together the three still run along ab, bc and ca in the old direction, so the cube stays
        // closed.
        arrays.triangles.insert(arrays.triangles.end(), {{b, c, tip}, {c, a, tip}});
    }
    EXPECT_LT(DistanceBetween(Mended(FromArrays(arrays.points, arrays.triangles)), cube), 1e-9);
}

TEST(MendFolds, TurnsTheWrongDiagonalAtACorner) {
    const GPolyhedron cube = GriddedCube(8);
    int count = 0;
    for (unsigned t = 0; t < cube.Triangles.size(); ++t)
        for (int k = 0; k < 3; ++k) {
            GPolyhedron folded(cube);
            // An edge is tried only from its triangle with the lower index, thus once. Flips that
            // fail or fold nothing, as within a flat side, are passed over.
            if (cube.Triangles[t]->Neighbor[k]->TableIndex < t || !folded.FlipEdge(*folded.Triangles[t], k) ||
                FindFoldedPairs(folded).empty())
                continue;
            ++count;
            EXPECT_LT(DistanceBetween(Mended(folded), cube), 1e-9);
        }
    // Without this, the test would pass even if no flip had made a fold.
    EXPECT_GT(count, 0);
}

// Without some of its triangles, one could look through it.
TEST(MendFolds, CutsNoGapsIntoAFin) {
    const GPolyhedron cube = GriddedCube(20, 20.0);
    const GPolyhedron finned = Mapped(cube, [](const GPointDouble& p) {
        const bool isInFin = p.z == 20.0 && std::abs(p.x - 10.0) <= 4.0 && std::abs(p.y - 10.0) <= 1.0;
        // Rows at y = 9 and 11 move to 9.9999 and 10.0001, and the row between them rises to 21: a
        // blade 1 high and 0.0002 thick at its foot.
        return isInFin ? GPointDouble(p.x, 10.0 + 1e-4 * (p.y - 10.0), p.y == 10.0 ? 21.0 : 20.0) : p;
    });
    ASSERT_FALSE(FindFoldedPairs(finned).empty());
    Mesh mesh{GPolyhedron(finned)};
    // The result is not checked, as folds may stay here; what counts is that the fin is still
    // there.
    MendFolds(mesh, nullptr);
    ExpectSolid(mesh);
    EXPECT_LT(DistanceFromTo(finned, mesh), 0.05);
}

// What counts as near goes by the size of the whole mesh. So an edit looks at places where others have been made.
TEST(MendFolds, MendsFoldsCloseToEachOther) {
    const GPolyhedron crumpled = Mapped(Sheet(40, 40), [](const GPointDouble& p) {
        const bool isMoved = std::fmod(p.x, 4.0) == 2.0 && std::fmod(p.y, 4.0) == 2.0;
        const double angle = p.x + 10.0 * p.y;
        // The shift stays within the plane. The point (2, 2) has the angle 22 and lands near
        // (-0.3, 1.98), beyond its neighbours.
        return isMoved ? p + 2.3 * GVector3(std::cos(angle), std::sin(angle), 0.0) : p;
    });
    Mesh mesh(Together(crumpled, Cube(1.0, {1e4, 0.0, 0.0})));
    const std::size_t count = FindFoldedPairs(mesh.Convert()).size();
    EXPECT_TRUE(MendFolds(mesh, nullptr));
    // Fewer folds are enough here, not none.
    EXPECT_LT(FindFoldedPairs(mesh.Convert()).size(), count);
    EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
}

// Triangles of other sheets have the edge that collapses at the first fold, and reach to the second one.
TEST(MendFolds, KeepsOtherSheetsAtACollapsedEdge) {
    Arrays arrays = ToArrays(GriddedCube(10));
    const GPointDouble second = arrays.points[arrays.triangles[57][0]];
    std::vector<Corners> sheets;
    for (const std::size_t t : {0u, 57u}) {
        const auto [a, b, c] = arrays.triangles[t];
        const GPointDouble first = arrays.points[a], middle = first + 0.5 * (arrays.points[b] - first);
        const auto tip = unsigned(arrays.points.size()), far = tip + 1;
        arrays.points.push_back(middle + 0.1 * (middle - arrays.points[c]));
        arrays.triangles[t] = {a, b, tip};
        arrays.triangles.insert(arrays.triangles.end(), {{b, c, tip}, {c, a, tip}});
        if (t != 0) continue;
        const GVector3 up = Cross(arrays.points[b] - first, arrays.points[c] - first);
        // Seen from the first fold, this point lies past the second one and is raised off the
        // surface, so the sheets stretch from one fold to the other.
        arrays.points.push_back(second + 1.5 * (second - first) + up);
        sheets = {{tip, a, far}, {tip, b, far}, {tip, c, far}};
    }
    GPolyhedron folded = FromArrays(arrays.points, arrays.triangles);
    // Each sheet hangs on an edge from the tip that two triangles share already, and becomes its
    // third.
    for (const auto& [a, b, c] : sheets)
        folded.Triangles.RecordNewElm(new Triangle(folded.Vertices[a], folded.Vertices[b], folded.Vertices[c]));
    Mesh mesh(std::move(folded));
    EXPECT_TRUE(MendFolds(mesh, nullptr));
    EXPECT_TRUE(FindFoldedPairs(mesh.Convert()).empty());
}

TEST(MendFolds, LeavesAPlateWithoutThickness) {
    // Top and bottom of the sphere fall onto each other at z = 0, so every edit would eat into the
    // plate itself.
    Mesh plate(Mapped(Sphere(3), [](const GPointDouble& p) { return GPointDouble(p.x, p.y, 0.0); }));
    ASSERT_FALSE(FindFoldedPairs(plate.Convert()).empty());
    EXPECT_FALSE(MendFolds(plate, nullptr));
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details
