/*
 * Tries the ear tests on contours small enough to work out by hand: two tests build them from bare
 * points, the third walks the border of a real sheet, as it asks about edges of a mesh.
 */
#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"

#include <gtest/gtest.h>

#include <deque>
#include <numbers>

#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Reconstruction::Details {
namespace {

using std::numbers::pi;

// Without triangles. The first ear has its corner at the second point.
struct Contour : KylContTriExtList {
    explicit Contour(const std::vector<GPointDouble>& points) {
        for (const GPointDouble& p : points) InsertLast(&vertices.emplace_back(p), nullptr);
    }
    // A deque, since the cells point to the vertices, which a growing vector would move.
    std::deque<MeshVertex> vertices;
};

TEST(HoleCorners, SharpCornersComeFirst) {
    const double wide = 175.0 * pi / 180.0;
    // With no triangles beyond the edges, the sum is the corner's angle alone: 1 / 0.5 = 2. At 175
    // degrees the inverse is also multiplied by what is left to pi, which gives 5 / 175.
    for (const auto& [angle, expected] : {std::pair(0.0, 1e100), {0.5, 2.0}, {2.0, 0.5}, {wide, (pi - wide) / wide}}) {
        const GPointDouble a(1.0, 0.0, 0.0), b(std::cos(angle), std::sin(angle), 0.0);
        double ofCell = 0.0, ofPoints = 0.0;
        EXPECT_EQ(CornerPriority(*Contour({a, {}, b}).First, &ofCell), angle != wide);
        EXPECT_EQ(CornerPriorityOfPoints(a, b, {}, nullptr, nullptr, &ofPoints), angle != wide);
        EXPECT_NEAR(ofCell / expected, 1.0, 1e-9);
        EXPECT_EQ(ofPoints, ofCell);
    }
}

TEST(HoleCorners, VerticesOverAnEarBlockIt) {
    // (2, -0.2) is within the ear's circle, 2.2 from its centre (2, 2) with a radius of 2.83, but
    // beyond an edge of the ear.
    const struct {
        GPointDouble other;
        std::optional<double> wall;
        bool isBlocked;
    } cases[] = {{{5, 5, 0}, {}, false}, {{1, 1, 0}, {}, true},   {{2, -0.2, 0}, {}, false},
                 {{1, 1, 1}, {}, true},  {{1, 1, 1}, 0.5, false}, {{1, 1, 0.3}, 0.5, true}};
    for (const auto& c : cases)
        EXPECT_EQ(IsEarBlocked(*Contour({{4, 0, 0}, {}, {0, 4, 0}, c.other}).First, c.wall), c.isBlocked) << &c - cases;
    EXPECT_TRUE(IsEarBlocked(*Contour({{-1, 0, 0}, {}, {1, 0, 0}, {0, 9, 0}}).First, {}));
}

TEST(HoleCorners, AnEarMustNotRepeatAnEdge) {
    const auto square = Testing::Shapes::Sheet(1, 1);
    MeshHole(square.Triangles[0], -1).ForEachCell([](const KylContTriExtCell& cell) {
        // Where both sides belong to one triangle, its third side already joins the ends of the
        // ear.
        EXPECT_EQ(IsHoleVertexAlreadyLinked(cell), cell.BorderTriangle == cell.Next->BorderTriangle);
    });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction::Details
