/*
 * Checks the cylindrical coordinates, the voxel grid and the border extractor on small synthetic
 * clouds whose geometry is known beforehand. A typical test scans a plate, converts the cloud for
 * an extractor, calls one stage of the search and compares the result with grid indices or
 * distances that can be worked out by hand. The tests share only constants and can run in any
 * order. Within a test the order often matters, as later calls use the path, normals or borders
 * that earlier ones left behind.
 */
#include "kyl/algo/extraction/border/BorderInCloudExtractor.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/OrientedClouds.h"
#include "kyl/testing/Plates.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Extraction::Details {
namespace {

using namespace Testing;
using Extractor = BorderInCloudExtractor;
using Index = Extractor::Index;
using std::numbers::pi;

// 31 by 31 points, row by row.
constexpr Plate Square{.Width = 30, .Height = 30, .Hole = 0.0, .Jitter = 0.1};
// Holds only for Square, whose width of 30 steps gives 31 points a row: the middle, At(15, 15), is
// 15 * 31 + 15 = 480. Changing the width means changing the 31 here and in the tests that divide
// by it.
constexpr Index At(Index column, Index row) { return row * 31 + column; }

// Reads the normals of a cloud again, after the test has set them.
struct Rereading : Extractor {
    using Extractor::Extractor;
    using Extractor::InitializeNormals;
};

TEST(CylindricCoords, FramesAndTheWayBack) {
    // The direction has length 2 on purpose: the frame must come out the same as for a unit
    // vector.
    const Axis alongX({1, 2, 3}, {2, 0, 0});
    ExpectNear(alongX.U, GVector3::YDir, 1e-15);
    ExpectNear(alongX.V, GVector3::ZDir, 1e-15);
    // This point is 4 along the axis and at no distance from it, so its angle is a matter of
    // convention: exactly a quarter turn. The next one is offset by -2 along U, which gives half a
    // turn.
    EXPECT_EQ(CylindricCoords({5, 2, 3}, alongX, 0).Angle, pi / 2.0);
    EXPECT_EQ(CylindricCoords({1, 0, 3}, alongX, 0).Angle, pi);

    Random random;
    Axis axes[3];
    const GPointDouble p = random.Point();
    const GVector3 along = random.Vector(), aside = random.Vector();
    axes[0].Initialize(p, along, true);
    axes[1].Initialize(p, along, false);
    axes[2].Initialize(p, along, aside);
    for (const Axis& axis : axes) {
        // U, V and the direction must form a right-handed frame whichever way the axis was
        // initialized; otherwise angles would run the other way round.
        ExpectNear(Cross(axis.U, axis.V), axis.Direction, 1e-12);
        for (const GPointDouble& p : random.Points(10)) ExpectNear(axis.ComputeCoord({p, axis, 0}), p, 1e-9);
    }

    const Axis up;
    // Points 1 and 2 coincide, and the set must keep one of them, the first given. The others
    // leave in the set's own order, 3, 1, 0, not in the order they were passed.
    const CylindricCoordsSet set(
        {{{2, 0, 0}, up, 0}, {{1, 1e-7, 0}, up, 1}, {{1, 1e-7, 0}, up, 2}, {{0, -1, 0}, up, 3}});
    ASSERT_EQ(set.size(), 3u);
    EXPECT_EQ(std::tuple(set[0].Index, set[1].Index, set[2].Index), std::tuple(3u, 1u, 0u));
}

TEST(VoxelsOnBorder, MarksTheEdgesOfAFlatCloud) {
    const Plate plate{.Width = 240, .Height = 120, .Hole = 25.0, .Jitter = 0.0};
    const PointCloud cloud = plate.Scan();
    const VoxelsOnBorder grid(cloud.Convert(), 20, 20, 20);
    EXPECT_FALSE(grid.IsPointInBorderVoxel(plate.At(75.0, 0.0)));
    // The two areas are the rim of the hole and the outline; a point of each is looked up below.
    ASSERT_EQ(grid.GetBorderAreas().size(), 2u);
    EXPECT_EQ(grid.GetBorderArea(plate.At(0.0, 26.0)), 0u);
    EXPECT_EQ(grid.GetBorderArea(plate.At(120.0, 60.0)), 1u);
    // Far outside the plate, which ends at -120, the key is 21 * 21 * 21 = 9261, with 21 being one
    // more than the 20 given for each axis.
    EXPECT_EQ(grid.ComputeKey(plate.At(-200.0, 0.0)), 21u * 21u * 21u);
    VoxelsOnBorder::Key around[27];
    // Key 0 is a corner voxel: of the 2 * 2 * 2 block around it, 7 remain without the voxel
    // itself.
    EXPECT_EQ(grid.Get26NeighborhoodKeys(0, around), 7);
}

TEST(BorderInCloudExtractor, FindsPointsAndNormalsInAnyUnit) {
    for (const double spacing : {0.001, 1000.0}) {
        const PointCloud cloud =
            Plate{.Width = 20, .Height = 20, .Hole = 0.0, .Bend = 30.0, .Spacing = spacing, .Jitter = 0.0}.Scan();
        const Extractor stored(cloud.Convert(), {}), walking(cloud.Convert(), {.StoreNormals = false});
        // One working unit is about one spacing of the points, whatever the unit of the cloud.
        // This is why the fixed offsets further down suit both spacings.
        EXPECT_NEAR(stored.GetDistanceFromWorkingScale(1.0) / spacing, 1.0, 0.3);
        // NoPoint() is also the number of points, so it serves as the loop's end here and as the
        // answer for nothing found below.
        for (Index i = 0; i < stored.NoPoint(); ++i) ExpectNear(stored.GetNormalAt(i), walking.GetNormalAt(i), 1e-3);
        // With 21 points a row, 220 = 10 * 21 + 10 is the middle of the plate.
        const GPointDouble point = stored.GetPointInWorkingScale(cloud.GetPoint(220));
        EXPECT_EQ(stored.GetNearestPointIndex(point + GVector3(0.0, 0.0, 0.2)), 220u);
        // An offset of 0.2 still finds the point and 0.6 does not, so the reach of the search lies
        // between the two, in working units.
        EXPECT_EQ(stored.GetNearestPointIndex(point + GVector3(0.0, 0.0, 0.6)), stored.NoPoint());
    }
}

TEST(BorderInCloudExtractor, AWrongAxisIsPermuted) {
    const PointCloud cloud = Plate{.Width = 4, .Height = 40, .Hole = 0.0}.Scan();
    const Extractor extractor(cloud.Convert(), {});
    for (const bool permute : {false, true}) {
        Extractor::CylindricNeighborhood around;
        // Point 102 = 20 * 5 + 2 is the middle of a strip 5 points wide. The Y axis given lies in
        // the strip, not across it, so the neighbours stretch up to 8 along the axis but only
        // about 2 away from it. Permuting must pick an axis for which the radius exceeds the
        // height.
        ASSERT_TRUE(extractor.GenerateCylindricNeighborhood(extractor.GetPoint(102), GVector3::YDir, 8.0, around,
                                                            permute, false, nullptr));
        EXPECT_EQ(around.MaxRadius > around.MaxAbsHeight, permute);
    }
}

TEST(BorderInCloudExtractor, TellsLayersApart) {
    const Clouds::Points lower = Clouds::PointsOf(Square.Scan());
    Clouds::Points upper = lower;
    // The upper layer comes second in the cloud, so At still gives indices in the lower one. The
    // height of 2 is well within the radius of 5 used below.
    for (GPointDouble& p : upper) p.z = 2.0;
    const PointCloud cloud = Clouds::From(lower, upper);
    // Distances stay in the unit of the cloud, so the radius of 5 can be compared directly with
    // the gap of 2.
    Rereading extractor(cloud.Convert(), {.WorkInMeanDistanceUnit = false});
    for (const double below : {1.0, -1.0}) {
        Clouds::WithNormals(cloud, [&](const GPointDouble& p) { return GVector3(0.0, 0.0, p.z > 1.0 ? 1.0 : below); });
        // The extractor was built before these normals were set and has to read them again in each
        // round.
        extractor.InitializeNormals(nullptr);
        Extractor::CylindricNeighborhood around, filtered;
        extractor.GenerateCylindricNeighborhood(At(15, 15), 5.0, around, false, false, nullptr);
        extractor.GenerateCylindricNeighborhood(At(15, 15), 5.0, filtered, false, true, nullptr);
        std::uint8_t count = 0;
        EXPECT_EQ(extractor.IsInMultiLayers(around, count),
                  below > 0.0 ? Extractor::eMultiLayers : Extractor::eMultiLayersOpposite);
        EXPECT_EQ(count, 2);
        // The filter drops neighbours whose normals oppose that of the centre. With the lower
        // layer facing down only that layer is left; with both facing up nothing is dropped and
        // two layers remain.
        EXPECT_EQ(extractor.IsInMultiLayers(filtered, count),
                  below > 0.0 ? Extractor::eMultiLayers : Extractor::eSingleLayer);
    }
}

TEST(BorderInCloudExtractor, ReportsAndImposesNormals) {
    const PointCloud cloud = Square.Scan();
    Rereading extractor(cloud.Convert(), {.UseNormalFilter = false, .WorkInMeanDistanceUnit = false});
    // No normals have been set on the cloud yet, and the repair answers false.
    EXPECT_FALSE(extractor.RepairNormals(nullptr, nullptr));
    const GPointDouble odd = cloud.GetPoint(At(15, 15));
    // Just one normal, in the middle, points against all others.
    Clouds::WithNormals(cloud, [&](const GPointDouble& p) { return GVector3(0.0, 0.0, p == odd ? -1.0 : 1.0); });
    extractor.InitializeNormals(nullptr);
    GCloud reported;
    EXPECT_TRUE(extractor.RepairNormals(&reported, nullptr));
    // The report must hold as many points as lie within five mean distances of the odd one, not
    // the whole cloud.
    EXPECT_EQ(reported.GetNumber(), extractor.GetNumberNeighbors(odd, 5.0 * extractor.GetMeanDistance()));

    // X lies in the plane of the plate, so a normal fitted to the points could never pass for the
    // imposed one.
    EXPECT_TRUE(extractor.RepairNormals(GVector3::XDir, nullptr));
    std::vector<std::unique_ptr<Multiline>> normals;
    extractor.GetAllNormals(normals, nullptr);
    ExpectNear(normals.at(At(15, 15))->GetLastPoint(), odd + GVector3::XDir * std::sqrt(2.0), 0.02);

    GCloud density(GCloud::FloatValue), agreement(GCloud::FloatValue);
    extractor.SegmentCloudPerLocalDensity(&density, &agreement, 0.001, nullptr);
    // Only 97 of the 961 points get a value, so the densities are those of a sample.
    EXPECT_EQ(density.GetNumber(), 97u);
    // Relies on the direction imposed above: with all normals alike, the agreement is 1
    // everywhere.
    for (const auto& value : Data::Cloud::CloudRange(agreement, Data::Cloud::Component::ReadUntypedColor()))
        EXPECT_NEAR(value.GetValueFloat(), 1.0, 1e-4);
}

TEST(BorderInCloudExtractor, GoesBackAndOnAlongTheEdge) {
    const PointCloud cloud = Square.Scan();
    Extractor extractor(cloud.Convert(), {});
    // The first three points lie on the bottom row; the last two are 8 and 12 rows inside.
    Extractor::Path path{At(2, 0), At(5, 0), At(8, 0), At(9, 8), At(10, 12)};  // astray after three
    const Extractor::IndexSet visited(path.begin(), path.end());
    Multiline line;
    // Line and path describe the same march and must stay equally long, as the calls below shorten
    // them together.
    for (const Index i : path) line.InsertBack(extractor.GetPoint(i), 0.0);
    const auto isAheadOnEdge = [](Index i) { return i % 31 > 8 && i / 31 <= 2; };

    // The two stray points must go from both line and path, and the point returned must lie
    // further along the edge, past column 8.
    EXPECT_TRUE(isAheadOnEdge(extractor.RemoveBadPoints(path.back(), &line, path, visited, path.front(), nullptr)));
    EXPECT_EQ(path.back(), At(8, 0));
    EXPECT_EQ(line.GetPointCount(), 3u);
    const Index landing = extractor.SeekPathToNextPointOnBorderAfterNoisyMultiLayer(&line, visited, nullptr);
    EXPECT_TRUE(landing == At(9, 0) || landing == At(8, 1) || landing == At(9, 1)) << landing;
    // Going back counted as no jump; only the landing did.
    EXPECT_EQ(extractor.m_MarchStatistics.NbJumps, 1);

    Extractor::CylindricNeighborhood around;
    Index current = At(8, 6);
    // Besides proving that the point, six rows inside, is off the border, this call fills the
    // neighbourhood that FindBorderSeed starts from.
    ASSERT_FALSE(extractor.IsOnBorder(current, false, false, &around));
    // The first argument is read and overwritten: it goes in as the inner point and comes out as
    // the seed.
    ASSERT_TRUE(extractor.FindBorderSeed(current, GVector3::XDir, At(30, 30), around, visited, true, nullptr));
    EXPECT_TRUE(isAheadOnEdge(current));

    Index alternative = extractor.NoPoint(), removed = 0;
    const Index other = extractor.MarchInOtherBranchFrom(false, false, At(5, 0), At(2, 0), alternative, &line, path,
                                                         visited, 30.0, nullptr);
    EXPECT_TRUE(!visited.contains(other) && extractor.IsOnBorder(other, false, false));
    EXPECT_EQ(alternative, At(5, 0));
    // Comes last because it leaves both line and path empty.
    EXPECT_FALSE(extractor.RemoveSubBranchFrom(At(8, 0), &line, path, removed));
    EXPECT_TRUE(line.IsEmpty() && path.empty());
}

TEST(BorderInCloudExtractor, FindsSeedsVoxelByVoxel) {
    const Plate plate{.Hole = 0.0, .Spacing = 0.01};
    const PointCloud cloud = plate.Scan();
    const Extractor extractor(cloud.Convert(), {});
    const VoxelsOnBorder& grid = extractor.GetVoxelsOnBorder();
    const auto keyOf = [&](Index i) { return grid.ComputeKey(extractor.GetPoint(i)); };
    // Rows have 91 points: 40 is on the first row, and the other point is in column 45 of row 35.
    const Index onEdge = 40, inside = 35 * 91 + 45;
    Index seed = extractor.NoPoint();
    EXPECT_FALSE(extractor.GetSeedInVoxel(extractor.GetPoint(inside), keyOf(inside), seed));
    ASSERT_TRUE(extractor.GetSeedInVoxel(extractor.GetPoint(onEdge), keyOf(onEdge), seed));
    EXPECT_EQ(keyOf(seed), keyOf(onEdge));
    EXPECT_LT(plate.FromOutline(cloud.GetPoint(seed)), 3.0);

    std::vector<Index> points;
    std::vector<std::vector<VoxelsOnBorder::Key>> faced;
    Extractor::IndexSet seen;
    // Points and faced voxels are passed on uncleared. Were the second call to add known points
    // again, points would outgrow seen and the check below would fail.
    for (int call = 0; call < 2; ++call)  // the second one has seen them all
        extractor.GetInterestingPointsOnBorderInVoxel(onEdge, points, faced, seen, nullptr);
    ASSERT_TRUE(seen.contains(onEdge) && points.size() == seen.size() && faced.size() == points.size());
    VoxelsOnBorder::Key around[27];
    const std::span neighbours(around, grid.Get26NeighborhoodKeys(keyOf(onEdge), around));
    for (std::size_t i = 0; i < points.size(); ++i) {
        EXPECT_EQ(keyOf(points[i]), keyOf(onEdge));
        EXPECT_FALSE(faced[i].empty());
        // A count of 1 shows that the faced voxel is a true neighbour of this one and not the
        // voxel itself.
        for (const auto key : faced[i]) EXPECT_EQ(std::ranges::count(neighbours, key), 1);
    }
}

TEST(BorderInCloudExtractor, TheSearchForASeedCanBeStopped) {
    // A sphere is closed and has no border, so no seed can end the search before the gauge does.
    const PointCloud sphere = Clouds::From(SurfacePoints::Sphere(1500));
    Extractor extractor(sphere.Convert(), {});
    StoppingGauge gauge;
    EXPECT_THROW(
        extractor.FollowBorder(nullptr, false, nullptr, 0.0, &gauge, nullptr, nullptr, nullptr, nullptr, -1.0, true),
        Exception::E_Escape);
}

TEST(BorderInCloudExtractor, LimitsDrawsAndKeepsItsBorders) {
    Plate plate = Square;
    // The side is now 30 * 10 = 300 and the whole outline about 1200, so a limit of 500 must leave
    // the border open.
    plate.Spacing = 10.0;
    const PointCloud cloud = plate.Scan();
    Extractor extractor(cloud.Convert(), {});
    std::vector<std::string> texts;
    const Extractor::DrawCallback draw = [&](GPointDouble p, unsigned, double, std::string text) {
        EXPECT_LT(plate.FromOutline(p), 2.0);
        texts.push_back(text);
    };
    const GPointDouble seed = extractor.GetPoint(0);
    const auto part =
        extractor.FollowBorder(&seed, false, &draw, 0.0, nullptr, nullptr, nullptr, nullptr, nullptr, 500.0, true);
    // Tested for null first, since the rest of the test reads the border through this pointer.
    ASSERT_TRUE(part && !part->IsClosed());
    EXPECT_TRUE(texts.at(0).starts_with("seed 0(radius : "));

    extractor.FollowBorder(nullptr, false, nullptr, 0.0, nullptr, nullptr, nullptr, nullptr, nullptr, -1.0, true);
    // The second walk adds its border to the first instead of replacing it.
    EXPECT_EQ(extractor.m_Borders.size(), 2u);
    // Read only after the second walk, to show that it left the earlier border as it was; the
    // range allowed is 500 to 650.
    EXPECT_NEAR(part->GetLength(), 575.0, 75.0);  // one step past the limit, and not scaled a second time
}

}  // namespace
}  // namespace kyl::Algo::Extraction::Details
