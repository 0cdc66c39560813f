/*
 * Checks the cube functions against plain, slower reckonings on random shapes: planes against all
 * eight corners, segments against points sampled along them, and the line test against the line
 * distance. A second test pins exact values for touching shapes, null directions and segments that
 * miss a cube spanning 0..2, 1..3 and 2..4.
 */
#include "kyl/partition/selection/CubeTests.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "kyl/math/geometry/Distance.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Selection {
namespace {

TEST(CubeTests, AgreeWithCornersAndSamples) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> number(-3.0, 3.0);
    for (int n = 0; n < 2000; ++n) {
        const GPointDouble centre{number(random), number(random), number(random)},
            p{number(random), number(random), number(random)};
        const GVector3 direction = GVector3{number(random), number(random), number(random)}.Normalized();
        const double half = std::abs(number(random)) * 0.5, length = std::abs(number(random));
        const VoxOcExplo3D cell{2 * half, 0.0, centre, nullptr};

        double least = std::numeric_limits<double>::max(), low = least, high = -least;
        for (int i = 0; i < 8; ++i) {
            // The bits of i pick the side on each axis: i = 5 gives +x, -y, +z.
            const GPointDouble corner = centre + half * GVector3(i & 1 ? 1 : -1, i & 2 ? 1 : -1, i & 4 ? 1 : -1);
            const double height = Dot(corner - p, direction);
            low = std::min(low, height);
            high = std::max(high, height);
            least = std::min(least, height * height);
        }
        const bool meets = low <= 0.0 && high >= 0.0;
        EXPECT_EQ(IsIntPlaneCube(p, 3.0 * direction, half, centre), meets);
        // With all corners on one side, the lowest of them is the nearest point of the cube.
        EXPECT_NEAR(SquareDistPlaneCube(p, direction, half, centre), meets ? 0.0 : least, 1e-12);

        double along = std::numeric_limits<double>::max();
        for (int i = 0; i <= 200; ++i)
            along = std::min(along, SquareDistPtCube(p + length * i / 200 * direction, half, centre));
        const double square = SquareDistLineCube(cell, p, direction, &length);
        EXPECT_LE(square, along + 1e-12);
        // The samples lie length / 200 apart, and a distance changes by no more than the way
        // moved, so the true minimum can't undercut the sampled one by more.
        EXPECT_GE(std::sqrt(square), std::sqrt(along) - length / 200);
        double range[2];
        EXPECT_EQ(InsideCube(cell, p, direction, range), SquareDistLineCube(cell, p, direction, nullptr) < 1e-20);
    }
}

TEST(CubeTests, CountTheBorderAsInside) {
    const GPointDouble centre(1, 2, 3);
    const VoxOcExplo3D cell{2.0, 0.0, centre, nullptr};
    double range[2];
    EXPECT_TRUE(InsideCube(cell, {-5, 3, 3}, {1, 0, 0}, range));
    EXPECT_EQ(range[0], 5.0);
    EXPECT_EQ(range[1], 7.0);
    EXPECT_TRUE(InsideCube(cell, centre, {}, range));
    EXPECT_EQ(range[0], -1e38);
    EXPECT_FALSE(InsideCube(cell, {5, 2, 3}, {}, nullptr));
    EXPECT_EQ(SquareDistPtCube({2, 3, 4}, 1.0, centre), 0.0);
    EXPECT_EQ(SquareDistPtCube({3, 2, 3}, 1.0, centre), 1.0);
    // The centre lies 3 normals' lengths away, and the reach is 1 + 1 + 1, so the gap is exactly
    // 0.
    EXPECT_TRUE(IsIntPlaneCube({2, 3, 4}, {1, 1, 1}, 1.0, centre));  // through a corner
    EXPECT_FALSE(IsIntPlaneCube({2.5, 0, 0}, {1, 0, 0}, 1.0, centre));
    EXPECT_TRUE(IsIntPlaneCube({9, 9, 9}, {}, 1.0, centre));
    const double length = 2.0;
    // From x = 4 back to the face at x = 2; a whole line would give 0.
    EXPECT_EQ(SquareDistLineCube(cell, {4, 2, 3}, {1, 0, 0}, &length), 4.0);   // points away from it
    EXPECT_EQ(SquareDistLineCube(cell, {-5, 2, 3}, {1, 0, 0}, &length), 9.0);  // ends before it
}

}  // namespace
}  // namespace kyl::Partition::Selection
