// How densely a cloud covers its surface around each point.
//
//     CloudPointDensity::InOut scan{cloud};
//     const auto code = CloudPointDensity::Compute(CloudPointDensity::PointCountInput{}, scan);
//     for (double density : CloudRange(cloud, Component::ReadExtraData<CloudDensityExtraData>())) ...
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis {

struct CloudPointDensity {
    static constexpr unsigned NeighborCount = 32;  // enough to even out how points happen to lie

    // By the distance d to the farthest of the 32 nearest points, the point itself being one of them. In a smaller
    // cloud d² is the largest double.
    struct PointCountInput {
        bool PerUnitArea = true;  // 32 / (π d²), infinite where so many points coincide; else d²
        Thermometer* ProgressBar = nullptr;
    };
    // By the number of points nearer than a radius R, the point itself included.
    struct SphereInput {
        double NeighborhoodSize = 0.0;  // R, in cloud units; above 0
        bool PerUnitArea = true;        // divides the number by π R²
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        // Each point gets its value as CloudDensityExtraData; one that isn't finite gets 0. A failure changes nothing.
        PointCloud& Cloud;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        InvalidNeighborhoodSize = 2,  // is checked first
        UnexpectedError = 3,          // also when the user stops it
    };
    static ExitCode Compute(const PointCountInput& iParam, InOut& ioParam);
    static ExitCode Compute(const SphereInput& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Analysis
