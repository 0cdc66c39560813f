/*
 * Checks the set operations, conversions and marks on small meshes with known counts, mostly with
 * repeated, unsorted or out-of-range indices.
 */
#include "kyl/algo/selection/IndexSets.h"

#include <gtest/gtest.h>

#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Selection {
namespace {

using List = std::vector<unsigned>;

// The index 1 occurs three times in a and twice in b: the union keeps three, the intersection two
// and either difference one.
TEST(IndexSets, CountRepetitions) {
    List a{3, 1, 1, 2, 1}, b{5, 2, 1, 1};
    EXPECT_EQ(Union(a, b), (List{1, 1, 1, 2, 3, 5}));
    EXPECT_EQ(b, (List{1, 1, 2, 5}));
    EXPECT_EQ(Intersection(a, b), (List{1, 1, 2}));
    EXPECT_EQ(Difference(a, b), (List{1, 3}));
    EXPECT_EQ(SymmetricDifference(a, b), (List{1, 3, 5}));
}

TEST(IndexSets, Complement) {
    Mesh mesh(Testing::Shapes::Tetrahedron());
    // Five entries for four triangles, with repetitions and an index beyond the mesh: only 1 and 2
    // remain.
    List selection{3, 0, 9, 0, 0};
    EXPECT_EQ(Complement(mesh, selection), (List{1, 2}));
    std::vector<Triangle*> triangles = IndicesToTriangles(mesh, {2, 2, 2, 2, 0});
    EXPECT_EQ(TrianglesToIndices(Complement(mesh, triangles)), (List{1, 3}));
    std::vector<const Triangle*> none;
    EXPECT_EQ(Complement(std::as_const(mesh), none).size(), 4u);
}

TEST(IndexSets, ToTrianglesAndBack) {
    const Mesh mesh(Testing::Shapes::Sphere(2));
    List indices;
    // As 7 and 320 share no factor, the steps visit all 320 triangles out of order before they
    // repeat.
    for (unsigned i = 0; i < 5000; ++i) indices.push_back(i * 7 % 320);
    EXPECT_EQ(TrianglesToIndices(IndicesToTriangles(mesh, indices)), indices);
    EXPECT_EQ(TrianglesToIndices(IndicesToTriangles_Table(mesh, indices)), indices);
    EXPECT_EQ(IndicesToTriangles(mesh, {320, 1}), (std::vector<const Triangle*>{nullptr, &mesh.GetTriangle(1)}));
    EXPECT_EQ(VerticesToIndices(std::vector{&mesh.GetVertex(4), &mesh.GetVertex(2)}), (List{4, 2}));
}

TEST(IndexSets, Marks) {
    Mesh mesh(Testing::Shapes::Sheet(3, 1));
    mesh.UnselectAllTriangles();
    mesh.UnselectAllVertices();
    mesh.GetTriangle(0).SetAttribEdge(1, 1);
    const auto counts = [&] { return List{mesh.CountSelectedTriangles(), mesh.CountSelectedVertices()}; };
    // Thousands of marks on one triangle, which threads may set at once, must count as one.
    SelectTriangles(mesh, List(3000, 0));
    EXPECT_EQ(counts(), (List{1, 0}));
    SelectVerticesOfTriangles(mesh, {1, 99});
    EXPECT_EQ(counts(), (List{1, 3}));
    // The two triangles share an edge, so they have four corners, not six.
    SelectTrianglesAndTheirVertices(mesh, {0, 1});
    EXPECT_EQ(counts(), (List{2, 4}));
    UnselectTriangles(mesh, {0});
    EXPECT_EQ(counts(), (List{1, 4}));
    EXPECT_EQ(mesh.GetTriangle(0).GetAttribEdge(1), 1);
}

}  // namespace
}  // namespace kyl::Algo::Selection
