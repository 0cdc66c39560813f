/*
 * Checks the closed-form distances against a numeric search on random lines, segments and cubes,
 * then against cases worked out by hand. The search measures the squared distance itself and
 * shares no step with the code under test. The seed is fixed, so a failing case comes back on the
 * next run.
 */
#include "kyl/math/geometry/BoxDistance.h"

#include <gtest/gtest.h>

#include "kyl/testing/Random.h"

namespace kyl::Math::Details {
namespace {

// Closing in on the least distance between two places, as it falls and then rises along a line.
double Search(const GPointDouble& p, const GVector3& d, double low, double high, const GPointDouble& centre,
              double halfSize) {
    const auto at = [&](double t) {
        const GVector3 q = p + t * d - centre;
        double sum = 0.0;
        for (const double x : {q.x, q.y, q.z}) sum += std::pow(std::max(std::abs(x) - halfSize, 0.0), 2.0);
        return sum;
    };
    for (int i = 0; i < 120; ++i) {
        const double third = (high - low) / 3.0;
        // On a tie the least value lies between both probes, so dropping either end keeps it. Two
        // thirds remain each time: 120 rounds take a range of 200 below what a double resolves.
        if (at(low + third) < at(high - third))
            high -= third;
        else
            low += third;
    }
    return at((low + high) / 2.0);
}

TEST(BoxDistance, AgreesWithSearch) {
    Testing::Random generator(1);
    const auto number = [&generator](double size) {
        return (double(generator()) / double(generator.max()) * 2.0 - 1.0) * size;
    };
    const auto vector = [&number](double size) {
        // Drawn ahead of the call, since C++ leaves the order of evaluating arguments open and
        // compilers could give different vectors.
        const double x = number(size), y = number(size);
        return GVector3(x, y, number(size));
    };
    int meeting = 0;
    for (int i = 0; i < 3000; ++i) {
        const GPointDouble centre(vector(5.0)), p = centre + vector(4.0);
        GVector3 d = vector(1.0);
        // Exact zeros reach the branch for an axis along which the line doesn't move: i = 5, 10,
        // 15 clear y, z, x.
        if (i % 5 == 0) d[std::size_t(i / 5 % 3)] = 0.0;
        if (i % 7 == 0) d = i % 2 ? GVector3(0, 0, -1) : GVector3(1, 0, 0);
        d.Normalize();
        const double halfSize = std::abs(number(2.0)), halfLength = std::abs(number(3.0));
        const double line = SquareDistLineBox(p, d, centre, halfSize);
        const double segment = SquareDistSegmentBox(p, d, halfLength, centre, halfSize);
        EXPECT_NEAR(line, Search(p, d, -100.0, 100.0, centre, halfSize), 1e-9);
        EXPECT_NEAR(segment, Search(p, d, -halfLength, halfLength, centre, halfSize), 1e-9);
        EXPECT_LE(line, segment + 1e-12);
        meeting += line == 0.0;
    }
    // Both outcomes must be common, or the comparison above would hardly test one of them.
    EXPECT_GT(meeting, 300);
    EXPECT_LT(meeting, 2700);
}

TEST(BoxDistance, KnownPlaces) {
    const GPointDouble centre(1, 1, 1);
    const double diagonal = std::sqrt(0.5);
    EXPECT_EQ(SquareDistLineBox({9, 1, 1}, {1, 0, 0}, centre, 1.0), 0.0);
    EXPECT_EQ(SquareDistLineBox({9, 4, 1}, {1, 0, 0}, centre, 1.0), 4.0);
    EXPECT_EQ(SquareDistLineBox({9, 2, 2}, {1, 0, 0}, centre, 1.0), 0.0) << "along an edge";
    // The line is x + y = 6 and the edge x = y = 2, which are sqrt(2) apart.
    EXPECT_NEAR(SquareDistLineBox({4, 2, 1}, {diagonal, -diagonal, 0}, centre, 1.0), 2.0, 1e-12) << "past an edge";
    // The segment starts at x = 7, 5 from the face at x = 2.
    EXPECT_EQ(SquareDistSegmentBox({9, 1, 1}, {1, 0, 0}, 2.0, centre, 1.0), 25.0) << "points at it";
    EXPECT_EQ(SquareDistSegmentBox({9, 1, 1}, {1, 0, 0}, 7.0, centre, 1.0), 0.0);
    EXPECT_EQ(SquareDistSegmentBox({1, 1, 1}, {1, 0, 0}, 0.1, centre, 1.0), 0.0) << "inside";
    EXPECT_TRUE(std::isnan(SquareDistLineBox({std::nan(""), 1, 1}, {1, 0, 0}, centre, 1.0))) << "nowhere";
}

}  // namespace
}  // namespace kyl::Math::Details
