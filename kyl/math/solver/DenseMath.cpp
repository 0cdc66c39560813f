// Linear systems of any size, the roots of polynomials, and random numbers.
#include "kyl/math/solver/DenseMath.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <utility>
#include <vector>

#include "kyl/math/Matrix.h"
#include "kyl/math/Tolerances.h"

namespace kyl::Math::Utility {
namespace {

constexpr double SmallestPivot = 1e-100;  // smaller ones would overflow when divided by
// Both the start value for the search of the smallest diagonal element and the answer when that
// element is 0.
constexpr double LargestCondition = 1.0e38f;
constexpr int Modulus = 2147483647;  // 2^31 - 1
constexpr int FirstSeed = 1177;

// What the column above row "end" takes from A[i][j].
double EliminatedPart(double* const* A, int i, int j, int end) {
    // Callers pass the smaller of i and j as end, so the sum reads only elements of L and U that
    // are already final.
    double sum = 0.0;
    for (int k = 0; k < end; ++k) sum += A[i][k] * A[k][j];
    return sum;
}

}  // namespace

// One state for all callers: each draw moves the sequence on for everyone.
int DenseMath::Seed = FirstSeed;

int DenseMath::LUFactorLinearSystem(double** A, int* index, int size) {
    std::vector<double> scratch(std::max(size, 0));
    return LUFactorLinearSystem(A, index, size, scratch.data());
}

// Column by column (Crout). Pivots are compared relative to the largest element that their row had at the start.
int DenseMath::LUFactorLinearSystem(double** A, int* index, int size, double* scale) {
    // On success A holds U on and above the diagonal and L below it, whose diagonal of ones isn't
    // stored. A row of zeros ends the work before anything is changed; a later failure leaves A
    // partly factored.
    for (int i = 0; i < size; ++i) {
        double largest = 0.0;
        for (int j = 0; j < size; ++j) largest = std::max(largest, std::abs(A[i][j]));
        if (largest == 0.0) return 0;
        scale[i] = 1.0 / largest;
    }
    for (int j = 0; j < size; ++j) {
        for (int i = 0; i < j; ++i) A[i][j] -= EliminatedPart(A, i, j, i);
        int pivot = j;
        double largest = 0.0;
        for (int i = j; i < size; ++i) {
            A[i][j] -= EliminatedPart(A, i, j, j);
            // With the rows (2, 1000) and (1, 1) the candidates are 0.002 and 1, so the second row
            // becomes the pivot although its element is smaller. On a tie the later row wins.
            const double candidate = scale[i] * std::abs(A[i][j]);
            if (candidate >= largest) largest = candidate, pivot = i;
        }
        if (pivot != j) {
            // The whole row moves, with its finished part of L, and by value, so the caller's row
            // pointers stay as they are. The scale of row j isn't needed again, so one copy is
            // enough.
            std::swap_ranges(A[pivot], A[pivot] + size, A[j]);
            scale[pivot] = scale[j];
        }
        index[j] = pivot;
        if (!(std::abs(A[j][j]) > SmallestPivot)) return 0;  // a NaN too
        const double inverse = 1.0 / A[j][j];
        for (int i = j + 1; i < size; ++i) A[i][j] *= inverse;
    }
    return 1;
}

// Takes A and index as the factorization left them. x comes in as the right side and goes out as
// the solution.
void DenseMath::LUSolveLinearSystem(double** A, int* index, double* x, int size) {
    int first = size;  // where the right side begins: the zeros before it stay zeros
    for (int i = 0; i < size; ++i) {
        // Repeats the row swaps in the order in which they were made. index[i] is never below i,
        // so values already solved stay in place.
        std::swap(x[i], x[index[i]]);
        for (int j = first; j < i; ++j) x[i] -= A[i][j] * x[j];
        if (first == size && x[i] != 0.0) first = i;
    }
    // The loop above solved for L; this one solves for U from the last row up, as each row needs
    // the unknowns after it.
    for (int i = size - 1; i >= 0; --i) {
        for (int j = i + 1; j < size; ++j) x[i] -= A[i][j] * x[j];
        x[i] /= A[i][i];
    }
}

// Sizes 1 and 2 are solved directly and leave A alone; larger ones overwrite it with its factors.
// The comparisons are negated so that a NaN fails too.
int DenseMath::SolveLinearSystem(double** A, double* x, int size) {
    if (size == 1) {
        if (!(std::abs(A[0][0]) > 0.0)) return 0;
        x[0] /= A[0][0];
        return 1;
    }
    if (size == 2) {
        const double determinant = A[1][1] * A[0][0] - A[1][0] * A[0][1];
        if (!(std::abs(determinant) > 0.0)) return 0;
        // x[1] still needs the old x[0], so the new one waits. For the rows (2, 1) and (1, 3) with
        // the right side (3, 5) the determinant is 5 and the solution (0.8, 1.4).
        const double x0 = (A[1][1] * x[0] - A[0][1] * x[1]) / determinant;
        x[1] = (x[1] * A[0][0] - A[1][0] * x[0]) / determinant;
        x[0] = x0;
        return 1;
    }
    std::vector<int> index(std::max(size, 0));
    if (!LUFactorLinearSystem(A, index.data(), size)) return 0;
    LUSolveLinearSystem(A, index.data(), x, size);
    return 1;
}

int DenseMath::InvertMatrix(double** A, double** AI, int size) {
    std::vector<int> index(std::max(size, 0));
    std::vector<double> column(std::max(size, 0));
    return InvertMatrix(A, AI, size, index.data(), column.data());
}

int DenseMath::InvertMatrix(double** A, double** AI, int size, int* index, double* column) {
    // column first lends its space to the row scales, then holds one unit vector after the other.
    // A keeps the factors until the last of them is solved, so AI must be a different matrix.
    if (!LUFactorLinearSystem(A, index, size, column)) return 0;
    for (int j = 0; j < size; ++j) {
        std::fill_n(column, size, 0.0);
        column[j] = 1.0;
        LUSolveLinearSystem(A, index, column, size);
        for (int i = 0; i < size; ++i) AI[i][j] = column[i];
    }
    return 1;
}

// Reads only the diagonal and what lies above it, as fits a triangular matrix: the rows (4, 2) and
// (0, 0.5) give 4 / 0.5 = 8.
double DenseMath::EstimateMatrixCondition(double** A, int size) {
    double largest = -LargestCondition, smallest = LargestCondition;
    for (int i = 0; i < size; ++i) {
        for (int j = i; j < size; ++j) largest = std::max(largest, std::abs(A[i][j]));
        smallest = std::min(smallest, std::abs(A[i][i]));
    }
    return smallest == 0.0 ? LargestCondition : largest / smallest;
}

// By the normal equations: (transposed xt * xt) * mt = transposed xt * yt.
int DenseMath::SolveLeastSquares(int numberOfSamples, double** xt, int xOrder, double** yt, int yOrder, double** mt) {
    if (numberOfSamples < xOrder || numberOfSamples < yOrder) return 0;
    Algebra::Matrix squares(xOrder, xOrder), inverse(xOrder, xOrder), products(xOrder, yOrder);
    squares.InitNull();
    products.InitNull();
    for (int k = 0; k < numberOfSamples; ++k) {
        for (int i = 0; i < xOrder; ++i) {
            for (int j = i; j < xOrder; ++j) squares[i][j] += xt[k][i] * xt[k][j];
            for (int j = 0; j < yOrder; ++j) products[i][j] += xt[k][i] * yt[k][j];
        }
    }
    // Only the upper half was summed. The inversion reads whole rows, so the symmetric other half
    // is filled in first.
    for (int i = 0; i < xOrder; ++i) {
        for (int j = 0; j < i; ++j) squares[i][j] = squares[j][i];
    }
    // Fails when columns of xt depend on each other, since no single solution exists then.
    if (!InvertMatrix(squares.rows, inverse.rows, xOrder)) return 0;
    const Algebra::Matrix solution = inverse * products;
    for (int i = 0; i < xOrder; ++i) std::copy_n(solution[i], yOrder, mt[i]);
    return 1;
}

float DenseMath::Norm(const float* x, int n) {
    double sum = 0.0;
    for (int i = 0; i < n; ++i) sum += x[i] * x[i];
    return float(std::sqrt(sum));
}

int DenseMath::SolveLinear(double a, double b, double* r1, int* num_roots) {
    *num_roots = 0;
    // Without x in the equation, either every x solves it or none does. *r1 isn't written then,
    // and the count stays 0.
    if (a == 0.0) return b == 0.0 ? Roots::Everything : Roots::None;
    *r1 = -b / a;
    return *num_roots = 1;
}

int DenseMath::SolveQuadratic(double a, double b, double c, double* r1, double* r2, int* num_roots) {
    if (a == 0.0) return SolveLinear(b, c, r1, num_roots);

    double discriminant = b * b - 4.0 * a * c;
    // A discriminant this close to 0 counts as 0, even a negative one. For x^2 + 2x + 1.0004 it is
    // -0.0016 against a tolerance of 0.002, so the roots are -1 and -1.0004 instead of a complex
    // pair.
    double tolerance = 0.001 * std::abs(b);
    if (tolerance == 0.0) tolerance = s_AbsoluteAccuracy;
    if (std::abs(discriminant) <= tolerance) {
        discriminant = 0.0;
    } else if (!(discriminant >= 0.0)) {
        *num_roots = 0;
        return Roots::TwoComplex;
    }
    // The sum of two numbers of one sign loses no digits; the other root follows from the product c / a.
    const double root = std::sqrt(discriminant);
    // For x^2 - 5x + 6 the root is 1 and q is 3, which gives 3 and 6 / 3 = 2. q is 0 only when b
    // and the root both are.
    const double q = -0.5 * (b < 0.0 ? b - root : b + root);
    *r1 = q / a;
    *r2 = q == 0.0 ? 0.0 : c / q;
    return *num_roots = std::abs(*r1 - *r2) <= s_AbsoluteAccuracy ? 1 : 2;
}

int DenseMath::SolveCubic(double c0, double c1, double c2, double c3, double* r1, double* r2, double* r3,
                          int* num_roots) {
    // *r3 isn't written on this path.
    if (c0 == 0.0) return SolveQuadratic(c1, c2, c3, r1, r2, num_roots);

    // These two have few digits, and keep them so that results stay the same: they cost a root up to 1e-8 of its size.
    constexpr double twoPi = 6.283185307178, third = 0.33333333;
    // Shifting x by a third of a1 removes the square term; middle is taken off each root again at
    // the end.
    const double a1 = c1 / c0, a2 = c2 / c0, a3 = c3 / c0, middle = a1 / 3.0;
    const double Q = (a1 * a1 - 3.0 * a2) / 9.0, R = (2.0 * a1 * a1 * a1 - 9.0 * a1 * a2 + 27.0 * a3) / 54.0;
    const double QQQ = Q * Q * Q, RR = R * R;

    if (QQQ >= RR) {  // three real roots, spread evenly on a circle whose shadow they are
        if (QQQ == 0.0) {
            *r1 = *r2 = *r3 = -middle;
            return *num_roots = 1;
        }
        // Rounding can push the quotient just past 1, where acos gives NaN. For x^3 - 6x^2 + 11x -
        // 6, R is 0 and Q is 1/3, and the roots come out as 1, 3 and 2, so not sorted.
        const double theta = std::acos(std::clamp(R / std::sqrt(QQQ), -1.0, 1.0)), radius = -2.0 * std::sqrt(Q);
        *r1 = radius * std::cos(theta / 3.0) - middle;
        *r2 = radius * std::cos((theta + twoPi) / 3.0) - middle;
        *r3 = radius * std::cos((theta - twoPi) / 3.0) - middle;
        *num_roots = 3;
        // Equal roots are merged so that the first *num_roots results are the different ones.
        if (*r1 == *r2) {
            *num_roots = 2;
            *r2 = *r3;
        } else if (*r1 == *r3 || *r2 == *r3) {
            *num_roots = 2;
        }
        if (*r1 == *r2) *num_roots = 1;
        return *num_roots;
    }

    // A gets the sign opposite to R, so that two positive numbers are added here and no digits
    // cancel. The complex pair is returned as its real part in *r2 and its imaginary part in *r3:
    // x^3 - 1 gives 1, -0.5 and 0.866.
    const double magnitude = std::pow(std::abs(R) + std::sqrt(RR - QQQ), third);
    const double A = R < 0.0 ? magnitude : -magnitude, B = A == 0.0 ? 0.0 : Q / A;
    *r1 = A + B - middle;
    *r2 = -0.5 * (A + B) - middle;
    *r3 = std::sqrt(3.0) / 2.0 * (A - B);
    *num_roots = 1;
    return Roots::OneRealTwoComplex;
}

// The minimal standard generator of Park and Miller: seed * 16807 modulo 2^31 - 1, in parts that fit an int (Schrage).
float DenseMath::Random() {
    constexpr int factor = 16807, quotient = Modulus / factor, remainder = Modulus % factor;
    // Both products stay below 2^31, and their difference is the wanted remainder or lies one
    // modulus below it, which the next line adds.
    Seed = factor * (Seed % quotient) - remainder * (Seed / quotient);
    if (Seed <= 0) Seed += Modulus;
    // The largest seeds round to 2^31 as a float, so the result can be exactly 1, but not 0.
    return float(Seed) * 4.656613e-10f;
}

void DenseMath::RandomSeed(int s) {
    Seed = s % Modulus == 0 ? FirstSeed : s;  // a multiple of the modulus would repeat for ever
    // The first draw after a small seed is small as well, 16807 / 2^31 or about 0.000008 for 1, so
    // the first three are dropped.
    for (int i = 0; i < 3; ++i) Random();
}

}  // namespace kyl::Math::Utility
