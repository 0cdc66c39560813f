// The outline of a scanned sheet, without a hint and without meshing it: the longest border that is found.
//
//     const auto [output, code] = ExtractCloudBorderAutomatic::Compute({cloud.Convert()});
//
// The polyline runs through points of the cloud, in steps of up to 13 spacings, and is closed if it came round. Borders
// are followed until together they are twice as long as the cloud's diagonal, so among many ragged pieces the longest
// may be missed. A cloud without a border takes longest: all of it is searched.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/algo/extraction/border/CloudBorderOptions.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractCloudBorderAutomatic {
    struct Input {
        const GCloud& InputCloud;
        Thermometer* Thermo = nullptr;
        CloudBorderOptions Options = {};  // HoleThreshold: 10 spacings without one, 5 for a negative one
    };
    struct Output {
        Multiline Border;
        // The points where following any of the borders failed, then those where it was corrected. Some are in both.
        std::vector<std::uint64_t> FlaggedPointIndexes;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        PointsFlagged = 1,  // there is a border too
        NoBorder = 2,
        UnexpectedError = 3,  // or stopped
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
