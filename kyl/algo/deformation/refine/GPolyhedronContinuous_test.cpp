#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using GPolyhedron2::ReplaceContinuous;
namespace Shapes = Testing::Shapes;

constexpr double Cut = 0.8;

// The unit sphere with the normals that it had, and with its top pressed flat: that is the patch.
struct DentedSphere {
    DentedSphere() {
        for (MeshVertex* const v : mesh.Vertices) v->SetCompressedNormal(GVector3(v->Position), 1);
        for (Triangle* const t : mesh.Triangles)
            if (std::max({t->Corner(0).z, t->Corner(1).z, t->Corner(2).z}) > Cut) patch.push_back(t);
        for (MeshVertex* const v : mesh.Vertices) v->Position.z = std::min(v->Position.z, Cut);
    }
    GPolyhedron mesh = Shapes::Sphere(3);
    std::vector<Triangle*> patch;
};

TEST(ReplaceContinuous, LeavesAloneWhatHasNoBorderOrIsStopped) {
    DentedSphere sphere;
    std::vector<Triangle*> none, all(sphere.mesh.Triangles.begin(), sphere.mesh.Triangles.end());
    EXPECT_EQ(ReplaceContinuous(sphere.mesh, none, 1.0, nullptr, nullptr, nullptr), 1);
    EXPECT_EQ(ReplaceContinuous(sphere.mesh, all, 1.0, nullptr, nullptr, nullptr), 1);
    General::Thermometer progress;
    progress.RequestStop();
    EXPECT_THROW(ReplaceContinuous(sphere.mesh, sphere.patch, 1.0, nullptr, nullptr, &progress), Exception::E_Escape);
    EXPECT_TRUE(sphere.mesh == DentedSphere().mesh);
}

TEST(ReplaceContinuous, SewsTheNewPatchToTheOldBorder) {
    for (const double tension : {0.001, 1.0}) {
        for (const double far : {0.0, 4e6}) {
            SCOPED_TRACE(testing::Message() << "tension " << tension << " at " << far);
            auto [mesh, patch] = DentedSphere();
            mesh += GVector3(far, far, 0);
            std::vector<std::pair<const MeshVertex*, Math::Algebra::GPointDouble>> kept;
            for (const MeshVertex* const v : mesh.Vertices)
                if (v->Position.z < Cut) kept.emplace_back(v, v->Position);
            mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
            Primitive::TriangleSearchOctree search(mesh, nullptr);

            EXPECT_EQ(ReplaceContinuous(mesh, patch, tension, &search, nullptr, nullptr), 0);
            EXPECT_TRUE(patch.empty());
            EXPECT_EQ(mesh.GetBrokenInvariant(), "");
            EXPECT_EQ(mesh.IsManifold(nullptr), GPolyhedron::ExitCodeManifold::Manifold);
            EXPECT_TRUE(search.IsValid(mesh, nullptr));
            EXPECT_EQ(mesh.Triangles.size(), 2 * mesh.Vertices.size() - 4);
            EXPECT_TRUE(mesh.IsClosed());
            for (const auto& [v, place] : kept)
                EXPECT_TRUE(mesh.Vertices.IsPresent(v) && (v->Position - place).equals({}));
        }
    }
}

// The top of the sphere is cut off, and the hole filled again.
TEST(ReplaceContinuous, BulgesAFilledHoleByTheTension) {
    using namespace Algo::Reconstruction;
    const std::pair<double, double> heights[] = {{0.001, Cut}, {0.5, 0.88}, {1.0, 1.0}};
    for (const auto& [tension, height] : heights) {
        SCOPED_TRACE(tension);
        DentedSphere sphere;
        sphere.mesh.RemoveTriFromPoly(sphere.patch);
        sphere.mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
        Mesh mesh(std::move(sphere.mesh));
        const MeshVertex* top = &mesh.GetVertex(0);
        for (MeshVertex* const v : mesh.GetVertices()) {
            v->SetCompressedNormal(GVector3(v->Position), 1);
            if (v->Position.z > top->Position.z) top = v;
        }
        MeshHole hole(*top);
        const double borderEdge = hole.Length() / hole.Size();
        const unsigned before = mesh.GetTriangleCount();

        EXPECT_EQ(FillHole::Compute({.Tension = tension}, {&mesh, &hole}), FillHole::ExitCode::Success);
        EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
        EXPECT_EQ(mesh.IsManifold(), Mesh::ExitCodeManifold::Manifold);
        EXPECT_TRUE(mesh.IsClosed());
        EXPECT_NEAR(mesh.ComputeBoundingBox().GetUpperPt().z, height, 0.04);
        EXPECT_GT(top->GetCompressedNormal().z, 0.7);
        for (unsigned i = before; i < mesh.GetTriangleCount(); ++i)
            EXPECT_LT(mesh.GetTriangle(i).LongestEdge(), 2.0 * borderEdge);
    }
}

// A ring on the unit sphere, with a tip below, and with slivers across: these are the patch.
struct SliversAcrossRing {
    static constexpr unsigned Edges = 400;

    SliversAcrossRing() {
        std::vector<Math::Algebra::GPointDouble> points{{0, 0, -1}};
        std::vector<Shapes::Corners> corners;
        for (unsigned i = 1; i <= Edges; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / Edges;
            points.emplace_back(0.6 * std::cos(angle), 0.6 * std::sin(angle), Cut);
            corners.push_back({0, i % Edges + 1, i});
        }
        for (unsigned low = 1, high = Edges; high - low > 1;) {  // to and fro
            const bool isLow = (high - low) % 2 == 1;
            corners.push_back({low, isLow ? low + 1 : high - 1, high});
            isLow ? ++low : --high;
        }
        mesh = Shapes::FromArrays(points, corners);
        for (MeshVertex* const v : mesh.Vertices) v->SetCompressedNormal(GVector3(v->Position), 1);
        patch.assign(mesh.Triangles.begin() + Edges, mesh.Triangles.end());
    }
    GPolyhedron mesh;
    std::vector<Triangle*> patch;
};

TEST(ReplaceContinuous, BulgesSliversBehindAFineBorder) {
    auto [mesh, patch] = SliversAcrossRing();
    EXPECT_EQ(ReplaceContinuous(mesh, patch, 1.0, nullptr, nullptr, nullptr), 0);
    Testing::ExpectSolid(mesh);
    EXPECT_GT(mesh.Vertices.size(), 2 * SliversAcrossRing::Edges);
    for (const MeshVertex* const v : mesh.Vertices) {
        EXPECT_NEAR(GVector3(v->Position).Length(), 1.0, 0.001);
        if (v->Position.z > Cut) {
            EXPECT_GT(Dot(v->GetCompressedNormal(), GVector3(v->Position)), 0.99);
        }
    }
}

TEST(ReplaceContinuous, StaysCurvedAroundAFewMisfits) {
    auto [mesh, patch] = SliversAcrossRing();
    const auto isMisfit = [](const MeshVertex* v) { return GVector3(v->Position - GVector3(0, 0, 1)).Length() < 0.04; };
    const auto findMisfits = [&](const GPolyhedron& made, std::size_t) {
        std::vector<std::uint32_t> misfits;
        for (const Triangle* const t : made.Triangles)
            if (std::ranges::any_of(t->Vertex, isMisfit)) misfits.push_back(t->TableIndex);
        return misfits;
    };
    EXPECT_EQ(ReplaceContinuous(mesh, patch, 1.0, nullptr, nullptr, nullptr, findMisfits), 0);
    Testing::ExpectSolid(mesh);
    EXPECT_TRUE(std::ranges::none_of(mesh.Vertices, isMisfit));
    for (const MeshVertex* const v : mesh.Vertices) EXPECT_NEAR(GVector3(v->Position).Length(), 1.0, 0.001);
}

// A flat band between two wavy lines.
TEST(ReplaceContinuous, FoldsNothingBehindFineBorders) {
    constexpr unsigned Edges = 1000;
    std::vector<Math::Algebra::GPointDouble> points;
    std::vector<Shapes::Corners> corners;
    for (unsigned i = 0; i < Edges; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / Edges, radius = 1.0 + 0.3 * std::sin(7.0 * angle);
        points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), 0.0);
        points.push_back(points.back() * 0.3);
        const unsigned outer = 2 * i, next = 2 * ((i + 1) % Edges);
        corners.push_back({outer, next, outer + 1});
        corners.push_back({next, next + 1, outer + 1});
    }
    GPolyhedron mesh = Shapes::FromArrays(points, corners);
    const double area = mesh.GetSurface();
    for (MeshVertex* const v : mesh.Vertices) v->SetCompressedNormal(GVector3(0, 0, 1), 1);
    std::vector<Triangle*> patch(mesh.Triangles.begin(), mesh.Triangles.end());
    EXPECT_EQ(ReplaceContinuous(mesh, patch, 1.0, nullptr, nullptr, nullptr), 0);
    Testing::ExpectSound(mesh);
    EXPECT_GT(mesh.Vertices.size(), 3 * Edges);
    EXPECT_NEAR(mesh.GetSurface(), area, 1e-9);
    for (const Triangle* const t : mesh.Triangles) EXPECT_GT(t->GetNormal(0).z, 0.0);
}

TEST(ReplaceContinuous, HasNoVerticesWhereTheyDontFit) {
    constexpr double OffAxis = 0.1, Bulge = 0.01;
    auto [mesh, patch] = DentedSphere();
    const auto isMisfit = [](const Triangle* t) {
        return std::ranges::any_of(t->Vertex, [](const MeshVertex* v) {
            const Math::Algebra::GPointDouble& p = v->Position;
            return p.z > Cut + Bulge || (p.z > 0.0 && std::hypot(p.x, p.y) < OffAxis);
        });
    };
    const auto findMisfits = [&](const GPolyhedron& made, std::size_t) {
        std::vector<std::uint32_t> misfits;
        for (const Triangle* const t : made.Triangles)
            if (isMisfit(t)) misfits.push_back(t->TableIndex);
        return misfits;
    };
    EXPECT_FALSE(std::ranges::none_of(patch, isMisfit));
    EXPECT_EQ(ReplaceContinuous(mesh, patch, 1.0, nullptr, nullptr, nullptr, findMisfits), 0);
    EXPECT_TRUE(std::ranges::none_of(mesh.Triangles, isMisfit));
    Testing::ExpectSolid(mesh);
}

TEST(ReplaceContinuous, APatchWithAFlatTriangleIsRefinedWithoutAny) {
    GPolyhedron sheet = Shapes::Sheet(12, 12);
    for (unsigned y = 1; y < 12; ++y)  // draws the inner vertices together, which leaves long triangles around them
        for (unsigned x = 1; x < 12; ++x) sheet.Vertices[13 * y + x]->Position = {6.0 + 0.01 * x, 6.0 + 0.01 * y, 0.0};
    Triangle& side = *sheet.Triangles[13];
    ASSERT_GT(side.LongestEdge(), 5.0);
    auto* const onEdge = new MeshVertex((side.Corner(0) + side.Corner(1)) * 0.5);
    sheet.Vertices.RecordNewElm(onEdge);
    TrackedMesh tracked(sheet, nullptr);
    FanFromCorners(tracked, &side, *onEdge);
    ASSERT_GT(Testing::CountFlatTriangles(sheet), 0u);

    std::vector<Triangle*> patch(sheet.Triangles.begin(), sheet.Triangles.end());
    EXPECT_EQ(ReplaceContinuous(sheet, patch, 0.001, nullptr, nullptr, nullptr), 0);
    Testing::ExpectSound(sheet);
    EXPECT_EQ(Testing::CountFlatTriangles(sheet), 0u);
    EXPECT_LT(sheet.Triangles.size(), 3000u);
}

}  // namespace
}  // namespace kyl::Data::Surface
