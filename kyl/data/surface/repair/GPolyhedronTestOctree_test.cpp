#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using Operation = GPolyhedron::Operation;
using WaitMode = GPolyhedron::WaitMode;

TEST(GPolyhedronTestOctree, TellsWhatDoesNotFit) {
    GPolyhedron mesh = Testing::Shapes::Sphere(3);
    EXPECT_EQ(mesh.KylTestOctree(nullptr, nullptr), 0);  // no octree, no fault
    ASSERT_TRUE(mesh.OptimStruct(Operation::Create, WaitMode::Wait));
    EXPECT_EQ(mesh.KylTestOctree(nullptr, nullptr), 0);

    Primitive::Triangle* const t = mesh.Triangles[7];
    const GPointDouble place = t->Vertex[0]->Position;
    t->Vertex[0]->Position = {5, 5, 5};
    int repairs = 0;
    while (repairs < 100 && mesh.KylTestOctree(nullptr, nullptr) == 2) ++repairs;
    EXPECT_GT(repairs, 0);
    EXPECT_EQ(mesh.KylTestOctree(nullptr, nullptr), 0);
    t->Vertex[0]->Position = place;
    mesh.OptimStruct(Operation::Delete, WaitMode::Wait);
    mesh.OptimStruct(Operation::Create, WaitMode::Wait);

    auto octree = mesh.ExchangeOptimStruct(nullptr);
    mesh.Vertices.RecordNewElm(new Primitive::MeshVertex(GPointDouble(0, 0, 2)));
    mesh.InsertInTable(
        new Primitive::Triangle(mesh.Vertices[0], mesh.Vertices[1], mesh.Vertices[mesh.Vertices.size() - 1]));
    mesh.ExchangeOptimStruct(std::move(octree));
    EXPECT_EQ(mesh.KylTestOctree(nullptr, nullptr), 6);  // a triangle that it doesn't know
    octree = mesh.ExchangeOptimStruct(nullptr);
    mesh.RemoveTriAndDel(mesh.Triangles[mesh.Triangles.size() - 1]);
    Primitive::Triangle* const removed = mesh.Triangles[0];
    mesh.RemoveTriFromTable(removed);
    mesh.ExchangeOptimStruct(std::move(octree));
    EXPECT_EQ(mesh.KylTestOctree(nullptr, nullptr), 4);  // one that it shouldn't know
    mesh.OptimStruct(Operation::Delete, WaitMode::Wait);
    delete removed;
}

TEST(GPolyhedronTestOctree, FitsCopiesAndEditedMeshes) {
    for (auto& [name, original] : Testing::Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        original.OptimStruct(Operation::Create, WaitMode::Wait);
        GPolyhedron mesh(original);
        ASSERT_EQ(mesh.GetOptimStructState(), GPolyhedron::OptimStructState::Ready);
        EXPECT_EQ(mesh.KylTestOctree(nullptr, nullptr), 0);
        EXPECT_TRUE(mesh.OptimStructIsValid(nullptr));

        for (std::uint32_t i = 0; i < mesh.Triangles.size(); ++i) mesh.RemoveTriAndDel(mesh.Triangles[i]);
        EXPECT_EQ(mesh.KylTestOctree(nullptr, nullptr), 0);
        mesh += Math::Algebra::GVector3(1000.1, 0.2, -0.3);
        EXPECT_EQ(mesh.KylTestOctree(nullptr, nullptr), 0);
        EXPECT_EQ(original.KylTestOctree(nullptr, nullptr), 0);
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
