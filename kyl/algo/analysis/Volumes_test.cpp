/*
 * Checks the volumes below and above a level, and those between two meshes, against values worked
 * out by hand for cubes, flat squares, a pyramid and paraboloids. Most terrains cover the same
 * square of side 4, whose area of 16 runs through the expected numbers. ExpectCubature compares
 * the exit code and both volumes together, also after a refusal, where the volumes must be zero.
 * The last test holds the two algorithms against each other: cutting a mesh at a level must give
 * what lies between the mesh and a wide flat sheet at that level.
 */
#include <gtest/gtest.h>

#include <numbers>

#include "kyl/algo/analysis/MeshCubature.h"
#include "kyl/algo/analysis/VolumeFromElevation.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Analysis {
namespace {

using namespace Testing;
using Code = MeshCubature::ExitCode;
using std::numbers::pi;

const GVector3 Up = GVector3::ZDir;

// Over the square from -2 to 2.
GPolyhedron Terrain(int cells, const std::function<double(double x, double y)>& height) {
    // Patch hands out u and v from 0 to 1, which 4u - 2 takes to -2 to 2. With an even number of
    // cells there are vertices at exactly 0.
    return Shapes::Patch(cells, cells, [&](double u, double v) {
        return GPointDouble(4 * u - 2, 4 * v - 2, height(4 * u - 2, 4 * v - 2));
    });
}
GPolyhedron Level(int cells, double z) {
    return Terrain(cells, [z](double, double) { return z; });
}
GPolyhedron Inverted(GPolyhedron mesh) {
    mesh.Invert(0);
    return mesh;
}
GPolyhedron WithOneTurned(GPolyhedron mesh) {  // as files may have it
    mesh.Triangles[1]->Invert(0);
    return mesh;
}
// On 4 triangles, as the cells of a terrain would cut its ridges. The volume is 16.
GPolyhedron PyramidRoof() {
    return Shapes::FromArrays({{-2, -2, 0}, {2, -2, 0}, {2, 2, 0}, {-2, 2, 0}, {0, 0, 3}},
                              {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}});
}

TEST(VolumeFromElevation, CutsExactly) {
    // The volumes stand here as below, then above; ExpectCubature takes them the other way round.
    // An open mesh is measured against the level plane: under 1.5 the pyramid leaves 16 * 1.5 = 24
    // less its own lower 14, and its tip, half as high, has 16 / 8 = 2. The level through the
    // cube's corner cuts off a tetrahedron of 1/6.
    const struct {
        const char* name;
        Mesh mesh;
        GVector3 direction;
        double elevation, below, above;
    } cases[] = {
        {"cube", Shapes::Cube(), Up, 0.25, 0.25, 0.75},
        {"at its top", Shapes::Cube(), Up, 1.0, 1.0, 0.0},
        {"over its top", Shapes::Cube(), Up, 2.0, 1.0, 0.0},
        {"inside out", Inverted(Shapes::Cube()), Up, 0.25, 0.25, 0.75},
        {"a triangle turned over", WithOneTurned(Shapes::Cube()), Up, 0.25, 0.25, 0.75},
        {"along z, levels are absolute", Shapes::Cube(1.0, {0, 0, 5}), 49.0 * Up, 5.25, 0.25, 0.75},
        {"else from the lowest point", Shapes::Cube(1.0, {0, 0, 5}), -Up, 0.25, 0.25, 0.75},
        {"a corner", Shapes::Cube(1.0, HardInput::MapOrigin), {1, 1, 1}, 1 / std::sqrt(3.0), 1.0 / 6, 5.0 / 6},
        {"level ground", Level(1, 3.0), Up, 5.0, 32.0, 0.0},
        {"pyramid", PyramidRoof(), Up, 1.5, 24.0 - 14.0, 2.0},
    };
    for (const auto& [name, mesh, direction, elevation, below, above] : cases) {
        SCOPED_TRACE(name);
        // The level -1 lies under each of these meshes, whether it counts from z = 0 or from the
        // lowest point, so nothing may be below it.
        const auto [output, code] = VolumeFromElevation::Compute({mesh, {-1.0, elevation}, direction});
        // A failed run returns no volumes, so this also guards the indexing that follows.
        ASSERT_EQ(output.Volumes.size(), 2u);
        EXPECT_NEAR(output.Volumes[0].first, 0.0, 1e-9);
        EXPECT_NEAR(output.Volumes[1].first, below, 1e-9);
        EXPECT_NEAR(output.Volumes[1].second, above, 1e-9);
    }
    using Refusal = VolumeFromElevation::ExitCode;
    // The direction is null here as well, so this also fixes that the elevations are checked
    // first.
    EXPECT_EQ(VolumeFromElevation::Compute({Shapes::Cube(), {}, {}}).ExitCode, Refusal::NoElevation);
    EXPECT_EQ(VolumeFromElevation::Compute({Shapes::Cube(), {1.0}, {}}).ExitCode, Refusal::NullDirection);
}

// Above is where the second mesh of the input lies higher than the first along the direction. A
// tolerance of 0 asks for equality.
void ExpectCubature(const MeshCubature::Input& input, Code code, double above, double below, double tolerance) {
    const auto result = MeshCubature::Compute(input);
    EXPECT_EQ(result.ExitCode, code);
    EXPECT_NEAR(result.Output.VolumeAbove, above, tolerance);
    EXPECT_NEAR(result.Output.VolumeBelow, below, tolerance);
}

TEST(MeshCubature, MeasuresAPileAndAPitInAnyPlace) {
    const auto paraboloid = [](double x, double y) { return std::max(0.0, 0.9 * 0.9 - x * x - y * y); };
    Mesh ground = Level(1, 0.0);
    // The pile around (1, 1) and the pit around (-1, -1) have a radius of 0.9, so they neither
    // meet nor reach the border.
    Mesh site =
        Terrain(40, [&](double x, double y) { return paraboloid(x - 1, y - 1) - 0.5 * paraboloid(x + 1, y + 1); });
    // A paraboloid of height R² over a circle of radius R holds half of pi R⁴. The pit is half as
    // deep, so it has half of that.
    const double pile = 0.5 * pi * std::pow(0.9, 4);
    const Matrix3x4 motion(Random(2).Motion().Linear(), GVector3(HardInput::MapOrigin));
    ground.Transform(motion);
    site.Transform(motion);
    // The direction turns along with the meshes. The tolerance is for the facets, 0.1 wide, which
    // only come near the round shape.
    ExpectCubature({ground, site, motion.Linear() * Up}, Code::Success, pile, 0.5 * pile, 0.005 * pile);
}

TEST(MeshCubature, TellsAboveFromBelowHoweverTheMeshesFace) {
    // So large a plane takes no points into the other mesh.
    const GPolyhedron plane =
        Shapes::Mapped(Level(1, 1.5), [](const GPointDouble& p) { return GPointDouble(2 * p.x, 2 * p.y, p.z); });
    for (const Mesh& a : {Mesh(GPolyhedron(plane)), Mesh(Inverted(plane))}) {
        for (const Mesh& b : {Mesh(PyramidRoof()), Mesh(Inverted(PyramidRoof())), Mesh(WithOneTurned(PyramidRoof()))}) {
            // The tip of the pyramid over 1.5 has 2, and 10 lie between its slopes and the plane.
            // To swap the meshes or to turn the direction round swaps the two.
            ExpectCubature({a, b, Up}, Code::Success, 2.0, 10.0, 1e-9);
            ExpectCubature({b, a, 10.0 * Up}, Code::Success, 10.0, 2.0, 1e-9);
            ExpectCubature({a, b, -Up}, Code::Success, 10.0, 2.0, 1e-9);
        }
    }
    // Without a direction the algorithm has to find one, and it must point up for these numbers to
    // come out this way round.
    ExpectCubature({Mesh(GPolyhedron(plane)), PyramidRoof()}, Code::Success, 2.0, 10.0, 1e-9);
    // A solid is cut in two.
    ExpectCubature({Mesh(GPolyhedron(plane)), Shapes::Cube(2.0, {-1, -1, 0}), Up}, Code::Success, 2.0, 6.0, 1e-9);
}

TEST(MeshCubature, IsExactWhereEdgesCross) {
    const auto step = [](double x, double) { return x < 0.0 ? 1.0 : -0.5; };  // from 1 down to -0.5 between -0.2 and 0
    // The slope drops by 1.5 over 0.2, so it meets the ground after two thirds of that. This
    // leaves triangles of 0.2 / 3 above and 0.5 * 0.2 / 6 below in the section, which is 4 deep.
    const double above = 4 * (1.8 + 0.2 / 3), below = 4 * (0.5 * 2 + 0.5 * 0.2 / 6);
    for (const double size : {1.0, 0.001}) {
        const Matrix3x4 place(Matrix3x3(size, 0, 0, 0, size, 0, 0, 0, size), GVector3(HardInput::MapOrigin));
        // With 20 cells the edges of both meshes coincide in plan; with 7 and 33 they cross.
        for (const int cells : {1, 7, 20, 33}) {
            SCOPED_TRACE(testing::Message() << cells << " cells, size " << size);
            Mesh ground = Level(cells, 0.0), site = Terrain(20, step);
            ground.Transform(place);
            site.Transform(place);
            const auto [volumes, code] = MeshCubature::Compute({ground, site, Up});
            // Volumes shrink with the cube of the size, so dividing by it lets one tolerance serve
            // both sizes.
            EXPECT_NEAR(volumes.VolumeAbove / std::pow(size, 3), above, 1e-5);
            EXPECT_NEAR(volumes.VolumeBelow / std::pow(size, 3), below, 1e-5);
        }
    }
    ExpectCubature({Level(3, 0.0), PyramidRoof(), Up}, Code::Success, 16.0, 0.0, 1e-9);
}

// The middle of all normals leans with the slopes. It fits two sheets that lie apart along their normal, but would cut
// a survey at its edges.
TEST(MeshCubature, FindsTheDirectionThatCoversBoth) {
    const auto slope = [](double x, double) { return 0.3 * x; };
    // The slope stays under the sheet, as 0.3 * 2 = 0.6 is less than 1, and its mean height is 0,
    // so 16 * 1 lies between them.
    ExpectCubature({Level(3, 1.0), Terrain(4, slope)}, Code::Success, 0.0, 16.0, 1e-9);
    // The shift (-0.3, 0, 1) is along the normal of the slope, so the footprints coincide only
    // when seen from there.
    const Mesh ground = Terrain(3, slope), raised = Shapes::Moved(Terrain(4, slope), {-0.3, 0.0, 1.0});
    // The slope's area is 16 times the root of 1.09 and the sheets are that same root apart, which
    // makes 16 * 1.09.
    ExpectCubature({ground, raised}, Code::Success, 16.0 * 1.09, 0.0, 1e-9);
}

// So many pairs overlap that the plane is cut into cells.
TEST(MeshCubature, IsExactWhereLongSliversCross) {
    // The height is taken before the turn, so a turn moves the shape but leaves its volumes alone.
    // One column or row makes strips that are 4 long and, with 500 of them, 0.008 wide.
    const auto slivers = [](int columns, int rows, double turn, const auto& height) -> Mesh {
        return Shapes::Patch(columns, rows, [&](double u, double v) {
            const double x = 4 * u - 2, y = 4 * v - 2;
            const double c = std::cos(turn), s = std::sin(turn);
            return GPointDouble(c * x - s * y, s * x + c * y, height(x, y));
        });
    };
    constexpr int Count = 500;
    const auto level = [](double, double) { return 0.0; };
    // Is below zero from -2 to -1, a triangle of 0.5 in the section, and above from -1 to 2, one
    // of 4.5. Times the depth of 4 these are 2 and 18.
    const auto slope = [](double x, double) { return x + 1.0; };
    for (const double turn : {0.0, 0.7}) {
        // The strips of the ground run across those of the other mesh, so each of the 500 crosses
        // each of the other 500: 250000 pairs.
        const Mesh ground = slivers(1, Count, turn, level);
        ExpectCubature({ground, slivers(Count, 1, turn, slope), Up}, Code::Success, 18.0, 2.0, 1e-9);
        ExpectCubature({slivers(Count, 1, turn, slope), ground, Up}, Code::Success, 2.0, 18.0, 1e-9);
    }
    // Two squares, of which one is turned by half a right angle, have a regular octagon in common.
    const Mesh turned = slivers(Count, 1, 0.25 * pi, [](double, double) { return 1.0; });
    // The octagon has an inner radius of 2, hence an area of 8 * 4 * (√2 - 1), and the height is
    // 1. The corners that stick out have no counterpart, so the result is partial.
    ExpectCubature({slivers(1, Count, 0.0, level), turned, Up}, Code::PartialResult, 32.0 * (std::sqrt(2.0) - 1.0), 0.0,
                   1e-9);
}

TEST(MeshCubature, TellsACommonBorderFromTwoAlike) {
    ExpectCubature({Level(1, 0.0), PyramidRoof(), Up}, Code::Success, 16.0, 0.0, 1e-9);
    ExpectCubature({PyramidRoof(), Inverted(Level(1, 0.0)), Up}, Code::Success, 0.0, 16.0, 1e-9);
    // The borders coincide in plan, cell for cell, but lie 1 apart. The whole volume is found, yet
    // the result counts as partial.
    ExpectCubature({Level(2, 0.0), Level(2, 1.0), Up}, Code::PartialResult, 16.0, 0.0, 1e-9);
    // Lifts the vertex (1, 0) to 2 and lowers (-1, 0) to -0.5, while the border stays on the
    // ground. Each change spreads over six half cells with a third of its height as their mean, 6
    // * 0.5 / 3 = 1, so the volumes are 2 and 0.5.
    const Mesh wave = Terrain(4, [](double x, double y) { return std::abs(x) == 1 && y == 0 ? 0.75 + 1.25 * x : 0.0; });
    ExpectCubature({Level(4, 0.0), wave, Up}, Code::Success, 2.0, 0.5, 1e-9);
}

TEST(MeshCubature, TellsWhatItCouldNotMeasure) {
    for (const int cells : {2, 5}) {  // the common footprint ends within triangles
        const Mesh aside = Shapes::Moved(Level(3, 1.0), {1.9, 0.3, 0.0});
        // Moved by 1.9 and 0.3, the squares still share 4 - 1.9 = 2.1 by 4 - 0.3 = 3.7, with a
        // height of 1 between them.
        ExpectCubature({Level(cells, 0.0), aside, Up}, Code::PartialResult, 2.1 * 3.7, 0.0, 1e-9);
    }
    // Both are closed, so neither has a border.
    ExpectCubature({Shapes::Sphere(1), Shapes::Cube(), Up}, Code::NoFreeBorder, 0.0, 0.0, 0.0);
    const auto fold = [](int cells, double z) {
        // The sine outruns 4u around the middle: with 8 cells x goes from 2.21 back to 1.79
        // between u = 3/8 and 5/8. There the sheet lies over itself and faces the other way.
        return Shapes::Patch(cells, 1,
                             [z](double u, double v) { return GPointDouble(4 * u + std::sin(2 * pi * u), v, z + u); });
    };
    EXPECT_EQ(MeshCubature::Compute({fold(8, 0.0), fold(12, 2.0), Up}).ExitCode, Code::InconsistentOrientation);
    const HandledExceptions handled;
    StoppingGauge gauge(0.3);
    // What was measured before the stop must not come out as a result.
    ExpectCubature({Level(3, 0.0), PyramidRoof(), Up, &gauge}, Code::UnexpectedError, 0.0, 0.0, 0.0);
}

TEST(Volumes, AreRefusedWithoutThePlaceOfAVertex) {
    Mesh torn = Level(5, 1.0);
    // A single NaN is enough: Run accepts no sum that isn't finite.
    torn.GetVertex(14).Position.x = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(VolumeFromElevation::Compute({torn, {0.5}}).ExitCode, VolumeFromElevation::ExitCode::UnexpectedError);
    // Once with a ground coarser than the torn mesh, once with a finer one.
    ExpectCubature({torn, Level(3, 0.0), Up}, Code::UnexpectedError, 0.0, 0.0, 0.0);
    ExpectCubature({torn, Level(7, 0.0), Up}, Code::UnexpectedError, 0.0, 0.0, 0.0);
}

TEST(Volumes, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // The level goes through the same mapping as the corners of the plane below, so that both
        // algorithms cut at the same height.
        const double level = c.At(0, 0, 0.1).z;
        const auto [cut, cutCode] = VolumeFromElevation::Compute({mesh, {level}});
        const Mesh plane = Shapes::Patch(1, 1, [&](double u, double v) { return c.At(20 * u - 10, 20 * v - 10, 0.1); });
        const auto [between, code] = MeshCubature::Compute({plane, mesh, Up});
        if (!c.Succeeds(cutCode == VolumeFromElevation::ExitCode::Success, {"empty"})) {
            // What the cut refuses as empty, the cubature has to refuse as empty too.
            EXPECT_EQ(code, Code::EmptyMesh);
        } else if (mesh.GetTriangleCount() > 2) {
            EXPECT_EQ(code, Code::Success);
            // The plane comes first in the input, so below and above mean the same for both
            // algorithms.
            EXPECT_NEAR(between.VolumeBelow, cut.Volumes[0].first, 1e-6);
            EXPECT_NEAR(between.VolumeAbove, cut.Volumes[0].second, 1e-6);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Analysis
