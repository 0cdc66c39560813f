// Tells for each point whether those around it lie along a line, in a plane, or fill space: wires, walls and foliage.
//
// The cloud gets a CloudLocalStructureExtraData with the principal directions of each neighbourhood, in world
// coordinates and of either sign, and with the variances along them, scaled so that their squares add up to 1.
//
//     Linear        the major variance is above DominanceRatio times the middle one; else
//     Planar        it is below SimilarityRatio times that, which is above DominanceRatio times the minor one; else
//     Scattered
//     Undetermined  with all zeros, where 10 points or fewer lie within the radius, the point itself included
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Segmentation {

struct CloudLocalStructureAnalysis {
    struct Input {
        // The most points of a neighbourhood. They are the first ones found and not the nearest, which makes it
        // lopsided: choose more than lie within the radius.
        std::uint32_t NeighborhoodSize = 0;
        double SearchRadius = 0.0;
        double DominanceRatio = 0.0;
        double SimilarityRatio = 0.0;
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        NeighborhoodTooSmall = 2,  // below 16
        UnexpectedError = 3,       // or a stop; what has been written stays
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Segmentation
