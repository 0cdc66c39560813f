// The rectangle that fits the vertices of a polyline best, such as of a contour around a slot. See
// GCloud::BestRectangle.
#pragma once

#include <cstdint>

#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Approximation {

struct FitRectangleOnMultiline {
    struct Input {
        const Multiline* Line = nullptr;
    };
    struct Output {
        Data::Feature::FSquareSlot Rectangle;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyLine = 1,  // or none
        FitFailed = 2,
        UnexpectedError = 3,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Approximation
