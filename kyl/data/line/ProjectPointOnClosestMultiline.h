// ProjectPointOnMultiline for several polylines: the best of their answers, and the first one among equals.
#pragma once

#include <vector>

#include "kyl/data/line/ProjectPointOnMultiline.h"

namespace kyl::Algo::Projection {

struct ProjectPointOnClosestMultiline {
    struct Input {
        const Math::Algebra::GPointDouble& Point;
        const std::vector<Data::Line::Multiline>& Multilines;
        std::optional<Math::Algebra::GVector3> Direction = {};
        bool SignedDirection = false;
        bool OnlyIntersection = false;
        std::optional<Math::Algebra::GVector3> ScreenNormal = {};
        std::optional<double> Aperture = {};
        const std::vector<Graphics::GCompSelClippingPlane*>* ClippingPlanes = nullptr;  // one for all, or one for each
    };
    struct Output {
        Math::Algebra::GPointDouble ProjectedPoint;
        double SquaredDistance = 0.0;
        std::int32_t SegmentIndex = 0;
        std::int32_t MultilineIndex = 0;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoProjection = 1,
        NoMultiline = 2,
        NullDirection = 3,
        NullScreenNormal = 4,
        InvalidAperture = 5,  // 0 or less
        ClippingPlaneCountMismatch = 6,
        ExceptionCaught = 7,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Projection
