/*
 * Fits a surface in one call: copies the positions into blocks, sums them up in a
 * PolynomialFitCalulator, and turns whatever goes wrong into an exit code. The surface is handed
 * out only if the solver succeeded and its coefficients are finite.
 */
#include "kyl/algo/approximation/PolynomialFit.h"

#include <algorithm>
#include <array>
#include <span>

#include "kyl/algo/approximation/PolynomialFitCalulator.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/primitive/MeshVertex.h"

namespace kyl::Algo::Approximation {

using Vertices = std::deque<const MeshVertex*>;

namespace {

// These overloads let one body of Compute serve both containers. Vertex pointers are followed
// unchecked, so they must not be null.
std::size_t CountOf(const PointCloud& cloud) { return cloud.GetPointCount(); }
std::size_t CountOf(const Vertices& vertices) { return vertices.size(); }
const GPointDouble& PositionOf(const GPointDouble& p) { return p; }
const GPointDouble& PositionOf(const MeshVertex* v) { return v->Position; }

}  // namespace

template <class PointContainer>
template <int Degree, int HasConstant>
auto PolynomialFit<PointContainer>::Compute(const Input& iParam)
    -> Container::Result<Output<Degree, HasConstant>, ExitCode> try {
    using Calculator = PolynomialFitCalulator<Degree, HasConstant>;
    if (CountOf(iParam.Points) < Calculator::Count) return {{}, ExitCode::NotEnoughPoints};

    Calculator fit(iParam.Plane);
    // AddAll needs its points side by side in memory, which neither container promises; a block on
    // the stack does without an allocation.
    std::array<GPointDouble, 64> next;
    std::size_t count = 0;
    for (const auto& element : iParam.Points) {
        next[count++] = PositionOf(element);
        if (count < next.size()) continue;
        fit.AddAll(next);
        count = 0;
    }
    // The rest of the last block: 150 points make two blocks of 64 and 22 here. After a full block
    // the span is empty and adds nothing.
    fit.AddAll(std::span(next).first(count));
    const typename Calculator::Surface surface = fit.GetSurface();
    // A NaN or infinite coordinate passes the count and spreads through the sums, so it shows up
    // in the coefficients at the latest.
    const bool isFinite = std::ranges::all_of(surface.GetCoeffs(), [](double c) { return std::isfinite(c); });
    if (!surface.m_IsValid || !isFinite) return {{}, ExitCode::SolveFailed};
    return {{std::make_unique<typename Calculator::Surface>(surface)}, ExitCode::Success};
} catch (...) {
    return {{}, ExitCode::ExceptionRaised};  // not logged: callers fit once for each vertex, and just skip it
}

// The body of Compute is visible in this file alone: a new pair of container and degree needs its
// line below, or its callers don't link.
#define KYL_INSTANTIATE(Points, Degree, HasConstant)                                                                \
    template Container::Result<PolynomialFit<Points>::Output<Degree, HasConstant>, PolynomialFit<Points>::ExitCode> \
    PolynomialFit<Points>::Compute<Degree, HasConstant>(const Input&);
KYL_INSTANTIATE(PointCloud, 1, 1)
KYL_INSTANTIATE(PointCloud, 2, 1)
KYL_INSTANTIATE(PointCloud, 3, 1)
KYL_INSTANTIATE(PointCloud, 5, 1)
KYL_INSTANTIATE(PointCloud, 7, 1)
KYL_INSTANTIATE(Vertices, 1, 1)
KYL_INSTANTIATE(Vertices, 2, 0)
KYL_INSTANTIATE(Vertices, 2, 1)
KYL_INSTANTIATE(Vertices, 3, 1)
KYL_INSTANTIATE(Vertices, 5, 1)
KYL_INSTANTIATE(Vertices, 7, 1)
#undef KYL_INSTANTIATE

}  // namespace kyl::Algo::Approximation
