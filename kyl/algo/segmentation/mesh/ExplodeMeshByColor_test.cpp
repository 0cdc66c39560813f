/*
 * Tests the cutting by colour on flat sheets and on a set of hard meshes. ClusterOf is the cluster
 * function throughout and turns a vertex's float value into its cluster number, so a test lays out
 * the clusters by writing values into the vertices. The mesh has to be set to FloatValue before
 * those values are written.
 */
#include "kyl/algo/segmentation/mesh/ExplodeMeshByColor.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using ExitCode = ExplodeMeshByColor::ExitCode;
using Counts = std::vector<unsigned>;

unsigned ClusterOf(const Data::Primitive::ColorValue& colour) { return unsigned(colour.GetValueFloat()); }

TEST(ExplodeMeshByColor, GivesTheLargestRegionsFirst) {
    // The vertices at x = 3 to 5 differ. Each region takes the mixed cell at its far end.
    Mesh strip(Shapes::Sheet(11, 1));
    // A function is given, so the lack of colours and values is what gets reported.
    EXPECT_EQ(ExplodeMeshByColor::Compute({strip, {}, false, ClusterOf}).ExitCode, ExitCode::NoColor);
    strip.Convert().SetType(GPolyhedron::FloatValue);
    // The comparison gives 1 at x = 3, 4 and 5 and 0 elsewhere: two clusters, but three regions.
    for (MeshVertex* const v : strip.GetVertices()) v->Colour.SetValueFloat(v->Position.x > 2.5 && v->Position.x < 5.5);
    // The 11 cells have 22 triangles. From the left, the regions take 3 cells (6 triangles), 3
    // cells (6) and 5 cells (10). Merged by cluster, the outer two make 6 + 10 = 16.
    const struct {
        std::optional<unsigned> most;
        bool merge;
        Counts triangles;
        ExitCode code;
    } cases[] = {
        {{}, false, {10, 6, 6}, ExitCode::Success},  {3, false, {10, 6, 6}, ExitCode::Success},
        {1, false, {10}, ExitCode::TooManyClusters}, {0, false, {}, ExitCode::TooManyClusters},
        {2, true, {16, 6}, ExitCode::Success},
    };
    for (const auto& [most, merge, triangles, expected] : cases) {
        const auto [output, code] = ExplodeMeshByColor::Compute({strip, most, merge, ClusterOf});
        EXPECT_EQ(code, expected);
        Counts counts;
        for (const Mesh& piece : output.Meshes) counts.push_back(piece.GetTriangleCount());
        EXPECT_EQ(counts, triangles);
    }
}

TEST(ExplodeMeshByColor, ReportsAPieceThatCannotBeCopied) {
    Mesh mesh(Shapes::Sheet(4, 4)), other(Shapes::Cube());
    mesh.Convert().SetType(GPolyhedron::FloatValue);
    for (MeshVertex* const v : mesh.GetVertices()) v->Colour.SetValueFloat(float(v->TableIndex));
    // The corner of a foreign mesh makes the copy fail. The right one is kept, and put back before
    // either mesh is destroyed.
    MeshVertex* const own = std::exchange(mesh.GetTriangle(9).Vertex[0], &other.GetVertex(0));
    const auto [output, code] = ExplodeMeshByColor::Compute({mesh, {}, false, ClusterOf});
    mesh.GetTriangle(9).Vertex[0] = own;
    EXPECT_EQ(code, ExitCode::Failure);
    EXPECT_TRUE(output.Meshes.empty());
}

TEST(HardMeshes, ExplodeMeshByColor) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        mesh.Convert().SetType(GPolyhedron::FloatValue);
        for (MeshVertex* const v : mesh.GetVertices()) v->Colour.SetValueFloat(float(v->TableIndex % 3));
        const auto [output, code] = ExplodeMeshByColor::Compute({mesh, {}, false, ClusterOf});
        c.Succeeds(code == ExitCode::Success, {"empty"});
        unsigned triangles = 0;
        for (const Mesh& piece : output.Meshes) {
            c.ExpectSound(piece);
            triangles += piece.GetTriangleCount();
        }
        EXPECT_EQ(triangles, mesh.GetTriangleCount());
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
