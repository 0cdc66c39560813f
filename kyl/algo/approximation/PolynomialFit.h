// Fits heights over a plane to points by least squares: all count alike.
//
//     const auto [output, exitCode] = PolynomialFit<PointCloud>::Compute<3, 1>({plane, cloud});
#pragma once

#include <cstdint>
#include <deque>
#include <memory>

#include "kyl/algo/approximation/PolynomialSurface.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Approximation {

// For a PointCloud, and for a std::deque<const MeshVertex*>.
template <class PointContainer>
struct PolynomialFit {
    struct Input {
        const UVPlane& Plane;
        const PointContainer& Points;
    };
    template <int Degree, int HasConstant>
    struct Output {
        std::unique_ptr<PolynomialSurface<Degree, HasConstant>> Surface;  // valid; null after a failure
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,  // fewer than coefficients
        SolveFailed = 2,
        ExceptionRaised = 3,
    };
    // Degrees 1, 2, 3, 5 and 7; for vertices also degree 2 without a constant, through the origin of the plane.
    template <int Degree, int HasConstant>
    static Container::Result<Output<Degree, HasConstant>, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Approximation
