// The points of a cloud inside and outside of the solid that a closed profile sweeps along a direction, also those in
// hidden parts of the cloud. Both clouds get its parts. Mind the exit codes: Success isn't 0.
//
// For a lasso in a view, which takes only what is shown, see SeparatePointsWithMultiline.h.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

struct CloudSeparateWithBox {
    enum class SeparationRequest : std::uint32_t { InsideOnly = 0, OutsideOnly = 1, BothInsideAndOutside = 2 };
    struct Input {
        SeparationRequest Request;
        const Data::Cloud::PointCloud& InputCloud;
        const Data::Line::Multiline& InputProfile;
        const Math::Algebra::GVector3& ExtrusionDirection;                  // its sign doesn't matter
        std::optional<Math::Algebra::GPointDouble> PointOnFirstPlane = {};  // where the solid ends; only with both
        std::optional<Math::Algebra::GPointDouble> PointOnSecondPlane = {};
        std::optional<Math::Algebra::GPointDouble> CameraPoint = {};  // from which the profile widens
        General::Thermometer* ProgressBar = nullptr;
        std::optional<Graphics::GCompSelClippingPlane> ClippingPlanes = {};  // what they hide is outside
    };
    struct Output {
        Data::Cloud::PointCloud InsideCloud;
        Data::Cloud::PointCloud OutsideCloud;
    };
    enum class ExitCode : std::uint32_t {
        EmptyCloud = 0,
        EmptyProfile = 1,
        OpenProfile = 2,
        InvalidDirection = 3,
        Success = 4,
        SelectionFailed = 5,
        UnexpectedError = 6,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
