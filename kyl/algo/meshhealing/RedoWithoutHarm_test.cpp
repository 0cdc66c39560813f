/*
 * Runs RedoWithoutHarm with small works that do harm on purpose, and checks which vertices were
 * left alone, how often the work was called, and what the mesh looks like in the end.
 * IsHarmlessInTheEnd stands between them: before each call it brings the mesh back to a copy of
 * its first state, so moves don't add up and the mesh shows what the last call made. In the first
 * round stays is empty, so works that heed it ask for that before they look up a vertex.
 */
#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

namespace Shapes = Testing::Shapes;

// For work that changes the mesh in its place.
bool IsHarmlessInTheEnd(Mesh& mesh, const RedoRules& rules,
                        const std::function<void(const std::vector<bool>& stays, Thermometer* progress)>& work) {
    const Mesh former = mesh.Clone();
    const auto workAnew = [&](const std::vector<bool>& stays, Thermometer* progress) {
        mesh = former.Clone();
        work(stays, progress);
        return &mesh.Convert();
    };
    return RedoWithoutHarm(former.Convert(), rules, workAnew) == RedoResult::Harmless;
}

// The work pushes one vertex of the upper sheet through the lower one, and raises all others.
TEST(RedoWithoutHarm, OnlyWhatDoesHarmStays) {
    Mesh mesh = Shapes::Together(Shapes::Sheet(10, 10), Shapes::Sheet(10, 10));
    for (MeshVertex* const v : mesh.GetVertices())
        if (v->TableIndex >= mesh.GetVertexCount() / 2) v->Position += GVector3(0.3, 0.2, 1.0);
    const Mesh before = mesh.Clone();
    const std::uint32_t pushed = mesh.GetVertexCount() * 3 / 4;

    int calls = 0;
    Thermometer gauge;
    double shown = 0.0;
    const auto work = [&](const std::vector<bool>& stays, Thermometer* progress) {
        ++calls;
        EXPECT_LT(gauge.GetPosition(), 0.95);  // something is left for each round
        EXPECT_GE(gauge.GetPosition(), shown);
        progress->ProgressUntilMaxi();
        // The position was last noted at the end of the work before, so the judging in between
        // counts as well. The first work alone takes 1 / (1 + 0.12 + 0.1 * 1.12), about 0.81 of
        // the gauge, for a mesh without folds.
        EXPECT_GT(gauge.GetPosition(), shown + 0.05);
        shown = gauge.GetPosition();
        for (std::uint32_t v = mesh.GetVertexCount() / 2; v < mesh.GetVertexCount(); ++v)
            if (stays.empty() || !stays[v]) mesh.GetVertex(v).Position.z += v == pushed ? -2.0 : 0.5;
    };
    EXPECT_TRUE(IsHarmlessInTheEnd(mesh, {.ProgressBar = &gauge}, work));
    EXPECT_EQ(gauge.GetPosition(), 1.0);
    EXPECT_EQ(calls, 2);
    EXPECT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));

    std::uint32_t moved = 0;
    for (const MeshVertex* const v : mesh.GetVertices())
        moved += v->Position.z != before.GetVertex(v->TableIndex).Position.z;
    EXPECT_GT(moved, mesh.GetVertexCount() / 4);
}

// A flap that folds down leaves no triangle where none was before.
TEST(RedoWithoutHarm, AFlapStaysWhereTheSurfaceIsToBeKept) {
    const Mesh flap =
        Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}, {2, 2, 0}, {2.1, 2, 3}, {3, 2, 0}},
                           {{0, 1, 4}, {1, 6, 4}, {1, 2, 6}, {2, 3, 4}, {2, 4, 6}, {3, 0, 4}, {4, 6, 5}});
    for (const bool keepsSurface : {false, true}) {
        Mesh mesh = flap.Clone();
        EXPECT_TRUE(IsHarmlessInTheEnd(mesh, {.Reach = 0.5, .KeepsSurface = keepsSurface},
                                       [&](const std::vector<bool>& stays, Thermometer*) {
                                           if (stays.empty() || !stays[5]) mesh.GetVertex(5).Position.z = 0.01;
                                       }));
        // The tip sinks by 2.99, far beyond the reach of 0.5. If the surface is to be kept, that
        // is harm, and the tip must be at exactly 3 in the end; if not, it must have come down.
        EXPECT_EQ(mesh.GetVertex(5).Position.z == 3.0, keepsSurface);
    }
}

// The other half of the sheet has left its vertices, and these are nearer to what grows there.
TEST(RedoWithoutHarm, VerticesWithoutTrianglesAreNotToBlame) {
    Mesh mesh = Shapes::Sheet(8, 2);
    std::vector<unsigned> half;
    for (const Triangle* const t : mesh.GetTriangles())
        if (std::ranges::any_of(t->Vertex, [](const MeshVertex* v) { return v->Position.x > 4.0; }))
            half.push_back(t->TableIndex);
    mesh.DeleteTriangles(half);
    int calls = 0;
    EXPECT_TRUE(IsHarmlessInTheEnd(mesh, {}, [&](const std::vector<bool>& stays, Thermometer*) {
        ++calls;
        const auto staysThere = [&](const MeshVertex* v) { return v->TriUsing && stays[v->TableIndex]; };
        if (!stays.empty() && std::ranges::any_of(mesh.GetVertices(), staysThere)) return;
        // The second triangle goes through the first: at z = 0 it passes (7.25, 1.2) and (7.2,
        // 1.3), both inside. No triangle of the former mesh is near, so the nearest vertex that
        // has triangles must be marked instead.
        GPolyhedron grown = Shapes::FromArrays(
            {{7, 1, 0}, {8, 1, 0}, {7, 2, 0}, {7.2, 1.2, -1}, {7.3, 1.2, 1}, {7.2, 1.4, 1}}, {{0, 1, 2}, {3, 4, 5}});
        mesh.Convert().AddCompound(grown, /*orient=*/0, nullptr);
    }));
    EXPECT_EQ(calls, 2);
}

// Over a fine sheet hang two pairs of large triangles. In each of the first two rounds, the work pushes one through its
// partner.
TEST(RedoWithoutHarm, AFewLargePlacesLeaveMostOfTheWorkToDo) {
    GPolyhedron parts = Shapes::Sheet(40, 40);
    const std::uint32_t first = std::uint32_t(parts.Vertices.size());
    for (const double x : {5.0, 25.0})
        for (const double z : {10.0, 9.0})
            parts = Shapes::Together(parts, Shapes::FromArrays({{x, 15, z}, {x + 10, 15, z}, {x, 25, z}}, {{0, 1, 2}}));
    Mesh mesh(std::move(parts));
    std::uint32_t calls = 0;
    EXPECT_TRUE(IsHarmlessInTheEnd(mesh, {}, [&](const std::vector<bool>& stays, Thermometer*) {
        const auto push = [&](std::uint32_t v, double depth) {
            if (stays.empty() || !stays[v]) mesh.GetVertex(v).Position += GVector3(0.3, 0.2, -depth);
        };
        for (std::uint32_t v = 0; v < first; ++v) push(v, 1.0);
        if (calls < 2) push(first + 6 * calls, 3.0);
        ++calls;
    }));
    EXPECT_EQ(calls, 3u);
    // In the second round, two levels more would widen the places by twice their size, at least
    // 20: down to the sheet and across most of it. As that would leave fewer than half of the
    // vertices free, the narrow marks must be taken.
    EXPECT_EQ(mesh.GetVertex(0).Position.z, -1.0);
    EXPECT_EQ(mesh.GetVertex(first / 2).Position.z, -1.0);
}

// Each time, the work flattens another one of the plates that may be touched, and all of them a little.
TEST(RedoWithoutHarm, OfManyPlatesNoneLosesMuchVolume) {
    constexpr std::uint32_t Count = 20, Corners = 8;
    GPolyhedron plates;
    for (std::uint32_t i = 0; i < Count; ++i)
        plates = Shapes::Together(plates, Shapes::Box({4.0, 4.0, 1.0}, 1, {40.0 * i, 0.0, 0.0}));
    Mesh mesh(std::move(plates));
    ASSERT_EQ(mesh.GetVertexCount(), Count * Corners);
    EXPECT_TRUE(IsHarmlessInTheEnd(mesh, {.KeepsVolume = true}, [&](const std::vector<bool>& stays, Thermometer*) {
        double height = 0.5;
        for (std::uint32_t first = 0; first < Count * Corners; first += Corners) {
            if (!stays.empty() && std::count(stays.begin() + first, stays.begin() + first + Corners, true) > 0)
                continue;
            for (std::uint32_t v = first; v < first + Corners; ++v) mesh.GetVertex(v).Position.z *= height;
            // The first plate that may be touched keeps half of its volume, below the limit of
            // 2/3. The rest keep 0.75, which passes until the limit rises to 0.8 before the last
            // round; then they are held as well, or twenty plates would outlast the six further
            // rounds.
            height = 0.75;
        }
    }));
    EXPECT_GE(mesh.ComputeVolume(), 0.75 * 16.0 * Count);
}

// Inside out, the plate finds no former solid of its sign, so nothing counts as left. Twice as
// thick, it has 32 instead of 16, which counts as 16 * 16 / 32 = 8, less than two thirds of 16.
TEST(RedoWithoutHarm, APlateIsNeitherTurnedInsideOutNorMadeTwiceAsThick) {
    for (const double factor : {-1.0, 2.0}) {
        SCOPED_TRACE(factor);
        Mesh mesh(Shapes::Box({4.0, 4.0, 1.0}));
        EXPECT_TRUE(IsHarmlessInTheEnd(mesh, {.KeepsVolume = true}, [&](const std::vector<bool>& stays, Thermometer*) {
            for (MeshVertex* const v : mesh.GetVertices())
                if (stays.empty() || !stays[v->TableIndex]) v->Position.z *= factor;
        }));
        EXPECT_EQ(mesh.ComputeVolume(), 16.0);
    }
}

// Two plates have the same box, so each of them fits both former ones equally well. The second
// must go to the one that has nothing yet; otherwise one would count as lost in each round, and no
// round would pass.
TEST(RedoWithoutHarm, PlatesInTheSamePlaceHaveLostNothing) {
    const GPolyhedron plate = Shapes::Box({4.0, 4.0, 1.0});
    Mesh mesh(Shapes::Together(Shapes::Together(plate, plate), Shapes::Moved(plate, {40.0, 0.0, 0.0})));
    int calls = 0;
    EXPECT_TRUE(IsHarmlessInTheEnd(mesh, {.KeepsVolume = true}, [&](const std::vector<bool>&, Thermometer*) {
        if (++calls > 4) return;  // until then, the third plate is flattened
        for (MeshVertex* const v : mesh.GetVertices())
            if (v->Position.x > 20.0) v->Position.z *= 0.5;
    }));
    EXPECT_EQ(calls, 5);
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details
