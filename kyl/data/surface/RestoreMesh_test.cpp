/*
 * Damages a small sheet twice and takes it back to the same copy each time. The first round flips
 * an edge, moves a vertex and changes its selection, and every vertex and triangle must still be
 * the same object afterwards. The second deletes a triangle, after which only the corners are
 * compared and the space tree must be there.
 */
#include "kyl/data/surface/RestoreMesh_internal.h"

#include <vector>

#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

// Three positions per triangle in table order, so a flip shows as well as a move. The table must
// have no empty slot here.
std::vector<GPointDouble> CornersOf(const GPolyhedron& mesh) {
    std::vector<GPointDouble> corners;
    for (const Triangle* const t : mesh.Triangles)
        for (const MeshVertex* const v : t->Vertex) corners.push_back(v->Position);
    return corners;
}

// Callers of an operation that starts anew hold vertices and triangles, such as those they had found selected.
TEST(RestoreMesh, KeepsElementsWhereNoneHasGone) {
    Mesh sheet(Testing::Shapes::Sheet(4, 4));
    GPolyhedron& mesh = sheet.Convert();
    sheet.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const GPolyhedron former(mesh, /*withOptimStruct=*/false);
    const std::vector<MeshVertex*> vertices(mesh.Vertices.begin(), mesh.Vertices.end());
    const std::vector<Triangle*> triangles(mesh.Triangles.begin(), mesh.Triangles.end());

    // A border edge has a null neighbour and so no second triangle to flip with.
    int inner = 0;
    while (!triangles[5]->Neighbor[inner]) ++inner;
    ASSERT_TRUE(mesh.FlipEdge(*triangles[5], inner));
    vertices[3]->Position.z += 1.0;
    vertices[3]->SetAttribSelect(0);
    ASSERT_NE(CornersOf(mesh), CornersOf(former));
    Details::RestoreMesh(mesh, former);
    EXPECT_EQ(CornersOf(mesh), CornersOf(former));
    EXPECT_TRUE(std::equal(vertices.begin(), vertices.end(), mesh.Vertices.begin(), mesh.Vertices.end()));
    EXPECT_TRUE(std::equal(triangles.begin(), triangles.end(), mesh.Triangles.begin(), mesh.Triangles.end()));
    EXPECT_TRUE(vertices[3]->GetAttribSelect());
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");

    sheet.DeleteTriangles({7});
    Details::RestoreMesh(mesh, former);
    EXPECT_EQ(CornersOf(mesh), CornersOf(former));
    EXPECT_TRUE(sheet.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
}

}  // namespace
}  // namespace kyl::Data::Surface
