/*
 * Offers a closed and an open mesh 400 noisy points each, and compares the mesh before and after
 * whenever a point doesn't stay. The mesh's invariants are checked after every step, the octree
 * and self-intersection once at the end.
 */
#include "kyl/algo/reconstruction/cloud/InsertionGuard_internal.h"

#include <gtest/gtest.h>

#include <array>
#include <set>

#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Reconstruction::Details {
namespace {

using namespace Data::Primitive;
namespace Shapes = Testing::Shapes;

// Each edge of each triangle: its ends, the corner opposite, and whether it is linked.
std::set<std::array<std::uint32_t, 4>> EdgesOf(const GPolyhedron& mesh) {
    // Indices instead of pointers, since rebuilt triangles are new objects. As a set, it is the
    // same whichever corner a triangle starts with.
    std::set<std::array<std::uint32_t, 4>> edges;
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k)
            edges.insert({t->Vertex[k]->TableIndex, t->Vertex[NextCorner(k)]->TableIndex,
                          t->Vertex[PreviousCorner(k)]->TableIndex, t->Neighbor[k] != nullptr});
    return edges;
}

// Points far noisier than the triangles are large, also beyond the border of the sheet.
TEST(InsertionGuard, TakesBackWithoutATrace) {
    for (GPolyhedron mesh : {Shapes::Sphere(1), Shapes::Sheet(3, 3)}) {
        TriangleSearchOctree octree(mesh, nullptr);
        InsertionGuard guard(mesh, octree);
        const unsigned given = mesh.Vertices.size();
        Testing::Random random(1);
        // From -0.4 to 0.4 along each axis: 0 gives -1000 * 0.0004, and 2000 gives 1000 * 0.0004.
        const auto noise = [&random] { return (int(random() % 2001) - 1000) * 0.0004; };
        int takenBack = 0;
        for (int i = 0; i < 400; ++i) {
            const auto edges = EdgesOf(mesh);
            const unsigned count = mesh.Vertices.size();
            const GVector3 offset{noise(), noise(), noise()};
            // Starts from a given vertex, not an inserted one, so that offsets don't add up.
            MeshVertex v(mesh.Vertices[random() % given]->Position + offset);
            mesh.AddPointVoro3D(6, v, 1e-6, 1.0, 1.0, &guard, 1, 1, nullptr, 2, 0.0, nullptr);
            // The size must be read first, as KeepIfSound may delete the vertex again.
            const bool wasInserted = mesh.Vertices.size() > count, isKept = guard.KeepIfSound();
            ASSERT_EQ(mesh.Vertices.size(), count + isKept) << i;
            ASSERT_TRUE(isKept || EdgesOf(mesh) == edges) << i;
            ASSERT_EQ(mesh.GetBrokenInvariant(), "") << i;
            takenBack += wasInserted && !isKept;
        }
        // Without these two counts, the test would also pass if no point were ever taken back, or
        // hardly any kept.
        EXPECT_GT(takenBack, 2);
        EXPECT_GT(mesh.Vertices.size(), given + 100);
        EXPECT_TRUE(octree.IsValid(mesh, nullptr));
        EXPECT_FALSE(mesh.HasSelfIntersection(nullptr, nullptr));
    }
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction::Details
