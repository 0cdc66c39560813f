/*
 * Checks the merging of close vertices, mainly against a second, plainer computation of the same
 * result. MeshOf turns points into a mesh, and MergedByLists predicts from its vertices which
 * positions come out and in what order. The comparison is exact, so visiting order and arithmetic
 * must agree on both sides. Further tests take input without anything to merge, vertices near cell
 * walls, and numbered sheets.
 */
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/GVector3.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshRepair::Details {
namespace {

using ExitCode = MergeDoubleVertices::ExitCode;

// Strings the points into a strip: four of them give the triangles (0, 1, 2) and (1, 2, 3). With
// fewer than three points there is no triangle.
Mesh MeshOf(const std::vector<GPointDouble>& points) {
    std::vector<unsigned> triangles;
    for (unsigned i = 0; i + 2 < points.size(); ++i) triangles.insert(triangles.end(), {i, i + 1, i + 2});
    return Reconstruction::CreateMesh::Compute({points, triangles}).Output;
}

// The grid itself, with its clusters in lists.
std::vector<GPointDouble> MergedByLists(const Mesh& mesh, double tolerance) {
    struct Cluster {
        GPointDouble founder, sum;
        int count;
    };
    std::vector<std::vector<Cluster>> cells(1000);
    const auto box = mesh.ComputeBoundingBox();
    const GPointDouble low = box.GetLowerPt(), high = box.GetUpperPt();
    // Widens the box on both sides, so that a vertex on its upper face still gets an index below
    // 10. With an extent of 10 and a margin of 1, a cell is 1.2 wide and that face falls at 11 /
    // 1.2, in cell 9.
    const double margin = (high - low).Length() * tolerance;
    for (const auto* const v : mesh.GetVertices()) {
        int at[3];
        for (std::size_t i = 0; i < 3; ++i)
            at[i] = int((v->Position[i] - (low[i] - margin)) / ((high[i] - low[i] + 2 * margin) / 10));
        Cluster* found = nullptr;
        // The first cluster in this order wins, not the nearest. Distance is taken from the
        // founder, which stays put while the sum grows, so a cluster can't creep along a row of
        // points. The tolerance is compared with a squared distance: 0.01 joins points less than
        // 0.1 apart.
        for (int z = std::max(at[2] - 1, 0); z <= std::min(at[2] + 1, 9) && !found; ++z)
            for (int y = std::max(at[1] - 1, 0); y <= std::min(at[1] + 1, 9) && !found; ++y)
                for (int x = std::max(at[0] - 1, 0); x <= std::min(at[0] + 1, 9) && !found; ++x)
                    for (Cluster& c : cells[std::size_t(x + 10 * y + 100 * z)])
                        if (!found && (v->Position - c.founder).SquareLength() < tolerance) found = &c;
        if (!found) {
            cells[std::size_t(at[0] + 10 * at[1] + 100 * at[2])].push_back({v->Position, v->Position, 1});
        } else {
            found->sum += v->Position;
            ++found->count;
        }
    }
    // Cell order, then age within the cell, gives the expected vertex order. Multiplying by the
    // reciprocal may round differently from a division, which an exact comparison would notice.
    std::vector<GPointDouble> points;
    for (const auto& cell : cells)
        for (const Cluster& c : cell) points.push_back(c.sum * (1.0 / c.count));
    return points;
}

TEST(MergeDoubleVertices, AsWithListsOfClusters) {
    Testing::Random random(5);
    const auto coordinate = [&random] { return double(random() % 100000) * 1e-4; };
    std::vector<GPointDouble> points;
    for (int i = 0; i < 2000; ++i) points.push_back({coordinate(), coordinate(), coordinate()});
    const Mesh mesh = MeshOf(points);
    for (const double tolerance : {0.01, 0.2, 4.0}) {  // the last one reaches farther than a cell
        const auto [output, code] = MergeDoubleVertices::Compute({&mesh, tolerance});
        ASSERT_EQ(code, ExitCode::Success);
        const std::vector<GPointDouble> expected = MergedByLists(mesh, tolerance);
        ASSERT_EQ(output.Mesh.GetVertexCount(), expected.size());
        for (std::uint32_t i = 0; i < expected.size(); ++i)
            ASSERT_TRUE(output.Mesh.GetVertex(i).Position == expected[i]) << i;
    }
}

TEST(MergeDoubleVertices, NothingToMerge) {
    // The last point repeats the first, so after merging both triangles of the strip have the same
    // three vertices.
    const Mesh mesh = MeshOf({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 0}});
    for (const double tolerance : {0.0, -1.0}) {
        const auto [output, code] = MergeDoubleVertices::Compute({&mesh, tolerance});
        EXPECT_EQ(code, ExitCode::Success);
        EXPECT_TRUE(output.Mesh.IsShallowCopy(mesh));
    }
    const auto merged = MergeDoubleVertices::Compute({&mesh, 1e-5});  // both triangles stay
    EXPECT_EQ(merged.Output.Mesh.GetVertexCount(), 3u);
    EXPECT_EQ(merged.Output.Mesh.GetTriangleCount(), 2u);
    const Mesh empty;
    EXPECT_EQ(MergeDoubleVertices::Compute({&empty, 1.0}).ExitCode, ExitCode::EmptyMesh);
}

// As in files with few digits: a tolerance away from such a vertex lies the wall of a cell of the search.
TEST(MergeDoubleVertices, CoordinatesThatAreMultiplesOfTheTolerance) {
    std::vector<GPointDouble> points;
    std::vector<unsigned> triangles;
    const GPolyhedron sheet = Testing::Shapes::Sheet(20, 20);
    // Gives each triangle three vertices of its own; the merge has to find the sheet's vertex
    // count again.
    for (const Triangle* const t : sheet.Triangles)
        for (const MeshVertex* const v : t->Vertex) {
            triangles.push_back(unsigned(points.size()));
            points.push_back(v->Position * 0.01237);
        }
    const Mesh soup = Reconstruction::CreateMesh::Compute({points, triangles}).Output;
    EXPECT_EQ(MergeDoubleVertices::Compute({&soup, 1e-10}).Output.Mesh.GetVertexCount(), sheet.Vertices.size());
}

// A needle stands in a narrow waist.
TEST(MergeDoubleVertices, ASheetStaysApartWhereAnotherLiesBetween) {
    const GPolyhedron needle = Testing::Shapes::Box({1e-3, 1e-3, 0.5}, 1, {0, 0, 0.75});
    // Vertices near z = 1 are drawn in to a twentieth of their distance from the axis. Across a
    // waist of radius 0.05 they are at most 0.1 apart, and 0.01 squared is below the 0.0225 used
    // here, so distance alone would join them.
    const GPolyhedron waisted =
        Testing::Shapes::Mapped(Testing::Shapes::Cylinder(1.0, 2.0, 12, 8), [](const GPointDouble& p) {
            const double radius = std::abs(p.z - 1.0) < 0.01 ? 0.05 : 1.0;
            return GPointDouble(radius * p.x, radius * p.y, p.z);
        });
    const Mesh mesh(Testing::Shapes::Together(needle, waisted));
    std::vector<std::uint32_t> sheets(mesh.GetVertexCount(), 1);
    // Relies on the needle's vertices coming first in the joined mesh.
    std::fill_n(sheets.begin(), needle.Vertices.size(), 0);
    const Mesh merged = MergeDoubleVertices::Compute({&mesh, 0.0225, &sheets}).Output.Mesh;
    EXPECT_EQ(merged.GetTriangleCount(), mesh.GetTriangleCount());
}

}  // namespace
}  // namespace kyl::Algo::MeshRepair::Details
