// Replaces a polyline by points of a B-spline that follows it. Open ends stay, and a closed polyline stays closed.
// Positions are all that remains. After a failure the polyline is as before.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Polish {

struct SmoothMultilineByBSpline {
    struct Input {
        std::uint32_t NumberOfSamples = 0;  // of the result, less those that fall together; below 2: as many as before
        // From 1, with a pole for every other point, to 20, with four poles. No effect on fewer than seven points,
        // which are the poles themselves.
        std::uint32_t Intensity = 1;
        double MaxDeviation = 0.0;  // not negative; without effect
    };
    struct InOut {
        Data::Line::Multiline& Multiline;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMultiline = 1,
        InvalidIntensity = 2,
        InvalidMaxDeviation = 3,
        ExceptionCaught = 4,
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Polish
