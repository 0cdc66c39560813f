// The points around the seeds of an extraction: enough for a first fit, and few enough to lie on one shape.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::General {
class ThermProgress;
}

namespace kyl::Algo::Extraction {

// Selects the points within a radius of any seed, and returns that radius. It starts at a hundredth of the cloud's
// size. It is halved while it holds more than 100 points; or doubled, up to twice that size, while it holds fewer than
// 10. Where over 100 points lie on the seeds themselves, it is the smallest one that holds others too.
//
// The selection is a clone of the cloud that doesn't compact itself. The progress, which may be null, gets a step for
// each seed and radius.
double SelectSeedNeighbourhood(const PointCloud& cloud, const std::vector<GPointDouble>& seeds, GCloud& selection,
                               General::ThermProgress* progress);

// How far a shape may grow at once from what was selected: twice that radius, or more where many seeds have hardly any
// other points around them. Seeds beside the cloud, without a point around them, don't count.
double ReachFromSeeds(const PointCloud& cloud, const std::vector<GPointDouble>& seeds, double radius);

}  // namespace kyl::Algo::Extraction
