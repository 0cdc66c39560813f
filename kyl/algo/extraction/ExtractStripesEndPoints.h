// The places where the stripes of a scanned cloud break off and go on: the rims of steps, holes and shadows.
//
//     const auto [output, code] = ExtractStripesEndPoints::Compute({cloud, 2.0});
//
// The stripes are cut into runs by a StripeFilter, which jumps over spikes of one or two points and drops runs of fewer
// than five, or of three at a stripe's end. The ends of the runs are given, but for the first and the last of each
// stripe.
#pragma once

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractStripesEndPoints {
    struct Input {
        const PointCloud& InitialCloud;
        double ContinuityThreshold = 0.0;  // a step of this length is a break; with 0, none is
    };
    struct Output {
        PointCloud EndPoints;  // in the order of the stripes; may be empty
    };
    enum class ExitCode {
        Success = 0,
        NoStripe = 1,
        EmptyCloud = 2,
        InvalidThreshold = 3,  // negative, or no number
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
