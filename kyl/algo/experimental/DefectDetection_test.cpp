/*
 * Measures meshes whose bumps and dents are known beforehand, and compares the stored Height and
 * InverseMeanResidual, or the vertex values made from them. Detect does the measuring, InfoOf
 * reads the record of one vertex, and ApplyColorsFromDefects turns the records into values. Other
 * cases call the fit or the thresholds directly, without a mesh.
 */
#include "kyl/algo/experimental/DefectDetection.h"

#include <gtest/gtest.h>

#include "kyl/algo/approximation/UVPlane.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Inspections.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Experimental::Analysis {
namespace {

using namespace Testing;
using Data::ExtraData::DefectExtraData;
using Inspections::ValuesOf;
using ExitCode = DefectDetection::ExitCode;

// The normals come first because each fit stands on the vertex's own normal; a vertex without a
// valid one gets (-1, -1). The cases move vertices before they call this.
ExitCode Detect(Mesh& mesh, const DefectDetection::Input& input) {
    mesh.UpdateNormals();
    DefectDetection::InOut edited{mesh};
    return DefectDetection::Compute(input, edited);
}

// Follows the pointer unchecked, so Compute must have succeeded on this mesh before: a refused
// call attaches no record.
DefectDetection::DefectInfo InfoOf(const MeshVertex& v) {
    return static_cast<const DefectExtraData*>(v.ExtraData.GetExtraData(General::GetFactoryTypeId<DefectExtraData>()))
        ->Info;
}

TEST(DefectDetection, FindsOneBumpOnABall) {
    Mesh ball = Shapes::Sphere(3);
    const double edge = ball.ComputeAverageEdgeLength(true);
    // Moves one vertex outwards by one edge length. The surface fitted to its ring then lies below
    // it, hence the expected -edge.
    ball.GetVertex(100).Position *= 1.0 + edge;
    for (const std::uint32_t degree : {2u, 3u}) {
        // The ring reaches from 1.75 to 3.5 edges. Vertices farther off do have the bump in their
        // rings, but it may not lift their heights above the threshold of half an edge.
        ASSERT_EQ(Detect(ball, {3.5 * edge, degree}), ExitCode::Success);
        ApplyColorsFromDefects(ball, 0.5 * edge, 3.0, /*asFlags=*/false);
        Inspections::Values expected(ball.GetVertexCount());
        expected[100] = -edge;
        EXPECT_TRUE(Inspections::AreNear(ValuesOf(ball.Convert()), expected, 0.1 * edge)) << degree;
    }
    ApplyColorsFromDefects(ball, 0.5 * edge, 3.0, /*asFlags=*/true);
    float min = -1.0f, max = -1.0f;
    ball.Convert().GetGradientRange(min, max);
    EXPECT_EQ(std::pair(min, max), std::pair(0.0f, 1.0f));
}

// The heights are compared exactly: each vertex is measured from positions and normals that stay
// as they are, and writes only its own record.
TEST(DefectDetection, IsTheSameOnAnyThreads) {
    const auto [one, eight] = OnOneAndEightThreads([] {
        Mesh sheet = Shapes::Sheet(40, 40, [](double x, double y) { return 0.2 * std::sin(0.1 * x * y); });
        EXPECT_EQ(Detect(sheet, {3.0}), ExitCode::Success);
        Inspections::Values heights;
        for (const MeshVertex* const v : sheet.GetVertices()) heights.push_back(InfoOf(*v).Height);
        return heights;
    });
    EXPECT_EQ(one, eight);
}

TEST(DefectDetection, MeasuresADentAgainstItsRingAlone) {
    // The dent has a rim, which is nearer than half the radius.
    Mesh sheet =
        Shapes::Sheet(10, 10, [](double x, double y) { return std::min(0.0, 0.1 * std::hypot(x - 5, y - 5) - 0.15); });
    // A sheet of 10 by 10 cells has 11 vertices to a row, so 5 * 11 + 5 = 60 is the one at (5, 5),
    // at height -0.15. With radius 4 the ring starts at 2, where the sheet is flat again.
    const MeshVertex& deepest = sheet.GetVertex(60);
    ASSERT_EQ(Detect(sheet, {4.0, 1}), ExitCode::Success);
    EXPECT_NEAR(InfoOf(deepest).Height, 0.15, 1e-6);
    // The ring fits its plane almost exactly, so little more than the tiny starting value of the
    // residuals is left to divide by.
    EXPECT_GT(InfoOf(deepest).InverseMeanResidual, 1e9);

    // No vertex is within 0.5, so the ring is empty and both values are -1. Then |Height| *
    // InverseMeanResidual is -1, which isn't above even a threshold of 0.
    ASSERT_EQ(Detect(sheet, {0.5, 1}), ExitCode::Success);
    EXPECT_EQ(InfoOf(deepest).Height, -1.0);
    EXPECT_FALSE(IsDefect(InfoOf(deepest), 0.0, 0.0));
    ASSERT_EQ(Detect(sheet, {4.0, 4}), ExitCode::Success);
    EXPECT_EQ(InfoOf(deepest).Height, 0.0);
}

// A plane through three vertices fits them without residuals, whatever it tells of the one in the middle.
TEST(DefectDetection, TakesNoExactFitForProof) {
    // Radius 1.2 takes in just the neighbours at distance 1 along the grid. For (1, 0) these are
    // three, one of them the raised corner: their plane would pass about 0.25 above it, without
    // residuals, and count as a defect.
    Mesh sheet = Shapes::Sheet(2, 2, [](double x, double y) { return x + y == 0.0 ? 0.5 : 0.0; });
    ASSERT_EQ(Detect(sheet, {1.2, 1}), ExitCode::Success);
    for (const MeshVertex* const v : sheet.GetVertices()) EXPECT_FALSE(IsDefect(InfoOf(*v), 0.1, 3.0));
}

// As at the corner of a machined part, whose triangles are long: all of the ring lies on one side, and the surface
// through it is 5 high above the vertex.
TEST(DefectDetection, TakesNoHeightFromARingThatDoesNotHoldTheMiddle) {
    // A deque, because the ring holds pointers into it: emplace_back leaves the earlier elements
    // where they are, while a vector could move them.
    std::deque<MeshVertex> vertices;
    std::deque<const MeshVertex*> ring;
    for (const double x : {-0.2, 0.0, 0.2})
        for (const double y : {-1.1, -1.0, -0.9})
            ring.push_back(&vertices.emplace_back(x, y, 5.0 * (y + 1.0) * (y + 1.0)));
    // The farthest vertex, (0.2, -1.1, 0.05), has a squared distance of about 1.25. The height of
    // 5 squared is 25, far more, so the fit is refused.
    EXPECT_EQ(FitDefectInfo<2>(ring, {{}, GVector3::ZDir, GVector3::XDir}).Height, -1.0);
}

// The height is 0.5 and the ratio 0.5 * 8 = 4. Each must be above its threshold, so being equal to
// 0.5 or to 4.0 isn't enough. The sign of the height is kept.
TEST(DefectDetection, NeedsBothThresholdsPassed) {
    const DefectDetection::DefectInfo bump{.InverseMeanResidual = 8.0, .Height = -0.5};
    EXPECT_EQ(GetDefectValue(bump, 0.4, 3.9), -0.5);
    EXPECT_EQ(GetDefectValue(bump, 0.5, 3.9), 0.0);
    EXPECT_EQ(GetDefectValue(bump, 0.4, 4.0), 0.0);
}

TEST(DefectDetection, AttachesNothingWhenItRefuses) {
    Mesh mesh = Shapes::Sheet(2, 2);
    EXPECT_EQ(Detect(mesh, {0.0}), ExitCode::InvalidRadius);
    // The tenth vertex belongs to no triangle, which makes the mesh invalid. Both refusals come
    // before the records are attached, so all 10 vertices get no value.
    mesh.Convert().Vertices.RecordNewElm(new MeshVertex(9.0, 9.0, 9.0));
    EXPECT_EQ(Detect(mesh, {1.0}), ExitCode::InvalidMesh);
    ApplyColorsFromDefects(mesh, 0.0, 0.0, false);
    EXPECT_TRUE(Inspections::AreNear(ValuesOf(mesh.Convert()), Inspections::Values(10, Inspections::None)));
    EXPECT_EQ(mesh.Convert().GetType(), GPolyhedron::RgbColor);
}

TEST(DefectDetection, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        if (!c.Succeeds(Detect(mesh, {c.size, 2}) == ExitCode::Success)) return;
        // Vertices without a fit count as well: their -1 is finite, and the residuals never start
        // at 0.
        for (const MeshVertex* const v : mesh.GetVertices())
            EXPECT_TRUE(std::isfinite(InfoOf(*v).Height) && std::isfinite(InfoOf(*v).InverseMeanResidual));
    });
}

}  // namespace
}  // namespace kyl::Algo::Experimental::Analysis
