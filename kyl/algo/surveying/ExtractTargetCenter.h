// The centre of a flat checker target in a scan, from a rough pick: the place where its two dark and two bright
// quarters meet.
//
//     const auto [target, code] = ExtractTargetCenter::Compute({.Cloud = scan, .Point = picked, .TargetDiameter =
//     0.15});
//
// The pick may be off by more than a diameter, if the point nearest to it lies in the plane of the target. Only the
// points within two diameters of it are looked at: of several targets there, the clearest is given, and of equally
// clear ones the nearest. They are found by the cloud's octree, which is built if it is missing.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Surveying {

struct ExtractTargetCenter {
    struct Input {
        const PointCloud& Cloud;  // only read
        const GPointDouble& Point;
        double TargetDiameter = 0.0;
        int IntensityPid = -1;  // the type id of the extra data that tells dark from bright; -1: the cloud's values
    };

    struct Output {  // empty on failure
        GPointDouble Center;
        Multiline FirstLine, SecondLine;  // the cross: square to each other, a diameter long, and centred
    };

    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoIntensity = 1,     // the cloud has no values
        TargetNotFound = 2,  // no point, no plane or no cross near the pick
        UnexpectedError = 3,
        InvalidIntensityPid = 4,  // no such type, or it isn't a number, or some points lack it
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Surveying
