// Splits a cloud by a value of its points, into a cloud for each key that the caller makes of these values.
//
//     const auto [output, code] = ExplodeCloudByValues::Compute({&cloud, [](double v) { return std::size_t(v / 0.5);
//     }}); for (const auto& [bin, value, part] : output.Clouds) ...
//
// The clouds share their points with the input, and cost a bit for each of these: it is meant for few keys.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <tuple>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

struct ExplodeCloudByValues {
    static constexpr std::uint32_t OwnValues = 0xFFFFFFFF;  // no extra data: the cloud's float values or intensities

    struct Input {
        const PointCloud* Cloud = nullptr;               // required
        std::function<std::size_t(double)> KeyFunction;  // several threads call it at once
        std::uint32_t ExtraDataPID = OwnValues;          // the type id of the values
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        // By increasing key: the key, the value of its first point, and all its points with their extra data.
        std::deque<std::tuple<std::size_t, double, PointCloud>> Clouds;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // also for an empty cloud
        NoCloudValues = 1,
        UnknownExtraData = 2,
        ExtraDataNotConvertible = 3,  // to a double
        ExplodeFailed = 4,            // some points lack the extra data; an exception, or a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
