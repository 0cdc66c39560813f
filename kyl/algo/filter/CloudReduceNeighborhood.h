// Thins a cloud so that no two neighbours are closer than a distance. A point stays unless an earlier neighbour stays.
//
//     CloudReduceNeighborhood::InOut inOut{cloud};
//     CloudReduceNeighborhood::Compute({CloudReduceNeighborhood::ReduceMethod::All, 0.01}, inOut);
//
// No point moves. The removed ones stay stored until the cloud is compacted.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Filter {

struct CloudReduceNeighborhood {
    // Which close points are neighbours. A null direction stands at a right angle to all, so a point without one goes
    // only if it lies exactly where another one stays.
    enum class ReduceMethod : std::uint32_t {
        All = 0,
        ScanDir = 1,  // those that were scanned from about the same direction
        // Those with about the same normal, so that both faces of a sheet stay. Missing normals are computed, and stay
        // in the cloud; when that fails, as All. Of a noisy scan, the points with the worst normals stay: let
        // Mesh3D calculate these anew, or it leaves holes.
        Normal = 2,
    };
    struct Input {
        ReduceMethod Method = ReduceMethod::All;
        double MiniAverageDist = 0.0;   // points that lie exactly so far apart both stay
        Unit::Radian SmoothAngle = {};  // the largest between the directions of neighbours
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;  // keeps its points after a failure
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        InvalidMiniAverageDist = 2,  // not above 0
        ExceptionOccurred = 3,       // or a stop
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Filter
