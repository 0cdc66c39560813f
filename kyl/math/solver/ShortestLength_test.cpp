/*
 * Checks the nearest-point search and the path shortening against lengths measured here. The path
 * tests keep their points in a vector and hand over a table of addresses, so the search reorders
 * addresses alone and the vector keeps the first order. It must not grow while a table points into
 * it.
 */
#include "kyl/math/solver/ShortestLength.h"

#include <gtest/gtest.h>

#include "kyl/math/GPointSimple.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Random.h"

namespace kyl::General::Util1 {
namespace {

using namespace Testing;

// Of the path after the search, which must hold each point once.
double ShortenedLength(std::vector<GPointDouble> points, bool in3D) {
    Collection::TableSimpleOf<GPointDouble> table;
    for (GPointDouble& p : points) table.Add(&p);
    ShortestLength(table, in3D);

    double length = 0.0;
    for (std::size_t i = 1; i < table.size(); ++i) {
        const GVector3 d = *table[i] - *table[i - 1];
        length += GVector3(d.x, d.y, in3D ? d.z : 0.0).Length();
    }
    // Sorting by address restores the vector's order, so an address replaced by a double shows up
    // as a mismatch.
    std::sort(table.begin(), table.end());
    for (std::size_t i = 0; i < points.size(); ++i) EXPECT_EQ(table[i], &points[i]);
    return length;
}

TEST(Util1, NearestPoint) {
    const GPointDouble a(2, 0, 0), b(0, 2, 0), above(0, 0, 5), *const points[] = {&above, &a, &b};
    double square = 0.0;
    // The squared distances are 25, 4 and 4, and the first of the equal ones wins.
    EXPECT_EQ(NearestPoint(GPointDouble(), points, 3, square, true), 1u);
    EXPECT_EQ(square, 4.0);
    EXPECT_EQ(NearestPoint(GPointDouble(), points, 3, square, false), 0u);
    EXPECT_EQ(square, 0.0);
    EXPECT_EQ(NearestPoint(GPointSimple(), nullptr, 0, square, true), 0u);
    EXPECT_EQ(square, double(std::numeric_limits<float>::max()));
}

TEST(Util1, ShortestLengthPutsShuffledPointsInOrder) {
    // Corners of a unit square: about 3.83 long as given, 3 along three sides.
    EXPECT_EQ(ShortenedLength({{0, 0, 0}, {1, 1, 0}, {1, 0, 0}, {0, 1, 0}}, true), 3.0);
    for (const unsigned seed : {1u, 2u, 3u}) {
        Random random(seed);
        std::vector<GPointDouble> row, scattered;
        for (int i = 0; i <= 200; ++i) {
            // x alone puts neighbours 1 apart, so the flat length is exactly 200; a search that
            // counted z would choose another order.
            row.push_back({double(i), 0, random.Number(0, 1000)});
            scattered.push_back({random.Number(), 0, random.Number()});
        }
        std::ranges::shuffle(row, random);
        EXPECT_EQ(ShortenedLength(row, false), 200.0);
        EXPECT_LT(ShortenedLength(scattered, true), 12.0);  // from 105; the shortest is about 10.5
    }
}

// Clumps, so that some edges are much longer than most.
TEST(Util1, ShortestLengthLeavesNothingToGainInALongPath) {
    for (const bool in3D : {false, true}) {
        Random random(4);
        std::vector<GPointDouble> points;
        for (int i = 0; i < 900; ++i) points.push_back(random.Point({0, 0, 0}, {1, 1, 1}) + GVector3(i % 7 * 5, 0, 0));
        Collection::TableSimpleOf<GPointDouble> path;
        for (GPointDouble& p : points) path.Add(&p);
        ShortestLength(path, in3D);

        const std::size_t last = path.size() - 1;
        const auto distance = [&](std::size_t a, std::size_t b) {
            const GVector3 d = *path[a] - *path[b];
            return GVector3(d.x, d.y, in3D ? d.z : 0.0).Length();
        };
        double most = 0.0;
        for (std::size_t i = 1; i < last; ++i) {
            const double removal = distance(i - 1, i) + distance(i, i + 1) - distance(i - 1, i + 1);
            for (std::size_t j = 0; j < last; ++j) {
                // The edges that end at point i go away when it is taken out. Counted here, either
                // would report the whole removal as a gain.
                if (j == i || j + 1 == i) continue;
                const double edge = distance(j, j + 1);
                most = std::max(most, removal + edge - distance(j, i) - distance(i, j + 1));
                // Edges (j, j + 1) and (i, i + 1) give way to (j, i) and (j + 1, i + 1), as when
                // the stretch between them is reversed.
                most = std::max(most, edge + distance(i, i + 1) - distance(i, j) - distance(i + 1, j + 1));
            }
        }
        EXPECT_LT(most, 1e-3);  // from 30; moves that gain next to nothing aren't made
    }
}

// One point was put far from its place, and a stretch was turned round.
TEST(Util1, ShortestLengthMendsAPathWhereItWasChanged) {
    std::vector<GPointDouble> row;
    for (int i = 0; i <= 600; ++i) row.emplace_back(i, 0, 0);
    Collection::TableSimpleOf<GPointDouble> path;
    for (GPointDouble& p : row) path.Add(&p);
    // Point 300 goes to place 10, and points 10 to 299 each move up one. The places listed below
    // lie around both ends of this move and of the reversed stretch 400 to 499.
    std::rotate(path.begin() + 10, path.begin() + 300, path.begin() + 301);
    std::reverse(path.begin() + 400, path.begin() + 500);
    ShortestLength(path, true, {9, 10, 11, 300, 301, 399, 400, 499, 500});
    for (std::uint32_t i = 0; i <= 600; ++i) EXPECT_EQ(path[i], &row[i]);
}

TEST(Util1, ShortestLengthLosesNoPointOfHardInput) {
    for (const auto& [name, points] : HardInput::PointSets()) {
        SCOPED_TRACE(name);
        ShortenedLength(points, true);
    }
}

}  // namespace
}  // namespace kyl::General::Util1
