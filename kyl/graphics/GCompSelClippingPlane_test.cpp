/*
 * Checks the visibility states and counters mainly against a single plane at x = 0 that hides
 * positive x, so that the expected results can be read off the x coordinate. Cubes are also
 * compared with a plain count of their hidden corners, for random pairs of planes. The remaining
 * tests cover how the states of several triangles combine, and that a transformed set of planes
 * leaves its earlier copy alone and agrees with a table of the same planes.
 */
#include "kyl/graphics/GCompSelClippingPlane.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Graphics {
namespace {

using Data::Feature::FPlane;
using State = GCompSelClippingPlane::EVisibilityState;

// The normal has length 2 on purpose of no result: the expected states hold for distances measured
// with a unit normal. A sphere of radius 1 at x = 1.5 with tolerance 1 is Partial because 1.5 is
// within 2, whereas a height of 3 would hide it.
GCompSelClippingPlane CutAtX0() {
    GCompSelClippingPlane planes;
    planes.AddPlane({0, 0, 0}, {2, 0, 0});
    return planes;
}

TEST(GCompSelClippingPlane, PointsAndBodies) {
    const GCompSelClippingPlane none, planes = CutAtX0();
    EXPECT_TRUE(none.IsPointVisible({1, 0, 0}, 0.0));
    EXPECT_TRUE(planes.IsPointVisible({1e-6, 0, 0}, 1e-5));
    EXPECT_FALSE(planes.IsPointVisible({1e-6, 0, 0}, 0.0));
    // The normal runs along an axis, so a cube reaches as far as a sphere and both columns agree.
    // At x = 1.5 a body of size 1 clears the plane by 0.5: it is Hidden with tolerance 0 and
    // Partial with tolerance 1.
    const struct {
        double X, Size, Tolerance;
        State Cube, Sphere;
    } cases[] = {
        {3.0, 1.0, 0.0, State::Hidden, State::Hidden},   {-3.0, 1.0, 0.0, State::Visible, State::Visible},
        {0.5, 1.0, 0.1, State::Partial, State::Partial}, {0.5, 1.0, 0.0, State::Partial, State::Partial},
        {1.5, 1.0, 0.0, State::Hidden, State::Hidden},   {1.5, 1.0, 1.0, State::Partial, State::Partial},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.X);
        EXPECT_EQ(none.IsCubeVisible({c.X, 0, 0}, c.Size, c.Tolerance), State::Visible);
        EXPECT_EQ(planes.IsCubeVisible({c.X, 0, 0}, c.Size, c.Tolerance), c.Cube);
        EXPECT_EQ(planes.IsSphereVisible({c.X, 0, 0}, c.Size, c.Tolerance), c.Sphere);
    }
}

// A cube is hidden when its corners are, all by one plane, and cut when some are.
TEST(GCompSelClippingPlane, CubesByTheirCorners) {
    Testing::Random random(2);
    std::uniform_real_distribution<double> any(-1.0, 1.0);
    // Braces draw the three numbers from left to right; as arguments in parentheses their order
    // would be unspecified.
    const auto vector = [&] { return GVector3{any(random), any(random), any(random)}; };
    int counts[3] = {};
    for (int i = 0; i < 2000; ++i) {
        GCompSelClippingPlane planes;
        // Two planes are needed to meet the case where one cuts the cube and the other hides it.
        for (int plane = 0; plane < 2; ++plane) {
            // Drawn in a statement of its own, because the order in which the arguments of a call
            // are evaluated is unspecified.
            const GPointDouble p(vector());
            planes.AddPlane(p, vector());
        }
        const GPointDouble centre(vector());
        State expected = State::Visible;
        for (const FPlane& plane : planes) {
            int hidden = 0;
            // The bits of k choose the signs: k = 5 gives the corner (0.3, -0.3, 0.3).
            for (int k = 0; k < 8; ++k) {
                const GVector3 corner = 0.3 * GVector3(k & 1 ? 1 : -1, k & 2 ? 1 : -1, k & 4 ? 1 : -1);
                hidden += Dot(centre + corner - plane.Center, plane.Normal) > 0.0;
            }
            // Hidden is final, and all eight corners must be hidden by the same plane. Four hidden
            // by each of two planes make the cube Partial.
            if (hidden > 0 && expected != State::Hidden) expected = hidden == 8 ? State::Hidden : State::Partial;
        }
        EXPECT_EQ(planes.IsCubeVisible(centre, 0.3, 0.0), expected);
        ++counts[int(expected)];
    }
    // The states index the counts as 0, 1 and 2. Each must occur often enough among the 2000 cubes
    // for the comparison to mean something.
    for (const int count : counts) EXPECT_GT(count, 100);
}

TEST(GCompSelClippingPlane, Triangles) {
    const GCompSelClippingPlane planes = CutAtX0();
    MeshVertex vertices[6] = {MeshVertex(-2, 0, 0), MeshVertex(-1, 0, 0), MeshVertex(-1, 1, 0),
                              MeshVertex(1, 0, 0),  MeshVertex(2, 0, 0),  MeshVertex(1, 1, 0)};
    // By their x coordinates the corners are at -2, -1, -1 for the first, -2, 1, -1 for the second
    // and 1, 2, 1 for the third.
    Triangle visible(&vertices[0], &vertices[1], &vertices[2]), cut(&vertices[0], &vertices[3], &vertices[2]),
        hidden(&vertices[3], &vertices[4], &vertices[5]);
    const struct {
        std::vector<const Triangle*> Triangles;
        State Expected;
    } cases[] = {
        {{}, State::Hidden},      {{&visible, &visible}, State::Visible}, {{&hidden}, State::Hidden},
        {{&cut}, State::Partial}, {{&hidden, &visible}, State::Partial},
    };
    // A hidden and a visible triangle together are Partial although the plane cuts neither of
    // them.
    for (const auto& c : cases) EXPECT_EQ(planes.AreTrianglesVisible(c.Triangles, 0.0), c.Expected);
}

TEST(GCompSelClippingPlane, Meshes) {
    const GCompSelClippingPlane none, planes = CutAtX0();
    // The expected states fit a cube that spans x to x + 1. At -1 one face lies in the plane
    // itself and still counts as visible.
    const auto stateAt = [](const GCompSelClippingPlane& set, double x) {
        return set.IsMeshVisible(Data::Surface::Mesh(Testing::Shapes::Cube(1.0, {x, 0, 0})), 1e-5);
    };
    EXPECT_EQ(stateAt(planes, -1.0), State::Visible);
    EXPECT_EQ(stateAt(planes, -0.5), State::Partial);
    EXPECT_EQ(stateAt(planes, 0.5), State::Hidden);
    EXPECT_EQ(stateAt(none, 0.5), State::Visible);
    EXPECT_EQ(none.IsMeshVisible(Data::Surface::Mesh(), 0.0), State::Hidden);
}

TEST(GCompSelClippingPlane, CopiesAndMoves) {
    GCompSelClippingPlane planes = CutAtX0();
    const GCompSelClippingPlane before = planes;
    // Half a turn about z makes the normal point to negative x, and the shift takes the plane to x
    // = 5. What was cut away above 0 is now cut away below 5, so 4 is hidden and 6 visible.
    Matrix3x3 half;
    half.InitRotOz(std::acos(-1.0));
    planes *= Matrix3x4(half, GVector3(5, 0, 0));
    EXPECT_FALSE(planes.IsPointVisible({4, 0, 0}, 0.0));
    EXPECT_TRUE(planes.IsPointVisible({6, 0, 0}, 0.0));
    // The moved plane would hide this point, so the copy must have kept its own.
    EXPECT_TRUE(before.IsPointVisible({-1, 0, 0}, 0.0));

    Collection::TableClusterOf<FPlane> table;
    for (const FPlane& plane : planes) table.New(plane);
    EXPECT_FALSE(GCompSelClippingPlane::IsPointVisible({4, 0, 0}, table, 0.0));
    EXPECT_TRUE(GCompSelClippingPlane::IsPointVisible({6, 0, 0}, table, 0.0));
}

TEST(GCompSelClippingPlane, Counters) {
    const GCompSelClippingPlane planes = CutAtX0();
    const double inner = 0.5;
    const struct {
        double X;
        bool Result;
        ClippingCounter Expected;  // of a sphere of radius 1
    } cases[] = {
        {2.0, true, {1, 1, 1, 0, 0, 0}},  {0.7, true, {1, 1, 0, 1, 0, 0}},  {0.3, true, {1, 1, 0, 1, 0, 1}},
        {-0.3, true, {1, 0, 0, 1, 1, 1}}, {-0.7, true, {1, 0, 0, 0, 1, 1}}, {-2.0, false, {1, 0, 0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.X);
        for (const bool reverse : {false, true}) {
            ClippingCounter counter;
            // Mirroring the centre and reversing the side cancel out, so one expected row serves
            // both rounds. Each call gets a fresh counter, since the counts add up.
            EXPECT_EQ(planes.UpdateCounters({reverse ? -c.X : c.X, 0, 0}, 1.0, &inner, counter, reverse), c.Result);
            // Comparing bytes works because the counter consists of six 32-bit numbers without
            // padding. The rows list them in the order of declaration.
            EXPECT_EQ(std::memcmp(&counter, &c.Expected, sizeof counter), 0);
        }
    }
}

}  // namespace
}  // namespace kyl::Graphics
