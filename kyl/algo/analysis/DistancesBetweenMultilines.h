// How far each point of one polyline lies from another polyline. The measure has no sign, and is one-sided.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Analysis {

struct DistancesBetweenMultilines {
    struct Input {
        const Data::Line::Multiline& MultilineToProject;
        const Data::Line::Multiline& TargetMultiline;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<double> Distances;  // from the nearest segment, in the order of the points
        double MaximumDistance = 0.0;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,  // either has fewer than two
        UnexpectedError = 2,  // also for a point that has no finite distance
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Analysis
