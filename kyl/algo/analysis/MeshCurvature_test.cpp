/*
 * Curvatures are checked on shapes where they are known beforehand, such as a sphere, a tube and a
 * valley. Measure renews the normals before it computes; tests that set or remove normals
 * themselves call Compute directly. Further tests turn to refused input, to difficult meshes,
 * where only general rules can be checked, and to the colours made from curvatures.
 */
#include "kyl/algo/analysis/MeshCurvature.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/algo/analysis/ApplyColorsFromCurvature.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Analysis {
namespace {

using namespace Testing;
using ExitCode = MeshCurvature::ExitCode;
using Curvatures = std::deque<MeshCurvature::VertexCurvature>;

// Changes the mesh: UpdateNormals replaces normals set by hand. With radius 0 the default ring of
// five edges is the neighbourhood.
Curvatures Measure(Mesh& mesh, double radius) {
    mesh.UpdateNormals();
    const auto [output, code] = MeshCurvature::Compute({.Mesh = mesh, .SelectionRadius = radius});
    EXPECT_EQ(code, ExitCode::Success);
    EXPECT_EQ(output.Curvatures.size(), mesh.GetVertexCount());
    return output.Curvatures;
}

TEST(MeshCurvature, IsThatOfASphereAtAnySizeAndPlace) {
    const std::pair<double, GVector3> spheres[] = {{1e-3, {}}, {50.0, GVector3(HardInput::MapOrigin)}};
    for (const auto& [radius, shift] : spheres) {
        Mesh mesh(Shapes::Moved(Shapes::Sphere(3, radius), shift));
        for (const MeshCurvature::VertexCurvature& c : Measure(mesh, 0.3 * radius)) {
            ASSERT_NEAR(c.MaxCurvature * radius, -1.0, 0.03);
            ASSERT_NEAR(c.MinCurvature * radius, -1.0, 0.03);
        }
    }
}

TEST(MeshCurvature, FindsTheAxisOfATubeFromOutsideAndFromInside) {
    for (const bool isInside : {false, true}) {
        for (const double radius : {0.0, 0.3}) {
            Mesh mesh(Shapes::Tube(2.0, 1.0, 120, 6));
            if (isInside) mesh.FlipTriangleRotation(true, false);
            const Curvatures curvatures = Measure(mesh, radius);
            for (const MeshVertex* const v : std::as_const(mesh).GetVertices()) {
                if (std::abs(v->Position.z - 0.5) > 0.2) continue;
                const MeshCurvature::VertexCurvature& c = curvatures[v->TableIndex];
                // Around the tube the curvature has the size 1 / 2, along it 0. Seen from outside
                // the pair is 0 and -0.5, so the axis goes with the maximum; with the normals
                // turned inwards it is 0.5 and 0, and the axis goes with the minimum.
                ASSERT_NEAR(c.MaxCurvature, isInside ? 0.5 : 0.0, 0.02);
                ASSERT_NEAR(c.MinCurvature, isInside ? 0.0 : -0.5, 0.02);
                ASSERT_NEAR(std::abs((isInside ? c.MinDirection : c.MaxDirection).z), 1.0, 1e-3);
                ExpectNear(Cross(c.MaxDirection, c.MinDirection), v->GetCompressedNormal(), 1e-6);
            }
        }
    }
}

// Without the tip, the vertices around a rim vertex would lie on one circle, which fits many surfaces.
TEST(MeshCurvature, IsTheSameAllAroundAConeOfManySlivers) {
    // More than the 500 triangles from which CurvatureAt takes a vertex for crowded: the tip, with
    // 600, counts as a neighbour, but no ring passes it. The normals alone wouldn't stop the
    // rings, as those of opposite rim vertices have a dot product of about 0.6.
    constexpr unsigned Count = 600;
    std::vector<GPointDouble> points{{0, 0, 0.5}};
    std::vector<Shapes::Corners> triangles;
    for (unsigned i = 0; i < Count; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / Count;
        points.emplace_back(std::cos(angle), std::sin(angle), 0.0);
        triangles.push_back({0, i + 1, (i + 1) % Count + 1});
    }
    Mesh cone(Shapes::FromArrays(points, triangles));
    const Curvatures curvatures = Measure(cone, 0.0);
    for (unsigned i = 2; i <= Count; ++i)
        ASSERT_NEAR(curvatures[i].MinCurvature, curvatures[1].MinCurvature, 0.05) << i;
}

TEST(MeshCurvature, KeepsTheDirectionsOfAValleyThatRunsAlongTheGrid) {
    Mesh mesh(Shapes::Sheet(10, 10, [](double x, double) { return (x - 5) * (x - 5) / 16; }));
    // Upright normals are exact at the bottom, x = 5, the only line checked. There the second
    // derivative of the height is 2 / 16 = 0.125, positive as the valley bends towards its normal.
    for (MeshVertex* const v : mesh.GetVertices()) v->SetCompressedNormal(GVector3(0, 0, 1), 0);
    const Curvatures curvatures = MeshCurvature::Compute({.Mesh = mesh, .SelectionRadius = 2.1}).Output.Curvatures;
    for (const MeshVertex* const v : std::as_const(mesh).GetVertices()) {
        if (v->Position.x != 5 || std::abs(v->Position.y - 5) > 3) continue;
        EXPECT_NEAR(curvatures[v->TableIndex].MaxCurvature, 0.125, 1e-12);
        EXPECT_NEAR(std::abs(curvatures[v->TableIndex].MaxDirection.x), 1.0, 1e-12);
    }
}

TEST(MeshCurvature, IsZeroOnAPlaneAndUndefinedWithoutNormalsOrNeighbours) {
    Mesh sheet(Shapes::Sheet(6, 6));
    for (const MeshCurvature::VertexCurvature& c : Measure(sheet, 0.0)) {
        EXPECT_EQ(c.MaxCurvature, 0.0);
        ExpectNear(c.MaxDirection, GVector3());
    }
    // Within 1.1 a vertex has at most its four neighbours along the grid lines, as the diagonal
    // ones are 1.41 away; a fit needs five.
    for (const MeshCurvature::VertexCurvature& c : Measure(sheet, 1.1)) EXPECT_FALSE(c.IsDefined());
    // Without a normal, no other vertex passes the comparison of normals, so there are no
    // neighbours to fit. Measure would bring the normal back.
    sheet.GetVertex(20).ResetCompressedNormal();
    EXPECT_FALSE(MeshCurvature::Compute({sheet}).Output.Curvatures[20].IsDefined());
}

// Its faces meet at right angles, where rounding mustn't choose the neighbours.
TEST(MeshCurvature, ABoxIsFlatInAnyPose) {
    for (unsigned seed = 0; seed < 5; ++seed) {
        const Matrix3x4 motion = Random(seed).Motion();
        Mesh box(Shapes::Mapped(Shapes::GriddedCube(6), [&](const GPointDouble& p) { return motion * p; }));
        box.UpdateNormals();
        const Curvatures curvatures = MeshCurvature::Compute({.Mesh = box, .SelectionRadius = 0.5}).Output.Curvatures;
        // Each of the six faces has 5 × 5 vertices inside, whose neighbours all lie in its plane
        // once the other faces are refused. Vertices on edges and corners have slanted normals and
        // see the surface bend.
        EXPECT_EQ(std::ranges::count_if(curvatures, [](const auto& c) { return std::abs(c.MinCurvature) < 0.02; }),
                  6 * 5 * 5);
    }
}

TEST(MeshCurvature, RefusesBadInput) {
    const Mesh mesh(Shapes::Sheet(3, 3)),
        loose(Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {5, 5, 5}}, {{0, 1, 2}}));
    EXPECT_EQ(MeshCurvature::Compute({mesh, 0, 0.0}).ExitCode, ExitCode::NoNeighborhood);
    EXPECT_EQ(MeshCurvature::Compute({mesh, 4, 0.0}).ExitCode, ExitCode::RingSizeTooSmall);
    EXPECT_EQ(MeshCurvature::Compute({mesh, 5, -1.0}).ExitCode, ExitCode::NegativeSelectionRadius);
    // With a radius the ring size isn't looked at, so 0 is accepted.
    EXPECT_EQ(MeshCurvature::Compute({mesh, 0, 2.0}).ExitCode, ExitCode::Success);
    EXPECT_EQ(MeshCurvature::Compute({loose}).ExitCode, ExitCode::InvalidMesh);

    const HandledExceptions handled;
    StoppingGauge gauge;
    EXPECT_EQ(MeshCurvature::Compute({.Mesh = mesh, .ProgressBar = &gauge}).ExitCode, ExitCode::UnexpectedError);
}

TEST(MeshCurvature, HardInput) {
    for (auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        const Curvatures curvatures = Measure(mesh, 0.0);
        // Undefined is a finite number and the same for both, so vertices without a result pass
        // too.
        for (const MeshCurvature::VertexCurvature& c : curvatures)
            EXPECT_TRUE(std::isfinite(c.MaxCurvature) && c.MinCurvature <= c.MaxCurvature);
        ApplyColorsFromCurvature(mesh, curvatures, CurvatureType::MinimumRadius);
    }
}

TEST(ApplyColorsFromCurvature, StoresEachMeasureAndRangesOverTheFiniteOnes) {
    Mesh mesh(Shapes::Tetrahedron());
    const Curvatures curvatures{{0.5, -0.25}, {0.5, -0.25}, {0.0, 0.0}, {}};
    const float root = std::sqrt(0.125f);
    // For 0.5 and -0.25, the mean is 0.125, the product -0.125, and root the square root of the
    // product's size; 2, 8 and 1 / root are the reciprocals of 0.5, 0.125 and root.
    const float values[] = {0.5f, -0.25f, 0.5f, 0.125f, -0.125f, root, 2.0f, 8.0f, 1 / root, 0.125f};
    for (unsigned type = 0; type < std::size(values); ++type) {
        SCOPED_TRACE(type);
        ApplyColorsFromCurvature(mesh, curvatures, CurvatureType(type));
        EXPECT_FLOAT_EQ(mesh.GetVertex(0).Colour.GetValueFloat(), values[type]);
        EXPECT_EQ(mesh.GetVertex(3).Colour.GetValueFloat(), 2e37f);
        float min = 0.0f, max = 0.0f;
        ASSERT_EQ(mesh.Convert().GetGradientRange(min, max), 0);
        // The flat vertex brings 0 into the range, so type 1 has -0.25 to 0. For types 6 to 8 it
        // drops out, and type 7 ranges from 8 to 8.
        const float ofPlane = type >= 6 && type <= 8 ? values[type] : 0.0f;  // its radii are infinite
        EXPECT_FLOAT_EQ(min, std::min(values[type], ofPlane));
        EXPECT_FLOAT_EQ(max, std::max(values[type], ofPlane));
    }
    ApplyColorsFromCurvature(mesh, Curvatures(4), CurvatureType::Mean);
    EXPECT_EQ(mesh.Convert().GetType(), GPolyhedron::RgbColor);
}

}  // namespace
}  // namespace kyl::Algo::Analysis
