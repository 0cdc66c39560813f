// Splits a cloud into one for each class of its CloudClassificationExtraData. They share their points with it.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

struct ExplodeCloudClassification {
    struct Input {
        const GCloud& InputCloud;
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<std::pair<std::uint8_t, GCloud>> Clouds;  // of the classes that occur, the lowest first
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoClassification = 1,  // on some points
        ExplodeFailed = 2,     // an exception, or a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
