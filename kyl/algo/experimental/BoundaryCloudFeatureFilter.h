// Keeps the points of a measurement that lie along the outline of a nominal feature, such as the rim of a hole.
//
// The cloud is split into clusters at gaps of 4 point distances. Those stay that come near the outline somewhere:
// within 6 % of the feature's smaller half size. The outline is then fitted onto them, and the points farthest from it
// go.
//
// Circles, slots and regular polygons are taken as they are. A sphere counts as its equator and a cylinder as the
// circle at its base, both with a half size of 1 whatever their radius. Distances from a line are taken across it, and
// all others from points of the outline, which lie up to a MeanPointDistance apart: a Tolerance of half of that keeps
// good points.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Feature {
class GFeature;
}

namespace kyl::Algo::Experimental::Filter {

struct BoundaryCloudFeatureFilter {
    struct Input {
        const Data::Feature::GFeature* Feature = nullptr;  // both are required
        const PointCloud* Cloud = nullptr;
        double MeanPointDistance = 0.0;
        double WorstPointsRatio =
            0.0;                 // the share that may go in the last step, from 0 to 1; never more than 0.75 does
        double Tolerance = 0.0;  // only points go that lie so much farther from the outline than the nearest one
        bool OutputFarPoints = false;
        bool OutputNoisyPoints = false;
    };
    struct Output {
        PointCloud Cloud;                       // coordinates only, the farthest from the outline first
        std::optional<PointCloud> FarPoints;    // on request: the other clusters and single points, with extra data
        std::optional<PointCloud> NoisyPoints;  // on request: what went in the last step, coordinates only
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidMeanPointDistance = 1,  // not above 0
        InvalidWorstPointsRatio = 2,
        DegenerateFeature = 3,  // it has no frame, or no size
        UnsupportedFeature = 4,
        NotEnoughPoints = 5,      // 5 or fewer
        NoPointsNearFeature = 6,  // the clusters that stay have fewer than 10
        ExceptionOccurred = 7,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Experimental::Filter
