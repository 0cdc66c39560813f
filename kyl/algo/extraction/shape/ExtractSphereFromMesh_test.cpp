/*
 * Tests the sphere extraction from three sides: surfaces that are spheres within known bounds,
 * input that must be refused with a certain code, and round shapes that resemble a sphere only in
 * part. Expected values follow from the formulas that build the meshes.
 */
#include "kyl/algo/extraction/shape/ExtractSphereFromMesh.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Extract = ExtractSphereFromMesh;
using Code = Extract::ExitCode;

TEST(ExtractSphereFromMesh, TakesADomeWithoutThePlateAndLeavesNoScratch) {
    const auto height = [](double x, double y) {
        return std::max(std::sqrt(std::max(144.0 - (x - 15) * (x - 15) - (y - 15) * (y - 15), 0.0)) - 5.5, 0.0);
    };
    const Mesh dome = Shapes::Sheet(30, 30, height);
    const auto [output, code] = Extract::Compute({dome, {{15, 15, 7}, {15, 15, 7}}, 0.001, true, true});
    ASSERT_EQ(code, Code::Success);
    ExpectNear(output.Sphere.Center, {15, 15, -5.5}, 1e-4);
    EXPECT_NEAR(output.Sphere.Radius, 12.0, 1e-4);
    // No height is negative, so the product is positive just when all three corners lie above the
    // plate.
    const auto isOnDome = [](const Triangle& t) { return t.Corner(0).z * t.Corner(1).z * t.Corner(2).z > 0.0; };
    std::size_t count = 0;
    for (const Triangle* const t : dome.GetTriangles()) count += isOnDome(*t);
    EXPECT_EQ(output.Triangles.size(), count);
    EXPECT_GT(output.ExtractedCloud.Convert().GetLowerPoint().z, 0.0);
    // The mesh is const to the caller, yet its vertices have a Scratch pointer that must be null
    // again after the run.
    for (const MeshVertex* const v : dome.GetVertices()) ASSERT_EQ(v->Scratch, nullptr);
}

// The first ring covers only a part of the ball near the top, and with noise of 0.001 its sphere
// can miss the far side by more than 0.002. The full triangle count demands that refused vertices
// are tried again after later fits.
TEST(ExtractSphereFromMesh, VerticesThatAnEarlyFitRefusedGetAnotherChance) {
    Random random(4);
    const Mesh ball = Shapes::Mapped(Shapes::Sphere(4), [&](const auto& p) { return p * random.Number(0.999, 1.001); });
    const auto [output, code] = Extract::Compute({ball, {{0, 0, 1}}, 0.002, true});
    EXPECT_EQ(output.Triangles.size(), ball.GetTriangleCount());
    EXPECT_NEAR(output.Sphere.Radius, 1.0, 1e-4);
    EXPECT_NEAR(output.DistWorstPoint, 0.001, 1e-4);
}

TEST(ExtractSphereFromMesh, KeepsWhatIsGiven) {
    const GPointDouble centre(0.01, 0, 0);
    const Mesh ball = Shapes::Sphere(2);
    const auto [output, code] = Extract::Compute({ball, {{0, 0, 1}}, 0.1, false, false, centre, 1.02});
    ExpectNear(output.Sphere.Center, centre);
    EXPECT_EQ(output.Sphere.Radius, 1.02);
    // The vertex at x = 1 is 0.99 from the shifted centre, and 0.99 - 1.02 = -0.03; at x = -1 it
    // is just -0.01.
    EXPECT_NEAR(output.DistWorstPoint, 0.03, 0.001);
}

TEST(ExtractSphereFromMesh, Refusals) {
    const Mesh sheet = Shapes::Sheet(6, 6);
    const std::vector<GPointDouble> seeds{{1.2, 1.5, 0}, {4.2, 1.5, 0}, {2.2, 4.5, 0}};
    // Seeds are missing here too: the mesh is checked first.
    EXPECT_EQ(Extract::Compute({Mesh(), {}}).ExitCode, Code::EmptyMesh);
    EXPECT_EQ(Extract::Compute({sheet, {}}).ExitCode, Code::NoSeedPoints);
    EXPECT_EQ(Extract::Compute({.Mesh = sheet, .SeedPoints = seeds, .Radius = -1.0}).ExitCode, Code::NegativeRadius);
    EXPECT_EQ(Extract::Compute({.Mesh = sheet, .SeedPoints = seeds, .Center = GPointDouble(NAN, 0, 0)}).ExitCode,
              Code::InvalidCenter);
    // One flat seed finds no ring and stays a region of one triangle; three seeds make a region of
    // three, whose corners lie in one plane and fit no sphere.
    EXPECT_EQ(Extract::Compute({sheet, {seeds[0]}}).ExitCode, Code::SeedRegionTooSmall);
    EXPECT_EQ(Extract::Compute({sheet, seeds}).ExitCode, Code::FitFailed);
}

TEST(ExtractSphereFromMesh, OtherRoundFacesAreNoSpheres) {
    // Both rims lie on a sphere of radius sqrt(2 * 2 + 0.5 * 0.5), about 2.06, so the vertices
    // alone would pass. The triangles between them bend one way only.
    EXPECT_EQ(Extract::Compute({Shapes::Cylinder(2.0, 1.0, 36, 1), {{2, 0.1, 0.5}}, 0.001}).ExitCode, Code::FitFailed);
    // At the seed the egg curves with radius 1 along y but 4 along x.
    const Mesh egg = Shapes::Mapped(Shapes::Sphere(3), [](const auto& p) { return GPointDouble(2 * p.x, p.y, p.z); });
    EXPECT_EQ(Extract::Compute({egg, {{0, 0, 1}}, 1e-4}).ExitCode, Code::FitFailed);
}

TEST(ExtractSphereFromMesh, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [output, code] = Extract::Compute({mesh, {c.At(0.3, 0.2, 0.1)}, 0.01 * c.size, true, true});
        // A refusal comes with a default sphere, so the radius tells success as surely as the code
        // does.
        EXPECT_EQ(output.Sphere.Radius > 0.0, code == Code::Success);
        EXPECT_TRUE(IsFinite(output.Sphere.Center));
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
