// Labels the points of a cloud as Wall, Floor or Ceiling, each by its own normal, in a CloudSegmentationExtraData. A
// scan mostly has none yet: call PointCloud::ComputeNormals first.
//
// Ceilings are labelled only when all points have scanning directions: else a normal's sign tells nothing. The normals
// that ComputeNormals finds then face along the positive axis, on floors and ceilings alike, and both become Floor. So
// where upwards is along a negative axis, give the opposite as Normal.
//
// Points that get no label, those without a normal too, keep the one they had; at first that is Unclassified.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Segmentation {

struct WallsAndFloorsSegmentation {
    struct Input {
        const GVector3& Normal;  // upwards, of length 1
        // In radians. The normals of walls make more than the first angle with the vertical line; of the others, those
        // of floors and ceilings less than the second.
        double WallDeviationAngle = 0.0;
        double FloorDeviationAngle = 0.0;
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& CloudToSegment;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        InvalidNormal = 2,
        NegativeAngle = 3,
        UnexpectedError = 4,  // or a stop; the labels written until then stay
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Segmentation
