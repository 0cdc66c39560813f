/*
 * Checks matrix operations against rules that hold for random input, such as a matrix times its
 * inverse giving the identity, and against small cases worked by hand. Many checks go in a circle:
 * build a matrix from angles, an axis or a quaternion, take it apart, rebuild it and compare the
 * two matrices. The comparison takes the largest absolute element of the difference, so a
 * tolerance bounds the worst element. The tests share no state, but within a test one matrix often
 * serves several calls, and a failing call must then overwrite or keep what the previous one left.
 */
#include "kyl/math/Matrix3x3.h"
#include "kyl/testing/Random.h"

#include <gtest/gtest.h>

#include <numbers>

namespace kyl::Math::Algebra {
namespace {

using std::numbers::pi;
using Testing::Random;

double Difference(const Matrix3x3& a, const Matrix3x3& b) {
    double difference = 0.0;
    for (int i = 0; i < 3; ++i) difference = std::max(difference, (a.Row(i) - b.Row(i)).MaxAbs());
    return difference;
}
double Difference(const GVector3& a, const GVector3& b) { return (a - b).MaxAbs(); }

// The product with the transpose holds the dot products of the rows, so it is the identity just
// when they are orthonormal. A mirror passes that too; the sign of the determinant, -1 instead of
// 1, keeps it out.
bool IsRotation(const Matrix3x3& m) {
    return Difference(m.TimesTranspose(m), Matrix3x3()) < 1e-14 && m.Determinant() > 0.0;
}

Matrix3x3 AboutZ(double angle) {
    Matrix3x3 m;
    m.InitRotOz(angle);
    return m;
}

TEST(Matrix3x3, ProductsAndInverse) {
    Random random;
    for (int i = 0; i < 100; ++i) {
        const Matrix3x3 a = random.Matrix(), b = random.Matrix();
        const GVector3 v = random.Vector();
        EXPECT_LT(Difference(a * b * v, a * (b * v)), 1e-14);
        EXPECT_LT(Difference(a.TimesTranspose(b), a * b.Transpose()), 1e-15);
        // The error of an inverse grows as the determinant shrinks, and the tolerance follows: a
        // determinant of 0.01 allows 1e-12 where 1 allows 1e-14.
        const double rounding = 1e-14 / std::abs(a.Determinant());
        EXPECT_LT(Difference(a * a.Inverse(), Matrix3x3()), rounding);
        GVector3 x;
        ASSERT_EQ(Matrix3x3::Solve3Equations(a, v, x), 0);
        EXPECT_LT(Difference(a * x, v), rounding);
    }
    // The second row is twice the first, so the determinant is exactly 0. The sevens show that a
    // failed solve leaves its output alone, while Inverse reports failure through a null matrix.
    const Matrix3x3 singular(1, 2, 3, 2, 4, 6, 0, 0, 1);
    GVector3 x(7, 7, 7);
    EXPECT_EQ(Matrix3x3::Solve3Equations(singular, {1, 1, 1}, x), 1);
    EXPECT_TRUE(x.equals({7, 7, 7}));
    EXPECT_TRUE(singular.Inverse().IsNull());
}

TEST(Matrix3x3, FramesAlongADirection) {
    Matrix3x3 m;
    EXPECT_EQ(m.InitLandmarkZ({0, 0, 2}), 0);
    EXPECT_EQ(m, Matrix3x3());
    // The axes of the frame are its rows, so the given direction lands in the last row. World y
    // and z fill the first two, a cyclic exchange with determinant 1.
    EXPECT_EQ(m.InitLandmarkZ({1, 0, 0}), 0);
    EXPECT_EQ(m, Matrix3x3(0, 1, 0, 0, 0, 1, 1, 0, 0));
    EXPECT_EQ(m.InitLandmarkZ({0.01, 0, 1}), 0);
    EXPECT_GT(m.m[0][0], 0.99);  // a steep direction keeps x near x
    EXPECT_EQ(m.InitLandmarkZ({}), 1);
    EXPECT_EQ(m, Matrix3x3());
}

TEST(Matrix3x3, FramesFromTwoDirections) {
    Random random;
    for (int axisA = 0; axisA < 3; ++axisA) {
        for (int axisB = 0; axisB < 3; ++axisB) {
            SCOPED_TRACE(testing::Message() << axisA << ", " << axisB);
            if (axisA == axisB) continue;
            // The axis numbers add up to 3, so this is the one left over: 0 and 2 leave 1. As b
            // lies in the plane of the other two axes, its component along this one must vanish.
            const int third = 3 - axisA - axisB;
            for (int i = 0; i < 20; ++i) {
                const GVector3 a = random.Vector(), b = random.Vector();
                Matrix3x3 m;
                m.InitFromVect(a, axisA, b, axisB);
                EXPECT_TRUE(IsRotation(m));
                EXPECT_LT(Difference(m.Row(axisA), a.Normalized()), 1e-15);
                EXPECT_GT(Dot(m.Row(axisB), b), 0.0);
                EXPECT_LT(std::abs(Dot(m.Row(third), b)), 1e-14);

                // Parallel, but for rounding or a little more.
                for (const GVector3& parallel : {a * 3.7, a * -0.3 + b * 1e-15, a + b * 1e-13, GVector3()}) {
                    // Here b no longer fixes the turn about a, so only the row along a and the
                    // properness of the rotation can be checked.
                    m.InitFromVect(a, axisA, parallel, axisB);
                    EXPECT_TRUE(IsRotation(m));
                    EXPECT_LT(Difference(m.Row(axisA), a.Normalized()), 1e-15);
                }
            }
        }
    }
    Matrix3x3 m;
    // The null a is replaced by axis 1 itself, world y, and b already points along z, so the
    // result is the identity.
    m.InitFromVect({}, 1, {0, 0, 3}, 2);
    EXPECT_EQ(m, Matrix3x3());
    const Matrix3x3 before = m = AboutZ(1.0);
    // Equal axes and an axis number beyond 2 both leave the matrix as it was, unlike the failing
    // calls elsewhere that reset it to the identity.
    m.InitFromVect({1, 2, 3}, 1, {3, 2, 1}, 1);
    m.InitFromVect({1, 2, 3}, 1, {3, 2, 1}, 3);
    EXPECT_EQ(m, before);
}

TEST(Matrix3x3, RotationAboutAnAxis) {
    Matrix3x3 m;
    EXPECT_EQ(m.InitRot({0, 0, 5}, 30, 1), 0);
    EXPECT_LT(Difference(m, AboutZ(pi / 6)), 1e-15);
    // The identity is the correct rotation for an angle of 0, yet the call returns 1, so that
    // value alone doesn't tell a caller that the axis was null.
    EXPECT_EQ(m.InitRot({0, 0, 5}, 0, 0), 1);
    EXPECT_EQ(m, Matrix3x3());
    EXPECT_EQ(m.InitRot(GVector3(), 30, 1), 1);
    // Only the xy part counts: (0, 2) turns a quarter clockwise to (2, 0), and the 9 stays. The
    // form with two vectors turns the second onto the first, here x onto y, hence anticlockwise.
    EXPECT_EQ(m.InitRotOz(GVector3(0, 2, 9)), 0);
    EXPECT_LT(Difference(m * GVector3(0, 2, 9), {2, 0, 9}), 1e-15);
    EXPECT_EQ(m.InitRotOz(GVector3(0, 2, 9), GVector3(1, 0, 0)), 0);
    EXPECT_LT(Difference(m, AboutZ(pi / 2)), 1e-15);
    EXPECT_EQ(m.InitRotOz(GVector3(0, 2, 9), GVector3(0, 0, 1)), 1);
    EXPECT_EQ(m, Matrix3x3());
}

TEST(Matrix3x3, RotationOfOneDirectionOntoAnother) {
    Random random;
    Matrix3x3 m;
    for (int i = 0; i < 200; ++i) {
        const GVector3 u = random.Vector(), w = random.Vector(), side = random.Vector();
        // The last ones are nearly opposite: the plane of the rotation is barely defined.
        for (const GVector3& from : {w, u * 2.0, u * -1.0, side * 1e-6 - u, side * 1e-11 - u, side * 1e-12 - u}) {
            ASSERT_EQ(m.InitRot(u, from), 0);
            EXPECT_TRUE(IsRotation(m));
            EXPECT_LT(Difference(m * from.Normalized(), u.Normalized()), 2e-11);
        }
        const GVector3 u2 = random.Vector(), w2 = random.Vector();
        ASSERT_EQ(m.InitRot(u, u2, w, w2), 0);
        EXPECT_TRUE(IsRotation(m));
        EXPECT_LT(Difference(m * w.Normalized(), u.Normalized()), 1e-13);
        // Only the first direction can be matched exactly, since the angle between w and w2
        // differs from that between u and u2. The image of w2 must lie in the plane of u and u2,
        // on the same side of u as u2.
        EXPECT_LT(std::abs(Dot(Cross(u, u2), m * w2)), 1e-13);
        EXPECT_GT(Dot(Cross(u, u2), Cross(u, m * w2)), 0.0);
    }
    EXPECT_EQ(m.InitRot(GVector3(1, 2, 3), GVector3(2, 4, 6)), 0);
    EXPECT_EQ(m, Matrix3x3());
    // Opposite directions leave the axis of the half turn open. This expects z for the y
    // direction, which negates x and y.
    EXPECT_EQ(m.InitRot(GVector3(0, 1, 0), GVector3(0, -1, 0)), 0);
    EXPECT_LT(Difference(m, Matrix3x3(-1, 0, 0, 0, -1, 0, 0, 0, 1)), 1e-15);
    EXPECT_EQ(m.InitRot(GVector3(), GVector3(1, 0, 0)), 1);
    EXPECT_EQ(m, Matrix3x3());
}

TEST(Matrix3x3, AnglesRebuildTheMatrix) {
    const double quarter = pi / 2.0;
    for (short order = 0; order < 3; ++order) {
        for (const double a1 : {-quarter, -1.0, 0.0, 0.3, quarter, 2.9}) {
            for (const double a2 : {-quarter, -0.7, 0.0, 0.5, quarter, 2.0}) {
                for (const double a3 : {-2.5, 0.0, 0.7, quarter, pi}) {
                    SCOPED_TRACE(testing::Message() << "order " << order << ": " << a1 << " " << a2 << " " << a3);
                    Matrix3x3 m, again;
                    ASSERT_EQ(m.InitRot(a1, a2, a3, 0, order), 0);
                    ASSERT_TRUE(IsRotation(m));
                    double b1 = 9.0, b2 = 9.0, b3 = 9.0, scales[3] = {};
                    // Multiplying by a diagonal matrix on the right stretches the columns, to
                    // lengths 2, 3 and 4. AngleGet has to divide these out before it reads the
                    // angles.
                    const Matrix3x3 scaled = m * Matrix3x3(2, 0, 0, 0, 3, 0, 0, 0, 4);
                    ASSERT_EQ(scaled.AngleGet(order, b1, b2, b3, scales), 0);
                    EXPECT_NEAR(scales[2], 4.0, 1e-14);
                    again.InitRot(b1, b2, b3, 0, order);
                    EXPECT_LT(Difference(m, again), 1e-14);
                    // Two sets of angles give the same rotation, and the smaller must be returned.
                    // In order 0, (2.9, 2.0, pi) also equals (2.9 - pi, pi - 2.0, 0), whose sum is
                    // about 1.4 instead of 8.0.
                    EXPECT_LE(std::abs(b1) + std::abs(b2) + std::abs(b3),
                              std::abs(a1) + std::abs(a2) + std::abs(a3) + 1e-14);

                    Matrix3x3 written = m;  // with nine digits
                    for (auto& row : written.m)
                        for (double& element : row) element = std::round(element * 1e9) / 1e9;
                    ASSERT_EQ(written.AngleGet(order, b1, b2, b3), 0);
                    again.InitRot(b1, b2, b3, 0, order);
                    EXPECT_LT(Difference(m, again), 1e-8);
                }
            }
        }
    }
}

// As from a file with six decimals. Of the two outer angles neither is sure then, but they must suit each other.
TEST(Matrix3x3, AnglesNearAQuarterTurnRebuildARoundedMatrix) {
    for (short order = 0; order < 3; ++order) {
        for (const double sign : {-1.0, 1.0}) {
            for (const double missing : {1.0, 0.1, 0.01, 1e-4, 1e-6}) {
                SCOPED_TRACE(testing::Message() << "order " << order << ", short of a quarter turn by " << missing);
                double angles[3] = {0.7, 0.7, 0.7}, b1 = 0.0, b2 = 0.0, b3 = 0.0;
                // The middle rotation is a2 in order 0 and a1 in the other two. Near a quarter
                // turn of it the outer axes almost coincide, so only the sum or difference of the
                // outer angles is well defined.
                angles[order == 0 ? 1 : 0] = sign * (90.0 - missing) * pi / 180.0;
                Matrix3x3 m, again;
                m.InitRot(angles[0], angles[1], angles[2], 0, order);
                // Rounding moves an element by up to 5e-7, but those that tell the outer angles
                // apart shrink with the cosine of the middle one: about 1.7e-4 at 0.01 degrees
                // short, and 1.7e-8 at 1e-6, which rounds to 0.
                for (auto& row : m.m)
                    for (double& element : row) element = std::round(element * 1e6) / 1e6;
                ASSERT_EQ(m.AngleGet(order, b1, b2, b3), 0);
                again.InitRot(b1, b2, b3, 0, order);
                EXPECT_LT(Difference(m, again), 3e-6);
            }
        }
    }
}

TEST(Matrix3x3, AngleUnitsAndFailures) {
    Matrix3x3 degrees, grads;
    EXPECT_EQ(degrees.InitRot(90, 45, 0, 1, 0), 0);
    EXPECT_EQ(grads.InitRot(100, 50, 0, 2, 0), 0);
    EXPECT_LT(Difference(degrees, grads), 1e-15);
    EXPECT_EQ(grads.InitRot(1, 2, 3, 3, 0), 1);
    EXPECT_EQ(grads, Matrix3x3());
    EXPECT_EQ(degrees.InitRot(1, 2, 3, 0, 3), 1);
    EXPECT_EQ(degrees, Matrix3x3());

    double a1 = 9.0, a2 = 9.0, a3 = 9.0;
    // An unknown order also sets the angles to 0, so the nines must not survive.
    EXPECT_EQ(Matrix3x3().AngleGet(5, a1, a2, a3), 2);
    EXPECT_EQ(std::abs(a1) + std::abs(a2) + std::abs(a3), 0.0);
    EXPECT_EQ(Matrix3x3(1, 0, 0, 0, 1, 0, 0, 0, 0).GetEuler(a1, a2, a3), 1);  // a null column has no direction

    // From one order and unit to another and back.
    double angles[2][3] = {{0.2, -0.4, 0.9}, {}}, back[2][3] = {};
    EXPECT_EQ(Matrix3x3::AnglePhotogrammetric({0, 2}, {0, 1}, angles), 0);
    // The converted angles become the input of the way back, with orders and units exchanged. They
    // return unchanged because the middle angle, -0.4, is within a quarter turn.
    std::copy_n(angles[1], 3, back[0]);
    EXPECT_EQ(Matrix3x3::AnglePhotogrammetric({2, 0}, {1, 0}, back), 0);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(back[1][i], angles[0][i], 1e-13);
    EXPECT_EQ(Matrix3x3::AnglePhotogrammetric({0, 2}, {0, 3}, angles), 1);
}

TEST(Matrix3x3, AxisAndAngle) {
    Random random;
    GVector3 axis;
    double angle = 0.0;
    // The ends of the range are the hard cases: the cosine of 1e-9 rounds to 1, and near pi the
    // sine, which carries the direction of the axis, fades away.
    for (const double turned : {1e-9, 0.1, 1.0, 3.0, pi - 2e-5, pi - 5e-6, pi}) {
        for (int i = 0; i < 20; ++i) {
            SCOPED_TRACE(testing::Message() << turned << " rad, axis " << i);
            Matrix3x3 m, again;
            m.InitRot(i < 3 ? -Matrix3x3().Row(i) : random.Vector(), turned, 0);
            m.ToAxisAngle(axis, angle);
            again.InitRot(axis, angle, 0);
            EXPECT_NEAR(angle, turned, 1e-14);
            // At pi an axis and its opposite give the same rotation, so the matrices are compared
            // and not the axes.
            EXPECT_LT(Difference(m, again), 1e-10);
        }
    }
    AboutZ(pi).ToAxisAngle(axis, angle);
    EXPECT_EQ(angle, pi);
    EXPECT_LT(Difference(axis, GVector3::ZDir), 1e-15);
    Matrix3x3().ToAxisAngle(axis, angle);
    EXPECT_EQ(angle, 0.0);
    EXPECT_TRUE(axis.equals(GVector3::XDir));

    Matrix3x3 m = AboutZ(0.4);
    // The matrix is both output and starting point, so Interpolate must not overwrite it before
    // reading it. A quarter of the way from 0.4 to 1.2 is 0.6.
    m.Interpolate(0.25, m, AboutZ(1.2));
    EXPECT_LT(Difference(m, AboutZ(0.6)), 1e-14);
    // A part below 0 is held at the first matrix, and both ends are returned exactly, without a
    // trip through axis and angle.
    m.Interpolate(-1, AboutZ(1), AboutZ(2));
    EXPECT_EQ(m, AboutZ(1));
    m.Interpolate(1, AboutZ(1), AboutZ(2));
    EXPECT_EQ(m, AboutZ(2));
}

TEST(Matrix3x3, Quaternions) {
    Random random;
    for (int i = 0; i < 20; ++i) {
        Matrix3x3 m, again;
        const GVector3 axis = random.Vector();
        m.InitRot(axis, 3.0 * random.Number(-1.0, 1.0), 0);
        double q[4];
        EXPECT_EQ(m.GetQuaternion(q), 0);
        EXPECT_EQ(again.InitQuaternion(q), 0);
        // A quaternion and its negative stand for the same rotation, so the matrix is what has to
        // come back.
        EXPECT_LT(Difference(m, again), 1e-14);
    }
}

TEST(Matrix3x3, SingularValues) {
    Random random;
    // The fixed cases cover rank 0 and 1, equal singular values, a mirror, and a lone 5 that must
    // move to the first place.
    std::vector<Matrix3x3> matrices = {Matrix3x3(nullptr), Matrix3x3(), Matrix3x3(1, 2, 3, 2, 4, 6, 3, 6, 9),
                                       Matrix3x3(1, 0, 0, 0, 1, 0, 0, 0, -1), Matrix3x3(0, 0, 0, 0, 5, 0, 0, 0, 0)};
    for (int i = 0; i < 50; ++i) matrices.push_back(random.Matrix());
    for (const Matrix3x3& m : matrices) {
        SCOPED_TRACE(testing::Message() << "matrix " << &m - matrices.data());
        Matrix3x3 u, s, w;
        m.ComputeSVD(u, s, w);
        EXPECT_LT(Difference(u * s * w, m), 1e-14);
        EXPECT_TRUE(IsRotation(w));
        EXPECT_GE(s.m[0][0], s.m[1][1]);
        EXPECT_GE(s.m[1][1], std::abs(s.m[2][2]));
        // With the diagonal cleared, whatever remains lies beside it, so this tells whether s is
        // truly diagonal.
        s.m[0][0] = s.m[1][1] = s.m[2][2] = 0.0;
        EXPECT_TRUE(s.IsNull());
    }
}

TEST(Matrix3x3, RotationTimesScale) {
    const Matrix3x3 null(nullptr), scale(2, 0, 0, 0, 3, 0, 0, 0, 4), mirror(1, 0, 0, 0, 1, 0, 0, 0, -1);
    const struct {
        const char* name;
        Matrix3x3 whole, rotation, scale;
    } cases[] = {
        {"both", AboutZ(0.3) * scale, AboutZ(0.3), scale},
        {"identity", Matrix3x3(), Matrix3x3(), Matrix3x3()},
        {"mirror", mirror, mirror, Matrix3x3()},
        {"null", null, null, null},
        {"null column", Matrix3x3(1, 0, 0, 0, 1, 0, 0, 0, 0), null, null},
        {"shear", Matrix3x3(1, 1, 0, 0, 1, 0, 0, 0, 1), null, null},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // A mirror stays in the first factor and the scales remain positive. A null column has no
        // direction to recover, and the shear's columns (1, 0, 0) and (1, 1, 0) aren't
        // perpendicular, so both give two null matrices.
        const auto [rotation, factors] = c.whole.DecomposeTransform();
        EXPECT_LT(Difference(rotation, c.rotation), 1e-15);
        EXPECT_LT(Difference(factors, c.scale), 1e-15);
    }
    Random random;
    const Matrix3x3 m = random.Matrix();
    Matrix3x3 ortho;
    m.ComputeGramSchmidtOrtho(ortho);
    EXPECT_LT(Difference(ortho.TimesTranspose(ortho), Matrix3x3()), 1e-12);  // columns nearly in a plane cost digits
    EXPECT_LT(Difference(ortho.Column(0), m.Column(0).Normalized()), 1e-15);
    EXPECT_GT(Dot(ortho.Column(1), m.Column(1)), 0.0);
}

TEST(Matrix3x3, Tests) {
    const Matrix3x3 mirror(1, 0, 0, 0, 1, 0, 0, 0, -1);
    EXPECT_FALSE(mirror.IsOrthonormal(true));
    // IsRotationTransform doesn't look at the determinant, so a mirror passes it; a caller needing
    // a proper rotation has to use IsOrthonormal(true).
    EXPECT_TRUE(mirror.IsOrthonormal(false) && mirror.IsRotationTransform());
    EXPECT_TRUE(AboutZ(1).IsOrthonormal(true));
    EXPECT_FALSE(Matrix3x3(nullptr).IsOrthonormal(false));
    EXPECT_TRUE(Matrix3x3(1, -0.5, 0, 0, 2, 0, 0, 0, 3).IsDiagonalAndPositive());
    EXPECT_FALSE(Matrix3x3(1, 0.5, 0, 0, 2, 0, 0, 0, 3).IsDiagonalAndPositive());
    EXPECT_FALSE(Matrix3x3(1, 0, 0, 0, 0, 0, 0, 0, 3).IsScaleTransform());

    // The first differing element decides: 1 against 2 in the top row outweighs 5 against 3 in the
    // last. A matrix is not less than itself, as ordered containers require.
    const Matrix3x3 less(0, 1, 0, 0, 0, 0, 0, 0, 5), more(0, 2, 0, 0, 0, 0, 0, 0, 3);
    EXPECT_TRUE(std::less<Matrix3x3>()(less, more));
    EXPECT_FALSE(std::less<Matrix3x3>()(more, less) || std::less<Matrix3x3>()(less, less));
}

}  // namespace
}  // namespace kyl::Math::Algebra
