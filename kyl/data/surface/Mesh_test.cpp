#include "kyl/data/surface/Mesh.h"

#include <gtest/gtest.h>

#include <array>
#include <tuple>
#include <utility>
#include <vector>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/data/surface/SubMesh.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/Shapes.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;

struct Watched : GPolyhedron {
    explicit Watched(int& alive) : m_Alive(alive) { ++m_Alive; }
    ~Watched() override { --m_Alive; }
    int& m_Alive;
};

TEST(Mesh, SharesAndOwns) {
    int alive = 0;
    {
        Mesh owner(new Watched(alive));
        const Mesh copy = owner, moved = std::move(owner);
        EXPECT_TRUE(moved.IsShallowCopy(copy));
        EXPECT_TRUE(owner.IsShallowCopy(copy));  // a moved handle still shares
        Mesh target;
        target = std::move(owner);
        EXPECT_TRUE(target.IsShallowCopy(copy));
        EXPECT_EQ(alive, 1);
        EXPECT_FALSE(copy.Clone().IsShallowCopy(copy));
    }
    EXPECT_EQ(alive, 0);
    Watched borrowed(alive);
    { const Mesh handle(&borrowed, Conversion::DontTakeOwnership()); }
    EXPECT_EQ(alive, 1);

    for (const Mesh& empty : {Mesh(), Mesh(static_cast<GPolyhedron*>(nullptr)), Mesh(std::unique_ptr<GPolyhedron>()),
                              Mesh(nullptr, Conversion::DontTakeOwnership())}) {
        EXPECT_TRUE(empty.IsEmpty());
        EXPECT_FALSE(empty.ComputeBoundingBox().IsValid());
    }
}

TEST(Mesh, EditsThroughTheHandle) {
    Mesh mesh(Shapes::Cube());
    EXPECT_EQ(mesh.GetTriangleCount(), 12u);
    EXPECT_NEAR(mesh.ComputeVolume(), 1.0, 1e-12);
    EXPECT_EQ(mesh.CountPieces(false), 1u);
    mesh.FlipTriangleRotation(true, true);
    EXPECT_NEAR(mesh.ComputeVolume(), -1.0, 1e-12);

    mesh.UnselectAllTriangles();
    EXPECT_EQ(mesh.CountSelectedTriangles(), 0u);
    EXPECT_EQ(mesh.CountSelectedVertices(), 8u);
    mesh.SelectAllTriangles();
    EXPECT_EQ(mesh.CountSelectedTriangles(), 12u);
    mesh.Convert().SetAttribFreeEdge();
    mesh.Convert().UnselectFreeEdge(GPolyhedron::AttribSelect::Both);
    EXPECT_EQ(mesh.CountSelectedVertices(), 8u);

    mesh.DeleteTriangles({3, 3, 5, 99});
    EXPECT_EQ(mesh.GetTriangleCount(), 10u);
    EXPECT_FALSE(mesh.IsClosed());
    EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
}

TEST(Mesh, TrianglesKeepTheirPartsWhenOthersAreDeleted) {
    Mesh mesh(Shapes::Sheet(5, 5));
    GPolyhedron& sheet = mesh.Convert();
    const auto isRight = [](const Triangle& t) { return t.Corner(0).x + t.Corner(1).x + t.Corner(2).x > 9.0; };
    std::vector<Triangle*> right;
    for (Triangle* const t : mesh.GetTriangles())
        if (isRight(*t)) right.push_back(t);
    sheet.InitSplitEData(7);
    unsigned short part = 0;
    ASSERT_EQ(sheet.PopulateToSplitEDataFromSelectedTri(&right, part, 0, {}, nullptr, nullptr, nullptr), 0);
    sheet.SetSplitEDataColor(part, 8);

    mesh.DeleteTriangles({0, 49, 3, 17, 48, 3, 20});
    unsigned rightCount = 0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        EXPECT_EQ(sheet.GetSplitEDataColorFromTriangleIndex(t->TableIndex), isRight(*t) ? 8u : 7u);
        rightCount += isRight(*t);
    }
    EXPECT_EQ(sheet.GetSplitEDataEltsNumber(part), rightCount);
    EXPECT_NE(sheet.CreateFromSplitEData(part, nullptr), nullptr);  // they fit the mesh
}

TEST(Mesh, TurningOverTakesNormalsAndMarksAlong) {
    const GVector3 up(0, 0, 1);
    for (short what = 0; what < 8; ++what) {
        SCOPED_TRACE(what);
        GPolyhedron mesh = Shapes::Sheet(2, 2);
        Triangle& t = *mesh.Triangles[0];
        MeshVertex &a = *t.Vertex[0], &b = *t.Vertex[1];
        t.SetCompressedNormal(up);
        t.SetAttribEdge(0, 1);
        a.SetCompressedNormal(up, 1);
        b.ScanningDirectionSet(up);
        const auto sign = [what](short bit) { return what & bit ? -1.0 : 1.0; };

        mesh.Invert(what);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        EXPECT_LT(t.GetNormal(0).z, 0.0);
        for (int k = 0; k < 3; ++k) EXPECT_EQ(t.GetAttribEdge(k) != 0, k == t.GetEdge(&a, &b));
        EXPECT_EQ(t.CompressedNormal[2], 127 * sign(GPolyhedron::InvertTriangleNormals));
        EXPECT_NEAR(a.GetCompressedNormal().z, sign(GPolyhedron::InvertVertexNormals), 0.01);
        GVector3 direction;
        ASSERT_EQ(b.ScanningDirectionGet(direction), 0);
        EXPECT_NEAR(direction.z, sign(GPolyhedron::InvertScanningDirections), 0.01);
    }
}

TEST(Mesh, BordersAreUnselected) {
    using Which = GPolyhedron::AttribSelect;
    // Of four squares by four, 24 triangles touch the border, and 16 vertices lie on it.
    for (const auto& [which, triangles, vertices] : {std::tuple(Which::Triangles, 8u, 25u),
                                                     {Which::Vertices, 32u, 9u},
                                                     {Which::Both, 8u, 9u},
                                                     {Which(3), 32u, 25u}}) {
        MeshExt mesh(Shapes::Sheet(4, 4));
        mesh.UnselectAllVertices();
        EXPECT_EQ(mesh.CountSelectedVertices(), 0u);
        mesh.SelectAllVertices();
        mesh.SelectAllTriangles();
        mesh.UpdateFreeEdgeAttrib();
        mesh.Convert().UnselectFreeEdge(which);
        EXPECT_EQ(mesh.CountSelectedTriangles(), triangles);
        EXPECT_EQ(mesh.CountSelectedVertices(), vertices);
    }
}

TEST(Mesh, ExtraDataOfAllTriangles) {
    using ExtraData::TriangleUVCoords;
    Mesh mesh(Shapes::Cube());
    const int id = General::GetFactoryTypeId<TriangleUVCoords>();
    EXPECT_FALSE(mesh.IsExtraDataDefinedOnAllTriangles(id));
    auto* const first = new TriangleUVCoords;
    first->SetCoords(1, {0.25, 0.5});
    mesh.GetTriangle(0).ExtraData.AddExtraData(*first);

    Mesh::MeshExtraDataTable all;
    EXPECT_TRUE(mesh.AddTriangleExtraData(id, &all));
    ASSERT_EQ(all.size(), 12u);
    EXPECT_EQ(all[0], first);
    EXPECT_EQ(all[7], mesh.GetTriangle(7).ExtraData.GetExtraData(id));
    EXPECT_TRUE(mesh.IsExtraDataDefinedOnAllTriangles(id));
    mesh.FlipTriangleRotation(false, false);
    EXPECT_EQ(first->GetCoords(2).x, 0.25);

    EXPECT_TRUE(mesh.DeleteTriangleExtraData(id));
    EXPECT_TRUE(mesh.GetTriangleExtraData(id, all));
    EXPECT_EQ(all[0], nullptr);
    EXPECT_FALSE(mesh.AddTriangleExtraData(-1, nullptr));
    EXPECT_FALSE(mesh.AddVertexExtraData(1'000'000, nullptr));
}

TEST(MeshExt, BuildsElementByElement) {
    Mesh mesh;
    MeshExt editor(mesh);
    auto* const a = editor.AddVertex(new MeshVertex(0.0, 0.0, 0.0));
    auto* const b = editor.AddVertex(new MeshVertex(1.0, 0.0, 0.0));
    auto* const c = editor.AddVertex(new MeshVertex(0.0, 1.0, 0.0));
    auto* const d = editor.AddVertex(new MeshVertex(1.0, 1.0, 0.0));
    Triangle* const t = editor.AddTriangle(new Triangle(a, b, c));
    Triangle* const u = editor.AddTriangle(new Triangle(d, c, b));
    EXPECT_EQ(t->SetNeighbor(1, u, true, 0), 0);
    EXPECT_EQ(mesh.GetTriangleCount(), 2u);
    EXPECT_TRUE(editor.FlipEdge(*t, *u));
    EXPECT_TRUE(t->GetEdge(a, d) >= 0 && u->GetEdge(a, d) >= 0);
    EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");

    editor.DeleteTriangle(t);
    EXPECT_TRUE(editor.IsTrianglePresent(u));
    editor.RemoveTriangle(u);
    EXPECT_FALSE(editor.IsTrianglePresent(u));
    std::vector<Triangle*> removed{nullptr, u};
    MeshExt::Details::FreeTriangleList(removed);
    EXPECT_TRUE(removed.empty());
    EXPECT_TRUE(mesh.IsEmpty());

    editor.RemoveVertex(b);
    EXPECT_FALSE(editor.IsVertexPresent(b));
    EXPECT_EQ(&mesh.GetVertex(1), d);  // the last one takes its place
    EXPECT_TRUE(editor.IsVertexPresent(d));
    delete b;
}

TEST(MeshExt, NormalsAreComputedAsTheModeSays) {
    using Triangles = MeshExt::TrianglesNormalMode;
    using Vertices = MeshExt::VerticesNormalMode;
    MeshExt mesh(Shapes::Sheet(2, 2));
    Triangle &marked = mesh.GetTriangle(0), &bare = mesh.GetTriangle(1);
    mesh.UpdateNormals();  // else those of the triangles count as missing
    for (const auto& [mode, ofMarked, ofBare] :
         {std::tuple(Triangles::All, 127, 127), {Triangles::Missing, -127, 127}, {Triangles(2), -127, 0}}) {
        SCOPED_TRACE(int(mode));
        mesh.ResetTrianglesCompressedNormal();
        marked.SetCompressedNormal({0, 0, -1});
        mesh.UpdateTrianglesCompressedNormal(mode);
        EXPECT_EQ(marked.CompressedNormal[2], ofMarked);
        EXPECT_EQ(bare.CompressedNormal[2], ofBare);
    }
    for (const auto& [mode, ofStale, ofBare] : {std::tuple(Vertices::AllButGiven, 1.0, 1.0),
                                                {Vertices::Missing, -1.0, 1.0},
                                                {Vertices(3), -1.0, 0.0},
                                                {Vertices(-3), -1.0, 0.0}}) {
        SCOPED_TRACE(int(mode));
        mesh.ResetVerticesCompressedNormal();
        mesh.GetVertex(0).SetCompressedNormal(GVector3(0, 0, -1), 2);  // measured
        mesh.UpdateVerticesCompressedNormal(mode);
        EXPECT_NEAR(mesh.GetVertex(0).GetCompressedNormal().z, ofStale, 0.01);
        EXPECT_NEAR(mesh.GetVertex(1).GetCompressedNormal().z, ofBare, 0.01);
    }
}

// As files have them: neighbours, but turned over.
TEST(Mesh, TurnedTrianglesDontFalsifyTheNormals) {
    Mesh sphere = Shapes::Sphere(2);
    for (std::uint32_t i = 0; i < sphere.GetTriangleCount(); i += 3) sphere.GetTriangle(i).Invert(0);
    sphere.UpdateNormals();
    for (const MeshVertex* const v : sphere.GetVertices())
        EXPECT_GT(Dot(v->GetCompressedNormal(), GVector3(v->Position)), 0.99);
}

TEST(MeshExt, SpaceTreeComesAndGoes) {
    using Wait = Mesh::SpaceTreeWaitMode;
    MeshExt mesh(Shapes::Sphere(3));
    EXPECT_FALSE(mesh.HasSpaceTree(Wait::Wait));
    mesh.CreateSpaceTree(Wait::DontWait);
    ASSERT_TRUE(mesh.GetSpaceTree(Wait(7)));  // unknown modes wait

    const MeshExt clone = mesh.Clone();
    EXPECT_TRUE(clone.HasSpaceTree(Wait::DontWait));
    EXPECT_NE(clone.GetSpaceTree(Wait::Wait), mesh.GetSpaceTree(Wait::Wait));
    mesh.DeleteSpaceTree(Wait::DontWait);
    EXPECT_FALSE(mesh.HasSpaceTree(Wait::Wait));
    EXPECT_EQ(clone.Convert().GetBrokenInvariant(), "");
}

TEST(MeshExt, TexturesAreCopiedOrMovedIn) {
    MeshExt mesh(Shapes::Cube());
    const Texture::KylTextureStatic image(IO::FilePath("a.png"), true);
    EXPECT_EQ(mesh.AddTexture(image), 0u);
    EXPECT_EQ(mesh.AddTexture(Texture::KylTextureStatic(IO::FilePath("b.png"))), 1u);
    EXPECT_TRUE(mesh.GetTexture(0) == image);
    EXPECT_EQ(&mesh.GetTexture(65536), mesh.GetTextures()[0]);
    mesh.GetTriangle(3).Texture = 1;
    mesh.RemoveTexture(mesh.GetTexture(0), true);
    EXPECT_EQ(mesh.GetTextureCount(), 1u);
    EXPECT_EQ(mesh.GetTriangle(3).Texture, 0);
}

TEST(SubMesh, ListsVerticesOnce) {
    Mesh cube(Shapes::Cube());
    SubMesh part({&cube.GetTriangle(0), &cube.GetTriangle(1)});  // the lower face
    part.AddTriangle(&cube.GetTriangle(1), true);
    EXPECT_EQ(part.GetTriangles().size(), 2u);
    EXPECT_EQ(part.GetVertices().size(), 4u);
    EXPECT_EQ(part.ComputeBoundingBox().GetUpperPt().z, 0.0);

    SubMesh whole(cube.Convert());
    whole.AddTriangle(&cube.GetTriangle(0), false);
    EXPECT_EQ(whole.GetTriangles().size(), 13u);
    EXPECT_EQ(whole.GetVertices().size(), 8u);
}

TEST(SubMesh, WhichTrianglesFitIn) {
    const GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {2, 0, 0}, {0, 2, 0}}, {{0, 1, 2}});
    const struct {
        const char* what;
        std::array<GPointDouble, 3> corners;
        bool fits;
    } cases[] = {
        {"apart", {{{0, 0, 1}, {1, 0, 1}, {0, 1, 1}}}, true},
        {"the same, turned", {{{2, 0, 0}, {0, 0, 0}, {0, 2, 0}}}, false},
        {"common edge", {{{0, 0, 0}, {2, 0, 0}, {0, 0, 2}}}, true},
        {"common corner", {{{0, 0, 0}, {-1, 0, 1}, {0, 0, 2}}}, true},
        {"through the middle", {{{0.5, 0.5, -1}, {0.5, 0.5, 1}, {3, 3, 0}}}, false},
        {"with a longer edge along its edge", {{{-1, 0, 0}, {5, 0, 0}, {1, 0, 3}}}, false},
        {"over it in its plane", {{{0.1, 0.1, 0}, {1, 0.1, 0}, {0.1, 1, 0}}}, true},
    };
    const std::vector<Triangle*> present(mesh.Triangles.begin(), mesh.Triangles.end());
    for (const auto& [what, corners, fits] : cases) {
        MeshVertex v[3] = {MeshVertex(corners[0]), MeshVertex(corners[1]), MeshVertex(corners[2])};
        EXPECT_EQ(CheckTriangleInsertion(present, Triangle(&v[0], &v[1], &v[2])), fits) << what;
    }
    EXPECT_TRUE(CheckTriangleInsertion({}, *mesh.Triangles[0]));

    const GPolyhedron wall = Shapes::FromArrays({{1, 1, 0}, {2, 1, 0}, {1, 1, 1}, {1, 1, -1}}, {{0, 1, 2}, {1, 0, 3}});
    MeshVertex v[3] = {MeshVertex(0.0, 0.0, 0.0), MeshVertex(4.0, 0.0, 0.0), MeshVertex(0.0, 4.0, 0.0)};
    EXPECT_FALSE(CheckTriangleInsertion({wall.Triangles[0], wall.Triangles[1]}, Triangle(&v[0], &v[1], &v[2])));
}

}  // namespace
}  // namespace kyl::Data::Surface
