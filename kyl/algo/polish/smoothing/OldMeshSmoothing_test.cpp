/*
 * Runs OldMeshSmoothing on small made meshes and judges what comes out by places, counts,
 * distances and soundness. A test puts into Settings only what differs from one free pass, and
 * Smooth turns that into the full list of arguments. Several tests also check that the area fell
 * or the triangles grew in number, as a smoothing that did nothing would meet their other bounds
 * too.
 */
#include "kyl/algo/polish/smoothing/OldMeshSmoothing.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Polish {
namespace {

using Testing::ExpectSound;

namespace Shapes = Testing::Shapes;

// The defaults make one free pass: flips of -1 leave the edges as they are, and no angle lies
// above 61 and below 60 degrees, so nothing is split.
struct Settings {
    double factor = 1.0;
    unsigned iterations = 1;
    int mode = 1;
    double limit = 1e30;
    int flips = -1;
    double lowAngle = 61.0, highAngle = 60.0;
    General::Thermometer* progress = nullptr;
};

unsigned Smooth(GPolyhedron& mesh, const Settings& s) {
    return OldMeshSmoothing(mesh, s.factor, s.iterations, s.mode, s.limit, s.flips, 0.01, s.progress, s.lowAngle,
                            s.highAngle);
}

// The seed is the same at each call, so that results from separate calls can be compared. Each
// vertex goes in or out by up to 2 percent, which spreads the radii by about 0.04 / sqrt(12) =
// 0.0115.
GPolyhedron RoughSphere() {
    GPolyhedron mesh = Shapes::Sphere(4);
    Testing::Random random(1);
    for (MeshVertex* const v : mesh.Vertices) v->Position *= std::uniform_real_distribution(0.98, 1.02)(random);
    return mesh;
}

// The mean distance from the origin, and how much it varies.
std::pair<double, double> Radius(const GPolyhedron& mesh) {
    double sum = 0.0, squares = 0.0;
    for (const MeshVertex* const v : mesh.Vertices) {
        sum += GVector3(v->Position).Length();
        squares += GVector3(v->Position).SquareLength();
    }
    const double mean = sum / mesh.Vertices.size();
    // The mean of the squares less the square of the mean is the variance, so one walk over the
    // vertices is enough.
    return {mean, std::sqrt(squares / mesh.Vertices.size() - mean * mean)};
}

TEST(OldMeshSmoothing, TextureStaysWhereVerticesSlide) {
    // The shift has no z, so the sheet stays flat and its unevenly spaced vertices slide within
    // it.
    Mesh mesh = Shapes::Mapped(Shapes::Sheet(12, 12), [](const GPointDouble& p) {
        return p + 0.3 * GVector3(std::sin(7.0 * p.x + 3.0 * p.y), std::cos(5.0 * p.x * p.y), 0.0);
    });
    Testing::DrapeTexture(mesh);
    mesh.SelectAllVertices();
    EXPECT_EQ(Smooth(mesh.Convert(), {.factor = 0.5, .iterations = 5}), 0u);
    EXPECT_LT(Testing::FarthestTextureShift(mesh), 1e-4);
}

TEST(OldMeshSmoothing, RefusesArgumentsOutOfRange) {
    // NaN fails every comparison, so a check that only asks for factors below 0 or above 1 would
    // let it pass. -1u is the largest unsigned number.
    for (const Settings& s : {Settings{.factor = -0.1},
                              {.factor = 1.1},
                              {.factor = NAN},
                              {.iterations = -1u},
                              {.mode = 0},
                              {.mode = 3},
                              {.mode = 2, .limit = -1.0}}) {
        GPolyhedron mesh = Shapes::Cube();
        EXPECT_EQ(Smooth(mesh, s), 1u);
        EXPECT_TRUE(mesh == Shapes::Cube());
    }
}

// The one inner vertex of the sheet has six neighbours.
TEST(OldMeshSmoothing, MovesByLoopsShareOfTheWay) {
    // The share is the part of its height of 0.1 that the vertex loses. Loop's weight for six
    // neighbours is 5/8 - (3/8 + cos(60 degrees) / 4)^2 = 0.625 - 0.25 = 0.375, and as they lie at
    // 0, one pass leaves 0.0625 and a second one 0.625 of that. A factor of 0 goes as far as 1
    // does in mode 1; in mode 2 a factor of 1 goes only half as far as 0. With a limit of 0.01 the
    // nine passes end at 0.09, a share of 0.1.
    const std::pair<Settings, double> cases[] = {
        {{}, 0.375},
        {{.factor = 0.0}, 0.375},
        {{.factor = 0.5}, 0.1875},
        {{.iterations = 0}, 0.0},
        {{.iterations = 2}, 1.0 - 0.625 * 0.625},
        {{.mode = 2}, 0.1875},
        {{.factor = 0.0, .mode = 2}, 0.375},
        {{.iterations = 9, .mode = 2, .limit = 0.01}, 0.1},
    };
    for (const auto& [settings, share] : cases) {
        GPolyhedron mesh = Shapes::Sheet(2, 2, [](double x, double y) { return x == 1 && y == 1 ? 0.1 : 0.0; });
        // Asked for before the smoothing too: if the mesh went on giving this box afterwards,
        // high.z would still be 0.1 and the check below would fail.
        GPointDouble low, high;
        mesh.GetBoundingBox(low, high);
        EXPECT_EQ(Smooth(mesh, settings), 0u);
        mesh.GetBoundingBox(low, high);
        EXPECT_NEAR(high.z, 0.1 * (1.0 - share), 1e-6) << share;
    }
}

TEST(OldMeshSmoothing, TakesNoiseAwayAndAlongNormalsKeepsTheSize) {
    const double noise = Radius(RoughSphere()).second;
    for (const int flips : {-1, 2}) {
        GPolyhedron free = RoughSphere(), kept = RoughSphere();
        EXPECT_EQ(Smooth(free, {.iterations = 20, .flips = flips}), 0u);
        EXPECT_EQ(Smooth(kept, {.factor = 0.0, .iterations = 20, .mode = 2, .flips = flips}), 0u);
        EXPECT_LT(Radius(free).second, 0.25 * noise);
        // Moving freely draws a sphere inwards, as the middle of a vertex's neighbours lies inside
        // it; mode 2 has to make up for that.
        EXPECT_LT(Radius(free).first, 0.99);
        EXPECT_LT(Radius(kept).second, 0.4 * noise);
        EXPECT_NEAR(Radius(kept).first, 1.0, 0.002);
        EXPECT_FALSE(free.HasSelfIntersection(nullptr, nullptr));
    }
}

TEST(OldMeshSmoothing, MovesOnlySelectedInnerVerticesAndKeepsTheOctree) {
    const Settings settings[] = {{.iterations = 3},
                                 {.iterations = 3, .mode = 2, .flips = 1},
                                 {.iterations = 2, .flips = 0, .lowAngle = 10.0, .highAngle = 100.0}};
    for (const auto& [name, original] : Shapes::AllMeshes()) {
        for (const Settings& s : settings) {
            for (const unsigned step : {1u, 2u, 7u}) {
                SCOPED_TRACE(name + ", case " + std::to_string(&s - settings) + ", step " + std::to_string(step));
                GPolyhedron mesh = original;
                // Steps of 1, 2 and 7 select all vertices, every second and every seventh, so that
                // moving ones also lie next to fixed ones.
                for (MeshVertex* const v : mesh.Vertices) v->SetAttribSelect(v->TableIndex % step == 0);
                mesh.SetAttribFreeEdge();
                mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
                EXPECT_EQ(Smooth(mesh, s), 0u);
                EXPECT_NE(mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait), nullptr);
                ExpectSound(mesh);
                EXPECT_EQ(mesh.IsClosed(), original.IsClosed());
                // A split of an inner edge adds one vertex and two triangles, and a flip adds
                // neither. Without splits both sides are 0.
                EXPECT_EQ(mesh.Triangles.size() - original.Triangles.size(),
                          2 * (mesh.Vertices.size() - original.Vertices.size()));
                // Old vertices keep their index and new ones come after them, so the index finds
                // the same vertex in both meshes.
                for (const MeshVertex* const was : original.Vertices) {
                    const MeshVertex& v = *mesh.Vertices[was->TableIndex];
                    EXPECT_TRUE((v.GetAttribSelect() && !v.GetAttribFreeEdge()) || v == *was);
                }
            }
        }
    }
}

TEST(OldMeshSmoothing, FlipsCutNoBlocksAndPegsOff) {
    constexpr double Limit = 0.005;
    // One raised corner in a square of the sheet is enough to show a wrong flip: the middle of one
    // diagonal is at height 1, that of the other at 0, far more than the limit of 0.005.
    const auto blocks = [](double x, double y) { return int(x) % 4 > 1 && int(y) % 4 > 1 ? 2.0 : 0.0; };
    const auto pegs = [](double x, double y) { return int(x) % 3 == 1 && int(y) % 3 == 1 ? 2.0 : 0.0; };
    for (const GPolyhedron& before : {Shapes::Sheet(12, 12, blocks), Shapes::Sheet(12, 12, pegs)}) {
        GPolyhedron mesh = before;
        EXPECT_EQ(Smooth(mesh, {.mode = 2, .limit = Limit, .flips = 2}), 0u);
        EXPECT_LT(Testing::DistanceBetween(mesh, before), 1.01 * Limit);
    }
}

TEST(OldMeshSmoothing, TheSidesOfAThinWallDoNotCross) {
    // The coarse outer globe has longer edges than the fine inner one, so each pass would pull it
    // in farther, towards the inner one.
    const GPolyhedron wall = Shapes::Together(Shapes::Globe(200), Shapes::Globe(2000, 0.93));
    for (const int flips : {-1, 2}) {
        GPolyhedron mesh = wall;
        EXPECT_EQ(Smooth(mesh, {.iterations = 5, .flips = flips}), 0u);
        EXPECT_FALSE(mesh.HasSelfIntersection(nullptr, nullptr));
        // Holding every vertex back would avoid crossings as well, so the area has to shrink by at
        // least half a percent.
        EXPECT_LT(mesh.GetSurface(), 0.995 * wall.GetSurface());
    }
}

TEST(OldMeshSmoothing, SplitsKeepToTheDisplacementToo) {
    constexpr double Limit = 0.01;
    const GPolyhedron before = Shapes::GriddedCube(3);
    GPolyhedron mesh = before;
    // The right angles at the cube's edges lie between 60 and 100 degrees, so these edges are
    // split.
    EXPECT_EQ(Smooth(mesh, {.mode = 2, .limit = Limit, .lowAngle = 60.0, .highAngle = 100.0}), 0u);
    EXPECT_GT(mesh.Triangles.size(), before.Triangles.size());
    EXPECT_LT(Testing::DistanceBetween(mesh, before), 2.01 * Limit);  // the split, and then the smoothing
}

TEST(OldMeshSmoothing, TurnsNoTriangleByMoreThanThirtyDegrees) {
    Testing::Random random(2);
    // Heights go up to 4.95 on squares of side 1, steep enough that an unchecked pass would turn
    // many triangles far.
    const GPolyhedron before = Shapes::Sheet(20, 20, [&](double, double) { return random() % 100 / 20.0; });
    GPolyhedron mesh = before;
    EXPECT_EQ(Smooth(mesh, {}), 0u);
    EXPECT_LT(mesh.GetSurface(), 0.95 * before.GetSurface());
    // The cosine of 30 degrees is 0.866; 0.855 allows about a degree more, as the turn is measured
    // from a compressed normal. Without flips and splits an index means the same triangle in both
    // meshes.
    for (const Triangle* const t : before.Triangles)
        EXPECT_GT(Dot(t->GetNormal(1), mesh.Triangles[t->TableIndex]->GetNormal(1)), 0.855);
}

// A roof with a ridge of 22.6 degrees along x = 3, which has six edges.
TEST(OldMeshSmoothing, SplitsEdgesBetweenTheTwoAngles) {
    // Each side falls by 0.2 for a step of 1, which is 11.3 degrees, and the two together make the
    // 22.6.
    const GPolyhedron roof = Shapes::Sheet(6, 6, [](double x, double) { return -0.2 * std::abs(x - 3); });
    // The ridge and the two other edges of its twelve triangles, less two free ones.
    const std::tuple<double, double, unsigned> cases[] = {{20, 25, 6 + 24 - 2}, {23, 60, 0}, {5, 22, 0}, {25, 20, 0}};
    // Only the first range holds 22.6. The last one has its ends the wrong way round and so holds
    // nothing.
    for (const auto& [low, high, added] : cases) {
        GPolyhedron mesh = roof;
        // The tiny factor all but stops the smoothing that follows the split. A factor of 0
        // wouldn't do, as it means the full way.
        EXPECT_EQ(Smooth(mesh, {.factor = 1e-9, .lowAngle = low, .highAngle = high}), 0u);
        EXPECT_EQ(mesh.Vertices.size(), roof.Vertices.size() + added) << low << " to " << high;
        ExpectSound(mesh);
        for (Triangle* const t : mesh.Triangles) EXPECT_GT(t->GetNormal(1).z, 0.9);
    }

    // On a sphere, the new vertices lie nearer to it than the middles of the edges, at 0.988.
    GPolyhedron sphere = Shapes::Sphere(2);
    EXPECT_EQ(Smooth(sphere, {.factor = 1e-9, .lowAngle = 1.0, .highAngle = 60.0}), 0u);
    EXPECT_EQ(sphere.Triangles.size(), 4 * 320u);
    // With all 480 new vertices at 0.988 and the 162 old ones at 1, the mean would be 0.991, which
    // this bound refuses.
    EXPECT_NEAR(Radius(sphere).first, 1.0, 0.008);
}

TEST(OldMeshSmoothing, LeavesTheMeshFitAfterAFailureOrAStop) {
    GPolyhedron mesh = RoughSphere();
    mesh.Vertices[0]->SetAttribSelect(0);
    mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    // The link is now missing on one side only, while the neighbour still points back. It is put
    // back after the failed run, which must have left the triangles in their places for that.
    Triangle* const neighbour = std::exchange(mesh.Triangles[9]->Neighbor[0], nullptr);
    EXPECT_EQ(Smooth(mesh, {}), 2u);
    mesh.Triangles[9]->Neighbor[0] = neighbour;
    ExpectSound(mesh);

    // The function refers to the object that is being made, which is fine as long as it is called
    // only afterwards. It asks for a stop in the middle of the work.
    General::Thermometer progress("", [&progress](double done, const General::KylString&) {
        if (done > 0.3) progress.RequestStop();
    });
    EXPECT_THROW(Smooth(mesh, {.iterations = 2, .flips = 1, .progress = &progress}), Exception::E_Escape);
    ExpectSound(mesh);
}

TEST(OldMeshSmoothing, SplittingLeavesFlatTrianglesWholeAndFoldsNoSliver) {
    const Settings onlySplit{.factor = 1e-12, .lowAngle = 5.0, .highAngle = 120.0};
    // Vertex 2 lies on the line from 0 to 1, so the first triangle has no area and no normal to
    // tell an angle by. All else lies in one plane, and nothing may be split.
    GPolyhedron kite = Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {1.3, 0, 0}, {2, 3, 0}, {2, -3, 0}},
                                          {{0, 1, 2}, {0, 2, 3}, {2, 1, 3}, {1, 0, 4}});
    EXPECT_EQ(Smooth(kite, onlySplit), 0u);
    EXPECT_EQ(kite.Triangles.size(), 4u);

    // A ridge with a narrow top between wide slopes.
    GPolyhedron ridge = Shapes::Patch(3, 4, [](double u, double v) {
        // The four columns lie at x = -3, 0, 0.02 and 1. Both slopes fall by 0.3, or 16.7 degrees,
        // so both sides of the top are split, and new vertices drawn aside by more than its width
        // of 0.02 could fold it over.
        const double x = u < 0.2 ? -3.0 : u < 0.5 ? 0.0 : u < 0.8 ? 0.02 : 1.0;
        return GPointDouble(x, 4.0 * v, u < 0.2 || u > 0.8 ? -0.3 * std::abs(x) : 0.0);
    });
    EXPECT_EQ(Smooth(ridge, onlySplit), 0u);
    ExpectSound(ridge);
    EXPECT_GT(ridge.Triangles.size(), 24u);
    for (const Triangle* const t : ridge.Triangles) EXPECT_GT(t->GetNormal(0).z, 0.0);
}

}  // namespace
}  // namespace kyl::Algo::Polish
