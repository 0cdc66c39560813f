// The line along which a cloud spreads most, by principal component analysis. All points count alike: see
// BestLineFromCloud for a fit that leaves some out.
#pragma once

#include <cstdint>

#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Approximation {

struct ApproxLineFromCloud {
    struct Input {
        const PointCloud& Cloud;
        Thermometer* Thermo = nullptr;  // only traced
    };
    struct Output {
        // Centred on the centroid, and as long as the longest side of the cloud's box. It may point either way. Its
        // direction is null when no single one stands out, as for points that all coincide.
        Data::Feature::FLine Line;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,  // fewer than 2
        UnexpectedError = 2,  // also for a point that isn't finite
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Approximation
