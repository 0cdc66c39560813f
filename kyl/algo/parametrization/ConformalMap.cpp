// A map is conformal where it only turns and scales. Write the corners of a triangle as complex numbers, q in its own
// plane and U in the texture. With w0 = q2 - q1, w1 = q0 - q2 and w2 = q1 - q0, the map is conformal on the triangle
// exactly when w0 U0 + w1 U1 + w2 U2 = 0. The map sought minimises
//
//     sum over the triangles of |w0 U0 + w1 U1 + w2 U2|² / (twice the area),
//
// with two vertices pinned, lest it shrink to a point. The normal equations are sparse and Hermitian. Kept complex,
// they have half as many unknowns as in u and v.
#include <algorithm>
#include <cmath>
#include <complex>
#include <optional>

#include "kyl/algo/parametrization/ConformalMap_internal.h"
#include "kyl/algo/parametrization/HermitianSolver_internal.h"
#include "kyl/algo/parametrization/Log_internal.h"
#include "kyl/data/primitive/GBBox.h"

namespace kyl::Algo::Parametrization::Details {
namespace {

using Complex = std::complex<double>;
using Math::Algebra::Point2D;
using Pins = std::array<std::uint32_t, 2>;

constexpr int NotFree = -1;
constexpr Complex SecondPin(1.0, 1.0);  // the first one is at 0

// The first pair among those that are farthest apart.
Pins ChoosePins(const std::vector<GPointDouble>& points, std::vector<std::uint32_t> border) {
    // Most vertices of a long border lie too near to its middle to beat a pair that is easily found.
    GBBox box;
    for (const std::uint32_t v : border) box.Update(points[v]);
    const auto farthestFrom = [&](const GPointDouble& p) {
        return points[std::ranges::max(border, {}, [&](std::uint32_t v) { return (points[v] - p).SquareLength(); })];
    };
    const GPointDouble middle = box.GetCenter(), outermost = farthestFrom(middle);
    const double leastRadius = 0.999 * (farthestFrom(outermost) - outermost).Length() - (outermost - middle).Length();
    std::erase_if(border, [&](std::uint32_t v) { return (points[v] - middle).Length() < leastRadius; });

    Pins pins = {border[0], border[1]};
    double largest = 0.0;
    for (std::size_t i = 0; i < border.size(); ++i)
        for (std::size_t j = i + 1; j < border.size(); ++j) {
            const double square = (points[border[i]] - points[border[j]]).SquareLength();
            if (square > largest) largest = square, pins = {border[i], border[j]};
        }
    return pins;
}

// The three w, divided by the root of twice the area; nothing without an area.
std::optional<std::array<Complex, 3>> ComputeMCoefficients(const GPointDouble& a, const GPointDouble& b,
                                                           const GPointDouble& c) {
    const double twiceArea = Cross(b - a, c - b).Length(), base = (b - a).Length();
    if (!(twiceArea > 0.0)) return {};
    const Complex q1(base, 0.0), q2(Dot(c - a, b - a) / base, twiceArea / base);
    const double scale = 1.0 / std::sqrt(twiceArea);
    return std::array{(q2 - q1) * scale, -q2 * scale, q1 * scale};
}

// The number of each vertex among the unknowns.
std::vector<int> NumberFreeVertices(std::size_t vertexCount, const std::vector<Corners>& triangles, const Pins& pins) {
    std::vector<int> numbers(vertexCount, NotFree);
    for (const Corners& corners : triangles)
        for (const std::uint32_t v : corners)
            if (v != pins[0] && v != pins[1]) numbers[v] = 0;
    int next = 0;
    for (int& number : numbers)
        if (number != NotFree) number = next++;
    return numbers;
}

void FitIntoUnitSquare(std::vector<Point2D>& uvs) {
    GBBox box;
    for (const Point2D& uv : uvs) box.Update(GPointDouble(uv.x, uv.y, 0.0));
    const double range = box.GetMaxDimension();
    for (Point2D& uv : uvs) uv = {(uv.x - box.GetLowerPt().x) / range, (uv.y - box.GetLowerPt().y) / range};
}

}  // namespace

Container::Result<std::vector<Point2D>, LSCM::ExitCode> SolveConformalMap(const std::vector<GPointDouble>& points,
                                                                          const std::vector<Corners>& triangles,
                                                                          const std::vector<std::uint32_t>& border,
                                                                          const std::function<void()>& pause) {
    using ExitCode = LSCM::ExitCode;
    if (border.size() < 2) return {{}, ExitCode::InvalidMesh};
    const Pins pins = ChoosePins(points, border);
    const std::vector<int> numbers = NumberFreeVertices(points.size(), triangles, pins);
    const int count = std::ranges::max(numbers) + 1;

    std::vector<Eigen::Triplet<Complex>> lowerHalf;
    lowerHalf.reserve(6 * triangles.size());
    Eigen::VectorXcd rightSide = Eigen::VectorXcd::Zero(count);
    for (const Corners& v : triangles) {
        const auto w = ComputeMCoefficients(points[v[0]], points[v[1]], points[v[2]]);
        if (!w) {
            Say(Verbosity::Detail, "LSCM: non-positive length of triangle normal.");
            return {{}, ExitCode::InvalidMesh};
        }
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j) {
                const int row = numbers[v[i]], column = numbers[v[j]];
                if (row == NotFree) continue;
                const Complex entry = i == j ? std::norm((*w)[i]) : std::conj((*w)[i]) * (*w)[j];
                if (v[j] == pins[1]) rightSide[row] -= entry * SecondPin;
                if (column != NotFree && column <= row) lowerHalf.emplace_back(row, column, entry);
            }
    }
    Eigen::SparseMatrix<Complex> matrix(count, count);
    matrix.setFromTriplets(lowerHalf.begin(), lowerHalf.end());

    std::vector<GPointDouble> places(rightSide.size());
    for (std::size_t v = 0; v < points.size(); ++v)
        if (numbers[v] != NotFree) places[std::size_t(numbers[v])] = points[v];
    const HermitianSolver solver(matrix, places, pause);
    if (!solver.IsRegular()) {
        Say(Verbosity::Error, "LSCM: the equations have no single solution");
        return {{}, ExitCode::SolverFailed};
    }
    Eigen::VectorXcd solution = solver.Solve(rightSide);
    // Needles give equations of very different size. What rounding has left of those is solved once more.
    solution += solver.Solve(rightSide - matrix.selfadjointView<Eigen::Lower>() * solution);
    if (!solution.allFinite()) {
        Say(Verbosity::Warning, "LSCM: the solution isn't finite");
        return {{}, ExitCode::SolverFailed};
    }

    std::vector<Point2D> uvs(points.size());
    for (std::size_t v = 0; v < points.size(); ++v)
        if (numbers[v] != NotFree) uvs[v] = {solution[numbers[v]].real(), solution[numbers[v]].imag()};
    uvs[pins[1]] = {SecondPin.real(), SecondPin.imag()};
    FitIntoUnitSquare(uvs);
    return {std::move(uvs), ExitCode::Success};
}

double AreaInFloats(const Math::Algebra::Triangle2D& uv) {
    const auto side = [&](int i, int j) {
        return double(std::hypot(float(uv[i].x) - float(uv[j].x), float(uv[i].y) - float(uv[j].y)));
    };
    const double a = side(0, 1), b = side(1, 2), c = side(2, 0), s = (a + b + c) / 2;
    const double square = s * (s - a) * (s - b) * (s - c);
    return square > 0.0 ? std::sqrt(square) : 0.0;
}

}  // namespace kyl::Algo::Parametrization::Details
