/*
 * Checks which points of a cloud are chosen for a volume mesh, and how a finished mesh is turned
 * to its scanner. The first test asks for the points of a single octree cell, and the second runs
 * the volume creation under a limit. The last two call RevertWithScanDirection, which edits the
 * mesh in place, and read the side of a closed mesh from the sign of its volume.
 */
#include "kyl/algo/reconstruction/cloud/iS3_GPolyMesh.h"

#include <gtest/gtest.h>

#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;

// Rows of points in one cell, each scanned from its direction. The row's number is its y.
TEST(iS3_GPolyMesh, OnePointForEachSideOfACell) {
    struct Row {
        int count;
        GVector3 direction;
    };
    // The length of slanted is about 0.97, so its cosine to up is 0.3 / 0.97 = 0.31: some 72
    // degrees apart still count as similar.
    const GVector3 up(0, 0, 1), down(0, 0, -1), slanted(0.6, 0.7, 0.3);
    const struct {
        const char* name;
        std::vector<Row> rows;
        std::vector<int> chosen;
    } cases[] = {
        {"one side", {{7, up}}, {0}},
        {"both sides", {{7, up}, {5, down}}, {1, 0}},
        {"of similar directions, that of more points", {{5, up}, {7, slanted}}, {1}},
        {"less than a tenth doesn't count", {{19, up}, {1, down}}, {0}},
    };
    for (const auto& [name, rows, chosen] : cases) {
        SCOPED_TRACE(name);
        Mesh3D::Input input;
        for (std::size_t r = 0; r < rows.size(); ++r) {
            PointCloud row;
            // The counts are odd, so that a row is centred on x = 0: 7 points run from -3 to 3,
            // while 6 would run from -3 to 2.
            for (int i = 0; i < rows[r].count; ++i) row.AddPoint({i - rows[r].count / 2 + 0.0, double(r), 0.0});
            row.Convert().SetScanningDirection(rows[r].direction.Normalized());
            input.CloudOfPoints.AddCloud(row);
        }
        PointCloud far;  // takes the middle of the octree, where cells meet, away from the rows
        for (int i = 0; i < 12; ++i) far.AddPoint({930.0 + i, 930.0, 930.0});
        far.Convert().SetScanningDirection(up);
        input.CloudOfPoints.AddCloud(far);
        input.MiniAverageDist = 100.0;
        Mesh3D_internal work(input);
        work.Octree = work.GetOctree();
        const iS3_GPolyMesh chooser(work);
        iS3_GPolyMesh::Leaves leaves;
        chooser.GetVoxels(1, leaves);
        ASSERT_EQ(leaves.size(), 2u);
        // Drops the leaf of the far points, which is expected to come last.
        leaves.pop_back();
        std::vector<int> found;
        for (const auto& point : chooser.FindPointsToInsert(leaves, false, nullptr)) {
            EXPECT_NEAR(point.Position.x, 0.0, 1e-5);  // the middle of its row
            found.push_back(int(std::lround(point.Position.y)));
        }
        // Compares the order too: with both sides, row 1 comes before row 0.
        EXPECT_EQ(found, chosen);
        EXPECT_EQ(chooser.FindPointsToInsert(leaves, true, nullptr).size(), 1u);
    }
}

TEST(iS3_GPolyMesh, StopsAtTheLimit) {
    Mesh3D::Input input;
    for (const GPointDouble& p : SurfacePoints::Sphere(2000)) input.CloudOfPoints.AddPoint(p);
    input.MiniAverageDist = 1.0;
    Mesh3D_internal work(input);
    work.InsertionLimit = 3;
    work.CreateGPolyVolume();
    EXPECT_EQ(work.Volume->Vertices.size(), 3u + 8u);  // and the corners of the box
}

// Two balls, of which the first was scanned from within.
TEST(iS3_GPolyMesh, TurnsEachPieceToItsScanner) {
    GPolyhedron mesh = Shapes::Sphere(2, 1.0), other = Shapes::Sphere(2, 5.0), empty;
    PointCloud cloud, outer;
    for (const auto* v : mesh.Vertices) cloud.AddPoint(v->Position);
    for (const auto* v : other.Vertices) outer.AddPoint(v->Position);
    const double smallVolume = mesh.GetVolume(), largeVolume = other.GetVolume();
    mesh.AddCompound(other, 0, nullptr);
    EXPECT_EQ(iS3_GPolyMesh::RevertWithScanDirection(empty, cloud, nullptr), 2);
    // Without scanner data the call returns before it takes the mesh apart, so the same mesh can
    // be used again below.
    EXPECT_EQ(iS3_GPolyMesh::RevertWithScanDirection(mesh, cloud, nullptr), 1);

    // Must precede AddCloud: the outer points stay without a scanner, so their ball is undecided
    // and keeps its side.
    cloud.Convert().SetScanningPosition({0.1, 0.0, 0.0});
    cloud.AddCloud(outer);
    EXPECT_EQ(iS3_GPolyMesh::RevertWithScanDirection(mesh, cloud, nullptr), 0);
    // The turned ball counts as negative in the signed volume.
    EXPECT_NEAR(mesh.GetVolume(), largeVolume - smallVolume, 1e-6);
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
}

TEST(iS3_GPolyMesh, TurnsTrianglesWhoseVerticesKnowBetter) {
    GPolyhedron mesh = Shapes::Sphere(2, 1.0);
    PointCloud cloud;
    for (auto* v : mesh.Vertices) {
        cloud.AddPoint(v->Position);
        v->SetCompressedNormal(-GVector3(v->Position).Normalized(), MeshVertex::NormalKind::Measured);
    }
    cloud.Convert().SetScanningPosition({0.1, 0.0, 0.0});
    // The triangles decide, not the vertex normals, which look inwards already.
    EXPECT_EQ(iS3_GPolyMesh::RevertWithScanDirection(mesh, cloud, nullptr), 0);
    EXPECT_LT(mesh.GetVolume(), 0.0);
    // Turning flips only vertex normals that oppose the turned triangles. Flipping all of them
    // would make these look outwards.
    for (const auto* v : mesh.Vertices) EXPECT_LT(Dot(v->GetCompressedNormal(), GVector3(v->Position)), 0.0);
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
