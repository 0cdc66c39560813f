// The plane that fits the points of a range best:
//
//     const CloudRange range(cloud, first, last, Component::Coordinate());
//     const auto [output, exitCode] = ApproxPlaneFromRange::Compute(ApproxPlaneFromRange::Input{range});
#pragma once

#include "kyl/data/cloud/fit/ApproxPlaneFromCloud.h"

namespace kyl::Algo::Approximation {

struct ApproxPlaneFromRange {
    template <class RangeType>
    struct Input {
        const RangeType& Range;
        General::Thermometer* Thermo = nullptr;
    };
    using Output = ApproxPlaneFromCloud::Output;
    using ExitCode = ApproxPlaneFromCloud::ExitCode;

    // For ranges of coordinates only: CloudRange<1, Component::Coordinate> and CloudRange<0, Component::Coordinate>.
    template <class RangeType>
    static Container::Result<Output, ExitCode> Compute(const Input<RangeType>& iParam);
};

}  // namespace kyl::Algo::Approximation
