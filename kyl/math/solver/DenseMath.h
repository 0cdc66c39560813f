// Linear algebra on plain arrays: small vectors, 3x3 matrices, quaternions, eigenvectors, linear systems of any size,
// the roots of polynomials up to the third degree, and a small random generator.
//
// A 3x3 matrix is T[3][3], A[row][column]; a larger one is an array of row pointers. A quaternion is (w, x, y, z).
// Where T stands, float and double serve; the arithmetic is done in that type. Outputs may be the inputs unless the
// comment says otherwise. Only the functions that return an int report a failure: the others answer a singular matrix
// or a null vector with infinities and NaNs, and a nearly singular one with what rounding leaves.
#pragma once

#include <cmath>
#include <numbers>
#include <type_traits>

namespace kyl::Math::Utility {

class DenseMath {
public:
    // --- Numbers

    static constexpr float Pi() { return std::numbers::pi_v<float>; }
    static constexpr double DoublePi() { return std::numbers::pi; }
    // Factors: radians = degrees * DegreesToRadians().
    static constexpr float DegreesToRadians() { return float(DoubleDegreesToRadians()); }
    static constexpr double DoubleDegreesToRadians() { return DoublePi() / 180.0; }
    static constexpr float RadiansToDegrees() { return float(DoubleRadiansToDegrees()); }
    static constexpr double DoubleRadiansToDegrees() { return 180.0 / DoublePi(); }

    // Halves go away from zero. The result must fit an int.
    static constexpr int Round(double x) { return int(x >= 0.0 ? x + 0.5 : x - 0.5); }
    static constexpr int Round(float x) { return Round(double(x)); }

    // --- Vectors of three components, or "2D" of two

    template <class T>
    static void Cross(const T a[3], const T b[3], T c[3]) {
        const T x = a[1] * b[2] - a[2] * b[1], y = a[2] * b[0] - a[0] * b[2], z = a[0] * b[1] - a[1] * b[0];
        c[0] = x, c[1] = y, c[2] = z;
    }
    template <class T>
    static T Dot(const T a[3], const T b[3]) {
        return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
    }
    template <class T>
    static T Dot2D(const T a[2], const T b[2]) {
        return a[0] * b[0] + a[1] * b[1];
    }
    template <class T>
    static T Distance2BetweenPoints(const T p[3], const T q[3]) {  // the squared distance
        const T d[3] = {p[0] - q[0], p[1] - q[1], p[2] - q[2]};
        return Dot(d, d);
    }
    template <class T>
    static T Norm(const T v[3]) {
        return std::sqrt(Dot(v, v));
    }
    template <class T>
    static T Norm2D(const T v[2]) {
        return std::sqrt(Dot2D(v, v));
    }
    // These return the former length. Where that is 0, if only because its square underflows, the vector stays.
    template <class T>
    static T Normalize(T v[3]) {
        const T length = Norm(v);
        if (length != 0) v[0] /= length, v[1] /= length, v[2] /= length;
        return length;
    }
    template <class T>
    static T Normalize2D(T v[2]) {
        const T length = Norm2D(v);
        if (length != 0) v[0] /= length, v[1] /= length;
        return length;
    }

    // --- Determinants: of columns, of single entries, or of a matrix

    static float Determinant2x2(const float c1[2], const float c2[2]) { return c1[0] * c2[1] - c2[0] * c1[1]; }
    static double Determinant2x2(double a, double b, double c, double d) { return a * d - b * c; }
    static float Determinant3x3(const float c1[3], const float c2[3], const float c3[3]) {
        return SarrusRule(c1, c2, c3);
    }
    static double Determinant3x3(double a1, double a2, double a3, double b1, double b2, double b3, double c1, double c2,
                                 double c3) {
        return a1 * Determinant2x2(b2, b3, c2, c3) - b1 * Determinant2x2(a2, a3, c2, c3) +
               c1 * Determinant2x2(a2, a3, b2, b3);
    }
    template <class T>
    static double Determinant3x3(const T A[3][3]) {
        return double(SarrusRule(A[0], A[1], A[2]));
    }

    // --- 3x3 matrices

    template <class T>
    static void Identity3x3(T A[3][3]);
    template <class T>
    static void Transpose3x3(const T A[3][3], T AT[3][3]);
    template <class T>
    static void Multiply3x3(const T A[3][3], const T B[3][3], T C[3][3]);  // C = A * B
    template <class T>
    static void Multiply3x3(const T A[3][3], const T in[3], T out[3]);  // out = A * in

    // The factors of a matrix with its rows exchanged, in its place: L below the diagonal (which is all 1), U from the
    // diagonal on, with the reciprocals of its diagonal. index[k] is the row that was exchanged with row k.
    template <class T>
    static void LUFactor3x3(T A[3][3], int index[3]);
    template <class T>
    static void LUSolve3x3(const T A[3][3], const int index[3], T x[3]);  // A: factored; x: right side, then solution
    template <class T>
    static void LinearSolve3x3(const T A[3][3], const T x[3], T y[3]);  // A * y = x
    template <class T>
    static void Invert3x3(const T A[3][3], T AI[3][3]);

    // --- Eigenvectors and rotations

    // Eigenvalues w, in decreasing order, and unit eigenvectors, the columns of v, of a symmetric matrix. Reads and
    // overwrites the upper triangle of a. 1, or 0 when the matrix holds a NaN or 20 sweeps weren't enough.
    template <class T>
    static int JacobiN(T** a, int n, T* w, T** v);
    template <class T>
    static int Jacobi(T** a, T* w, T** v) {
        return JacobiN(a, 3, w, v);
    }
    // The same for a 3x3 matrix, in the order of the axes instead: column i of V is the eigenvector nearest to axis i,
    // pointing its way, and V is a rotation.
    template <class T>
    static void Diagonalize3x3(const T A[3][3], T w[3], T V[3][3]);

    template <class T>
    static void Matrix3x3ToQuaternion(const T A[3][3], T quat[4]);  // of the rotation nearest to A
    // The rotation, times the length of the quaternion.
    template <class T>
    static void QuaternionToMatrix3x3(const T quat[4], T A[3][3]);

    // The orthogonal matrix nearest to A: a mirrored one when the determinant of A is negative, else a rotation.
    template <class T>
    static void Orthogonalize3x3(const T A[3][3], T B[3][3]);
    // A = U * diag(w) * VT with rotations U and VT. The values come in the order of Diagonalize3x3, all negative when
    // the determinant of A is.
    template <class T>
    static void SingularValueDecomposition3x3(const T A[3][3], T U[3][3], T w[3], T VT[3][3]);

    // Unit vectors y and z that make a right-handed frame with x, turned by theta about x. y and z may be null.
    template <class T>
    static void Perpendiculars(const T x[3], std::type_identity_t<T>* y, std::type_identity_t<T>* z, double theta);

    // --- Linear systems of any size: 1, or 0 when the matrix is singular

    // The factors of A in its place, as above but with the diagonal itself. A row of zeros or a pivot of at most 1e-100
    // is a failure, after which A is of no use. scratch: room for size values.
    static int LUFactorLinearSystem(double** A, int* index, int size);
    static int LUFactorLinearSystem(double** A, int* index, int size, double* scratch);
    static void LUSolveLinearSystem(double** A, int* index, double* x, int size);  // A: factored
    // x: right side, then solution; unchanged by a failure. A is overwritten.
    static int SolveLinearSystem(double** A, double* x, int size);
    // A is overwritten, and isn't AI. index and column: room for size values.
    static int InvertMatrix(double** A, double** AI, int size);
    static int InvertMatrix(double** A, double** AI, int size, int* index, double* column);
    // The largest element of U over the smallest of its diagonal, A being factored: a rough measure of how many digits
    // a solution loses. 1e38 for a null diagonal element.
    static double EstimateMatrixCondition(double** A, int size);
    // The mt (xOrder x yOrder) that brings xt * mt closest to yt; xt and yt have a row for each sample. Also 0 when
    // there are fewer samples than columns.
    static int SolveLeastSquares(int numberOfSamples, double** xt, int xOrder, double** yt, int yOrder, double** mt);

    static float Norm(const float* x, int n);

    // --- Real roots of polynomials, the highest power's coefficient first
    //
    // num_roots receives the number of distinct roots. The result is the same number, or else one of these.
    struct Roots {
        enum : int {
            None = 0,
            Everything = -1,
            TwoComplex = -2,
            OneRealTwoComplex = -3,  // r1 is real, and r2 +- i * r3 are the others
        };
    };

    static int SolveLinear(double a, double b, double* r1, int* num_roots);
    // r1 is the root of larger magnitude. Roots closer than the absolute accuracy, and a discriminant of at most
    // |b| / 1000, count as a double root.
    static int SolveQuadratic(double a, double b, double c, double* r1, double* r2, int* num_roots);
    static int SolveCubic(double c0, double c1, double c2, double c3, double* r1, double* r2, double* r3,
                          int* num_roots);

    // --- Random numbers: one sequence for the whole process, without a lock

    static float Random();  // above 0, at most 1
    static float Random(float min, float max) { return Random() * (max - min) + min; }
    static void RandomSeed(int s);

private:
    template <class T>
    static T SarrusRule(const T a[3], const T b[3], const T c[3]) {
        return a[0] * b[1] * c[2] + b[0] * c[1] * a[2] + c[0] * a[1] * b[2] - a[0] * c[1] * b[2] - b[0] * a[1] * c[2] -
               c[0] * b[1] * a[2];
    }

    static int Seed;
};

}  // namespace kyl::Math::Utility
