/*
 * Checks a matrix of run-time size: its arithmetic, the empty result of mismatched shapes, and
 * whether rows are copied or taken over. Matrices filled with 1, 2, 3 and so on give whole
 * numbers, so exact comparison works.
 */
#include "kyl/math/Matrix.h"

#include <gtest/gtest.h>

namespace kyl::Math::Algebra {
namespace {

Matrix Counting(unsigned rows, unsigned cols) {  // 1, 2, 3 ...
    Matrix a(rows, cols);
    for (unsigned i = 0; i < rows * cols; ++i) a[i / cols][i % cols] = i + 1.0;
    return a;
}

TEST(Matrix, Arithmetic) {
    const Matrix a = Counting(2, 3), b = Counting(3, 2);
    const Matrix product = a * b;
    EXPECT_EQ(product.nRows, 2u);
    EXPECT_EQ(product.nCols, 2u);
    // Row 1 2 3 times column 1 3 5: 1 + 6 + 15.
    EXPECT_EQ(product[0][0], 22.0);
    EXPECT_EQ(product[1][0], 49.0);
    EXPECT_EQ(product.Trace(), 86.0);
    // A matrix that is not square has the trace 0.
    EXPECT_EQ(a.Trace(), 0.0);
    EXPECT_EQ((a - 2.0)[1][2], 4.0);
    EXPECT_TRUE(a + a == a * 2.0);
    EXPECT_TRUE(a - a == a * 0.0);

    for (const Matrix& mismatch : {a * a, a + b, a - b}) {
        EXPECT_EQ(mismatch.rows, nullptr);
        EXPECT_TRUE(mismatch == Matrix());
    }

    Matrix c = a;
    // Source and target are the same object, and the shape changes too.
    c.Transpose(c);
    EXPECT_EQ(c.nRows, 3u);
    EXPECT_EQ(c[2][1], 6.0);
    c = a;
    c.InitIdentity();
    EXPECT_TRUE(c != a);
    EXPECT_EQ(c[1][1], 1.0);
    EXPECT_EQ(c[1][2], 0.0);
}

TEST(Matrix, Ownership) {
    Matrix a = Counting(2, 2);
    Matrix copy(a.rows, 2, 2, true);
    copy[0][0] = 9.0;
    EXPECT_EQ(a[0][0], 1.0);

    double** data = new double* [2] {
        new double[1]{5.0}, new double[1] { 6.0 }
    };
    // With false the matrix keeps the given row pointers instead of copying.
    const Matrix adopted(data, 2, 1, false);
    EXPECT_EQ(adopted[1], data[1]);

    Matrix& same = a;
    a = same;
    EXPECT_TRUE(a == Counting(2, 2));
}

}  // namespace
}  // namespace kyl::Math::Algebra
