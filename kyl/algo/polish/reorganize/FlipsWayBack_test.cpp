/*
 * Builds a wavy sheet with a blade over one valley, flips two valley edges into ridges, and lets
 * the flip that runs into the blade be taken back. The wayBack object must be made before the
 * flips, since it keeps the triangles as they were then. Heights on the edge across a square show
 * which flips stayed.
 */
#include "kyl/algo/polish/reorganize/FlipsWayBack_internal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Polish {
namespace {

// The edge across a square, whose flip makes a valley a ridge.
Triangle& AcrossSquare(const GPolyhedron& mesh, double x, int& edge) {
    for (Triangle* const t : mesh.Triangles)
        for (edge = 0; edge < 3; ++edge) {
            const GVector3 way = t->Corner((edge + 1) % 3) - t->Corner(edge);
            const GPointDouble middle = t->Corner(edge) + 0.5 * way;
            // Both diagonals of a square have their middle at x + 0.5, so this finds the edge
            // before and after a flip. The blade has constant y, which gives 0.
            if (way.x * way.y != 0.0 && middle.x == x + 0.5) return *t;
        }
    throw std::logic_error("no such square");
}

// A blade stands over the valley of the first square of a wavy sheet, and none over that of the last.
TEST(FlipsWayBack, OnlyWhatMadeTrianglesCrossGoesBack) {
    GPolyhedron mesh = Testing::Shapes::Sheet(3, 1);
    int edge = 0;
    const Triangle& first = AcrossSquare(mesh, 0.0, edge);
    const bool runsUp = first.Corner(edge).x == first.Corner(edge).y;
    // The diagonal gets height 0 at its ends and the other corners 1: if it runs from (0, 0) to
    // (1, 1), even sums give 0.
    for (MeshVertex* const v : mesh.Vertices) v->Position.z = (int(v->Position.x + v->Position.y) % 2 == 0) != runsUp;
    GPolyhedron blade = Testing::Shapes::Sheet(1, 1);
    // The blade reaches from z = 0.5 to 1.5, above the valley at 0 but cut by a ridge at 1.
    for (MeshVertex* const v : blade.Vertices) v->Position = {0.45 + 0.1 * v->Position.x, 0.5, 0.5 + v->Position.y};
    mesh.AddCompound(blade, /*orient=*/0, nullptr);
    const double area = mesh.GetSurface();

    const FlipsWayBack wayBack(mesh);
    for (const double x : {0.0, 2.0}) {
        Triangle& t = AcrossSquare(mesh, x, edge);
        ASSERT_TRUE(mesh.FlipEdge(t, edge));
    }
    wayBack.TakeBackCrossings(nullptr);
    const auto heightAcross = [&](double x) {
        const Triangle& t = AcrossSquare(mesh, x, edge);
        return t.Corner(edge).z;
    };
    EXPECT_EQ(heightAcross(0.0), 0.0);
    EXPECT_EQ(heightAcross(2.0), 1.0);
    EXPECT_NEAR(mesh.GetSurface(), area, 1e-9);
    const auto isLinkedBack = [](const Triangle* t) {
        return std::ranges::all_of(t->Neighbor,
                                   [t](const Triangle* n) { return !n || std::ranges::count(n->Neighbor, t) == 1; });
    };
    EXPECT_TRUE(std::ranges::all_of(mesh.Triangles, isLinkedBack));
}

}  // namespace
}  // namespace kyl::Algo::Polish
