// The straight line through a picked point, where it shows as a thin band of points: a cable, an edge, a stripe.
//
//     const auto [cable, code] =
//         ExtractLineFromCloud::Compute({.Cloud = scan, .SeedPoint = picked, .Width = 0.05, .Length = 0.5});
//
// The line is followed in steps of the length, until a step has less than 40 % of the points of the one before. So
// choose a length that holds some 20 points or more. The ends are found to about an eighth of it. The octree is built
// if it is missing; each step also costs a bit for each point of the cloud.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractLineFromCloud {
    struct Input {
        const PointCloud& Cloud;
        const GPointDouble& SeedPoint;
        double Width = 0.0;   // the diameter of the search; more than six standard deviations of the band
        double Length = 0.0;  // of a step, of the shortest line, and across the ball that gives the first direction
        double ExtractionWidth = 0.0;  // the diameter for the extracted points; 0 or less: six standard deviations
        std::optional<GPointDouble> FixedCenter = {};  // that the line passes through
        std::optional<GVector3> FixedDirection = {};   // of any length
    };
    struct Output {
        Data::Feature::FLine Line;  // it starts at the end nearer to the seed
        PointCloud ExtractedCloud;  // both are clones of the cloud
        PointCloud RemainingCloud;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        InvalidParameter = 2,         // the width or the length isn't above 0
        NotALine = 3,                 // the points at the seed have no direction, or are too thick for the width
        NotEnoughPointsNearSeed = 4,  // fewer than two within half the length, or all in one place
        LineNotFound = 5,             // none longer than the length
        ExceptionRaised = 6,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
