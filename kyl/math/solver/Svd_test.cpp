/*
 * Checks the decomposition by what must hold for a matrix it accepts: the product gives the matrix
 * back, U and V have orthogonal unit columns, and w decreases without negatives. Decomposition
 * runs it once on construction and keeps input and output for the tests to measure. The solver is
 * tried on systems with known answers.
 */
#include "kyl/math/solver/Svd.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "kyl/testing/Random.h"

namespace kyl::Math::Utility {
namespace {

using Values = std::vector<double>;

struct Decomposition {
    int m, n;
    Values A, U, w, V;
    bool Done;

    // Members are initialised in the order of their declaration, so U can take its size from A
    // once the matrix has moved in. The 7.0 shows up values that the call leaves untouched.
    Decomposition(int m_, int n_, Values matrix, double tol)
        : m(m_), n(n_), A(std::move(matrix)), U(A.size(), 7.0), w(n, 7.0), V(n * n, 7.0) {
        Values r(n);
        Done = SvdDecompose(A.data(), m, n, U.data(), w.data(), V.data(), r.data(), tol);
    }

    double ProductError() const {  // the largest element of A - U * diag(w) * transposed V
        double worst = 0.0;
        for (int i = 0; i < m; ++i) {
            for (int j = 0; j < n; ++j) {
                double left = A[i * n + j];
                for (int k = 0; k < n; ++k) left -= U[i * n + k] * w[k] * V[j * n + k];
                worst = std::max(worst, std::abs(left));
            }
        }
        return worst;
    }
    double OrthogonalityError(const Values& columns) const {
        double worst = 0.0;
        for (int i = 0; i < n; ++i) {
            for (int j = 0; j < n; ++j) {
                // Starting at -1 on the diagonal makes dot the difference from the unit matrix.
                double dot = i == j ? -1.0 : 0.0;
                for (std::size_t k = 0; k < columns.size(); k += n) dot += columns[k + i] * columns[k + j];
                worst = std::max(worst, std::abs(dot));
            }
        }
        return worst;
    }
};

TEST(Svd, SignsAndOrderOfKnownMatrices) {
    // On these diagonal matrices a reflection gives w the sign opposite to the element and leaves
    // -1 in U; a negative w is then made positive by negating its column of V. So 3 gives -1 in
    // both U and V, while -2 gives w = 2 at once and V keeps 1.
    const Decomposition sorted(3, 3, {1, 0, 0, 0, 3, 0, 0, 0, 2}, 1e-5);
    EXPECT_TRUE(sorted.Done);
    EXPECT_EQ(sorted.w, (Values{3, 2, 1}));
    EXPECT_EQ(sorted.U, (Values{0, 0, -1, -1, 0, 0, 0, -1, 0}));
    EXPECT_EQ(sorted.V, sorted.U);

    const Decomposition negative(2, 2, {-2, 0, 0, 1}, 0.0);
    EXPECT_EQ(negative.w, (Values{2, 1}));
    EXPECT_EQ(negative.U, (Values{-1, 0, 0, -1}));
    EXPECT_EQ(negative.V, (Values{1, 0, 0, -1}));

    // No reflection takes place, so U and V stay parts of the unit matrix.
    const Decomposition null(3, 2, {0, 0, 0, 0, 0, 0}, 0.0);
    EXPECT_TRUE(null.Done);
    EXPECT_EQ(null.w, (Values{0, 0}));
    EXPECT_EQ(null.U, (Values{1, 0, 0, 1, 0, 0}));
    EXPECT_EQ(null.V, (Values{1, 0, 0, 1}));
}

TEST(Svd, RefusesWhatItCannotDecompose) {
    const double nan = std::numeric_limits<double>::quiet_NaN(), inf = std::numeric_limits<double>::infinity();
    for (const Decomposition& bad :
         {Decomposition(2, 3, {1, 2, 3, 4, 5, 6}, 0.0), Decomposition(2, 2, {1, nan, 2, 3}, 1e-5),
          Decomposition(2, 2, {1, 2, inf, 3}, 0.0)}) {
        EXPECT_FALSE(bad.Done);
        EXPECT_EQ(bad.U, Values(bad.U.size(), 7.0));
        EXPECT_EQ(bad.w, Values(bad.w.size(), 7.0));
    }
}

// Also with columns and differences about as short as the tolerance: there, steps that disagree on what counts as zero
// spoil the whole product.
TEST(Svd, ProductGivesTheMatrixBack) {
    Testing::Random random(1);
    std::normal_distribution<double> normal;
    for (const double tol : {0.0, 1e-5}) {
        for (const double size : {1.0, 1e-2, 1e-4}) {
            for (const double noise : {1.0, 1e-3, 1e-5}) {
                SCOPED_TRACE(testing::Message() << "tolerance " << tol << ", size " << size << ", noise " << noise);
                for (int trial = 0; trial < 500; ++trial) {
                    const int n = 1 + int(random() % 7), m = n + int(random() % 5);
                    Values A(m * n);
                    // The comparison is 1 on the diagonal and 0 elsewhere: a scaled unit matrix
                    // with noise.
                    for (int i = 0; i < m * n; ++i) A[i] = size * ((i % n == i / n) + noise * normal(random));
                    if (trial % 3 == 0) {
                        for (int i = 0; i < m; ++i) A[i * n] *= 1e-5;
                    }
                    const Decomposition svd(m, n, A, tol);
                    ASSERT_TRUE(svd.Done);
                    // With tolerance 0 only rounding remains, which grows with the size of the
                    // elements.
                    ASSERT_LE(svd.ProductError(), 10 * tol + 1e-13 * size);
                    ASSERT_LE(svd.OrthogonalityError(svd.U), 1e-13);
                    ASSERT_LE(svd.OrthogonalityError(svd.V), 1e-13);
                    ASSERT_TRUE(std::is_sorted(svd.w.rbegin(), svd.w.rend()));
                    ASSERT_GE(svd.w.back(), 0.0);
                }
            }
        }
    }
}

TEST(SolveFromSVD, LeastSquares) {
    // The singular case has two equal columns, so only x[0] + x[1] = 2 is asked, and (1, 1) is the
    // shortest such pair. With tolerance 2 both singular values of the unit matrix count as zero,
    // which still succeeds and gives x = 0.
    const struct {
        const char* Name;
        int m, n;
        Values A, b, x;
        double tol;
    } cases[] = {
        {"exact", 4, 2, {1, 0, 0, 1, 1, 1, 1, -1}, {2, 3, 5, -1}, {2, 3}, 1e-5},
        {"mean", 3, 1, {1, 1, 1}, {1, 2, 6}, {3}, 1e-5},
        {"singular: the shortest of all solutions", 3, 2, {1, 1, 2, 2, 3, 3}, {2, 4, 6}, {1, 1}, 1e-5},
        {"everything below the tolerance", 2, 2, {1, 0, 0, 1}, {5, 5}, {0, 0}, 2.0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        Values x(c.n, 7.0);
        EXPECT_TRUE(SolveFromSVD(c.A.data(), c.m, c.n, c.b.data(), x.data(), c.tol));
        for (int i = 0; i < c.n; ++i) EXPECT_NEAR(x[i], c.x[i], 1e-12);
    }
    Values x(3, 7.0);
    // More columns than rows are refused, yet x must be cleared.
    EXPECT_FALSE(SolveFromSVD(Values(6, 1.0).data(), 2, 3, Values(2).data(), x.data(), 0.0));
    EXPECT_EQ(x, Values(3, 0.0));
}

}  // namespace
}  // namespace kyl::Math::Utility
