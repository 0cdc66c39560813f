// The line or the point that two or more planes share.
//
// The first two planes give the line, and the first other one that cuts it gives the point; the rest must agree.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Feature {
class FPlane;
}

namespace kyl::Algo::Intersection {

struct IntersectionBetweenPlanes {
    struct Input {
        const std::vector<Data::Feature::FPlane>& Planes;
        double Accuracy = Math::Utility::s_AbsoluteAccuracy;  // of distances, and of the tests for being parallel
    };
    struct Output {                     // one of the two
        std::optional<Multiline> Line;  // of two points; it reaches as far as the corners of the planes' rectangles
        std::optional<GPointDouble> Point;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        TooFewPlanes = 1,
        UninitializedPlane = 2,  // or one that isn't finite
        ExceptionCaught = 3,
        NoCommonIntersection = 4,
        CoincidentPlanes = 5,  // the first two
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Intersection
