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
    // 10 for one seed, and 2 for each further one: where it has its own point only, the next ones may be out of reach.
    const std::size_t fewest = std::min<std::size_t>(8 + 2 * seeds.size(), cloud.GetPointCount());
    const double size = std::clamp(cloud.ComputeMaxDimension(), 0.0, double(std::numeric_limits<float>::max()));

    double radius = size / 100.0;
    const auto select = [&] {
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
            count = select();
            break;
        }
        radius /= 2.0;
        const std::size_t before = std::exchange(count, select());
        if (count < before) beforeLastLoss = 2.0 * radius;
    }
    while (count < fewest) {
        radius *= 2.0;
        if (!(radius < 2.0 * size)) break;
        count = select();
    }
    return radius;
}

}  // namespace kyl::Algo::Extraction
