// The tangent of a polyline, without jumps at its vertices. At a vertex it is the mean of the directions of the two
// segments there; along a segment it passes linearly from that of one end to that of the other.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Approximation {

struct MultilineTangentMeanOnPoint {
    struct Input {
        const Data::Line::Multiline& Multiline;
        // The position, as MultilineToolbox::CurvilinearPoint gives it. On a closed polyline the index goes on round
        // it.
        std::uint32_t SegmentIndex = 0;  // segment i begins at point i
        double SegmentRatio = 0.0;       // 0 at its start, 1 at its end
        bool Interpolate = true;         // without: between its ends, a segment gives its own direction
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        RatioOutOfRange = 1,
        IndexOutOfRange = 2,  // beyond the last point of an open polyline
        InvalidPosition = 3,  // at that point with a ratio above 0; or there is no segment
    };
    // Of length 1. Null after a failure, and where the polyline turns back on itself.
    static Container::Result<GVector3, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Approximation
