// Splits a cloud in two by an interval of a value of its points. Both parts keep their extra data.
#pragma once

#include <cstdint>

#include "kyl/algo/segmentation/cloud/ExplodeCloudByValues.h"

namespace kyl::Algo::Segmentation {

struct CloudBinarySplit {
    struct Input {
        const PointCloud* Cloud = nullptr;  // required
        double MinValue = 0.0;              // both bounds belong to the interval
        double MaxValue = 0.0;
        std::uint32_t ExtraDataPID = ExplodeCloudByValues::OwnValues;  // the type id of the values
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        PointCloud InsideCloud;
        PointCloud OutsideCloud;  // with the points whose values are no numbers
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidRange = 1,
        NoCloudValues = 2,
        UnknownExtraData = 3,
        ExtraDataNotConvertible = 4,  // to a double
        SplitFailed = 5,              // some points lack the extra data; an exception, or a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
