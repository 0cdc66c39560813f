// Gives each point of a mobile scan its scanning direction: the unit vector to where the scanner was at the point's
// time, or the null vector for a point in that very place.
//
//     if (EstimateScanDirFromTrajectory(cloud, trajectory, {}) == ScanDirCode::Done) ...
//
// The shift is added to the points, for a cloud whose frame is shifted from that of the trajectory. The cloud changes
// only on success.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "kyl/Fwd.h"
#include "kyl/scanner/trajectory/Trajectory.h"

namespace kyl::Scanner {

struct ScanDirCode {
    enum : std::uint32_t {
        Done = 0,
        EmptyCloud = 1,
        NoTrajectory = 2,  // under two poses, not initialized, or the shift or a needed position isn't finite
        NoTimestamps = 3,  // some point has none
    };
};
std::uint32_t EstimateScanDirFromTrajectory(PointCloud& cloud, const Trajectory& trajectory, const GPointDouble& shift);

// Each point by the trajectory of its scan identifier. False for the causes above, and when a point has no identifier.
// Throws std::out_of_range when an identifier isn't in the map.
bool EstimateScanDirFromTrajectories(PointCloud& cloud,
                                     const std::unordered_map<std::uint32_t, Trajectory>& trajectories,
                                     const GPointDouble& shift);

}  // namespace kyl::Scanner
