/*
 * Cuts generated shapes with CopyWithShorterEdges and checks what has to survive: the old
 * vertices, the area, closedness, the number of pieces and the classes of triangles. Other tests
 * count vertices, to catch needless cuts. Most go through a helper that marks every triangle as
 * too large; the one that marks only the top of a cube calls the function itself.
 */
#include "kyl/algo/inspection/ShorterEdges_internal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Inspection {
namespace {

namespace Shapes = Testing::Shapes;
using Data::Surface::GPolyhedron;

std::unique_ptr<GPolyhedron> WithShorterEdges(const GPolyhedron& mesh, double longest) {
    return CopyWithShorterEdges(mesh, longest, std::vector<bool>(mesh.Triangles.size(), true), nullptr);
}

TEST(ShorterEdges, TheSurfaceStaysAsItWas) {
    auto meshes = Shapes::AllMeshes();
    meshes.push_back({"a fan at each end", Shapes::Cylinder(1.0, 0.4, 3000, 1)});
    // Both sheets use the same four vertices with opposite winding, so all four triangles share
    // the diagonal from 0 to 2.
    meshes.push_back({"two sheets back to back", Shapes::FromArrays({{0, 0, 0}, {9, 0, 0}, {9, 9, 0}, {0, 9, 0}},
                                                                    {{0, 1, 2}, {0, 2, 3}, {0, 2, 1}, {0, 3, 2}})});
    for (const auto& [name, mesh] : meshes) {
        SCOPED_TRACE(name);
        const double longest = mesh.GetMaxDimension() / 20.0;
        const auto finer = WithShorterEdges(mesh, longest);
        Testing::ExpectSound(*finer);
        for (const Triangle* const t : finer->Triangles) ASSERT_LE(t->LongestEdge(), longest * (1.0 + 1e-6));
        // Old vertices must keep their index as well as their exact position.
        for (std::uint32_t i = 0; i < mesh.Vertices.size(); ++i)
            ASSERT_EQ(finer->Vertices[i]->Position, mesh.Vertices[i]->Position);
        // The surface may stray by 0.002 of longest, itself a twentieth of the mesh's size: 0.002
        // / 20 = 1e-4, the share allowed here.
        EXPECT_NEAR(finer->GetSurface(), mesh.GetSurface(), 1e-4 * mesh.GetSurface());
        EXPECT_EQ(finer->IsClosed(), mesh.IsClosed());
        EXPECT_EQ(finer->GetNumberOfPieces(true), mesh.GetNumberOfPieces(true));
    }
}

TEST(ShorterEdges, OnlyWhatIsTooLargeIsCut) {
    const GPolyhedron cube = Shapes::Cube(10.0);
    std::vector<bool> areOnTop;
    for (const Triangle* const t : cube.Triangles) areOnTop.push_back(t->GetNormal(1).z > 0.5);
    const auto finer = CopyWithShorterEdges(cube, 0.5, areOnTop, nullptr);
    Testing::ExpectSound(*finer);
    for (const Triangle* const t : finer->Triangles)
        EXPECT_LE(t->GetNormal(1).z > 0.5 ? t->LongestEdge() : 0.0, 0.5001);
    // Vertices from index 8 on are new. They must lie in the top plane, since the sides are cut
    // only at edges shared with it.
    for (const auto* const v : finer->Vertices) EXPECT_TRUE(v->Position.z == 10.0 || v->TableIndex < 8);
}

TEST(ShorterEdges, AsManyAreMadeInMetresAsInMillimetres) {
    const GPolyhedron mesh = Shapes::Tube(20.0, 100.0, 64, 1);
    // Mesh and length shrink by the same factor, so a tolerance that stayed fixed would show in
    // the count.
    const GPolyhedron inMetres = Shapes::Mapped(mesh, [](const GPointDouble& p) { return p * 0.001; });
    const double count = WithShorterEdges(mesh, 2.0)->Vertices.size();
    EXPECT_NEAR(WithShorterEdges(inMetres, 0.002)->Vertices.size(), count, 0.01 * count);
}

// The ends need some 700 new vertices each, though each spoke is twenty times too long.
TEST(ShorterEdges, ThousandsOfSliversDontStaySlivers) {
    const GPolyhedron mesh = Shapes::Cylinder(1.0, 0.05, 8000, 1);
    const auto finer = WithShorterEdges(mesh, 0.1);
    // A single cut in each spoke would already add about 8000 vertices at each end.
    EXPECT_LT(finer->Vertices.size(), mesh.Vertices.size() + 4000);
}

TEST(ShorterEdges, ClassesStayWhereTheyAre) {
    using Data::ExtraData::MeshClassificationExtraData;
    const int id = General::GetFactoryTypeId<MeshClassificationExtraData>();
    // Opposite faces get 11 and 9, 12 and 8, 13 and 7. The extra half keeps a slightly rounded
    // normal from changing the truncated number.
    const auto side = [](const Triangle* t) { return std::uint8_t(10.5 + Dot(t->GetNormal(1), GVector3(1, 2, 3))); };
    GPolyhedron cube = Shapes::Cube();
    cube.AddTriangleExtraData(id, nullptr);
    const auto classOf = [id](const Triangle* t) -> std::uint8_t& {
        return static_cast<MeshClassificationExtraData*>(const_cast<Triangle*>(t)->ExtraData.GetExtraData(id))->Content;
    };
    for (const Triangle* const t : cube.Triangles) classOf(t) = side(t);
    const auto finer = WithShorterEdges(cube, 0.3);
    // Stops the test here, because classOf follows the pointer unchecked.
    ASSERT_TRUE(finer->IsExtraDataDefinedOnAllTriangles(id));
    for (const Triangle* const t : finer->Triangles) EXPECT_EQ(classOf(t), side(t));
}

}  // namespace
}  // namespace kyl::Algo::Inspection
