/*
 * Checks the mesher by the counts of vertices and triangles and by the volume, on small grids
 * whose results can be worked out by hand, and then the exit code for input that it has to refuse.
 * Both tests run a table of cases through Compute in a loop. The squares and meridians built by
 * the helpers repeat their first element at the end, which is what makes the grids close.
 */
#include "kyl/algo/reconstruction/MeshFromMultilines.h"

#include <gtest/gtest.h>

namespace kyl::Algo::Reconstruction {
namespace {

using ExitCode = MeshFromMultilines::ExitCode;
using Pole = std::optional<GPointDouble>;

// Closed and anticlockwise, with its corners on the axes.
Multiline Square(double reach, double z) {
    return {{reach, 0, z}, {0, reach, z}, {-reach, 0, z}, {0, -reach, z}, {reach, 0, z}};
}

// From one point to the other, by way of each corner of a square.
std::vector<Multiline> Meridians(const GPointDouble& from, const GPointDouble& to) {
    // The square has five points, so there are five polylines and the last repeats the first: the
    // family is a ring with four distinct rows.
    std::vector<Multiline> lines;
    const Multiline square = Square(1, 0);
    for (const GPointDouble& corner : square) lines.push_back({from, corner, to});
    return lines;
}

TEST(MeshFromMultilines, JoinsThePoints) {
    const GPointDouble south(0, 0, -1), north(0, 0, 2);
    std::vector<Multiline> toTip = Meridians(south, north);
    // Without the common south point, the polylines run from separate corners to the tip and share
    // only their last point.
    for (Multiline& line : toTip) line.RemoveFront();
    const std::vector<Multiline> spokes{{north, {1, 0, 0}}, {north, {0, 1, 0}}, {north, {-1, 0, 0}}};
    // In the tube with tips, two rows of 4 points and two poles make 10 vertices; 8 triangles in
    // the band and 4 in each fan make 16. The square has area 2, so the prism holds 2 and each tip
    // 2/3, together 10/3. The torus is a prism of area 8 less one of area 2, at height 1: 6.
    const struct {
        const char* Name;
        std::vector<Multiline> Lines;
        Pole Start, End;
        unsigned Vertices, Triangles;
        double Volume;  // 0: open
    } cases[] = {
        {"one polyline", {Square(1, 0)}, {}, {}, 0, 0, 0},
        {"fan", {Square(1, 0)}, south, {}, 5, 4, 0},
        {"quad", {{{0, 0, 0}, {1, 0, 0}}, {{0, 1, 0}, {1, 1, 0}}}, {}, {}, 4, 2, 0},
        {"tube", {Square(1, 0), Square(1, 1)}, {}, {}, 8, 8, 0},
        {"tube with tips", {Square(1, 0), Square(1, 1)}, south, north, 10, 16, 10.0 / 3.0},
        {"the same from above", {Square(1, 1), Square(1, 0)}, north, south, 10, 16, 10.0 / 3.0},
        {"torus", {Square(1, 0), Square(2, 0), Square(2, 1), Square(1, 1), Square(1, 0)}, {}, {}, 16, 32, 6},
        {"both ends shared", Meridians(south, north), {}, {}, 6, 8, 2},
        {"last point shared", toTip, {}, {}, 5, 4, 0},
        {"only the first point shared", spokes, {}, {}, 4, 3, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        const auto [output, exitCode] = MeshFromMultilines::Compute({c.Lines, true, c.Start, c.End});
        ASSERT_EQ(exitCode, ExitCode::Success);
        const Mesh& mesh = output.OutputMesh;
        EXPECT_EQ(mesh.GetVertexCount(), c.Vertices);
        EXPECT_EQ(mesh.GetTriangleCount(), c.Triangles);
        EXPECT_NEAR(mesh.ComputeVolume(), c.Volume, 1e-12);
    }

    // The rows run from top to bottom, so the triangles face inwards. With OrientNormals off, the
    // negative volume has to stay; the case from above has the same input turned over.
    const std::vector downwards{Square(1, 1), Square(1, 0)};
    EXPECT_LT(MeshFromMultilines::Compute({downwards, false, north, south}).Output.OutputMesh.ComputeVolume(), 0.0);
}

TEST(MeshFromMultilines, RefusesWhatIsNoGrid) {
    const GPointDouble pole(0, 0, 5);
    // Has five points like the square, so that next to it only being open makes the difference.
    // Next to the segment of two points it is the count.
    const Multiline open{{0, 0, 1}, {1, 0, 1}, {2, 0, 1}, {3, 0, 1}, {4, 0, 1}};
    const struct {
        std::vector<Multiline> Lines;
        Pole Start, End;
        ExitCode Result;
    } cases[] = {
        {{}, {}, {}, ExitCode::NoMultiline},
        {{Multiline{pole}}, {}, {}, ExitCode::InvalidInput},
        {{Square(1, 0), open}, {}, {}, ExitCode::DifferentMultilines},
        {{{{0, 0, 0}, {1, 0, 0}}, open}, {}, {}, ExitCode::DifferentMultilines},
        {{Square(1, 0), Square(2, 1), Square(1, 0)}, {}, pole, ExitCode::InvalidInput},
        {{Square(1, 0)}, pole, pole, ExitCode::InvalidInput},
        {{Square(1, 0)}, GPointDouble(0, 0, NAN), {}, ExitCode::InvalidInput},
    };
    for (const auto& c : cases) {
        const auto [output, exitCode] = MeshFromMultilines::Compute({c.Lines, true, c.Start, c.End});
        // These cases have no names, so the message gives the index in the table.
        EXPECT_EQ(exitCode, c.Result) << &c - cases;
        EXPECT_TRUE(output.OutputMesh.IsEmpty());
    }
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
