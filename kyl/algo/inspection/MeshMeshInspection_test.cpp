/*
 * Compares small shapes whose deviations follow from their sizes and places, and checks the values
 * on the vertices of the result. Most tests go through Compute; those that look at the clouds of
 * samples, or set a limit to the angle, use Testing::Inspections::Inspection instead. None is
 * expected where a vertex shall have no value.
 */
#include "kyl/algo/inspection/MeshMeshInspection.h"

#include <algorithm>
#include <cmath>

#include "kyl/testing/Inspections.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Inspection {
namespace {

using namespace Testing::Inspections;
using namespace Testing;
using ExitCode = MeshMeshInspection::ExitCode;

// A square of side 1, level.
Mesh Tile(const GVector3& place) {
    GPolyhedron tile = Shapes::Sheet(1, 1);
    tile += place;
    return tile;
}

// Each face of the inner cube lies 0.1 inside the outer one, so -0.1 must hold right up to the
// edges. The cut leaves six pieces, one for each face.
TEST(MeshMeshInspection, EachFaceGetsItsOwnValuesWhenCutAtSharpEdges) {
    const Mesh inner(Shapes::Cube(2.0, {-1, -1, -1})), outer(Shapes::Cube(2.2, {-1.1, -1.1, -1.1}));
    const auto [output, exitCode] = MeshMeshInspection::Compute({&inner, &outer, 0.0, false, false, true, true});
    ASSERT_EQ(exitCode, ExitCode::Success);
    const GPolyhedron& mesh = output.Mesh.Convert();
    EXPECT_EQ(mesh.GetNumberOfPieces(true), 6);
    // That is over 1600 vertices a face on average, which takes splitting the long edges.
    EXPECT_GT(mesh.Vertices.size(), 6u * 40 * 40);
    EXPECT_TRUE(AreNear(ValuesOf(mesh), Values(mesh.Vertices.size(), -0.1)));
}

TEST(MeshMeshInspection, Options) {
    const Mesh floor(Shapes::Sheet(4, 4)), above = Tile({1.5, 1.5, 1}), below = Tile({1, 1, -1}),
                                           beside = Tile({5, 1, 0});
    Mesh withTurnedTriangles = floor.Clone();  // as files may have it
    // The expected values are the same for both references: neither the sign nor the offset may
    // hang on how a single triangle is turned.
    for (Triangle* const t : withTurnedTriangles.GetTriangles())
        if (t->TableIndex % 3 == 0) t->Invert(0);
    // The floor is at height 0. The offset lifts it towards the tile: 1 - 0.25 = 0.75. The
    // direction {3, 0, 4} has length 5 and climbs 4 / 5 per unit, so a height of 1 takes 1 / 0.8 =
    // 1.25.
    const struct {
        const char* name;
        MeshMeshInspection::Input input;
        double expected;
    } cases[] = {
        {"above", {&above}, 1.0},
        {"below", {&below}, -1.0},
        {"an offset", {.MeasureMesh = &above, .DistanceOffset = 0.25}, 0.75},
        {"too far", {.MeasureMesh = &above, .MaxDistance = 0.9}, None},
        {"beside the border", {.MeasureMesh = &beside, .ExcludeBorders = true}, None},
        {"along a direction", {.MeasureMesh = &above, .Direction = {3, 0, 4}}, 1.25},
        {"and not against it", {.MeasureMesh = &above, .BothDirections = false, .Direction = {3, 0, 4}}, None},
    };
    // Bound by value, as the cases are const and the reference is filled in below.
    for (auto [name, input, expected] : cases) {
        SCOPED_TRACE(name);
        // Without as_const the two pointers would differ in type, and the list couldn't be
        // deduced.
        for (const Mesh* const reference : {&floor, &std::as_const(withTurnedTriangles)}) {
            input.ReferenceMesh = reference;
            const auto [output, exitCode] = MeshMeshInspection::Compute(input);
            ASSERT_EQ(exitCode, ExitCode::Success);
            EXPECT_TRUE(AreNear(ValuesOf(output.Mesh.Convert()), Values(4, expected)));
        }
    }
    // The values belong to the copy; the measured mesh itself must still have none.
    EXPECT_EQ(above.Convert().GetType(), GPolyhedron::NoValue);

    const Mesh empty;
    EXPECT_EQ(MeshMeshInspection::Compute({&empty, &empty}).ExitCode, ExitCode::EmptyMeasureMesh);
    EXPECT_EQ(MeshMeshInspection::Compute({&floor, &empty}).ExitCode, ExitCode::EmptyReferenceMesh);
}

TEST(MeshMeshInspection, TheReferenceGetsValuesWhereItIsCovered) {
    const Mesh floor(Shapes::Sheet(4, 4)), tile = Tile({1.5, 1.5, 2});
    const Mesh shown = MeshMeshInspection::Compute({&tile, &floor, 0.0, true}).Output.Mesh;
    // The floor starts with 5 * 5 = 25 vertices, so more of them show that its edges were split.
    EXPECT_GT(shown.Convert().Vertices.size(), 25u);
    for (const auto* const v : shown.Convert().Vertices) {
        // The larger of the distances in x and y from the centre of the tile: below 0.5 the vertex
        // is under the tile, above it outside. Vertices from 0.35 to 0.65 are left out.
        const double away = std::max(std::abs(v->Position.x - 2.0), std::abs(v->Position.y - 2.0));
        if (std::abs(away - 0.5) < 0.15) continue;  // where triangles are partly covered
        EXPECT_TRUE(AreNear({v->Colour.GetValueFloat()}, {away < 0.5 ? 2.0 : None}));
    }
}

TEST(MeshMeshInspection, ASmallSolidOffItsPlaceShows) {
    const GPolyhedron sheet = Shapes::Sheet(20, 20), cube = Shapes::Box({1, 1, 1}, 1, {5, 5, 2});
    // The cubes have side 1 and are 10 apart in height, which leaves a gap of 9. Samples of the
    // moved cube are thus 9 to 10 above the top of the model's, far more than anything on the
    // sheet.
    const Mesh model(Shapes::Together(sheet, cube)),
        measured(Shapes::Together(sheet, Shapes::Moved(cube, {0.0, 0.0, 10.0})));
    const Mesh shown = MeshMeshInspection::Compute({&measured, &model, 0.0, true}).Output.Mesh;
    std::vector<double> values = ValuesOf(shown.Convert());
    // Vertices without a value must go first, or their None would take part in the maximum.
    std::erase(values, None);
    EXPECT_GT(std::ranges::max(values), 9.0);
}

// The corners of the lid lie on the reference; only samples between them show the pit.
TEST(MeshMeshInspection, SamplesSeeWhatVerticesDont) {
    // Only the middle vertex is lowered, by 0.1. The four corners of the lid touch the pit's, so
    // distances taken at them alone would all be 0; the values expected below come from the
    // samples around each corner.
    const GPolyhedron pit = Shapes::Sheet(2, 2, [](double x, double y) { return x == 1.0 && y == 1.0 ? -0.1 : 0.0; });
    const GPolyhedron lid = Shapes::FromArrays({{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}}, {{0, 1, 2}, {0, 2, 3}});
    PointCloud feet, shifted;
    const auto shown = Testing::Inspections::Inspection{.Feet = &feet, .Shifted = &shifted}.Run<GPolyhedron>(
        pit, lid, CompareMode_OnCompared);
    ASSERT_TRUE(shown);
    EXPECT_TRUE(AreNear(ValuesOf(*shown), Values(4, 0.025), 0.015));
    // The reference is 2 wide and a step is a 200th of it, hence more than 200 samples each way.
    EXPECT_GT(feet.GetPointCount(), 200u * 200u);
    EXPECT_EQ(feet.GetPointCount(), shifted.GetPointCount());
    EXPECT_NEAR(feet.Convert().GetLowerPoint().z, -0.1, 0.002);
    EXPECT_NEAR(std::ranges::max(ValuesOf(shifted.Convert())), 0.1, 0.002);
    EXPECT_NEAR(shifted.Convert().GetValMax(), 0.1, 0.002);
    EXPECT_GE(std::ranges::count(ValuesOf(feet.Convert()), 2.0), 4);
}

// In even steps, the floor would get 40,000 million samples.
TEST(MeshMeshInspection, AHugeMeshIsSampledDenselyOnlyNearTheReference) {
    const GPolyhedron tile = Shapes::Sheet(1, 1);
    const GPolyhedron floor = Shapes::FromArrays(
        {{-500, -500, 0.1}, {500, -500, 0.1}, {500, 500, 0.1}, {-500, 500, 0.1}}, {{0, 1, 2}, {0, 2, 3}});
    PointCloud shifted;
    const auto shown =
        Testing::Inspections::Inspection{.Shifted = &shifted}.Run<GPolyhedron>(tile, floor, CompareMode_OnCompared);
    ASSERT_TRUE(shown);
    EXPECT_LT(shifted.GetPointCount(), 1'000'000u);
    // Only samples right above the tile are 0.1 away. Beside it the distance grows, and some
    // 0.0014 past the edge it is already 1e-5 more.
    const auto isOverTile = [](double value) { return std::abs(value - 0.1) < 1e-5; };
    EXPECT_GT(std::ranges::count_if(ValuesOf(shifted.Convert()), isOverTile), 200 * 200);
    // The crowd near the tile doesn't outweigh the rest, which lies 383 away on average.
    for (const double value : ValuesOf(*shown)) EXPECT_NEAR(std::abs(value), 400.0, 70.0);
}

TEST(MeshMeshInspection, SmallPartsKeepTheirSmallDeviations) {
    ExpectSameWhenSmall(Shapes::Sphere(3), [](const Mesh& ball, double unit) {
        const Mesh moved(Shapes::Moved(ball.Convert(), {0.001 * unit, 0.0, 0.0}));
        const auto [output, code] = MeshMeshInspection::Compute({.MeasureMesh = &moved, .ReferenceMesh = &ball});
        // Each value goes into the x of a point, the form in which ExpectSameWhenSmall gets its
        // results. The shift grows with the unit, so the deviations keep their proportion to the
        // ball.
        std::vector<GPointDouble> values;
        for (const MeshVertex* const v : output.Mesh.GetVertices())
            values.push_back({v->Colour.GetValueFloat(), 0.0, 0.0});
        return values;
    });
}

// A moved part's walls slide along their own places, where the direction meets everything and nothing.
TEST(MeshMeshInspection, WallsAlongTheDirectionTellNoDistance) {
    // A shelf with a wall hanging from its edge: u = 0.25 gives x = 5 at height 0, u = 0.75 gives
    // x = 10 at height -5. The wall runs along the direction of measuring.
    const auto bracket = [](double u, double v) {
        return GPointDouble(std::min(20.0 * u, 10.0), 10.0 * v, std::min(10.0 - 20.0 * u, 0.0));
    };
    for (const GPolyhedron& part : {Shapes::Patch(20, 4, bracket), Shapes::Box({30.0, 20.0, 1.0}, 4)}) {
        const Mesh reference{GPolyhedron(part)}, moved(Shapes::Moved(part, {0.0, 0.0, 0.25}));
        const auto [output, code] = MeshMeshInspection::Compute(
            {.MeasureMesh = &moved, .ReferenceMesh = &reference, .Direction = GVector3::ZDir});
        ASSERT_EQ(code, ExitCode::Success);
        int count = 0;
        for (const double value : ValuesOf(output.Mesh.Convert())) {
            // None is a large number, so this passes over vertices without a value. The others may
            // not exceed the shift of 0.25, and more than 20 must show all of it.
            if (value > 0.5 * None) continue;
            EXPECT_LE(std::abs(value), 0.2501);
            count += std::abs(value) > 0.2499;
        }
        EXPECT_GT(count, 20);
    }
}

TEST(MeshMeshInspection, TheAngleLimitPassesOverTheFarSide) {
    const GPolyhedron cube = Shapes::Cube(9.0, {-4, -4, 0});
    const Testing::Inspections::Inspection limited{.Mask = ProjMask_UseMaxCos, .MinCosine = 0.5};
    // The bottom of the cube is only 1 below the sheet but faces the other way, so its cosine is
    // -1 and it is passed over. The top, at 9, is 8 away, and the sheet is inside: -8.
    const auto shown = limited.Run<GPolyhedron>(cube, Tile({0, 0, 1}).Convert(), CompareMode_OnCompared);
    EXPECT_TRUE(AreNear(ValuesOf(*shown), Values(4, -8.0)));

    // No cosine along a direction: the side that faces the sheet, which here is the farther one.
    const Testing::Inspections::Inspection along{
        .Mask = ProjMask_UseMaxCos, .Direction = GVector3::ZDir, .MinCosine = 2.0};
    // From height -1 the bottom is 1 away and the top 10, so -10 means the top. No cosine reaches
    // 2.0; a limit that applied here would leave no values.
    const auto top = along.Run<GPolyhedron>(cube, Tile({0, 0, -1}).Convert(), CompareMode_OnCompared);
    EXPECT_TRUE(AreNear(ValuesOf(*top), Values(4, -10.0)));
}

}  // namespace
}  // namespace kyl::Algo::Inspection
