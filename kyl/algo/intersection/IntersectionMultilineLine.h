// The points where a polyline meets an endless line, seen square to the polyline's mean plane. They lie on the
// polyline.
#pragma once

#include <cstdint>

#include "kyl/algo/intersection/MultilineCrossings.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Feature {
class FLine;
}

namespace kyl::Algo::Intersection {

struct IntersectionMultilineLine {
    struct Input {
        const Data::Line::Multiline& Multiline;
        const Data::Feature::FLine& Line;
        bool ComputeFirstSegmentIntersection = false;  // closed polylines have none
        bool ComputeLastSegmentIntersection = false;
        Thermometer* ProgressBar = nullptr;  // isn't moved
    };
    using Output = MultilineCrossings;
    enum class ExitCode : std::uint32_t {
        Success = 0,
        TooFewPoints = 1,
        NullDirection = 2,
        NotCoplanar = 3,  // the line passes above or below; the output is filled all the same
        // A single segment is parallel to the line; a longer polyline has no mean plane, or the line is square to it.
        // Also after an exception.
        NoIntersection = 4,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Intersection
