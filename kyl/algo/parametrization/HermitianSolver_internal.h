// A direct solver for large sparse systems that a user may lose patience with.
#pragma once

#include <complex>
#include <cstddef>
#include <Eigen/SparseCore>
#include <functional>
#include <vector>

namespace kyl::Algo::Parametrization::Details {

// Factorizes a Hermitian matrix A, of which the lower half is given, as P A P' = L D L'. Its time grows with the power
// 1.5 of the rows for the meshes of surfaces.
class HermitianSolver {
public:
    using Complex = std::complex<double>;

    // Meanwhile it calls "pause" many times in a second, which may throw. Check IsRegular before anything is solved.
    HermitianSolver(const Eigen::SparseMatrix<Complex>& lowerHalf, const std::function<void()>& pause);

    bool IsRegular() const { return m_IsRegular; }
    Eigen::VectorXcd Solve(const Eigen::VectorXcd& rightSide) const;

private:
    void Analyze(const Eigen::SparseMatrix<Complex>& upperHalf);
    void Factorize(const Eigen::SparseMatrix<Complex>& upperHalf, const std::function<void()>& pause);

    Eigen::PermutationMatrix<Eigen::Dynamic, Eigen::Dynamic, int> m_Order;
    std::vector<int> m_Parents;         // in the elimination tree; NoParent for a root
    std::vector<std::size_t> m_Starts;  // of the columns of L, which has ones on its diagonal
    std::vector<int> m_Rows;            // of its entries
    std::vector<Complex> m_Values;
    std::vector<double> m_Diagonal;  // D
    bool m_IsRegular = false;
};

}  // namespace kyl::Algo::Parametrization::Details
