/*
 * Collapses single edges, or a vertex into its best neighbour, and checks both the result code and
 * the mesh left behind. The first tests name the edge themselves, on small meshes that can be
 * worked out by hand and on random tangles; the next ones let the mesh choose the neighbour; the
 * last goes through the sliver collapse of the contour code. Where two corners are given, the
 * vertex at the first one goes and the vertex at the second one stays.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/ContourEdges_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;
// Border vertices need more than this: a test that wants one to move adds CollapseAtBorders.
constexpr int AllChecks = GPolyhedron::CollapseSparesContours | GPolyhedron::CollapseSparesNormals;

// Three triangles around vertex 3, and one beyond the edge from 0 to 1.
GPolyhedron Tripod() {
    return Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {1, 1, 0}, {9, -3, 0}},
                              {{0, 1, 3}, {1, 2, 3}, {2, 0, 3}, {1, 0, 4}});
}

TEST(CollapseEdge, CollapsesOrChangesNothing) {
    const struct {
        const char* what;
        // Corners of the triangle, not vertices: 2 and 0 in triangle 0 take vertex 3 to vertex 0.
        // In triangle 3, 1 and 2 take vertex 0 out to (9, -3), where {2, 0, 3} goes from a doubled
        // area of 4 to -20.
        int triangle, a, b;
        bool isMarked;
        int result;
    } cases[] = {
        {"the inner vertex", 0, 2, 0, false, GPolyhedron::Collapsed},
        {"the same corner", 0, 1, 1, false, GPolyhedron::CollapseRefused},
        {"no corner", 0, 3, 1, false, GPolyhedron::CollapseRefused},
        {"a marked edge", 0, 2, 0, true, GPolyhedron::CollapseRefused},
        {"a triangle turns over", 3, 1, 2, false, GPolyhedron::CollapseSpoilsShape},
    };
    for (const auto& [what, triangle, a, b, isMarked, result] : cases) {
        SCOPED_TRACE(what);
        GPolyhedron mesh = Tripod();
        // The edge between vertices 2 and 3 is marked from both sides, under each triangle's own
        // number for it. It isn't the edge to collapse, but vertex 3 would drag it along.
        mesh.Triangles[1]->SetAttribEdge(1, isMarked);
        mesh.Triangles[2]->SetAttribEdge(2, isMarked);
        EXPECT_EQ(mesh.CollapseEdge_Private(mesh.Triangles[triangle], a, b, AllChecks, nullptr), result);
        ExpectSound(mesh);
        // Triangles 0 and 2 have both ends of the edge and vanish with it. The outline 0, 4, 1, 2
        // is the same either way, hence four free edges in every case.
        EXPECT_EQ(mesh.Triangles.size(), result == GPolyhedron::Collapsed ? 2u : 4u);
        EXPECT_EQ(mesh.Vertices.size(), result == GPolyhedron::Collapsed ? 4u : 5u);
        EXPECT_EQ(CountFreeEdges(mesh), 4u);
    }
}

TEST(CollapseEdge, AVertexStaysForItsOtherFan) {
    for (const bool withSearch : {false, true}) {
        // Vertex 0 joins two fans that share no edge. The collapse takes only the first fan to
        // vertex 1, and {0, 4, 5} goes on using vertex 0.
        GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {-1, 0, 0}, {-1, -1, 0}},
                                              {{0, 1, 2}, {0, 2, 3}, {0, 4, 5}});
        Primitive::TriangleSearchOctree search(mesh, nullptr);
        EXPECT_EQ(mesh.CollapseEdge_Private(mesh.Triangles[0], 0, 1, 0, withSearch ? &search : nullptr),
                  GPolyhedron::CollapsedButVertexStays);
        ExpectSound(mesh);
        EXPECT_TRUE(!withSearch || search.IsValid(mesh, nullptr));
    }
}

// Five vertices are so few that many pairs have several edges.
TEST(CollapseEdge, LeavesNoLinkToWhatIsGoneInAnyTangle) {
    Random random;
    for (int run = 0; run < 2000; ++run) {
        std::vector<Shapes::Corners> triangles;
        for (std::size_t i = 3 + random.Index(6); i > 0; --i) {
            Shapes::Corners corners{0, 1, 2};
            // The corners range over 0 to 2, 1 to 3 and 2 to 4, so they fit the five points but
            // may coincide: {2, 2, 4} is replaced by {0, 2, 4}.
            for (unsigned& corner : corners) corner = unsigned(corner + random.Index(3));
            if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) corners = {0, 2, 4};
            triangles.push_back(corners);
        }
        GPolyhedron mesh = Shapes::FromArrays(random.Points(5), triangles);
        // The result doesn't matter, as a refusal must leave sound links too.
        mesh.CollapseEdge_Private(mesh.Triangles[random.Index(mesh.Triangles.size())], 0, 1, 0, nullptr);
        ASSERT_EQ(mesh.GetBrokenInvariant(), "") << run;
    }
}

// They come about where three triangles meet, and an edge there is flipped.
TEST(CollapseEdge, TrianglesBackToBackLeaveNoSlit) {
    Shapes::Arrays arrays = Shapes::ToArrays(Shapes::Sphere(0));
    const auto [a, b, c] = arrays.triangles[0];
    const auto middle = unsigned(arrays.points.size());
    arrays.points.push_back(arrays.points[a] + (arrays.points[b] - arrays.points[a]) * 0.4);
    arrays.triangles[0] = {a, b, middle};
    arrays.triangles.insert(arrays.triangles.end(), {{b, c, middle}, {c, a, middle}});
    GPolyhedron mesh = Shapes::FromArrays(arrays.points, arrays.triangles);
    MeshVertex* const tip = mesh.Vertices[middle];
    // If the tip uses {a, b, middle}, its edge to a becomes one from b to c. That leaves the tip
    // with two triangles, both on the corners b, c and tip.
    ASSERT_TRUE(mesh.FlipEdge(*tip->TriUsing, tip->TriUsing->FindVertexIndex(tip)));
    // Read again, because the flip may have given the tip another triangle.
    Triangle* const t = tip->TriUsing;
    const int kept = t->FindVertexIndex(tip);
    EXPECT_EQ(mesh.CollapseEdge_Private(t, Primitive::NextCorner(kept), kept, 0, nullptr), GPolyhedron::Collapsed);
    // The mesh was closed, so a free edge would show that the neighbours of the two vanished
    // triangles weren't joined to each other.
    EXPECT_EQ(CountFreeEdges(mesh), 0u);
    ExpectSound(mesh);
}

TEST(CollapseVertexToBestNeighbour, FollowsCreasesAndBorders) {
    const auto roof = [](double x, double) { return -std::abs(x - 2.0); };
    GPolyhedron mesh = Shapes::Sheet(4, 4, roof);
    const auto collapse = [&](double x, double y, int flags) {
        MeshVertex* const v = mesh.GetVertexNear(0.0, {x, y, roof(x, y)});
        return mesh.CollapseVertexToBestNeighbour_Private(v, flags, nullptr, nullptr, 1e-12);
    };
    // All calls work on the same mesh, one after the other. This vertex lies on the crest at x = 2
    // and can slide along it without changing the roof.
    EXPECT_EQ(collapse(2, 2, AllChecks), GPolyhedron::Collapsed);
    EXPECT_EQ(collapse(0, 2, AllChecks), GPolyhedron::CollapseOnBorder);
    EXPECT_EQ(collapse(0, 2, AllChecks | GPolyhedron::CollapseAtBorders), GPolyhedron::Collapsed);
    // Two borders meet here at a right angle, and at (2, 0) the crest runs into the border.
    // Neither vertex can go without cutting something off.
    EXPECT_EQ(collapse(0, 0, AllChecks | GPolyhedron::CollapseAtBorders), GPolyhedron::CollapseSpoilsShape);
    EXPECT_EQ(collapse(2, 0, AllChecks | GPolyhedron::CollapseAtBorders), GPolyhedron::CollapseSpoilsShape);
    ExpectSound(mesh);
    EXPECT_LT(DistanceBetween(mesh, Shapes::Sheet(4, 4, roof)), 1e-9);
}

// Only the tip of the notch sees the whole outline.
TEST(CollapseVertexToBestNeighbour, FindsTheOneThatFitsAmongThousands) {
    constexpr unsigned Count = 3000;
    std::vector<GPointDouble> points{{-0.75, 0, 0}, {-0.5, 0, 0}};
    std::vector<Shapes::Corners> triangles{{0, Count + 1, 1}};
    for (unsigned i = 0; i < Count; ++i) {
        // The half step keeps points off the axis. Those nearest to (-1, 0) lie at y = ±0.001,
        // while both sides of the notch are visible there only within about ±0.0003.
        const double angle = 2.0 * std::numbers::pi * (i + 0.5) / Count;
        points.push_back({std::cos(angle), std::sin(angle), 0});
        triangles.push_back({0, i + 1, i + 2});
    }
    GPolyhedron mesh = Shapes::FromArrays(points, triangles);
    const double area = mesh.GetSurface();
    EXPECT_EQ(mesh.CollapseVertexToBestNeighbour_Private(mesh.Vertices[0], AllChecks, nullptr, nullptr, 1e-12),
              GPolyhedron::Collapsed);
    ExpectSound(mesh);
    EXPECT_NEAR(mesh.GetSurface(), area, 1e-9);
}

TEST(CollapseVertexToBestNeighbour, KeepsTheTopologyToTheEnd) {
    std::vector<HardInput::NamedMesh> meshes = HardInput::Meshes();
    meshes.push_back({"torus", Shapes::Torus(2.0, 0.5, 8, 5)});
    meshes.push_back({"sphere", Shapes::Sphere(1)});
    Random random;
    for (auto& [name, handle] : meshes) {
        SCOPED_TRACE(name);
        GPolyhedron& mesh = handle.Convert();
        handle.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        const int euler = EulerNumber(mesh);
        const std::size_t doubled = CountDoubledEdges(mesh), flat = CountFlatTriangles(mesh);
        const bool isManifold = doubled == 0 && CountPinchedVertices(mesh) == 0;
        // Emptiness is tested before a vertex is drawn, since there would be none to choose from.
        for (int i = 0; i < 200 && !handle.IsEmpty(); ++i) {
            mesh.CollapseVertexToBestNeighbour_Private(mesh.Vertices[random.Index(mesh.Vertices.size())],
                                                       GPolyhedron::CollapseAtBorders, nullptr, nullptr, 100.0);
        }
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        // With doubled edges or pinched vertices at the outset, only the invariant is asked for.
        if (!isManifold) continue;
        ExpectSound(mesh);
        EXPECT_EQ(EulerNumber(mesh), euler);
        EXPECT_LE(CountFlatTriangles(mesh), flat);
    }
    // The sphere was added last. With Euler number 2, it can shrink no further than to a
    // tetrahedron: 4 - 6 + 4 = 2.
    EXPECT_EQ(meshes.back().mesh.GetTriangleCount(), 4u);
}

TEST(ContourEdges, ASliverIsCollapsedUnlessAContourHoldsIt) {
    using namespace Details;
    for (const bool isHeld : {false, true}) {
        GPolyhedron mesh = Tripod();
        Triangle *const t = mesh.Triangles[0], *const heir = mesh.Triangles[1];
        // Only b can change: the collapse redirects it to the vertex that stays.
        MeshVertex *const before = mesh.Vertices[1], *const a = mesh.Vertices[0], *b = mesh.Vertices[3];
        FlagContourEdge_Private(*t, 0);
        // Vertices 0, 3, 2 and 4 surround vertex 1; the collapse takes 3 out.
        EXPECT_EQ(GetVertexStar(before).Ring.size(), 4u);
        if (isHeld) FlagContourEdge_Private(*heir, 1);

        EXPECT_EQ(CollapseSliverEdge_Private(mesh, nullptr, t, a, b), !isHeld);
        ExpectSound(mesh);
        EXPECT_EQ(b == a, !isHeld);
        EXPECT_EQ(GetVertexStar(before).Ring.size(), isHeld ? 4u : 3u);
        // After a collapse t is gone and mustn't be read. Its mark on the edge between vertices 0
        // and 1 has to turn up on heir, which takes its place there.
        EXPECT_TRUE(isHeld ? t->GetAttribEdge(0) : heir->GetAttribEdge(heir->GetEdge(a, before)));
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
