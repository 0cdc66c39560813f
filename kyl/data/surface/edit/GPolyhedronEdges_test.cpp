/*
 * Checks the turn around a vertex from one free edge to the next, and what builds on it. Repeated
 * turns have to follow a whole border in both directions, while a turn around an inner vertex has
 * to report that there is none. On damaged meshes the mode decides whether a bad link is cut,
 * completed or refused. The search for a free edge at a vertex is compared with a plain walk
 * through its fan, and the last test follows a border that may hang over one of its own triangles.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <set>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/primitive/VertexUtils.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using Primitive::NextCorner;
namespace Shapes = Testing::Shapes;

// From a free edge, along the border, until it comes back; either around each edge's end or around its start.
std::size_t WalkBorder(Triangle* t, int edge, bool onwards) {
    // A number for each edge of the mesh: edge 2 of triangle 4 gets 14.
    const auto key = [](const Triangle* at, int k) { return at->TableIndex * 3 + unsigned(k); };
    std::set<unsigned> met;
    // The corner is the pivot of the next turn: the end of the edge leads forwards, its start
    // backwards.
    auto k = static_cast<signed char>(edge), corner = static_cast<signed char>(onwards ? NextCorner(edge) : edge);
    // Stops at the first edge met twice, so the walk ends even if it never returns to where it
    // began.
    while (met.insert(key(t, k)).second) {
        const MeshVertex* const pivot = t->Vertex[corner];
        EXPECT_EQ(GPolyhedron2::NextFacetOnContour(t, k, corner, t, k, corner, nullptr, 2), 0);
        EXPECT_EQ(t->Neighbor[k], nullptr);
        EXPECT_EQ(t->Vertex[onwards ? k : NextCorner(k)], pivot);
        // The corner has to be the far end of the new edge, or the next turn would go around the
        // same pivot again.
        EXPECT_EQ(corner, onwards ? NextCorner(k) : k);
    }
    return met.size();
}

TEST(Border, IsWalkedBothWays) {
    GPolyhedron mesh = Shapes::Sheet(6, 5);
    std::vector<Triangle*> middle{mesh.Triangles[2 * (2 * 6 + 2)], mesh.Triangles[2 * (2 * 6 + 2) + 1],
                                  mesh.Triangles[2 * (2 * 6 + 3) + 1]};
    mesh.RemoveTriFromPoly(middle);
    std::set<std::size_t> lengths;
    for (Triangle* const t : mesh.GetTriangles()) {
        for (int k = 0; k < 3; ++k) {
            if (t->Neighbor[k]) continue;
            const std::size_t length = WalkBorder(t, k, true);
            EXPECT_EQ(WalkBorder(t, k, false), length);
            lengths.insert(length);
        }
    }
    // The hole is three triangles in a row, with 3 * 3 - 2 * 2 = 5 edges around it; the outline
    // has 2 * (6 + 5) = 22.
    EXPECT_EQ(lengths, (std::set<std::size_t>{5, 22}));
}

TEST(Border, IsAbsentAroundInnerVertices) {
    for (const auto& [name, mesh] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        for (MeshVertex* const v : mesh.Vertices) {
            bool isFree = false;
            Primitive::WalkFan(v->TriUsing, v, [&](const Triangle& t, int corner) {
                // The two edges at v: one starts at its corner, the other ends there.
                isFree |= !t.Neighbor[corner] || !t.Neighbor[Primitive::PreviousCorner(corner)];
            });
            const Triangle* const found = Primitive::VertexUtils::IsOnFreeEdge(v);
            ASSERT_EQ(found != nullptr, isFree);
            if (found) {
                EXPECT_GE(found->FindVertexIndex(v), 0);
            }
        }
    }
    MeshVertex alone;
    EXPECT_EQ(Primitive::VertexUtils::IsOnFreeEdge(&alone), nullptr);
}

TEST(Border, IsFoundAroundAVertexOfVeryManyTriangles) {
    constexpr unsigned Count = 12'000;
    std::vector<GPointDouble> points = {{0, 0, 0}};
    std::vector<Shapes::Corners> triangles;
    for (unsigned i = 0; i <= Count; ++i) {
        const double angle = std::numbers::pi * i / Count;
        points.push_back({std::cos(angle), std::sin(angle), 0});
        if (i > 0) triangles.push_back({0, i, i + 1});
    }
    GPolyhedron mesh = Shapes::FromArrays(points, triangles);
    MeshVertex* const middle = mesh.Vertices[0];
    // Either start is one triangle away from one end of the open fan and 11,998 from the other.
    // Whichever way a search turns first, one of them gives it the long way.
    for (const unsigned i : {1u, Count - 2}) {
        middle->TriUsing = mesh.Triangles[i];
        EXPECT_NE(Primitive::VertexUtils::IsOnFreeEdge(middle), nullptr);
    }
}

// Turns around the middle of a closed fan of six triangles, whose second one is damaged.
struct Damage {
    const char* name;
    void (*inflict)(GPolyhedron& mesh, Triangle& t, int corner);
    // 0 is a free edge found, 1 none, 2 none but a link was completed, 3 a refusal.
    short results[3];  // by mode
    bool isMended;     // in mode 1
};

TEST(Border, MendsDamageOnTheWay) {
    const auto none = [](GPolyhedron&, Triangle&, int) {};
    const auto oneSided = [](GPolyhedron&, Triangle& t, int corner) {
        // Takes away the link by which the second triangle leads back to the start; the start
        // still points to it.
        t.Neighbor[Primitive::PreviousCorner(corner)] = nullptr;
    };
    const auto doubleVertex = [](GPolyhedron& mesh, Triangle& t, int corner) {
        auto* const twin = new MeshVertex(t.Vertex[corner]->Position);
        mesh.Vertices.RecordNewElm(twin);
        // Only this triangle gets the twin, so the pivot can't be found in it by pointer, just by
        // position.
        t.Vertex[corner] = twin;
        twin->TriUsing = &t;
    };
    const Damage cases[] = {
        {"none", none, {1, 1, 1}, true},
        {"a link that doesn't lead back", oneSided, {0, 2, 3}, true},
        {"a second vertex in the middle", doubleVertex, {1, 1, 3}, true},
    };
    for (const Damage& damage : cases) {
        for (short mode = 0; mode < 3; ++mode) {
            SCOPED_TRACE(std::string(damage.name) + ", mode " + std::to_string(mode));
            GPolyhedron mesh = Shapes::Sheet(2, 2);
            MeshVertex* const middle = mesh.Vertices[4];
            Triangle* const start = middle->TriUsing;
            const int corner = start->FindVertexIndex(middle);
            // The turn leaves the start across this edge, so it meets the damage at its first
            // step.
            Triangle* const second = start->Neighbor[corner];
            damage.inflict(mesh, *second, second->FindVertexIndex(middle));

            Triangle* next = nullptr;
            signed char edge = -1, end = -1;
            Collection::TableSimpleOf<Triangle> passed;
            EXPECT_EQ(GPolyhedron2::NextFacetOnContour(start, short(Primitive::PreviousCorner(corner)), short(corner),
                                                       next, edge, end, &passed, mode),
                      damage.results[mode]);
            if (mode == 1) {
                EXPECT_EQ(mesh.GetBrokenInvariant(), "");
                // The full circle has six triangles, and the start isn't recorded.
                EXPECT_EQ(passed.size(), 5u);
            }
            // Cutting must also leave a sound mesh. Mode 2 isn't checked, because it refuses and
            // leaves the damage in place.
            if (mode == 0) {
                EXPECT_EQ(mesh.GetBrokenInvariant(), "");
            }
        }
    }
}

TEST(Border, ComesBackOverATriangleWhenTheSheetIsRolled) {
    // A strip that is rolled up: its end hangs over its beginning, at the given height.
    const auto strip = [](double height) {
        return Shapes::FromArrays(
            {{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {4, 4, 0}, {8, 0, 4}, {8, 4, 4}, {1.1, 1.2, height}, {1.3, 2.2, height}},
            {{0, 1, 3}, {0, 3, 2}, {1, 4, 5}, {1, 5, 3}, {4, 6, 7}, {4, 7, 5}});
    };
    // The border passes (1.1, 1.2), which lies over the inside of triangle {0, 3, 2} since 1.1 <
    // 1.2. Its height is then its distance: 0.5 is below the limit of 1.0, 3.0 is not.
    const GPolyhedron near = strip(0.5), far = strip(3.0);
    EXPECT_EQ(GPolyhedron2::ContourComesBackOverTriangle(*near.Triangles[1], 1, 1.0), 1);
    EXPECT_EQ(GPolyhedron2::ContourComesBackOverTriangle(*far.Triangles[1], 1, 1.0), 0);
}

}  // namespace
}  // namespace kyl::Data::Surface
