// 3x3 matrices, eigenvectors and quaternions.
//
// Symmetric matrices are diagonalised by Jacobi rotations. The rest follows from that: the quaternion of the rotation
// nearest to a matrix is the dominant eigenvector of a symmetric 4x4 matrix (Horn, "Closed-form solution of absolute
// orientation using unit quaternions", 1987), that rotation is the orthogonal factor of the polar decomposition, and
// the eigenvectors of the other factor complete the singular value decomposition.
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "kyl/math/solver/DenseMath.h"

namespace kyl::Math::Utility {
namespace {

template <class T>
void Copy(const T from[3][3], T to[3][3]) {
    // The standard copy forbids a target inside its source, so a matrix copied onto itself is left
    // alone. Callers rely on this where an output is also their input.
    if (from != to) std::copy_n(&from[0][0], 9, &to[0][0]);
}

template <class T>
void Negate(T A[3][3]) {
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) A[i][j] = -A[i][j];
    }
}

// The position of the largest magnitude, the first of equal ones.
template <class T>
int Largest(T a, T b, T c) {
    a = std::abs(a), b = std::abs(b), c = std::abs(c);
    const int first = b > a ? 1 : 0;
    return c > std::max(a, b) ? 2 : first;
}

template <class T>
T LargestMagnitude(const T row[3]) {
    return std::max({std::abs(row[0]), std::abs(row[1]), std::abs(row[2])});
}

// The rotation that clears one element, applied to a pair of others.
template <class T>
struct JacobiRotation {
    // s is the sine of the angle and tau = s / (1 + c) the tangent of half of it. With them a
    // becomes c * a - s * b and b becomes s * a + c * b, written as the old value plus a
    // correction, which rounds better for small angles.
    T s, tau;

    void operator()(T& a, T& b) const {
        const T e = a, f = b;
        a = e - s * (f + e * tau);
        b = f + s * (e - f * tau);
    }
};

template <class T>
bool VanishesBeside(T small, T large) {
    return std::abs(large) + small == std::abs(large);
}

// Rotates a until nothing is left above its diagonal. b holds the diagonal at the start of a sweep, z its changes
// since: they are small, and summed apart they lose fewer digits.
template <class T>
bool RunSweeps(T** a, int n, T* w, T** v, T* b, T* z) {
    for (int sweep = 0; sweep < 20; ++sweep) {
        T sum = 0;
        for (int p = 0; p < n; ++p) {
            for (int q = p + 1; q < n; ++q) sum += std::abs(a[p][q]);
        }
        // Exactly 0 can be reached because elements are set to 0 outright, below. A NaN above the
        // diagonal stays there and keeps the sum from being 0, so the sweeps run out and the
        // result is false.
        if (sum == 0) return true;

        // The first three sweeps leave small elements for later: with n = 3 and a sum of 9, those
        // up to 0.2 wait.
        const T threshold = sweep < 3 ? T(0.2) * sum / T(n * n) : T(0);
        for (int p = 0; p < n; ++p) {
            for (int q = p + 1; q < n; ++q) {
                const T element = a[p][q], g = 100 * std::abs(element);
                // From the fifth sweep on, an element is dropped without a rotation when even 100
                // times its size is lost in the rounding of both diagonal values it belongs to.
                if (sweep > 3 && VanishesBeside(g, w[p]) && VanishesBeside(g, w[q])) {
                    a[p][q] = 0;
                    continue;
                }
                if (!(std::abs(element) > threshold)) continue;

                const T difference = w[q] - w[p];
                T tangent;
                // Here theta would be so large that its square might overflow. The tangent is then
                // 1 / (2 * theta), which is this quotient.
                if (VanishesBeside(g, difference)) {
                    tangent = element / difference;
                } else {
                    const T theta = T(0.5) * difference / element;
                    // The smaller root of t * t + 2 * theta * t - 1 = 0, the condition for the
                    // element to become 0. It keeps the angle within 45 degrees, which is reached
                    // when the two diagonal values are equal.
                    tangent = 1 / (std::abs(theta) + std::sqrt(1 + theta * theta));
                    if (theta < 0) tangent = -tangent;
                }
                const T c = 1 / std::sqrt(1 + tangent * tangent), s = tangent * c;
                const JacobiRotation<T> rotate{s, s / (1 + c)};
                const T change = tangent * element;
                z[p] -= change, w[p] -= change;
                z[q] += change, w[q] += change;
                a[p][q] = 0;
                // Only the upper triangle is kept, so the elements of rows and columns p and q are
                // met in three stretches: above row p, between p and q, and beyond q. The last
                // loop turns columns p and q of v, which so gathers all the rotations.
                for (int j = 0; j < p; ++j) rotate(a[j][p], a[j][q]);
                for (int j = p + 1; j < q; ++j) rotate(a[p][j], a[j][q]);
                for (int j = q + 1; j < n; ++j) rotate(a[p][j], a[q][j]);
                for (int j = 0; j < n; ++j) rotate(v[j][p], v[j][q]);
            }
        }
        for (int p = 0; p < n; ++p) {
            w[p] = b[p] += z[p];
            z[p] = 0;
        }
    }
    return false;
}

// Puts the largest eigenvalue first, and turns each eigenvector so that at least half of its components are positive.
template <class T>
void SortEigenvectors(int n, T* w, T** v) {
    // The columns of v move with their values: (1, 3, 2) becomes (3, 1, 2), then (3, 2, 1). Of
    // equal values the last is taken, so equal ones may change places too.
    for (int j = 0; j < n - 1; ++j) {
        int best = j;
        for (int k = j + 1; k < n; ++k) {
            if (w[k] >= w[best]) best = k;
        }
        if (best == j) continue;
        std::swap(w[j], w[best]);
        for (int i = 0; i < n; ++i) std::swap(v[i][j], v[i][best]);
    }
    for (int j = 0; j < n; ++j) {
        // Zeros count as positive. With n = 3 two are wanted, so (-0.6, 0, -0.8) has only one and
        // is turned.
        int positive = 0;
        for (int i = 0; i < n; ++i) positive += v[i][j] >= 0;
        if (positive >= (n + 1) / 2) continue;
        for (int i = 0; i < n; ++i) v[i][j] = -v[i][j];
    }
}

}  // namespace

template <class T>
void DenseMath::Identity3x3(T A[3][3]) {
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) A[i][j] = i == j;
    }
}

template <class T>
void DenseMath::Transpose3x3(const T A[3][3], T AT[3][3]) {
    Copy(A, AT);
    std::swap(AT[0][1], AT[1][0]);
    std::swap(AT[0][2], AT[2][0]);
    std::swap(AT[1][2], AT[2][1]);
}

template <class T>
void DenseMath::Multiply3x3(const T A[3][3], const T B[3][3], T C[3][3]) {
    T product[3][3];
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) product[i][j] = A[i][0] * B[0][j] + A[i][1] * B[1][j] + A[i][2] * B[2][j];
    }
    Copy(product, C);
}

template <class T>
void DenseMath::Multiply3x3(const T A[3][3], const T in[3], T out[3]) {
    const T x = in[0], y = in[1], z = in[2];
    for (int i = 0; i < 3; ++i) out[i] = A[i][0] * x + A[i][1] * y + A[i][2] * z;
}

template <class T>
void DenseMath::LUFactor3x3(T A[3][3], int index[3]) {
    // Pivots are compared relative to the largest element of their row.
    T scale[3];
    // A 1 beside a 1000 in its row counts as 0.001 and loses to a 1 beside a 2, which counts as
    // 0.5. A null row has an infinite scale; its sizes are NaNs, which win no comparison.
    for (int i = 0; i < 3; ++i) scale[i] = 1 / LargestMagnitude(A[i]);
    const auto size = [&](int row, int column) { return scale[row] * std::abs(A[row][column]); };

    int pivot = 0;
    for (int i = 1; i < 3; ++i) {
        if (size(i, 0) >= size(pivot, 0)) pivot = i;
    }
    if (pivot != 0) {
        std::swap(A[0], A[pivot]);
        scale[pivot] = scale[0];
    }
    index[0] = pivot;
    A[0][0] = 1 / A[0][0];
    A[1][0] *= A[0][0];
    A[2][0] *= A[0][0];

    A[1][1] -= A[1][0] * A[0][1];
    A[2][1] -= A[2][0] * A[0][1];
    index[1] = size(2, 1) >= size(1, 1) ? 2 : 1;
    // Whole rows change places, the multipliers in column 0 included. Column 2 is worked on only
    // afterwards, because A[2][2] needs the final order of the rows and the final multiplier
    // A[2][1].
    if (index[1] == 2) std::swap(A[1], A[2]);
    A[1][1] = 1 / A[1][1];
    A[2][1] *= A[1][1];

    A[1][2] -= A[1][0] * A[0][2];
    A[2][2] -= A[2][0] * A[0][2] + A[2][1] * A[1][2];
    index[2] = 2;
    A[2][2] = 1 / A[2][2];
}

// Repeats the row exchanges on x while substituting forwards; index[k] is never below k, so values
// already solved stay in place. For the rows (0, 2, 0), (4, 0, 0), (0, 0, 1), index is (1, 1, 2):
// the right side (8, 6, 5) becomes (6, 8, 5), and going backwards gives the solution (1.5, 4, 5).
template <class T>
void DenseMath::LUSolve3x3(const T A[3][3], const int index[3], T x[3]) {
    for (int k = 0; k < 3; ++k) {
        std::swap(x[k], x[index[k]]);
        T sum = 0;
        for (int j = 0; j < k; ++j) sum += A[k][j] * x[j];
        x[k] -= sum;
    }
    x[2] = x[2] * A[2][2];
    x[1] = (x[1] - A[1][2] * x[2]) * A[1][1];
    x[0] = (x[0] - A[0][1] * x[1] - A[0][2] * x[2]) * A[0][0];
}

template <class T>
void DenseMath::LinearSolve3x3(const T A[3][3], const T x[3], T y[3]) {
    T factors[3][3];
    int index[3];
    Copy(A, factors);
    LUFactor3x3(factors, index);
    if (x != y) std::copy_n(x, 3, y);
    LUSolve3x3(factors, index, y);
}

template <class T>
void DenseMath::Invert3x3(const T A[3][3], T AI[3][3]) {
    T factors[3][3];
    int index[3];
    Copy(A, factors);
    LUFactor3x3(factors, index);
    // One factorisation serves all three columns of the identity. AI is written only after A has
    // been copied, so the two may be the same.
    for (int j = 0; j < 3; ++j) {
        T column[3] = {T(j == 0), T(j == 1), T(j == 2)};
        LUSolve3x3(factors, index, column);
        for (int i = 0; i < 3; ++i) AI[i][j] = column[i];
    }
}

template <class T>
int DenseMath::JacobiN(T** a, int n, T* w, T** v) {
    // b and z share one block of 2 * n values. Up to n = 4, enough for 3x3 matrices and
    // quaternions, it lies on the stack and nothing is allocated.
    std::array<T, 8> few;
    std::vector<T> many;
    T* b = few.data();
    if (n > 4) {
        many.resize(2 * std::size_t(n));
        b = many.data();
    }
    T* z = b + n;
    for (int i = 0; i < n; ++i) {
        for (int j = 0; j < n; ++j) v[i][j] = i == j;
        b[i] = w[i] = a[i][i];
        z[i] = 0;
    }
    if (!RunSweeps(a, n, w, v, b, z)) return 0;
    SortEigenvectors(n, w, v);
    return 1;
}

template <class T>
void DenseMath::Diagonalize3x3(const T A[3][3], T w[3], T V[3][3]) {
    T copy[3][3];
    Copy(A, copy);
    T *rows[3] = {copy[0], copy[1], copy[2]}, *vectors[3] = {V[0], V[1], V[2]};
    JacobiN(rows, 3, w, vectors);
    if (w[0] == w[1] && w[0] == w[2]) {  // every direction is an eigenvector
        Identity3x3(V);
        return;
    }

    Transpose3x3(V, V);  // the eigenvectors are rows from here to the end
    const auto exchange = [&](int i, int j) {
        if (i == j) return;
        std::swap(w[i], w[j]);
        std::swap(V[i], V[j]);
    };
    const auto turn = [&](int i) {
        for (int j = 0; j < 3; ++j) V[i][j] = -V[i][j];
    };

    for (int i = 0; i < 3; ++i) {
        if (w[(i + 1) % 3] != w[(i + 2) % 3]) continue;
        // Only vector i is determined. The others may be any pair across it: take the one nearest to the axes.
        const int m = Largest(V[i][0], V[i][1], V[i][2]), j = (m + 1) % 3, k = (m + 2) % 3;
        // The determined vector goes to m, the axis it is nearest to. It can't be parallel to axis
        // j, so the cross product below has a length, and the cyclic order (m, j, k) makes the
        // frame right-handed. For w = (5, 2, 2) with (0, 0, 1) as the first vector, m is 2, w
        // becomes (2, 2, 5) and V the identity.
        exchange(m, i);
        if (V[m][m] < 0) turn(m);
        for (int c = 0; c < 3; ++c) V[j][c] = c == j;
        Cross(V[m], V[j], V[k]);
        Normalize(V[k]);
        Cross(V[k], V[m], V[j]);
        Transpose3x3(V, V);
        return;
    }

    exchange(0, Largest(V[0][0], V[1][0], V[2][0]));
    if (std::abs(V[1][1]) < std::abs(V[2][1])) exchange(1, 2);
    for (int i = 0; i < 2; ++i) {
        if (V[i][i] < 0) turn(i);
    }
    // The first two vectors fix the third but for its sign, which is chosen to make V a rotation.
    if (Determinant3x3(V) < 0) turn(2);
    Transpose3x3(V, V);
}

template <class T>
void DenseMath::Matrix3x3ToQuaternion(const T A[3][3], T quat[4]) {
    // For diag(-1, -1, 1), half a turn about z, N is diag(-1, -1, -1, 3): the eigenvector of 3 is
    // the quaternion (0, 0, 0, 1).
    const T x = A[2][1] - A[1][2], y = A[0][2] - A[2][0], z = A[1][0] - A[0][1];
    const T xy = A[1][0] + A[0][1], xz = A[0][2] + A[2][0], yz = A[2][1] + A[1][2];
    T N[4][4] = {{A[0][0] + A[1][1] + A[2][2], x, y, z},
                 {x, A[0][0] - A[1][1] - A[2][2], xy, xz},
                 {y, xy, -A[0][0] + A[1][1] - A[2][2], yz},
                 {z, xz, yz, -A[0][0] - A[1][1] + A[2][2]}};
    T v[4][4], w[4];
    T *rows[4] = {N[0], N[1], N[2], N[3]}, *vectors[4] = {v[0], v[1], v[2], v[3]};
    JacobiN(rows, 4, w, vectors);
    // Column 0 belongs to the largest eigenvalue. Its sign is the one SortEigenvectors chose, so
    // quat[0] may be negative. A null matrix has four equal eigenvalues, of which the sorting
    // takes the last: the answer is (0, 0, 0, 1).
    for (int i = 0; i < 4; ++i) quat[i] = v[i][0];
}

template <class T>
void DenseMath::QuaternionToMatrix3x3(const T quat[4], T A[3][3]) {
    const T w = quat[0], x = quat[1], y = quat[2], z = quat[3];
    const T ww = w * w, rr = x * x + y * y + z * z;
    const T inverse = 1 / std::sqrt(ww + rr), f = 2 * inverse, s = (ww - rr) * inverse;
    A[0][0] = x * x * f + s, A[0][1] = (x * y - w * z) * f, A[0][2] = (x * z + w * y) * f;
    A[1][0] = (x * y + w * z) * f, A[1][1] = y * y * f + s, A[1][2] = (y * z - w * x) * f;
    A[2][0] = (x * z - w * y) * f, A[2][1] = (y * z + w * x) * f, A[2][2] = z * z * f + s;
}

template <class T>
void DenseMath::Orthogonalize3x3(const T A[3][3], T B[3][3]) {
    // Quaternions know no mirrored frames: such a one is turned inside out for the time being.
    const bool mirrored = Determinant3x3(A) < 0;
    Copy(A, B);
    if (mirrored) Negate(B);
    T quat[4];
    Matrix3x3ToQuaternion(B, quat);
    QuaternionToMatrix3x3(quat, B);
    if (mirrored) Negate(B);
}

template <class T>
void DenseMath::SingularValueDecomposition3x3(const T A[3][3], T U[3][3], T w[3], T VT[3][3]) {
    T B[3][3], rotation[3][3], V[3][3];
    Copy(A, B);
    const bool mirrored = Determinant3x3(B) < 0;
    if (mirrored) Negate(B);
    // With B = rotation * S, the transposed B times rotation is S. From S = V * diag(w) * VT then
    // follows that U is rotation * V.
    Orthogonalize3x3(B, rotation);
    Transpose3x3(B, B);
    Multiply3x3(B, rotation, B);  // symmetric: what is left of the matrix without its rotation
    Diagonalize3x3(B, w, V);
    Multiply3x3(rotation, V, U);
    Transpose3x3(V, VT);
    // The sign goes into the values, so U and VT stay rotations: diag(-1, 2, 3) gives w = (-1, -2,
    // -3), U = diag(1, -1, -1) and the identity as VT.
    if (mirrored) {
        for (int i = 0; i < 3; ++i) w[i] = -w[i];
    }
}

template <class T>
void DenseMath::Perpendiculars(const T x[3], std::type_identity_t<T>* y, std::type_identity_t<T>* z, double theta) {
    // The largest component comes first: then the divisor t is never small.
    const T xx = x[0] * x[0], yy = x[1] * x[1], zz = x[2] * x[2];
    // a * a is at least a third of the whole, so t is at least 0.57. The cyclic order (dx, dy, dz)
    // keeps the frame right-handed whichever axis leads. For x = (0, 0, 1) and theta = 0, dx is 2
    // and a = t = 1, hence y = (0, -1, 0) and z = (1, 0, 0).
    const int dx = xx > yy && xx > zz ? 0 : yy > zz ? 1 : 2, dy = (dx + 1) % 3, dz = (dx + 2) % 3;
    const double r = std::sqrt(double(xx + yy + zz));
    const double a = x[dx] / r, b = x[dy] / r, c = x[dz] / r, t = std::sqrt(a * a + c * c);
    const double sine = theta == 0.0 ? 0.0 : std::sin(theta), cosine = theta == 0.0 ? 1.0 : std::cos(theta);
    if (y) {
        y[dx] = T((c * cosine - a * b * sine) / t);
        y[dy] = T(sine * t);
        y[dz] = T((-a * cosine - b * c * sine) / t);
    }
    if (z) {
        z[dx] = T((-c * sine - a * b * cosine) / t);
        z[dy] = T(cosine * t);
        z[dz] = T((a * sine - b * c * cosine) / t);
    }
}

// The header only declares these templates, so a type must be instantiated here or its users don't
// link. A new template defined above has to join the list.
#define KYL_INSTANTIATE(T)                                                                         \
    template void DenseMath::Identity3x3(T[3][3]);                                                 \
    template void DenseMath::Transpose3x3(const T[3][3], T[3][3]);                                 \
    template void DenseMath::Multiply3x3(const T[3][3], const T[3][3], T[3][3]);                   \
    template void DenseMath::Multiply3x3(const T[3][3], const T[3], T[3]);                         \
    template void DenseMath::LUFactor3x3(T[3][3], int[3]);                                         \
    template void DenseMath::LUSolve3x3(const T[3][3], const int[3], T[3]);                        \
    template void DenseMath::LinearSolve3x3(const T[3][3], const T[3], T[3]);                      \
    template void DenseMath::Invert3x3(const T[3][3], T[3][3]);                                    \
    template int DenseMath::JacobiN(T**, int, T*, T**);                                            \
    template void DenseMath::Diagonalize3x3(const T[3][3], T[3], T[3][3]);                         \
    template void DenseMath::Matrix3x3ToQuaternion(const T[3][3], T[4]);                           \
    template void DenseMath::QuaternionToMatrix3x3(const T[4], T[3][3]);                           \
    template void DenseMath::Orthogonalize3x3(const T[3][3], T[3][3]);                             \
    template void DenseMath::SingularValueDecomposition3x3(const T[3][3], T[3][3], T[3], T[3][3]); \
    template void DenseMath::Perpendiculars(const T[3], std::type_identity_t<T>*, std::type_identity_t<T>*, double);
KYL_INSTANTIATE(float)
KYL_INSTANTIATE(double)
#undef KYL_INSTANTIATE

}  // namespace kyl::Math::Utility
