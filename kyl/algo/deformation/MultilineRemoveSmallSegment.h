// Cleans a polyline of vertices that only add a very short segment, without changing its course.
//
// A vertex goes when it is near the last vertex kept, and near the segment from there to the next one. The ends of an
// open polyline stay. The polyline keeps positions only, and stays closed as long as three vertices remain.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Deformation {

struct MultilineRemoveSmallSegment {
    struct Input {
        double MaxDeviation = 0.0;  // of a removed vertex from that segment
        double MinLength = 0.0;     // a shorter segment is small
    };
    struct InOut {
        Multiline& MultilineToClean;  // after a failure as before
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,   // fewer than 3
        InvalidThreshold = 2,  // one of the two is below the absolute accuracy
        UnexpectedError = 3,
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
