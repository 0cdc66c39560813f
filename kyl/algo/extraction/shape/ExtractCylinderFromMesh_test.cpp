/*
 * Fits cylinders to generated meshes whose true radius is known, and checks that growth takes the
 * wall but not what borders it. Several tests start from one triangle after another, since the
 * result hangs on the small patch that the first fit gets at the seed. Others offer shapes whose
 * vertices lie on or near some cylinder although their faces are flat; there the fit must fail.
 * The tolerance in each case is chosen against the noise, the rounding or the bend of the shape,
 * so these numbers belong together.
 */
#include "kyl/algo/extraction/shape/ExtractCylinderFromMesh.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Extract = ExtractCylinderFromMesh;
using Code = Extract::ExitCode;
using Mode = Extract::ConstraintMode;

TEST(ExtractCylinderFromMesh, TakesTheWallWithoutItsCaps) {
    const Matrix3x4 motion = Random(5).Motion(1e6);
    for (const int rows : {1, 30}) {
        SCOPED_TRACE(rows);
        const Mesh pin =
            Shapes::Mapped(Shapes::Cylinder(2.0, 10.0, 64, rows), [&](const auto& p) { return motion * p; });
        // The seed lies 0.1 below the rim, so its patch meets the cap at once. The normals there
        // stand at 90 degrees, a cosine of 0, and the patch needs more than 0.9 to cross an edge.
        const auto [output, code] = Extract::Compute({.Mesh = pin,
                                                      .SeedPoints = {motion * GPointDouble(2, 0.1, 9.9)},
                                                      .Tolerance = 0.001,
                                                      .WithExtractedCloud = true,
                                                      .WithCylinderMultiline = true,
                                                      .WithTriangles = true});
        ASSERT_EQ(code, Code::Success);
        EXPECT_NEAR(output.Cylinder.Radius, 2.0, 1e-5);
        EXPECT_NEAR(output.Cylinder.Length, 10.0, 1e-5);
        ExpectNear(output.Cylinder.Center + 5.0 * output.Cylinder.Normal, motion * GPointDouble(0, 0, 5), 1e-4);
        // Two triangles for each of 64 facets in a row: 3840 with 30 rows. The vertices form one
        // ring more than there are rows, 31 * 64 = 1984; a point in the middle of a cap would show
        // up as a surplus.
        EXPECT_EQ(output.Triangles.size(), 128u * rows);
        EXPECT_EQ(output.ExtractedCloud.GetPointCount(), 64u * (rows + 1));
        EXPECT_FALSE(output.CylinderMultiline.IsEmpty());
    }
}

// Their triangles run from corner to corner of the rims, as CAD programs write them.
TEST(ExtractCylinderFromMesh, FlatEndsAreNoPartOfThePin) {
    for (const double length : {1.0, 30.0}) {
        auto [points, triangles] = Shapes::ToArrays(Shapes::Tube(3.0, length, 48, 1));
        // Two fans of 46 triangles close the 48 corners of each rim, wound in opposite ways so
        // that both face outwards. They add no vertices, so the distance to the wall can't keep
        // them out; the angle between normal and spoke has to.
        for (unsigned i = 1; i < 47; ++i) {
            triangles.push_back({0, i + 1, i});
            triangles.push_back({48, 48 + i, 49 + i});
        }
        const Mesh pin = Shapes::FromArrays(points, triangles);
        const std::vector<GPointDouble> onWall{{3, 0.1, 0.5 * length}}, onEnd{{1, 1, length}};
        const auto [output, code] =
            Extract::Compute({.Mesh = pin, .SeedPoints = onWall, .Tolerance = 0.01, .WithTriangles = true});
        EXPECT_EQ(code, Code::Success) << length;
        EXPECT_NEAR(output.Cylinder.Radius, 3.0, 1e-5) << length;
        EXPECT_EQ(output.Triangles.size(), 96u) << length;
        // From here the patch can't cross the rim to the wall, so it holds nothing but flat
        // triangles.
        EXPECT_EQ(Extract::Compute({pin, onEnd, 0.01}).ExitCode, Code::FitFailed) << length;
    }
}

TEST(ExtractCylinderFromMesh, FixedValuesStayAndApproximateOnesAreFitted) {
    const Mesh tube = Shapes::Tube(2.0, 5.0);
    for (const Mode mode : {Mode::Fixed, Mode::Approximate}) {
        // Held at these values, the cylinder misses the tube by at most 0.02 + 0.01 = 0.03, well
        // within 0.1. So the fixed case succeeds too, and the results tell whether the values were
        // kept or fitted.
        const auto [output, code] = Extract::Compute(
            {tube, {{2, 0, 2}}, 0.1, GPointDouble(0.02, 0, 0), GPointDouble(0.02, 0, 1), 2.01, mode, mode, mode});
        ASSERT_EQ(code, Code::Success);
        EXPECT_NEAR(output.Cylinder.Radius, mode == Mode::Fixed ? 2.01 : 2.0, 1e-5);
        EXPECT_NEAR(output.Cylinder.Center.x, mode == Mode::Fixed ? 0.02 : 0.0, 1e-5);
    }
}

// The first fit, to a patch that is small beside the radius, doesn't hold the seed's own triangle.
TEST(ExtractCylinderFromMesh, GrowsFromAPoorFirstFit) {
    // The tube has 128 * 85 * 2 = 21760 triangles about 0.5 wide, and the first fit sees at most 8
    // of them.
    const Mesh tube = Shapes::Tube(10.0, 40.0, 128, 85);
    const GPointDouble seed(10.0 * std::cos(3.641381), 10.0 * std::sin(3.641381), 19.764);
    const auto [output, code] = Extract::Compute({.Mesh = tube, .SeedPoints = {seed}, .Tolerance = 0.005});
    ASSERT_EQ(code, Code::Success);
    EXPECT_NEAR(output.Cylinder.Radius, 10.0, 1e-3);
}

// From some places, the first fit ran across such a low bore.
TEST(ExtractCylinderFromMesh, FindsALowBoreFromAnyOfItsTriangles) {
    const Mesh bore(Shapes::Tube(1.0, 1.0, 36, 1));
    for (unsigned i = 0; i < bore.GetTriangleCount(); ++i) {
        const Triangle& t = bore.GetTriangle(i);
        // The centre of the triangle, away from its edges, so that the seed belongs to this
        // triangle and not to a neighbour.
        const GPointDouble seed = t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
        const auto [output, code] = Extract::Compute({.Mesh = bore, .SeedPoints = {seed}, .Tolerance = 0.02});
        ASSERT_EQ(code, Code::Success) << i;
        EXPECT_NEAR(output.Cylinder.Radius, 1.0, 1e-5);
    }
}

// Seen along the axis, the first fit began with a circle through three points of which two were in one place.
TEST(ExtractCylinderFromMesh, FindsATurnedPinFromAnyOfItsTriangles) {
    Matrix3x4 motion;
    motion.InitRot(GPointDouble(), GVector3(1, 1, 0), 60.0, 1);
    const Mesh pin(Shapes::Mapped(Shapes::Tube(3.0, 8.0, 40, 5), [&](const auto& p) { return motion * p; }));
    for (const Triangle* const t : pin.GetTriangles()) {
        const GPointDouble seed = t->Corner(0) + ((t->Corner(1) - t->Corner(0)) + (t->Corner(2) - t->Corner(0))) / 3.0;
        const auto [output, code] = Extract::Compute({.Mesh = pin, .SeedPoints = {seed}, .Tolerance = 0.001});
        ASSERT_EQ(code, Code::Success) << t->TableIndex;
        EXPECT_NEAR(output.Cylinder.Radius, 3.0, 1e-5);
    }
}

// The normals of the first few triangles tell its axis only roughly.
TEST(ExtractCylinderFromMesh, FindsANoisyRoundingFromNearlyAnyOfItsTriangles) {
    Random random(3);
    // A quarter of a cylinder in 15 strips, each turned by 6 degrees against the next. Shifting
    // the corners by up to 0.02 on triangles about 1 wide tilts their normals by a degree or two,
    // a good part of that turn. Across the wall the shift is at most about 0.028, within the
    // tolerance of 0.05.
    const Mesh rounding(Shapes::Patch(15, 40, [&](double u, double v) {
        const double angle = 0.5 * std::numbers::pi * u;
        return GPointDouble(10.0 * std::cos(angle), 10.0 * std::sin(angle), 40.0 * v) + random.Vector(-0.02, 0.02);
    }));
    int missed = 0;
    for (unsigned i = 0; i < rounding.GetTriangleCount(); i += 8) {
        const Triangle& t = rounding.GetTriangle(i);
        const GPointDouble seed = t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
        missed +=
            Extract::Compute({.Mesh = rounding, .SeedPoints = {seed}, .Tolerance = 0.05}).ExitCode != Code::Success;
    }
    EXPECT_LE(missed, 3);  // of 150
}

// The first patch mustn't reach into the faces.
TEST(ExtractCylinderFromMesh, FindsARoundedEdgeBetweenFlatFaces) {
    constexpr double Radius = 2.0;
    for (const int rows : {1, 20}) {
        const Mesh edge(Shapes::Patch(24, rows, [&](double u, double v) {
            // Columns 6 to 18 turn through 90 degrees in 12 facets of 7.5 degrees; the 6 columns
            // on either side continue flat along the tangents. The last facet meets the flat face
            // at just 3.75 degrees, so the angle doesn't stop the patch there, but its limit of 8
            // triangles does.
            const double step = 24.0 * u, turn = std::clamp(step - 6.0, 0.0, 12.0) * std::numbers::pi / 24.0;
            return GPointDouble(Radius * std::sin(turn) - 2.0 * std::max(6.0 - step, 0.0), 20.0 * v,
                                Radius * std::cos(turn) - 2.0 * std::max(step - 18.0, 0.0));
        }));
        // This is a turn of about 33 degrees, in the fifth of the 12 facets. With one row, 8
        // triangles reach some two facets to each side and stay on the rounding.
        const std::vector<GPointDouble> offMiddle{{Radius * std::cos(1.0), 10.3, Radius * std::sin(1.0)}};
        const auto [output, code] = Extract::Compute({.Mesh = edge, .SeedPoints = offMiddle, .Tolerance = 0.006});
        ASSERT_EQ(code, Code::Success) << rows;
        EXPECT_NEAR(output.Cylinder.Radius, Radius, 1e-6);
    }
}

// It rises by a hundredth of a millimetre, in metres.
TEST(ExtractCylinderFromMesh, FindsASmallShallowWall) {
    const Mesh wall(Shapes::Patch(20, 20, [](double u, double v) {
        const double across = 0.002 * (u - 0.5);
        return GPointDouble(across, 0.002 * v, std::sqrt(0.05 * 0.05 - across * across));
    }));
    // The tolerance is a hundredth of the rise of 1e-5. A fixed limit for flatness that suits
    // larger parts would take this wall for a plane.
    const auto [output, code] = Extract::Compute({wall, {{0, 0.001, 0.05}}, 1e-7});
    ASSERT_EQ(code, Code::Success);
    EXPECT_NEAR(output.Cylinder.Radius, 0.05, 1e-4);
}

TEST(ExtractCylinderFromMesh, Refusals) {
    const Mesh sheet = Shapes::Sheet(10, 10);
    const std::vector<GPointDouble> seeds{{5, 5, 0}};
    EXPECT_EQ(Extract::Compute({.Mesh = sheet, .SeedPoints = seeds, .PointMode = Mode::Fixed}).ExitCode,
              Code::MissingFirstPoint);
    EXPECT_EQ(Extract::Compute({.Mesh = sheet, .SeedPoints = seeds, .AxisMode = Mode::Approximate}).ExitCode,
              Code::MissingAxisPoints);
    EXPECT_EQ(Extract::Compute({.Mesh = sheet, .SeedPoints = seeds, .RadiusMode = Mode::Fixed}).ExitCode,
              Code::ZeroRadius);
    // A patch can't cross the sharp edges of a tetrahedron, so it stays below the two triangles
    // that are needed.
    EXPECT_EQ(Extract::Compute({Shapes::Tetrahedron(), seeds}).ExitCode, Code::SeedRegionTooSmall);
    EXPECT_EQ(Extract::Compute({sheet, seeds, 0.01}).ExitCode, Code::FitFailed);
    Random random;
    const Mesh rough = Shapes::Sheet(20, 20, [&](double, double) { return random.Gaussian(0.002); });
    EXPECT_EQ(Extract::Compute({rough, seeds, 0.01}).ExitCode, Code::FitFailed);
}

TEST(ExtractCylinderFromMesh, AFitBeyondTheToleranceIsNoResult) {
    // With a tolerance above 0, Run also refuses a fit whose standard deviation exceeds it. At the
    // default of 0 that check is skipped.
    EXPECT_EQ(Extract::Compute({Shapes::Sphere(3), {{0, 0, 1}}, 1e-4}).ExitCode, Code::FitFailed);
}

TEST(ExtractCylinderFromMesh, TheRimOfAFlatDiscIsNoCylinder) {
    std::vector<GPointDouble> rim;
    std::vector<unsigned> fan;
    // Twelve corners on the unit circle, so a cylinder of radius 1 across the disc fits them
    // without any deviation. Its triangles give it away: their normals run along the axis, not
    // along the spokes.
    for (unsigned i = 0; i < 12; ++i) rim.emplace_back(std::cos(0.5 * i), std::sin(0.5 * i), 0.0);
    for (unsigned i = 1; i < 11; ++i) fan.insert(fan.end(), {0, i, i + 1});
    EXPECT_EQ(Extract::Compute({Mesh(rim, fan), {{0.1, 0.1, 0}}, 0.001}).ExitCode, Code::FitFailed);
}

// Its four corners lie on a cylinder as soon as they aren't quite level.
TEST(ExtractCylinderFromMesh, AFaceOfTwoTrianglesIsNoCylinder) {
    Random random(1);
    for (int trial = 0; trial < 20; ++trial) {
        const Mesh face = Shapes::Patch(1, 1, [&](double u, double v) {
            return GPointDouble(20.0 * u, 10.0 * v, 0.0) + random.Vector(-1e-3, 1e-3);
        });
        // The tolerance is 50 times the shift of the corners, so distances can't refuse this face.
        // Two triangles are also enough for a seed region, so the refusal has to come from the
        // fit.
        EXPECT_EQ(Extract::Compute({face, {{12, 3, 0}}, 0.05}).ExitCode, Code::FitFailed) << trial;
    }
}

// Far from the origin, floats are coarse. Doubles still tell a shallow wall there.
TEST(ExtractCylinderFromMesh, RoundingBendsNoFlatFace) {
    Random random(1);
    for (int trial = 0; trial < 100; ++trial) {
        GVector3 place = random.Vector(2000.0, 5000.0);
        if (trial % 2) place.y *= 0.001, place.z *= 0.001;  // beside an axis, floats are finer across it than along it
        const GVector3 along = random.Vector(-1.0, 1.0).Normalized(),
                       across = Cross(along, random.Vector(-1.0, 1.0)).Normalized();
        const auto at = [&](double u, double v) {
            const GVector3 p = place + 20.0 * (u - 0.5) * along + 20.0 * (v - 0.5) * across;
            // The way through float is the point of the test: between 2000 and 5000 it moves a
            // coordinate by up to about 0.00024, which gives an exactly flat face a slight bend.
            return GPointDouble(float(p.x), float(p.y), float(p.z));
        };
        EXPECT_EQ(Extract::Compute({Shapes::Patch(2, 1, at), {at(0.1, 0.2)}, 0.05}).ExitCode, Code::FitFailed) << trial;
    }
    // An arc of radius 100 over a width of 20 rises by 0.5, ten times the tolerance. Near 5e6
    // floats are 0.5 apart, but doubles about 1e-9, so this bend is real and must be found.
    const auto onWall = [](double u, double v) {
        return GPointDouble(5e6 + 20.0 * u, 4e5 + 20.0 * v, std::sqrt(1e4 - std::pow(20.0 * u - 10.0, 2)));
    };
    EXPECT_EQ(Extract::Compute({Shapes::Patch(10, 10, onWall), {onWall(0.57, 0.52)}, 0.05}).ExitCode, Code::Success);
    const auto onVault = [](double u, double v) {  // over a round grid, whose places are floats as well
        const double x = std::round(10.0 * u), y = std::round(10.0 * v);
        return GPointDouble(5e6 + 2.0 * x, 4e5 + 2.0 * y, std::sqrt(1e4 - std::pow(2.0 * x - 10.0, 2)) - 100.0);
    };
    EXPECT_EQ(Extract::Compute({Shapes::Patch(10, 10, onVault), {onVault(0.5, 0.5)}, 0.05}).ExitCode, Code::Success);
}

TEST(ExtractCylinderFromMesh, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [output, code] = Extract::Compute({mesh, {c.At(0.3, 0.2, 0.1)}, 0.01 * c.size});
        // A failure returns a default output, so its cylinder stays uninitialised, but its numbers
        // must be finite even then.
        EXPECT_EQ(output.Cylinder.IsInitialized(), code == Code::Success);
        EXPECT_TRUE(IsFinite(output.Cylinder.Center) && std::isfinite(output.Cylinder.Radius));
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
