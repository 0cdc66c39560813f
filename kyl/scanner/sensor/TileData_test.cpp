/*
 * Checks tiles alone, on their way through binary records and through clouds, and the helpers that
 * make, fill, reduce and measure them. Inputs are plain grids with known coordinates, simulated
 * scans with noise and gaps, and hard clouds. Most results are compared with a value worked out by
 * hand or with a tile that went through the same motion by another path. Random motions are
 * seeded, so that a failure can be repeated.
 */
#include <gtest/gtest.h>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/GOrientedBBox.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/scanner/sensor/TileDataHelpers.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/SimulatedScanner.h"

namespace kyl::Scanner {
namespace {

using namespace Testing;
using namespace TileDataHelpers;

// Points at (column, -row, 0), all valid, with the identifier 4 that the record test looks for in
// the bytes.
TileData Basic(unsigned rows, unsigned columns) { return CreateBasicTile(GVector3::ZDir, {0, 0, 9}, rows, columns, 4); }
Matrix3x4 Lift(double height) { return Matrix3x4(Matrix3x3(), {0, 0, height}); }

TEST(TileData, ClippingKeepsThePointsWhoseImagesAreInFront) {
    const Matrix3x4 motion = Random(2).Motion(1.0);
    // Kept unmoved, so that the expected image of each point can be computed apart from Clip().
    const TileData whole = SimulatedScanner().Tile({-2, 2, 0}, GVector3::XDir, 16, 16);
    TileData tile = whole;
    tile.Clip(&motion, GVector3::XDir, {0.1, 0, 0});
    unsigned kept = 0;
    for (std::size_t i = 0; i < 256; ++i) {
        const GPointDouble image = motion * whole.GetPoints()[i].ToDouble();
        // The comparison is strict: a point exactly on the plane at x = 0.1 is lost.
        ASSERT_EQ(tile.GetPoints()[i].IsValid(), image.x > 0.1);
        if (image.x > 0.1) ++kept, ExpectNear(tile.GetPoints()[i].ToDouble(), image, 1e-6);
    }
    // Makes sure that the plane really cuts the tile; otherwise the loop would have tested one
    // outcome only.
    EXPECT_TRUE(kept > 0 && kept < 256);
    EXPECT_EQ(tile.GetValidCount(), kept);
    ExpectNear(tile.Position, motion * whole.Position);
}

// The points start at z = 0. At 9998 they are still valid, at 9999 no longer, and the way back
// down by 50 doesn't revive them, since invalid points aren't moved.
TEST(TileData, PointsThatAreMovedTooHighAreLost) {
    TileData tile = Basic(2, 3);
    Data::Primitive::GOrientedBBox box;
    tile.Transform(Lift(9998));
    EXPECT_TRUE(tile.ComputeBoundingBox(box));
    tile.Transform(Lift(1));
    tile.Transform(Lift(-50));
    EXPECT_EQ(tile.GetValidCount(), 0u);
    EXPECT_FALSE(tile.ComputeBoundingBox(box));
}

TEST(TileData, RecordsOfBothVersionsAreReadAndDamagedOnesRefused) {
    const TileData tile = Basic(2, 3);
    MemoryStream stream;
    ASSERT_EQ(tile.SaveBin(stream), 0);
    // 68 bytes come before the points, then 6 cells of three floats with 4 bytes each.
    ASSERT_EQ(stream.Bytes.size(), 68u + 6 * 12);
    // The version 2, then the identifier 4, 2 rows and 3 columns, each in 4 bytes with the lowest
    // first. The length is given because the zeros would end the string.
    EXPECT_EQ(stream.Bytes.substr(55, 13), std::string("\2\4\0\0\0\2\0\0\0\3\0\0\0", 13));
    for (const bool isOld : {false, true}) {
        // The old version has no identifier: one byte replaces the version and the 4 bytes after
        // it. The reader then keeps its own 77.
        MemoryStream source(isOld ? std::string(stream.Bytes).replace(55, 5, "\1") : stream.Bytes);
        TileData read(77, nullptr, nullptr);
        ASSERT_EQ(read.ReadBin(source), 0);
        EXPECT_TRUE(CheckSameTile(read, tile));
        EXPECT_EQ(read.Identifier, isOld ? 77u : 4u);
        EXPECT_EQ(read.GetValidCount(), 6u);
    }
    // An unknown version, and two sizes that are too large. In the second, 0x40000002 rows of 3
    // columns need a number of bytes whose low 32 bits are 72, just what the record holds.
    std::vector<std::string> damaged = {std::string(stream.Bytes).replace(55, 1, "\3"),
                                        std::string(stream.Bytes).replace(63, 1, "\x40"),  // wraps in 32 bits
                                        std::string(stream.Bytes).replace(60, 8, 8, '\xff')};
    // Cuts the record at each possible length, from nothing to one byte short.
    for (std::size_t size = 0; size < stream.Bytes.size(); ++size) damaged.push_back(stream.Bytes.substr(0, size));
    for (const std::string& bytes : damaged) {
        MemoryStream source(bytes);
        TileData read = Basic(1, 1);
        EXPECT_EQ(read.ReadBin(source), 1);
        // The single cell from before is still there, so a failed read didn't touch the grid.
        EXPECT_EQ(read.GetPoints().size(), 1u);
    }
}

TEST(TileDataHelpers, TilesSurviveACloudInTheGroupsOfTheirPatches) {
    SimulatedScanner scanner{.Noise = 0.01, .IsGap = [](double x, double y) { return std::hypot(x - 1, y + 1) < 0.6; }};
    PointCloud cloud;
    EXPECT_TRUE(ExtractTiles(cloud, nullptr).empty());
    std::vector<TileData> tiles;
    // Naming a patch twice in a row must not open a second group, hence the two groups expected
    // below.
    for (const std::size_t patch : {1, 1, 2, 2}) {
        tiles.push_back(scanner.Tile({0.1 * double(tiles.size()), 0, 0}, GVector3::XDir, 9, 12));
        tiles.back().Identifier = unsigned(patch);  // so two in a row have the same
        cloud.NewPatch(patch, nullptr, nullptr, nullptr);
        AddTileToCloud(tiles.back(), cloud);
        if (patch == 1) continue;
        cloud.Transform(Lift(3));  // so the last tile comes into a subset that has a frame
        // The tiles kept for comparison go along with the cloud. The first two are lifted twice,
        // as their points in the cloud are.
        for (TileData& tile : tiles) tile.Transform(Lift(3));
    }
    const auto groups = ExtractTiles(cloud, nullptr);
    ASSERT_EQ(groups.size(), 2u);
    for (std::size_t i = 0; i < 4; ++i) {
        // Two tiles for each patch: i = 3 is the second tile of the second group.
        const TileData& tile = groups[i / 2].at(i % 2);
        EXPECT_TRUE(CheckSameTile(tile, tiles[i])) << i;
        EXPECT_EQ(tile.Identifier, tiles[i].Identifier);
        EXPECT_EQ(tile.GetValidCount(), tiles[i].GetValidCount());
        // The gap must have cost some cells, or the test would say nothing about missing points.
        EXPECT_LT(tile.GetValidCount(), 9u * 12);
    }
    // Their scanners are 0.1 apart, which shows that the comparison can fail at all.
    EXPECT_FALSE(CheckSameTile(tiles[0], tiles[1]));
}

TEST(TileDataHelpers, HardInputSurvivesACloud) {
    Testing::OnHardClouds([](PointCloud& hard, const Testing::HardCase&) {
        TilePointGrid grid(20, 10);
        // At most 200 points fit the 20 rows of 10 columns. A smaller cloud leaves the remaining
        // cells invalid.
        for (std::size_t i = 0; i < std::min<std::size_t>(hard.GetPointCount(), 200); ++i)
            grid.Points[i] = TilePoint(hard.GetPoint(i));
        TileData tile(1, &GVector3::ZDir, nullptr);
        tile.SetGrid(std::move(grid));
        // Only has to get through such input; there is no expected answer.
        TileDataHelpers::IsTileRowValid(tile.GetRow(0), tile.Direction);
        PointCloud cloud;
        TileDataHelpers::AddTileToCloud(tile, cloud);
        ASSERT_EQ(cloud.GetPointCount(), tile.GetValidCount());
        // Without a valid point there is no tile to extract, and at(0) would throw.
        if (cloud.IsEmpty()) return;
        const TileData back = TileDataHelpers::ExtractTiles(cloud, nullptr).at(0).at(0);
        EXPECT_EQ(back.GetValidCount(), tile.GetValidCount());
        for (std::size_t i = 0; i < 200; ++i) {
            const GPointDouble p = tile.GetPoints()[i].ToDouble();
            // A tile's point is judged by its z alone, so x or y may still be unusable. Such
            // points can't be compared.
            if (!tile.GetPoints()[i].IsValid() || !p.IsValid()) continue;
            EXPECT_EQ(back.GetPoints()[i].ToDouble(), p);
        }
    });
}

TEST(TileDataHelpers, FillingSeesTheTopOfACubeAndReducingPicksCells) {
    TileData tile = Basic(5, 5);
    FillTile(tile, {0.1, 0.9, 5}, {0.35, 0, 0}, Shapes::Cube());
    // Column 1 is at 0.1 + 0.35 = 0.45 and row 2 at 0.9 - 0.7 = 0.2, on the top face at z = 1.
    ExpectNear(tile.GetGrid().At(2, 1).ToDouble(), {0.45, 0.2, 1}, 1e-6);
    ExpectNear(tile.GetGrid().At(2, 3).ToDouble(), {3, -2, 0});  // beside the cube

    // 5 / 2 is rounded down to 2 rows and 2 columns.
    const TileData half = ReduceTile(tile, 2.0);
    EXPECT_EQ(half.GetValidCount(), 4u);
    ExpectNear(half.GetGrid().At(1, 1).ToDouble(), {0.8, 0.2, 1}, 1e-6);
    ExpectNear(ReduceTile(tile, 0.5).GetGrid().At(9, 9).ToDouble(), {4, -4, 0});
    EXPECT_TRUE(ReduceTile(tile, 0.0).GetPoints().empty());
}

TEST(TileDataHelpers, RowsThatTurnBackAreNotValid) {
    // In the first case the backward step is one of 11 and the mean still points forward, so it is
    // found. In the third, trimming leaves one step each way, and their null mean can't reject.
    const std::pair<std::vector<float>, bool> cases[] = {{{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 9.5f}, false},
                                                         {{0, 1, 2, 3}, true},
                                                         {{0, 1, 2, 1.5f}, true},  // too few to tell
                                                         {{0}, true}};
    for (const auto& [places, isValid] : cases) {
        std::vector<TilePoint> row;
        // An invalid point follows each valid one, so the steps must reach across gaps.
        for (const float x : places) row.insert(row.end(), {{x, 0, 0}, {}});
        EXPECT_EQ(IsTileRowValid(row, GVector3::ZDir), isValid) << places.size();
    }
    const TilePoint points[] = {{0, 0, 5}, {3, 4, 9}, {3, 5, 0}};
    // The squares are 25 and 1, whose mean is 13; z doesn't count.
    EXPECT_EQ(ComputeAveragePointSquareDistance2D(points), 13.0);
}

}  // namespace
}  // namespace kyl::Scanner
