// The polyline in the middle of several: the mean of their points at equal fractions of their lengths. They must run
// the same way; nothing turns them round.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Approximation {

struct MedianLineBetweenMultilines {
    struct Input {
        const std::vector<Multiline>& Multilines;
        // At even fractions; with 0, at those of all vertices. Points that coincide come once, and single segments give
        // a single segment.
        std::uint32_t PointCount = 0;
    };
    struct Output {
        Multiline MedianLine;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughMultilines = 1,  // fewer than 2
        NotEnoughPoints = 2,      // in one of them
        ZeroLengthMultiline = 3,  // below the absolute accuracy, or not finite
        InvalidPointCount = 4,    // 1, or a negative number that became unsigned
        UnexpectedError = 5,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Approximation
