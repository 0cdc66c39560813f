// The points of a cloud inside and outside of a box along the axes. Those on its faces are outside.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

struct CloudSeparateWithBoundingBox {
    enum class SeparationRequest : std::uint32_t { InsideOnly = 0, OutsideOnly = 1, BothInsideAndOutside = 2 };
    struct Input {
        const Data::Cloud::PointCloud& Cloud;
        const Data::Primitive::GBBox& BoundingBox;
        SeparationRequest Request = SeparationRequest::BothInsideAndOutside;
        General::Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        Data::Cloud::PointCloud InsideCloud;  // empty, unless it was requested
        Data::Cloud::PointCloud OutsideCloud;
    };
    enum class ExitCode : std::uint32_t { Success = 0, EmptyCloud = 1, EmptyBoundingBox = 2, SelectionFailed = 3 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
