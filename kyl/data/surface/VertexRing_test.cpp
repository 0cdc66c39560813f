#include "kyl/data/surface/VertexRing_internal.h"

#include <gtest/gtest.h>

#include <set>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/VertexFreeEdges_internal.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;
using Primitive::TriangleFanCursor;

TEST(VertexRing, HoldsAllAround) {
    for (const auto& [name, mesh] : Shapes::AllMeshes()) {
        if (name == "two triangles that share a vertex only") continue;
        SCOPED_TRACE(name);
        for (MeshVertex* const v : mesh.Vertices) {
            std::set<Triangle*> triangles;
            std::set<MeshVertex*> around;
            int free = 0;
            for (Triangle* const t : mesh.Triangles) {
                const int corner = t->FindVertexIndex(v);
                if (corner < 0) continue;
                triangles.insert(t);
                around.insert(t->Vertex, t->Vertex + 3);
                free += !t->Neighbor[corner] + !t->Neighbor[Primitive::PreviousCorner(corner)];
            }
            around.erase(v);
            const VertexRing ring(*v);
            EXPECT_EQ(v->Scratch, &ring);
            v->Scratch = nullptr;
            EXPECT_EQ(ring.Triangles.size(), triangles.size());
            EXPECT_EQ(std::set(ring.Triangles.begin(), ring.Triangles.end()), triangles);
            EXPECT_EQ(ring.Vertices.size(), around.size());
            EXPECT_EQ(std::set(ring.Vertices.begin(), ring.Vertices.end()), around);

            for (Triangle* const start : triangles) {
                VertexFreeEdges edges{.Vertex = v};
                EXPECT_EQ(CollectVertexFreeEdges(TriangleFanCursor(start, v), edges), 0);
                ASSERT_EQ(edges.Count, free);
                for (int i = 0; i < free; ++i) EXPECT_EQ(edges.Triangles[i]->Neighbor[edges.Edges[i]], nullptr);
                VertexFreeEdges none{.Vertex = v, .AreAllowed = false};
                EXPECT_EQ(CollectVertexFreeEdges(TriangleFanCursor(start, v), none), 0);
                EXPECT_EQ(none.IsRefused, free > 0);
                EXPECT_EQ(none.Count, 0);
            }
        }
    }
}

TEST(VertexRing, BrokenAndMissingLinks) {
    MeshVertex alone(1, 2, 3);
    const VertexRing empty(alone);
    EXPECT_TRUE(empty.Triangles.empty() && empty.Vertices.empty());

    GPolyhedron mesh = Shapes::Sphere(1);
    MeshVertex& v = *mesh.Vertices[0];
    Triangle* const start = v.TriUsing;
    start->Neighbor[start->FindVertexIndex(&v)] = mesh.Triangles[70];
    VertexFreeEdges edges{.Vertex = &v};
    EXPECT_EQ(CollectVertexFreeEdges(TriangleFanCursor(start, &v), edges), 1);
    EXPECT_EQ(VertexRing(v).Triangles, std::vector<Triangle*>{start});

    EXPECT_TRUE(ContainsTriangleParallel(mesh.Triangles, start));
    mesh.RemoveTriAndDel(start);
    EXPECT_FALSE(ContainsTriangleParallel(mesh.Triangles, start));
}

}  // namespace
}  // namespace kyl::Data::Surface
