/*
 * Compares the reduction with a plain search through all pairs, and checks on small grids how
 * directions and normals decide which close points go. The grids are spaced so that the number of
 * points left can be worked out by hand. Clouds are cloned where several runs need the same input,
 * since a reduction changes the cloud it is given.
 */
#include "kyl/algo/filter/CloudReduceNeighborhood.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/OrientedClouds.h"

namespace kyl::Algo::Filter {
namespace {

using namespace Testing;
using enum CloudReduceNeighborhood::ExitCode;
using enum CloudReduceNeighborhood::ReduceMethod;

// The copy shares its points with the caller's cloud, so the tests see the reduction there. The
// angle of 0.5 matters for ScanDir and Normal alone.
CloudReduceNeighborhood::ExitCode Reduce(PointCloud cloud, CloudReduceNeighborhood::ReduceMethod method,
                                         double distance) {
    CloudReduceNeighborhood::InOut inOut{cloud};
    return CloudReduceNeighborhood::Compute({method, distance, Unit::Radian{0.5}}, inOut);
}

// The same greedy rule without a tree: a point is kept unless one kept before it is closer than
// the distance. The comparison is strict, so points exactly that far apart both stay.
Clouds::Points ReduceByAllPairs(const Clouds::Points& points, double distance) {
    Clouds::Points kept;
    for (const GPointDouble& p : points)
        if (std::ranges::none_of(kept, [&](const GPointDouble& q) { return (p - q).Length() < distance; }))
            kept.push_back(p);
    return kept;
}

TEST(CloudReduceNeighborhood, EarlierPointsWin) {
    // The grid has points exactly 1.0 apart, which tests the limit itself.
    for (const PointCloud& cloud : {Clouds::InCube(2000, 4.0), Clouds::From(Grid(9, 9, 1, 0.5))}) {
        const Clouds::Points expected = ReduceByAllPairs(Clouds::PointsOf(cloud), 1.0);
        // The refused call must leave the cloud as it was, since the next one starts from it.
        EXPECT_EQ(Reduce(cloud, All, 0.0), InvalidMiniAverageDist);
        EXPECT_EQ(Reduce(cloud, All, 1.0), Success);
        EXPECT_EQ(Clouds::PointsOf(cloud), expected);
    }
}

TEST(CloudReduceNeighborhood, BothFacesOfASheetStayByTheirDirections) {
    PointCloud sheet;
    for (const double side : {1.0, -1.0}) {
        const GPointDouble scanner(0.0, 0.0, 100.0 * side);
        sheet.NewPatch(side > 0.0, &scanner, nullptr, nullptr);
        for (const GPointDouble& p : Grid(20, 20, 1, 0.25, {0.0, 0.0, side / 64})) sheet.AddPoint(p);
    }
    Clouds::WithNormals(sheet, [](const GPointDouble& p) { return GVector3(0.0, 0.0, p.z); });
    // A distance of 0.3 removes neighbours at 0.25 but not diagonal ones at 0.35, which leaves
    // every other point of a face, 200 of 400. The faces are 1/32 apart, so without directions the
    // upper one, which comes first, removes the whole lower one.
    for (const auto& [method, lowerCount] : {std::pair(All, 0u), {Normal, 200u}, {ScanDir, 200u}}) {
        const PointCloud cloud = sheet.Clone();
        EXPECT_EQ(Reduce(cloud, method, 0.3), Success);
        EXPECT_EQ(Clouds::PointsOf(cloud, [](const GPointDouble& p) { return p.z > 0.0; }).size(), 200u);
        EXPECT_EQ(Clouds::PointsOf(cloud, [](const GPointDouble& p) { return p.z < 0.0; }).size(), lowerCount);
    }
}

// Such as the pulses of a scanner that hit nothing.
TEST(CloudReduceNeighborhood, OfPointsInOnePlaceWithoutANormalOneStays) {
    // The repeated points come first and lie far from the sheet. Its own spacing of 1.0 exceeds
    // the distance of 0.5, so the sheet keeps all its points.
    const Clouds::Points sheet = Grid(20, 20, 1, 1.0, {10.0, 10.0, 10.0}), repeated(500);
    const PointCloud cloud = Clouds::From(repeated, sheet);
    EXPECT_EQ(Reduce(cloud, Normal, 0.5), Success);
    EXPECT_EQ(cloud.GetPointCount(), 1 + sheet.size());
}

TEST(CloudReduceNeighborhood, ComputesMissingNormals) {
    const PointCloud cloud = Clouds::From(Grid(20, 20, 1, 0.25));
    EXPECT_EQ(Reduce(cloud, Normal, 1.0), Success);
    EXPECT_TRUE(
        cloud.IsExtraDataDefinedOnAllPoints(General::GetFactoryTypeId<Data::ExtraData::CloudNormalExtraData>()));
    // Points with null normals would stay, as no two coincide here. A count far below 400 thus
    // shows that the computed normals were used.
    EXPECT_LT(cloud.GetPointCount(), 70u);
}

TEST(HardClouds, ReduceNeighborhood) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        c.Succeeds(Reduce(cloud.Clone(), Normal, 0.31 * c.size) == Success, {"empty"});
        // Has to be listed before the next call, which reduces this cloud itself. The run with
        // Normal worked on a clone.
        const Clouds::Points expected = ReduceByAllPairs(FinitePointsOf(cloud.Convert()), 0.31 * c.size);
        c.Succeeds(Reduce(cloud, All, 0.31 * c.size) == Success, {"empty"});
        EXPECT_EQ(FinitePointsOf(cloud.Convert()), expected);
    });
}

}  // namespace
}  // namespace kyl::Algo::Filter
