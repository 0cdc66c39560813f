// Takes out of a mobile scan what was there at one time and gone at another: cars, passers-by.
//
//     MovingObjectsFilterOnMobileMappingData::InOut inOut{cloud};
//     const auto [output, code] = MovingObjectsFilterOnMobileMappingData::Compute({trajectories, 0.02, 0.2, 0.5, 2.0},
//     inOut);
//
// Each point was measured along a ray from where the scanner was at its time. Points of another time that lie on three
// such rays, or so, have moved. From them the verdict spreads to the points of their own time around, by up to ten
// times DistanceToStaticObjects: so some of the ground that was scanned along with a car goes with it.
//
// Points need a CloudTimestampExtraData in the time of the trajectories, which should cover it: beyond their ends the
// scanner is taken to stand still. With a CloudScanIDExtraData on all points, that tells the trajectory of each; else
// the one with the lowest id serves for all.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/platform/Result.h"
#include "kyl/scanner/trajectory/Trajectory.h"

namespace kyl::Algo::Filter {

class MovingObjectsFilterOnMobileMappingData {
public:
    using TrajectoryMap = std::unordered_map<unsigned, Scanner::Trajectory>;  // by scan id

    struct Input {
        const TrajectoryMap& Trajectories;
        double DistanceToRay = 0.0;  // a point this near to a ray lies on it; above 0
        // Larger than that. A ray counts no more this near to its end, and neighbourhoods have this radius.
        double DistanceToStaticObjects = 0.0;
        // The share of its neighbourhood, from 0 to 1, that overrules the verdict on a point. With 0 all points go.
        double SimilarityPercentage = 0.5;
        double TimestampThreshold = 0.0;  // times that differ by more are different ones; at least 0
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;
    };
    struct Output {
        PointCloud FilteredPoints;  // those that went, with their extra data
    };
    // After all but Success, the cloud has all its points. Parameters that are no numbers are invalid.
    enum class ExitCode : std::uint32_t {
        Success = 0,
        // There is none; or the one with the lowest id, or one that is used, lasts no time or isn't initialized.
        InvalidTrajectory = 1,
        EmptyCloud = 2,
        MissingTimestamps = 3,
        InvalidDistanceToRay = 4,
        InvalidDistanceToStaticObjects = 5,
        InvalidSimilarityPercentage = 6,
        InvalidTimestampThreshold = 7,
        ExceptionOccurred = 8,  // also for a scan id without a trajectory, and a requested stop
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Filter
