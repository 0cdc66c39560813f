/*
 * Checks the search for connected parts against a plain comparison of each pair of points. Two
 * labellings count as equal when each refines the other, since the numbers of the parts may differ
 * between the methods. The exact search must give the partition made by the pairs closer than the
 * distance; the bridged search must give one between that and the partition for twice the
 * distance.
 */
#include "kyl/algo/segmentation/cloud/ConnectedParts_internal.h"

#include <gtest/gtest.h>

#include <map>

#include "kyl/platform/table/DisjointSets.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using Labels = std::vector<std::uint32_t>;

// Strictly less, so points exactly the distance apart aren't joined directly, and one with a NaN
// coordinate joins none. The cost is quadratic: 1200 points make 719,400 pairs.
Labels LabelByAllPairs(const Clouds::Points& points, double distance) {
    Collection::DisjointSets sets(std::uint32_t(points.size()));
    for (std::uint32_t i = 0; i < points.size(); ++i)
        for (std::uint32_t j = 0; j < i; ++j)
            if ((points[i] - points[j]).SquareLength() < distance * distance) sets.unite_lock_free(i, j);
    Labels labels;
    for (std::uint32_t i = 0; i < points.size(); ++i) labels.push_back(sets.find(i));
    return labels;
}

// Whether each fine part lies within one coarse part.
bool Refines(const Labels& fine, const Labels& coarse) {
    std::map<std::uint32_t, std::uint32_t> home;
    // try_emplace keeps the coarse part met first. Fine 0, 0, 1 with coarse 5, 5, 5 passes;
    // swapped, part 5 has home 0 and fails at the third point.
    for (std::size_t i = 0; i < fine.size(); ++i)
        if (home.try_emplace(fine[i], coarse[i]).first->second != coarse[i]) return false;
    return true;
}

void ExpectAsByAllPairs(const PointCloud& cloud, double distance) {
    SCOPED_TRACE(distance);
    const Clouds::Points points = Clouds::PointsOf(cloud);
    const Labels expected = LabelByAllPairs(points, distance);
    const Labels exact = FindConnectedParts(cloud.Convert(), distance, Gaps::Exact, nullptr).PartOfPoint;
    EXPECT_TRUE(Refines(exact, expected) && Refines(expected, exact));
    const Labels bridged = FindConnectedParts(cloud.Convert(), distance, Gaps::MayBeBridged, nullptr).PartOfPoint;
    EXPECT_TRUE(Refines(expected, bridged) && Refines(bridged, LabelByAllPairs(points, 2.0 * distance)));
}

// Near the distances at which the parts grow together, a single missed step shows.
TEST(ConnectedParts, AreThoseOfAllPairs) {
    for (const double distance : {0.1, 0.15, 0.18}) ExpectAsByAllPairs(Clouds::InCube(1200, 1.0), distance);

    Random random;
    Clouds::Points clumps;
    for (const GPointDouble& centre : random.Points(15)) {
        for (int i = 0; i < 80; ++i) {
            const double away = random.Gaussian(0.05);
            clumps.push_back(centre + random.Direction() * away);
        }
    }
    for (const double distance : {0.04, 0.2, 0.35, 0.5}) ExpectAsByAllPairs(Clouds::From(clumps), distance);

    // Neighbours are exactly 1 apart: at 1.0 each point is a part of its own, at 1.001 the grid is
    // one part.
    for (const double distance : {1.0, 1.001}) ExpectAsByAllPairs(Clouds::From(Grid(9, 9, 9)), distance);
}

TEST(HardClouds, ConnectedParts) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) { ExpectAsByAllPairs(cloud, 0.17 * c.size); });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
