/*
 * Checks the closed-form eigenvalues and eigenvectors by their defining equation: the matrix
 * stretches a vector by its value. The first test has matrices written out by element. The others
 * turn a diagonal matrix of known values by a random frame, whose rows then are the true
 * eigenvectors.
 */
#include "kyl/math/solver/SymmetricEigen.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/math/Tolerances.h"
#include "kyl/testing/Random.h"

namespace kyl::Math::Algebra {
namespace {

TEST(SymmetricEigen, ValuesAndVectors) {
    // The third matrix is the second times 1e-9. Its mean, about 4.7e-9, is below 1e-6, so it
    // takes the path that scales the elements first.
    const Matrix3x3 matrices[] = {{3, 0, 0, 0, 2, 0, 0, 0, 1},
                                  {4, 1, 2, 1, 3, 0.5, 2, 0.5, 7},
                                  {4e-9, 1e-9, 2e-9, 1e-9, 3e-9, 5e-10, 2e-9, 5e-10, 7e-9}};
    for (const Matrix3x3& matrix : matrices) {
        const auto values = ComputeSymmetricEigenValues(matrix);
        EXPECT_GT(values[0], values[1]);
        EXPECT_GT(values[1], values[2]);
        for (const double value : values) {
            const GVector3 v = ComputeSymmetricEigenVector(matrix, value);
            EXPECT_NEAR(v.Length(), 1.0, 1e-12);
            EXPECT_LT((matrix * v - v * value).Length(), 1e-12 * values[0]);
        }
    }
    // With 2 taken off the diagonal only the last row, (0, 0, -1), isn't null, so all three cross
    // products vanish and the result is null.
    const Matrix3x3 round(2, 0, 0, 0, 2, 0, 0, 0, 1);
    EXPECT_TRUE(ComputeSymmetricEigenVector(round, 2.0).equals({}));
}

// The two lesser values of a strip are as good as equal beside the first, and still each has its vector.
TEST(SymmetricEigen, ThinStripsHaveANormal) {
    Testing::Random random(7);
    for (const double width : {1e-4, 1e-8, 1e-10}) {
        for (int i = 0; i < 20; ++i) {
            Matrix3x3 frame;
            frame.InitLandmarkZ(random.Vector());
            const Matrix3x3 matrix = frame.Transpose() * Matrix3x3(1, 0, 0, 0, width, 0, 0, 0, 0) * frame;
            const auto values = ComputeSymmetricEigenValues(matrix);
            EXPECT_NEAR(values[1], width, 1e-14);
            EXPECT_NEAR(values[2], 0.0, 1e-14);
            // An eigenvector's sign is free, hence the absolute value. A cosine within 1e-9 of 1
            // allows a tilt of about 4.5e-5.
            EXPECT_NEAR(std::abs(Dot(ComputeSymmetricEigenVector(matrix, values[2]), frame.Row(2))), 1.0, 1e-9);
        }
    }
}

// Sheets, strips and rods, round ones among them: the vectors are a frame, and the matrix stretches each by its value.
TEST(SymmetricEigen, VectorsAreAFrame) {
    const Utility::ScopeChangeAbsoluteAccuracy millimetre(1.0);  // has no bearing on the values
    Testing::Random random(4);
    // 1 and 0.9999 differ by more than EqualShare and still get vectors of their own, while 1, 1,
    // 0.01 takes the branch for equal first values. The negative ones stand in increasing order,
    // as the solver returns them.
    for (const GVector3& values :
         {GVector3(3, 2, 1), GVector3(1, 0.9999, 0), GVector3(1, 1e-9, 0), GVector3(1, 1e-9, 1e-9),
          GVector3(1, 0.01, 0.01), GVector3(1, 1, 0.01), GVector3(-3, -2, -1), GVector3(-2, -1, -1)}) {
        for (int i = 0; i < 20; ++i) {
            SCOPED_TRACE(testing::Message() << values.x << " " << values.y << " " << values.z << ", frame " << i);
            Matrix3x3 frame;
            frame.InitLandmarkZ(random.Vector());
            const Matrix3x3 stretch(values.x, 0, 0, 0, values.y, 0, 0, 0, values.z);
            const Matrix3x3 matrix = frame.Transpose() * stretch * frame;
            const Matrix3x3 columns = ComputeSymmetricEigenVectors(matrix, ComputeSymmetricEigenValues(matrix));
            const Matrix3x3 product = columns.Transpose() * columns;
            EXPECT_NEAR(columns.Determinant(), 1.0, 1e-12);
            for (int k = 0; k < 3; ++k) {
                EXPECT_LT((product.Column(k) - Matrix3x3().Column(k)).Length(), 1e-12);
                // Compares with the known values, not the computed ones, so columns in the wrong
                // order fail too.
                EXPECT_LT((matrix * columns.Column(k) - values[std::size_t(k)] * columns.Column(k)).Length(), 1e-12);
            }
        }
    }
}

}  // namespace
}  // namespace kyl::Math::Algebra
