// Linear algebra on plain arrays: 3x3 matrices, quaternions, eigenvectors, linear systems of any size, the roots of
// polynomials up to the third degree, and a small random generator.
//
// A 3x3 matrix is T[3][3], A[row][column]; a larger one is an array of row pointers. A quaternion is (w, x, y, z).
// Where T stands, float and double serve; the arithmetic is done in that type. Outputs may be the inputs unless the
// comment says otherwise. Only the functions that return an int report a failure: the others answer a singular matrix
// or a null vector with infinities and NaNs, and a nearly singular one with what rounding leaves.
#pragma once

#include <type_traits>

namespace kyl::Math::Utility {

class DenseMath {
public:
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

    template <class T>
    static T Normalize(T v[3]);  // returns the former length; a null vector stays as it is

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
    // num_roots receives the number of distinct roots. The result is the same number, or else 0: no solution,
    // -1: everything is one, -2: two complex roots, -3: r1 is the only real root, and r2 +- i * r3 are the others.

    static int SolveLinear(double a, double b, double* r1, int* num_roots);
    // r1 is the root of larger magnitude. Roots closer than the absolute accuracy, and a discriminant of at most
    // |b| / 1000, count as a double root.
    static int SolveQuadratic(double a, double b, double c, double* r1, double* r2, int* num_roots);
    static int SolveCubic(double c0, double c1, double c2, double c3, double* r1, double* r2, double* r3,
                          int* num_roots);

    // --- Random numbers: one sequence for the whole process, without a lock

    static float Random();  // above 0, at most 1
    static void RandomSeed(int s);

private:
    static int Seed;
};

}  // namespace kyl::Math::Utility
