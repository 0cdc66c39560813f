/*
 * Tests the kernels for neighbouring field values against brute force and against small cases
 * worked out by hand. Random vertices go through the kernels that the two lookup functions return,
 * and the results are compared with trying every turn or a block of lattice points. What "index"
 * returns is turned back into vectors or points and must match what "pair" returns. Fixed inputs
 * along the axes cover ties, a folded surface and opposite normals.
 */
#include <numbers>

#include "kyl/algo/fieldremesher/field/Symmetry_internal.h"
#include "kyl/testing/FloatMeshes.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using namespace Testing::FloatMeshes;

constexpr Vector3f X{1, 0, 0}, Y{0, 1, 0};

struct Vertex {
    Vector3f p, n, q, o;
};

// The kernels normalise nothing, so n and q get unit length here. Both q and o - p are made
// tangential to n, which puts the lattice into the tangent plane at p.
Vertex RandomVertex(Random& random) {
    const Vector3f p = ToFloat(random.Vector(-0.1, 0.1)), n = (Up + ToFloat(random.Vector(-0.3, 0.3))).normalized();
    return {p, n, tangential(ToFloat(random.Direction()), n).normalized(), p + tangential(ToFloat(random.Vector()), n)};
}

// Turns lattice coordinates into a point, so that the results of "index" and "pair" can be
// compared. With steps {1, 2} and scale 0.4 it gives o + 0.4 q + 0.8 t.
Vector3f PointAt(const Vertex& v, int symmetry, Vector2i steps, float scale) {
    const Vector3f t = symmetry == 4 ? cross(v.n, v.q) : rotate_plus60(v.q, v.n);
    return v.o + (v.q * float(steps.a) + t * float(steps.b)) * scale;
}

TEST(Symmetry, TurnsGoCounterClockwise) {
    for (const int symmetry : {2, 4, 6}) {
        for (int k = 0; k < symmetry; ++k) {
            const float angle = 2 * std::numbers::pi_v<float> * float(k) / float(symmetry);
            EXPECT_TRUE(
                IsNear(orientation_kernels(symmetry, true).rotate(X, Up, k), {std::cos(angle), std::sin(angle), 0}));
        }
    }
    EXPECT_THROW(rotate60(X, Up, 6), std::runtime_error);
    EXPECT_THROW(orientation_kernels(3, true), std::runtime_error);
    EXPECT_THROW(position_kernels(6, true), std::runtime_error);
}

TEST(Symmetry, OrientationKernelsFindTheBestOfAllTurns) {
    Random random;
    for (int trial = 0; trial < 600; ++trial) {
        // Symmetry repeats after three trials and the extrinsic flag after two, so six trials in a
        // row meet each combination once.
        const int symmetry = 2 + 2 * (trial % 3);
        const bool extrinsic = trial % 2;
        const auto [pair, index, rotate] = orientation_kernels(symmetry, extrinsic);
        const Vertex i = RandomVertex(random), j = RandomVertex(random);
        // The intrinsic kernels compare within the plane of i. There qJ is carried over first, and
        // its turns then go about the normal of i.
        const Vector3f qJ = extrinsic ? j.q : transport_to_normal(j.q, j.n, i.n), nJ = extrinsic ? j.n : i.n;
        float best = -1.0f;
        for (int a = 0; a < symmetry; ++a)
            for (int b = 0; b < symmetry; ++b) best = std::max(best, dot(rotate(i.q, i.n, a), rotate(qJ, nJ, b)));

        const auto [first, second] = pair(i.q, i.n, j.q, j.n);
        // Several pairs of turns can agree equally well, so the agreement is compared and not the
        // vectors themselves.
        EXPECT_NEAR(dot(first, second), best, 2e-4) << trial;
        const auto [turnsI, turnsJ] = index(i.q, i.n, j.q, j.n);
        // The extrinsic kernel for six turns counts one step ahead of rotate60: its 1 means no
        // turn, and its 0 means five steps, as (0 + 5) % 6 = 5. The shift is the same on both
        // sides and cancels in second - first.
        const int offset = extrinsic && symmetry == 6 ? 5 : 0;
        EXPECT_TRUE(IsNear(rotate(i.q, i.n, (turnsI + offset) % symmetry), first)) << trial;
        EXPECT_TRUE(IsNear(rotate(qJ, nJ, (turnsJ + offset) % symmetry), second)) << trial;
    }
}

TEST(Symmetry, Ties) {
    // Three quarter turns bring Y to X. Turning X once to meet Y would agree just as well, so this
    // fixes which of the equal pairs is given.
    EXPECT_EQ(orientation_index_extrinsic_4(X, Up, Y, Up), std::pair(0, 3));
    EXPECT_EQ(orientation_index_extrinsic_2(X, Up, Y, Up).second, 0);
    EXPECT_EQ(orientation_index_intrinsic_2(X, Up, Y, Up).second, 1);
    // The point is the middle of a cell, equally far from four corners. Both halves go away from
    // zero: 0.5 to 1 and -0.5 to -1.
    EXPECT_EQ(lattice_round_quad({}, X, Up, {0.5f, -0.5f, 0}, 1, 1), (Vector3f{1, -1, 0}));
}

TEST(Symmetry, PositionKernelsGiveTheLatticePointsThatTheirIndicesName) {
    Random random;
    const float scale = 0.4f, invScale = 2.5f;
    for (int trial = 0; trial < 400; ++trial) {
        const int symmetry = 3 + trial % 2;
        const auto [pair, index, round] = position_kernels(symmetry, true);
        const Vertex i = RandomVertex(random), j = RandomVertex(random);
        const auto [a, b] = pair(i.p, i.n, i.q, i.o, j.p, j.n, j.q, j.o, scale, invScale);
        float error = 0;
        const auto [stepsI, stepsJ] = index(i.p, i.n, i.q, i.o, j.p, j.n, j.q, j.o, scale, invScale, &error);
        EXPECT_TRUE(IsNear(a, PointAt(i, symmetry, stepsI, scale)));
        EXPECT_TRUE(IsNear(b, PointAt(j, symmetry, stepsJ, scale)));
        EXPECT_NEAR(error, (a - b).squaredNorm(), 1e-6);

        float nearest = Infinity;
        // k runs through all steps from -8 to 8 in both directions: 0 gives {-8, -8}, 144 gives
        // {0, 0} and 288 gives {8, 8}.
        for (int k = 0; k < 17 * 17; ++k)
            nearest = std::min(nearest, (PointAt(i, symmetry, {k / 17 - 8, k % 17 - 8}, scale) - i.p).norm());
        EXPECT_NEAR((round(i.o, i.q, i.n, i.p, scale, invScale) - i.p).norm(), nearest, 1e-5);
    }
}

// A sheet of squared paper, folded at a right angle along the y axis.
TEST(Symmetry, IntrinsicKernelsUnfoldTheSurface) {
    // Unfolding turns the normal X into Up and so takes (0, y, z) to (-z, y, 0). It brings oJ to
    // (0.7, 2.1, 0), which is one step along q and two along t beyond oI, hence the steps {-1, -2}
    // below.
    const Vector3f pI{-0.2f, 0, 0}, oI{-0.3f, 0.1f, 0}, pJ{0, 0, -0.2f}, oJ{0, 2.1f, -0.7f};
    EXPECT_TRUE(IsNear(tangent_planes_midpoint(pI, Up, pJ, X), {}, 1e-4f));
    EXPECT_TRUE(IsNear(transport_to_normal(-Up, X, Up), X));
    EXPECT_TRUE(IsNear(position_pair_intrinsic_quad(pI, Up, X, oI, pJ, X, -Up, oJ, 1, 1).second, oI, 1e-4f));
    EXPECT_EQ(position_index_intrinsic_quad(pI, Up, X, oI, pJ, X, -Up, oJ, 1, 1, nullptr).second, (Vector2i{-1, -2}));
}

// Opposite normals define no single axis to turn about, and their tangent planes share no single
// line. The results must still be finite.
TEST(Symmetry, OppositeNormalsGiveNumbers) {
    EXPECT_EQ(transport_to_normal(X, Up, -Up), X);
    for (const int symmetry : {3, 4})
        for (const bool extrinsic : {false, true})
            EXPECT_TRUE(
                position_kernels(symmetry, extrinsic).pair({}, Up, X, {}, X, -Up, Y, X, 1, 1).second.isFinite());
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
