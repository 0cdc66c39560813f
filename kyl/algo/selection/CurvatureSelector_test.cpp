/*
 * Checks the split by curvature on a sheet whose curved part is known exactly: two flat wings
 * joined by a fold of radius 5. Selections are compared with the geometry through DistanceFromFold
 * and with the marks left in the mesh through Marked. The other tests cover how cleaning yields to
 * the strict and exclusion thresholds, which bad input is refused, and difficult meshes.
 */
#include "kyl/algo/selection/CurvatureSelector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Selection {
namespace {

using namespace Testing;
using Data::ExtraData::CurvatureSelectionExtraData;
using ExitCode = CurvatureSelector::ExitCode;
using List = std::vector<unsigned>;

constexpr double FoldRadius = 5.0, FoldLength = 7.5, Reach = 1.6;

// Flat for 20 units, folded, and flat again. Its vertices lie half a unit apart.
double AlongSheet(double u) { return u * (40 + FoldLength) - 20; }
Mesh FoldedSheet() {
    return Mesh(Shapes::Patch(95, 10, [](double u, double v) {
        // What s has beyond the fold runs along the tangent at the nearer end, backwards where s -
        // inFold is negative. At s = -20 the angle is 0 and x is -20; past the fold the angle
        // stays at 7.5 / 5 = 1.5.
        const double s = AlongSheet(u), inFold = std::clamp(s, 0.0, FoldLength), angle = inFold / FoldRadius;
        return GPointDouble(FoldRadius * std::sin(angle), 5 * v, FoldRadius * (1 - std::cos(angle))) +
               (s - inFold) * GVector3(std::cos(angle), 0, std::sin(angle));
    }));
}

// Along the sheet, for the farthest corner.
double DistanceFromFold(const Triangle& t) {
    double farthest = 0.0;
    for (const MeshVertex* const v : t.Vertex) {
        // A wing is tangent to the fold's cylinder, so Pythagoras gives the way along it: 13 from
        // the axis means sqrt(169 - 25) = 12 from the fold. Within the fold, rounding may make the
        // difference negative, hence the zero.
        const double fromAxis = std::hypot(v->Position.x, v->Position.z - FoldRadius);
        farthest = std::max(farthest, std::sqrt(std::max(0.0, fromAxis * fromAxis - FoldRadius * FoldRadius)));
    }
    return farthest;
}

auto Select(Mesh& mesh, const CurvatureSelector::Input& input) {
    CurvatureSelector::InOut inOut{mesh};
    return CurvatureSelector::Compute(input, inOut);
}

List Marked(const Mesh& mesh) {
    List marked;
    for (const Triangle* const t : mesh.GetTriangles()) {
        const auto* const datum = t->ExtraData.GetExtraData(General::GetFactoryTypeId<CurvatureSelectionExtraData>());
        if (datum && static_cast<const CurvatureSelectionExtraData*>(datum)->IsCurved) marked.push_back(t->TableIndex);
    }
    return marked;
}

TEST(CurvatureSelector, FindsAFoldAndMarksItWhicheverPartIsSelected) {
    Mesh mesh = FoldedSheet();
    for (const bool wantsCurved : {true, false}) {
        const auto [output, code] = Select(mesh, {wantsCurved, Reach, 20.0, 0.7});
        ASSERT_EQ(code, ExitCode::Success);
        const List& curved = wantsCurved ? output.SelectedTriangles : output.UnselectedTriangles;
        EXPECT_EQ(Marked(mesh), curved);
        EXPECT_EQ(output.SelectedTriangles.size() + output.UnselectedTriangles.size(), mesh.GetTriangleCount());
        for (const Triangle* const t : std::as_const(mesh).GetTriangles()) {
            const double distance = DistanceFromFold(*t);
            // Near the fold, neighbourhoods of radius 1.6 mix flat and curved vertices, and
            // cleaning works over another 0.7 * 1.6 = 1.12, so up to 3.2 either answer passes.
            if (distance > 1e-3 && distance <= 2 * Reach) continue;
            ASSERT_EQ(std::ranges::binary_search(curved, t->TableIndex), distance <= 1e-3) << distance;
        }
    }
    Select(mesh, {true, Reach, 1.0});
    EXPECT_EQ(Marked(mesh), List());  // the earlier marks are gone
}

TEST(CurvatureSelector, CleansUnlessTheOtherThresholdsForbidIt) {
    Mesh mesh = FoldedSheet();
    constexpr double WiderThanFold = 5.0;
    // Cleaning works up to 5 * 1.6 = 8 units, more than the fold's length of 7.5, so the fold is
    // dropped as a speck. A strict threshold of 6 keeps it, as its radius is 5.
    EXPECT_EQ(Select(mesh, {true, Reach, 20.0, WiderThanFold}).Output.SelectedTriangles, List());
    const auto strict = Select(mesh, {true, Reach, 20.0, WiderThanFold, 6.0}).Output;
    EXPECT_GE(strict.StrictTriangles.size(), 200u);
    EXPECT_EQ(strict.SelectedTriangles, strict.StrictTriangles);

    // Seen from the flat part the fold is a gap, which cleaning closes unless the exclusion holds
    // it open.
    EXPECT_EQ(Select(mesh, {false, Reach, 20.0, WiderThanFold}).Output.UnselectedTriangles, List());
    const auto excluding = Select(mesh, {false, Reach, 20.0, WiderThanFold, CurvatureSelector::NotUsed, 6.0}).Output;
    EXPECT_GE(excluding.ExcludedTriangles.size(), 150u);
    EXPECT_EQ(excluding.UnselectedTriangles, excluding.ExcludedTriangles);
}

TEST(CurvatureSelector, RefusesThresholdsOnTheWrongSideAndLeavesTheMesh) {
    // The first two inputs have two faults each: a negative radius is reported before a wrong
    // strict threshold, and that before a wrong exclusion threshold.
    const std::pair<CurvatureSelector::Input, ExitCode> cases[] = {
        {{true, -1, 20, 0, 30}, ExitCode::CurvatureError},
        {{true, 1, 20, 0, 30, 10}, ExitCode::InvalidStrictThreshold},
        {{false, 1, 20, 0, 20}, ExitCode::InvalidStrictThreshold},
        {{true, 1, 20, 0, -1, 10}, ExitCode::InvalidExclusionThreshold},
        {{false, 1, 20, 0, -1, 20}, ExitCode::InvalidExclusionThreshold},
        {{true, 1, 20, 0, 20, 20}, ExitCode::Success},
    };
    for (const auto& [input, expected] : cases) {
        // Each case gets a new mesh, or the marks of an earlier success could hide what a failure
        // leaves.
        Mesh mesh(Shapes::Sphere(1));
        EXPECT_EQ(Select(mesh, input).ExitCode, expected);
        EXPECT_EQ(mesh.GetTriangle(0).ExtraData.IsEmpty(), expected != ExitCode::Success);
    }
}

TEST(CurvatureSelector, HardInput) {
    for (auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        mesh.UpdateNormals();
        for (const double radius : {0.0, 2.0}) {
            const auto [output, code] = Select(mesh, {true, radius, 3.0, 1.0});
            EXPECT_EQ(code, ExitCode::Success);
            EXPECT_EQ(output.SelectedTriangles.size() + output.UnselectedTriangles.size(), mesh.GetTriangleCount());
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Selection
