/*
 * Scans simulated surfaces into tables and judges the meshes that come out by their error, area
 * and topology. Most tests build a pass of stripes or a tile, let Scan or Close finish the grid,
 * and compare the result with numbers that follow from the geometry. Points and stripes lie 0.25
 * apart unless a test sets another spacing, so n of them span (n - 1) / 4. An Euler number of 1
 * stands for a disc, and each hole in it takes away 1. The later tests cover the final mesh,
 * saving and loading, and damaged or extreme input.
 */
#include "kyl/scanner/grid/GridTable.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/Record.h"
#include "kyl/platform/File.h"
#include "kyl/scanner/grid/GridFinalize.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/SimulatedScanner.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/TempFolder.h"
#include "kyl/testing/Threads.h"

namespace kyl::Scanner {
namespace {

using namespace Testing;
using Stripes = std::vector<StripeData>;
constexpr GVector3 X = GVector3::XDir, Y = GVector3::YDir;

// Validation comes first, as the merge works on a finished grid. The next element added afterwards
// begins a new one.
void Close(IGridTable& table) {
    table.ValidateCurrentGrid(nullptr, nullptr);
    table.MergeCurrentGrid();
}

// One pass makes one grid, so the index of a pass is also that of its mesh in MeshesOf.
void Scan(IGridTable& table, const Stripes& pass) {
    for (const StripeData& stripe : pass) table.AddStripe(&stripe);
    Close(table);
}

// Asks for all grids, changed or not and still open or not, so that repeated calls see the same
// meshes.
std::vector<Mesh> MeshesOf(IGridTable& table) {
    std::vector<Mesh> meshes;
    EXPECT_EQ(table.GetAllPolys(meshes, false, false, nullptr), 0u);
    return meshes;
}

// Measures against the default surface of the scanner. Scans with a Height of their own need
// another measure.
double LargestError(const Mesh& mesh) {
    double largest = 0.0;
    for (const GPointDouble& p : VerticesOf(mesh)) largest = std::max(largest, SimulatedScanner().ErrorOf(p));
    return largest;
}

// Half the z of the cross product is the signed area of a triangle's shadow on the ground: 0.5 for
// (0,0), (1,0), (0,1), and -0.5 with two corners swapped.
double AreaFromAbove(const Mesh& mesh) {  // what faces down counts against it
    double area = 0.0;
    for (const Triangle* t : mesh.GetTriangles())
        area += 0.5 * Cross(t->Corner(1) - t->Corner(0), t->Corner(2) - t->Corner(0)).z;
    return area;
}

// The element is taken by value, so the caller's own stays where it is.
template <class Element>
Element Lifted(Element element, double height) {
    element.Transform(Matrix3x4({}, {0, 0, height}));
    return element;
}

// Two squares of 30 by 30, which cover 50 by 30.
Stripes FirstPass() { return SimulatedScanner().Pass({0, 0, 0}, X, 121, Y, 121); }
// Starts at x = 20 with its stripes running along Y, across those of the first pass. The two share
// a strip of 10 by 30: their areas add up to 1800, but together they cover 1500.
Stripes SecondPass(double noise = 0.0) { return SimulatedScanner{.Noise = noise}.Pass({20, 0, 0}, Y, 121, X, 121); }

// The grid is never closed here, so this also shows that an open one can be meshed.
TEST(GridTable, OnePassIsADiscOnTheSurface) {
    GridTable table(0.5);
    for (const StripeData& stripe : SimulatedScanner().Pass({0, 0, 0}, X, 120, Y, 200)) {
        ASSERT_EQ(table.IsCompatible(&stripe, 0.9), GridElementInsertion::Compatible);
        table.AddStripe(&stripe);
    }
    ASSERT_EQ(table.GetLastStripes().size(), 10u);
    // Of the 200 stripes only the last ten are kept, with the newest at the back. It lies at 199 *
    // 0.25 = 49.75.
    EXPECT_EQ(table.GetLastStripes().back()->Position.y, 49.75);
    const Mesh mesh = MeshesOf(table).at(0);
    ExpectSound(mesh);
    EXPECT_EQ(EulerNumber(mesh), 1);
    EXPECT_EQ(CountPinchedVertices(mesh), 0u);
    EXPECT_LT(LargestError(mesh), 0.005);
    EXPECT_NEAR(AreaFromAbove(mesh), 29.75 * 49.75, 50.0);
}

TEST(GridTable, RunsAreJoinedAroundGapsWhichMayBeFilled) {
    SimulatedScanner scanner{
        .IsGap = [](double x, double y) { return std::hypot(x - 6, y - 7) < 2 || std::hypot(x - 14, y - 8) < 1; }};
    // The gaps are 4 and 2 wide. A limit of 0 leaves both open, 3 closes the smaller one, and 6
    // closes both.
    for (const auto& [maxHoleSize, holes] : {std::pair(0.0, 2), {3.0, 1}, {6.0, 0}}) {
        GridOptions options;
        options.MaxHoleSize = maxHoleSize;
        GridTable table(0.5, options);
        Scan(table, scanner.Pass({0, 0, 0}, X, 80, Y, 60));
        const Mesh mesh = MeshesOf(table).at(0);
        EXPECT_EQ(EulerNumber(mesh), 1 - holes) << maxHoleSize;
        EXPECT_LT(LargestError(mesh), 0.06);
    }
}

// Points are 0.7 apart here. A limit of 0.6 is below that, so no two of them are joined and no
// cell arises, even with the ends filled; 0.8 joins them.
TEST(GridTable, OptionsLimitTheGapAndFillTheEnds) {
    const auto cellsOf = [](double maxHoleSize, bool fillsEnds) {
        GridOptions options;
        options.MaxHoleSize = maxHoleSize, options.FillStripeEnds = fillsEnds;
        GridTable table(0.5, options);
        Scan(table, SimulatedScanner{.Spacing = 0.7}.Pass({0, 0, 0}, X, 10, Y, 10));
        std::vector<PointCloud> clouds;
        table.GetAllValidClouds(clouds, nullptr);
        return clouds.at(0).Convert().GetNumber();
    };
    EXPECT_EQ(cellsOf(0.6, true), 0u);
    EXPECT_GT(cellsOf(0.8, false), 150u);
    EXPECT_GT(cellsOf(0.8, true), cellsOf(0.8, false));
}

TEST(GridTable, TellsWhatContinuesAGrid) {
    using enum GridElementInsertion;
    SimulatedScanner scanner;
    GridTable table(0.5);
    // The stripes lie at y = 0 to 1, so the last one is at 1, and the cases below are judged from
    // there.
    for (const StripeData& stripe : scanner.Pass({0, 0, 0}, X, 20, Y, 5)) table.AddStripe(&stripe);
    StripeData blind = scanner.Stripe({0, 2, 0}, X, 20);
    blind.HasDirection = false;
    StripeData against = scanner.Stripe({0, 2, 0}, X, 20);
    // Only the position moves back behind the last stripe, not the points, so the answer must come
    // from the position.
    against.Position.y = 0.0;
    const std::pair<StripeData, GridElementInsertion> cases[] = {{scanner.Stripe({0, 2, 0}, X, 20), Compatible},
                                                                 {scanner.Stripe({5, 2, 0}, -X, 20), Reversed},
                                                                 {scanner.Stripe({0, 1, 0}, X, 20), NoDisplacement},
                                                                 {scanner.Stripe({0, 2, 0}, X, 1), InvalidElement},
                                                                 {blind, InvalidOrientation},
                                                                 {against, Backward}};
    for (const auto& [stripe, answer] : cases) EXPECT_EQ(table.IsCompatible(&stripe, 0.9), answer);
    // The second of these runs the same way as the one just added and is refused all the same:
    // agreeing with the last stripe alone isn't enough.
    const StripeData turned = scanner.Stripe({0, 2, 0}, X + Y, 20), next = scanner.Stripe({0, 3, 0}, X + Y, 20);
    table.AddStripe(&turned);
    EXPECT_EQ(table.IsCompatible(&next, 0.9), DirectionChanged);

    // The table already holds stripes, so a tile is turned away both when asked about and when
    // added.
    const TileData tile = scanner.Tile({0, 0, 0}, X, 5, 5);
    EXPECT_EQ(table.IsCompatible(&tile, 0.9), WrongAcquisitionType);
    EXPECT_FALSE(table.AddTile(&tile));
}

TEST(GridTable, HandsOutOnlyWhatHasChanged) {
    SimulatedScanner scanner;
    GridTable table(0.5), other(0.5);
    // Gives one mark for each grid: a plus where a mesh was handed out, a minus where it came back
    // empty because nothing had changed since the last request.
    const auto changed = [&] {
        std::vector<Mesh> meshes;
        table.GetAllPolys(meshes, true, false, nullptr);
        std::string marks;
        for (const Mesh& mesh : meshes) marks += mesh.IsEmpty() ? '-' : '+';
        return marks;
    };
    Scan(table, scanner.Pass({0, 0, 0}, X, 60, Y, 20));
    Scan(table, scanner.Pass({50, 0, 0}, X, 60, Y, 20));
    EXPECT_EQ(changed(), "++");
    EXPECT_EQ(changed(), "--");
    // Reaches from x = 55 to 69.75 and so overlaps only the second grid. The merge during Transfer
    // changes that one, while the first stays as it was.
    Scan(other, scanner.Pass({55, 0, 0}, X, 60, Y, 20));
    table.Transfer(std::move(other));
    EXPECT_EQ(changed(), "-++");
    table.Transform(Matrix3x4({}, X));
    EXPECT_EQ(changed(), "+++");
    for (const StripeData& stripe : scanner.Pass({0, 50, 0}, X, 60, Y, 20)) table.AddStripe(&stripe);
    EXPECT_FALSE(table.AreGridsValid());
    // The open grid is handed out on each request. Both calls return the same text, so it doesn't
    // matter which of them runs first.
    EXPECT_EQ(changed() + changed(), "---+---+");
    std::vector<Mesh> finished;
    // The open grid is left out, so three of the four come back.
    EXPECT_EQ(table.GetAllValidPolys(finished, false, nullptr), 0u);
    EXPECT_EQ(finished.size(), 3u);
}

TEST(GridTable, TilesAverageTheirNoise) {
    SimulatedScanner scanner{
        .Noise = 0.05, .SpikeShare = 0.002, .IsGap = [](double x, double y) { return std::hypot(x - 7, y + 7) < 2; }};
    GridTable table(0.5);
    // Lies wholly inside the gap around (7, -7), so it has no valid point and must not leave an
    // empty grid behind.
    const TileData empty = scanner.Tile({7, -7, 0}, X, 3, 3);
    EXPECT_FALSE(table.AddTile(&empty));
    EXPECT_EQ(table.GetNumberOfGrids(), 0u);
    for (int k = 0; k < 10; ++k) {
        const TileData tile = scanner.Tile({0, 0, 0}, X, 60, 60);
        ASSERT_EQ(table.IsCompatible(&tile, 0.9), GridElementInsertion::Compatible);
        ASSERT_TRUE(table.AddTile(&tile));
    }
    const Mesh mesh = MeshesOf(table).at(0);
    double squares = 0.0;
    for (const GPointDouble& p : VerticesOf(mesh)) squares += std::pow(scanner.ErrorOf(p), 2);
    // Averaging ten tiles should bring noise of 0.05 down to about 0.05 / sqrt(10) = 0.016. The
    // limit leaves some room for the spikes.
    EXPECT_LT(std::sqrt(squares / mesh.GetVertexCount()), 0.025);
    // The gap remains as one hole. The area would be 14.75 squared, or 218, less about 13 for the
    // gap.
    EXPECT_EQ(EulerNumber(mesh), 0);
    EXPECT_GT(AreaFromAbove(mesh), 180.0);
}

TEST(GridTable, TilesAreSampledWhicheverWayTheirRowsRun) {
    TileData wall = SimulatedScanner{.Height = [](double, double) { return 0.0; }}.Tile({}, X, 41, 41);
    // Maps x to z, so the wall is seen edge-on from above. The test therefore measures the true
    // surface, 10 by 10, and not the area from above.
    wall.Transform(Matrix3x4({0, 0, -1, 0, 1, 0, 1, 0, 0}, {}));  // the rows stand upright
    GridTable table(0.5);
    EXPECT_TRUE(table.AddTile(&wall));
    EXPECT_NEAR(MeshesOf(table).at(0).Convert().GetSurface(), 100.0, 10.0);
}

TEST(GridTable, ATileWithGapsHangsNoCurtainOverAStep) {
    SimulatedScanner scanner{.Height = [](double x, double y) { return x + 0.3 * y < 5.0 ? 0.0 : 20.0; },
                             .IsGap = [](double x, double) { return x < 1.0; }};
    const TileData tile = scanner.Tile({}, X, 41, 41);
    GridTable table(0.5);
    ASSERT_TRUE(table.AddTile(&tile));
    // The two levels are at 0 and 20, both 10 away from the middle. A cell of a curtain between
    // them, at 5 for example, would give 5 and fail.
    table.GetGrid(0)->ForEach([&](GPoint2DIndex c, const GridCellHex&) {
        EXPECT_NEAR(std::abs(table.GetGrid(0)->CellPoint(c).z - 10.0), 10.0, 1e-4);
    });
}

TEST(GridTable, TheBackOfAnObjectContinuesNoGridOfItsFront) {
    SimulatedScanner scanner;
    GridTable stripes(0.5), tiles(0.5);
    for (const StripeData& stripe : scanner.Pass({}, X, 20, Y, 5)) stripes.AddStripe(&stripe);
    StripeData stripe = scanner.Stripe({0, 2, 0}, X, 20);
    TileData tile = scanner.Tile({}, X, 5, 5);
    tiles.AddTile(&tile);
    // The points and positions still fit the grids. Just the viewing direction is turned round, so
    // nothing else can explain the answer.
    stripe.Direction = tile.Direction = -GVector3::ZDir;
    EXPECT_EQ(stripes.IsCompatible(&stripe, 0.9), GridElementInsertion::DirectionChanged);
    EXPECT_EQ(tiles.IsCompatible(&tile, 0.9), GridElementInsertion::DirectionChanged);
}

// Transfer must bring along enough for the receiving table to accept more elements of the same
// kind.
TEST(GridTable, GoesOnWithTheTilesThatItTookOver) {
    const TileData tile = SimulatedScanner().Tile({}, X, 5, 5);
    GridTable table(0.5), other(0.5);
    other.AddTile(&tile);
    table.Transfer(std::move(other));
    EXPECT_TRUE(table.AddTile(&tile));
}

TEST(GridTable, FindsMisalignedElements) {
    using enum IsMisaligned::ExitCode;
    SimulatedScanner scanner;
    GridTable stripes(0.5), tiles(0.5);
    Scan(stripes, scanner.Pass({0, 0, 0}, X, 400, Y, 20));
    const TileData tile = scanner.Tile({0, 0, 0}, X, 40, 40);
    tiles.AddTile(&tile);
    // The only grid is still open, so there is nothing yet to compare the tile with.
    EXPECT_EQ(tiles.IsMisaligned(&tile, 0.2, 0.9).ExitCode, NoCompatibleGrid);
    Close(tiles);

    // With a tolerance of 0.2, a lift of 0.5 is off the grid but still near it, while 2.0 is
    // beyond the distance at which a grid counts at all.
    for (const auto& [lift, answer] : {std::pair(0.0, Aligned), {0.5, Misaligned}, {2.0, GridTooFar}}) {
        const StripeData liftedStripe = Lifted(scanner.Stripe({0, 2.1, 0}, X, 400), lift);
        const TileData liftedTile = Lifted(tile, lift);
        double distances[2];
        EXPECT_EQ(stripes.IsMisaligned(&liftedStripe, 0.2, 0.9, distances[0]), answer);
        EXPECT_EQ(tiles.IsMisaligned(&liftedTile, 0.2, 0.9, distances[1]), answer);
        // Misaligned points are all off by the lift itself, so the root mean square is 0.5. The
        // other answers carry no distance and give -1.
        for (const double distance : distances) EXPECT_NEAR(distance, answer == Misaligned ? 0.5 : -1.0, 0.005);
    }
    // The first lies beside the pass, which ends at y = 4.75. The second has 99 points, fewer than
    // the default MinNbPts.
    StripeData beside = scanner.Stripe({0, 30, 0}, X, 400), few = scanner.Stripe({0, 2, 0}, X, 99);
    EXPECT_EQ(stripes.IsMisaligned(&beside, 0.2, 0.9).ExitCode, NotOverlapping);
    EXPECT_EQ(stripes.IsMisaligned(&few, 0.2, 0.9).ExitCode, NotEnoughPoints);
    // Turned round, its direction has a cosine of -1 with the view axis, below the 0.9 asked for.
    beside.Direction = -beside.Direction;
    EXPECT_EQ(stripes.IsMisaligned(&beside, 0.2, 0.9).ExitCode, NoCompatibleGrid);
}

TEST(GridTable, ParallelLayersOfAFlatPartAreMerged) {
    SimulatedScanner scanner{.Height = [](double, double) { return 0.0; }, .Noise = 0.01};
    GridTable table(0.5);
    for (const double lift : {0.0, 0.3}) {
        Stripes pass = scanner.Pass({}, X, 121, Y, 121);
        for (StripeData& stripe : pass) stripe = Lifted(stripe, lift);
        Scan(table, pass);
    }
    const std::vector<Mesh> meshes = MeshesOf(table);
    // One layer alone covers 900, so the limit allows some overlap but not two whole layers.
    EXPECT_LT(AreaFromAbove(meshes[0]) + AreaFromAbove(meshes[1]), 1100.0);  // 1800 without a merge
}

// It neither decides what is a large triangle, nor where the grid lies.
TEST(GridTable, AWildPointSpoilsNoOther) {
    for (const double far : {1e5, 1e6, 1e30}) {
        SCOPED_TRACE(far);
        TileData tile = SimulatedScanner().Tile({}, X, 60, 60);
        TilePointGrid points = tile.GetGrid();
        points.Points[0] = TilePoint(GPointDouble(far, far, 0));
        tile.SetGrid(std::move(points));
        Stripes pass = SimulatedScanner().Pass({}, X, 60, Y, 60);
        // Puts wild points at the start of the first stripe, near the start and in the middle of
        // others, and at the end of one, as each place may be handled differently.
        pass[0].GetPoints()[0] = pass[20].GetPoints()[1] = pass[30].GetPoints()[30] =
            pass[40].GetPoints()[59] = {far, far, 0};
        GridTable tiles(0.5), stripes(0.5);
        tiles.AddTile(&tile);
        Scan(stripes, pass);
        for (GridTable* const table : {&tiles, &stripes})
            EXPECT_NEAR(AreaFromAbove(MeshesOf(*table).at(0)), 14.75 * 14.75, 15.0);
    }
}

TEST(GridTable, AMergeLeavesOneLayerThatMeetsAtTheSeam) {
    GridTable table(0.5);
    Scan(table, FirstPass());
    Stripes drifted = SecondPass();
    // Lifts the second pass by 0.2, so that the two disagree where they overlap.
    for (StripeData& stripe : drifted) stripe = Lifted(stripe, 0.2);
    Scan(table, drifted);
    const std::vector<Mesh> meshes = MeshesOf(table);
    EXPECT_NEAR(AreaFromAbove(meshes[0]) + AreaFromAbove(meshes[1]), 1540.0, 70.0);  // 1800 without a merge
    for (unsigned k = 0; k < 2; ++k) {
        int seamCells = 0;
        table.GetGrid(k)->ForEach([&](GPoint2DIndex c, const GridCellHex& cell) {
            if (cell.state != GridCellHex::Seam) return;
            ++seamCells;
            // The error is taken from the surface that was not lifted. A seam halfway between 0
            // and 0.2 is off by 0.1, whichever grid the cell belongs to.
            EXPECT_NEAR(SimulatedScanner().ErrorOf(table.GetGrid(k)->CellPoint(c)), 0.1, 0.02);
        });
        EXPECT_GT(seamCells, 100);
    }
}

// Rotates about the Y axis through the origin. The passes are shaped so that they land in the
// right place after the turn.
Stripes Turned(Stripes pass, double degrees) {
    Matrix3x4 turn;
    turn.InitRot({}, Y, degrees, 1);
    for (StripeData& stripe : pass) stripe.Transform(turn);
    return pass;
}

// All sweeps but the first see one side of the ridge, and end at its edge.
TEST(GridTable, EdgesStaySharpHoweverManySweepsEndThere) {
    // The ridge falls at 45 degrees on both sides of x = 0. A flat side turned by 45 degrees one
    // way or the other lies exactly on one of its slopes.
    SimulatedScanner ridge{.Height = [](double x, double) { return -std::abs(x); }},
        side{.Height = [](double, double) { return 0.0; }};
    GridTable table(0.5);
    Scan(table, ridge.Pass({-15, 0, 0}, Y, 101, X, 121));
    for (const double degrees : {-45.0, 45.0, -45.0, 45.0})
        Scan(table, Turned(side.Pass({degrees < 0 ? -15.0 : 0.0, 0, 0}, Y, 101, X, 61), degrees));
    for (const Mesh& mesh : MeshesOf(table))
        for (const GPointDouble& p : VerticesOf(mesh)) EXPECT_LT(ridge.ErrorOf(p), 0.3) << p.x << ' ' << p.y;
}

// The front below the top leans inwards, where it lies behind the top for who looks from above. A seam on it must not
// hold cells of the top.
TEST(GridTable, ASeamLeavesTheSurfaceBeforeItAlone) {
    // Turned by -90 degrees the second shape becomes the leaning front, and by -45 the third shows
    // the front and the top together.
    SimulatedScanner top{.Height = [](double, double) { return 0.0; }},
        front{.Height = [](double x, double) { return 0.2 * x; }},
        both{.Height = [](double x, double) { return x < 0.0 ? 1.5 * x : -x; }};
    GridTable table(0.5);
    Scan(table, top.Pass({}, Y, 101, X, 81));
    // Marks the first grid down, so that the later passes win where they cover the top.
    table.GetGrid(0)->ForEach([](GPoint2DIndex, GridCellHex& cell) { cell.score = {0, 100, 0, 0, 100}; });
    Scan(table, Turned(front.Pass({-10, 0, 0}, Y, 101, X, 41), -90.0));
    Scan(table, Turned(both.Pass({-5.6, 0, 0}, Y, 101, X, 79), -45.0));
    // The third pass covers the top as far as x = 19.7 and should take it over. Vertices of the
    // first grid may remain beyond x = 10, or near the two ends in y.
    for (const GPointDouble& p : VerticesOf(MeshesOf(table)[0]))  // the outline stays
        EXPECT_TRUE(p.x > 10.0 || std::abs(p.y - 12.5) > 6.0) << p.x << ' ' << p.y;
}

TEST(GridTable, BothSidesOfAThinSheetStay) {
    constexpr double Thickness = 0.8;  // less than MaxMergingDist
    // The waves are mirrored in y and negated, which the half turn below undoes: the back ends up
    // exactly 0.8 under the front and faces down.
    SimulatedScanner below{.Height = [](double x, double y) { return -SimulatedScanner::Waves(x, 30.0 - y); }};
    Stripes back = below.Pass({0, 0, 0}, X, 121, Y, 121);
    for (StripeData& stripe : back) stripe.Transform(Matrix3x4({1, 0, 0, 0, -1, 0, 0, 0, -1}, {0, 30, -Thickness}));
    GridTable table(0.5);
    Scan(table, FirstPass());
    Scan(table, back);
    const std::vector<Mesh> meshes = MeshesOf(table);
    EXPECT_NEAR(AreaFromAbove(meshes[0]), 870.0, 30.0);
    // Negative, because the back faces down. A merge of the two sides would have eaten into both
    // areas.
    EXPECT_NEAR(AreaFromAbove(meshes[1]), -870.0, 30.0);
    EXPECT_LT(LargestError(meshes[0]), 0.02);
    // Both sides survive in the final mesh, so the surface is nearly twice that of one side.
    EXPECT_NEAR(table.FinalizeMesh({}, {}, nullptr).Convert().GetSurface(), 1760.0, 60.0);
}

TEST(GridTable, ASliverMovesIntoTheNewGrid) {
    for (const int depth : {0, 1, 4}) {
        GridOptions options;
        options.TransferDepth = depth;
        GridTable table(0.5, options);
        // The older pass reaches 1.5 farther to the left, and is said to have been seen at a slant.
        Scan(table, SimulatedScanner().Pass({-1.5, 2, 0}, X, 50, Y, 50));
        table.GetGrid(0)->ForEach([](GPoint2DIndex, GridCellHex& cell) { cell.score = {0, 100, 0, 0, 100}; });
        Scan(table, SimulatedScanner().Pass({0, 0, 0}, Y, 70, X, 70));
        const std::vector<Mesh> meshes = MeshesOf(table);
        const double left = std::ranges::min(VerticesOf(meshes[1]), {}, &GPointDouble::x).x;
        // The sliver is 1.5 wide, which is three cells of 0.5. Only a depth of 4 reaches across
        // it: the new grid then extends to the left of -0.9, and the old one is left empty.
        EXPECT_EQ(left < -0.9, depth == 4) << depth;
        EXPECT_EQ(meshes[0].IsEmpty(), depth == 4) << depth;
        EXPECT_LT(LargestError(meshes[1]), 0.02);
    }
}

TEST(GridFinalize, TwoPassesBecomeOnePiece) {
    GridTable table(0.5);
    PointCloud cloud;
    for (const Stripes& pass : {FirstPass(), SecondPass(0.005)}) {
        Scan(table, pass);
        // Takes each second stripe into the cloud, so the cloud holds half of the measured points.
        for (std::size_t k = 0; k < pass.size(); k += 2)
            for (const GPointDouble& p : pass[k].GetPoints()) cloud.AddPoint(p);
    }
    using Treatment = FinalizeOptions::Treatment;
    for (const FinalizeOptions& options : {FinalizeOptions{.SkipReduction = true},
                                           {},
                                           {.FinalTreatment = Treatment::Smoothing, .MaxEdgeLengthFactor = 3},
                                           {.FinalTreatment = Treatment::Remeshing}}) {
        SCOPED_TRACE(options.FinalTreatment - options.SkipReduction);
        const Mesh mesh = table.FinalizeMesh(cloud, options, nullptr);
        ExpectSound(mesh);
        EXPECT_EQ(mesh.Convert().GetNumberOfPieces(true), 1);
        EXPECT_EQ(EulerNumber(mesh), 1);
        EXPECT_NEAR(AreaFromAbove(mesh), 1500.0, 60.0);  // up to a cell is lost along the outline
        EXPECT_LT(LargestError(mesh), 0.1);
        // Only the run without reduction keeps more than 10000 triangles.
        EXPECT_EQ(mesh.GetTriangleCount() > 10000, options.SkipReduction);
    }
    // A treatment that doesn't exist, and a minimum size that the piece can't reach, both give an
    // empty mesh rather than an error.
    EXPECT_TRUE(table.FinalizeMesh(cloud, {.SkipReduction = true, .FinalTreatment = 3}, nullptr).IsEmpty());
    EXPECT_TRUE(table.FinalizeMesh(cloud, {.MinTrianglesPerPiece = 100000}, nullptr).IsEmpty());
}

// The loop at the head of IGridTable.h; these stripes need neither a filter nor a MaxHoleSize.
TEST(GridFinalize, OneSweepRoundABendIsOnePiece) {
    SimulatedScanner flat{.Height = [](double, double) { return 20.0; }};
    GridTable table(0.5);
    // Turns by 0.75 degrees for each stripe, 180 degrees in all: half a cylinder of radius 20 and
    // length 19, whose surface is pi * 20 * 19.
    for (int i = 0; i <= 240; ++i) {
        StripeData stripe = flat.Stripe({}, Y, 77);
        Matrix3x4 turn;
        turn.InitRot({}, Y, 0.75 * i, 1);
        stripe.Transform(turn);
        if (table.IsCompatible(&stripe, 0.9) != GridElementInsertion::Compatible) {
            // Copies the stripes before the table is touched again: the pointers lead to its own,
            // which later stripes replace.
            Stripes last;
            for (const StripeData* const s : table.GetLastStripes()) last.push_back(*s);
            Close(table);
            // Repeats the last six stripes in the new grid so that it overlaps the old one and the
            // two can be joined. Taking the maximum first avoids an unsigned wrap: 10 stripes
            // start at 4, and 3 stripes start at 0.
            for (std::size_t i = std::max<std::size_t>(last.size(), 6) - 6; i < last.size(); ++i)
                table.AddStripe(&last[i]);
        }
        table.AddStripe(&stripe);
    }
    Close(table);
    EXPECT_GT(table.GetNumberOfGrids(), 4u);
    const Mesh mesh = table.FinalizeMesh({}, {}, nullptr);
    EXPECT_EQ(mesh.Convert().GetNumberOfPieces(true), 1);
    EXPECT_NEAR(mesh.Convert().GetSurface(), std::numbers::pi * 20.0 * 19.0, 70.0);
}

TEST(GridFinalize, SlantedPassesLeaveNoCrack) {
    for (const double angle : {0.42, 0.8}) {
        // Two unit vectors at right angles, so the second pass is a square of 30 centred on (35,
        // 15), slanted against the first.
        const GVector3 along(std::cos(angle), std::sin(angle), 0), motion(-along.y, along.x, 0);
        GridTable table(0.5);
        Scan(table, FirstPass());
        Scan(table,
             SimulatedScanner().Pass(GPointDouble(35, 15, 0) - 15.0 * (along + motion), along, 121, motion, 121));
        // A crack along the seam would count as a hole and lower the number below 1.
        EXPECT_EQ(EulerNumber(table.FinalizeMesh({}, {.SkipReduction = true}, nullptr)), 1) << angle;
    }
}

// From above, the two floors are neighbours in a grid, as the riser between them is hidden. The slanted sweep alone
// sees how all hang together.
TEST(GridFinalize, AStepIsWholeHoweverItIsSeenOtherwise) {
    constexpr double Floor = 15.0, Riser = 12.0;
    const double edge = Floor / std::numbers::sqrt2, top = edge + Riser / std::numbers::sqrt2;
    // Turned by -45 degrees, the three slopes become the lower floor from x = 0 to 15, the riser
    // at x = 15 up to 12, and the upper floor from 15 to 30.
    SimulatedScanner both{.Height = [&](double x, double) {
        return x < edge ? -x : x < top ? x - 2 * edge : 2 * top - 2 * edge - x;
    }};
    SimulatedScanner floors{.Height = [](double x, double) { return x < Floor ? 0.0 : Riser; }};
    SimulatedScanner riser{.Height = [](double, double) { return -Floor; }};
    const Stripes slanted = Turned(both.Pass({}, Y, 101, X, unsigned((top + edge) / both.Spacing)), -45.0);
    const Stripes fromAbove = floors.Pass({-0.01, 0, 0}, Y, 101, X, 120);
    // A plane at height -15 turned by -90 degrees stands upright at x = 15. Its 49 stripes span
    // the 12 of the riser.
    const Stripes fromTheFront = Turned(riser.Pass({}, Y, 101, X, 49), -90.0);

    // The slanted sweep comes first in one order and last in the other, as later passes are merged
    // into what is already there.
    for (const auto& passes : {std::vector{slanted, fromAbove}, {fromAbove, fromTheFront, slanted}})
        for (const int smoothing : {1, 5}) {
            SCOPED_TRACE(10 * passes.size() + smoothing);
            GridOptions options;
            options.SmoothingFactor = smoothing;
            GridTable table(0.8, options);
            for (const Stripes& pass : passes) Scan(table, pass);
            const Mesh mesh = table.FinalizeMesh({}, {.SkipReduction = true}, nullptr);
            EXPECT_EQ(EulerNumber(mesh), 1);
            EXPECT_EQ(mesh.Convert().GetNumberOfPieces(true), 1);
            // Unrolled, the step is 15 + 12 + 15 = 42 long and 25 wide, which makes 1050.
            EXPECT_NEAR(mesh.Convert().GetSurface(), 25.0 * (2 * Floor + Riser), 100.0);
        }
}

// Their rims lie up to a cell apart.
TEST(GridFinalize, PassesThatEndTogetherLeaveNoSlits) {
    for (const double width : {20.0, 21.0, 21.1}) {
        GridOptions options;
        options.SmoothingFactor = 1;
        GridTable table(0.8, options);
        for (const double slope : {-std::tan(std::numbers::pi / 6.0), 0.0}) {
            // Turned by 30 degrees, the sloped plate lies in the same plane as the flat one, but
            // its grid was seen at a slant.
            SimulatedScanner plate{.Height = [&](double x, double) { return -slope * x; }};
            // The stripes are counted so that both plates end at nearly the same place. For a
            // width of 20 the slanted one has 70 stripes and ends at 19.92, the flat one has 81
            // and ends at 20.
            const unsigned stripes = unsigned(width / std::hypot(1.0, slope) / plate.Spacing) + 1;
            Scan(table, Turned(plate.Pass({}, Y, 101, X, stripes), slope < 0.0 ? 30.0 : 0.0));
        }
        const Mesh mesh = table.FinalizeMesh({}, {}, nullptr);
        EXPECT_EQ(EulerNumber(mesh), 1) << width;
        EXPECT_NEAR(mesh.Convert().GetSurface(), 25.0 * width, 50.0) << width;
    }
}

// On some lattices, a strip of two cells has few triangles.
TEST(GridFinalize, AThinStripOutlivesLaterPasses) {
    // The strip is 1.6 high in y, about two cells of 0.8, and runs at a slope so that it crosses
    // the lattice differently along its length.
    SimulatedScanner strip{.Height = [](double, double) { return 0.0; },
                           .IsGap = [](double x, double y) { return std::abs(y - 15.0 - 0.3 * (x - 15.0)) > 0.8; }};
    GridTable table(0.8);
    double area = 0.0;
    for (int pass = 0; pass < 3; ++pass) {
        // Each pass is shifted a little, and the middle one swaps its directions, so that the
        // lattices don't coincide.
        Scan(table, strip.Pass({0.13 * pass, 0.07 * pass, 0}, pass == 1 ? Y : X, 120, pass == 1 ? X : Y, 120));
        // Stores the new area and yields the one before. After the first pass that is 0; from then
        // on a pass may cost at most 1 percent.
        const double former =
            std::exchange(area, table.FinalizeMesh({}, {.SkipReduction = true}, nullptr).Convert().GetSurface());
        EXPECT_GT(area, 0.99 * former) << pass;
    }
    EXPECT_GT(area, 10.0);
}

TEST(GridFinalize, ABallScannedFromSixSidesIsClosed) {
    constexpr double Radius = 10.0;
    SimulatedScanner scanner{
        .Height = [](double x, double y) { return std::sqrt(std::max(0.0, Radius * Radius - x * x - y * y)); },
        .IsGap = [](double x, double y) { return std::hypot(x, y) > 0.85 * Radius; }};
    Stripes pass = scanner.Pass({-Radius, -Radius, 0}, X, 81, Y, 81);
    // The outermost stripes miss the ball and hold fewer than two points, so they are dropped.
    std::erase_if(pass, [](const StripeData& stripe) { return stripe.GetPointCount() < 2; });
    GridTable table(0.5);
    for (const auto& [axis, degrees] : {std::pair(X, 0.0), {X, 90.0}, {X, 180.0}, {X, 270.0}, {Y, 90.0}, {Y, 270.0}}) {
        Matrix3x4 turn;
        turn.InitRot({}, axis, degrees, 1);
        Stripes turned = pass;
        for (StripeData& stripe : turned) stripe.Transform(turn);
        Scan(table, turned);
    }
    ExpectSolid(table.FinalizeMesh({}, {.SkipReduction = true}, nullptr));
}

TEST(GridFinalize, IsTheSameOnAnyThreadsAndCanBeStopped) {
    GridTable table(0.5);
    for (int k = 0; k < 4; ++k) Scan(table, SimulatedScanner().Pass({7.0 * k, 0, 0}, X, 50, Y, 30));
    const auto [one, eight] = OnOneAndEightThreads([&] { return CornersOf(table.FinalizeMesh({}, {}, nullptr)); });
    EXPECT_EQ(one, eight);
    const QuietLog quiet;
    StoppingGauge gauge(0.4);
    // The gauge breaks off partway, and the exception must come through to the caller rather than
    // turn into an empty mesh.
    EXPECT_THROW(table.FinalizeMesh({}, {}, &gauge), Exception::E_Escape);
}

TEST(GridFinalize, AFailedStitchLosesNothing) {
    GPolyhedron a = Shapes::Patch(3, 3, [](double u, double v) { return GPointDouble(u, v, 0); });
    // Overlaps the first patch with a shift of 0.7 and a distance of 0.1, which tolerances of 0
    // can't join.
    GPolyhedron b = Shapes::Patch(2, 2, [](double u, double v) { return GPointDouble(u + 0.7, v, 0.1); }), empty;
    Collection::TableSimpleOf<GPolyhedron> meshes;
    for (GPolyhedron* const mesh : {&empty, &a, &b}) meshes.Add(mesh);
    const GPolyhedron* const result = GridFinalize::Stitching(meshes, 0.0, 0.0, nullptr);
    // The patches have 18 and 8 triangles. All 26 must still be there, and the empty mesh at the
    // front must do no harm.
    EXPECT_EQ(result->Triangles.size(), 26u);
    ExpectSound(*result);
}

TEST(GridFinalize, FillsHolesUpToALength) {
    GridTable table(0.5);
    Scan(table, SimulatedScanner{.IsGap = [](double x, double y) { return std::hypot(x - 5, y - 5) < 1; }}.Pass(
                    {}, X, 40, Y, 40));
    Mesh mesh = MeshesOf(table).at(0);
    // The hole measures about 6.3 around, so 5 leaves it open and 15 closes it. The outer edge,
    // about 39 long, stays open with both.
    GridFinalize::FillHoles(mesh.Convert(), 5.0);
    EXPECT_EQ(EulerNumber(mesh), 0);
    GridFinalize::FillHoles(mesh.Convert(), 15.0);
    EXPECT_EQ(EulerNumber(mesh), 1);
}

TEST(GridTable, GoesOnAfterLoadingAsIfUnbroken) {
    GridOptions options;
    options.MaxMergingDist = 0.7;
    GridTable unbroken(0.5, options), fromFile, fromBuffer;
    Scan(unbroken, FirstPass());
    const TempFolder folder;
    const std::unique_ptr<IMemoryBuffer> buffer(IMemoryBuffer::Create());
    // Each call returns 0 or 1, so the sum is 0 only if both succeeded.
    ASSERT_EQ(unbroken.SaveToFile(folder / "table") + unbroken.SaveToBuffer(buffer.get()), 0);
    ASSERT_EQ(fromFile.LoadFromFile(folder / "table") + fromBuffer.LoadFromBuffer(buffer.get()), 0);
    // The unbroken table has to come first: the others are compared with its second mesh, which
    // exists only once it has had its own second pass.
    for (GridTable* const table : {&unbroken, &fromFile, &fromBuffer}) {
        Scan(*table, SecondPass(0.01));
        EXPECT_EQ(table->GetMaxMergingDist(), 0.7);
        for (std::size_t k = 0; k < 2; ++k)
            EXPECT_EQ(CornersOf(MeshesOf(*table).at(k)), CornersOf(MeshesOf(unbroken).at(k)));
    }

    // Loading in the middle of a pass begins a new grid.
    const Stripes pass = SecondPass();
    for (std::size_t k = 0; k < 20; ++k) {
        // The half-finished grid is dropped and only the first pass comes back. The ten stripes
        // that follow must open a grid of their own, not go into the one that is gone.
        if (k == 10) fromBuffer.LoadFromBuffer(buffer.get());
        fromBuffer.AddStripe(&pass[k]);
    }
    EXPECT_FALSE(MeshesOf(fromBuffer).at(1).IsEmpty());
}

TEST(GridTable, ANewTableGoesOnWithLoadedTiles) {
    const TempFolder folder;
    const TileData tile = SimulatedScanner().Tile({}, X, 60, 60), next = SimulatedScanner().Tile({10, 0, 0}, X, 60, 60);
    TileData nowhere = SimulatedScanner().Tile({}, X, 1, 1);  // which no file could hold
    TilePointGrid point(1, 1);
    point.Points[0] = {2e38f, 0.0f, 0.0f};
    nowhere.SetGrid(std::move(point));
    GridTable saved(0.5), table;
    for (const TileData* const each : std::array<const TileData*, 2>{&tile, &nowhere}) {
        saved.AddTile(each);
        Close(saved);
    }
    // The far point was added after the first grid had been closed, yet it opened none.
    EXPECT_EQ(saved.GetNumberOfGrids(), 1u);
    ASSERT_EQ(saved.SaveToFile(folder / "table"), 0);
    ASSERT_EQ(table.LoadFromFile(folder / "table"), 0);
    EXPECT_EQ(table.IsMisaligned(&tile, 0.2, 0.9).ExitCode, IsMisaligned::ExitCode::Aligned);
    // The file doesn't store the kind of element, so the loaded table takes tiles. Once it has
    // one, stripes are refused.
    EXPECT_NE(table.IsCompatible(&next, 0.9), GridElementInsertion::WrongAcquisitionType);
    EXPECT_TRUE(table.AddTile(&next));
    const StripeData stripe = SimulatedScanner().Stripe({}, X, 20);
    EXPECT_EQ(table.IsCompatible(&stripe, 0.9), GridElementInsertion::WrongAcquisitionType);
}

TEST(GridTable, ReadsRecordsOfVersion1) {
    const TempFolder folder;
    GridTable saved(0.5), table;
    Scan(saved, SimulatedScanner().Pass({}, X, 20, Y, 20));
    ASSERT_EQ(saved.SaveToFile(folder / "table"), 0);
    std::string bytes = ReadText(folder / "table");

    // The first grid follows the version, the count and its slot flag, 1 + 4 + 1 bytes. Its box
    // comes after 297 more, and the options fill the last 41.
    constexpr std::size_t GridAt = 6, BoxAt = GridAt + 297, OptionsSize = 41, FlagCount = 4;
    std::string box;
    // Collects the box in a string merely to learn how many bytes it takes in the file.
    IO::ReadWrite toBox(&box, nullptr, [](IO::ReadWrite& stream, const void* data, std::size_t size) {
        static_cast<std::string*>(stream.GetContext())->append(static_cast<const char*>(data), size);
        return size;
    });
    ASSERT_EQ(saved.GetGrid(0)->box.SaveBin(toBox), 0);
    // Four points, of which the reader uses the last two, (0, 0, -2) and (5, 5, 2). The 99s would
    // show if it took the wrong ones.
    const double corners[12] = {99, 99, 99, 99, 99, 99, 0, 0, -2, 5, 5, 2};
    // Must come before the flags grow, because the options are found by counting 41 bytes back
    // from the end.
    bytes[GridAt] = bytes[bytes.size() - OptionsSize] = 1;
    // The flags are 0, 1, 0 and 1. The 7s fill the unused bytes, 2, 1, 1 and 3 of them, so that a
    // misplaced read would be noticed.
    bytes.replace(bytes.size() - FlagCount, FlagCount, {0, 7, 7, 1, 7, 0, 7, 1, 7, 7, 7});
    bytes.replace(BoxAt, box.size(), reinterpret_cast<const char*>(corners), sizeof corners);
    WriteText(folder / "table", bytes);

    ASSERT_EQ(table.LoadFromFile(folder / "table"), 0);
    EXPECT_EQ(CornersOf(MeshesOf(table).at(0)), CornersOf(MeshesOf(saved).at(0)));
    EXPECT_TRUE(table.GetGrid(0)->box.Intersects(saved.GetGrid(0)->box));
    const GridOptions o = table.GetOptions();
    EXPECT_TRUE(!o.NoMergeOnTransfer && o.FillStripeEnds && !o.LimitGapToHoleSize && o.NoCurvature);
}

TEST(GridTable, AnEmptyOrForeignBufferChangesNothing) {
    GridTable table(0.5);
    Scan(table, SimulatedScanner().Pass({}, X, 20, Y, 20));
    const std::unique_ptr<IMemoryBuffer> empty(IMemoryBuffer::Create());
    IMemoryBuffer foreign;
    for (IMemoryBuffer* const buffer : std::array<IMemoryBuffer*, 3>{empty.get(), &foreign, nullptr}) {
        EXPECT_EQ(table.LoadFromBuffer(buffer), 1);
        EXPECT_EQ(table.GetNumberOfGrids(), 1u);
    }
}

TEST(GridTable, ADamagedFileChangesNothing) {
    const TempFolder folder;
    ASSERT_EQ(GridTable().SaveToFile(folder / "table"), 0);
    // An empty table takes 5 bytes for version and count, and 41 for the options.
    EXPECT_EQ(std::filesystem::file_size(folder / "table"), 46u);

    const TileData tile = SimulatedScanner().Tile({}, X, 4, 4);
    GridTable saved(0.5);
    saved.AddTile(&tile);
    ASSERT_EQ(saved.SaveToFile(folder / "table"), 0);
    ForEachDamage(folder / "table", [&](const std::string& path) {
        // The cell size differs from the 0.5 in the file, so a refused load that had changed
        // anything would show.
        GridTable table(0.25);
        table.AddTile(&tile);
        if (table.LoadFromFile(path) != 0) {
            // The tile's grid is still open, which proves that the failed load left it there.
            ASSERT_FALSE(table.AreGridsValid());
            ASSERT_EQ(table.GetGridCellSize(), 0.25);
        } else {
            // Some damage goes unnoticed, in a coordinate for example. The table must then still
            // work like any other.
            table.AddTile(&tile);
            Close(table);
            ASSERT_GE(table.GetNumberOfGrids(), 1u);
            ASSERT_NE(table.IsCompatible(&tile, 0.9), GridElementInsertion::WrongAcquisitionType);
        }
    });
}

TEST(GridTable, HardInputGivesASoundMesh) {
    OnHardClouds([](PointCloud& cloud, const HardCase&) {
        std::vector<GPointDouble> points;
        for (const GPointDouble& p : cloud)
            if (points.size() < 200) points.push_back(p);
        // The lower limit keeps the cell size above zero when the points coincide or none is
        // valid.
        double extent = 1e-3;
        for (const GPointDouble& p : points)
            if (p.IsValid() && points[0].IsValid()) extent = std::max(extent, (p - points[0]).Length());
        GridOptions options;
        options.MaxMergingDist = options.MaxHoleSize = extent / 5.0, options.TransferDepth = 2, options.MinNbPts = 1;
        GridTable stripes(extent / 15.0, options), tiles(extent / 15.0, options);
        // Takes the points in tens, and a rest of fewer than ten is left out. The same ten go into
        // a stripe and into a tile of 2 by 5.
        for (std::size_t first = 0; first + 10 <= points.size(); first += 10) {
            StripeData stripe = SimulatedScanner().Stripe({}, X, 10);
            std::copy_n(&points[first], 10, stripe.GetPoints().begin());
            stripes.IsMisaligned(&stripe, extent / 5.0, 0.9);
            stripes.AddStripe(&stripe);

            TileData tile = SimulatedScanner().Tile({}, X, 2, 5);
            TilePointGrid grid(2, 5);
            for (std::size_t i = 0; i < 10; ++i) grid.Points[i] = TilePoint(points[first + i]);
            tile.SetGrid(std::move(grid));
            tiles.IsMisaligned(&tile, extent / 5.0, 0.9);
            tiles.AddTile(&tile);
            // Closes the grids after each seventh group. With 200 points that happens twice and
            // the last six groups stay in an open grid, so both states are meshed below.
            if (first % 70 == 60) Close(stripes), Close(tiles);
        }
        for (GridTable* const table : {&stripes, &tiles}) {
            for (const Mesh& mesh : MeshesOf(*table)) ExpectSound(mesh);
            ExpectSound(table->FinalizeMesh(cloud, {.DoFillHoles = true}, nullptr));
        }
    });
}

}  // namespace
}  // namespace kyl::Scanner
