// The up-looking LDL' factorization by Davis, with a minimum-degree order: one row of L after the other. Column j of L
// has an entry in row k when j lies below k in the elimination tree, on the way up from an entry of row k of the
// matrix.
#include "kyl/algo/parametrization/HermitianSolver_internal.h"

#include <Eigen/OrderingMethods>

namespace kyl::Algo::Parametrization::Details {
namespace {

constexpr int NoParent = -1;
constexpr std::size_t OperationsBetweenPauses = 10'000'000;  // some 20 milliseconds

using Matrix = Eigen::SparseMatrix<std::complex<double>>;

}  // namespace

HermitianSolver::HermitianSolver(const Matrix& lowerHalf, const std::function<void()>& pause) {
    const Matrix whole = lowerHalf.selfadjointView<Eigen::Lower>();
    Eigen::PermutationMatrix<Eigen::Dynamic, Eigen::Dynamic, int> back;
    Eigen::AMDOrdering<int>()(whole, back);
    pause();
    m_Order = back.inverse();
    Matrix upperHalf(whole.rows(), whole.cols());
    upperHalf.selfadjointView<Eigen::Upper>() = lowerHalf.selfadjointView<Eigen::Lower>().twistedBy(m_Order);
    Analyze(upperHalf);
    Factorize(upperHalf, pause);
}

void HermitianSolver::Analyze(const Matrix& upperHalf) {
    const int count = int(upperHalf.rows());
    std::vector<int> visitedFor(count);
    std::vector<std::size_t> entries(count);
    m_Parents.assign(count, NoParent);
    for (int k = 0; k < count; ++k) {
        visitedFor[k] = k;
        for (Matrix::InnerIterator it(upperHalf, k); it; ++it)
            for (int j = int(it.index()); visitedFor[j] != k; j = m_Parents[j]) {
                if (m_Parents[j] == NoParent) m_Parents[j] = k;
                ++entries[j];
                visitedFor[j] = k;
            }
    }
    m_Starts.assign(1, 0);
    for (const std::size_t n : entries) m_Starts.push_back(m_Starts.back() + n);
    m_Rows.resize(m_Starts.back());
    m_Values.resize(m_Starts.back());
}

void HermitianSolver::Factorize(const Matrix& upperHalf, const std::function<void()>& pause) {
    const int count = int(upperHalf.rows());
    m_Diagonal.resize(count);
    std::vector<std::size_t> ends(m_Starts.begin(), m_Starts.end() - 1);  // of what the columns have so far
    std::vector<int> visitedFor(count, NoParent), way, columns(count);
    std::vector<Complex> row(count);  // that is being eliminated; zero elsewhere
    std::size_t operations = 0;
    for (int k = 0; k < count; ++k) {
        // The columns with an entry in this row, each before its ancestors.
        int first = count;
        visitedFor[k] = k;
        for (Matrix::InnerIterator it(upperHalf, k); it; ++it) {
            row[it.index()] += std::conj(it.value());
            way.clear();
            for (int j = int(it.index()); visitedFor[j] != k; j = m_Parents[j]) {
                way.push_back(j);
                visitedFor[j] = k;
            }
            for (; !way.empty(); way.pop_back()) columns[--first] = way.back();
        }

        double diagonal = row[k].real();
        row[k] = 0.0;
        for (; first < count; ++first) {
            const int j = columns[first];
            const double re = row[j].real(), im = row[j].imag();
            row[j] = 0.0;
            for (std::size_t p = m_Starts[j]; p < ends[j]; ++p) {  // less conj(value) * (re, im)
                const Complex& value = m_Values[p];
                Complex& entry = row[m_Rows[p]];
                entry = {entry.real() - (value.real() * re + value.imag() * im),
                         entry.imag() - (value.real() * im - value.imag() * re)};
            }
            operations += ends[j] - m_Starts[j];
            const Complex value(re / m_Diagonal[j], im / m_Diagonal[j]);
            diagonal -= value.real() * re + value.imag() * im;
            m_Rows[ends[j]] = k;
            m_Values[ends[j]++] = value;
        }
        m_Diagonal[k] = diagonal;
        if (diagonal == 0.0) return;
        if (operations < OperationsBetweenPauses) continue;
        operations = 0;
        pause();
    }
    m_IsRegular = true;
}

Eigen::VectorXcd HermitianSolver::Solve(const Eigen::VectorXcd& rightSide) const {
    Eigen::VectorXcd x = m_Order * rightSide;
    const int count = int(m_Diagonal.size());
    for (int j = 0; j < count; ++j)
        for (std::size_t p = m_Starts[j]; p < m_Starts[j + 1]; ++p) x[m_Rows[p]] -= m_Values[p] * x[j];
    for (int j = 0; j < count; ++j) x[j] /= m_Diagonal[j];
    for (int j = count - 1; j >= 0; --j)
        for (std::size_t p = m_Starts[j]; p < m_Starts[j + 1]; ++p) x[j] -= std::conj(m_Values[p]) * x[m_Rows[p]];
    return m_Order.inverse() * x;
}

}  // namespace kyl::Algo::Parametrization::Details
