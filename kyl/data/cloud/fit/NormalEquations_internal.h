// One step of Gauss and Newton: the change of a few unknowns that makes a sum of squares least, if the residuals follow
// them linearly.
#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <numeric>
#include <utility>

namespace kyl::Algo::Approximation {

template <std::size_t N>
class NormalEquations {
public:
    using Vector = std::array<double, N>;

    // A residual, and its derivatives by the unknowns.
    void Add(double residual, const Vector& slopes) {
        for (std::size_t i = 0; i < N; ++i) {
            for (std::size_t j = i; j < N; ++j) m_Products[i][j] += slopes[i] * slopes[j];
            m_Descent[i] -= residual * slopes[i];
        }
        m_Squares += residual * residual;
    }
    friend NormalEquations operator+(NormalEquations a, const NormalEquations& b) {
        for (std::size_t i = 0; i < N; ++i) {
            for (std::size_t j = i; j < N; ++j) a.m_Products[i][j] += b.m_Products[i][j];
            a.m_Descent[i] += b.m_Descent[i];
        }
        a.m_Squares += b.m_Squares;
        return a;
    }

    double GetSumOfSquares() const { return m_Squares; }

    // The step is 0 for the unknowns whose bits are set in "frozen", and for those that the residuals don't tell.
    Vector Solve(unsigned frozen = 0) const {
        constexpr double SmallestPivot = 1e-10;  // below, the points leave an unknown free
        std::array<Vector, N> a;
        for (std::size_t i = 0; i < N; ++i) {
            for (std::size_t j = i; j < N; ++j)
                a[i][j] = a[j][i] = (frozen >> i | frozen >> j) & 1 ? 0.0 : m_Products[i][j];
        }
        // Elimination with the largest pivot first, which in such a matrix stands on the diagonal.
        Vector b = m_Descent, step{};
        std::array<std::size_t, N> order;
        std::iota(order.begin(), order.end(), std::size_t(0));
        std::size_t rank = 0;
        for (; rank < N; ++rank) {
            for (std::size_t k = rank + 1; k < N; ++k) {
                if (a[order[k]][order[k]] > a[order[rank]][order[rank]]) std::swap(order[k], order[rank]);
            }
            const std::size_t pivot = order[rank];
            if (a[pivot][pivot] <= SmallestPivot) break;
            for (std::size_t k = rank + 1; k < N; ++k) {
                const std::size_t row = order[k];
                const double factor = a[row][pivot] / a[pivot][pivot];
                for (std::size_t j = 0; j < N; ++j) a[row][j] -= factor * a[pivot][j];
                b[row] -= factor * b[pivot];
            }
        }
        while (rank > 0) {
            const std::size_t row = order[--rank];
            step[row] = (b[row] - std::inner_product(step.begin(), step.end(), a[row].begin(), 0.0)) / a[row][row];
        }
        return step;
    }

    // By how much the step that Solve gave should lower the sum of squares.
    double GainOf(const Vector& step) const {
        return std::inner_product(step.begin(), step.end(), m_Descent.begin(), 0.0);
    }
    static double SizeOf(const Vector& step) {
        return std::accumulate(step.begin(), step.end(), 0.0, [](double sum, double x) { return sum + std::abs(x); });
    }

private:
    std::array<Vector, N> m_Products{};  // the upper triangle
    Vector m_Descent{};
    double m_Squares = 0.0;
};

}  // namespace kyl::Algo::Approximation
