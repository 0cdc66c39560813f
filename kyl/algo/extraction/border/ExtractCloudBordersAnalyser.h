// Sorts the points of a cloud into those on a border, those inside, and those where several layers make it hard to
// tell. It follows no border.
//
// Of a large cloud it takes a sample, evenly by index: about 93,750 points for each minute of Options.TimeOutInMinutes,
// or for two minutes without one. Points that are no numbers are left out, and so are those where a border passes
// through opposite layers.
#pragma once

#include <cstdint>

#include "kyl/algo/extraction/border/CloudBorderOptions.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractCloudBordersAnalyser {
    struct Input {
        const GCloud& InputCloud;
        Thermometer* Thermo = nullptr;
        // A HoleThreshold is also the radius of the neighbourhoods. Without one, that is 4 spacings: too few
        // for points scattered at random, of which some 3 % then seem to be on a border. Give those 10 spacings. Of
        // more than 2,000 neighbours, only some are looked at, which are spread evenly.
        CloudBorderOptions Options = {};
    };
    struct Output {  // places only
        GCloud InteriorCloud = GCloud();
        GCloud BorderCloud = GCloud();
        GCloud MultiLayerCloud =
            GCloud();                      // inside, with neighbours at several heights: layers, noise, or a tight bend
        GCloud AmbiguousCloud = GCloud();  // inside, with neighbours that face both ways
    };
    enum class ExitCode : std::uint32_t { Success = 0, NothingClassified = 1, UnexpectedError = 2 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
