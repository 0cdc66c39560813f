/*
 * Checks DenseMath mostly by what its results must satisfy: random inputs are solved, inverted or
 * decomposed, the results are multiplied back together, and the error is held against a multiple
 * of the machine epsilon or a small constant. The 3x3 templates run for float and double on a
 * fixture that wraps plain arrays in a small matrix type. The systems of any size use
 * Algebra::Matrix, whose row pointers are passed to DenseMath. Exact values stand where they are
 * known, as for determinants and singular systems. The generators start from fixed seeds.
 */
#include "kyl/math/solver/DenseMath.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "kyl/math/Matrix.h"
#include "kyl/testing/Random.h"

namespace kyl::Math::Utility {
namespace {

template <class T>
struct DenseMath3x3 : testing::Test {
    static constexpr T Eps = std::numeric_limits<T>::epsilon();
    // Each test gets a new fixture and so the same start. A draw added in the middle of a test
    // changes all the matrices after it.
    Testing::Random Random{1};
    std::normal_distribution<T> Normal;

    struct M {
        T m[3][3];

        M operator*(const M& b) const {
            M c;
            DenseMath::Multiply3x3(m, b.m, c.m);
            return c;
        }
        M Transposed() const {
            M t;
            DenseMath::Transpose3x3(m, t.m);
            return t;
        }
        // Expanded along the first row without DenseMath, so that an error in the determinants
        // there can't hide from the tests that ask for a rotation.
        T Determinant() const {
            return m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) -
                   m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
                   m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
        }
    };
    static M Diagonal(T a, T b, T c) { return {{{a, 0, 0}, {0, b, 0}, {0, 0, c}}}; }
    static T Difference(const M& a, const M& b) {
        T worst = 0;
        for (int i = 0; i < 9; ++i) {
            const T d = std::abs(a.m[i / 3][i % 3] - b.m[i / 3][i % 3]);
            if (!(d <= worst)) worst = d;
        }
        return worst;
    }
    // A mirrored matrix passes the product test too; only the determinant tells it from a
    // rotation.
    static bool IsRotation(const M& a) {
        return Difference(a * a.Transposed(), Diagonal(1, 1, 1)) < 20 * Eps && a.Determinant() > 0;
    }
    M Any() {
        M a;
        for (auto& row : a.m) {
            for (T& x : row) x = Normal(Random);
        }
        return a;
    }
};
using Floats = testing::Types<float, double>;
// Each typed test runs once per type. The fixture is a dependent base class there, which is why
// its members are reached through this.
TYPED_TEST_SUITE(DenseMath3x3, Floats);

TYPED_TEST(DenseMath3x3, InverseAndSolution) {
    using T = TypeParam;
    for (int trial = 0; trial < 1000; ++trial) {
        const auto A = this->Any();
        typename TestFixture::M inverse = A;
        DenseMath::Invert3x3(inverse.m, inverse.m);
        // The elements of A being of order 1, the largest element of the inverse tells how nearly
        // singular A is. The permitted errors grow by this factor.
        T size = 0;
        for (const auto& row : inverse.m) {
            for (const T x : row) size = std::max(size, std::abs(x));
        }
        ASSERT_LE(this->Difference(A * inverse, this->Diagonal(1, 1, 1)), 50 * size * this->Eps);

        const T b[3] = {1, -2, 3};
        T x[3], back[3];
        DenseMath::LinearSolve3x3(A.m, b, x);
        DenseMath::Multiply3x3(A.m, x, back);
        for (int i = 0; i < 3; ++i) ASSERT_NEAR(back[i], b[i], 100 * size * this->Eps);
    }
    // The pivot of the null row is 0 and its reciprocal infinite. Whether an infinity or a NaN
    // arrives in the element is left open.
    auto singular = this->Diagonal(1, 0, 1);
    DenseMath::Invert3x3(singular.m, singular.m);
    EXPECT_FALSE(std::isfinite(singular.m[1][1]));
}

TYPED_TEST(DenseMath3x3, Diagonalisation) {
    using T = TypeParam;
    using M = typename TestFixture::M;
    T w[3];
    M V;
    // Eigenvalues near 1e-18 must be as good, relative to their size, as those near 1: no
    // threshold in the solver may be absolute.
    for (const T size : {T(1), T(1e-18)}) {
        for (int trial = 0; trial < 1000; ++trial) {
            M A = this->Any();
            // A matrix times its transpose is symmetric without negative eigenvalues, so the
            // largest of w can serve as scale below. Every third trial takes the null matrix
            // instead, where scale is 0 and the difference must be exactly 0.
            A = A * A.Transposed();
            if (trial % 3 == 0) A = A * this->Diagonal(0, 0, 0);
            if (trial % 3 == 1) {  // two equal eigenvalues: I + v * transposed v
                // The third eigenvalue is 1 plus the squared length of v: trial 1 has v = (1, 1,
                // 1) and the values 4, 1, 1. At trial 70 v is null, and all three are equal.
                const T v[3] = {T(trial % 5), T(trial % 7), T(trial % 2)};
                for (int i = 0; i < 9; ++i) A.m[i / 3][i % 3] = (i / 3 == i % 3) + v[i / 3] * v[i % 3];
            }
            for (auto& row : A.m) {
                for (T& x : row) x *= size;
            }
            DenseMath::Diagonalize3x3(A.m, w, V.m);
            ASSERT_TRUE(this->IsRotation(V)) << trial;
            const T scale = std::max({w[0], w[1], w[2]});
            ASSERT_LE(this->Difference(V * this->Diagonal(w[0], w[1], w[2]) * V.Transposed(), A),
                      20 * scale * this->Eps);
            ASSERT_GE(V.m[0][0], 0);
        }
    }
    // JacobiN sorts these as 3, 2, 1, so the order of the axes has to be restored, and without any
    // rounding.
    DenseMath::Diagonalize3x3(this->Diagonal(1, 2, 3).m, w, V.m);
    EXPECT_EQ(w[0], 1);
    EXPECT_EQ(w[2], 3);
    EXPECT_EQ(this->Difference(V, this->Diagonal(1, 1, 1)), 0);
}

TYPED_TEST(DenseMath3x3, RotationsAndQuaternions) {
    using T = TypeParam;
    using M = typename TestFixture::M;
    for (int trial = 0; trial < 1000; ++trial) {
        T q[4], back[4], length = 0, sign = 0;
        for (T& x : q) x = this->Normal(this->Random), length += x * x;
        for (T& x : q) x /= std::sqrt(length);
        M rotation;
        DenseMath::QuaternionToMatrix3x3(q, rotation.m);
        ASSERT_TRUE(this->IsRotation(rotation));
        DenseMath::Matrix3x3ToQuaternion(rotation.m, back);
        // q and -q stand for the same rotation, so the dot product of the two quaternions may be 1
        // or -1.
        for (int i = 0; i < 4; ++i) sign += q[i] * back[i];
        ASSERT_NEAR(std::abs(sign), 1, 10 * this->Eps);
    }
    T q[4];
    DenseMath::Matrix3x3ToQuaternion(this->Diagonal(-1, -1, 1).m, q);  // half a turn about z
    EXPECT_EQ(std::vector<T>(q, q + 4), (std::vector<T>{0, 0, 0, 1}));

    // Here ww is 4, f is 1 and s is 2: the length of the quaternion stays in the matrix as a
    // factor.
    const T twice[4] = {2, 0, 0, 0};
    M A;
    DenseMath::QuaternionToMatrix3x3(twice, A.m);
    EXPECT_EQ(this->Difference(A, this->Diagonal(2, 2, 2)), 0);
}

// The nearest orthogonal matrix Q makes transposed Q * A symmetric, with no negative eigenvalue if A has a positive
// determinant and no positive one if it has a negative one.
TYPED_TEST(DenseMath3x3, PolarAndSingularValues) {
    using T = TypeParam;
    using M = typename TestFixture::M;
    for (int trial = 0; trial < 1000; ++trial) {
        M A = this->Any(), Q, U, VT;
        if (trial % 4 == 0) A = this->Diagonal(1, 0, 2) * A;  // singular
        // Near 0, rounding could give the determinant here and the one in DenseMath different
        // signs, and the nearest orthogonal matrix would be of the other kind. The trials made
        // singular have a row of zeros, so their determinant is exactly 0 and they can stay.
        if (std::abs(A.Determinant()) < T(1e-2) && trial % 4 != 0) continue;
        const T sign = A.Determinant() < 0 ? -1 : 1;

        DenseMath::Orthogonalize3x3(A.m, Q.m);
        ASSERT_NEAR(Q.Determinant(), sign, 20 * this->Eps);
        ASSERT_LE(this->Difference(Q * Q.Transposed(), this->Diagonal(1, 1, 1)), 20 * this->Eps);
        const M stretch = Q.Transposed() * A;
        ASSERT_LE(this->Difference(stretch, stretch.Transposed()), 5000 * this->Eps);

        T w[3];
        DenseMath::SingularValueDecomposition3x3(A.m, U.m, w, VT.m);
        ASSERT_TRUE(this->IsRotation(U));
        ASSERT_TRUE(this->IsRotation(VT));
        ASSERT_LE(this->Difference(U * this->Diagonal(w[0], w[1], w[2]) * VT, A), 5000 * this->Eps);
        for (const T value : w) ASSERT_GE(value * sign, -100 * this->Eps);
    }
}

TYPED_TEST(DenseMath3x3, Perpendiculars) {
    using T = TypeParam;
    const T up[3] = {0, 0, 1};
    T y[3], z[3];
    DenseMath::Perpendiculars(up, y, z, 0.0);
    EXPECT_EQ(std::vector<T>(y, y + 3), (std::vector<T>{0, -1, 0}));
    EXPECT_EQ(std::vector<T>(z, z + 3), (std::vector<T>{1, 0, 0}));

    for (int trial = 0; trial < 200; ++trial) {
        // Row 0 is x; the rows behind it are overwritten by y and z. Perpendiculars leaves the
        // length of x alone, so x is normalised before the frame is tested.
        typename TestFixture::M frame = this->Any(), start = frame;
        const double theta = trial * 0.1;
        DenseMath::Perpendiculars(frame.m[0], frame.m[1], frame.m[2], theta);
        DenseMath::Perpendiculars(start.m[0], start.m[1], nullptr, 0.0);
        DenseMath::Normalize(frame.m[0]);
        ASSERT_TRUE(this->IsRotation(frame));
        // Turned by theta, y forms that angle with the y of angle 0. The last theta is 19.9, more
        // than three turns.
        const T* a = start.m[1];
        const T cosine = a[0] * frame.m[1][0] + a[1] * frame.m[1][1] + a[2] * frame.m[1][2];
        ASSERT_NEAR(cosine, std::cos(theta), 10 * this->Eps);
    }
}

Algebra::Matrix AnyMatrix(Testing::Random& random, int rows, int cols) {
    std::normal_distribution<double> normal;
    Algebra::Matrix a(rows, cols);
    for (int i = 0; i < rows; ++i) std::generate_n(a[i], cols, [&] { return normal(random); });
    return a;
}

double Size(const Algebra::Matrix& a) {
    double size = 0.0;
    for (unsigned i = 0; i < a.nRows * a.nCols; ++i) size = std::max(size, std::abs(a[i / a.nCols][i % a.nCols]));
    return size;
}

TEST(DenseMath, EigenvectorsOfAnySize) {
    Testing::Random random(1);
    // The sizes lie on both sides of 4, where JacobiN changes from its fixed array to an allocated
    // one. The limit for the eigenvectors grows with n and the size of a, so it serves all the
    // scales.
    for (int n = 1; n <= 12; ++n) {
        for (const double scale : {1.0, 1e-60, 1e60}) {
            SCOPED_TRACE(testing::Message() << n << " rows, scale " << scale);
            Algebra::Matrix a = AnyMatrix(random, n, n), transposed, v(n, n), w(1, n);
            a.Transpose(transposed);
            a = (a + transposed) * scale;
            Algebra::Matrix copy = a;
            ASSERT_EQ(DenseMath::JacobiN(copy.rows, n, w[0], v.rows), 1);
            EXPECT_TRUE(std::is_sorted(w[0], w[0] + n, std::greater<>()));

            Algebra::Matrix stretched = v, identity(n, n);
            for (int i = 0; i < n; ++i) {
                for (int j = 0; j < n; ++j) stretched[i][j] *= w[0][j];
            }
            EXPECT_LE(Size(a * v - stretched), 1e-14 * n * Size(a));
            v.Transpose(transposed);
            identity.InitIdentity();
            EXPECT_LE(Size(transposed * v - identity), 1e-14 * n);
        }
    }
    // Equal tiny elements: nothing may be lost on the way.
    double rows[2][2] = {{1e-50, 1e-50}, {1e-50, 1e-50}}, vectors[2][2], w[2];
    double *a[2] = {rows[0], rows[1]}, *v[2] = {vectors[0], vectors[1]};
    // The diagonal values are equal, so theta is 0 and the tangent 1: 1e-50 moves from one to the
    // other, which leaves 0 and 2e-50. Sorting puts the larger first, and its vector has two equal
    // components.
    EXPECT_EQ(DenseMath::JacobiN(a, 2, w, v), 1);
    EXPECT_NEAR(w[0], 2e-50, 1e-64);
    EXPECT_NEAR(vectors[0][0], std::sqrt(0.5), 1e-15);

    rows[0][1] = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(DenseMath::JacobiN(a, 2, w, v), 0);
}

TEST(DenseMath, LinearSystemsLeaveNoResidual) {
    Testing::Random random(1);
    for (int n = 1; n <= 12; ++n) {
        SCOPED_TRACE(n);
        const Algebra::Matrix a = AnyMatrix(random, n, n);
        Algebra::Matrix factors = a, inverse(n, n), identity(n, n), x(n, 1);
        identity.InitIdentity();
        ASSERT_EQ(DenseMath::InvertMatrix(factors.rows, inverse.rows, n), 1);
        EXPECT_LE(Size(a * inverse - identity), 1e-14 * n * Size(inverse));

        std::vector<double> b(n, 0.0);
        b[n - 1] = 1.0;
        // The inversion has overwritten factors. Solving for the last unit vector must give the
        // last column of the inverse.
        factors = a;
        ASSERT_EQ(DenseMath::SolveLinearSystem(factors.rows, b.data(), n), 1);
        for (int i = 0; i < n; ++i) x[i][0] = b[i] - inverse[i][n - 1];
        EXPECT_LE(Size(x), 1e-13 * n * Size(inverse) * Size(inverse));
    }
}

TEST(DenseMath, SingularSystemsAreRefused) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    const struct {
        const char* Name;
        std::vector<double> A;
        int Result;
    } cases[] = {
        {"zero", {0}, 0},
        {"equal rows of two", {1, 2, 1, 2}, 0},
        {"a row of zeros", {1, 2, 3, 0, 0, 0, 4, 5, 7}, 0},
        {"equal rows of three", {1, 2, 3, 1, 2, 3, 4, 5, 7}, 0},
        {"smallest pivot", {1, 0, 0, 0, 1, 0, 0, 0, 1e-99}, 1},
        {"pivot too small", {1, 0, 0, 0, 1, 0, 0, 0, 1e-100}, 0},
        {"not a number", {1, 0, 0, 0, 1, 0, 0, nan, 1}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        const int n = int(std::lround(std::sqrt(c.A.size())));
        Algebra::Matrix a(n, n);
        for (int i = 0; i < n * n; ++i) a[i / n][i % n] = c.A[i];
        std::vector<double> x(n, 1.0);
        EXPECT_EQ(DenseMath::SolveLinearSystem(a.rows, x.data(), n), c.Result);
        // x still being all ones is taken as the sign of a refusal, so a case that succeeds must
        // not have that solution.
        EXPECT_EQ(x == std::vector<double>(n, 1.0), c.Result == 0);
    }
    Algebra::Matrix factor(2, 2);
    factor.InitIdentity();
    // The largest element is 8 in magnitude and the smallest on the diagonal 0.5: 8 / 0.5 = 16.
    factor[0][1] = -8.0, factor[1][1] = 0.5;
    EXPECT_EQ(DenseMath::EstimateMatrixCondition(factor.rows, 2), 16.0);
    factor[1][1] = 0.0;
    // The float nearest to 1e38, widened to double, hence the digits.
    EXPECT_EQ(DenseMath::EstimateMatrixCondition(factor.rows, 2), 9.999999680285692e37);
}

TEST(DenseMath, LeastSquaresLeaveAResidualAcrossTheColumns) {
    Testing::Random random(1);
    Algebra::Matrix x = AnyMatrix(random, 30, 4), y = AnyMatrix(random, 30, 2), m(4, 2), transposed;
    ASSERT_EQ(DenseMath::SolveLeastSquares(30, x.rows, 4, y.rows, 2, m.rows), 1);
    x.Transpose(transposed);
    // At the solution the residual is orthogonal to each column of x, as the normal equations
    // demand.
    EXPECT_LE(Size(transposed * (x * m - y)), 1e-12);
    EXPECT_EQ(DenseMath::SolveLeastSquares(3, x.rows, 4, y.rows, 2, m.rows), 0);
}

TEST(DenseMath, RootsOfKnownPolynomials) {
    // Leading zeros lower the degree, so the cases reach from a constant to a cubic. The order of
    // the roots is part of the expectation: they are r1, r2, r3. In the last case the second and
    // third are the real and the imaginary part of the complex pair.
    const struct {
        double c[4];
        int Result, Count;
        std::vector<double> Roots;
    } cases[] = {
        {{0, 0, 0, 0}, -1, 0, {}},
        {{0, 0, 0, 1}, 0, 0, {}},
        {{0, 0, 2, -6}, 1, 1, {3}},
        {{0, 1, -3, 2}, 2, 2, {2, 1}},
        {{0, 1, 0, 1e-6}, 1, 1, {0}},
        {{0, 1, 2, 1.0000001}, 1, 1, {-1}},
        {{0, 1, 0, 1}, -2, 0, {}},
        {{0, 1, -1e8, 1}, 2, 2, {1e8, 1e-8}},
        {{1, -6, 11, -6}, 3, 3, {1, 3, 2}},
        {{1, 0, 0, 0}, 1, 1, {0, 0, 0}},
        {{1, 0, 0, 1}, -3, 1, {-1, 0.5, -std::sqrt(0.75)}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.c[0] << " " << c.c[1] << " " << c.c[2] << " " << c.c[3]);
        // 7 is neither a root nor a count in the table, so an output left unwritten is noticed
        // where it is compared.
        double r[3] = {7, 7, 7};
        int count = 7;
        EXPECT_EQ(DenseMath::SolveCubic(c.c[0], c.c[1], c.c[2], c.c[3], &r[0], &r[1], &r[2], &count), c.Result);
        EXPECT_EQ(count, c.Count);
        for (std::size_t i = 0; i < c.Roots.size(); ++i) EXPECT_NEAR(r[i], c.Roots[i], 1e-11 * (1 + std::abs(r[i])));
    }
}

// Rounding decides on which side of the border a double root falls, but never costs the roots themselves.
TEST(DenseMath, CubicsWithDoubleRoots) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> uniform(-10.0, 10.0);
    for (int trial = 0; trial < 20000; ++trial) {
        const double a = uniform(random), b = uniform(random);  // (t - a)^2 (t - b)
        double r1, r2, r3;
        int count;
        const int result = DenseMath::SolveCubic(1.0, -2 * a - b, a * a + 2 * a * b, -a * a * b, &r1, &r2, &r3, &count);
        ASSERT_TRUE(result == -3 || (result > 0 && result == count)) << a << " " << b;
        // r1 may be either root, so it is put into the polynomial instead of being compared. This
        // also allows for the larger error near a double root, where the curve is flat.
        ASSERT_NEAR((r1 - a) * (r1 - a) * (r1 - b), 0.0, 1e-4) << a << " " << b;
    }
}

TEST(DenseMath, RandomNumbers) {
    // The 10000th number after the seed 1 is known for this generator. Three are drawn by the seeding.
    DenseMath::RandomSeed(1);
    float last = 0.0f;
    for (int i = 3; i < 10000; ++i) last = DenseMath::Random();
    // The integer has more digits than a float holds, so the expected value has to be rounded in
    // the same way for an exact comparison.
    EXPECT_EQ(last, float(1043618065) * 4.656613e-10f);

    for (const int seed : {0, -1, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()}) {
        SCOPED_TRACE(seed);
        DenseMath::RandomSeed(seed);
        double sum = 0.0;
        for (int i = 0; i < 1000; ++i) {
            const float x = DenseMath::Random();
            ASSERT_TRUE(x > 0.0f && x <= 1.0f);
            sum += x;
        }
        // The mean of 1000 uniform numbers strays by about 0.009, so 0.05 leaves ample room.
        EXPECT_NEAR(sum / 1000, 0.5, 0.05);
    }
}

TEST(DenseMath, NormSumsInDoubles) {
    std::vector<float> v(10001, 1.0f);
    v[0] = 1e4f;  // beside its square, a float would lose all the others
    // The root of 1e8 + 10000 is about 10000.5. Near 1e8 floats are 8 apart, so each added 1 would
    // vanish and leave 10000.
    EXPECT_FLOAT_EQ(DenseMath::Norm(v.data(), int(v.size())), 10000.5f);
}

TEST(DenseMath, SmallVectors) {
    double a[3] = {1, 2, 3};
    const double b[3] = {4, 6, 15};
    EXPECT_EQ(DenseMath::Distance2BetweenPoints(a, b), 169.0);
    // The output is also the first factor, so a must be read completely before anything is
    // written.
    DenseMath::Cross(a, b, a);
    EXPECT_EQ(std::tuple(a[0], a[1], a[2]), std::tuple(12.0, -3.0, -2.0));
    EXPECT_EQ(DenseMath::Dot(a, b), 0.0);

    float flat[3] = {3, 4, 12}, tiny[3] = {1e-30f, 0, 0};
    EXPECT_EQ(DenseMath::Norm(flat), 13.0f);
    EXPECT_EQ(DenseMath::Normalize2D(flat), 5.0f);
    EXPECT_EQ(std::tuple(flat[0], flat[1], flat[2]), std::tuple(0.6f, 0.8f, 12.0f));
    EXPECT_EQ(DenseMath::Normalize(tiny), 0.0f);
    EXPECT_EQ(tiny[0], 1e-30f);
}

TEST(DenseMath, AllFormsOfTheDeterminantAgree) {
    const float f[3][3] = {{2, 3, 5}, {7, 11, 13}, {17, 19, 23}};
    const double d[3][3] = {{2, 3, 5}, {7, 11, 13}, {17, 19, 23}};
    EXPECT_EQ(DenseMath::Determinant3x3(f), -78.0);
    EXPECT_EQ(DenseMath::Determinant3x3(d), -78.0);
    // Exchanging two vectors changes the sign. Rows can be passed where columns are meant, since a
    // transposed matrix has the same determinant.
    EXPECT_EQ(DenseMath::Determinant3x3(f[1], f[0], f[2]), 78.0f);
    EXPECT_EQ(DenseMath::Determinant3x3(2, 3, 5, 7, 11, 13, 17, 19, 23), -78.0);
    EXPECT_EQ(DenseMath::Determinant2x2(f[0], f[1]), 1.0f);
}

TEST(DenseMath, RoundsHalvesAwayFromZero) {
    EXPECT_EQ(DenseMath::Round(2.5f), 3);
    EXPECT_EQ(DenseMath::Round(-2.5), -3);
    EXPECT_EQ(DenseMath::Round(-0.4), 0);
    // In float, the sum with 0.5 would round up to 1; in double it stays below.
    EXPECT_EQ(DenseMath::Round(0.49999997f), 0);
}

}  // namespace
}  // namespace kyl::Math::Utility
