/*
 * Checks the gathering of neighbours on random clouds against results worked out separately. The
 * first test goes through all points by brute force and compares the number, the mean offset and
 * the matrix for several radii and centres, then checks the stop at a greatest number. The second
 * builds stripes and tiles that face up or down and compares the numbers of points with and
 * without a scanning direction. Both fill their clouds with AddPoints and search them with Gather,
 * which needs an object already set up by its constructor or Init.
 */
#include "kyl/partition/selection/point/SelPrcNormalComputation.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Selection {
namespace {

using Data::Cloud::CloudRange;
namespace Component = Data::Cloud::Component;

void AddPoints(GCloud& cloud, unsigned seed, int count, double height) {
    Testing::Random random(seed);
    const auto next = [&] { return double(random()) / 4294967296.0; };
    for (int i = 0; i < count; ++i) {
        // x and y are drawn in a declaration, where their order is fixed. Among the arguments of a
        // call it would be open, and one seed could give different points with different
        // compilers.
        const double x = next(), y = next();
        cloud.AddPointInMemory(GPointDouble(x, y, height * next()));
    }
}

void Gather(const GCloud& cloud, SelPrcNormalComputation& neighbours) {
    Select(Octree3D::ConstructVoxOcExplo3D(cloud), neighbours, nullptr, nullptr, nullptr, nullptr);
}

TEST(SelPrcNormalComputation, GathersWhatLiesWithinTheRadius) {
    GCloud cloud, turned;
    AddPoints(cloud, 1, 3000, 1.0);
    AddPoints(turned, 2, 2000, 1.0);
    // With the frame of the world alone, a mistake in turning the sums could go unnoticed.
    Matrix3x4 frame;
    frame.InitRot({0.5, 0.5, 0.5}, GVector3(1.0, 1.0, 0.0), 0.5, 0);
    turned.SetMatrix(frame, 0);
    cloud += turned;

    SelPrcNormalComputation neighbours;
    for (const double radius : {0.05, 0.2, 0.5, 5.0}) {
        for (const GPointDouble& centre : {GPointDouble(0.5, 0.4, 0.5), GPointDouble(0.9, 0.1, 0.2)}) {
            SCOPED_TRACE(radius);
            GVector3 sum;
            std::uint32_t count = 0;
            double products[6] = {};
            // The first pass finds the sum and the number and keeps the products at 0. The second
            // sums the products around the finished mean, which is what GetMatrix does in a single
            // pass.
            for (const bool isSecond : {false, true}) {
                const GVector3 mean = count ? sum / count : GVector3();
                for (const GPointDouble& p : CloudRange(std::as_const(cloud), Component::Coordinate())) {
                    const GVector3 d = centre - p;
                    if (d.Length() > radius) continue;
                    const GVector3 o = d - mean;
                    const double terms[6] = {o.x * o.x, o.x * o.y, o.x * o.z, o.y * o.y, o.y * o.z, o.z * o.z};
                    if (!isSecond) sum += d, ++count;
                    for (int i = 0; i < 6; ++i) products[i] = isSecond ? products[i] + terms[i] : 0.0;
                }
            }

            neighbours.Init(radius, centre, 100'000);
            Gather(cloud, neighbours);
            EXPECT_EQ(neighbours.GetNumber(), count);
            GPointDouble offset;
            const auto matrix = neighbours.GetMatrix(&offset);
            const double weight = radius == 0.05 ? 1000.0 : 1.0;
            for (std::size_t i = 0; i < 6; ++i) EXPECT_NEAR(matrix[i], products[i] * weight, 1e-4 * weight);
            if (count > 0) {
                EXPECT_LT((GVector3(offset) - sum / count).Length(), 1e-6);
            }
        }
    }

    // The number rises by one with each point and is checked each time, so it ends at 20 exactly.
    neighbours.Init(0.5, {0.5, 0.5, 0.5}, 20);
    Gather(cloud, neighbours);
    EXPECT_TRUE(neighbours.IsFull());
    EXPECT_EQ(neighbours.GetNumber(), 20u);
}

TEST(SelPrcNormalComputation, HeedsTheScanner) {
    // The two sides of a sheet, in stripes.
    GCloud cloud;
    for (const int stripe : {0, 1, 2, 3, 4, 5}) {
        // Stripes 1, 3 and 5 face up, the others down, which gives the 3 * 11 = 33 points expected
        // below.
        const GVector3 direction(0.0, 0.0, stripe % 2 ? 1.0 : -1.0);
        cloud.NewStripe("stripe " + std::to_string(stripe), direction, nullptr);
        AddPoints(cloud, unsigned(stripe), 100, 0.01);
    }
    const GVector3 up(0.0, 0.0, 1.0);
    SelPrcNormalComputation neighbours(2.0, {0.5, 0.5, 0.0}, 1000, &up);
    Gather(cloud, neighbours);
    EXPECT_EQ(neighbours.GetNumber(), 33u);  // 11 of each stripe on this side
    EXPECT_TRUE(neighbours.IsSelectionValid());
    neighbours.SetScanDir(nullptr);
    neighbours.Init(2.0, {0.5, 0.5, 0.0}, 1000);
    // SetScanDir has emptied the cache, so there is no subset yet that could make the selection
    // valid.
    EXPECT_FALSE(neighbours.IsSelectionValid());
    Gather(cloud, neighbours);
    // Without a direction neither the side nor the share of a stripe matters, and a radius of 2
    // covers the whole sheet.
    EXPECT_EQ(neighbours.GetNumber(), 600u);

    GCloud tiles;
    for (const double z : {-1.0, 1.0, 1.0}) {
        const GVector3 direction(0.0, 0.0, z);
        tiles.NewTile(tiles.GetNumber(), 10, 10, &direction, nullptr);
        AddPoints(tiles, unsigned(tiles.GetNumber()), 100, 0.01);
    }
    SelPrcNormalComputation ofTiles(2.0, {0.5, 0.5, 0.0}, 1000, &up);
    Gather(tiles, ofTiles);
    // The tile that faces down is left out. The other two give all their 100 points, as the limit
    // of 11 is for stripes.
    EXPECT_EQ(ofTiles.GetNumber(), 200u);
}

}  // namespace
}  // namespace kyl::Partition::Selection
