/*
 * Sets a second triangle against a fixed one in the plane z = 0, with legs of 6 along the axes,
 * and checks how they intersect and whether they are similar. The test for degenerate triangles
 * uses the same helper but looks at the second triangle alone.
 */
#include "kyl/algo/meshrepair/TriangleIntersections.h"

#include <gtest/gtest.h>

#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshRepair {
namespace {

using namespace Testing;
using Points = std::vector<GPointDouble>;

// The fixed corners go in front, so the second triangle has the vertices 3 to 5 and is
// Triangles[1].
GPolyhedron PairWith(Points second) {
    second.insert(second.begin(), {{0, 0, 0}, {6, 0, 0}, {0, 6, 0}});
    return Shapes::FromArrays(second, {{0, 1, 2}, {3, 4, 5}});
}

TEST(TriangleIntersections, Segments) {
    const struct {
        const char* name;
        Points second;
        std::size_t count;
        // The sum over all segments. For the tip inside, 2 and 2.5 come from the second triangle's
        // edges and 1.5 from the fixed one's side between them, which makes 6.
        double length;
        bool coplanar = false;
    } cases[] = {
        {"apart", {{1, 1, 1}, {2, 1, 1}, {1, 2, 3}}, 0, 0},
        {"pierces", {{1, 1, -1}, {1, 1, 1}, {3, 1, 1}}, 1, 1},
        {"from its corner through its edge", {{1, 1, 0}, {3, 1, 1}, {3, 1, -1}}, 1, 2},
        {"from its corner to crossing edges", {{1, 0, -1}, {1, 2, 0}, {1, 0, 1}}, 1, 2},
        {"the same, other corner first", {{1, 0, 1}, {1, 0, -1}, {1, 2, 0}}, 1, 2},
        {"stands on it but for rounding", {{1, 1, 1e-9}, {3, 1, -1e-9}, {2, 1, 2}}, 1, 2},
        {"touches with a corner", {{1, 1, 0}, {1, 1, 1}, {3, 1, 1}}, 1, 0},
        {"common edge", {{6, 0, 1e-7}, {0, 0, 0}, {1, 1, 1}}, 0, 0},
        {"common corner", {{0, 0, 0}, {1, 1, 1}, {2, 1, 1}}, 0, 0},
        {"cuts from a common corner", {{0, 0, 0}, {1.5, 2, 1}, {1.5, 2, -1}}, 1, 2.5},
        {"flat neighbour", {{6, 0, 0}, {0, 0, 0}, {1, -1, 0}}, 0, 0, true},
        {"reversed copy", {{6, 0, 0}, {0, 0, 0}, {0, 6, 0}}, 0, 0, true},
        {"inside", {{1, 1, 0}, {2.5, 1, 0}, {1, 3, 0}}, 3, 6, true},
        {"a tip inside", {{2, 2, 0}, {2, -2, 0}, {5, -2, 0}}, 3, 6, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const GPolyhedron pair = PairWith(c.second);
        const Intersections found = ComputeIntersections(*pair.Triangles[0], *pair.Triangles[1], 1e-6);
        EXPECT_EQ(found.AreCoplanar, c.coplanar);
        EXPECT_EQ(found.Segments.size(), c.count);
        double length = 0.0;
        for (const auto& [start, end] : found.Segments) length += (end - start).Length();
        EXPECT_NEAR(length, c.length, 1e-12);
    }
}

TEST(TriangleIntersections, SimilarTriangles) {
    const auto areSimilar = [](const Points& second, bool checkOrientation) {
        const GPolyhedron pair = PairWith(second);
        return AreTrianglesSimilar(*pair.Triangles[0], *pair.Triangles[1], 0.0, checkOrientation);
    };
    // The tolerance of 0 stands for the absolute accuracy, which these two lines place between
    // 9e-6 and 2e-5. The corners are only rotated, so the normals agree; the swap further down
    // reverses one.
    EXPECT_TRUE(areSimilar({{6, 0, 9e-6}, {0, 6, 0}, {0, 0, 0}}, true));
    EXPECT_FALSE(areSimilar({{6, 0, 2e-5}, {0, 6, 0}, {0, 0, 0}}, true));
    EXPECT_TRUE(areSimilar({{6, 0, 0}, {0, 0, 0}, {0, 6, 0}}, false));
    EXPECT_FALSE(areSimilar({{6, 0, 0}, {0, 0, 0}, {0, 6, 0}}, true));
}

TEST(TriangleIntersections, DegenerateTriangles) {
    const auto isDegenerate = [](const GPointDouble& apex, double tolerance) {
        // The temporary mesh lives until the call has returned, so the reference to its triangle
        // holds.
        return IsDegenerateTriangle(*PairWith({{0, 0, 0}, {100, 0, 0}, apex}).Triangles[1], tolerance);
    };
    EXPECT_TRUE(isDegenerate({50, 0, 0}, 0.0));
    // The apex is 0.005 from a corner, too far to coincide with it, but the angle at the origin is
    // about 0.005 / 100 = 0.00005 radians, below the limit of 0.0001.
    EXPECT_TRUE(isDegenerate({100, 0.005, 0}, 0.0));  // by its angle
    // The angles at the base are about 0.1 / 50 = 0.002 radians, so the height decides: its square
    // is 0.01, against 0.0081 here and 0.0121 in the next line.
    EXPECT_FALSE(isDegenerate({50, 0.1, 0}, 0.09));
    EXPECT_TRUE(isDegenerate({50, 0.1, 0}, 0.11));  // by its height
}

}  // namespace
}  // namespace kyl::Algo::MeshRepair
