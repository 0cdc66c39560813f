/*
 * Asks the cloud for the side of its grid cubes at two cell counts and for its mean distance, and
 * returns each of the three with its triple.
 */
#include "kyl/algo/toolbox/mesh/SuggestedParameters.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"

namespace kyl::Algo::MeshToolbox {

ComputedParameters ComputeSuggestedParameters(const PointCloud& cloud) {
    const auto gridSizeFor = [&](unsigned cellCount) {
        // Remains the answer if GetGridSize sets nothing.
        double side = 0.0;
        PointCloud(cloud).Convert().GetGridSize(cellCount, side);
        return side;
    };
    const double fine = gridSizeFor(100'000), coarse = gridSizeFor(25'000);
    const double mean = CloudToolbox::ComputeMeanDistance(cloud);
    return {fine, coarse, 3.0 * fine, 3.0 * coarse, mean, 3.0 * mean};
}

}  // namespace kyl::Algo::MeshToolbox
