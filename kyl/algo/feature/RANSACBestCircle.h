// The circle that most of the points lie on, however many others stray (random sample consensus).
//
//     const auto [output, code] = RANSACBestCircle::Compute({.Cloud = &rim, .Tolerance = 0.05, .Iterations = 1000});
//
// The points lie roughly in one plane, and are projected into it. Circles through three of them are tried. Each other
// point within the tolerance adds to a circle's score: 1.1 when right on it, down to 0.1 at the tolerance. Of several
// best circles the mean is taken, unless too few points lie on that. The result isn't fitted to its inliers.
//
// Each circle tried costs a pass over the points, and n points have up to n³/6 triplets: try all for few points only.
#pragma once

#include <cstdint>
#include <numbers>
#include <optional>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::FeatureToolbox {

class RANSACBestCircle {
public:
    struct Input {
        const PointCloud* Cloud = nullptr;                // borrowed
        double Tolerance = 0.0;                           // of an inlier's distance from the circle
        std::uint32_t MinInliers = 4;                     // the three of the triplet included
        std::uint32_t Iterations = 100;                   // how many different triplets are drawn
        std::optional<Data::Feature::FPlane> Plane = {};  // else the best one of the points
        bool UseAllCandidates = false;                    // tries all triplets instead
        // The least angle between any two points of a triplet, seen from the centroid, in radians. A difference of more
        // than half a turn counts half a turn less.
        double MinAngle = std::numbers::pi / 6.0;
        bool UseRandomSeed = false;  // else each call draws the same triplets
    };
    struct Output {
        Data::Feature::FCircle Circle;
        PointCloud Inliers;  // the places only, not projected; those of a single best triplet come first
        PointCloud Outliers;
        std::uint32_t ValidModelCount = 0;  // circles with a fourth point on them
        std::uint32_t SampleCount = 0;      // triplets tried
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoCandidate = 1,  // fewer than 3 points, some that aren't finite, no plane, or no triplet spread so widely
        NoCircle = 2,     // a negative tolerance; or no circle has enough inliers: then the counts are filled
        TooFewInliersAsked = 3,  // below 3
        NoIterations = 4,
        // Also for over 4 million points, more triplets to try than 32 bits count, or more to draw than 31 bits count.
        UnexpectedError = 7,
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::FeatureToolbox
