/*
 * Sums up the normal equations of a surface over a plane and solves them. AddPoint and AddAll turn
 * points into plane coordinates and add to the same sums, of which the lower triangle alone is
 * kept up to date. GetSurface fills the upper one and gives the stored matrix itself to the
 * solver, so the sums are spent afterwards.
 */
#include "kyl/algo/approximation/PolynomialFitCalulator.h"

#include "kyl/math/solver/DenseMath.h"
#include "kyl/partition/Simd_internal.h"

namespace kyl::Algo::Approximation {

template <int Degree, int HasConstant>
void PolynomialFitCalulator<Degree, HasConstant>::SetPlane(const UVPlane& plane) {
    // The sums hold heights over the former plane and can't be carried over to another.
    m_Plane = plane;
    Reset();
}

template <int Degree, int HasConstant>
void PolynomialFitCalulator<Degree, HasConstant>::Reset() {
    m_NormalMatrix = {};
    m_RightHandSide = {};
}

template <int Degree, int HasConstant>
void PolynomialFitCalulator<Degree, HasConstant>::AddPoint(const GPointDouble& p, double weight) {
    const GPointDouble q = m_Plane.ToUVCS(p);
    const auto monomials = GetMonomials<Degree, HasConstant>(q.x, q.y);
#pragma GCC unroll 6  // the small ones are often fitted to very many points
    for (std::size_t i = 0; i < Count; ++i) {
        const double weighted = weight * monomials[i];
#pragma GCC unroll 6
        for (std::size_t j = 0; j <= i; ++j) m_NormalMatrix[i][j] += weighted * monomials[j];
        m_RightHandSide[i] += weighted * q.z;
    }
}

// The sums stay in registers, if there are few. Two of a row are taken at once, and the right-hand side ends each row.
template <int Degree, int HasConstant>
[[gnu::flatten]] void PolynomialFitCalulator<Degree, HasConstant>::AddAll(std::span<const GPointDouble> points) {
    using Partition::Simd::Double2;
    // One column more than the matrix has, rounded up to whole pairs. With 6 coefficients that is
    // 4 pairs: columns 0 to 5, the right-hand side in 6, and a spare slot in 7 that is not written
    // back.
    constexpr std::size_t Pairs = Count / 2 + 1;
    Double2 sums[Count][Pairs] = {};
    const auto forEach = [&](const auto& exchange) {
#pragma GCC unroll 6
        for (std::size_t i = 0; i < Count; ++i) {
#pragma GCC unroll 6
            // Row i here is column i of the stored lower triangle. The same walk loads the sums
            // before the points and stores them after, so that a further block carries on where
            // the last one ended.
            for (std::size_t j = i; j < Count; ++j) exchange(m_NormalMatrix[j][i], sums[i][j / 2], j % 2);
            exchange(m_RightHandSide[i], sums[i][Count / 2], Count % 2);
        }
    };
    forEach([](double stored, Double2& pair, std::size_t k) { pair[k] = stored; });
    const UVPlane plane = m_Plane;
    for (const GPointDouble& p : points) {
        const GPointDouble q = plane.ToUVCS(p);
        const auto monomials = GetMonomials<Degree, HasConstant>(q.x, q.y);
        const auto at = [&](std::size_t i) { return i < Count ? monomials[i] : q.z; };
#pragma GCC unroll 6
        for (std::size_t k = 0; k < Pairs; ++k) {
            const Double2 pair{at(2 * k), at(2 * k + 1)};
#pragma GCC unroll 6
            // Pairs wholly left of the diagonal are skipped. For odd i the first pair still has
            // one entry left of it, which is summed but not stored.
            for (std::size_t i = 0; i < Count; ++i)
                if (i / 2 <= k) sums[i][k] += monomials[i] * pair;
        }
    }
    forEach([](double& stored, const Double2& pair, std::size_t k) { stored = pair[k]; });
}

template <int Degree, int HasConstant>
typename PolynomialFitCalulator<Degree, HasConstant>::Surface
PolynomialFitCalulator<Degree, HasConstant>::GetSurface() {
    double* rows[Count];
    for (std::size_t i = 0; i < Count; ++i) {
        rows[i] = m_NormalMatrix[i].data();
        for (std::size_t j = 0; j < i; ++j) m_NormalMatrix[j][i] = m_NormalMatrix[i][j];
    }
    // The solver replaces the right-hand side by the solution, hence the copy.
    std::array<double, Count> coefficients = m_RightHandSide;
    if (!Math::Utility::DenseMath::SolveLinearSystem(rows, coefficients.data(), int(Count))) return {};
    return {m_Plane, coefficients};
}

// AddPoint, AddAll and the rest are defined in this file, so other degrees need a line here before
// they can be used.
template class PolynomialFitCalulator<1, 1>;
template class PolynomialFitCalulator<2, 1>;
template class PolynomialFitCalulator<2, 0>;
template class PolynomialFitCalulator<3, 1>;
template class PolynomialFitCalulator<5, 1>;
template class PolynomialFitCalulator<7, 1>;

}  // namespace kyl::Algo::Approximation
