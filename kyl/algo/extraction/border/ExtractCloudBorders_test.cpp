/*
 * Checks the ways to extract cloud borders against plates whose outline and hole are known, and
 * then against input that should give no border or is hard to handle. Most tests scan a Plate into
 * a cloud, run an algorithm and hand the result to ExpectBorder, which measures it in spacings so
 * that one set of limits fits plates of every unit. Others compare a cloud with a mesh built over
 * the same plate, or look only at exit codes, flags and counts. An object for picks must be
 * initialized before its first Compute, and one test checks what happens otherwise.
 */
#include <gtest/gtest.h>

#include "kyl/algo/extraction/border/ExtractCloudBorderAutomatic.h"
#include "kyl/algo/extraction/border/ExtractCloudBordersAnalyser.h"
#include "kyl/algo/extraction/border/ExtractCloudBordersFromCorrespondingMeshBorders.h"
#include "kyl/algo/extraction/border/ExtractCloudBordersFromPoints.h"
#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Plates.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Automatic = ExtractCloudBorderAutomatic;
using Analyser = ExtractCloudBordersAnalyser;
using FromMesh = ExtractCloudBordersFromCorrespondingMeshBorders;
using FromPoints = ExtractCloudBordersFromPoints;

// Length alone would accept a line of the right size in the wrong place, and distance alone one
// that covers a part of the border, so both are checked. For a border 60 spacings long, lengths
// from 54 to 66 pass. The ASSERT leaves only this helper at the first stray point; the calling
// test goes on.
void ExpectBorder(const Multiline& line, const Plate& plate, bool isRim) {
    EXPECT_TRUE(line.IsClosed());
    EXPECT_NEAR(line.GetLength() / plate.Spacing / (isRim ? plate.RimLength() : plate.OutlineLength()), 1.0, 0.1);
    for (const GPointDouble& p : line) ASSERT_LT(isRim ? plate.FromRim(p) : plate.FromOutline(p), 2.0);
}

// Runs each plate through both ways in: picks must find the rim, and the automatic extraction,
// which gets no seed, must choose the outline although the plate has a hole too.
TEST(CloudBorders, OutlineAndRimOfAPlate) {
    const struct {
        const char* name;
        Plate plate;
        CloudBorderOptions options;
    } cases[] = {
        {"flat", {}, {.UseNormalFilter = true, .EnablePermutations = true}},
        {"bent until its normals turn over", {.Bend = 25.0, .Spacing = 0.001}, {.CorrectBorders = true}},
        {"in its own small unit", {.Bend = 80.0, .Spacing = 0.001}, {.WorkInMeanDistanceUnit = false}},
        {"exact grid, of short steps", {.Spacing = 50.0, .Jitter = 0.0}, {.HoleThreshold = 500.0}},
    };
    for (const auto& [name, plate, options] : cases) {
        SCOPED_TRACE(name);
        const PointCloud cloud = plate.Scan();
        FromPoints picks;
        ASSERT_EQ(picks.Initialize({.InputCloud = cloud, .Options = options}), FromPoints::Status::Ready);
        // The factors 0.8 and 0.6 put the pick at exactly this radius, since 0.64 + 0.36 = 1.
        // Neither pick is on the rim, one being 4 spacings outside it and the other 3 inside, so
        // the seed has to be moved there.
        for (const double radius : {plate.Hole + 4.0, plate.Hole - 3.0}) {  // on the plate, and in the hole
            const auto [rim, code] = picks.Compute({plate.At(radius * 0.8, radius * 0.6)});
            EXPECT_EQ(code, FromPoints::ExitCode::Success);
            ExpectBorder(rim.Border, plate, true);
        }
        const auto [outline, code] = Automatic::Compute({cloud.Convert(), nullptr, options});
        EXPECT_EQ(code, Automatic::ExitCode::Success);
        ExpectBorder(outline.Border, plate, false);
    }
}

// A rim walked round twice would be about 2 rim lengths long, so the limit of 1.4 tells it from a
// single round with some detours.
TEST(CloudBorders, ASmallHoleIsNotCircledTwice) {
    const Plate plate{.Width = 70, .Height = 70, .Hole = 7.0, .Jitter = 0.1};
    const PointCloud cloud = plate.Scan();
    FromPoints picks;
    picks.Initialize({cloud});
    int closed = 0;
    // The angles are whole radians, so the twelve picks fall at uneven places around the rim and
    // don't repeat.
    for (int angle = 0; angle < 12; ++angle) {
        const auto [rim, code] = picks.Compute({plate.At(7.0 * std::cos(angle), 7.0 * std::sin(angle))});
        EXPECT_LT(rim.Border.GetLength(), 1.4 * plate.RimLength()) << angle;
        closed += rim.Border.IsClosed();
    }
    // Not every pick has to come round, but if none did, the length limit above would be met by
    // mere fragments.
    EXPECT_GT(closed, 0);
}

// Both strips are narrower than the default threshold of 10 spacings, so the opposite edge is
// within reach all along the way. A line closed straight across at -15 would measure about 2 * 85
// + 2 * 4 = 178 spacings on the strip of height 4, against 408 for the whole outline.
TEST(CloudBorders, AStripIsNotClosedStraightAcross) {
    for (const int height : {4, 8}) {
        SCOPED_TRACE(height);
        const Plate strip{.Width = 200, .Height = height, .Hole = 0.0};
        const PointCloud cloud = strip.Scan();
        FromPoints picks;
        picks.Initialize({cloud});
        for (const double at : {-85.0, -15.0, 45.0}) {
            // Half the height puts the pick on a long edge, at different distances from the two
            // ends.
            const auto [outline, code] = picks.Compute({strip.At(at, height / 2.0)});
            EXPECT_EQ(code, FromPoints::ExitCode::Success);
            ExpectBorder(outline.Border, strip, false);
        }
    }
}

// A start close to a corner could lead to a border that closes without passing through it.
// ExpectBorder wouldn't notice by length: cutting off 4.5 spacings on both sides saves less than 3
// of about 320.
TEST(CloudBorders, GoToTheCornerBesideTheirStart) {
    const Plate plate{.Hole = 0.0, .Jitter = 0.0};
    const PointCloud cloud = plate.Scan();
    FromPoints picks;
    picks.Initialize({cloud});
    for (const double u : {-45.0, 45.0})
        for (const double v : {-35.0, 35.0}) {
            // 0.9 * 45 = 40.5, so the pick lies on the long edge, 4.5 spacings from the corner
            // that is checked below.
            const Multiline outline = picks.Compute({plate.At(u * 0.9, v)}).Output.Border;
            ExpectBorder(outline, plate, false);
            EXPECT_LT(Polylines::DistanceTo(outline, plate.At(u, v)), 2.0);
        }
}

// Seen without directions, the back's points lie right behind the hole and could pass for its
// filling. The scan directions, opposite on the two sides, tell them apart.
TEST(CloudBorders, TheBackOfAWallDoesNotHideAHoleInItsFront) {
    const Plate front, back{.Hole = 0.0};
    PointCloud cloud = front.Scan();
    // The back is 3 below the front, which is less than the default threshold of 10 spacings.
    for (const GPointDouble& p : Clouds::PointsOf(back.Scan())) cloud.AddPoint(p - GVector3(0.0, 0.0, 3.0));
    Collection::TableClusterOf<GVector3> towardsScanner;
    // One direction for each point, in the order of the cloud. The limit of -1.0 lies between the
    // front near 0 and the back near -3.
    for (const GPointDouble& p : Clouds::PointsOf(cloud)) towardsScanner.New(0.0, 0.0, p.z < -1.0 ? -1.0 : 1.0);
    cloud.Convert().SetScanDirForAllPoints(towardsScanner);
    FromPoints picks;
    picks.Initialize({cloud});
    const auto [rim, code] = picks.Compute({front.At(front.Hole + 4.0, 0.0)});
    EXPECT_EQ(code, FromPoints::ExitCode::Success);
    ExpectBorder(rim.Border, front, true);
}

// The mesh is moved by several times its own size, so the borders can be matched only after mesh
// and cloud have been brought together. Both it and the cloud also carry a point that doesn't
// belong to the plate.
TEST(CloudBorders, AFlatMeshElsewhereNamesBothBorders) {
    const Plate plate{.Spacing = 0.01, .Jitter = 0.1};
    // Maps the unit square of the patch onto the plate, 90 by 70 spacings around its centre. With
    // 45 by 35 cells, a cell is 2 spacings wide, so the mesh is coarser than the cloud.
    const auto place = [&](double u, double v) { return plate.At(90.0 * u - 45.0, 70.0 * v - 35.0); };
    const auto isHole = [&](const GPointDouble& p) { return std::hypot(p.x, p.y) < plate.Hole * plate.Spacing; };
    GPolyhedron moved = Shapes::Moved(Shapes::Without(Shapes::Patch(45, 35, place), isHole), {5.0, 6.0, 7.0});
    // No face uses this vertex. Counted in the mesh's box, it would stretch it to about a hundred
    // times the plate's width.
    moved.Vertices.RecordNewElm(new Data::Primitive::MeshVertex(90.0, 0.0, 0.0));  // as a deleted part leaves them
    const Mesh mesh(std::move(moved));
    auto [contours, found] = ExtractMeshAllFreeContour::Compute({mesh});
    ASSERT_EQ(contours.Contours.size(), 2u);
    // An empty seed must keep its place in the output: the third border is expected to be null,
    // and the first two unaffected.
    contours.Contours.emplace_back();
    PointCloud scan = plate.Scan();
    // At a spacing of 0.01 this single point is ten million spacings away, and both borders must
    // still be found.
    scan.AddPoint({1e5, 0.0, 0.0});

    // Without a value the default threshold applies; 0.0 has it derived from the mesh.
    for (const std::optional<double> threshold : {std::optional<double>(), std::optional(0.0)}) {
        const auto [output, code] =
            FromMesh::Compute({scan, contours.Contours, mesh, nullptr, {.HoleThreshold = threshold}});
        EXPECT_EQ(code, FromMesh::ExitCode::Success);
        // An ASSERT, because the lines below dereference the first two. The borders come in the
        // order of the contours, the outline first.
        ASSERT_TRUE(output.Borders.size() == 3 && output.Borders[0] && output.Borders[1] && !output.Borders[2]);
        ExpectBorder(*output.Borders[0], plate, false);
        ExpectBorder(*output.Borders[1], plate, true);
    }
}

// A hole of radius 3 is narrower than the default threshold of 10 spacings. The 0.0 below takes it
// from the mesh instead: for a round rim of radius 3 that is 0.8 * 3 = 2.4 spacings.
TEST(CloudBorders, AMeshTellsTheThresholdForANarrowHole) {
    const Plate plate{.Width = 70, .Height = 70, .Hole = 3.0, .Jitter = 0.1};
    const auto place = [&](double u, double v) { return plate.At(70.0 * u - 35.0, 70.0 * v - 35.0); };
    const auto isHole = [&](const GPointDouble& p) { return std::hypot(p.x, p.y) < plate.Hole * plate.Spacing; };
    const Mesh mesh(Shapes::Without(Shapes::Patch(70, 70, place), isHole));
    const auto [contours, found] = ExtractMeshAllFreeContour::Compute({mesh});
    const auto [output, code] =
        FromMesh::Compute({plate.Scan(), contours.Contours, mesh, nullptr, {.HoleThreshold = 0.0}});
    ASSERT_TRUE(output.Borders.size() == 2 && output.Borders[0] && output.Borders[1]);
    ExpectBorder(*output.Borders[0], plate, false);
    // A rim of only about 19 spacings changes its length noticeably with each point it passes
    // through, so 20 percent are allowed here where ExpectBorder allows 10.
    EXPECT_NEAR(output.Borders[1]->GetLength() / plate.Spacing / plate.RimLength(), 1.0, 0.2);
    for (const GPointDouble& p : *output.Borders[1]) ASSERT_LT(plate.FromRim(p), 2.0);
}

// The mesh has a hole of radius 5, but the cloud covers that place. The outline must be found, and
// the hole answered with null and not with some chance gap nearby.
TEST(CloudBorders, AMeshNamesNoGapBetweenScatteredPointsAsItsHole) {
    Random random;
    PointCloud cloud;
    // 4900 points on 70 by 70 make one per unit of area, as on a grid of spacing 1, but with
    // uneven gaps between them.
    for (int i = 0; i < 4900; ++i) cloud.AddPoint({random.Number(-35, 35), random.Number(-35, 35), 0});
    const auto place = [](double u, double v) { return GPointDouble(70 * u - 35, 70 * v - 35, 0); };
    const auto isHole = [](const GPointDouble& p) { return std::hypot(p.x, p.y) < 5.0; };
    const Mesh mesh(Shapes::Without(Shapes::Patch(70, 70, place), isHole));
    const auto [contours, found] = ExtractMeshAllFreeContour::Compute({mesh});
    const auto [output, code] = FromMesh::Compute({cloud, contours.Contours, mesh});
    ASSERT_EQ(output.Borders.size(), 2u);
    EXPECT_TRUE(output.Borders[0]);
    EXPECT_FALSE(output.Borders[1]);
}

TEST(CloudBorders, PicksThatGiveNoBorder) {
    const Plate plate{.Hole = 0.0};
    const PointCloud cloud = plate.Scan();
    FromPoints picks;
    EXPECT_EQ(picks.Compute({GPointDouble()}).ExitCode, FromPoints::ExitCode::NotInitialized);
    picks.Initialize({.InputCloud = cloud, .SnapSeedToBorder = false});
    // The place is 5 spacings beyond the edge at 45. Snapping would reach the border from there,
    // but it is switched off, and no point of the cloud is at the seed.
    EXPECT_EQ(picks.Compute({plate.At(50.0, 0.0)}).ExitCode, FromPoints::ExitCode::NoBorder);

    // The points come in rows of 91, so row 35 and column 45 give index 3230, the middle of the
    // plate.
    const std::uint64_t inside = 35 * 91 + 45;
    const auto [output, code] = picks.Compute({cloud.GetPoint(inside)});
    // A seed that is a point of the cloud but not on a border is itself reported as the place of
    // failure. PointsFlagged therefore doesn't promise a border.
    EXPECT_EQ(code, FromPoints::ExitCode::PointsFlagged);
    EXPECT_EQ(output.FlaggedPointIndexes, std::vector{inside});
    EXPECT_TRUE(output.Border.IsEmpty());
}

TEST(CloudBorders, TheAnalyserFindsTheEdges) {
    const Plate plate{.Width = 60, .Height = 50, .Hole = 14.0, .Spacing = 0.002};
    const PointCloud cloud = plate.Scan();
    auto [output, code] = Analyser::Compute({cloud.Convert()});
    ASSERT_EQ(code, Analyser::ExitCode::Success);
    // No point may be lost or counted twice. This has to come before the border cloud is moved out
    // below.
    EXPECT_EQ(output.BorderCloud.GetNumber() + output.InteriorCloud.GetNumber(), cloud.GetPointCount());
    const PointCloud border(std::move(output.BorderCloud));
    const auto isFar = [&](const GPointDouble& p) { return std::min(plate.FromOutline(p), plate.FromRim(p)) > 3.0; };
    // More than one point for each spacing of edge, so the marked points form a band and not a
    // thin line. Of these, at most one in a hundred may be further than 3 spacings from an edge.
    EXPECT_GT(border.GetPointCount(), plate.OutlineLength() + plate.RimLength());
    EXPECT_LE(Clouds::PointsOf(border, isFar).size(), border.GetPointCount() / 100);

    const auto [sample, sampled] = Analyser::Compute({cloud.Convert(), nullptr, {.TimeOutInMinutes = 0.008}});  // 750
    // A short time limit thins the cloud instead of failing: every third point is judged. The
    // division rounds up, as the first point counts, so 10 points would give 4.
    EXPECT_EQ(sample.BorderCloud.GetNumber() + sample.InteriorCloud.GetNumber(), (cloud.GetPointCount() + 2) / 3);
}

// Each neighbourhood holds 4,000 points, of which not all are looked at.
TEST(CloudBorders, TheAnalyserLooksAsFarAsItIsTold) {
    const Plate plate{.Width = 120, .Height = 100, .Hole = 0.0, .Spacing = 0.002};
    // A circle of radius 36 spacings covers about 4070 grid points, which is where the size of the
    // neighbourhoods comes from.
    const CloudBorderOptions options{.TimeOutInMinutes = 0.008, .HoleThreshold = 36.0 * plate.Spacing};
    auto [output, code] = Analyser::Compute({plate.Scan().Convert(), nullptr, options});
    const PointCloud border(std::move(output.BorderCloud)), interior(std::move(output.InteriorCloud));
    // The two counts make sure that the loops below have something to check. Without them, empty
    // clouds would pass.
    EXPECT_GT(border.GetPointCount(), 20u);
    EXPECT_GT(interior.GetPointCount(), 600u);
    for (const GPointDouble& p : border) EXPECT_LT(plate.FromOutline(p), 7.0);
    for (const GPointDouble& p : interior) EXPECT_GT(plate.FromOutline(p), 0.7);
}

TEST(CloudBorders, ASphereHasNone) {
    const PointCloud sphere = Clouds::From(SurfacePoints::Sphere(1500));
    EXPECT_EQ(Automatic::Compute({sphere.Convert()}).ExitCode, Automatic::ExitCode::NoBorder);
}

// Points and flags must be equal to the last digit and in the same order, so no result may depend
// on which thread finishes first.
TEST(CloudBorders, ARaggedScanGivesTheSameOnAnyThreads) {
    Random random;
    PointCloud cloud;
    for (int i = 0; i < 1200; ++i) cloud.AddPoint(random.Point({0.0, 0.0, 0.0}, {40.0, 30.0, 2.0}));
    for (const bool filter : {false, true}) {
        const auto [one, eight] = OnOneAndEightThreads([&] {
            const auto [output, code] = Automatic::Compute({cloud.Convert(), nullptr, {.UseNormalFilter = filter}});
            return std::pair(std::vector<GPointDouble>(output.Border.begin(), output.Border.end()),
                             output.FlaggedPointIndexes);
        });
        // Two empty borders would be equal as well, so this asks for a real one.
        EXPECT_GT(one.first.size(), 3u);
        EXPECT_EQ(one, eight);
    }
}

TEST(CloudBorders, TimeOutAndStop) {
    const PointCloud cloud = Plate{.Width = 30, .Height = 30, .Hole = 0.0}.Scan();
    // The limit is over before any work can be done. That counts as finding no border, whereas the
    // stop below ends as an error.
    EXPECT_EQ(Automatic::Compute({cloud.Convert(), nullptr, {.TimeOutInMinutes = 1e-15}}).ExitCode,
              Automatic::ExitCode::NoBorder);
    const HandledExceptions handled;
    StoppingGauge gauge(0.11);
    EXPECT_EQ(Automatic::Compute({cloud.Convert(), &gauge}).ExitCode, Automatic::ExitCode::UnexpectedError);
}

TEST(CloudBorders, HardInput) {
    const Mesh mesh(Shapes::Sheet(2, 2));
    const auto [contours, found] = ExtractMeshAllFreeContour::Compute({mesh});
    bool isOn = false;
    OnHardClouds([&](PointCloud& cloud, const HardCase& c) {
        // Must stay the first step: as it flips on each call, a cloud that comes twice in a row is
        // tried once with all these options and once with none.
        isOn = !isOn;  // each cloud comes twice
        const CloudBorderOptions options{.UseNormalFilter = isOn,
                                         .EnablePermutations = isOn,
                                         .StoreNormals = isOn,
                                         .WorkInMeanDistanceUnit = isOn,
                                         .CorrectBorders = isOn};
        const auto [automatic, code] = Automatic::Compute({cloud.Convert(), nullptr, options});
        EXPECT_TRUE(IsFinite(automatic.Border.Convert()));
        // Holds in both directions: an empty border has to come with NoBorder, and any other code
        // with a border.
        EXPECT_EQ(automatic.Border.IsEmpty(), code == Automatic::ExitCode::NoBorder);
        if (c.Is({"on a plane"})) {
            EXPECT_TRUE(automatic.Border.IsClosed());
        }

        c.Succeeds(Analyser::Compute({cloud.Convert(), nullptr, options}).ExitCode == Analyser::ExitCode::Success,
                   {"empty"});
        // The sheet has nothing to do with these clouds, so any answer will do as long as the run
        // ends in an orderly way.
        EXPECT_NE(FromMesh::Compute({cloud, contours.Contours, mesh, nullptr, options}).ExitCode,
                  FromMesh::ExitCode::UnexpectedError);

        FromPoints picks;
        ASSERT_EQ(picks.Initialize({.InputCloud = cloud, .Options = options}), FromPoints::Status::Ready);
        // A seed that is not a number has no nearest point to speak of, yet must end with an
        // ordinary code.
        for (const GPointDouble& seed : {c.At(1.0, 0.0, 0.0), GPointDouble(NAN, 0.0, 0.0)})
            EXPECT_NE(picks.Compute({seed}).ExitCode, FromPoints::ExitCode::UnexpectedError);
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
