/*
 * Sets the overlap tests against a slow clipping on random triangles, then against touching and
 * flat ones with known answers, and reads back the printed text. Each random round reshapes one
 * pair in order: first free, then with a common corner, then with a common edge.
 */
#include "kyl/algo/intersection/Triangles2D.h"

#include <gtest/gtest.h>

#include <vector>

#include "kyl/testing/Random.h"

namespace kyl::Algo::Intersection {
namespace {

// The slow way: twice the area that is left of one triangle when it is clipped by the edges of the other.
double CommonArea(const Triangle2D& a, Triangle2D b) {
    // Clipping keeps what is left of each edge, so b must turn anticlockwise; a may turn either
    // way.
    if (Cross(b[1] - b[0], b[2] - b[0]) < 0.0) std::swap(b[1], b[2]);
    std::vector<Point2D> rest(a.begin(), a.end());
    for (int j = 0; j < 3; ++j) {
        std::vector<Point2D> inside;
        for (std::size_t i = 0; i < rest.size(); ++i) {
            const Point2D p = rest[i], q = rest[(i + 1) % rest.size()];
            const double s = Cross(b[(j + 1) % 3] - b[j], p - b[j]), t = Cross(b[(j + 1) % 3] - b[j], q - b[j]);
            if (s >= 0.0) inside.push_back(p);
            // With s = 3 and t = -1 the crossing lies 0.75 of the way to q. A corner on the line
            // has s = 0 and is kept once, without a crossing.
            if (s * t < 0.0) inside.push_back(p + (q - p) * (s / (s - t)));
        }
        rest = inside;
    }
    double area = 0.0;
    for (std::size_t i = 2; i < rest.size(); ++i) area += Cross(rest[i - 1] - rest[0], rest[i] - rest[0]);
    return std::abs(area);
}

TEST(Triangles2D, AgreeWithClippingInEveryOrderOfCorners) {
    Testing::Random random;
    const auto point = [&] { return Point2D{random.Number(), random.Number()}; };
    for (int round = 0; round < 2000; ++round) {
        Triangle2D a{point(), point(), point()}, b{point(), point(), point()};
        ASSERT_EQ(AreTrianglesIntersecting(a, b), CommonArea(a, b) > 1e-14);

        // Nine rounds pair each corner with each: round 5 gives i = 2, j = 1.
        const unsigned char i = round % 3, j = round / 3 % 3;
        const Point2D common = b[j] = a[i];
        const bool overlap = CommonArea(a, b) > 1e-14;
        ASSERT_EQ(AreTriangleWithCommonVertexIntersecting(a, b, common), overlap);
        ASSERT_EQ(AreTriangleWithCommonVertexIntersecting({b[2], b[1], b[0]}, a, common), overlap);

        // An edge runs from its corner to the next, so b's edge j now equals a's edge i.
        b[(j + 1) % 3] = a[(i + 1) % 3];
        ASSERT_EQ(AreNeighboringTriangleIntersecting(a, b, {i, j}), CommonArea(a, b) > 1e-14);
    }
}

TEST(Triangles2D, TouchingAndFlatOnes) {
    const Triangle2D t{{{0, 0}, {2, 0}, {0, 2}}};
    EXPECT_FALSE(AreTrianglesIntersecting(t, {{{1, -1}, {0, 0}, {2, 0}}}));
    EXPECT_TRUE(AreNeighboringTriangleIntersecting(t, {{{2, 0}, {0, 0}, {5, 0}}}, {0, 0}));
    EXPECT_TRUE(AreTriangleWithCommonVertexIntersecting(t, {{{0, 0}, {1, 0}, {1, -1}}}, {0, 0}));
    EXPECT_FALSE(AreTriangleWithCommonVertexIntersecting(t, {{{0, 0}, {-1, 0}, {-2, 0}}}, {0, 0}));
    // The second corner is within the accuracy of the common one, so the answer is false despite
    // the overlap.
    EXPECT_FALSE(AreTriangleWithCommonVertexIntersecting(t, {{{0, 0}, {1e-6, 0}, {1, 1}}}, {0, 0}));
}

TEST(Triangles2D, ArePrinted) {
    testing::internal::CaptureStdout();
    Helpers::Print2DTriangle({{{1.5, -2}, {0, 0}, {3, 4}}});
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "1.5,-2\n0,0\n3,4\n");
}

}  // namespace
}  // namespace kyl::Algo::Intersection
