#include "kyl/data/surface/volume/SurePatches_internal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/volume/ContourMirror_internal.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/PolyVolumeTriangleInserter.h"
#include "kyl/data/surface/volume/Tetrahedrisation.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/Threads.h"

namespace kyl::Data::Surface::FindSurface_internal {
namespace {

namespace Tetrahedrisation = Algo::Reconstruction::Tetrahedrisation;
using Testing::SurfacePoints::Points;

constexpr double AnyLength = 1e38;

// A ball that is rough on one side: there, many triangles are in doubt.
std::unique_ptr<GPolyVolum> RoughBall() {
    Points points = Testing::SurfacePoints::Sphere(4000);
    const Points rough = Testing::SurfacePoints::Sphere(4000, 10.0, 0.1);
    for (std::size_t i = 0; i < points.size(); ++i)
        if (points[i].x > 0.0) points[i] = rough[i];
    std::unique_ptr<GPolyVolum> volume(GPolyVolum::Create(Primitive::GBBox({-12, -12, -12}, {12, 12, 12})));
    volume->InsertNewPoints(points);
    volume->InitTables(AnyLength);
    return volume;
}

TetraVertex* SmoothEnd(const GPolyVolum& volume) {
    return *std::ranges::min_element(
        volume.Vertices, {}, [](const TetraVertex* v) { return v->GetAttribInternal() ? 100.0 : v->Position.x; });
}

void ExpectAllFace(const GPolyCont& contour, double outwards) {
    for (const GContTri* const t : contour.Triangles)
        EXPECT_GT(outwards * Dot(t->GetFace().GetNormal(), GVector3(t->GetVertex(0)->Position)), 0.0);
}

TEST(SurePatches, ManifoldWithHolesWhereTheSurfaceIsInDoubt) {
    const auto place = [] {
        GPolyCont contour;  // outlives the volume
        contour.Observer = std::make_unique<ContourMirror>();
        const auto volume = RoughBall();
        TetraVertex* const start = SmoothEnd(*volume);
        start->AccumulatedNormal = GVector3(start->Position);
        SurePatches patches(*volume, AnyLength);
        SeedSet seeds;
        const ExtractionOptions options;
        EXPECT_TRUE(patches.Place(start, contour, seeds, options));
        EXPECT_FALSE(patches.Place(start, contour, seeds, options));

        EXPECT_GT(contour.Triangles.size(), 3000u);
        EXPECT_EQ(ContourMirror::Of(contour)->Mesh.Triangles.size(), contour.Triangles.size());
        EXPECT_TRUE(contour.CheckAllPointsManifold());
        ExpectAllFace(contour, 1.0);
        std::size_t borderCount = 0;
        const auto holes = contour.GetHoleTable();
        EXPECT_GT(holes.size(), 4u);
        for (const Primitive::GContHole& hole : holes) EXPECT_EQ(hole.BadIntegrity(), 0);
        for (const TetraVertex* const v : volume->Vertices) borderCount += Block(v).IsOnBorder();
        EXPECT_EQ(seeds.size(), borderCount);

        Points corners;
        for (const GContTri* const t : contour.Triangles)
            for (unsigned k = 0; k < 3; ++k) corners.push_back(t->GetVertex(k)->Position);
        return corners;
    };
    const auto [one, eight] = Testing::OnOneAndEightThreads(place);
    EXPECT_TRUE(one == eight);
}

// A patch may be all of the surface, and start at a point that lies below it, of which nobody knows a direction.
TEST(SurePatches, FaceAsMostScanningDirectionsTell) {
    GPolyCont contour;
    const auto volume = RoughBall();
    TetraVertex* const start = SmoothEnd(*volume);
    for (TetraVertex* const v : volume->Vertices)
        if (v != start) v->SetCompressedNormal(GVector3(v->Position).Normalized(), TetraVertex::NormalKind::Measured);
    start->AccumulatedNormal = -GVector3(start->Position);
    SeedSet seeds;
    EXPECT_TRUE(SurePatches(*volume, AnyLength).Place(start, contour, seeds, {}));
    EXPECT_GT(contour.Triangles.size(), 3000u);
    ExpectAllFace(contour, 1.0);
}

// As the surface does where edges are in its way.
TEST(SurePatches, TetrahedraMayChangeMeanwhile) {
    const auto volume = RoughBall();
    TetraVertex* const start = SmoothEnd(*volume);
    start->AccumulatedNormal = GVector3(start->Position);
    SurePatches patches(*volume, AnyLength);
    std::size_t removed = 0;
    for (TetraVertex* const v : volume->Vertices) {
        if (v == start || v->GetAttribInternal() || Tetrahedrisation::TetrasAroundEdge(start, v).empty()) continue;
        Algo::Reconstruction::PolyVolumeTriangleInserter inserter(*volume);
        removed += !Tetrahedrisation::RemoveEdge(start, v, inserter).failed;
        inserter.CleanUpCrossedFaces();
    }
    EXPECT_GT(removed, 0u);
    GPolyCont contour;
    SeedSet seeds;
    patches.Place(start, contour, seeds, {});
    EXPECT_TRUE(contour.CheckAllPointsManifold());
    ExpectAllFace(contour, 1.0);
}

TEST(SurePatches, FaceAsTheSurfaceThatReachesThem) {
    const auto volume = RoughBall();
    const TetraVertex* const start = SmoothEnd(*volume);
    SeedSet seeds;
    GTetFace first;
    {
        GPolyCont contour;
        EXPECT_TRUE(SurePatches(*volume, AnyLength).Place(start, contour, seeds, {}));
        first = contour.Triangles[0]->GetFace();
    }
    for (const bool turns : {false, true}) {
        volume->ForgetSurface();
        volume->InitTables(AnyLength);
        SurePatches patches(*volume, AnyLength);
        GPolyCont contour;
        GTetFace face = turns ? first.OppositeFace() : first;
        const double outwards = Dot(face.GetNormal(), GVector3(face.GetVertex(0)->Position)) > 0.0 ? 1.0 : -1.0;
        EXPECT_EQ(contour.BuildTrianglesAroundVertex(face.GetVertex(0), seeds, {&face}), GPolyCont::Growth::GapLeft);
        EXPECT_TRUE(patches.Place(face.GetVertex(0), contour, seeds, {}));
        EXPECT_GT(contour.Triangles.size(), 3000u);
        EXPECT_TRUE(contour.CheckAllPointsManifold());
        ExpectAllFace(contour, outwards);
    }
}

}  // namespace
}  // namespace kyl::Data::Surface::FindSurface_internal
