// Singular values of small dense matrices, and least squares with them.
//
// Matrices are arrays of doubles, row by row: element (r, c) of a matrix with n columns stands at r * n + c. Their
// largest element should lie between 1e-150 and 1e150.
#pragma once

namespace kyl::Math::Utility {

// Splits A (m x n, m >= n) into U * diag(w) * transposed V.
//   U (m x n), V (n x n): the singular vectors, as columns. A singular matrix has w = 0 for what it lacks.
//   w (n): the singular values, none negative, in decreasing order.
//   r (n): room for work.
//   tol: rows and columns shorter than this count as zero. 0 is exact; else the product is A to about tol.
// Returns false when m < n or A holds an infinity or NaN (nothing is written then), and when the sweeps
// don't converge (U, w and V are then of no use).
bool SvdDecompose(const double* A, int m, int n, double* U, double* w, double* V, double* r, double tol = 0.0);

// The x (n values) that brings A * x closest to b (m values); the shortest one where several do.
// Singular values up to tol count as zero: so a singular system has an answer too, and no part of x explodes.
// Returns false, with x = 0, when A can't be decomposed.
bool SolveFromSVD(const double* A, int m, int n, const double* b, double* x, double tol);
// The same without allocation. U, w and V keep the decomposition; work has room for n values.
bool SolveFromSVD(const double* A, int m, int n, double* U, double* w, double* V, const double* b, double* x,
                  double* work, double tol);

}  // namespace kyl::Math::Utility
