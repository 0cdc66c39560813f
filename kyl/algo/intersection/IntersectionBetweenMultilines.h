// The points where polylines cross or touch each other. Stretches that they share give no point.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Intersection {

struct IntersectionBetweenMultilines {
    struct Input {
        const std::vector<Multiline>& Lines;
        double Accuracy = 0.0;  // how far a point may lie from its segments; the absolute accuracy at least
        bool IncludeSelfIntersections = false;
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        std::vector<GPointDouble> Points;  // by x, then y, then z; those within the absolute accuracy are one
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        DuplicateRemovalFailed = 1,
        ExceptionCaught = 2,   // also a requested stop
        NegativeAccuracy = 3,  // or not a number
        NoLines = 4,
        LineWithoutPoints = 5,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Intersection
