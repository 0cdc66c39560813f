// Removes strays and small clumps from a cloud. A cluster is all that hangs together by steps shorter than a distance.
//
//     CloudDensityFilter::InOut inOut{cloud};
//     const auto [output, code] = CloudDensityFilter::Compute({3.0 * spacing, 50}, inOut);
//
// In a cloud of fewer than 16 points, each is a cluster by itself. So is a point that isn't finite.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Experimental::Filter {

struct CloudDensityFilter {
    struct Input {
        double ReachabilityDistance = 0.0;
        std::uint32_t ClusterSize = 0;  // clusters of so many points stay, and larger ones
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;  // isn't compacted; keeps its points after a failure
    };
    struct Output {
        PointCloud RemovedPoints;  // a clone of the cloud
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        InvalidReachabilityDistance = 2,  // not above 0
        InvalidClusterSize = 3,           // 0
        ExceptionOccurred = 4,            // or a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Experimental::Filter
