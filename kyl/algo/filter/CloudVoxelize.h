// Thins a cloud on a grid of cubes: of the points in each, the one nearest to its centre stays.
//
//     CloudVoxelize::InOut inOut{cloud};
//     const auto code = CloudVoxelize::Compute({0.01}, inOut);
//
// The grid starts at the lower corner of the cloud's box. Of equally near points, the first by x, then y, then z stays,
// and of equal ones the first in the cloud. No point moves, and all keep their extra data. The others, and those that
// aren't finite, stay stored until the cloud is compacted. Automatic compaction is switched on afterwards.
//
// Of a noisy surface, the points on the side of the centres stay: on average some 4 mm off it, for 5 million points
// with 2 mm of noise. For measuring, take CloudReduceNeighborhood.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Filter {

struct CloudVoxelize {
    struct Input {
        double SamplingValue = 0.0;  // the side of the cubes
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;  // keeps its points after a failure
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        InvalidSamplingValue = 2,  // not above 0, or so small that the box has 2^63 cubes or more
        InvalidBoundingBox = 3,    // all points lie in one place
        ExceptionOccurred = 4,     // or a stop
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Filter
