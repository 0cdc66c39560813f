/*
 * Runs build_directed_edges on meshes small enough to number by hand and compares all four result
 * arrays in full. One more case makes sure that a corner out of range is refused.
 */
#include "kyl/algo/fieldremesher/field/DirectedEdges_internal.h"
#include "kyl/testing/FloatMeshes.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using namespace Testing::FloatMeshes;

constexpr std::uint32_t No = INVALID;

TEST(DirectedEdges, SmallMeshes) {
    // Expected values come in the order of the struct: first edges, opposites, boundary,
    // nonManifold. In the first case edge 1 runs from 1 to 2 and edge 3 from 2 to 1, so each names
    // the other.
    const struct {
        const char* name;
        MatrixXu F;
        DirectedEdges expected;
    } cases[] = {
        {"two triangles and a lone vertex",
         {3, {0, 1, 2, 2, 1, 3}},
         {{0, 1, 3, 5, No}, {No, 3, No, 1, No, No}, {1, 1, 1, 1, 0}, {0, 0, 0, 0, 0}}},
        {"tetrahedron",
         {3, {0, 2, 1, 0, 1, 3, 1, 2, 3, 2, 0, 3}},
         {{0, 2, 1, 5}, {9, 6, 3, 2, 8, 10, 1, 11, 4, 0, 5, 7}, {0, 0, 0, 0}, {0, 0, 0, 0}}},
        {"three on an edge",
         {3, {0, 1, 2, 1, 0, 3, 1, 0, 4}},
         {{No, No, 2, 5, 8}, VectorXu(9, No), {0, 0, 1, 1, 1}, {1, 1, 0, 0, 0}}},
        {"two the same way", {3, {0, 1, 2, 0, 1, 3}}, {{0, 1, 2, 5}, VectorXu(6, No), {1, 1, 1, 1}, {0, 0, 0, 0}}},
        {"a quadrilateral and a triangle",
         {4, {0, 1, 2, 3, 2, 1, 4, 4}},
         {{0, 1, 4, 3, 7}, {No, 4, No, No, 1, No, No, No}, {1, 1, 1, 1, 1}, {0, 0, 0, 0, 0}}},
    };
    for (const auto& [name, F, expected] : cases) {
        SCOPED_TRACE(name);
        // The positions stay unset, because only their number matters. It is taken from the
        // expected flags, which is how the lone vertex 4 comes to exist.
        const DirectedEdges edges = build_directed_edges(F, MatrixXf(expected.boundary.size()));
        EXPECT_EQ(edges.vertexToEdge, expected.vertexToEdge);
        EXPECT_EQ(edges.edgeToOpposite, expected.edgeToOpposite);
        EXPECT_EQ(edges.boundary, expected.boundary);
        EXPECT_EQ(edges.nonManifold, expected.nonManifold);
    }
}

TEST(DirectedEdges, RefuseACornerBeyondTheVertices) {
    // Three vertices allow corners 0 to 2, so 3 is the first one refused.
    EXPECT_THROW(build_directed_edges({3, {0, 1, 3}}, MatrixXf(3)), std::runtime_error);
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
