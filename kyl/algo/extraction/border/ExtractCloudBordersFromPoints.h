// The border of a cloud at a picked point: the rim of a hole, or the outline. The cloud is prepared once, and each pick
// then takes a time in proportion to the length of its border.
//
//     ExtractCloudBordersFromPoints borders;
//     if (borders.Initialize({cloud}) != ExtractCloudBordersFromPoints::Status::Ready) return;
//     const auto [output, code] = borders.Compute({picked});
//
// The cloud must not change meanwhile. Copies share what is prepared; one thread at a time may use it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "kyl/algo/extraction/border/CloudBorderOptions.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

class ExtractCloudBordersFromPoints {
public:
    struct InitializationParams {
        const PointCloud& InputCloud;
        // A seed moves to the nearest border point within 10 spacings, or a tenth of the cloud's diagonal if that is
        // less. Without it, a seed must be a point of the cloud that is on a border.
        bool SnapSeedToBorder = true;
        bool StopExtractionAtFirstError = false;  // instead of going back and trying elsewhere
        Thermometer* Thermo = nullptr;
        CloudBorderOptions Options = {};  // HoleThreshold: 10 spacings without one, or for a negative one
    };
    enum class Status : std::uint32_t { Failed = 0, Ready = 1 };

    struct Input {
        const GPointDouble& SeedPoint;
        // Shows the steps as they are taken: a place, 0xRRGGBB, a size and a text.
        const std::function<void(GPointDouble, unsigned colour, double size, std::string text)>* DrawCallback = nullptr;
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        Multiline Border;  // through points of the cloud; closed if it came round
        // The points where following failed, then those where it was corrected. Some are in both.
        std::vector<std::uint64_t> FlaggedPointIndexes;
    };
    enum class ExitCode : std::uint32_t {
        NotInitialized = 0,
        Success = 1,
        PointsFlagged = 2,  // with or without a border
        NoBorder = 3,
        UnexpectedError = 4,  // or stopped
    };

    virtual ~ExtractCloudBordersFromPoints() = default;

    Status Initialize(const InitializationParams& iParams);  // when it fails, what was prepared before stays
    Container::Result<Output, ExitCode> Compute(const Input& iParams);

private:
    class Impl;
    std::shared_ptr<Impl> m_Impl;
};

}  // namespace kyl::Algo::Extraction
