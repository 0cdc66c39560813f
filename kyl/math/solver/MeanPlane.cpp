// For each coordinate k, with u and v the other two, the fit k = a u + b v + c has three normal equations. The one with
// the largest determinant is solved for a and b; (a, b, -1) is then the normal.
//
// Seen along k, points of a slanting line still lie on a line. Their determinant is 0 but for rounding, and would give
// any direction at all.

#include "kyl/math/solver/MeanPlane.h"

namespace kyl::Math::Utility {

namespace {

double Determinant(const GVector3& a, const GVector3& b, const GVector3& c) { return Dot(a, Cross(b, c)); }

}  // namespace

bool MeanPlane(const std::uint64_t& count, double sx, double sy, double sz, double sxx, double syy, double szz,
               double sxy, double syz, double sxz, GVector3& normal) {
    const GVector3 sums(sx, sy, sz), products[3] = {{sxx, sxy, sxz}, {sxy, syy, syz}, {sxz, syz, szz}};
    const struct { int k, u, v; } fits[3] = {{0, 1, 2}, {1, 0, 2}, {2, 0, 1}};

    constexpr double rounding = 1e-14;  // of a determinant, against its larger product
    const auto spread = [&](int i) { return products[i][i] - sums[i] * sums[i] / double(count); };
    normal = GVector3();
    double best = 0.0;
    for (const auto& [k, u, v] : fits) {
        // The columns of the equations; their matrix is symmetric.
        const GVector3 ofU(products[u][u], products[u][v], sums[u]), ofV(products[u][v], products[v][v], sums[v]),
            ofOne(sums[u], sums[v], double(count)), right(products[u][k], products[v][k], sums[k]);
        const double determinant = Determinant(ofU, ofV, ofOne);
        if (!(std::abs(determinant) > std::abs(best))) continue;
        if (std::abs(determinant) <= rounding * double(count) * spread(u) * spread(v)) continue;
        best = determinant;
        normal[u] = Determinant(right, ofV, ofOne) / determinant;
        normal[v] = Determinant(ofU, right, ofOne) / determinant;
        normal[k] = -1.0;
    }
    if (best == 0.0) return false;
    const double length = normal.Length();
    normal = std::isfinite(length) ? normal / length : GVector3();  // null when something overflowed
    return true;
}

}  // namespace kyl::Math::Utility
