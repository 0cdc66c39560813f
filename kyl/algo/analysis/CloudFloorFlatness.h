// How flat a scanned floor is, within the length of a ruler.
//
//     cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
//     CloudFloorFlatness::InOut floor{cloud};
//     const auto code = CloudFloorFlatness::Compute({.RulerLength = 2.0}, floor);
//
// Vertical cylinders as wide as the ruler stand on a grid of half that spacing, from the lowest corner of the cloud's
// box. Each with three points or more gets its best plane, and a point's value is its height over such a plane: of all
// its cylinders, the one largest in magnitude. So an even slope doesn't count. A point that no plane measures gets
// ColorValue::NoValue, or no intensity.
//
// The gap under a straightedge is larger, up to twice as large: that rests on the highest points, while the plane sinks
// into a dip. So halve a tolerance for such gaps. Scanning noise moves the plane much less than the highest points.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis {

struct CloudFloorFlatness {
    struct Input {
        double RulerLength = 0.0;  // in cloud units; above 0
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        // Is compacted, and gets float values; if it has colours or intensities, intensities beside its colours. Its
        // range holds all heights measured, and is 0 to 0 without any. After a failure the values are as before.
        PointCloud& Cloud;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        NoSearchTree = 2,
        InvalidRulerLength = 3,  // also one so short beside the cloud that 32 bits can't number the cylinders
        UnexpectedError = 4,     // also when the user stops it
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Analysis
