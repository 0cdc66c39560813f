/*
 * Samples spheres, a cube and difficult meshes, and checks where the points lie, how many there
 * are, which normals they carry and which exit code comes back. Most checks go through Sampled,
 * which expects success and returns the plain points; tests of failures call Compute themselves.
 * Inputs are often written by position: mesh, step, mode, normals, vertices, limit. The last test
 * is about the suggested parameters of a cloud instead.
 */
#include "kyl/algo/toolbox/mesh/SampleMesh.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/toolbox/mesh/SuggestedParameters.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshToolbox {
namespace {

using namespace Testing;
using ExitCode = SampleMesh::ExitCode;

std::vector<GPointDouble> Sampled(const SampleMesh::Input& input) {
    const auto [cloud, code] = SampleMesh::Compute(input);
    EXPECT_EQ(code, ExitCode::Success);
    std::vector<GPointDouble> points;
    for (const GPointDouble& p : cloud) points.push_back(p);
    return points;
}

TEST(SampleMesh, CoversASphereEvenlyWithinTheCap) {
    const Mesh sphere(Shapes::Sphere(1));  // 42 vertices
    // The step of 0.002 is fifty times finer than 0.1 and would give some 2500 times as many
    // points, so the limit of 1000 forces them to be thinned out.
    const struct {
        double step;
        std::optional<std::uint64_t> cap;
        bool withVertices;
    } cases[] = {{0.1, {}, false}, {0.1, {}, true}, {0.002, 1000, false}, {0.002, 1000, true}};
    for (const auto& [step, cap, withVertices] : cases) {
        SCOPED_TRACE(std::to_string(step) + (withVertices ? " with vertices" : ""));
        const std::vector<GPointDouble> points = Sampled(
            {.SourceMesh = sphere, .SamplingStep = step, .IncludeVertices = withVertices, .MaxPointCount = cap});
        ASSERT_GT(points.size(), 800u);
        EXPECT_LE(points.size(), cap.value_or(3000));
        EXPECT_LT(FarthestFrom(sphere, points), 1e-6);
        // Vertices come first and in the order of the mesh, even when the samples behind them were
        // thinned out.
        for (std::uint32_t i = 0; withVertices && i < 42; ++i)
            ExpectNear(points[i], sphere.GetVertex(i).Position, 1e-6);
        double inOctant[8] = {};
        for (const GPointDouble& p : points) {  // about tilted axes, since many points lie in the planes of the others
            const GPointDouble q(p.x + 0.01 * p.y, p.y + 0.01 * p.z, p.z + 0.01 * p.x);
            // One bit for each axis: signs of +, - and + give octant 1 + 0 + 4 = 5. Each octant
            // should hold an eighth of the points, between 10 and 15 percent.
            ++inOctant[(q.x > 0) + 2 * (q.y > 0) + 4 * (q.z > 0)];
        }
        for (const double count : inOctant) EXPECT_NEAR(count / double(points.size()), 0.125, 0.025);
    }
    // One below the 42 vertices gives an empty cloud, exactly 42 gives the vertices alone, and 43
    // leaves room for a single sample.
    for (const auto& [cap, count] : {std::pair(41u, 0u), {42, 42}, {43, 43}})
        EXPECT_EQ(Sampled({sphere, 0.1, {}, false, true, cap}).size(), count);
}

TEST(SampleMesh, FollowsNormalsAsAskedAndGivesThem) {
    using Data::ExtraData::CloudNormalExtraData;
    using Mode = SampleMesh::Mode;
    Mesh sphere(Shapes::Sphere(1));
    // Points on the flat triangles have almost no distance from the mesh, so more than 0.01 shows
    // that they lie on the smooth patches.
    const auto bulges = [&](Mode mode) { return FarthestFrom(sphere, Sampled({sphere, 0.2, mode})) > 0.01; };
    // Must run before UpdateNormals, while the vertices still lack normals. Flat mode doesn't
    // help, as included vertices bring their own.
    EXPECT_EQ(SampleMesh::Compute({sphere, 0.2, Mode::Flat, true, true}).ExitCode, ExitCode::MissingNormal);
    sphere.UpdateNormals();
    // UpdateNormals gives normals that don't count as exact, so this mode still samples the flat
    // triangles. Once the loop below has set exact ones, it follows them.
    EXPECT_FALSE(bulges(Mode::SmoothIfExactNormals));
    EXPECT_TRUE(bulges(Mode::SmoothIfAnyNormals));
    for (MeshVertex* const v : sphere.GetVertices())
        v->SetCompressedNormal(v->Position - GPointDouble(), MeshVertex::NormalKind::Exact);
    EXPECT_TRUE(bulges(Mode::SmoothIfExactNormals));
    EXPECT_FALSE(bulges(Mode::Flat));

    const auto [cloud, code] = SampleMesh::Compute({sphere, 0.05, Mode::Flat, true, true, 300});
    ASSERT_EQ(code, ExitCode::Success);
    // Vertices and samples are gathered in separate clouds, so this also checks that joining them
    // keeps the normals of both.
    ASSERT_TRUE(cloud.IsExtraDataDefinedOnAllPoints(General::GetFactoryTypeId<CloudNormalExtraData>()));
    namespace Component = Data::Cloud::Component;
    for (const auto [p, stored] : Data::Cloud::CloudRange(cloud.Convert(), Component::Coordinate(),
                                                          Component::ReadExtraData<CloudNormalExtraData>())) {
        GVector3 normal;
        stored.VectorGet(normal);
        // The sphere lies around the origin, so p seen from there points outwards; a normal turned
        // inwards would give a negative product.
        EXPECT_GT(Dot(normal, p - GPointDouble()), 0.9);
    }
}

TEST(SampleMesh, UnfitAndHardInput) {
    const Mesh cube(Shapes::Cube());
    EXPECT_EQ(SampleMesh::Compute({cube, 0.0}).ExitCode, ExitCode::InvalidStep);
    // NaN fails every comparison, so a check for step <= 0 would let it through.
    EXPECT_EQ(SampleMesh::Compute({cube, std::nan("")}).ExitCode, ExitCode::InvalidStep);
    EXPECT_EQ(SampleMesh::Compute({cube, 1.0, {}, false, false, 0}).ExitCode, ExitCode::ZeroMaxPointCount);
    EXPECT_EQ(SampleMesh::Compute({cube, 1.0, SampleMesh::Mode(3)}).ExitCode, ExitCode::InvalidSamplingMode);
    for (const auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        const std::vector<GPointDouble> points = Sampled({mesh, 0.4, {}, false, true});
        // With the vertices included, even a mesh whose triangles are all too small for the step
        // gives points.
        EXPECT_EQ(points.empty(), mesh.IsEmpty());
        EXPECT_LT(FarthestFrom(mesh, points), 1e-5);
    }
}

TEST(SuggestedParameters, FitTheSpacingOfAPlane) {
    PointCloud cloud;
    EXPECT_EQ(ComputeSuggestedParameters(cloud).FineGridSize, 0.0);
    // Fills a plane of 200 by 200 points row by row, one unit apart. A square with side sqrt(20)
    // covers about 20 of them.
    for (int i = 0; i < 200 * 200; ++i) cloud.AddPoint(GPointDouble(i % 200, i / 200, 0.0));
    const ComputedParameters suggested = ComputeSuggestedParameters(cloud);
    EXPECT_NEAR(suggested.FineGridSize, std::sqrt(20.0), 1.0);  // too few points for cubes of fewer than 20
    EXPECT_EQ(suggested.CoarseGridSizeX3, 3.0 * suggested.FineGridSize);
    EXPECT_NEAR(suggested.MeanDistance, 1.0, 0.5);
}

}  // namespace
}  // namespace kyl::Algo::MeshToolbox
