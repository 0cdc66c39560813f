#include "kyl/data/surface/query/ProjectPointOnMesh.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMeshDetails.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Projection {
namespace {

using namespace Testing;
using ExitCode = ProjectPointOnMesh::ExitCode;
using Input = ProjectPointOnMesh::Input;

Mesh WithOctree(const Mesh& mesh) {
    Mesh copy = mesh.Clone();
    copy.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return copy;
}

TEST(ProjectPointOnMesh, OnACube) {
    Graphics::GCompSelClippingPlane lowerHalfHidden;
    lowerHalfHidden.AddPlane({0, 0, 0.5}, {0, 0, -1});
    const std::vector one{&lowerHalfHidden}, two{&lowerHalfHidden, &lowerHalfHidden};
    const GVector3 up(0, 0, 3);
    const auto line = [&](Input& in) { in.ProjDirection = up; };
    const auto ray = [&](Input& in) { line(in), in.ConsiderThePointToProjectAsTheOriginOfProjDir = true; };
    const auto bothWays = [&](Input& in) { ray(in), in.ConsiderProjDirAsUnsignedDirection = true; };
    const GPointDouble inside(0.4, 0.45, 0.2), top(0.4, 0.45, 1), bottom(0.4, 0.45, 0);
    const struct {
        const char* name;
        GPointDouble point;
        std::function<void(Input&)> set;
        std::optional<GPointDouble> foot;
        GVector3 normal = {};
    } cases[] = {
        {"face", inside, {}, bottom, {0, 0, -1}},
        {"edge, more over the top", {1.1, 0.5, 2}, {}, GPointDouble(1, 0.5, 1), {0, 0, 1}},
        {"edge, more beside", {2, 0.5, 1.1}, {}, GPointDouble(1, 0.5, 1), {1, 0, 0}},
        {"corner", {1.1, 3, 1.2}, {}, GPointDouble(1, 1, 1), {0, 1, 0}},
        {"facing the scanner",
         inside,
         [&](Input& in) { in.PointScanDir = up, in.MaxAngleWithScanningDirection = Unit::Radian{0.1}; },
         top,
         {0, 0, 1}},
        {"the previous point is the nearest",
         {0.4, 0.45, 77.7},
         [&](Input& in) { in.PreviousPoint = top; },
         top,
         {0, 0, 1}},
        {"nothing within the previous point", inside, [&](Input& in) { in.PreviousPoint = inside; }, {}},
        {"line", {0.4, 0.45, 5}, line, bottom, {0, 0, -1}},
        {"line that misses", {2, 0.45, 5}, line, {}},
        {"ray", inside, ray, top, {0, 0, 1}},
        {"ray that leaves", {0.4, 0.45, 5}, ray, {}},
        {"both ways, behind", inside, bothWays, bottom, {0, 0, -1}},
        {"both ways, ahead", {0.4, 0.45, 0.9}, bothWays, top, {0, 0, 1}},
        {"line facing the scanner", inside, [&](Input& in) { line(in), in.PointScanDir = up; }, top, {0, 0, 1}},
        {"ray that ends early",
         inside,
         [&](Input& in) { ray(in), in.PreviousPoint = GPointDouble(0.4, 0.45, 0.7); },
         {}},
        {"clipped", inside, [&](Input& in) { line(in), in.ClippingPlanes = &one; }, top, {0, 0, 1}},
        {"two sets of planes", inside, [&](Input& in) { line(in), in.ClippingPlanes = &two; }, bottom, {0, 0, -1}},
    };
    const Mesh plain(Shapes::Cube());
    for (const Mesh& mesh : {plain, WithOctree(plain)}) {
        for (const auto& [name, point, set, foot, normal] : cases) {
            SCOPED_TRACE(name);
            Input input{mesh, point};
            if (set) set(input);
            const auto [output, code] = ProjectPointOnMesh::Compute(input);
            ASSERT_EQ(code, foot ? ExitCode::Success : ExitCode::NoProjection);
            if (!foot) continue;
            EXPECT_LT((output.ProjectedPoint - *foot).Length(), 1e-12);
            EXPECT_NEAR(Dot(output.ProjectionTriangle->GetNormal(1), normal), 1.0, 1e-12);
        }
    }
}

TEST(ProjectPointOnMesh, OctreeAndScanAgree) {
    const Mesh plain(Shapes::Torus(2.0, 0.5, 72, 40)), indexed = WithOctree(plain);
    Random random(1);
    std::uniform_real_distribution<double> real(-3.0, 3.0);
    int hits = 0;
    for (int i = 0; i < 400; ++i) {
        const GPointDouble p{real(random), real(random), real(random) / 3};
        const GVector3 direction{i % 5 ? real(random) : 0.0, real(random), real(random)};
        const auto project = [&](const Mesh& mesh) {
            Input input{mesh, p};
            if (i % 4 > 0) input.ProjDirection = direction;
            input.ConsiderThePointToProjectAsTheOriginOfProjDir = i % 4 > 1;
            input.ConsiderProjDirAsUnsignedDirection = i % 4 > 2;
            return ProjectPointOnMesh::Compute(input);
        };
        const auto [slow, slowCode] = project(plain);
        const auto [fast, fastCode] = project(indexed);
        ASSERT_EQ(slowCode, fastCode) << i;
        EXPECT_LT((slow.ProjectedPoint - fast.ProjectedPoint).Length(), 1e-9) << i;
        hits += slowCode == ExitCode::Success;
    }
    EXPECT_GT(hits, 200);
}

// In metres, the edges at the ends of slivers are shorter than the absolute accuracy.
TEST(ProjectPointOnMesh, FeetOnEdgesOfAnyLength) {
    ExpectSameWhenSmall(Shapes::Cylinder(1.0, 1.0, 400, 1), [](const Mesh& part, double unit) {
        std::vector<GPointDouble> feet;
        for (int i = 0; i < 100; ++i) {
            const GPointDouble p(1.5 * unit * std::cos(i), 1.5 * unit * std::sin(i), -0.1 * unit);
            feet.push_back(ProjectPointOnMesh::Compute({part, p}).Output.ProjectedPoint);
        }
        return feet;
    });
}

TEST(ProjectPointOnMesh, PatchesFollowTheSphere) {
    for (const unsigned kind : {0u, 1u}) {
        Mesh sphere(Shapes::Sphere(2));
        for (auto* v : sphere.GetVertices()) v->SetCompressedNormal(GVector3(v->Position), kind);
        const auto worstError = [&](bool exact, bool calculated) {
            double worst = 0.0;
            for (int i = 0; i < 100; ++i) {
                const GPointDouble p(1.5 * std::cos(i), 1.5 * std::sin(i), std::sin(0.37 * i));
                const GPointDouble foot =
                    ProjectPointOnMesh::Compute({sphere, p, {}, false, exact, calculated}).Output.ProjectedPoint;
                worst = std::max(worst, std::abs(GVector3(foot).Length() - 1.0));
            }
            return worst;
        };
        EXPECT_LT(worstError(kind == 0, kind != 0), 0.002);
        EXPECT_GT(worstError(kind != 0, kind == 0), 0.01) << "the other switch leaves the triangles flat";
    }
    EXPECT_EQ(Details::GetExitEdgeFromBarycentric(-0.2, 0.6, 0.6), 1);
    EXPECT_EQ(Details::GetExitEdgeFromBarycentric(0.6, 0.6, -0.2), 0);
    EXPECT_EQ(Details::GetExitEdgeFromBarycentric(0.5, 0.5, 0.0), -1);
}

TEST(ProjectPointOnMesh, UnfitInput) {
    const Mesh cube(Shapes::Cube()), empty;
    const GPointDouble p, nowhere(NAN, 0, 0);
    const auto codeOf = [](const Input& input) { return ProjectPointOnMesh::Compute(input).ExitCode; };
    EXPECT_EQ(codeOf({empty, nowhere}), ExitCode::InvalidMesh);
    EXPECT_EQ(codeOf({cube, nowhere}), ExitCode::InvalidPoint);
    EXPECT_EQ(codeOf({cube, p, GVector3()}), ExitCode::InvalidProjDirection);
    EXPECT_EQ(codeOf({.Mesh = cube, .PointToProject = p, .PointScanDir = GVector3()}), ExitCode::InvalidPointScanDir);
    EXPECT_EQ(codeOf({.Mesh = cube, .PointToProject = p, .PreviousPoint = nowhere}), ExitCode::InvalidPreviousPoint);
}

}  // namespace
}  // namespace kyl::Algo::Projection
