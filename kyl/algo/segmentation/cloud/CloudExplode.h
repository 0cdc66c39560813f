// Splits a cloud into its connected parts: objects that stand apart from each other.
//
//     const auto [output, code] = CloudExplode::Compute({.Cloud = &cloud, .Distance = 0.05, .SmallPartSize = 100});
//     const PointCloud& largest = output.Clouds.front();
//
// Points that are closer than the distance always come into one part. Gaps of more than twice the distance always part
// them; narrower ones may be bridged where the cloud is thin. A point that isn't finite is a part by itself.
//
// By default, scan lines that lie much farther apart than their points become parts of their own. A distance that
// reaches from line to line keeps them together.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

struct CloudExplode {
    struct Input {
        const PointCloud* Cloud = nullptr;  // required
        double Distance = 0.0;              // unless above 0: three times the mean distance of the points
        std::uint32_t SmallPartSize = 0;    // parts of so many points are rejected, and smaller ones
        std::uint32_t MaxNbOfParts = 0;     // the largest ones; clouds and isolated points together. 0 means 1000
        bool FillRejectedCloud = false;
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<PointCloud> Clouds;  // the parts of two points or more, the largest first; with extra data
        std::vector<GPointDouble> IsolatedPoints;  // the parts of one
        PointCloud RejectedCloud;                  // all other points, on request; it isn't compacted
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // no point was left out
        SmallPartsRejected = 1,
        PartsOverLimit = 2,
        SmallPartsAndPartsOverLimit = 3,
        Interrupted = 4,  // by a stop or for lack of memory; the output is empty. Other exceptions come through
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
