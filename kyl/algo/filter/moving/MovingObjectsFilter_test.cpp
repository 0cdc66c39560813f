/*
 * Checks the filter on a simulated room that three stations scan, and then the depth maps and
 * their stored form on their own. ScanRoom gives each station a patch with its position and
 * decides how many of them see a box in the middle; what one station saw and the others looked
 * through has to go. Expected results come from comparison with an untouched clone. The tests of
 * the maps use grids and points small enough to follow by hand, and the last one checks the byte
 * layout and the refusal of damaged records.
 */
#include "kyl/algo/filter/moving/MovingObjectsFilter.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/algo/filter/moving/ScanDepthMaps.h"
#include "kyl/testing/BoxScene.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Filter {
namespace {

using namespace Testing;
using enum MovingObjectsFilter::ExitCode;
using Details::ScannerDepthInfo;
using DepthMaps = Details::MovingObjectsFilter_internal;
constexpr double E = ScannerDepthInfo::EmptyCell;

// The box stands on the floor in the middle of the room and ends at 1.6, so every station has a
// free view past it or over it to the floor and walls behind.
const GBBox Room({0, 0, 0}, {8, 6, 3}), Box({3.5, 2.5, 0}, {4.5, 3.5, 1.6});
const GPointDouble Stations[] = {{2, 2, 1.5}, {6, 2, 1.4}, {6, 2, 2.1}};  // two above each other

// With n by n rays from each station. A last point, in the middle of the air, lies in no patch.
PointCloud ScanRoom(int n, int stationsThatSeeTheBox) {
    PointCloud cloud;
    for (int s = 0; s < 3; ++s) {
        // The first stations see the box: with 1 it is the one at (2, 2), and both at (6, 2) look
        // through its place.
        const BoxScene scene = s < stationsThatSeeTheBox ? BoxScene{Room, Box} : BoxScene{Room};
        cloud.NewPatch(s, &Stations[s], nullptr, nullptr);
        for (int i = 0; i < n * n; ++i) {
            // i / n is an integer division and gives the row from zenith to nadir, i % n the
            // column around. The halves aim at the middle of each cell, so no ray points exactly
            // at a pole or along the seam.
            const double polar = std::numbers::pi * (i / n + 0.5) / n,
                         azimuth = 2.0 * std::numbers::pi * (i % n + 0.5) / n;
            const GVector3 ray(std::sin(polar) * std::cos(azimuth), std::sin(polar) * std::sin(azimuth),
                               std::cos(polar));
            // Dereferenced without a test because the stations stand inside a closed room, where
            // every ray hits something.
            cloud.AddPoint(*CastRay(scene, Stations[s], ray));
        }
    }
    cloud.AddCloud(Clouds::From({{6, 4, 1}}));
    return cloud;
}

bool IsOnBox(const GPointDouble& p) { return DistanceFromBox(Box, p) < 1e-4; }
// Low on the box the floor lies close behind, so the others have seen hardly farther there and
// such points may stay. They are left out of the count.
std::size_t CountOnUpperBox(const PointCloud& cloud) {
    return Clouds::PointsOf(cloud, [](const GPointDouble& p) { return IsOnBox(p) && p.z > 0.3; }).size();
}

TEST(MovingObjectsFilter, RemovesTheBoxThatOneStationSawAndNothingElse) {
    const PointCloud whole = ScanRoom(130, 1);
    MovingObjectsFilter::InOut inOut{whole.Clone()};
    // Switched off first, so that the last check of this test proves that the filter switches it
    // on.
    inOut.Cloud.Convert().AutoCompacts = false;
    // 100 cells against 130 rays around keep the map coarser than the scan. With more cells than
    // rays, holes would appear and directions would cease to count.
    const auto [output, code] = MovingObjectsFilter::Compute({100, 0.05, true}, inOut);
    ASSERT_EQ(code, Success);
    EXPECT_LT(CountOnUpperBox(inOut.Cloud), 0.05 * CountOnUpperBox(whole));
    EXPECT_TRUE(std::ranges::all_of(Clouds::PointsOf(output.FilteredPoints), IsOnBox));
    ExpectDivided(whole.Convert(), inOut.Cloud.Convert(), output.FilteredPoints.Convert());
    EXPECT_TRUE(inOut.Cloud.Convert().AutoCompacts);
}

TEST(MovingObjectsFilter, FitsItsMapsToTheScans) {
    // A map of 1000 by 1000 has a million cells, but a station gives only 3,600 or 62,500 points
    // here. Most cells would be empty and the box would stay, so the filter has to choose a
    // smaller map by itself.
    for (const int n : {60, 250}) {  // both too coarse for the finest map
        const PointCloud whole = ScanRoom(n, 1);
        MovingObjectsFilter::InOut inOut{whole.Clone()};
        const auto [output, code] = MovingObjectsFilter::Compute({.FillFilteredPoints = true}, inOut);
        EXPECT_EQ(code, Success);
        EXPECT_LT(CountOnUpperBox(inOut.Cloud), 0.1 * CountOnUpperBox(whole));
        EXPECT_TRUE(std::ranges::all_of(Clouds::PointsOf(output.FilteredPoints), IsOnBox));
    }
}

TEST(MovingObjectsFilter, KeepsTheBoxThatAllSaw) {
    // With the box in all three scans no station has seen through its place, so not one point may
    // go.
    MovingObjectsFilter::InOut inOut{ScanRoom(80, 3)};
    const auto [output, code] = MovingObjectsFilter::Compute({60, 0.05, true}, inOut);
    EXPECT_EQ(code, Success);
    EXPECT_EQ(output.FilteredPoints.GetPointCount(), 0u);
}

TEST(MovingObjectsFilter, LeavesTheCloudWholeWhenItFails) {
    const PointCloud room = ScanRoom(30, 1);
    // The added patch comes before those of the room. A null position makes it a patch without
    // one.
    const auto roomWithPatch = [&](const GPointDouble* position) {
        PointCloud cloud;
        cloud.NewPatch(9, position, &GVector3::ZDir, nullptr);
        cloud.AddPoint({1, 1, 1});
        cloud.AddCloud(room);
        return cloud;
    };
    PointCloud striped;
    striped.NewStripe(&Stations[0], &GVector3::ZDir, nullptr);
    striped.AddPoint({1, 1, 1});
    // Only 5e-6 from the first station, too near to count as a second position.
    const GPointDouble almost = Stations[0] + GVector3(5e-6, 0, 0);
    StoppingGauge atOnce, late(0.7);
    const HandledExceptions stops;
    // 65536 squared is 2^32, one more than 32 bits can hold, while 65535 squared still fits. Size
    // 0 succeeds but removes nothing, so it shares the checks for an unchanged cloud with the
    // failures. The stopped cases use a map that suits the scan, so there are points at stake.
    const struct {
        const char* Name;
        PointCloud Cloud;
        MovingObjectsFilter::Input Input;
        MovingObjectsFilter::ExitCode Expected;
    } cases[] = {
        {"empty", {}, {}, ScanPositionsUnavailable},
        {"no patch", Clouds::InCube(10, 1.0), {}, ScanPositionsUnavailable},
        {"a patch without a position", roomWithPatch(nullptr), {}, ScanPositionsUnavailable},
        {"positions all but equal", roomWithPatch(&almost), {}, InconsistentScanPositions},
        {"stripes only", striped, {}, InconsistentScanPositions},
        {"a map of one cell", room, {1}, ComputationFailed},
        {"a map beyond 32 bits", room, {65536}, ComputationFailed},
        {"stopped at once", room, {20, 0.05, true, &atOnce}, ComputationFailed},
        {"stopped late", room, {20, 0.05, true, &late}, ComputationFailed},
        {"no map", room, {0, 0.05, true}, Success},
    };
    for (const auto& [name, cloud, input, expected] : cases) {
        SCOPED_TRACE(name);
        MovingObjectsFilter::InOut inOut{cloud.Clone()};
        const auto [output, code] = MovingObjectsFilter::Compute(input, inOut);
        EXPECT_EQ(code, expected);
        EXPECT_EQ(inOut.Cloud.GetPointCount(), cloud.GetPointCount());
        EXPECT_TRUE(output.FilteredPoints.IsEmpty());
    }
}

TEST(MovingObjectsFilter, DividesHardCloudsThatTwoStationsSaw) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        PointCloud whole;
        // Both stations get the same points, so each has measured every place itself and none is
        // seen through. The count must stay the same whether the call succeeds or is refused.
        for (const int s : {0, 1}) {
            const GPointDouble station = c.At(0.5 * s, 0, 0);
            whole.NewPatch(s, &station, nullptr, nullptr);
            for (const GPointDouble& p : std::as_const(cloud)) whole.AddPoint(p);
        }
        MovingObjectsFilter::InOut inOut{whole.Clone()};
        const auto [output, code] = MovingObjectsFilter::Compute({4, 0.01 * c.size, true}, inOut);
        c.Succeeds(code == Success, {"empty"});
        EXPECT_EQ(inOut.Cloud.GetPointCount(), whole.GetPointCount());
    });
}

TEST(DepthMaps, FillLoneHolesAndTakeTheNearestAround) {
    // Rows run from zenith to nadir and columns around, with the last next to the first. The hole
    // in the corner therefore touches the 3 at the end of the second row and takes it as the
    // nearest depth around. The two holes at the bottom touch each other and stay.
    DepthMaps::DepthMap map{E, 9, 9, 9,  //
                            9, 9, 9, 3,  //
                            8, 9, 9, 9,  //
                            9, E, E, 9};
    // The map has 16 cells, so a size of 3 doesn't match and is refused.
    EXPECT_FALSE(DepthMaps::FillSmallHoles(map, 3));
    ASSERT_TRUE(DepthMaps::FillSmallHoles(map, 4));
    EXPECT_EQ(map, (DepthMaps::DepthMap{3, 9, 9, 9, 9, 9, 9, 3, 8, 9, 9, 9, 9, E, E, 9}));
    ASSERT_TRUE(DepthMaps::MinFiltering(map, 4));
    // Each cell takes the smallest depth among itself and its neighbours, across the seam too,
    // which brings 3 to the upper rows. An empty neighbour makes a cell empty, and that takes the
    // lower two.
    EXPECT_EQ(map, (DepthMaps::DepthMap{3, 3, 3, 3, 3, 3, 3, 3, E, E, E, E, E, E, E, E}));
    DepthMaps::DepthMap single{E};
    EXPECT_FALSE(DepthMaps::FillSmallHoles(single, 1));
}

TEST(DepthMaps, SeeThroughBeyondTheThresholdOnlyAndInTheirBundle) {
    // Three positions with room for two at a time make bundles of two and one, after which the
    // first comes round again.
    DepthMaps maps({{7, {0, 0, 0}}, {8, {4, 0, 0}}, {9, {50, 0, 0}}}, {8, 1.0}, 2);
    const auto held = [&] { return maps.IsScanPosInBundle(7) + maps.IsScanPosInBundle(8) + maps.IsScanPosInBundle(9); };
    EXPECT_EQ(held(), 2);
    maps.InitializeNextScanPosBundle();
    EXPECT_EQ(held(), 1);
    maps.InitializeNextScanPosBundle();
    EXPECT_EQ(held(), 2);

    // Which ids share a bundle isn't taken for granted, so the bundle is changed until 7 is in it;
    // points added for 7 need its map.
    if (!maps.IsScanPosInBundle(7)) maps.InitializeNextScanPosBundle();
    for (const GPointDouble& p : {GPointDouble(4, 0, 0), {-4, 0, 0}, {0, 0, -4}, {}})  // the seam, the pole, itself
        maps.AddPoint(7, p), maps.UpdateScanBoundingBox(7, p);
    // Needs the bounding boxes from the loop above. Position 8 at x = 4 lies on the box of scan 7,
    // position 9 at x = 50 far outside.
    maps.ComputeScanOverlap();
    // Scan 7 saw as far as 4 in this direction. 4 - 3 = 1.0 doesn't exceed the threshold of 1.0,
    // but 4 - 2.9 = 1.1 does, so the next point is seen through.
    EXPECT_TRUE(maps.IsPersistent(8, {3, 0, 0}));
    EXPECT_FALSE(maps.IsPersistent(8, {2.9, 0, 0}));
    EXPECT_FALSE(maps.IsPersistent(8, {-2.9, 0, 0}));
    // The same place as before, but scan 9 doesn't overlap scan 7, whose map therefore has no say.
    EXPECT_TRUE(maps.IsPersistent(9, {2.9, 0, 0}));
    EXPECT_THROW(maps.IsPersistent(1, {}), std::out_of_range);
    // With the next bundle the map of 7 is gone, and the point that it saw through counts as
    // persistent again. A caller has to combine the answers of all bundles.
    maps.InitializeNextScanPosBundle();
    EXPECT_TRUE(maps.IsPersistent(8, {2.9, 0, 0}));
}

TEST(ScannerDepthInfo, ComesBackFromAStreamUnlessThatIsDamaged) {
    const ScannerDepthInfo other({}, 2, false);
    ScannerDepthInfo scan({1, 2, 3}, 2, true);
    scan.DepthMap[1] = 5.0, scan.BoundingBox.Update(GPointDouble(4, 4, 4)), scan.OverlappingScans = {&other};
    MemoryStream stream;
    ASSERT_TRUE(other.Save(stream, {}) && scan.Save(stream, {{&other, 77}}));
    // The map adds 2 * 2 cells of 8 bytes and the one overlapping scan an id of 4 bytes, which
    // gives 118. The other scan has neither and takes 82, so the second record starts there.
    ASSERT_EQ(scan.GetSizeInFile(2), 82u + 32u + 4u);
    ASSERT_EQ(stream.Bytes.size(), 82u + 118u);
    const std::string record = stream.Bytes.substr(82);
    // The count of 4 cells starts at byte 25 and the cells fill 29 to 60. The count of overlapping
    // scans is at 110, followed by the id: M is 77. The lowest byte comes first in each.
    EXPECT_EQ(record.substr(25, 4) + record[61] + record.substr(110), std::string("\4\0\0\0\1\1\0\0\0M\0\0\0", 13));

    const ScannerDepthInfo::ScanMap scans{{77, &other}};
    for (const bool isInTwoSteps : {false, true}) {
        // Starts as a copy of the other scan, so that position, box, map and overlaps have to come
        // from the stream to match.
        ScannerDepthInfo back = other;
        stream.Position = 82;
        ASSERT_TRUE(isInTwoSteps ? back.LoadWithoutDepthMap(stream, scans) && back.DepthMap.empty() &&
                                       back.LoadDepthMap(stream, 82)
                                 : back.Load(stream, scans));
        EXPECT_TRUE(back.Position == scan.Position && back.BoundingBox == scan.BoundingBox);
        EXPECT_EQ(back.DepthMap, scan.DepthMap);
        EXPECT_EQ(back.OverlappingScans, scan.OverlappingScans);
    }

    const auto loads = [&](const std::string& bytes) {
        MemoryStream damaged(bytes);
        return ScannerDepthInfo(other).Load(damaged, scans);
    };
    // Each shorter piece of the record, the empty one included, has to be refused.
    for (std::size_t length = 0; length < record.size(); ++length) EXPECT_FALSE(loads(record.substr(0, length)));
    // Bytes 28 and 113 end the two counts, so 0xFF turns the 4 cells into 0xFF000004, far more
    // than the stream holds.
    for (const std::size_t place : {0, 28, 113})  // the version, and the highest bytes of the counts
        EXPECT_FALSE(loads(std::string(record).replace(place, 1, "\xFF")));
}

}  // namespace
}  // namespace kyl::Algo::Filter
