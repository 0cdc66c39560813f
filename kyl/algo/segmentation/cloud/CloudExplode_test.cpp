/*
 * Checks the splitting of clouds whose parts are known beforehand: blobs of given sizes, two flat
 * grids, and the shared hard clouds. Sizes are compared in the order of the output, so that the
 * sorting is tested along with the splitting. Further tests cover the account of what is left out,
 * the default distance and a stop.
 */
#include "kyl/algo/segmentation/cloud/CloudExplode.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/testing/Grid.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/OrientedClouds.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using enum CloudExplode::ExitCode;
using Sizes = std::vector<std::size_t>;

// Blob i lies at x = 10 i, with its points 0.5 apart. Those of all blobs are shuffled.
PointCloud Blobs(const Sizes& sizes) {
    // A blob has 512 points at most and is 3.5 wide. So at least 6.5 lies between two of them, far
    // more than twice the distance of 0.6 used below.
    const Clouds::Points blob = Grid(8, 8, 8, 0.5);
    Clouds::Points points;
    for (std::size_t i = 0; i < sizes.size(); ++i)
        for (std::size_t k = 0; k < sizes[i]; ++k) points.push_back(blob[k] + GVector3(10.0 * double(i), 0.0, 0.0));
    // Without this, points of one blob would be neighbours in memory, too, and a split by index
    // could pass.
    std::ranges::shuffle(points, Random());
    return Clouds::From(points);
}

Sizes SizesOf(const CloudExplode::Output& output) {
    Sizes sizes;
    for (const PointCloud& part : output.Clouds) sizes.push_back(part.GetPointCount());
    return sizes;
}

TEST(CloudExplode, FiftyBlobsComeBackWithTheirExtraData) {
    Sizes sizes;
    for (std::size_t i = 0; i < 50; ++i) sizes.push_back(2 + 7 * i);
    // The normal depends on x alone. One from another blob would be off by more than 0.002 even at
    // the far end, above the tolerance of 1e-3.
    const auto normalAt = [](const GPointDouble& p) { return GVector3(p.x, 100.0, 0.0).Normalized(); };
    const PointCloud cloud = Clouds::WithNormals(Blobs(sizes), normalAt);
    const auto [output, code] = CloudExplode::Compute({&cloud, 0.6});
    EXPECT_EQ(code, Success);
    // The sizes rise from 2 to 345 without a tie, so the largest first means exactly the reverse
    // order, and output cloud i is blob 49 - i.
    ASSERT_EQ(SizesOf(output), Sizes(sizes.rbegin(), sizes.rend()));
    for (int i = 0; i < 50; ++i) {
        namespace Component = Data::Cloud::Component;
        for (auto [p, n] : Data::Cloud::CloudRange(output.Clouds[i], Component::Coordinate(), Component::ReadNormal)) {
            ASSERT_EQ(int(p.x / 10.0), 49 - i);
            ASSERT_LT((n - normalAt(p)).Length(), 1e-3);
        }
    }
}

TEST(CloudExplode, TellsWhateverItLeavesOut) {
    // Six parts with 20 points. With small = 2 and limit = 1, the three single points are too
    // small, and of 9, 5 and 3 only the 9 stays: 3 + 5 + 3 = 11 points are rejected, for both
    // reasons.
    const PointCloud cloud = Blobs({1, 5, 9, 1, 3, 1});
    const struct {
        unsigned small, limit;
        Sizes clouds;
        std::size_t isolated, rejected;
        CloudExplode::ExitCode code;
    } cases[] = {
        {0, 0, {9, 5, 3}, 3, 0, Success},
        {0, 6, {9, 5, 3}, 3, 0, Success},
        {0, 4, {9, 5, 3}, 1, 2, PartsOverLimit},
        {0, 3, {9, 5, 3}, 0, 3, PartsOverLimit},
        {1, 3, {9, 5, 3}, 0, 3, SmallPartsRejected},
        {3, 0, {9, 5}, 0, 6, SmallPartsRejected},
        {2, 1, {9}, 0, 11, SmallPartsAndPartsOverLimit},
    };
    for (const auto& c : cases) {
        // The code must tell of rejected points even when nobody asks for their cloud.
        for (const bool fill : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.small << " " << c.limit << " " << fill);
            const auto [output, code] = CloudExplode::Compute({&cloud, 0.6, c.small, c.limit, fill});
            EXPECT_EQ(code, c.code);
            EXPECT_EQ(SizesOf(output), c.clouds);
            EXPECT_EQ(output.IsolatedPoints.size(), c.isolated);
            // The single points are blobs 0, 3 and 5. Which of them stays under a limit of 4 is
            // left open.
            for (const GPointDouble& p : output.IsolatedPoints) EXPECT_TRUE(p.x == 0.0 || p.x == 30.0 || p.x == 50.0);
            EXPECT_EQ(output.RejectedCloud.GetPointCount(), fill ? c.rejected : 0);
        }
    }
}

TEST(CloudExplode, ChoosesADistanceAndCanBeStopped) {
    // The grids are 20 apart, far beyond the default distance of three mean distances between
    // points.
    const PointCloud cloud = Clouds::From(Grid(40, 40), Grid(30, 30, 1, 1.0, {0.0, 0.0, 20.0}));
    EXPECT_EQ(SizesOf(CloudExplode::Compute({&cloud}).Output), (Sizes{1600, 900}));

    const HandledExceptions handled;
    StoppingGauge gauge(0.3);
    const auto [output, code] = CloudExplode::Compute({.Cloud = &cloud, .ProgressBar = &gauge});
    EXPECT_EQ(code, Interrupted);
    EXPECT_TRUE(output.Clouds.empty());
}

TEST(HardClouds, Explode) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // The square of 1e-200 underflows to 0, and HUGE_VAL is infinite.
        for (const double distance : {0.0, 1e-200, 0.15 * c.size, HUGE_VAL}) {
            const auto [output, code] = CloudExplode::Compute({&cloud, distance, 0, 5, true});
            std::size_t count = output.IsolatedPoints.size() + output.RejectedCloud.GetPointCount();
            for (const std::size_t size : SizesOf(output)) count += size;
            EXPECT_EQ(count, cloud.GetPointCount());
            // No part is rejected for its size here, as the threshold is 0. So a point can be left
            // out only by the limit of 5 parts.
            EXPECT_EQ(code, output.RejectedCloud.IsEmpty() ? Success : PartsOverLimit);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
