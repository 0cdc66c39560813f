// The algorithms that run the rounds.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <set>
#include <type_traits>
#include <utility>

#include "kyl/algo/boolean/MeshBoolean.h"
#include "kyl/algo/deformation/refine/RefineRounds_internal.h"
#include "kyl/algo/experimental/ExperimentalRefineWithCloud.h"
#include "kyl/algo/polish/RemeshWithCloudInterpolated.h"
#include "kyl/algo/polish/RemeshWithoutCloud.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo {
namespace {

using namespace Testing;
using Experimental::Polish::ExperimentalRefineWithCloud;
using Polish::RemeshWithCloudInterpolated;
using Polish::RemeshWithoutCloud;

// The tests with spheres of radius 0.9 start 0.1 inside these points, which lie on the unit
// sphere.
PointCloud Ball(int count) { return Clouds::From(SurfacePoints::Sphere(count, 1.0)); }

// Over a square, five points to the unit.
PointCloud Ground(int from, int to, const std::function<double(double, double)>& height) {
    Clouds::Points points;
    // Both ends are included: from 0 to 16 gives 81 steps each way, 6561 points. Counting in
    // integers and dividing last keeps whole coordinates exact, so points fall right onto the
    // vertices and borders of sheets with unit cells.
    for (int i = 5 * from; i <= 5 * to; ++i)
        for (int j = 5 * from; j <= 5 * to; ++j) points.push_back({i / 5.0, j / 5.0, height(i / 5.0, j / 5.0)});
    return Clouds::From(points);
}

// Half the height of the body. It is the height of the fans' tips and the factor that flattens the
// sphere in Lens, so that the tips lie on the lens.
constexpr double LensHeight = 0.5;

// Two fans of slivers, as a machined part has for caps, and the points of a smooth lens of radius 1 around them.
GPolyhedron TwoFans(unsigned around) {
    // Vertices 0 and 1 are the tips, and the rim follows from index 2. The triangles below refer
    // to this order.
    Clouds::Points corners{{0, 0, LensHeight}, {0, 0, -LensHeight}};
    std::vector<Shapes::Corners> triangles;
    for (unsigned i = 0; i < around; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / around;
        corners.push_back({std::cos(angle), std::sin(angle), 0.0});
        // The last sliver closes the ring: with 100 around, i = 99 gives a = 101 and b = 2.
        const unsigned a = 2 + i, b = 2 + (i + 1) % around;
        // The lower triangle runs through the rim edge the other way round. Thus both fans face
        // outwards and the body is closed, with two triangles for each step around.
        triangles.insert(triangles.end(), {{0, a, b}, {1, b, a}});
    }
    return Shapes::FromArrays(corners, triangles);
}
Clouds::Points Lens(int count) {
    Clouds::Points points;
    // Tips and rim of TwoFans lie exactly on this surface, but the slivers between them are flat.
    // Halfway out, at radius 0.5, a fan is 0.25 high and the lens 0.5 * sqrt(0.75) = 0.43, so the
    // slivers have to bulge by almost 0.2.
    for (const GPointDouble& p : SurfacePoints::Sphere(count, 1.0)) points.push_back({p.x, p.y, LensHeight * p.z});
    return points;
}

// Runs one algorithm on a mesh. Run changes the mesh in place and hands back the code, for tests
// that expect a failure or carry data on the mesh. Refined expects success, checks what holds
// after any successful run, and returns the result.
template <class Algorithm>
struct RefineRounds : testing::Test {
    using Code = typename Algorithm::ExitCode;
    static Code Run(Mesh& mesh, const typename Algorithm::Input& input) {
        typename Algorithm::InOut inOut{mesh};
        return Algorithm::Compute(input, inOut);
    }
    // Takes the mesh by value, so tests that compare with the original pass a clone.
    static Mesh Refined(Mesh mesh, const typename Algorithm::Input& input) {
        EXPECT_EQ(Run(mesh, input), Code::Success);
        ExpectSound(mesh);
        // The steps hang their records on ExtraData and must take them off again. In Flags, the
        // lowest bit is the selection; anything above it, such as an edge mark, would be a
        // leftover. Meshes that come with marked edges therefore can't go through here.
        for (const Triangle* const t : mesh.GetTriangles())
            EXPECT_TRUE(t->ExtraData.IsEmpty() && t->Vertex[0]->ExtraData.IsEmpty() && t->Flags <= 1);
        Mesh withNormals = mesh.Clone();  // which files get as they are
        withNormals.UpdateNormals();
        // The clone computes its normals afresh from the final corners. A vertex that moved after
        // the algorithm's last update of normals would differ here.
        for (const MeshVertex* const v : mesh.GetVertices())
            EXPECT_EQ(v->GetCompressedNormal(), withNormals.GetVertex(v->TableIndex).GetCompressedNormal());
        return mesh;
    }
};
using Algorithms = testing::Types<RemeshWithCloudInterpolated, ExperimentalRefineWithCloud>;
// Each typed test below runs once for either algorithm, with the same limits for both.
TYPED_TEST_SUITE(RefineRounds, Algorithms);

TYPED_TEST(RefineRounds, ASmallBallGrowsOntoTheCloudOnAnyNumberOfThreads) {
    const PointCloud cloud = Ball(8000);
    // The vertices start 0.1 away from the points, twenty times the deviation that is allowed.
    const auto [one, eight] = OnOneAndEightThreads(
        [&] { return this->Refined(Shapes::Sphere(1, 0.9), {.Cloud = cloud, .DeviationError = 0.005}); });
    ExpectSolid(one);
    // Compares the exact coordinates: how the work is divided among threads must not show in the
    // result.
    EXPECT_EQ(CornersOf(one), CornersOf(eight));
    EXPECT_LT(FarthestFrom(one, SurfacePoints::Sphere(300, 1.0)), 0.005);
    // Even triangles with corners on the sphere and edges of length L sag by about L * L / 6. A
    // sag of 0.005 allows L = 0.17, for which about 970 triangles cover the sphere; the limit
    // leaves room for twice as many.
    EXPECT_LT(one.GetTriangleCount(), 2000u);
    // Without WorkOnSelection the whole mesh takes part, and all of its vertices end as selected.
    EXPECT_EQ(one.CountSelectedVertices(), one.GetVertexCount());

    Mesh turned = Shapes::Sphere(1);  // one triangle, as in some files
    // The triangle now runs against its neighbours. The result has to be a proper solid
    // nevertheless.
    turned.GetTriangle(5).Invert(0);
    const Mesh limited = this->Refined(turned, {.Cloud = cloud, .MaximalNumberOfTriangle = 500});
    ExpectSolid(limited);
    // No deviation is given here, so the limit on triangles is what ends the refinement. It has to
    // be reached closely from both sides.
    EXPECT_NEAR(limited.GetTriangleCount(), 500, 5);
}

TYPED_TEST(RefineRounds, ALinkThatLeadsOneWayDoesNoHarm) {
    // ReorganizeOnSharpEdges sets KeepsSharpEdges in the settings, so the broken link goes through
    // the rounds both with and without the care for sharp edges.
    for (const bool keepsSharpEdges : {false, true}) {
        GPolyhedron ball = Shapes::Sphere(1, 0.9);
        ball.Triangles[5]->Neighbor[0] = nullptr;  // which still links back
        const Mesh mesh =
            this->Refined(Mesh(std::move(ball)),
                          {.Cloud = Ball(12000), .DeviationError = 0.01, .ReorganizeOnSharpEdges = keepsSharpEdges});
        // Five times the deviation. The ball need not become a proper solid around the bad link,
        // but it has to reach the cloud; Refined still checks that it is sound.
        EXPECT_LT(FarthestFrom(mesh, SurfacePoints::Sphere(300, 1.0)), 0.05);
    }
}

TYPED_TEST(RefineRounds, ABumpAppearsAndGetsTheNewTriangles) {
    const auto radius = [](double x, double y) { return std::hypot(x - 8.0, y - 8.0); };
    const PointCloud cloud =
        Ground(0, 16, [&](double x, double y) { return std::exp(-std::pow(radius(x, y), 2) / 4); });
    const Mesh mesh = this->Refined(Shapes::Sheet(16, 16), {.Cloud = cloud, .DeviationError = 0.01});
    double height = 0.0;
    unsigned beside = 0, besideBefore = 0;
    // Counts the vertices in the part where the sheet fits anyway, to compare with their number
    // before.
    for (const GPointDouble& p : VerticesOf(mesh)) height = std::max(height, p.z), beside += radius(p.x, p.y) > 4.5;
    for (const GPointDouble& p : VerticesOf(Shapes::Sheet(16, 16))) besideBefore += radius(p.x, p.y) > 4.5;
    EXPECT_NEAR(height, 1.0, 0.03);
    // The sheet starts with 17 * 17 vertices.
    EXPECT_GT(mesh.GetVertexCount(), 17u * 17u + 50u);
    // New vertices belong on the bump: outside of it, fewer than ten may be added.
    EXPECT_LT(beside, besideBefore + 10);
}

TYPED_TEST(RefineRounds, WavesThatWereSmoothedAwayComeBack) {
    const auto height = [](double x, double y) { return std::sin(x / 1.5) * std::sin(y / 1.5); };
    const Mesh mesh = this->Refined(Mesh(Shapes::Sheet(16, 16)),
                                    {.Cloud = Ground(0, 16, height), .DeviationError = 0.1, .MoveFreeBorders = true});
    // Vertices within one unit of the border are exempt. The others have to lie closer to the
    // waves, which are 1 high, than the deviation of 0.1 asks for.
    for (const GPointDouble& p : VerticesOf(mesh))
        EXPECT_TRUE(std::max(std::abs(p.x - 8), std::abs(p.y - 8)) > 7 || std::abs(p.z - height(p.x, p.y)) < 0.08);
}

// Its vertices even out, and so slide far.
TYPED_TEST(RefineRounds, ATextureStaysInItsPlace) {
    const auto height = [](double x, double y) { return 0.3 * std::sin(x / 2) * std::cos(y / 3); };
    // The power crowds the vertices towards one corner: the first cell is 16 * (1/16)^1.5 = 0.25
    // wide, the last one about 1.5. All vertices lie on the cloud's surface from the start, so
    // what moves them far is mainly the evening out along it.
    Mesh mesh(Shapes::Patch(16, 16, [&](double u, double v) {
        const double x = 16 * std::pow(u, 1.5), y = 16 * std::pow(v, 1.5);
        return GPointDouble(x, y, height(x, y));
    }));
    DrapeTexture(mesh);
    ASSERT_EQ(this->Run(mesh, {.Cloud = Ground(0, 16, height), .DeviationError = 0.005}), TestFixture::Code::Success);
    EXPECT_LT(FarthestTextureShift(mesh), 0.05);
}

TYPED_TEST(RefineRounds, MarkedEdgesStayBetweenSliversThatBecomeEven) {
    // The ground varies slowly, so the strips below, 0.5 wide and 16 long, are far too narrow for
    // what they have to show.
    const PointCloud cloud = Ground(0, 16, [](double x, double y) { return std::sin(x / 5) * std::cos(y / 5); });
    Mesh strips(Shapes::Patch(32, 1, [](double u, double v) { return GPointDouble(16 * u, 16 * v, 0); }));
    this->Refined(strips.Clone(), {.Cloud = cloud, .DeviationError = 0.02});  // gets no marks
    // Split may clear the marks of edges, as the interface of the steps permits, so there is
    // nothing to compare for this algorithm.
    if (std::is_same_v<TypeParam, ExperimentalRefineWithCloud>) return;       // it clears them

    // Goes through triangles, so an edge between two of them counts twice if both sides are
    // marked. A mark that got lost on one side shows, too.
    const auto sumMarked = [&] {
        double sum = 0.0;
        for (const Triangle* const t : strips.GetTriangles())
            for (int k = 0; k < 3; ++k)
                if (t->GetAttribEdge(k)) sum += (t->Corner((k + 1) % 3) - t->Corner(k)).Length();
        return sum;
    };
    // The middle of the 32 strips starts at u = 0.5, so x is exactly 8 and can be compared as
    // such. This marks the one long edge there from both of its sides.
    for (Triangle* const t : strips.GetTriangles())
        for (int k = 0; k < 3; ++k) t->SetAttribEdge(k, t->Corner(k).x == 8 && t->Corner((k + 1) % 3).x == 8);
    ASSERT_EQ(sumMarked(), 2 * 16);
    // Not through Refined, which accepts no bits in Flags but the selection.
    ASSERT_EQ(this->Run(strips, {.Cloud = cloud, .DeviationError = 0.02}), TestFixture::Code::Success);
    // The marked line now follows the ground, which makes it slightly longer than 16. Marks that
    // were lost in a split or flip, or that spread to other edges, would change the sum by more.
    EXPECT_NEAR(sumMarked(), 2 * 16, 3);
}

TYPED_TEST(RefineRounds, TheFlatSidesOfAPartStayWhereThePointsLieOnThem) {
    const GVector3 size{50.0, 3.3, 26.7};
    const Mesh plate = Shapes::Box(size);
    // All points lie on the sides of the plate, so nothing needs to move, though the mesh between
    // them is much coarser.
    const PointCloud cloud = Clouds::From(VerticesOf(Shapes::Box(size, 40)));
    const Mesh mesh = this->Refined(plate.Clone(), {.Cloud = cloud, .DeviationError = 0.05});
    ExpectSolid(mesh);
    // The volume is 50 * 3.3 * 26.7 = 4405.5. Two percent of it, 88, is a layer of less than 0.07
    // on one large side, so sides that swell can't go unnoticed.
    EXPECT_NEAR(mesh.ComputeVolume(), plate.ComputeVolume(), 0.02 * plate.ComputeVolume());
}

// The normals at its corners lean over, and lead the curves between them out of the flat faces.
TYPED_TEST(RefineRounds, LongTrianglesOfAPartDoNotBulge) {
    for (const GVector3& size : {GVector3(20, 20, 10), GVector3(10, 10, 10)}) {
        const Mesh block = Shapes::Box(size, 2);
        const PointCloud cloud = Clouds::From(VerticesOf(Shapes::Box(size, 40)));
        const Mesh mesh = this->Refined(block.Clone(), {.Cloud = cloud, .DeviationError = 0.05});
        ExpectSolid(mesh);
        // Measured against the block itself, not the points: a face that bulges between points
        // would be found as well.
        EXPECT_LT(DistanceBetween(mesh, block), 0.3);
    }
}

TYPED_TEST(RefineRounds, AModelKeepsItsSharpEdgesWhereTheyLieOnTheCloud) {
    // The vertices lie at multiples of 5 in x and y, from -10 to 10. The check at the end relies
    // on that.
    const Mesh block = Shapes::Box({20, 20, 10}, 4, {-10, -10, -5});
    Random random(1);
    Clouds::Points points;
    for (GPointDouble p : VerticesOf(Shapes::Box({20, 20, 10}, 40, {-10, -10, -5}))) {
        const double bump = p.z > 4.99 ? std::exp(-(p.x * p.x + p.y * p.y) / 8) : 0.0;
        // The noise runs along x and y only, and so roughens the upright sides by less than the
        // deviation of 0.05. The top stays flat but for the bump, which rises from 5 to 6 in its
        // middle.
        points.push_back(p + GVector3{random.Number(-0.02, 0.02), random.Number(-0.02, 0.02), bump});
    }
    const Mesh mesh = this->Refined(block.Clone(), {.Cloud = Clouds::From(points), .DeviationError = 0.05});
    ExpectSolid(mesh);
    double height = 0.0;
    for (const GPointDouble& p : VerticesOf(mesh)) height = std::max(height, p.z);
    // The mesh has to take up at least 0.4 of the bump, so that keeping the edges can't succeed by
    // doing nothing.
    EXPECT_GT(height, 5.4);
    // Those nearer than 9 to the axis are the inner vertices of top and underside, the farthest at
    // (5, 5) with 7.07. All others lie on the upright sides or sharp edges and must keep their
    // exact positions. Original vertices keep their indices, which is how they are found again.
    for (const MeshVertex* const v : block.GetVertices())
        EXPECT_TRUE(std::hypot(v->Position.x, v->Position.y) < 9.0 ||
                    mesh.GetVertex(v->TableIndex).Position == v->Position);
}

TYPED_TEST(RefineRounds, FansOfSliversBulgeToTheLensAroundThem) {
    const PointCloud cloud = Clouds::From(Lens(3000));
    // The rim edges are 0.063 long with 100 slivers and 0.016 with 400, so they lie on both sides
    // of the minimal size of 0.03.
    for (const unsigned around : {100, 400}) {
        SCOPED_TRACE(around);
        const Mesh mesh =
            this->Refined(Mesh(TwoFans(around)), {.Cloud = cloud, .DeviationError = 0.02, .MinimalTriangleSize = 0.03});
        ExpectSolid(mesh);
        EXPECT_LT(FarthestFrom(mesh, Lens(300)), 0.07);  // as far as the cloud's points lie apart
        // The larger body starts with 800 triangles. Splitting slivers as they are, without
        // evening them out, would drive the number up.
        EXPECT_LT(mesh.GetTriangleCount(), 4000u);
    }
}

// Its slivers are small, but all of its large triangles end at them.
TYPED_TEST(RefineRounds, APlateBulgesBesideAHole) {
    const GVector3 size{40, 40, 5}, hole{10, 0, -2};
    const GPointDouble corner{-20, -20, 0};
    constexpr double Radius = 4.0;
    // The drill begins 2 below the plate, which is 5 thick, and is 9 high. It sticks out on both
    // sides, and no faces of the two bodies coincide.
    const Mesh drill(Shapes::Moved(Shapes::Cylinder(Radius, 9.0, 64, 1), hole));
    const auto [plates, code] = Boolean::MeshSubtract::Compute({Mesh(Shapes::Box(size, 1, corner)), drill});
    ASSERT_EQ(code, Boolean::MeshBooleanExitCode::Success);
    Clouds::Points points;
    // The points come from a plate without a hole, so those within the drill's radius are left
    // out. Top and underside rise by the same amount, 2 in the middle and still 1.1 at the near
    // side of the hole, so the whole plate bends.
    for (const GPointDouble& p : VerticesOf(Shapes::Box(size, 40, corner)))
        if (std::hypot(p.x - hole.x, p.y) > Radius)
            points.push_back(p + GVector3(0, 0, 2.0 * std::exp(-(p.x * p.x + p.y * p.y) / 60)));
    const Mesh mesh = this->Refined(plates.Meshes[0], {.Cloud = Clouds::From(points), .DeviationError = 0.1});
    // A body with one hole through it has the Euler number 0.
    ExpectSolid(mesh, 0);
    EXPECT_LT(FarthestFrom(mesh, points), 0.7);
}

TYPED_TEST(RefineRounds, ATextureStaysOnItsSideOfAPlateThatBends) {
    constexpr double Below = 100.0;
    const GVector3 size(40, 40, 1);
    Mesh plate(Shapes::Box(size));
    DrapeTexture(plate);
    // Gives everything that faces down a texture coordinate of 100, far from what the top has. A
    // triangle that took its texture from the wrong side can then be told by one number.
    for (Triangle* const t : plate.GetTriangles())
        for (unsigned short k = 0; k < 3; ++k)
            if (t->GetNormal(1).z < 0.0) Data::Surface::TextureCoordinatesOf(*t)->SetCoords(k, {Below, t->Corner(k).y});
    Clouds::Points points = VerticesOf(Shapes::Box(size, 40));
    // Leaves out the points on the middle of the rim, so that two layers remain, only 1 apart.
    // They wave together by up to 0.4.
    std::erase_if(points, [](const GPointDouble& p) { return std::abs(p.z - 0.5) < 0.4; });
    for (GPointDouble& p : points) p.z += 0.4 * std::sin(p.x / 9 + p.y / 14);
    ASSERT_EQ(this->Run(plate, {.Cloud = Clouds::From(points), .DeviationError = 0.1}), TestFixture::Code::Success);
    double wrong = 0.0;  // at the rim, triangles may lie on its texture
    for (Triangle* const t : plate.GetTriangles()) {
        const double z = t->GetNormal(1).z, x = Data::Surface::TextureCoordinatesOf(*t)->GetCoords(0).x;
        // Counts only triangles that lie nearly flat. One that faces down must have a coordinate
        // above 90, one that faces up must not; each mismatch counts with its area.
        if (std::abs(z) > 0.8 && (x > 0.9 * Below) != (z < 0.0)) wrong += t->GetArea();
    }
    // About 34 of the 3360 that the surface of the plate measures before it bends.
    EXPECT_LT(wrong, 0.01 * plate.ComputeSurface());
}

// Every twentieth point lies on the same line.
TYPED_TEST(RefineRounds, AScanOfManyShortRowsPullsTheWholeRing) {
    constexpr int Rows = 2000, PointsOfRow = 20;
    const auto bent = [](const GPointDouble& p) { return p + GVector3(0, 0, 1.5 * std::sin(p.x / 5 + p.y / 9)); };
    Clouds::Points points;
    // Row after row, so the position in the cloud is 20 * i + j. Picking points at a step of 20
    // would give the same j each time, one line along the ring. Rows lie about 0.03 apart, but
    // points within a row 0.6.
    for (int i = 0; i < Rows; ++i)
        for (int j = 0; j < PointsOfRow; ++j) {
            const double around = 2 * std::numbers::pi * i / Rows, across = 2 * std::numbers::pi * j / PointsOfRow;
            const double radius = 10 + 2 * std::cos(across);
            points.push_back(bent({radius * std::cos(around), radius * std::sin(around), 2 * std::sin(across)}));
        }
    const Mesh mesh =
        this->Refined(Shapes::Torus(10, 2, 80, 20), {.Cloud = Clouds::From(points), .DeviationError = 0.05});
    ExpectSolid(mesh, 0);
    // The ring is bent by up to 1.5, so parts that feel no pull would stay far beyond this limit.
    EXPECT_LT(FarthestFrom(mesh, points), 0.2);
}

TYPED_TEST(RefineRounds, ASheetKeepsItsPlaceOnWaves) {
    const auto height = [](double x, double y) { return 0.6 * std::sin(x / 6) * std::cos(y / 5); };
    const Mesh mesh = this->Refined(Shapes::Sheet(20, 20),
                                    {.Cloud = Ground(0, 20, height), .DeviationError = 0.01, .MoveFreeBorders = true});
    GPointDouble lower, upper;
    mesh.Convert().GetBoundingBox(lower, upper, /*force=*/1);
    // Free borders may move here, but the corners have to stay over (0, 0) and (20, 20). Only x
    // and y count, as the height follows the waves.
    EXPECT_LT(std::hypot(lower.x, lower.y) + std::hypot(upper.x - 20, upper.y - 20), 0.1);
}

TYPED_TEST(RefineRounds, AWornTopLeavesTheRestOfABlockInPlace) {
    const struct {
        double Scale;
        // The second case is a thousandth of the first in size, with all limits scaled alike: a
        // length that is fixed somewhere in the algorithm would show there. The others have ever
        // larger triangles, down to two for a side.
        int Cells;
    } cases[] = {{1.0, 20}, {0.001, 20}, {1.0, 4}, {1.0, 1}};
    for (const auto& [scale, cells] : cases) {
        SCOPED_TRACE(testing::Message() << scale << ", " << cells << " cells");
        const GVector3 size = GVector3(100, 100, 20) * scale;
        Clouds::Points top;
        for (GPointDouble p : VerticesOf(Shapes::Box(size, 100))) {
            // Must be known before the height changes: the next line lowers the points by 1
            // percent of x, and then only the one edge at x = 0 would still match.
            const bool isOnTop = p.z == size.z;
            p.z -= 0.01 * p.x;
            if (isOnTop) top.push_back(p);
        }
        const Mesh mesh =
            this->Refined(Mesh(Shapes::Box(size, cells)), {.Cloud = Clouds::From(top), .DeviationError = 0.05 * scale});
        ExpectSolid(mesh);
        // The wear takes nothing off at x = 0 and 1 at x = 100, 0.5 on average over 100 * 100.
        // That leaves 200'000 - 5'000. The tolerance of 500 corresponds to 0.05 of height, the
        // deviation.
        EXPECT_NEAR(mesh.ComputeVolume() / std::pow(scale, 3), 195'000, 500);
        Clouds::Points underside = VerticesOf(Shapes::Box(size, 20)), sides = underside;
        std::erase_if(underside, [](const GPointDouble& p) { return p.z > 0.0; });
        // The underside was not scanned and must not move at all, apart from rounding.
        EXPECT_LT(FarthestFrom(mesh, underside), 1e-6 * scale);
        // The worn top comes down to 19. Only the sides up to 17 have to stay, so triangles
        // directly below the top edges have room to adapt.
        std::erase_if(sides, [&](const GPointDouble& p) { return p.z > 0.85 * size.z; });
        EXPECT_LT(FarthestFrom(mesh, sides), 0.3 * scale);
    }
}

TYPED_TEST(RefineRounds, ALargeDentLeavesTheOtherSideInPlace) {
    const GVector3 size(100, 60, 20);
    Clouds::Points points = VerticesOf(Shapes::Box(size, 50));
    // Only the top sinks, by 6 at (30, 30). The dent is wide: at the near edge of the box, 30
    // away, it is still 6 * exp(-1.44) = 1.4 deep.
    for (GPointDouble& p : points)
        if (p.z == size.z) p.z -= 6.0 * std::exp(-(std::pow(p.x - 30, 2) + std::pow(p.y - 30, 2)) / 625);
    const Mesh mesh = this->Refined(Mesh(Shapes::Box(size)), {.Cloud = Clouds::From(points), .DeviationError = 0.1});
    const std::vector<GPointDouble> after = VerticesOf(mesh);
    // The box has just its eight corners as vertices. The four at z = 0 must still be there with
    // exact coordinates, although large triangles connect them with the dented top.
    for (const GPointDouble& corner : VerticesOf(Shapes::Box(size)))
        EXPECT_TRUE(corner.z > 0.0 || std::ranges::count(after, corner));
}

TYPED_TEST(RefineRounds, WhatWasNotScannedStaysBesideADent) {
    struct Case {
        GVector3 Size;
        int Cells;
        std::function<bool(const GPointDouble&)> IsScanned;
    };
    const Case cases[] = {{{100, 60, 20}, 4, [](const GPointDouble& p) { return p.x < 45; }},
                          {{100, 60, 20}, 1, [](const GPointDouble& p) { return p.x < 45; }},
                          {{100, 60, 20},
                           1,
                           [](const GPointDouble& p) {  // no corner of the two triangles there
                               return p.z == 20 && std::hypot(p.x - 25, p.y - 30) < 7;
                           }},
                          {{100, 100, 2}, 4, [](const GPointDouble& p) { return p.z == 2; }}};
    for (const auto& [size, cells, isScanned] : cases) {
        SCOPED_TRACE(size.z + cells);
        Clouds::Points points = VerticesOf(Shapes::Box(size, 60));
        std::erase_if(points, [&](const GPointDouble& p) { return !isScanned(p); });
        // The dent is 1.5 deep at (25, 30). At x = 45, where the scan ends in two cases, it is
        // down to 0.003, so scanned and unscanned parts meet without a step.
        for (GPointDouble& p : points)
            if (p.z == size.z) p.z -= 1.5 * std::exp(-(std::pow(p.x - 25, 2) + std::pow(p.y - 30, 2)) / 64);
        const Mesh box = Shapes::Box(size, cells);
        const Mesh mesh = this->Refined(box.Clone(), {.Cloud = Clouds::From(points), .DeviationError = 0.1});
        ExpectSolid(mesh);
        // Less than half the depth of the dent, so a mesh that simply stayed flat would fail.
        EXPECT_LT(FarthestFrom(mesh, points), 0.7);
        Clouds::Points others = VerticesOf(Shapes::Box(size, 20));
        // From x = 60 on, the dent is practically zero, and the original box is the right answer
        // whether there were points or not.
        std::erase_if(others, [](const GPointDouble& p) { return p.x < 60; });
        EXPECT_LT(FarthestFrom(mesh, others), 0.1);
    }
}

// As files have them: two borders that lie on each other.
TYPED_TEST(RefineRounds, AnOpenSeamIsNotTorn) {
    Mesh ball = Shapes::Sphere(0);
    const auto isRight = [](const Triangle& t) { return t.Corner(0).x + t.Corner(1).x + t.Corner(2).x > 0.1; };
    // Visits both triangles of each edge on the seam, so the links are cut in both directions. The
    // corners on either side keep the same coordinates.
    for (Triangle* const t : ball.GetTriangles())
        for (Triangle*& n : t->Neighbor)
            if (n && isRight(*t) != isRight(*n)) n = nullptr;
    Clouds::Points points;
    for (const Triangle* const t : ball.GetTriangles())
        for (int i = 0; i <= 20; ++i)
            for (int k = 0; i + k <= 20; ++k) {
                const GPointDouble p =
                    t->Corner(0) + 0.05 * i * (t->Corner(1) - t->Corner(0)) + 0.05 * k * (t->Corner(2) - t->Corner(0));
                if (p.x > 0.0) points.push_back(p + 0.01 * std::sin(6.0 * p.y) * t->GetNormal(1));
            }
    const Mesh mesh = this->Refined(
        ball.Clone(), {.Cloud = Clouds::From(points), .DeviationError = 0.002, .DistanceWrongPoint = 0.06});
    EXPECT_GT(mesh.GetTriangleCount(), 100u);
    // Holds each free edge with its direction and exact coordinates. Borders that lie on each
    // other run in opposite directions, so every edge needs its reverse in the set. A vertex that
    // moved or was inserted on one side alone would leave an edge without a partner.
    std::set<std::array<double, 6>> free;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) {
            const GPointDouble &a = t->Corner(k), &b = t->Corner((k + 1) % 3);
            if (!t->Neighbor[k]) free.insert({a.x, a.y, a.z, b.x, b.y, b.z});
        }
    for (const auto& [x, y, z, u, v, w] : free) EXPECT_TRUE(free.contains({u, v, w, x, y, z}));
}

// Its border can't be halved with the rest of the large triangles there.
TYPED_TEST(RefineRounds, ACoarseSheetThatWasScannedInPartGetsNoSliversAtItsBorder) {
    // Just two triangles, with legs of 16. The scan covers little more than half of each side.
    const Mesh sheet(Shapes::Patch(1, 1, [](double u, double v) { return GPointDouble(16 * u, 16 * v, 0); }));
    const PointCloud cloud = Ground(0, 9, [](double x, double y) { return 0.5 * std::sin(x / 3) * std::sin(y / 3); });
    const Mesh mesh = this->Refined(sheet.Clone(), {.Cloud = cloud, .DeviationError = 0.02});
    EXPECT_GT(mesh.GetTriangleCount(), 50u);
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k]) {
                // Twice the area over the length of the free edge is the triangle's height above
                // the border. A sliver along the border has next to none.
                EXPECT_GT(2.0 * t->GetArea() / (t->Corner((k + 1) % 3) - t->Corner(k)).Length(), 0.05);
            }
}

TYPED_TEST(RefineRounds, APipeOfLongStripsStaysWhereItWasntScanned) {
    Clouds::Points points;  // on its lower third, which bulges
    for (double z = 0.0; z <= 20.0; z += 0.4)
        for (int i = 0; i < 160; ++i) {
            // The shift by 0.3 of a step keeps the points off the long edges of the pipe's 96
            // strips.
            const double angle = 2.0 * std::numbers::pi * (i + 0.3) / 160.0;
            // The bulge is 0.5 at z = 10 and fades to nothing at both ends of the scan, so the
            // unscanned part continues it smoothly.
            const double radius = 10.0 + 0.5 * std::pow(std::sin(std::numbers::pi * z / 20.0), 2);
            points.push_back({radius * std::cos(angle), radius * std::sin(angle), z});
        }
    const Mesh pipe(Shapes::Tube(10.0, 60.0, 96, 1));
    const Mesh mesh = this->Refined(pipe.Clone(), {.Cloud = Clouds::From(points), .DeviationError = 0.02});
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) {
            const GPointDouble &a = t->Corner(k), &b = t->Corner((k + 1) % 3);
            // Leaves 6 units beyond the scan for the transition. The original strips reach over
            // the whole length of 60, so the triangles that are pulled below end up here.
            if (a.z > 26.0 && b.z > 26.0) {
                // Tests middles of edges, because corners alone could lie on the pipe while an
                // edge cuts through it. Across one strip the middle has a radius of 9.995; an edge
                // across five strips would have 9.87 and fail.
                EXPECT_NEAR(std::hypot(0.5 * (a.x + b.x), 0.5 * (a.y + b.y)), 10.0, 0.1);
            }
        }
}

// Across its long strips, an edge would run through the inside.
TYPED_TEST(RefineRounds, TheUnselectedHalfOfAPipeStays) {
    Clouds::Points points;
    for (int i = 0; i < 10'000; ++i) {
        // A spiral with 159 turns, 0.25 apart, around the whole pipe. There are points at the
        // unselected half, too, so that only the selection can keep it in place.
        const double angle = 0.1 * i;
        points.push_back({10.0 * std::cos(angle), 10.0 * std::sin(angle), 0.004 * i});
    }
    Mesh pipe(Shapes::Tube(10.0, 40.0, 24, 1));
    const auto isBehind = [](const Triangle& t) {
        return std::ranges::all_of(t.Vertex, [](auto* v) { return v->Position.y > 1.0; });
    };
    Clouds::Points behind;
    for (Triangle* const t : pipe.GetTriangles()) {
        const GPointDouble centre = t->Corner(0) + (t->Corner(1) - t->Corner(0) + (t->Corner(2) - t->Corner(0))) / 3.0;
        // With 24 strips, the flat faces lie up to 0.086 inside the points. That is more than the
        // deviation of 0.05, so the selected half does have to be refined.
        t->Flags = centre.y < 0.0 ? Triangle::SelectedFlag : 0;
        // Triangles near the limit of the selection are in neither group: they may have to be
        // split along with selected neighbours.
        if (isBehind(*t)) behind.push_back(centre);
    }
    const Mesh mesh = this->Refined(
        pipe,
        {.Cloud = Clouds::From(points), .DeviationError = 0.05, .DistanceWrongPoint = 2.0, .WorkOnSelection = true});
    EXPECT_GT(mesh.GetTriangleCount(), 200u);
    // The centres of the old triangles must still lie on the surface, however it is divided now.
    EXPECT_LT(FarthestFrom(mesh, behind), 1e-9);
}

TYPED_TEST(RefineRounds, SliversStayWhereNoPointIsNearOrThatAreUnselected) {
    const auto isOther = [](const GPointDouble& p) { return p.x > 1.5; };
    const GPolyhedron other = Shapes::Moved(TwoFans(100), {3, 0, 0});
    Clouds::Points points = Lens(2000);
    // The order matters: the first pass needs points around one body only, and the second adds
    // those of the other for good. First distance protects the other body, which is 1 away from
    // the nearest points with a limit of 0.5; then the selection does.
    for (const bool worksOnSelection : {false, true}) {
        SCOPED_TRACE(worksOnSelection);
        Mesh both(Shapes::Together(TwoFans(100), other));
        if (worksOnSelection) {
            for (const GPointDouble& p : Lens(2000)) points.push_back(p + GVector3(3, 0, 0));
            for (Triangle* const t : both.GetTriangles()) t->Flags = !isOther(t->Corner(0));
        }
        const Mesh mesh = this->Refined(both, {.Cloud = Clouds::From(points),
                                               .DeviationError = 0.02,
                                               .DistanceWrongPoint = 0.5,
                                               .WorkOnSelection = worksOnSelection,
                                               .ReorganizeOnSharpEdges = worksOnSelection});
        std::vector<GPointDouble> beyond = VerticesOf(mesh);
        std::erase_if(beyond, [&](const GPointDouble& p) { return !isOther(p); });
        // Exactly the same vertices, but their order in the table may change.
        EXPECT_TRUE(std::ranges::is_permutation(beyond, VerticesOf(other)));
        EXPECT_LT(FarthestFrom(mesh, Lens(300)), 0.1);
        for (const Triangle* const t : mesh.GetTriangles())
            EXPECT_EQ(t->IsSelected(), !worksOnSelection || !isOther(t->Corner(0)));
    }
}

TYPED_TEST(RefineRounds, AGapInTheCloudMovesWithWhatLiesAroundIt) {
    Clouds::Points points;
    for (const GPointDouble& p :
         VerticesOf(Shapes::Patch(80, 80, [](double u, double v) { return GPointDouble(16 * u, 16 * v, 1.0); })))
        if (std::hypot(p.x - 8, p.y - 8) > 1.8) points.push_back(p);
    const Mesh mesh = this->Refined(Mesh(Shapes::Sheet(16, 16)), {.Cloud = Clouds::From(points),
                                                                  .DeviationError = 0.05,
                                                                  .MoveFreeBorders = true,
                                                                  .MoveNonCoveredVertices = true});
    for (const GPointDouble& p : VerticesOf(mesh))
        EXPECT_TRUE(std::hypot(p.x - 8, p.y - 8) > 6.0 || std::abs(p.z - 1.0) < 0.4);
}

// Each vertex is a point, and so the mesh lies on all of them.
TYPED_TEST(RefineRounds, AMeshThroughNoisyPointsGetsSmoother) {
    Random random(1);
    const Mesh rough(Shapes::Sheet(30, 30, [&](double, double) { return random.Number(-0.1, 0.1); }));
    // The deviation is twice the noise, so by distance alone there would be nothing to do.
    const Mesh mesh = this->Refined(rough.Clone(), {.Cloud = Clouds::From(VerticesOf(rough)), .DeviationError = 0.2});
    // A flat sheet measures 30 * 30 = 900, and what is beyond that comes from roughness. At least
    // a tenth of it has to go.
    EXPECT_LT(mesh.ComputeSurface() - 900.0, 0.9 * (rough.ComputeSurface() - 900.0));
}

TYPED_TEST(RefineRounds, WhatIsUnselectedOrFarFromTheCloudStays) {
    const auto waves = [](double x, double y) { return 0.3 + 0.3 * std::sin(1.5 * x) * std::sin(y); };
    Mesh half(Shapes::Sheet(10, 10));
    for (Triangle* const t : half.GetTriangles())
        t->Flags = std::ranges::all_of(t->Vertex, [](const MeshVertex* v) { return v->Position.x <= 6.0; });
    const PointCloud all = Ground(0, 10, waves), corner = Ground(0, 5, waves);
    const Mesh results[] = {
        this->Refined(half.Clone(), {.Cloud = all, .DeviationError = 0.01, .WorkOnSelection = true}),
        this->Refined(half.Clone(),
                      {.Cloud = all, .DeviationError = 0.01, .WorkOnSelection = true, .ReorganizeOnSharpEdges = true}),
        this->Refined(half.Clone(), {.Cloud = corner, .DeviationError = 0.01, .DistanceWrongPoint = 0.0})};
    for (const Mesh& mesh : results) {
        SCOPED_TRACE(&mesh - results);
        EXPECT_GT(mesh.GetVertexCount(), 160u);
        // The strip from 6 to 7 may adapt. From 7 on, the exact positions have to remain, under
        // the same indices.
        for (const MeshVertex* const v : half.GetVertices())
            EXPECT_TRUE(v->Position.x < 7.0 || mesh.GetVertex(v->TableIndex).Position == v->Position);
    }
    // The sheet starts with 4 * 10 * 2 = 80 unselected triangles beyond x = 6. More than 60 must
    // still be unselected.
    EXPECT_LT(results[1].CountSelectedTriangles() + 60, results[1].GetTriangleCount());
    // The rounds need an octree, but the caller's cloud must not get one as a side effect.
    EXPECT_EQ(corner.Convert().GetOctree(/*create=*/false), nullptr);
}

TYPED_TEST(RefineRounds, PointsBeyondTheSelectionDontDrawItOverTheRest) {
    Mesh half(Shapes::Sheet(10, 10));
    for (Triangle* const t : half.GetTriangles()) t->Flags = t->Corner(0).x < 5.0;
    const PointCloud cloud =
        Ground(0, 10, [](double x, double y) { return 0.3 + 0.3 * std::sin(1.5 * x) * std::sin(y); });
    const Mesh mesh = this->Refined(half, {.Cloud = cloud, .DeviationError = 0.01, .WorkOnSelection = true});
    // These are the columns at x = 7, 8, 9 and 10 with 11 vertices each: none came, none left.
    EXPECT_EQ(std::ranges::count_if(VerticesOf(mesh), [](const GPointDouble& p) { return p.x > 6.5; }), 4 * 11);
    // The sheet measures 100, and waves over the selected half add roughly 2. A mesh drawn out
    // over the unselected part would lie there twice and exceed the limit.
    EXPECT_LT(mesh.ComputeSurface(), 110.0);
}

TYPED_TEST(RefineRounds, BordersStayMoveOrGrow) {
    // The points reach one unit beyond the sheet on all sides and lie slightly above it, so that
    // each of the three modes for borders gives a different result.
    const PointCloud cloud = Ground(-1, 7, [](double, double) { return 0.125; });
    const Mesh sheet(Shapes::Sheet(6, 6));
    const Mesh fixed = this->Refined(sheet.Clone(), {.Cloud = cloud, .DeviationError = 0.01});
    // Six edges on each of four sides: a fixed border isn't split either.
    EXPECT_EQ(CountFreeEdges(fixed), 24u);
    for (const MeshVertex* const v : fixed.GetVertices())
        EXPECT_TRUE(!v->GetAttribFreeEdge() || v->Position == sheet.GetVertex(v->TableIndex).Position);

    const Mesh moved = this->Refined(sheet.Clone(), {.Cloud = cloud, .DeviationError = 0.01, .MoveFreeBorders = true});
    for (const GPointDouble& p : VerticesOf(moved)) EXPECT_NEAR(p.z, 0.125, 0.05);  // corners have few points
    EXPECT_NEAR(moved.ComputeSurface(), 36.0, 0.1);

    const Mesh grown =
        this->Refined(sheet.Clone(), {.Cloud = cloud, .DeviationError = 0.01, .ExtendFreeBorders = true});
    // The cloud spans 8 * 8, from -1 to 7.
    EXPECT_NEAR(grown.ComputeSurface(), 64.0, 2.0);
    // A sheet without holes has the Euler number 1. New triangles that left gaps or failed to join
    // at the corners would change it.
    EXPECT_EQ(EulerNumber(grown), 1);
}

TYPED_TEST(RefineRounds, ASheetStaysWithinItsBorderWhereTheScanGoesOn) {
    const auto waves = [](double x, double y) { return 0.8 * std::sin(x / 3) * std::cos(y / 4); };
    const Mesh mesh = this->Refined(Shapes::Sheet(8, 16), {.Cloud = Ground(0, 16, waves), .DeviationError = 0.02});
    // The points go on to x = 16, and those beyond the border at 8 must not pull it outwards.
    for (const MeshVertex* const v : mesh.GetVertices()) EXPECT_LT(v->Position.x, 8.1);
}

// Sides of only two triangles, whose edges the noise bends a little.
TYPED_TEST(RefineRounds, BordersGrowBesideSharpEdgesThatStay) {
    const GVector3 size{40, 20, 20};
    // Opens the box at x = 40 and on top, while the cloud covers the closed box. The borders thus
    // have surface to grow onto, right beside the edges that should stay sharp.
    const Mesh box(Shapes::Without(Shapes::Box(size), [](const GPointDouble& p) { return p.x > 39 || p.z > 19; }));
    Random random(1);
    Clouds::Points points = VerticesOf(Shapes::Box(size, 40)), sides = VerticesOf(Shapes::Box(size, 10));
    for (GPointDouble& p : points) p += random.Vector(-0.02, 0.02);
    // Keeps away from the open rims by 5 and 3, and so looks only at what was there before the
    // borders grew.
    std::erase_if(sides, [](const GPointDouble& p) { return p.x > 35 || p.z > 17; });
    const Mesh mesh = this->Refined(
        box.Clone(),
        {.Cloud = Clouds::From(points), .DeviationError = 0.04, .DistanceWrongPoint = 2.0, .ExtendFreeBorders = true});
    EXPECT_LT(FarthestFrom(mesh, sides), 1.0);
}

// Beside the rim of a thin plate, the points of its other side are near, too.
TYPED_TEST(RefineRounds, BordersGrowWhereTheMeshWouldNotCrossItself) {
    const GVector3 size{0.1, 1.0, 1.0};
    Mesh plate = Shapes::Box(size, 7);
    std::vector<unsigned> cutOff;
    // The sum of three heights, so this cuts off the triangles whose centres lie above 0.6.
    for (const Triangle* const t : plate.GetTriangles())
        if (t->Corner(0).z + t->Corner(1).z + t->Corner(2).z > 1.8) cutOff.push_back(t->TableIndex);
    plate.DeleteTriangles(cutOff);
    const double surface = plate.ComputeSurface();
    // The distance of 1.0 is ten times the thickness of the plate, so it doesn't keep the points
    // of the opposite side out.
    const auto grow = [&] {
        return this->Refined(plate.Clone(), {.Cloud = Clouds::From(VerticesOf(Shapes::Box(size, 50))),
                                             .DeviationError = 0.01,
                                             .DistanceWrongPoint = 1.0,
                                             .ExtendFreeBorders = true});
    };
    const Mesh mesh = grow();
    // The whole plate has a surface of 2 * (0.1 + 0.1 + 1) = 2.4 and the cut one about 1.4, so the
    // borders have to climb most of the way back.
    EXPECT_GT(mesh.ComputeSurface(), 1.5 * surface);
    EXPECT_EQ(CornersOf(mesh), CornersOf(grow()));  // wherever new vertices lie in memory
}

TYPED_TEST(RefineRounds, RefusesUnfitInputAndStopsOnRequest) {
    using Code = typename TypeParam::ExitCode;
    const PointCloud cloud = Ball(1000);
    Mesh empty, ball(Shapes::Sphere(1, 0.9));
    // Everything is wrong at once in this call, and in the next all but the cloud. That fixes the
    // order of the answers: cloud, mesh, parameters.
    EXPECT_EQ(this->Run(empty, {.Cloud = PointCloud(), .DeviationError = -1.0}), Code::EmptyCloud);
    EXPECT_EQ(this->Run(empty, {.Cloud = cloud, .DeviationError = -1.0}), Code::EmptyMesh);
    // NAN is refused because IsValid asks for values >= 0, which is false for it; a test for < 0
    // would let it pass.
    EXPECT_EQ(this->Run(ball, {.Cloud = cloud, .DeviationError = NAN}), Code::InvalidParameters);
    EXPECT_EQ(this->Run(ball, {.Cloud = cloud, .MinimalTriangleSize = -1.0}), Code::InvalidParameters);
    EXPECT_EQ(this->Run(ball, {.Cloud = cloud, .DistanceWrongPoint = -1.0}), Code::InvalidParameters);

    for (const Mesh& solid : {ball, Mesh(TwoFans(100))}) {
        // Stops at once and then at several points early in the work. The fans go through the
        // evening out of slivers as well, so there the mesh may already have changed when the stop
        // comes.
        for (const double fraction : {0.0, 0.025, 0.08, 0.155, 0.25}) {
            SCOPED_TRACE(fraction);
            const HandledExceptions handled;
            StoppingGauge gauge(fraction);
            Mesh mesh = solid.Clone();
            EXPECT_EQ(this->Run(mesh, {.Cloud = cloud, .DeviationError = 0.005, .ProgressBar = &gauge}),
                      Code::UnexpectedError);
            // Whatever was done up to the stop must be undone, down to the exact coordinates.
            EXPECT_EQ(CornersOf(mesh), CornersOf(solid));
        }
    }
}

TYPED_TEST(RefineRounds, HardInput) {
    using Code = typename TypeParam::ExitCode;
    OnHardMeshes([&](Mesh& mesh, const HardCase& c) {
        PointCloud cloud;
        for (const GPointDouble& p : SurfacePoints::Sphere(300, 0.5)) cloud.AddPoint(c.At(p.x + 0.5, p.y + 0.5, p.z));
        // Makes the presence of a space tree the switch for the bolder options, so that the hard
        // meshes are spread over both settings.
        const bool isBold = mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        const Code code = this->Run(mesh, {.Cloud = cloud,
                                           .DeviationError = 0.02 * c.size,
                                           .MaximalNumberOfTriangle = 400,
                                           .ExtendFreeBorders = isBold,
                                           .ReorganizeOnSharpEdges = isBold});
        c.Succeeds(code == Code::Success, {"empty"});
        // A space tree has to be there afterwards if, and only if, there was one before.
        EXPECT_TRUE(mesh.IsEmpty() || mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait) == isBold);
    });
    OnHardClouds([&](PointCloud& cloud, const HardCase& c) {
        Mesh mesh(Shapes::Mapped(Shapes::Sphere(1), [&](const GPointDouble& p) { return c.At(p.x, p.y, p.z); }));
        // Varies the distance in a similar way: clouds that bring an octree run with a limit of 0,
        // the others with none.
        const auto distance = cloud.Convert().GetOctree(/*create=*/false) ? std::optional(0.0) : std::nullopt;
        const Code code = this->Run(mesh, {.Cloud = cloud,
                                           .DeviationError = 0.02 * c.size,
                                           .MaximalNumberOfTriangle = 200,
                                           .DistanceWrongPoint = distance});
        c.Succeeds(code == Code::Success, {"empty"});
        // Checked whatever the code was: a cloud that can't be used must still leave a closed
        // ball.
        ExpectSound(mesh);
        EXPECT_EQ(EulerNumber(mesh), 2);
    });
}

// They only note their calls. Growing loses the mesh, and a split the marks of its edges.
struct FailingSteps : Deformation::Refinement::Steps {
    FailingSteps(Mesh& mesh, int result) : Target(mesh), Result(result) {}
    void Begin() override { Calls += "begin "; }
    void UnselectFar(const GCloud&, double) override { Calls += "unselect "; }
    void Unselect(MeshVertex& v) override { v.SetAttribSelect(0); }
    void Fit(const GCloud&, double, GCloud* borderCloud, GCloud*, Thermometer*) override {
        Calls += borderCloud ? "fit-beyond " : "fit ";
        // Growing is only of use with points beyond the border, so some are supplied here.
        if (borderCloud) *borderCloud = Ball(10).Convert();
    }
    void RegenCloud(GCloud&, bool, double&, int&) override {}
    int GrowBorders(GCloud&, double, double) override {
        // Leaves the mesh empty, as the worst that a failed attempt could do. RunRounds can then
        // only go on with its copy of the initial mesh.
        Target.Convert().Clear();
        return Result;
    }
    void Split(const GCloud&) override {
        Calls += "split ";
        // Uses the freedom that the interface gives to Split, so that RunRounds can't rely on
        // marks it made before.
        for (Triangle* const t : Target.Convert().Triangles) t->Flags &= std::uint8_t(~Triangle::EdgeFlags);
    }
    void End() override { Calls += "end"; }

    Mesh& Target;
    int Result;
    std::string Calls;
};

TEST(RunRounds, AfterBordersFailedToGrowTheFirstRoundIsRepeatedInTheCallersMesh) {
    const PointCloud cloud = Ball(10);
    for (const int result : {GPolyhedron::ToleranceMeshBroken, GPolyhedron::ToleranceMeshRebuilt}) {
        const Deformation::Refinement::Settings settings(RemeshWithCloudInterpolated::Input{
            .Cloud = cloud, .ExtendFreeBorders = true, .WorkOnSelection = result == GPolyhedron::ToleranceMeshRebuilt});
        Mesh mesh(Shapes::Sheet(3, 3));
        // RunRounds has to be called within an edit of the whole mesh.
        const Data::Surface::MeshEdit edit(mesh.Convert());
        FailingSteps steps(mesh, result);
        RunRounds(mesh, &cloud.Convert(), mesh.Clone(), settings, {}, steps);
        // The first round fits with the border cloud and fails to grow. Everything then starts
        // over in the restored mesh, which needs its own choice of what takes part, and the second
        // Fit gets no border cloud: growing isn't tried again.
        EXPECT_EQ(steps.Calls, "begin unselect fit-beyond begin unselect fit split end");
        // The 3 * 3 * 2 triangles of the sheet are back, in the same mesh object that growing had
        // emptied.
        EXPECT_EQ(mesh.GetTriangleCount(), 18u);
    }
}

TEST(RefineWhatDeviates, AMeshIsAsItCameWhenAStepLackedMemory) {
    const PointCloud cloud = Ball(1000);
    const Deformation::Refinement::Settings settings(
        RemeshWithCloudInterpolated::Input{.Cloud = cloud, .DeviationError = 0.01});
    for (const Mesh& solid : {Mesh(Shapes::Sphere(1, 0.9)), Mesh(TwoFans(100))}) {
        Mesh mesh = solid.Clone();
        const auto refine = [&](const PointCloud&, const auto&, const std::vector<bool>&) {
            const Data::Surface::MeshEdit edit(mesh.Convert());
            // A visible change, so that the comparison below fails if the mesh isn't restored.
            mesh.GetVertex(0).Position.z += 0.01;
            kyl::Details::NoteMemoryFailure();
        };
        // The function returns normally and the failure is merely noted, yet the caller has to get
        // it as an exception.
        EXPECT_THROW(RefineWhatDeviates(mesh, cloud, settings, refine), Exception::E_NotEnoughMemory);
        EXPECT_EQ(CornersOf(mesh), CornersOf(solid));
    }
}

TEST(RunRounds, EdgesBetweenStayingVerticesStay) {
    const PointCloud cloud = Ball(10);
    const Deformation::Refinement::Settings settings(
        RemeshWithCloudInterpolated::Input{.Cloud = cloud, .AvoidLateSmoothing = true});
    // Each cell has sides of 1 and 1.28 in units of an eighth, and diagonals of 2.06 and 1.02.
    // Where the long diagonal is used, flipping it makes better triangles, so there is something
    // to hold back.
    const Mesh sheared(Shapes::Patch(8, 8, [](double u, double v) { return GPointDouble(u + 0.8 * v, v, 0.0); }));
    for (const std::uint32_t each : {0, 1, 2}) {  // none stays, every other one as on a chessboard, or all
        Mesh mesh = sheared.Clone();
        // With nine vertices in a row, even and odd indices alternate from row to row as well,
        // which gives the chessboard.
        const auto staysIn = [each](const MeshVertex& v) { return v.TableIndex % 2 < each; };
        std::vector<bool> stays;
        for (const MeshVertex* const v : mesh.GetVertices()) stays.push_back(staysIn(*v));
        const auto findKeptEdges = [&] {
            std::set<std::pair<std::uint32_t, std::uint32_t>> edges;
            for (const Triangle* const t : mesh.GetTriangles())
                for (int k = 0; k < 3; ++k) {
                    const MeshVertex &a = *t->Vertex[k], &b = *t->Vertex[(k + 1) % 3];
                    // Ordered by index, so the two triangles of an edge yield the same entry.
                    if (staysIn(a) && staysIn(b)) edges.insert(std::minmax(a.TableIndex, b.TableIndex));
                }
            return edges;
        };
        const auto before = findKeptEdges();
        {
            const Data::Surface::MeshEdit edit(mesh.Convert());
            FailingSteps steps(mesh, GPolyhedron::ToleranceMeshDone);
            RunRounds(mesh, &cloud.Convert(), mesh.Clone(), settings, stays, steps);
        }
        // Further edges between staying vertices may appear, but none may go. Both sets are
        // sorted, as includes requires.
        EXPECT_TRUE(std::ranges::includes(findKeptEdges(), before));
        // If all vertices stay, no edge can be flipped. Otherwise some must be, or the test would
        // prove nothing.
        EXPECT_EQ(CornersOf(mesh) == CornersOf(sheared), each == 2);
        for (const Triangle* const t : mesh.GetTriangles()) EXPECT_LE(t->Flags, 1);  // no mark is left
    }
}

// They refine a corner of the mesh, and keep two points for each further round.
struct StepsInACorner : FailingSteps {
    explicit StepsInACorner(Mesh& mesh) : FailingSteps(mesh, GPolyhedron::ToleranceMeshDone) {}
    void Begin() override {
        // Vertices beyond the corner take no part. Together with MovesSelectedOnly this lets
        // RunRounds leave out the rest of the mesh after the first round.
        for (MeshVertex* const v : Target.GetVertices()) v->SetAttribSelect(v->Position.x < 3 && v->Position.y < 3);
    }
    bool MovesSelectedOnly() const override { return true; }
    void Fit(const GCloud& cloud, double, GCloud*, GCloud*, Thermometer*) override {
        // Notes how many points each round still gets, which is all that the test below looks at.
        PointCounts.push_back(cloud.GetNumber());
    }
    void RegenCloud(GCloud& clone, bool, double&, int&) override {
        // Marks points 0 and 1 to be kept. If a later round has fewer, it was RunRounds that
        // dropped them.
        for (const unsigned i : {0u, 1u}) clone.SetBit({0, i}, true);
    }
    void Split(const GCloud&) override {}

    std::vector<std::uint64_t> PointCounts;
};

// Their nearest triangle is left out, and any other is too far away for them.
TEST(RunRounds, PointsBesideThePlacesThatAreLeftPullNothing) {
    // The first point lies over the selected corner, the second over the middle of the sheet, some
    // 66 away from it.
    const PointCloud cloud = Clouds::From({{1, 1, 0.1}, {50, 50, 0.1}});
    const Deformation::Refinement::Settings settings(RemeshWithCloudInterpolated::Input{.Cloud = cloud});
    Mesh mesh(Shapes::Sheet(100, 100));
    const Data::Surface::MeshEdit edit(mesh.Convert());
    StepsInACorner steps(mesh);
    RunRounds(mesh, &cloud.Convert(), mesh.Clone(), settings, {}, steps);
    // The first round still has the whole cloud, so the effect is seen from the second one on.
    ASSERT_GT(steps.PointCounts.size(), 2u);
    EXPECT_EQ(steps.PointCounts[0], 2u);
    EXPECT_EQ(steps.PointCounts[1], 1u);
}

TEST(RemeshWithoutCloud, AtMostFlipsEdges) {
    using Code = RemeshWithoutCloud::ExitCode;
    const auto run = [](Mesh& mesh, const RemeshWithoutCloud::Input& input) {
        RemeshWithoutCloud::InOut inOut{mesh};
        return RemeshWithoutCloud::Compute(input, inOut);
    };
    const Mesh sheared(Shapes::Patch(4, 4, [](double u, double v) { return GPointDouble(u + 0.8 * v, v, 0.0); }));
    Mesh mesh = sheared.Clone();
    mesh.UnselectAllTriangles();
    EXPECT_EQ(run(mesh, {.DeviationError = -1.0}), Code::InvalidParameters);
    EXPECT_EQ(run(mesh, {}), Code::Success);
    // By default not even an edge is flipped; the only change is that all 4 * 4 * 2 triangles are
    // selected.
    EXPECT_EQ(CornersOf(mesh), CornersOf(sheared));
    EXPECT_EQ(mesh.CountSelectedTriangles(), 32u);

    EXPECT_EQ(run(mesh, {.AvoidLateSmoothing = true}), Code::Success);
    // Positions and order of the vertices are the same, so only the edges between them can differ.
    EXPECT_EQ(VerticesOf(mesh), VerticesOf(sheared));
    // Counting each edge once, there are 20 of length 1, 20 of 1.28 and 16 long diagonals of 2.06,
    // in units of a quarter. Flipping all diagonals to 1.02 brings the average to 0.79 of what it
    // was, just below the limit.
    EXPECT_LT(mesh.ComputeAverageEdgeLength(false), 0.8 * sheared.ComputeAverageEdgeLength(false));

    OnHardMeshes([&](Mesh& hard, const HardCase& c) {
        c.Succeeds(run(hard, {.ReorganizeOnSharpEdges = true}) == Code::Success, {"empty"});
    });
}

}  // namespace
}  // namespace kyl::Algo
