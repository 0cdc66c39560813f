/*
 * Searches for a radius around seed points by trial: it selects, counts, and halves or doubles the
 * radius until the count suits. A second search starts from such a radius and widens it while the
 * seeds find too few points around them. Both leave out invalid seeds.
 */
#include "kyl/algo/extraction/shape/SeedNeighbourhood.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {

double SelectSeedNeighbourhood(const PointCloud& cloud, const std::vector<GPointDouble>& seeds, GCloud& selection,
                               General::ThermProgress* progress) {
    constexpr std::size_t Most = 100;  // points: the radius shrinks until there are no more
    // A cloud of fewer than 10 points can't give 10, so all of its points are enough.
    const std::size_t fewest = std::min<std::size_t>(10, cloud.GetPointCount());
    const double size = std::clamp(cloud.ComputeMaxDimension(), 0.0, double(std::numeric_limits<float>::max()));

    double radius = size / 100.0;
    const auto select = [&] {
        // Cleared for each radius, or the points of a larger one would stay and the count could
        // never fall.
        selection.ResetBits(false);
        for (const GPointDouble& seed : seeds) {
            GPointDouble unusedAverage;
            if (seed.IsValid()) cloud.Convert().GetPointAvr(seed, radius, unusedAverage, &selection);
            if (progress) progress->Progress(progress->GetStep(), ProgressMode::Increment);
        }
        return selection.GetNumber();
    };

    std::size_t count = select();
    double beforeLastLoss = radius;
    while (count > Most) {
        if (radius < Math::Utility::s_AbsoluteAccuracy) {
            radius = beforeLastLoss;
            select();
            return radius;
        }
        radius /= 2.0;
        const std::size_t before = std::exchange(count, select());
        // Remembers the last radius that held more than the next half. With 202 points at 0.64 and
        // 201 from 0.32 down, it stays 0.64, which is restored once the radius is below the
        // accuracy.
        if (count < before) beforeLastLoss = 2.0 * radius;
    }
    // Also entered when a halving went too far: from 150 points to 4, say, one doubling brings
    // back the 150, and the loop ends above the limit.
    while (count < fewest) {
        radius *= 2.0;
        if (!(radius < 2.0 * size)) break;
        count = select();
    }
    return radius;
}

double ReachFromSeeds(const PointCloud& cloud, const std::vector<GPointDouble>& seeds, double radius) {
    constexpr std::size_t Fewest = 3;  // points for each seed, on average: its own and two others
    const double size = cloud.ComputeMaxDimension();
    const auto areAlone = [&] {
        std::size_t found = 0, seedsOnCloud = 0;
        GPointDouble unusedAverage;
        for (const GPointDouble& seed : seeds) {
            const std::size_t around =
                seed.IsValid() ? cloud.Convert().GetPointAvr(seed, radius, unusedAverage, nullptr) : 0;
            found += around, seedsOnCloud += around > 0 ? 1 : 0;
        }
        // With no seed on the cloud this is 0 < 0, so the radius doesn't grow.
        return found < Fewest * seedsOnCloud;
    };
    while (radius < size && areAlone()) radius *= 2.0;
    return 2.0 * radius;
}

}  // namespace kyl::Algo::Extraction
