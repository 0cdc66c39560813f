/*
 * Checks what CreateMesh makes of small arrays with known links, of the shapes from the test
 * library, and of loose or wrongly turned triangles. The tests on links read them as a flat list
 * of neighbour indices from Links, so that a whole mesh can be compared with one expected row.
 * Those on orientation read the normals, or count the free edges that are left. Some tests call
 * CreateMesh::Compute, others the Mesh constructor, which always repairs.
 */
#include "kyl/algo/reconstruction/CreateMesh.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Reconstruction {
namespace {

namespace Shapes = Testing::Shapes;
using ExitCode = CreateMesh::ExitCode;

// Point 5 lies at the same place as point 0, to show that linking goes by index and not by
// position. Index 6 is the first one beyond the points.
const std::vector<GPointDouble> Square{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {0.5, 0.5, 1}, {0, 0, 0}};

struct Arrays {
    std::vector<GPointDouble> points;
    std::vector<unsigned> triangles;
};
// Uses each vertex's TableIndex as its index into points, which fits only while the mesh's
// vertices stand in the order of these indices.
Arrays ToArrays(const GPolyhedron& mesh) {
    Arrays arrays;
    for (const auto* const v : mesh.Vertices) arrays.points.push_back(v->Position);
    for (const Triangle* const t : mesh.Triangles)
        for (const auto* const v : t->Vertex) arrays.triangles.push_back(v->TableIndex);
    return arrays;
}

TEST(CreateMesh, UnfitInput) {
    const struct {
        const char* what;
        std::vector<GPointDouble> points;
        std::vector<unsigned> triangles;
        ExitCode code;
    } cases[] = {
        {"two points", {{0, 0, 0}, {1, 0, 0}}, {0, 1, 0}, ExitCode::NotEnoughPoints},
        {"no triangle", Square, {}, ExitCode::NoTriangle},
        {"half a triangle", Square, {0, 1, 2, 3}, ExitCode::BadTriangleIndexCount},
        {"a corner beyond the points", Square, {0, 1, 6}, ExitCode::UnexpectedError},
    };
    const Testing::HandledExceptions handled;
    for (const auto& [what, points, triangles, code] : cases) {
        const auto result = CreateMesh::Compute({points, triangles});
        EXPECT_EQ(result.ExitCode, code) << what;
        EXPECT_EQ(result.Output.GetVertexCount(), 0u) << what;
    }

    // The stop is asked for before the call, so Compute meets it however small the mesh is.
    General::Thermometer progress;
    progress.RequestStop();
    const auto stopped = CreateMesh::Compute({Square, {0, 1, 2}, false, false, false, &progress});
    EXPECT_EQ(stopped.ExitCode, ExitCode::Success);
    EXPECT_TRUE(stopped.Output.IsEmpty());
}

// The neighbours of each triangle in turn, -1 for none.
std::vector<int> Links(const Mesh& mesh) {
    // Entry 3 * t + k is the neighbour of triangle t across the edge from its corner k to the next
    // one. In {0, 1, 2, 2, 1, 3} the shared edge is number 1 of triangle 0 and number 0 of
    // triangle 1, which gives {-1, 1, -1, 0, -1, -1}.
    std::vector<int> links;
    for (const Triangle* const t : mesh.GetTriangles())
        for (const Triangle* const n : t->Neighbor) links.push_back(n ? int(n->TableIndex) : -1);
    return links;
}

// With three at the edge 1-2, triangles 0 and 1 both run from 1 to 2 and triangle 2 runs back, so
// 0 pairs with 2, and 1 stays alone. With four, 0 and 1 run in opposite directions and pair; 2 and
// 3 are left, and pair although they run the same way.
TEST(CreateMesh, NeighboursShareBothVertices) {
    const struct {
        const char* what;
        std::vector<unsigned> triangles;
        std::vector<int> links;
    } cases[] = {
        {"alone", {0, 1, 2}, {-1, -1, -1}},
        {"oriented alike", {0, 1, 2, 2, 1, 3}, {-1, 1, -1, 0, -1, -1}},
        {"against each other", {0, 1, 2, 1, 2, 3}, {-1, 1, -1, 0, -1, -1}},
        {"four at an edge", {0, 1, 2, 2, 1, 3, 1, 2, 4, 1, 2, 5}, {-1, 1, -1, 0, -1, -1, 3, -1, -1, 2, -1, -1}},
        {"three at an edge", {0, 1, 2, 1, 2, 4, 2, 1, 3}, {-1, 2, -1, -1, -1, -1, 0, -1, -1}},
        {"both sides of a sheet", {0, 1, 2, 0, 2, 1, 2, 1, 3, 1, 2, 3}, {-1, 2, -1, -1, 3, -1, 0, -1, -1, 1, -1, -1}},
        {"a triangle given again", {0, 1, 2, 2, 1, 3, 2, 1, 3}, {-1, 1, -1, 0, -1, -1, -1, -1, -1}},
        {"two solids, and last their common face",
         {0, 2, 1, 1, 2, 3, 1, 2, 4, 2, 1, 4},
         {-1, 2, -1, 3, -1, -1, 0, -1, -1, 1, -1, -1}},
        {"at the same place", {0, 1, 2, 5, 1, 3}, {-1, -1, -1, -1, -1, -1}},
        {"flat", {0, 0, 1}, {-1, -1, -1}},
    };
    for (const auto& [what, triangles, links] : cases) {
        const auto [mesh, code] = CreateMesh::Compute({Square, triangles});
        EXPECT_EQ(code, ExitCode::Success) << what;
        // Points that no triangle uses stay in the mesh: even the case with one triangle keeps all
        // six vertices.
        EXPECT_EQ(mesh.GetVertexCount(), Square.size()) << what;
        EXPECT_EQ(Links(mesh), links) << what;
    }
}

TEST(CreateMesh, MeshesComeBackFromTheirArrays) {
    for (const auto& [name, mesh] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        const auto [points, triangles] = ToArrays(mesh);
        const auto [made, code] = CreateMesh::Compute({points, triangles, true});
        EXPECT_EQ(made.Convert().GetBrokenInvariant(), "");
        EXPECT_TRUE(made.Convert() == mesh);
        const int id = General::GetFactoryTypeId<Data::ExtraData::IndexExtraData>();
        // The last triangle stands for all: its index would be wrong if any triangle before it
        // were left out or counted twice.
        const std::uint32_t last = made.GetTriangleCount() - 1;
        const auto* const index = made.GetTriangle(last).ExtraData.GetExtraData(id);
        ASSERT_TRUE(index);
        EXPECT_EQ(static_cast<const Data::ExtraData::IndexExtraData*>(index)->Index, last);
    }
}

// Every corner a vertex of its own, and a third of the triangles turned over: the solid comes out whole.
TEST(CreateMesh, LooseTrianglesBecomeASolid) {
    // No two triangles share an index here, so before the vertices are merged there is nothing to
    // link. The solid closes only if merging joins the corners, links follow from that, and the
    // repair turns the swapped triangles back.
    for (const auto& [name, mesh] : Shapes::ClosedMeshes()) {
        SCOPED_TRACE(name);
        std::vector<GPointDouble> points;
        std::vector<unsigned> triangles;
        for (const Triangle* const t : mesh.Triangles) {
            for (int k = 0; k < 3; ++k) {
                triangles.push_back(unsigned(points.size()));
                points.push_back(t->Corner(k) * 0.001);  // edges far shorter than the root of the accuracy
            }
            // Swapping the last two corners reverses the triangle. It hits the triangles 1, 4, 7
            // and so on.
            if (t->TableIndex % 3 == 1) std::swap(triangles.end()[-1], triangles.end()[-2]);
        }
        const Mesh solid(points, triangles, false, true);
        EXPECT_EQ(solid.Convert().GetBrokenInvariant(), "");
        EXPECT_TRUE(solid.IsClosed());
        // Merging must bring back exactly the vertices of the original: one more would mean a seam
        // left open, one less that distinct vertices fell together.
        EXPECT_EQ(solid.GetVertexCount(), mesh.Vertices.size());
        // Lengths shrink by 0.001, so the volume shrinks by its cube, 1e-9. The sign is ignored
        // because the solid may come out inside out as a whole.
        EXPECT_NEAR(std::abs(solid.ComputeVolume()), 1e-9 * mesh.GetVolume(), 1e-15);
    }
}

TEST(CreateMesh, TheLargerAreaDecidesTheOrientation) {
    // A triangle of area 0.5, and one across its edge of 1 or 0.25 that is turned against it.
    for (const double height : {2.0, 0.5}) {
        // Triangle 0 faces +z and triangle 1 faces -z. With height 2 the second has area 1 and
        // wins, so both end at -1; with height 0.5 it has 0.25 against 0.5, and both end at +1.
        const std::vector<GPointDouble> points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0.5, -height, 0}};
        const auto [mesh, code] = CreateMesh::Compute({points, {0, 1, 2, 0, 1, 3}, false, true});
        EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
        EXPECT_EQ(mesh.GetTriangle(0).GetNormal(1).z, height == 2.0 ? -1.0 : 1.0);
        EXPECT_EQ(mesh.GetTriangle(1).GetNormal(1).z, mesh.GetTriangle(0).GetNormal(1).z);
    }
    // Each piece for itself: a small one that is in order stays as it is, and so do the normals of the vertices.
    Mesh pieces = CreateMesh::Compute({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0.5, -9, 0}, {5, 0, 0}, {6, 0, 0}, {5, 1, 0}},
                                       {0, 1, 2, 0, 1, 3, 4, 5, 6}})
                      .Output;
    // The normals are computed before the triangles get oriented, so the check on vertex 3 below
    // sees whether orienting spoils one that was right. That vertex belongs only to triangle 1,
    // whose area of 4.5 beats 0.5, so it isn't turned and its normal must keep pointing down.
    pieces.UpdateNormals();
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(pieces.Convert());
    EXPECT_EQ(pieces.GetTriangle(0).GetNormal(1).z, -1.0);
    EXPECT_EQ(pieces.GetTriangle(2).GetNormal(1).z, 1.0);
    EXPECT_LT(pieces.GetVertex(3).GetCompressedNormal().z, 0.0);

    // A band that is closed with half a turn loses one link.
    const std::vector<GPointDouble> band{{0, 0, 0}, {1, 0, 0}, {2, 1, 0}, {1, 3, 0}, {0, 2, 1}};
    // Each triangle shares two edges with others, and the last one shares 0-1 with the first. That
    // makes five links and five free edges.
    const Mesh moebius = CreateMesh::Compute({band, {0, 1, 2, 1, 2, 3, 2, 3, 4, 3, 4, 0, 4, 0, 1}}).Output;
    Mesh oriented = moebius;
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(oriented.Convert());
    EXPECT_EQ(oriented.Convert().GetBrokenInvariant(), "");
    const std::vector<int> links = Links(oriented);
    // Of the 15 entries, five are free from the start. No orientation suits all five links, so one
    // is cut, and its two sides add two more: 5 + 2 = 7.
    EXPECT_EQ(std::count(links.begin(), links.end(), -1), 7);
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
