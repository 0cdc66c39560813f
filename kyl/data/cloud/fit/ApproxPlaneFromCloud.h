// The plane that fits all points of a cloud best, see kyl/math/solver/MeanPlane.h.
//
// One coordinate is regressed on the other two. So on a narrow, noisy strip, the normal depends a little on how the
// cloud is turned.
#pragma once

#include <cstdint>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Approximation {

struct ApproxPlaneFromCloud {
    struct Input {
        const Data::Cloud::PointCloud& Cloud;
        General::Thermometer* Thermo = nullptr;
    };
    struct Output {
        Data::Feature::FPlane Plane;  // through the centroid of the points, without a size
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,   // fewer than 3
        DegeneratePoints = 2,  // all in one place, or on a line
        UnexpectedError = 3,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Approximation
