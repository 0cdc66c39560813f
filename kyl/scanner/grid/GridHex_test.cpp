/*
 * Checks the hexagonal grid and the code built on it: storage, lookup, merging, projection,
 * curvature, meshing, export to clouds, rasterizing and hole filling. Many cases start from a disc
 * of cells whose heights lie on a tilted plane. Linear interpolation reproduces a plane, so Slope
 * gives the expected height at any position, however the grid is moved or cut. Random motions,
 * holes and spikes add irregular input.
 */
#include "kyl/scanner/grid/GridHex.h"

#include <gtest/gtest.h>

#include <map>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/scanner/grid/HoleFiller.h"
#include "kyl/scanner/grid/ITriangleInterpolator_internal.h"
#include "kyl/scanner/grid/merge/GridStencil.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"

namespace kyl {
namespace {

using namespace Testing;
using MergeHexGrids::HexDisc;

double Slope(const GPointDouble& p) { return 0.3 * p.x - 0.2 * p.y + 1.0; }

// Cells of size 1 in the world's frame.
GridHex Disc(int radius, const std::function<double(const GPointDouble&)>& height = Slope) {
    GridHex grid({}, GVector3::XDir);
    // All cells get the same score. Its last entry, 7, is what GetMergeQuality returns.
    for (const GPoint2DIndex c : HexDisc(radius))
        *grid.GetOrCreate(c) = {{}, float(height(grid.CellPoint(c))), {255, 255, 0, 0, 7}, GridCellHex::Written};
    return grid;
}

int CellCount(const GridHex& grid) {
    int count = 0;
    grid.ForEach([&](GPoint2DIndex, const GridCellHex&) { ++count; });
    return count;
}

TEST(iS3_Grid, AgreesWithAMap) {
    Random random;
    iS3_Grid<int> grid;
    std::map<std::pair<int, int>, int> expected;
    for (int k = 1; k < 2000; ++k) {
        const GPoint2DIndex c{int(random.Gaussian(k / 100.0)) + 5, int(random.Gaussian(k / 20.0)) - 900};
        ASSERT_EQ(grid.Find(c) != nullptr, expected.contains({c.i, c.j}));
        expected[{c.i, c.j}] = *grid.GetOrCreate(c) = k;
        // Every fifth write is undone at once, so lookups also meet cells that existed and are
        // gone.
        if (k % 5 == 0) grid.Remove(c), expected.erase({c.i, c.j});
    }
    std::vector<std::pair<const std::pair<int, int>, int>> walked;
    grid.ForEach([&](GPoint2DIndex c, int value) { walked.push_back({{c.i, c.j}, value}); });
    // The comparison is in sequence: ForEach has to visit the cells by i and then by j, the order
    // of the map's keys.
    EXPECT_TRUE(std::ranges::equal(walked, expected));
}

TEST(GridHex, APointBelongsToTheNearestCentre) {
    Random random;
    const GridHex grid(random.Motion(10.0), {0.3, 0.4, 0.0});
    for (const GPointDouble& p : random.Points(500, -20.0, 20.0)) {
        const GPoint2DIndex c = grid.WorldPointToCell(p);
        // Comparing with the six neighbours is enough: in a hexagonal lattice the bisectors
        // towards them bound the cell, so no other centre can be closer.
        for (const GPoint2DIndex step : HexNeighbours)
            ASSERT_LE((grid.CellPoint(c) - p).SquareLength(), (grid.CellPoint(c + step) - p).SquareLength());
    }
    // The step (0.3, 0.4, 0) has length 0.5, the cell size. A hexagon of that width has its
    // corners 0.5 / sqrt(3), about 0.289, from its centre.
    for (const GVector3& corner : grid.hexCorners) EXPECT_NEAR(corner.Length(), 0.5 / std::sqrt(3.0), 1e-12);
}

TEST(GridHex, MergeWeighsAndSaturates) {
    GridCellHex cell{{}, 1.0f, {0, 0, 0, 0, 3}};
    // Heights are weighted by merge quality: (3 * 1 + 1 * 5) / 4 = 2.
    cell.Merge({{0, 0, 5}, {0, 0, 0, 0, 1}});
    EXPECT_EQ(cell.height, 2.0f);
    // The weights add up to 4 + 65533 = 65537, which must stop at 65535 instead of wrapping round
    // to 1.
    cell.Merge({{0, 0, 2}, {0, 0, 0, 0, 65533}});
    EXPECT_EQ(cell.score.GetMergeQuality(), 65535);
}

TEST(GridHex, ProjectsAlongItsAxisWhereverItIsMoved) {
    Random random;
    const Matrix3x4 motion = random.Motion(100.0);
    GridHex grid = Disc(4);
    grid.Transform(motion);
    PointWithScore foot;
    // The points are well inside the disc of radius 4, so each has its triangle. Their own z must
    // not matter: the foot has the plane's height at the same x and y.
    for (const GPointDouble& p : random.Points(200, -2.0, 2.0)) {
        ASSERT_EQ(grid.ProjectOn(motion * p, foot), 1);
        ExpectNear(foot.point, motion * GPointDouble(p.x, p.y, Slope(p)), 1e-6);
        EXPECT_EQ(foot.score.GetMergeQuality(), 7);
    }
    // Just beyond the rim, only a completed triangle reaches.
    const GPointDouble beyond(4.3, 0.1, 0.0);
    EXPECT_EQ(grid.ProjectOn(motion * beyond, foot), 0);
    // The same completed triangle is refused with a factor of 1 and accepted with 10. The foot
    // then lies outside it, on its extended plane, at 0.3 * 4.3 - 0.2 * 0.1 + 1 = 2.27.
    EXPECT_EQ(grid.ProjectOnBorder(motion * beyond, grid, foot, 1.0), 0);
    ASSERT_EQ(grid.ProjectOnBorder(motion * beyond, grid, foot, 10.0), 1);
    ExpectNear(foot.point, motion * GPointDouble(4.3, 0.1, Slope(beyond)), 1e-6);
}

TEST(GridHex, CurvatureScoresAreRadiiInCells) {
    using enum GridHex::CurvatureType;
    const auto scoreOf = [](GridHex grid, GridHex::CurvatureType type) {
        grid.ComputeCurvatureNew(type);
        return double(grid.Find({0, 0})->score.GetScore(CellScore::Curvature));
    };
    // The cap of a ball of radius 80, with its top at height 0. With cells of size 1 the score has
    // to come close to 80.
    const auto ball = [](const GPointDouble& p) { return std::sqrt(80.0 * 80.0 - p.x * p.x - p.y * p.y) - 80.0; };
    for (const GridHex::CurvatureType type : {Circle, Parabola, SmoothedCubic}) {
        EXPECT_NEAR(scoreOf(Disc(12, ball), type), 79.5, 1.6);
        // A level surface has no finite radius: Circle reports 0 for it, the other two the score
        // 255.
        EXPECT_EQ(scoreOf(Disc(6, [](auto&) { return 3.0; }), type), type == Circle ? 0 : 255);
    }

    GridHex grid = Disc(3, [](auto&) { return 0.0; });
    // Only two cells are given a normal. The one facing along the axis scores 255, the one turned
    // by 90 degrees scores low, and a cell whose normal was not set scores 0.
    grid.Find({0, 0})->normal.VectorSet(GVector3::ZDir);
    grid.Find({1, 0})->normal.VectorSet(GVector3::XDir);
    grid.ComputeCurvature();
    EXPECT_EQ(grid.Find({0, 0})->score.GetScore(CellScore::Curvature), 255);
    EXPECT_LT(grid.Find({1, 0})->score.GetScore(CellScore::Curvature), 100);
    EXPECT_EQ(grid.Find({2, 0})->score.GetScore(CellScore::Curvature), 0);
}

TEST(GridHex, MeshesAreLinkedWhateverIsMissing) {
    // The centre and its ring of six make six triangles. With a factor of 0 none is accepted, and
    // then the vertices have to go as well.
    EXPECT_EQ(Mesh(Disc(1).CreateGPoly({})).GetTriangleCount(), 6u);
    EXPECT_EQ(Mesh(Disc(1).CreateGPoly({.MaxTriangleFactor = 0.0})).GetVertexCount(), 0u);

    Random random;
    GridHex grid = Disc(12);
    for (const GPoint2DIndex c : HexDisc(12)) {
        // One draw decides for each cell, and the ranges don't overlap: excluded below 0.05,
        // raised to a spike above 0.95, removed between 0.4 and 0.6.
        const double lot = random.Number();
        if (lot < 0.05) grid.Find(c)->state = GridCellHex::Excluded;
        if (lot > 0.95) grid.Find(c)->height += 50.0f;
        if (lot > 0.4 && lot < 0.6) grid.Remove(c);
    }
    const Mesh all(grid.CreateGPoly({})), unpinched(grid.CreateGPoly({.SkipPinchedVertices = true}));
    for (const Mesh& mesh : {all, unpinched}) {
        ExpectSound(mesh);
        std::size_t unlinked = 0;
        // A null neighbour is right only on a free edge, so equal counts mean that no shared edge
        // was left unlinked.
        for (const Triangle* t : mesh.GetTriangles()) unlinked += std::size_t(std::ranges::count(t->Neighbor, nullptr));
        EXPECT_EQ(unlinked, CountFreeEdges(mesh));
    }
    EXPECT_LT(unpinched.GetTriangleCount(), all.GetTriangleCount());
}

TEST(GridHex, CloudsGetCellsAndQualities) {
    using enum GridHex::EToCloudMode;
    const auto valuesOf = [](GCloud& cloud) {
        std::vector<float> values;
        for (auto& value : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::WriteUntypedColor()))
            values.push_back(value.GetValueFloat());
        return values;
    };
    GridHex grid = Disc(1);
    grid.Find({1, 0})->state = GridCellHex::Excluded;
    GCloud corners, rated;
    grid.ToCloud(corners, Corners, true);
    // Six of the seven cells remain after one is excluded, with six corners each: 36 points.
    // Quality adds one point per cell.
    EXPECT_EQ(corners.GetNumber(), 36u);
    grid.ToCloud(rated, Quality, true);
    ASSERT_EQ(rated.GetNumber(), 6u);
    for (const float value : valuesOf(rated)) EXPECT_NEAR(value, 2.0 / 3.0, 1e-6);

    GCloud scan;
    // The first point falls in cell (0, 0). The second is far outside the disc of radius 1 and
    // must get NoValue, a number above 1e37.
    for (const double x : {0.2, 9.0}) scan.AddPointInMemory(GPointDouble(x, 0.0, 5.0));
    grid.SetQuality(scan);
    EXPECT_NEAR(valuesOf(scan)[0], 2.0 / 3.0, 1e-6);
    EXPECT_GT(valuesOf(scan)[1], 1e37);
}

// Also with corners and edges exactly on the centres, whichever way the strips turn.
TEST(ITriangleInterpolator, StripsSampleEachCentreOnce) {
    GridHex grid({}, GVector3::XDir);
    // With axes at right angles the centres lie on whole numbers, so the steps below can put
    // corners and edges exactly on them.
    grid.frame = SkewCoorSys({}, GVector3::XDir, GVector3::YDir);
    const std::pair<GVector3, GVector3> steps[] = {{{1, 0, 0}, {0, 1, 0}},
                                                   {{0, 0.5, 0}, {0.5, 0, 0}},
                                                   {{1, 1, 0}, {-1, 1, 0}},
                                                   {{1, -1, 0}, {2, 1, 0}},
                                                   {{0.7, 0.2, 0}, {0.1, -3.3, 0}}};
    for (const auto& [along, across] : steps) {
        iS3_Grid<int> hits;
        TriangleLambda rasterizer(grid, [&](const PointWithScore& sample, GPoint2DIndex c) {
            EXPECT_NEAR(sample.point.z, Slope(sample.point), 1e-9);
            return ++*hits.GetOrCreate(c) > 0;
        });
        const auto at = [&](int k, int row) {
            const GPointDouble p(k * along + row * across);
            return PointWithScore{{p.x, p.y, Slope(p)}, {}};
        };
        for (int row = -20; row < 20; ++row) {
            // Sets the first two corners. Each SetVertex then replaces the corner on its side and
            // closes one triangle, so a step of k makes two.
            rasterizer.StartStrip(at(-20, row), at(-20, row + 1));
            for (int k = -19; k <= 20; ++k) {
                for (const int side : {0, 1}) {
                    rasterizer.SetVertex(at(k, row + side), std::size_t(side));
                    rasterizer.Rasterize(false);
                }
            }
        }
        // With unit steps a centre is a corner of six triangles, and exactly one of them has to
        // claim it: 0 would be a hole, 2 a cell sampled twice.
        for (const GPoint2DIndex c : HexDisc(6))
            ASSERT_EQ(*hits.GetOrCreate(c), 1) << c.i << ' ' << c.j << ' ' << along.x;
    }
}

TEST(HoleFiller, FillsSmallClosedSmoothHoles) {
    // A hole of radius r is 2r + 1 cells wide: radius 2 fits a limit of 5.01 but not 4.0. The hole
    // at (7, -3) breaks through the rim of the disc, so it isn't closed. The last one lies on a
    // step of 50 in height.
    const struct {
        GPoint2DIndex Centre;
        int Radius;
        double MaxHoleSize;
        float Step;
        bool IsFilled;
    } cases[] = {{{0, 0}, 0, 1.01, 0, true}, {{0, 0}, 2, 5.01, 0, true}, {{0, 0}, 2, 4.0, 0, false},
                 {{1, 1}, 4, 99, 0, true},   {{7, -3}, 1, 99, 0, false}, {{0, 0}, 1, 99, 50, false}};
    for (const auto& c : cases) {
        GridHex grid = Disc(8);
        const int whole = CellCount(grid);
        grid.ForEach([&](GPoint2DIndex at, GridCellHex& cell) { cell.height += at.i > 0 ? c.Step : 0.0f; });
        for (const GPoint2DIndex step : HexDisc(c.Radius)) grid.Remove(c.Centre + step);
        const int before = CellCount(grid);
        HoleFiller(&grid, c.MaxHoleSize, 10.0).FillAll();
        // A refused hole must be left as it was, not partly filled.
        ASSERT_EQ(CellCount(grid), c.IsFilled ? whole : before) << c.Radius << ' ' << c.MaxHoleSize;
        if (!c.IsFilled) continue;
        grid.ForEach(
            [&](GPoint2DIndex at, GridCellHex& cell) { EXPECT_NEAR(cell.height, Slope(grid.CellPoint(at)), 1e-5); });
    }
}

TEST(HoleFiller, StaysInsideARaggedGrid) {
    Random random;
    for (const double missing : {0.1, 0.3, 0.5}) {
        GridHex grid = Disc(15);
        for (const GPoint2DIndex c : HexDisc(15))
            if (random.Number() < missing) grid.Remove(c);
        const int before = CellCount(grid);
        // With the size limit out of reach, filling still has to stop at the rim: the count may
        // not pass the 721 cells of the full disc.
        HoleFiller(&grid, 1e9, 10.0).FillAll();
        EXPECT_GT(CellCount(grid), before);
        EXPECT_LE(CellCount(grid), int(HexDisc(15).size()));
    }
}

}  // namespace
}  // namespace kyl
