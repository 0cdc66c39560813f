// The method of Golub and Reinsch. Reflections from both sides leave only a diagonal w and, right above it, a
// second diagonal r (r[i] stands above w[i]; r[0] is 0). Sweeps of rotations then drive r to zero, the last entry
// first, and U and V gather all that was done to the rows and columns.
//
// A reflection is either applied and gathered, or neither: both steps ask whether the length it leaves is above the
// tolerance. And every rotation is a true one, however short the pair it turns: U and V stay orthogonal.
#include "kyl/math/solver/Svd.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <vector>

namespace kyl::Math::Utility {
namespace {

constexpr int MostSweeps = 63;  // for one singular value; two or three are usual

double Hypotenuse(double p, double q) {
    const double longer = std::max(std::abs(p), std::abs(q)), shorter = std::min(std::abs(p), std::abs(q));
    if (longer == 0.0) return 0.0;
    const double ratio = shorter / longer;
    return longer * std::sqrt(1.0 + ratio * ratio);
}

// Reflects the vector v onto its first axis, and with it the lines beside v. Returns the first component that v then
// has; v itself is left holding the axis of the reflection. Returns 0 when v is too short: nothing changes.
double Reflect(double* v, int length, std::ptrdiff_t step, int lines, std::ptrdiff_t lineStep, double tol) {
    double scale = 0.0;
    for (int k = 0; k < length; ++k) scale += std::abs(v[k * step]);
    if (!(scale > tol)) return 0.0;

    double squares = 0.0;
    for (int k = 0; k < length; ++k) squares += (v[k * step] / scale) * (v[k * step] / scale);
    const double first = v[0] / scale, reflected = -std::copysign(std::sqrt(squares), first);
    if (!(std::abs(scale * reflected) > tol)) return 0.0;

    for (int k = 0; k < length; ++k) v[k * step] /= scale;
    v[0] = first - reflected;
    const double h = first * reflected - squares;
    for (int line = 1; line <= lines; ++line) {
        double* x = v + line * lineStep;
        double f = 0.0;
        for (int k = 0; k < length; ++k) f += v[k * step] * x[k * step];
        f /= h;
        for (int k = 0; k < length; ++k) x[k * step] += f * v[k * step];
    }
    for (int k = 0; k < length; ++k) v[k * step] *= scale;
    return scale * reflected;
}

// V from the reflections of the rows, which a holds right of its diagonal.
void GatherRight(const double* a, int n, const double* r, double* V, double tol) {
    for (int i = n - 1; i >= 0; --i) {
        const int l = i + 1;
        if (l < n) {
            const double* axis = a + i * n;
            if (std::abs(r[l]) > tol) {
                for (int j = l; j < n; ++j) V[j * n + i] = axis[j] / axis[l] / r[l];
                for (int j = l; j < n; ++j) {
                    double s = 0.0;
                    for (int k = l; k < n; ++k) s += axis[k] * V[k * n + j];
                    for (int k = l; k < n; ++k) V[k * n + j] += s * V[k * n + i];
                }
            }
            for (int j = l; j < n; ++j) V[i * n + j] = V[j * n + i] = 0.0;
        }
        V[i * n + i] = 1.0;
    }
}

// U from the reflections of the columns, which a holds from its diagonal down; in place.
void GatherLeft(double* a, int m, int n, const double* w, double tol) {
    for (int i = n - 1; i >= 0; --i) {
        const int l = i + 1;
        for (int j = l; j < n; ++j) a[i * n + j] = 0.0;
        if (std::abs(w[i]) > tol) {
            const double inverse = 1.0 / w[i];
            for (int j = l; j < n; ++j) {
                double s = 0.0;
                for (int k = l; k < m; ++k) s += a[k * n + i] * a[k * n + j];
                const double f = s / a[i * n + i] * inverse;
                for (int k = i; k < m; ++k) a[k * n + j] += f * a[k * n + i];
            }
            for (int k = i; k < m; ++k) a[k * n + i] *= inverse;
        } else {
            for (int k = i; k < m; ++k) a[k * n + i] = 0.0;
        }
        a[i * n + i] += 1.0;
    }
}

struct Rotation {
    double c = 1.0, s = 0.0;

    // Turns (p, q) onto its first axis and returns its length. A null pair needs no other rotation than the last.
    double Align(double p, double q) {
        const double length = Hypotenuse(p, q);
        if (length > 0.0) c = p / length, s = q / length;
        return length;
    }
    void TurnColumns(double* a, int rows, int n, int p, int q) const {
        for (double* row = a; row != a + std::ptrdiff_t(rows) * n; row += n) {
            const double y = row[p], z = row[q];
            row[p] = y * c + z * s;
            row[q] = z * c - y * s;
        }
    }
};

struct Bidiagonal {
    double *U, *w, *V, *r;
    int m, n;
    double Norm, tol;

    bool IsNegligible(double x) const { return tol > 0.0 ? std::abs(x) <= Norm * tol : std::abs(x) + Norm == Norm; }

    // The first row of the block that ends at k and hangs together.
    int FindBlock(int k) {
        for (int l = k; l > 0; --l) {
            if (IsNegligible(r[l])) return l;
            if (IsNegligible(w[l - 1])) {
                ClearAbove(l, k);
                return l;
            }
        }
        return 0;
    }

    // w[l - 1] is zero: then r[l] can be turned away through the rows below.
    void ClearAbove(int l, int k) {
        Rotation turn{0.0, 1.0};
        for (int i = l; i <= k; ++i) {
            const double f = turn.s * r[i];
            r[i] *= turn.c;
            if (IsNegligible(f)) break;
            w[i] = turn.Align(w[i], -f);
            turn.TurnColumns(U, m, n, l - 1, i);
        }
    }

    // One sweep over the block l..k, with the shift of its last two rows.
    void Sweep(int l, int k) {
        const double z = w[k], y0 = w[k - 1], g0 = r[k - 1], h0 = r[k];
        double x = w[l];
        double f = ((y0 - z) * (y0 + z) + (g0 - h0) * (g0 + h0)) / (2.0 * h0 * y0);
        f = ((x - z) * (x + z) + h0 * (y0 / (f + std::copysign(Hypotenuse(f, 1.0), f)) - h0)) / x;

        Rotation turn{1.0, 1.0};
        for (int j = l; j < k; ++j) {
            const int i = j + 1;
            double g = turn.c * r[i], h = turn.s * r[i], y = w[i];
            r[j] = turn.Align(f, h);
            f = x * turn.c + g * turn.s;
            g = g * turn.c - x * turn.s;
            h = y * turn.s;
            y *= turn.c;
            turn.TurnColumns(V, n, n, j, i);

            w[j] = turn.Align(f, h);
            f = turn.c * g + turn.s * y;
            x = turn.c * y - turn.s * g;
            turn.TurnColumns(U, m, n, j, i);
        }
        r[l] = 0.0;
        r[k] = f;
        w[k] = x;
    }

    bool Diagonalise() {
        for (int k = n - 1; k >= 0; --k) {
            for (int sweeps = 0;; ++sweeps) {
                const int l = FindBlock(k);
                if (l == k) break;
                if (sweeps == MostSweeps) return false;
                Sweep(l, k);
            }
            if (w[k] < 0.0) {
                w[k] = -w[k];
                for (int j = 0; j < n; ++j) V[j * n + k] = -V[j * n + k];
            }
        }
        return true;
    }

    void Sort() {
        for (int i = 0; i < n - 1; ++i) {
            for (int j = i + 1; j < n; ++j) {
                if (!(w[i] < w[j])) continue;
                std::swap(w[i], w[j]);
                for (int k = 0; k < m; ++k) std::swap(U[k * n + i], U[k * n + j]);
                for (int k = 0; k < n; ++k) std::swap(V[k * n + i], V[k * n + j]);
            }
        }
    }
};

}  // namespace

bool SvdDecompose(const double* A, int m, int n, double* U, double* w, double* V, double* r, double tol) {
    if (m < n || !std::all_of(A, A + std::ptrdiff_t(m) * n, [](double a) { return std::isfinite(a); })) return false;
    std::copy_n(A, std::ptrdiff_t(m) * n, U);

    double norm = 0.0, above = 0.0;
    for (int i = 0; i < n; ++i) {
        double* diagonal = U + i * n + i;
        r[i] = above;
        w[i] = Reflect(diagonal, m - i, n, n - i - 1, 1, tol);
        above = Reflect(diagonal + 1, n - i - 1, 1, m - i - 1, n, tol);
        norm = std::max(norm, std::abs(w[i]) + std::abs(r[i]));
    }
    GatherRight(U, n, r, V, tol);
    GatherLeft(U, m, n, w, tol);

    Bidiagonal rest{U, w, V, r, m, n, norm, tol};
    if (!rest.Diagonalise()) return false;
    rest.Sort();
    return true;
}

bool SolveFromSVD(const double* A, int m, int n, double* U, double* w, double* V, const double* b, double* x,
                  double* work, double tol) {
    std::fill_n(x, n, 0.0);
    if (!SvdDecompose(A, m, n, U, w, V, work, tol)) return false;

    for (int j = 0; j < n; ++j) {
        double t = 0.0;
        for (int i = 0; i < m; ++i) t += U[i * n + j] * b[i];
        work[j] = w[j] > tol ? t / w[j] : 0.0;
    }
    for (int j = 0; j < n; ++j) {
        for (int k = 0; k < n; ++k) x[j] += V[j * n + k] * work[k];
    }
    return true;
}

bool SolveFromSVD(const double* A, int m, int n, const double* b, double* x, double tol) {
    std::vector<double> room(std::size_t(m) * n + std::size_t(n) * n + 2 * std::size_t(n));
    double *U = room.data(), *V = U + std::size_t(m) * n, *w = V + std::size_t(n) * n, *work = w + n;
    return SolveFromSVD(A, m, n, U, w, V, b, x, work, tol);
}

}  // namespace kyl::Math::Utility
