/*
 * Compares the nearest neighbours that a KDTree finds in difficult clouds with those from
 * measuring and sorting the distances of all finite points.
 */
#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/KDTree.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Partition::Octree3D {
namespace {

using namespace Testing;

TEST(HardClouds, KDTree) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto points = FinitePointsOf(cloud.Convert());
        const GPointDouble query = c.At(0.3, 0.2, 0.9);
        std::vector<double> distances;
        for (const GPointDouble& p : points) distances.push_back((p - query).Length());
        std::ranges::sort(distances);
        for (const KDTree& tree : {KDTree(cloud), KDTree(Clouds::PointsOf(cloud))}) {
            KNNResultSet found(5);
            tree.KnnSearch(query, found, true);
            // A cloud with fewer than five finite points must give them all, and no more.
            ASSERT_EQ(found.GetResults().size(), std::min<std::size_t>(points.size(), 5));
            // Distances are compared, not points, since equally distant points may come in either
            // order. The results must come nearest first.
            for (std::size_t i = 0; i < found.GetResults().size(); ++i)
                EXPECT_NEAR((found.GetResults()[i].Point - query).Length(), distances[i], 1e-6 * c.size);
        }
    });
}

}  // namespace
}  // namespace kyl::Partition::Octree3D
