// The points where a polyline crosses or touches an endless plane. Of a stretch that runs in the plane, those where the
// polyline arrives and leaves.
#pragma once

#include <cstdint>

#include "kyl/algo/intersection/MultilineCrossings.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Feature {
class FPlane;
}

namespace kyl::Algo::Intersection {

struct IntersectionMultilinePlane {
    struct Input {
        const Data::Line::Multiline& Multiline;
        const Data::Feature::FPlane& Plane;
        bool ComputeFirstSegmentIntersection = false;  // closed polylines have none
        bool ComputeLastSegmentIntersection = false;
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    using Output = MultilineCrossings;
    enum class ExitCode : std::uint32_t {
        Success = 0,
        TooFewPoints = 1,
        InvalidPlane = 2,     // without a valid centre, or without a normal
        ExceptionCaught = 3,  // also a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Intersection
