// The points of a cloud whose normals point into a feature, and the others: towards the axis of a circle, a cylinder or
// a cone, the centre of a sphere, the middle of a slot or of a regular polygon. It finds the wall of a hole in a sheet.
//
// The way into the feature is taken across its outline or surface, at the place nearest to the point. Points without a
// normal count as standing at a right angle to it.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Feature {
class GFeature;
}

namespace kyl::Algo::Segmentation {

struct SeparateCloudWithPointsHavingNormalPointingToFeatureMedialAxis {
    struct Input {
        const Data::Feature::GFeature& Feature;
        const PointCloud& Cloud;
        bool ConsiderOrientation = false;   // false: those that point out of the feature are selected too
        double MaxAngle = 0.0;              // in radians; selected points make a smaller one with the way in
        bool UseScanningDirection = false;  // in the place of the normals
        Thermometer* ProgressBar = nullptr;
        bool OutputDirections = false;
    };
    struct Output {
        PointCloud SelectedCloud;
        PointCloud RemainingCloud;
        // On request: from each point of the cloud, one unit along the way in. The point alone where there is none.
        std::vector<Multiline> Directions;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        NegativeAngle = 2,
        SeparationFailed = 3,    // scanning directions are wanted, and some points have none; an exception, or a stop
        UnsupportedFeature = 4,  // of another type, or without size
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
