// Keeps the points of a cloud whose normals lie within an angle of a direction, and those without a normal. The others
// stay stored until the cloud is compacted. Automatic compaction is switched on afterwards.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Filter {

struct CloudFilterByNormalDirection {
    struct Input {
        const GVector3& Direction;     // of any length
        double MaxAngle = 0.0;         // in radians; a normal at exactly this angle stays
        bool SignedDirection = false;  // false: normals near the opposite direction stay too
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;  // keeps its points after a failure
    };
    enum class ExitCode : std::uint8_t {
        Success = 0,
        MissingNormals = 1,  // on some points; the others were filtered
        EmptyCloud = 2,
        InvalidDirection = 3,   // null, or no number
        ExceptionOccurred = 4,  // or a stop
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Filter
