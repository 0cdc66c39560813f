/*
 * Cuts one tilted triangle along several sets of segments and judges the pieces by what must hold
 * for any triangulation: their number, their area and the sides that follow the segments. Which
 * diagonals are chosen is left open.
 */
#include "kyl/algo/meshrepair/RetriangulateByIntersections.h"

#include <gtest/gtest.h>

#include "kyl/math/GVector3.h"

namespace kyl::Algo::MeshRepair::Details {
namespace {

TEST(RetriangulateByIntersections, PiecesCoverTheTriangleAndFollowTheSegments) {
    // Lifts flat coordinates into a sloping plane away from the origin, so that rounding takes
    // part.
    const auto at = [](double x, double y) { return GPointDouble(1000.1 + x, 0.3 * x + y, 0.7 * x - 0.2 * y); };
    const TriangleCorners triangle{at(0, 0), at(6, 0), at(0, 6)};
    const GVector3 normal(triangle[0], triangle[1], triangle[2], false);
    const struct {
        const char* name;
        decltype(Intersections::Segments) segments;
        // One, plus two for each point inside and one for each on a side: the cross has four ends
        // and a crossing, so 1 + 2 * 5 = 11.
        std::size_t pieces;
    } cases[] = {
        {"a side", {{at(0, 0), at(6, 0)}}, 1},
        {"a point", {{at(1, 1), at(1, 1)}}, 3},
        {"from side to side, twice", {{at(2, 0), at(0, 2)}, {at(0, 2), at(2, 0)}}, 3},
        {"a cross", {{at(1, 1), at(2, 2)}, {at(1, 2), at(2, 1)}}, 11},
        {"a T", {{at(1, 1), at(3, 1)}, {at(2, 2), at(2, 1 - 1e-8)}}, 9},
        {"an overlap", {{at(1, 1), at(3, 1)}, {at(4, 1), at(2, 1)}}, 9},
        {"an overlap from one end", {{at(1, 1), at(3, 1)}, {at(1, 1), at(2, 1)}}, 7},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto pieces = RetriangulateByIntersections(triangle, {{0, 1, c.segments}}, 1e-6);
        EXPECT_EQ(pieces.size(), c.pieces);
        // Signed, so a piece that faces the other way would lower the sum.
        double share = 0.0;
        for (const TriangleCorners& p : pieces) share += Dot(GVector3(p[0], p[1], p[2], false), normal);
        EXPECT_NEAR(share / normal.SquareLength(), 1.0, 1e-9);

        for (const auto& [start, end] : c.segments) {
            const auto isOn = [&](const GPointDouble& p) {
                return (p - start).Length() + (p - end).Length() < (end - start).Length() + 1e-6;
            };
            // A side inside the triangle belongs to two pieces, which run it in opposite
            // directions; dropping the negative one counts it once.
            double covered = 0.0;  // by the sides that run its way
            for (const TriangleCorners& p : pieces)
                for (std::size_t k = 0; k < 3; ++k)
                    if (const GPointDouble& next = p[(k + 1) % 3]; isOn(p[k]) && isOn(next))
                        covered += std::max(0.0, Dot(next - p[k], (end - start).Normalized()));
            EXPECT_NEAR(covered, (end - start).Length(), 1e-6);
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::MeshRepair::Details
