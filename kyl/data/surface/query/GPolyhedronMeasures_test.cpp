// What a mesh knows of its shape: sizes, normals, box, pieces; and that moving it keeps this true.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;

double Apart(const GPointDouble& a, const GPointDouble& b) { return (a - b).Length(); }
double Apart(const GVector3& a, const GVector3& b) { return (a - b).Length(); }

TEST(GPolyhedronMeasures, Cube) {
    const GPointDouble lowest(4.0e6, -5.0e6, 100.0), middle(4.0e6 + 1.5, -5.0e6 + 1.5, 101.5);
    GPolyhedron cube = Shapes::Cube(3.0, lowest);
    GPointDouble centre;
    EXPECT_DOUBLE_EQ(cube.GetSurface(&centre), 54.0);
    EXPECT_LE(Apart(centre, middle), 1e-8);
    EXPECT_NEAR(cube.GetVolume(&centre), 27.0, 1e-12);
    EXPECT_LE(Apart(centre, middle), 1e-8);
    EXPECT_NEAR(cube.AverageEdgeLength(false), (12 * 3.0 + 6 * 3.0 * std::numbers::sqrt2) / 18, 1e-12);
    EXPECT_EQ(cube.GetAverageNormal().Length(), 0.0);
    EXPECT_EQ(cube.IsClosed(), 1);
    EXPECT_EQ(cube.GetMaxDimension(), 3.0);
    EXPECT_LE(Apart(cube.GetInertiaMatrix(nullptr, &centre, false, false) * middle, GPointDouble()), 1e-8);

    GPolyhedron asFilesHaveIt(cube);
    asFilesHaveIt.Triangles[5]->Invert(0);
    EXPECT_NEAR(asFilesHaveIt.GetVolume(&centre), 27.0, 1e-12);
    EXPECT_LE(Apart(centre, middle), 1e-8);

    cube.Invert(0);
    EXPECT_EQ(cube.GetBrokenInvariant(), "");
    EXPECT_NEAR(cube.GetVolume(), -27.0, 1e-12);
    cube.RemoveTriAndDel(cube.Triangles[0]);
    EXPECT_EQ(cube.GetVolume(), 0.0);
    EXPECT_NEAR(cube.GetVolume(nullptr, false), -27.0, 3.0);
    EXPECT_EQ(cube.IsClosed(), 0);
}

TEST(GPolyhedronMeasures, FromTheContourOfATetrahedrization) {
    using Primitive::GContTri;
    using Primitive::TetraVertex;
    auto* const a = new TetraVertex(0.0, 0.0, 0.0);  // the triangles hold them
    auto* const b = new TetraVertex(1.0, 0.0, 0.0);
    auto* const c = new TetraVertex(0.0, 1.0, 0.0);
    auto* const d = new TetraVertex(0.0, 0.0, 1.0);
    c->TableIndex = 70;
    d->TableIndex = 3;
    GPolyCont contour;
    for (GContTri* const t : {new GContTri(a, c, b), new GContTri(a, b, d), new GContTri(b, c, d)}) {
        for (GContTri* const u : contour.Triangles)
            for (unsigned i = 0; i < 3; ++i)
                for (unsigned k = 0; k < 3; ++k)
                    if (t->GetVertex(i) == u->GetVertex((k + 1) % 3) && t->GetVertex((i + 1) % 3) == u->GetVertex(k))
                        t->GetElm(i)->Link(u->GetElm(k));
        contour.Triangles.RecordNewElm(t);
    }
    GPolyhedron mesh(contour);
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_EQ(mesh.Vertices.size(), 4u);
    EXPECT_EQ(mesh.GetNumberOfPieces(true), 1);
    EXPECT_NEAR(mesh.GetSurface(), 1.0 + std::sqrt(0.75), 1e-12);
    mesh.InsertInTable(
        new Triangle(mesh.Triangles[0]->Vertex[0], mesh.Triangles[1]->Vertex[2], mesh.Triangles[0]->Vertex[1]));
    EXPECT_NEAR(mesh.GetVolume(nullptr, false), 1.0 / 6.0, 1e-12);
}

TEST(GPolyhedronMeasures, PrincipalFrameOfABarInAnyUnit) {
    for (const double unit : {1.0, 0.001}) {
        GPolyhedron bar = Shapes::Cube();
        bar.TransformAllVertices(Matrix3x3(unit, 0, 0, 0, 5 * unit, 0, 0, 0, 2 * unit));
        const Matrix3x4 frame = bar.GetInertiaMatrix(nullptr, nullptr, false, false);
        // Inertia is smallest about the longest side, and that axis comes last.
        EXPECT_NEAR(std::abs(frame.Row(2).y), 1.0, 1e-9);
        EXPECT_NEAR(std::abs(frame.Row(0).x), 1.0, 1e-9);
    }
}

TEST(GPolyhedronMeasures, CentroidOfASolidOfAMillimetreInMetres) {
    const GPolyhedron small = Shapes::Mapped(Shapes::Tetrahedron(), [](const GPointDouble& p) { return p * 1e-3; });
    GPointDouble centre;
    small.GetVolume(&centre);
    EXPECT_LE(Apart(centre, {0.25e-3, 0.25e-3, 0.25e-3}), 1e-12);
}

TEST(GPolyhedronMeasures, EmptyAndFlat) {
    GPolyhedron none;
    GPointDouble min(1, 2, 3), max;
    EXPECT_EQ(none.GetBoundingBox(min, max), 1);
    EXPECT_EQ(min.y, 2.0);
    EXPECT_EQ(none.GetSurface(), 0.0);
    EXPECT_EQ(none.GetVolume(), 0.0);
    EXPECT_EQ(none.IsClosed(), 1);
    EXPECT_EQ(none.GetAverageNormal().Length(), 0.0);
    EXPECT_EQ(none.GetNumberOfPieces(true), 0);

    GPolyhedron triangle = Shapes::FromArrays({{0, 0, 0}, {3, 0, 0}, {0, 4, 0}}, {{0, 1, 2}});
    EXPECT_EQ(triangle.AverageEdgeLength(false), 0.0);
    EXPECT_EQ(triangle.AverageEdgeLength(true), 4.0);
    EXPECT_LE(Apart(triangle.GetAverageNormal(), GVector3(0, 0, 1)), 1e-15);
}

TEST(GPolyhedronMeasures, BoxFollowsEdits) {
    GPolyhedron mesh = Shapes::Sheet(10, 10);
    GPointDouble min, max;
    EXPECT_EQ(mesh.GetBoundingBox(min, max), 0);
    EXPECT_EQ(max.x, 10.0);
    mesh += GVector3(1.0, 0.0, -0.6906);
    mesh.GetBoundingBox(min, max);
    EXPECT_EQ(max.x, 11.0);
    mesh.Vertices[1]->Position.z = 7.0;  // not seen, unless asked
    mesh.GetBoundingBox(min, max, 1);
    EXPECT_EQ(max.z, 7.0);
    const Matrix3x4 twice(Matrix3x3(2, 0, 0, 0, 2, 0, 0, 0, 2), GVector3(1, 0, 0));
    mesh.GetBoundingBox(min, max, 0, &twice);
    EXPECT_EQ(max.x, 23.0);
    mesh.GetBoundingBox(min, max);
    EXPECT_EQ(max.x, 11.0);
}

TEST(GPolyhedronMeasures, Pieces) {
    GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {-1, 0, 0}, {0, -1, 0}},
                                          {{0, 1, 2}, {3, 2, 1}, {0, 4, 5}});
    EXPECT_EQ(mesh.GetNumberOfPieces(false), 2);
    EXPECT_EQ(mesh.Triangles[0]->SearchNumber, mesh.Triangles[1]->SearchNumber);
    EXPECT_NE(mesh.Triangles[0]->SearchNumber, mesh.Triangles[2]->SearchNumber);
    mesh.RemoveTriAndDel(mesh.Triangles[2]);
    EXPECT_EQ(mesh.GetNumberOfPieces(false), 1);
}

TEST(GPolyhedronMeasures, NormalsPointOutwards) {
    for (int mode : {5, 6, 7}) {
        SCOPED_TRACE(mode);
        GPolyhedron sphere = Shapes::Sphere(3, 2.0);
        sphere.UpdateCompressedNormal(mode);
        for (const MeshVertex* const v : sphere.Vertices) {
            ASSERT_EQ(v->GetCompressedNormalType(), 1);
            ASSERT_LE(Apart(v->GetCompressedNormal(), (v->Position - GPointDouble()) / 2.0), 0.01);
        }
    }
}

TEST(GPolyhedronMeasures, NormalsAreWeightedByAngles) {
    GPolyhedron cube = Shapes::Cube();
    cube.Vertices[0]->SetCompressedNormal(GVector3(0, 0, 1), 0);
    cube.Vertices[1]->SetCompressedNormal(GVector3(0, 0, 1), 2);
    cube.UpdateCompressedNormal(7);
    const GVector3 diagonal = GVector3(1, 1, 1) / std::numbers::sqrt3;
    EXPECT_LE(Apart(cube.Vertices[7]->GetCompressedNormal(), diagonal), 1e-3);  // however its faces are split
    EXPECT_LE(Apart(cube.Vertices[0]->GetCompressedNormal(), GVector3(0, 0, 1)), 1e-3);
    EXPECT_LE(Apart(cube.Vertices[1]->GetCompressedNormal(), GVector3(0, 0, 1)), 1e-3);
    cube.UpdateCompressedNormal(6);
    EXPECT_EQ(cube.Vertices[0]->GetCompressedNormalType(), 0);
    EXPECT_EQ(cube.Vertices[1]->GetCompressedNormalType(), 1);
    cube.UpdateCompressedNormal(3);
    EXPECT_EQ(cube.Vertices[0]->GetCompressedNormalType(), -1);
    EXPECT_EQ(cube.Triangles[0]->CompressedNormal[2], 0);
}

TEST(GPolyhedronMeasures, Transforms) {
    Matrix3x4 turned, mirrored;
    turned.InitRot(GPointDouble(1, 2, 3), GVector3(1, 1, 0), 1.0, 0);
    mirrored.InitMirrorPlane(GPointDouble(1, 0, 0), GVector3(1, 2, 0));
    const Matrix3x4 sheared(Matrix3x3(1, 0.5, 0, 0, 1, 0, 0, 0, 1));
    for (auto& [name, original] : Shapes::ClosedMeshes()) {
        SCOPED_TRACE(name);
        const double volume = original.GetVolume();
        original.UpdateCompressedNormal(6);
        for (const Matrix3x4& matrix : {turned, mirrored}) {
            GPolyhedron mesh = original;
            EXPECT_TRUE(mesh *= matrix);
            EXPECT_EQ(mesh.GetBrokenInvariant(), "");
            EXPECT_NEAR(mesh.GetVolume(), volume, 1e-6 * volume);  // faces outwards all the same
            const std::vector<MeshVertex*> before(mesh.Vertices.begin(), mesh.Vertices.end());
            std::vector<GVector3> normals;
            for (const MeshVertex* const v : before) normals.push_back(v->GetCompressedNormal());
            mesh.UpdateCompressedNormal(6);
            for (std::size_t i = 0; i < before.size(); ++i)
                ASSERT_LE(Apart(before[i]->GetCompressedNormal(), normals[i]), 0.01);
        }
        EXPECT_FALSE(original *= sheared);
    }
}

TEST(GPolyhedronMeasures, RegistersAndCleans) {
    GPolyhedron mesh = Shapes::Cube();
    GPointDouble to[3] = {{5, 0, 0}, {5, 1, 0}, {4, 0, 0}};
    EXPECT_EQ(mesh.Register(to[0], to[1], to[2], {0, 0, 0}, {1, 0, 0}, {0, 1, 0}), 0);
    EXPECT_LE(Apart(mesh.Vertices[1]->Position, GPointDouble(5, 1, 0)), 1e-12);
    EXPECT_LE(Apart(mesh.Vertices[2]->Position, GPointDouble(4, 0, 0)), 1e-12);
    EXPECT_EQ(mesh.Register(to[0], to[0], to[0], {0, 0, 0}, {0, 0, 0}, {0, 1, 0}), 1);

    mesh.Vertices[0]->Position.x = std::nan("");
    mesh.RemoveInfCoordinate();
    EXPECT_EQ(mesh.Vertices.size(), 7u);
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_EQ(mesh.CheckIntegrity(nullptr, 0xFF, nullptr), 0);
}

}  // namespace
}  // namespace kyl::Data::Surface
