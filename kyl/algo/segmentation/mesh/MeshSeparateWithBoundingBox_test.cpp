/*
 * Checks the cut against results that are known beforehand. The tests build a mesh, run Compute
 * with a box, and look at the two parts that come back. On flat sheets the exact area on each side
 * is known; further tests follow what corners and vertices carry through the cut, then the normals
 * beside it, then triangles of mixed orientation. The last one runs over a collection of hard
 * meshes, and so asks only for what holds whatever the shape: sound parts, an unchanged total
 * area, and vertices on the right side.
 */
#include "kyl/algo/segmentation/mesh/MeshSeparateWithBoundingBox.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using Separate = MeshSeparateWithBoundingBox;
using Request = Separate::SeparationRequest;

TEST(MeshSeparateWithBoundingBox, CutsASheetAtTheFaces) {
    const Mesh sheet(Shapes::Sheet(4, 4));
    // The sheet has area 16 at height 0, so the expected area is the overlap in x and y: (2.75 -
    // 0.5) * (3.25 - 0.25) = 6.75 in the first case, (4 - 1.3) * 4 = 10.8 in the last. In the
    // third, the sheet lies on the lowest face of the box and counts as inside, which gives 2 * 1
    // = 2.
    const struct {
        const char* name;
        GBBox box;
        double inside;
    } cases[] = {
        {"across edges", {{0.5, 0.25, -1}, {2.75, 3.25, 1}}, 6.75},
        {"within a triangle", {{0.6, 0.1, -1}, {0.7, 0.3, 1}}, 0.02},
        {"along edges, and lying on a face", {{1, 1, 0}, {3, 2, 1}}, 2.0},
        {"around all", {{-1, -1, -1}, {5, 5, 5}}, 16.0},
        {"apart", {{0, 0, 1}, {4, 4, 2}}, 0.0},
        {"half of space", {{1.3, -1e30, -1e30}, {1e30, 1e30, 1e30}}, 10.8},
    };
    for (const auto& [name, box, inside] : cases) {
        SCOPED_TRACE(name);
        for (const Request request : {Request::InsideOnly, Request::OutsideOnly, Request::BothInsideAndOutside}) {
            const auto [output, code] = Separate::Compute({sheet, box, request});
            EXPECT_EQ(code, Separate::ExitCode::Success);
            // A part that wasn't asked for must have no area, even where the box does cut the
            // sheet.
            EXPECT_NEAR(output.InsideMesh.ComputeSurface(), request == Request::OutsideOnly ? 0 : inside, 1e-12);
            EXPECT_NEAR(output.OutsideMesh.ComputeSurface(), request == Request::InsideOnly ? 0 : 16 - inside, 1e-12);
            ExpectSound(output.InsideMesh);
            ExpectSound(output.OutsideMesh);
        }
    }
    // The sheet has served all the cuts above, and must still equal a fresh one.
    EXPECT_EQ(CornersOf(sheet), CornersOf(Shapes::Sheet(4, 4)));
    EXPECT_EQ(Separate::Compute({sheet, GBBox()}).ExitCode, Separate::ExitCode::EmptyBoundingBox);
}

TEST(MeshSeparateWithBoundingBox, CutTrianglesKeepTheirPictureAndColour) {
    using Data::ExtraData::TriangleUVCoords;
    const int type = General::GetFactoryTypeId<TriangleUVCoords>();
    const auto coordinatesOf = [&](Triangle& t) {
        return static_cast<TriangleUVCoords*>(t.ExtraData.GetExtraData(type));
    };
    Mesh sheet(Shapes::Sheet(2, 2));
    // Must come before the loop below, which writes through the pointers to this extra data.
    ASSERT_TRUE(sheet.AddTriangleExtraData(type, nullptr));
    // With its position as texture coordinates, a corner tells by itself whether it was
    // interpolated rightly: halfway from (0, 0) to (1, 0), both must say (0.5, 0).
    for (Triangle* const t : sheet.GetTriangles())
        for (unsigned short k = 0; k < 3; ++k) coordinatesOf(*t)->SetCoords(k, {t->Corner(k).x, t->Corner(k).y});
    for (MeshVertex* const v : sheet.GetVertices()) v->Colour.SetValueFloat(7.0f);

    auto [output, code] = Separate::Compute({sheet, GBBox({0.3, 0.4, -1}, {1.6, 1.2, 1})});
    for (Mesh* const part : {&output.InsideMesh, &output.OutsideMesh}) {
        for (Triangle* const t : part->GetTriangles()) {
            ASSERT_TRUE(coordinatesOf(*t));
            for (unsigned short k = 0; k < 3; ++k) {
                EXPECT_NEAR(coordinatesOf(*t)->GetCoords(k).x, t->Corner(k).x, 1e-6);
                EXPECT_NEAR(coordinatesOf(*t)->GetCoords(k).y, t->Corner(k).y, 1e-6);
                EXPECT_EQ(t->Vertex[k]->Colour.GetValueFloat(), 7.0f);
            }
        }
    }
}

TEST(MeshSeparateWithBoundingBox, NormalsAtTheCutAreThoseOfEachPart) {
    // The ridge runs along x = 2, just where the box ends, so the cut follows edges and leaves 8
    // of the 16 triangles on each side. There a normal of the whole roof would point straight up,
    // with a cosine of about 0.71 to either slope, and fail the test for 0.99.
    Mesh roof(Shapes::Sheet(4, 2, [](double x, double) { return -std::abs(x - 2); }));
    roof.UpdateNormals();
    const auto [output, code] = Separate::Compute({roof, GBBox({-1, -1, -9}, {2, 9, 9})});
    for (const Mesh& part : {output.InsideMesh, output.OutsideMesh}) {
        EXPECT_EQ(part.GetTriangleCount(), 8u);
        part.Convert().UpdateCompressedNormal(MeshCore::NormalUpdate::MissingVertices);
        for (const Triangle* const t : part.GetTriangles())
            for (const MeshVertex* const v : t->Vertex) EXPECT_GT(Dot(v->GetCompressedNormal(), t->GetNormal(1)), 0.99);
    }
}

TEST(MeshSeparateWithBoundingBox, TakesTrianglesThatFilesHaveTurnedOver) {
    Mesh mesh = Shapes::Sphere(3);
    // Every third triangle now faces against its neighbours, so the cut can't rely on a common
    // orientation.
    for (Triangle* const t : mesh.GetTriangles())
        if (t->TableIndex % 3 == 0) t->Invert(0);
    const auto [output, code] = Separate::Compute({mesh, GBBox({-0.11, -0.23, -0.6}, {2, 0.7, 0.17})});
    ASSERT_EQ(code, Separate::ExitCode::Success);
    ExpectSound(output.InsideMesh);
    ExpectSound(output.OutsideMesh);
    EXPECT_NEAR(output.InsideMesh.ComputeSurface() + output.OutsideMesh.ComputeSurface(), mesh.ComputeSurface(), 1e-7);
}

TEST(HardMeshes, MeshSeparateWithBoundingBox) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const GBBox box(c.At(-0.11, -0.23, -0.6), c.At(0.31, 0.7, 0.17));
        const auto [output, code] = Separate::Compute({mesh, box});
        if (!c.Succeeds(code == Separate::ExitCode::Success, {"empty"})) return;
        for (const Mesh& part : {output.InsideMesh, output.OutsideMesh}) {
            // Input triangles may disagree in orientation, so the parts are turned alike before
            // their soundness is judged.
            const Mesh oriented = Data::Surface::GPolyhedron2::OrientedAlike(part.Convert());
            ExpectSound(oriented, CountDoubledEdges(oriented));
        }
        EXPECT_NEAR(output.InsideMesh.ComputeSurface() + output.OutsideMesh.ComputeSurface(), mesh.ComputeSurface(),
                    1e-7);
        // Vertices on a face of the box belong to both parts, so each part is only denied the
        // opposite side.
        for (const GPointDouble& p : VerticesOf(output.InsideMesh))
            EXPECT_NE(box.Contains(p), GBBox::Containment::Outside);
        for (const GPointDouble& p : VerticesOf(output.OutsideMesh))
            EXPECT_NE(box.Contains(p), GBBox::Containment::Inside);
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
