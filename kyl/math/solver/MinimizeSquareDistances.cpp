// The sum of the squared distances is a quadratic function of all s and t, and H is half its matrix of second
// derivatives: block (e, f) couples the correction of element e with that of f. Its minimum solves a linear system.
#include "kyl/math/solver/MinimizeSquareDistances.h"

#include <algorithm>
#include <cstddef>
#include <Eigen/LU>
#include <optional>

namespace kyl::Math::LinearOptimization {
namespace {

using Algebra::Matrix;
using Elements = std::set<std::uint32_t>;
using Self = MinimizeSquareDistances;

// M(e, f) += scale * the sum of (a, 1) * transposed (b, 1), for the values a of element e and b of element f.
void AddBlock(Matrix& M, std::size_t e, std::size_t f, double scale, const double* a, const double* b,
              std::size_t count) {
    double ab = 0.0, sumA = 0.0, sumB = 0.0;
    for (std::size_t k = 0; k < count; ++k) ab += a[k] * b[k], sumA += a[k], sumB += b[k];
    M[2 * e][2 * f] += scale * ab;
    M[2 * e][2 * f + 1] += scale * sumA;
    M[2 * e + 1][2 * f] += scale * sumB;
    M[2 * e + 1][2 * f + 1] += scale * double(count);
}

Matrix BuildH(const std::vector<Interaction>& interactions) {
    std::size_t elements = 0;
    for (const Interaction& overlap : interactions) {
        elements = std::max(elements, std::size_t(overlap.SecondIndex) + 1);
    }
    Matrix H(2 * elements, 2 * elements);
    H.InitNull();
    for (const Interaction& overlap : interactions) {
        const std::size_t i = overlap.FirstIndex, j = overlap.SecondIndex, count = overlap.FirstValues.size();
        const double *a = overlap.FirstValues.data(), *b = overlap.SecondValues.data();
        AddBlock(H, i, i, 1.0, a, a, count);
        AddBlock(H, j, j, 1.0, b, b, count);
        AddBlock(H, i, j, -1.0, a, b, count);
        AddBlock(H, j, i, -1.0, b, a, count);
    }
    return H;
}

// The x with A * x = b; nothing when A is singular.
std::optional<std::vector<double>> Solve(const Matrix& A, const std::vector<double>& b) {
    const Eigen::Index size = A.nRows;
    Eigen::MatrixXd dense(size, size);
    for (Eigen::Index i = 0; i < size; ++i) dense.row(i) = Eigen::Map<const Eigen::RowVectorXd>(A[i], size);
    const Eigen::FullPivLU<Eigen::MatrixXd> factors(dense);
    if (!factors.isInvertible()) return std::nullopt;
    const Eigen::VectorXd x = factors.solve(Eigen::Map<const Eigen::VectorXd>(b.data(), size));
    if (!x.allFinite()) return std::nullopt;
    return std::vector<double>(x.begin(), x.end());
}

std::optional<std::vector<double>> SolveFixed(const Matrix& H, Elements fixed) {
    fixed.erase(fixed.lower_bound(H.nRows / 2), fixed.end());
    const Matrix negated = Self::GetConstrainMat(H);
    std::vector<double> b(H.nRows, 0.0);  // what the fixed elements, with s = 1 and t = 0, ask of each
    for (std::size_t i = 0; i < b.size(); ++i) {
        for (const std::uint32_t c : fixed) b[i] += negated[i][2 * c];
    }
    auto x = Solve(Self::GetMFreePart(H, fixed), b);
    // Fixed elements that overlap each other would disturb their own rows, though not those of the free ones.
    for (const std::uint32_t c : fixed) {
        if (x) (*x)[2 * c] = 1.0, (*x)[2 * c + 1] = 0.0;
    }
    return x;
}

// Minimises the mean distance of an interaction, plus the mean pull. The pull on an element is measured by what its
// correction changes in its own values.
std::optional<std::vector<double>> SolveSoft(Matrix H, const Elements* pulled, const Self::Input& iParam) {
    const std::size_t elements = H.nRows / 2;
    const double share = 1.0 / double(pulled ? pulled->size() : elements);
    const Elements removed = RemoveNonInteractingElements(H);
    if (H.nRows == 0) return UpdateResultsToIncludeRemovedElements({}, removed);

    double samples = 0.0, uses = 0.0;  // each sample is used by the two elements of its interaction
    for (const Interaction& overlap : iParam.Interactions) samples += double(overlap.FirstValues.size());
    for (std::size_t i = 1; i < H.nRows; i += 2) uses += H[i][i];
    const double weight = iParam.Weight * samples / uses * share;

    Matrix Q = H * (1.0 / double(iParam.Interactions.size()));
    std::vector<double> b(H.nRows, 0.0);
    for (std::size_t e = 0, k = 0; e < elements; ++e) {
        if (removed.contains(e)) continue;
        for (std::size_t i = k; i < k + 2 && (!pulled || pulled->contains(e)); ++i) {
            Q[i][k] += weight * H[i][k];
            Q[i][k + 1] += weight * H[i][k + 1];
            b[i] = weight * H[i][k];
        }
        k += 2;
    }
    const auto x = Solve(Q, b);
    if (!x) return std::nullopt;
    return UpdateResultsToIncludeRemovedElements(*x, removed);
}

}  // namespace

Container::Result<Self::Output, Self::ExitCode> Self::Compute(const Input& iParam) {
    const auto& interactions = iParam.Interactions;
    const auto isInvalid = [](const Interaction& overlap) {
        constexpr std::uint32_t highest = 0x3fff'ffff;  // the matrix counts two rows for each element
        return overlap.SecondIndex < overlap.FirstIndex || overlap.SecondIndex > highest ||
               overlap.SecondValues.size() < overlap.FirstValues.size();
    };
    const bool all = iParam.ConstraintType == ConstraintType::SoftAll;
    if (!all && iParam.ConstrainedElements.empty()) return {{}, ExitCode::NoConstrainedElement};
    if (interactions.empty()) return {{}, ExitCode::NoInteraction};
    if (std::any_of(interactions.begin(), interactions.end(), isInvalid)) return {{}, ExitCode::InvalidInteraction};
    if (iParam.ConstraintType > ConstraintType::SoftAll) return {{}, ExitCode::UnknownConstraintType};

    const Matrix H = BuildH(interactions);
    auto solution = iParam.ConstraintType == ConstraintType::Fixed
                        ? SolveFixed(H, iParam.ConstrainedElements)
                        : SolveSoft(H, all ? nullptr : &iParam.ConstrainedElements, iParam);
    if (!solution) return {{}, ExitCode::SingularSystem};
    return {{std::move(*solution)}, ExitCode::Success};
}

Matrix Self::GetConstrainMat(const Matrix& M) {
    Matrix result = M;
    const unsigned size = M.nRows / 2 * 2;
    for (unsigned i = 0; i < size; ++i) {
        for (unsigned j = 0; j < size; ++j) {
            if (i / 2 != j / 2) result[i][j] = -M[i][j];
        }
    }
    return result;
}

Matrix Self::GetMFreePart(const Matrix& M, const Elements& elements) {
    Matrix result = M;
    const unsigned size = M.nRows / 2 * 2;
    for (const std::uint32_t c : elements) {
        for (unsigned i = 0; i < size; ++i) {
            if (i / 2 == c) continue;
            for (const unsigned j : {2 * c, 2 * c + 1}) result[i][j] = result[j][i] = 0.0;
        }
    }
    return result;
}

Elements RemoveNonInteractingElements(Matrix& M) {
    Elements removed;
    std::vector<unsigned> kept;  // rows
    for (unsigned e = 0; e < M.nRows / 2; ++e) {
        const unsigned i = 2 * e, j = i + 1;
        if (M[i][i] == 0.0 && M[i][j] == 0.0 && M[j][i] == 0.0 && M[j][j] == 0.0) {
            removed.insert(e);
        } else {
            kept.insert(kept.end(), {i, j});
        }
    }
    Matrix result(kept.size(), kept.size());
    for (unsigned i = 0; i < kept.size(); ++i) {
        for (unsigned j = 0; j < kept.size(); ++j) result[i][j] = M[kept[i]][kept[j]];
    }
    M = std::move(result);
    return removed;
}

std::vector<double> UpdateResultsToIncludeRemovedElements(const std::vector<double>& solution,
                                                          const Elements& removed) {
    std::vector<double> result = solution;
    for (const std::uint32_t e : removed) result.insert(result.begin() + 2 * std::ptrdiff_t(e), {1.0, 0.0});
    return result;
}

}  // namespace kyl::Math::LinearOptimization
