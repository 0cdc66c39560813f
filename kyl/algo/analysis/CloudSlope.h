// The slope of a scanned surface at each point: radians between the z axis and the normal of the mean plane of its
// neighbours, from 0 on level ground to π/2 on a wall.
//
//     CloudSlope::InOut terrain{cloud};
//     const auto code = CloudSlope::Compute({.NeighborDistance = 0.5}, terrain);
//
// A point with fewer than eight neighbours, itself included, or with all of them on a line, gets ColorValue::NoValue.
// By default that is one scattered point in twenty. A NeighborDistance of three spacings gives nearly all of them a
// slope, but rounds off narrow banks.
//
// In a scan from a tripod, the default serves only the ground beside it: farther away most points get no slope. Give
// twice the distance between the scan lines where they lie farthest apart.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis {

struct CloudSlope {
    static constexpr int AsCloudValues = -1;

    struct Input {
        // Neighbours are nearer than this. 0: twice the mean spacing of the points; or as far as it takes to reach the
        // next scan lines, where these lie farther apart.
        double NeighborDistance = 0.0;
        // The type id of the extra data that get the slopes, which are added if they are missing. By default they
        // become the float values of the cloud, and their span its range.
        int ExtraDataID = AsCloudValues;
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;  // after a failure its values are as before
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        NegativeNeighborDistance = 2,
        NoSearchTree = 3,  // none could be built: no point is finite
        UnknownExtraData = 4,
        ExtraDataNotFloat = 5,  // the type has no conversion policy for float
        UnexpectedError = 6,    // also when the user stops it
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Analysis
