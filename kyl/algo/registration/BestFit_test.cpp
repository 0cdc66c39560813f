/*
 * Exercises BestFit::Compute by building meshes, clouds and polylines whose true placement is
 * known, displacing them by a known motion and measuring how far the returned matrices leave them
 * from the truth. Most of the shapes sample one wavy surface, so that a mesh and clouds of
 * different seeds describe the same ground without sharing points. The later tests check locked
 * freedoms, exit codes, equal results on different numbers of threads, hard input and the progress
 * gauge. The last part turns to the form that works on tables of pointers, where components can be
 * prepared beforehand, and to the internal helpers that find partners, recognise curves and speed
 * up convergence.
 */
#include "kyl/algo/registration/BestFit.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/registration/BestFitAccelerator_internal.h"
#include "kyl/algo/registration/BestFitRecords_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/GaugeJudge.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Scans.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Registration {
namespace {

using namespace Testing;
using Approximation::MatrixFit;
using Code = BestFit::ExitCode;
using Components = std::vector<BestFit::Component>;

// The height stays within 1.1 of zero, since the amplitudes are 0.8 and 0.3. At (0, 0) it is 0.8 *
// sin(1), about 0.67. The two waves run in different directions, so the surface has slopes that
// hold a fit sideways as well as in height.
GPointDouble Hills(double x, double y) {
    return {x, y, 0.8 * std::sin(0.9 * x + 1.0) * std::cos(0.7 * y) + 0.3 * std::sin(1.1 * y + 0.4 * x)};
}

// Both over a square of side 10, unless told otherwise.
Mesh HillsMesh(int cells = 40) {
    // The parameters u and v run over the unit square. With the default of 40 cells a facet is
    // 0.25 wide, with 12 cells about 0.83, which makes the mesh a coarser copy of the hills.
    return Shapes::Patch(cells, cells, [](double u, double v) { return Hills(10.0 * u, 10.0 * v); });
}
// The seed fixes the cloud: equal seeds give equal points, different seeds other points of the
// same surface. Only x and y of the bounds matter, as Hills supplies the height. 12,000 points on
// the default square lie about 0.09 apart.
PointCloud HillsCloud(int count, unsigned seed, const GPointDouble& low = {}, const GPointDouble& high = {10, 10, 0}) {
    Random random(seed);
    PointCloud cloud;
    for (int i = 0; i < count; ++i) {
        const GPointDouble p = random.Point(low, high);
        cloud.AddPoint(Hills(p.x, p.y));
    }
    return cloud;
}

// The turn is about an oblique axis through the centre, so that it mixes all three rotations. The
// shift is added to the translation afterwards and is therefore not turned: the centre itself
// lands at centre + shift.
Matrix3x4 Nudge(double degrees, const GVector3& shift, const GPointDouble& centre = {5, 5, 0}) {
    Matrix3x4 motion;
    motion.InitRot(centre, GVector3(1, 2, 3), degrees, 1);
    motion.t += shift;
    return motion;
}

// A component that was moved by some motion must get the inverse of that motion back. The tests
// therefore measure output.Matrices[1] * off, which is close to the identity when the fit is
// right.
template <class Handle>
Handle Moved(Handle handle, const Matrix3x4& motion) {
    handle.Transform(motion);
    return handle;
}

// How far it leaves the corners of the hills from where they were.
double Miss(const Matrix3x4& motion) { return LargestMove(motion, {0, 0, -1}, {10, 10, 1}); }

TEST(BestFit, BringsEveryKindOfComponentBackInEitherOrderFromAnyPlacements) {
    // The curve winds within 4 of the middle (5, 5) and climbs and falls with the hills, so it is
    // curved in space and fits in one place only.
    const auto onTrack = [](double t) { return Hills(5.0 + 4.0 * std::sin(9.0 * t), 5.0 + 4.0 * std::cos(14.0 * t)); };
    const auto track = [&] { return Polylines::Curve(300, onTrack); };
    // The seed lets two clouds follow the same curve with different points. The scatter of up to
    // 0.01 along each axis makes a thin string of points rather than an exact line.
    const auto pointsAlongTrack = [&](unsigned seed = 5) {
        Random random(seed);
        PointCloud cloud;
        for (int i = 0; i < 5000; ++i) {
            const GPointDouble p = onTrack(random.Number());
            cloud.AddPoint(p + random.Vector(-0.01, 0.01));
        }
        return cloud;
    };
    // The components are built by functions, so that each case gets fresh ones which the loop may
    // transform. The tolerances depend on the pair: two copies of one polyline must meet within
    // 0.001, whereas a polyline on a scattered cloud is allowed 0.05.
    const struct {
        const char* name;
        std::function<Components()> make;
        double tolerance;
    } cases[] = {
        {"mesh, cloud",
         [] {
             return Components{HillsMesh(), HillsCloud(900, 1)};
         },
         0.01},
        {"cloud, mesh",
         [] {
             return Components{HillsCloud(900, 1), HillsMesh()};
         },
         0.01},
        {"clouds",
         [] {
             return Components{HillsCloud(12'000, 1), HillsCloud(12'000, 2)};
         },
         0.02},
        {"polyline, mesh",
         [&] {
             return Components{track(), HillsMesh()};
         },
         0.02},
        {"polyline, cloud",
         [&] {
             return Components{track(), HillsCloud(12'000, 1)};
         },
         0.05},
        {"polylines",
         [&] {
             return Components{track(), track()};
         },
         0.001},
        {"polyline, points along it",
         [&] {
             return Components{track(), pointsAlongTrack()};
         },
         0.003},
        {"points along a curve",
         [&] {
             return Components{pointsAlongTrack(), pointsAlongTrack(6)};
         },
         0.003},
        {"points along a polyline, polyline",
         [&] {
             return Components{pointsAlongTrack(), track()};
         },
         0.003},
    };
    // Each is stored in a frame of its own, far turned: normals must be compared in one frame.
    Random random(3);
    const Matrix3x4 frames[] = {random.Motion(20.0), random.Motion(20.0)};
    for (const auto& [name, make, tolerance] : cases) {
        SCOPED_TRACE(name);
        Components components = make();
        // Storing each component by the inverse of its frame means that frames[i] puts it back
        // onto the hills. The second start applies that frame first and the nudge after it, so the
        // error to be removed is the nudge alone.
        for (std::size_t i : {0u, 1u}) std::visit([&](auto& c) { c.Transform(frames[i].Inverse()); }, components[i]);
        const auto [output, code] =
            BestFit::Compute({.Components = components,
                              .MaxDistance = 0.5,
                              .Matrices = {frames[0], Nudge(1.5, {0.08, -0.05, 0.05}) * frames[1]}});
        ASSERT_EQ(code, Code::Success);
        // The first component is the reference in this mode, and its matrix must come back exactly
        // as it was given, without rounding.
        EXPECT_EQ(output.Matrices[0], frames[0]);
        EXPECT_LT(Miss(output.Matrices[1] * frames[1].Inverse()), tolerance);
        EXPECT_LT(output.RmsDeviation[1], 0.02);
        // The largest deviation was not asked for, so its list must stay empty rather than hold
        // zeros.
        EXPECT_TRUE(output.MaxDeviation.empty());
    }
}

// No MaxDistance is given, so the fit has to choose its own. Leaving the mesh where it is would
// fail: the shift alone moves the middle by sqrt(0.02² + 0.03²), about 0.036, and the limit is
// 0.02.
TEST(BestFit, SamplesAMeshThatMovesAtTheAutomaticScale) {
    const Matrix3x4 off = Nudge(0.3, {0.02, 0.0, 0.03});
    const Components components{HillsMesh(12), Moved(HillsMesh(12), off)};
    const auto [output, code] =
        BestFit::Compute({.Components = components, .Precision = BestFit::FitPrecision::Medium});
    ASSERT_EQ(code, Code::Success);
    EXPECT_LT(Miss(output.Matrices[1] * off), 0.02);
}

TEST(BestFit, FindsItsWayFromAfarWithinAWideReach) {
    // A turn of 20 degrees carries a corner some 7.1 from the centre by nearly 2.5, which is more
    // than the MaxDistance of 2.0. Such points meet wrong partners or none at first, and the fit
    // has to get nearer step by step.
    const Matrix3x4 off = Nudge(20.0, {0.4, -0.5, 0.5});
    for (const BestFit::Component& reference : Components{HillsCloud(12'000, 1), HillsMesh()}) {
        const Components components{reference, Moved(HillsCloud(12'000, 2), off)};
        const auto [output, code] = BestFit::Compute({.Components = components, .MaxDistance = 2.0});
        ASSERT_EQ(code, Code::Success);
        EXPECT_LT(Miss(output.Matrices[1] * off), 0.01);
    }
}

// Its points lie nearer to the other side than to their own.
TEST(BestFit, BringsAThinPlateBackFromTheStartThatItsAxesGive) {
    const GVector3 size(200, 120, 3);
    // The shift across the plate is 6.2, about twice its thickness of 3.
    const Matrix3x4 off = Nudge(10.0, {6, -5, 6.2}, {100, 60, 1.5});
    const Mesh plate = Shapes::Box(size);
    Random random(3);
    PointCloud scan;
    for (int i = 0; i < 60'000; ++i) {
        // A face is picked in proportion to its area, which keeps the density even over the box.
        // The shares are 24,000, 600 and 360, so a pick of 24,300 falls into the second range and
        // gives across = 1, a side of constant y. Fewer than 4 in 100 points lie on the narrow
        // sides.
        const double shares[] = {size.x * size.y, size.x * size.z, size.y * size.z};
        const double pick = random.Number(0.0, shares[0] + shares[1] + shares[2]);
        const unsigned across = pick < shares[0] ? 2 : pick < shares[0] + shares[1] ? 1 : 0;
        GPointDouble p = random.Point({}, GPointDouble() + size);
        // The random point is pressed onto one of the two opposite faces by overwriting the
        // coordinate across them.
        p[across] = random.Number() < 0.5 ? 0.0 : size[across];
        scan.AddPoint(off * p);
    }
    Matrix3x4 start;
    // The start comes from the axes of inertia of the two components, and the fit has to refine
    // it. A box also coincides with itself after half turns about its axes, but the final check
    // accepts only the inverse of off: a half turn would leave corners far away.
    ASSERT_EQ(MatrixFit::BestFitInertia(start, plate.Convert(), scan.Convert(), nullptr), 0);
    const auto [output, code] =
        BestFit::Compute({.Components = Components{plate, scan}, .MaxDistance = 10, .Matrices = {{}, start}});
    ASSERT_EQ(code, Code::Success);
    EXPECT_LT(LargestMove(output.Matrices[1] * off, {}, GPointDouble() + size), 0.1);
}

// The points of the table would find partners, too, if the plate slid aside. Nobody has scanned its narrow sides, but
// between the table and the top of a low plate the points may seem to slope.
TEST(BestFit, LeavesAPlateInItsPlaceOnItsTable) {
    // Cases that leave out points and voxel get 60,000 points and no density tree. A reach of 0 is
    // passed on as MaxDistance, and the fit must still find partners, so it has to settle the
    // distance itself.
    const struct {
        const char* name;
        double height, degrees, reach;
        int points = 60'000;
        double voxel = 0.0;  // of its density tree
    } cases[] = {{"level", 5, 0, 0},
                 {"level, within a wide reach", 5, 0, 8},
                 {"low and askew", 3, 50, 0},
                 {"askew, of few points", 5, 50, 0, 4'000},
                 {"high, of more points", 10, 0, 0, 10'000},
                 {"with a density tree", 5, 0, 0, 10'000, 2.0}};
    for (const auto& [name, height, degrees, reach, points, voxel] : cases) {
        SCOPED_TRACE(name);
        const GVector3 size(100, 60, height);
        Matrix3x4 turn;
        turn.InitRot(GPointDouble(), GVector3(1, 2, 3), degrees, 1);
        Random random(1);
        PointCloud scan;
        for (int i = 0; i < points; ++i) {
            const GPointDouble p = random.Point({-20, -20, 0}, {120, 80, 0});
            // The window measures 140 by 100 and the plate 100 by 60, so some 43 in 100 points are
            // lifted to the top of the plate and the others stay on the table. With 4,000 points
            // about 1,700 lie on the plate. No point is put on the sides, so nothing marks its
            // outline but the jump in height.
            const bool isOnPlate = p.x > 0 && p.x < size.x && p.y > 0 && p.y < size.y;
            scan.AddPoint(turn * GPointDouble(p.x, p.y, (isOnPlate ? height : 0.0) + random.Gaussian(0.02)));
        }
        // The tree is built after the last point is in, so that it covers the whole scan.
        if (voxel > 0.0) scan.CreateDensitySpaceTree(voxel, false, false);
        const Mesh plate = Moved(Mesh(Shapes::Box(size)), turn);
        const auto [output, code] = BestFit::Compute({.Components = Components{plate, scan}, .MaxDistance = reach});
        ASSERT_EQ(code, Code::Success);
        // The motion is expressed in the unturned axes of the plate. There the box from the origin
        // to its size encloses the plate exactly, whereas in the turned scene those corners would
        // lie elsewhere.
        EXPECT_LT(LargestMove(turn.Inverse() * output.Matrices[1] * turn, {}, GPointDouble() + size), 0.1);
    }
}

// What was scanned of the plate fits anywhere on it, but for a few points of its sides. The holder sticks out under it.
TEST(BestFit, LeavesTheScannedCornerOfAPlateInItsPlaceBesideItsHolder) {
    const Mesh plate = Shapes::Box({200, 200, 4});
    Random random(7);
    PointCloud scan;
    // The coordinate across the face is replaced by the height with a noise of up to 0.03, and the
    // other two are kept.
    const auto add = [&](GPointDouble p, unsigned across, double height) {
        p[across] = height + random.Number(-0.03, 0.03);
        scan.AddPoint(p);
    };
    // The two large faces get 1,800 points each, the sides at x = 0 and y = 0 only 30 each. Those
    // 60 are what holds the plate in its plane. The upper layer of the holder lies 3 below the
    // underside, closer than the plate is thick, and its points must not draw the plate down.
    for (int i = 0; i < 3600; ++i) add(random.Point({}, {100, 120, 0}), 2, i % 2 ? 4.0 : 0.0);
    for (int i = 0; i < 60; ++i) add(random.Point({}, {100, 120, 4}), i % 2, 0.0);
    for (int i = 0; i < 1200; ++i) add(random.Point({-20, -20, 0}, {130, 130, 0}), 2, i % 2 ? -3.0 : -15.0);
    const auto [output, code] = BestFit::Compute({.Components = Components{plate, scan}});
    ASSERT_EQ(code, Code::Success);
    EXPECT_LT(LargestMove(output.Matrices[1], {}, {100, 120, 4}), 0.1);
}

TEST(BestFit, CutsALargeCloudWhereTheMeshLiesOnIt) {
    Random random(5);
    // Mesh and cloud are stored in unrelated frames, so the region in which they overlap can be
    // found only after the given matrices have been applied.
    const Matrix3x4 meshFrame = random.Motion(30.0), cloudFrame = random.Motion(30.0);
    // Some 600 of the points lie over the mesh.
    const PointCloud cloud = HillsCloud(9'000, 1, {-15, -15, 0}, {25, 25, 0});
    const Components components{Moved(HillsMesh(), meshFrame.Inverse()), Moved(cloud, cloudFrame.Inverse())};
    const auto [output, code] = BestFit::Compute({.Components = components,
                                                  .MaxDistance = 0.3,
                                                  .ComputeMaxDeviationIndex = true,
                                                  .Matrices = {meshFrame, Nudge(1.0, {0.05, 0, 0.05}) * cloudFrame}});
    ASSERT_EQ(code, Code::Success);
    EXPECT_LT(Miss(output.Matrices[1] * cloudFrame.Inverse()), 0.01);
    // The points come in random order, so the index of the worst one in the whole cloud of 9,000
    // would be below this limit in little more than a quarter of cases.
    EXPECT_LT(output.MaxDeviationIndex[1], 2'500);  // counts in the part
}

TEST(BestFit, JoinsScansThatOverlapInPart) {
    // The scans share the strip from x = 4 to x = 7, three sevenths of each. The points beyond it
    // have no true counterpart, and they must not pull the scans onto each other.
    const PointCloud left = HillsCloud(20'000, 1, {0, 0, 0}, {7, 10, 0}),
                     right = HillsCloud(20'000, 2, {4, 0, 0}, {11, 10, 0});
    const Components components{left, right};
    const auto [output, code] = BestFit::Compute(
        {.Components = components, .MaxDistance = 0.8, .Matrices = {{}, Nudge(3.0, {0.3, -0.2, 0.3})}});
    ASSERT_EQ(code, Code::Success);
    EXPECT_LT(Miss(output.Matrices[1]), 0.004);
}

TEST(BestFit, PointsThatAreThereTwiceCountOnceInTheReference) {
    const PointCloud once = HillsCloud(5'000, 1);
    // A clone is extended, so that the original stays as it is for the second fit.
    PointCloud twice = once.Clone();
    twice.AddCloud(once);
    const auto fitOnto = [](const PointCloud& reference) {
        const Components components{reference, HillsCloud(5'000, 2)};
        const auto [output, code] = BestFit::Compute(
            {.Components = components, .MaxDistance = 0.8, .Matrices = {{}, Nudge(3.0, {0.3, -0.2, 0.3})}});
        // The exit code is not looked at here. If a failed fit returned no matrices, at() would
        // throw and the test would fail instead of reading beyond the end.
        return output.Matrices.at(1);
    };
    // This compares the two results with each other and not with the truth. Doubling the reference
    // may change nothing beyond rounding, although it doubles the number of points near any place.
    EXPECT_LT(Miss(fitOnto(twice) * fitOnto(once).Inverse()), 1e-9);
}

// The points nearest to a place all lie in one row, with their noise in a plane across the surface.
TEST(BestFit, JoinsScansInDenseRows) {
    for (const double noise : {0.006, 0.02}) {  // the latter hides the slopes from a dozen neighbours
        const auto scan = [&](unsigned seed) {
            Random random(seed);
            PointCloud cloud;
            // The rows lie 0.2 apart while their points follow at 0.02, ten times as close. The
            // first row starts at a random y, so the rows of the two scans do not coincide. A
            // dozen neighbours span about 0.24 of a single row and say little about the slope
            // across it.
            for (double y = random.Number(0.0, 0.2); y < 10.0; y += 0.2)
                for (double x = 0.0; x < 10.0; x += 0.02)
                    cloud.AddPoint(Hills(x, y) + GVector3(0, 0, random.Gaussian(noise)));
            return cloud;
        };
        const Components components{scan(3), scan(4)};
        const auto [output, code] = BestFit::Compute(
            {.Components = components, .MaxDistance = 0.5, .Matrices = {{}, Nudge(1.0, {0.0, 0.03, 0.04})}});
        ASSERT_EQ(code, Code::Success);
        EXPECT_LT(Miss(output.Matrices[1]), 0.01) << noise;
    }
}

// The rings lie up to a hundred times as far apart as the points on them.
TEST(BestFit, JoinsTurnsOfALaserThatSpinsInARoom) {
    const auto scan = [](const GPointDouble& scanner, unsigned seed) {
        const GPointDouble room(9, 6, 3);
        Random random(seed);
        PointCloud cloud;
        for (int ring = 0; ring < 16; ++ring)
            for (double around = 0.0; around < 6.28; around += 0.0005) {
                // The 16 rings are tilted from -0.5 to 0.4 radians, so the lower ones meet the
                // floor or the walls low down and the upper ones the walls or the ceiling.
                const double up = 0.06 * ring - 0.5;
                const GVector3 beam(std::cos(up) * std::cos(around), std::cos(up) * std::sin(around), std::sin(up));
                double range = 1e3;
                for (const unsigned a : {0u, 1u, 2u})
                    range = std::min(range, ((beam[a] > 0.0 ? room[a] : 0.0) - scanner[a]) / beam[a]);
                cloud.AddPoint(scanner + beam * (range + random.Gaussian(0.002)));
            }
        return cloud;
    };
    // The scanners stand about 4.2 apart, so their rings cross the walls and the floor along
    // different lines. What the scans have in common is the room, not the pattern of their points.
    const Components components{scan({2.3, 3.9, 1.6}, 1), scan({6.4, 3.1, 1.5}, 2)};
    const auto [output, code] = BestFit::Compute(
        {.Components = components, .MaxDistance = 0.3, .Matrices = {{}, Nudge(1.0, {0.0, 0.03, 0.04}, {4, 3, 1})}});
    ASSERT_EQ(code, Code::Success);
    EXPECT_LT(LargestMove(output.Matrices[1], {}, {9, 6, 3}), 0.004);
}

TEST(BestFit, JoinsScansOneOfWhichHasAPointFarAway) {
    PointCloud scan = HillsCloud(12'000, 2);
    // The box around this scan is 2,000 times as long as the hills. A scale or a grid derived from
    // that box would be far too coarse for the other 12,000 points.
    scan.AddPoint({20'000, 0, 0});
    const Components components{HillsCloud(12'000, 1), scan};
    const auto [output, code] = BestFit::Compute(
        {.Components = components, .MaxDistance = 0.5, .Matrices = {{}, Nudge(1.5, {0.08, -0.05, 0.05})}});
    ASSERT_EQ(code, Code::Success);
    EXPECT_LT(Miss(output.Matrices[1]), 0.02);
}

// The points nearest to a place lie on both sides.
TEST(BestFit, OneSideOfAThinSheetFitsOntoAScanOfBoth) {
    // The two sides are moved 0.07 up and down, so the sheet is 0.14 thick. With 6,000 points on
    // 100 units of area the spacing is about 0.13, and so a point's neighbours come from both
    // sides. The scanning direction is what tells them apart.
    const auto scanSide = [](double up, unsigned seed) {
        PointCloud scan = HillsCloud(6'000, seed);
        scan.Translate({0.0, 0.0, 0.07 * up});
        scan.Convert().SetScanningDirection({0.0, 0.0, up});
        return scan;
    };
    PointCloud both = scanSide(1.0, 1);
    both.AddCloud(scanSide(-1.0, 2));
    const Components components{both, scanSide(1.0, 3)};
    const auto [output, code] =
        BestFit::Compute({.Components = components, .MaxDistance = 0.5, .Matrices = {{}, Nudge(1.0, {0.1, 0, -0.1})}});
    ASSERT_EQ(code, Code::Success);
    // The limit is far below the thickness of 0.14, so a scan that settles on the wrong side, or
    // halfway between the two, fails.
    EXPECT_LT(Miss(output.Matrices.at(1)), 0.01);
}

// Both see the same side of the ground, though from opposite ways.
TEST(BestFit, LowScannersAtBothEndsShowOneGround) {
    const auto fit = [](bool areKnown) {
        PointCloud ground;
        // The values serve as seeds, too: x + 3 gives 1.9 and 4.1, which are cut to 1 and 4. The
        // directions lean nearly 48 degrees to opposite sides, so the angle between them is above
        // 90 degrees and their scalar product is negative. Comparing them with each other would
        // suggest two sides, although both point up from the ground.
        for (const double x : {-1.1, 1.1}) {
            PointCloud scan = HillsCloud(500, unsigned(x + 3.0));
            if (areKnown) scan.Convert().SetScanningDirection(GVector3(x, 0, 1).Normalized());
            ground.AddCloud(scan);
        }
        const Components components{ground, HillsCloud(500, 7)};
        return BestFit::Compute({.Components = components, .Matrices = {{}, Nudge(1.0, {0.1, 0, -0.1})}})
            .Output.Matrices.at(1);
    };
    // Knowing the directions must not change the result, as they add nothing about a ground that
    // was seen from one side.
    EXPECT_LT(Miss(fit(true) * fit(false).Inverse()), 1e-6);
}

// The reach is five times the thickness. Half of each cloud lies beyond the overlap, and nearest to the wrong side.
TEST(BestFit, JoinsPartsOfAThinShellInSpiteOfNoiseAndStrays) {
    const auto shell = [](unsigned seed, double fromX, double noise, double strays) {
        Random random(seed);
        PointCloud cloud;
        for (int i = 0; i < 30'000; ++i) {
            // The clouds start at x = 0 and x = 4 and are 8 wide, so they share the range from 4
            // to 8. Odd points lie 0.2 above even ones, which gives the shell its two layers.
            const GPointDouble at = random.Point({fromX, 0, 0}, {fromX + 8, 10, 0});
            GPointDouble p = Hills(at.x, at.y) + GVector3(0, 0, i % 2 ? 0.2 : 0.0);
            // The length is drawn in a statement of its own, since C++ does not fix the order in
            // which the operands of a product are evaluated. Two draws in one product could give
            // other clouds with another compiler.
            const double away = random.Number();
            if (random.Number() < strays) p += random.Direction() * away;
            cloud.AddPoint(p + random.Direction() * noise);
        }
        return cloud;
    };
    // Without noise the fit has to be nearly exact. With a noise of 0.01 and one stray in twenty
    // points, each up to 1 away, it may be off by 0.004, still far less than the thickness of 0.2.
    const struct { double noise, strays, tolerance; } cases[] = {{0.0, 0.0, 1e-4}, {0.01, 0.05, 4e-3}};
    for (const auto& [noise, strays, tolerance] : cases) {
        SCOPED_TRACE(noise);
        const Components components{shell(1, 0.0, noise, strays), shell(2, 4.0, noise, strays)};
        // The first start lifts the middle by 0.3, more than the shell is thick, so there the
        // lower layer begins above the upper one of the reference. The second only slides along
        // the surface, where the two layers give the least hint.
        for (const Matrix3x4& start : {Nudge(2.0, {0.2, -0.2, 0.3}), Nudge(0.0, {0.3, 0, 0})}) {
            const auto [output, code] =
                BestFit::Compute({.Components = components, .MaxDistance = 1.0, .Matrices = {{}, start}});
            ASSERT_EQ(code, Code::Success);
            EXPECT_LT(Miss(output.Matrices[1]), tolerance);
        }
    }
}

// Eight tenths of the points lie on faces along which the cloud has yet to slide.
TEST(BestFit, SlidesAlongPlanesThatFitAlready) {
    const Mesh block(Shapes::Box({20, 20, 4}));
    Random random(1);
    PointCloud cloud;
    for (int i = 0; i < 20'000; ++i) {
        const GPointDouble p = random.Point({0, 0, 0}, {20, 20, 4});
        // Of the 20,000 points, 2,000 lie on the face x = 0, 2,000 on y = 0, and the other 16,000
        // are split between bottom and top. The start is shifted only in x and y, so those 16,000
        // have no deviation from the beginning. The pull of the other 4,000 must not be drowned by
        // them, nor may the small average end the fit early.
        cloud.AddPoint(i % 10 == 0   ? GPointDouble(0, p.y, p.z)
                       : i % 10 == 1 ? GPointDouble(p.x, 0, p.z)
                                     : GPointDouble(p.x, p.y, i % 2 ? 4 : 0));
    }
    const Components components{block, cloud};
    const auto [output, code] =
        BestFit::Compute({.Components = components, .MaxDistance = 0.8, .Matrices = {{}, Nudge(0.0, {0.4, -0.3, 0})}});
    ASSERT_EQ(code, Code::Success);
    EXPECT_LT(Miss(output.Matrices[1]), 1e-6);
}

TEST(BestFit, FitsAllTogetherInChainsAndRings) {
    using Window = std::pair<GPointDouble, GPointDouble>;
    // Neighbours in the ring share a strip 4 wide, for instance a and b between x = 3 and x = 7.
    const Window a{{0, 0, 0}, {7, 7, 0}}, b{{3, 0, 0}, {10, 7, 0}}, c{{3, 3, 0}, {10, 10, 0}}, d{{0, 3, 0}, {7, 10, 0}};
    // The left and right windows overlap the middle one by 3.5 each and lie 5 apart, so they are
    // connected through it alone. The order in the list decides which of them is the fixed
    // reference.
    const Window left{{-4, 0, 0}, {2.5, 7, 0}}, right{{7.5, 0, 0}, {14, 7, 0}}, middle{{-1, 0, 0}, {11, 7, 0}};
    const std::pair<const char*, std::vector<Window>> cases[] = {
        {"ring", {a, b, c, d}},
        {"chain from its end", {left, middle, right}},
        {"chain from its middle", {middle, right, left}},
        {"chain whose first leaf is not the reference", {right, left, middle}},
    };
    for (const auto& [name, windows] : cases) {
        SCOPED_TRACE(name);
        Components components;
        std::vector<Matrix3x4> starts;
        for (const auto& [low, high] : windows) {
            // The sign alternates with the position, so the second and the third component begin
            // with opposite turns and do not share an error that would cancel between them.
            const double sign = starts.size() % 2 ? 1.0 : -1.0;
            components.push_back(HillsCloud(3'000, unsigned(starts.size() + 1), low, high));
            starts.push_back(starts.empty() ? Matrix3x4() : Nudge(sign, {0.05, 0.03 * sign, 0.08}));
        }
        const auto [output, code] = BestFit::Compute(
            {.Components = components, .MaxDistance = 0.3, .Mode = BestFit::FitMode::AllTogether, .Matrices = starts});
        ASSERT_EQ(code, Code::Success);
        // The first component holds the whole group in place. Without a fixed one the group could
        // drift as a body without changing any deviation.
        EXPECT_EQ(output.Matrices[0], Matrix3x4());
        for (std::size_t i = 1; i < windows.size(); ++i) {
            // Each component is measured over its own window, as the windows reach beyond the
            // square that Miss looks at.
            EXPECT_LT(LargestMove(output.Matrices[i], windows[i].first, windows[i].second), 1e-3) << i;
        }
    }
}

// In metres, their noise is as small as the absolute accuracy.
TEST(BestFit, JoinsStripsThatCrossInAnyUnit) {
    for (const double unit : {1.0, 0.001}) {
        Random random(1);
        Components components;
        std::vector<Matrix3x4> starts;
        for (int i = 0; i < 3; ++i) {
            // The strips are 12 long and 1 wide and lie at 0, 60 and 120 degrees, crossing at the
            // origin. For i = 1 a point with along = 6 and across = 0 lands at about (3, 5.2).
            // Away from the crossing a strip has no partners, so the small middle has to fix the
            // turn of the long arms.
            const double x = std::cos(i * Scans::Degree * 60.0), y = std::sin(i * Scans::Degree * 60.0);
            PointCloud strip;
            for (int k = 0; k < 400; ++k) {
                const double along = random.Number(-6.0, 6.0), across = random.Number(-0.5, 0.5);
                const GPointDouble p = Hills(along * x - across * y, along * y + across * x);
                strip.AddPoint((p + random.Vector(-0.01, 0.01)) * unit);
            }
            components.push_back(strip);
            // The shift is scaled with the unit and the angle is not, so both rounds pose the same
            // problem at different sizes. No MaxDistance is given, so the distance that the fit
            // chooses has to follow the unit, too.
            starts.push_back(i == 0 ? Matrix3x4() : Nudge(0.7, GVector3(0.03, 0.02, -0.03) * unit, {}));
        }
        const auto [output, code] =
            BestFit::Compute({.Components = components, .Mode = BestFit::FitMode::AllTogether, .Matrices = starts});
        ASSERT_EQ(code, Code::Success);
        for (const Matrix3x4& motion : output.Matrices)
            EXPECT_LT(LargestMove(motion, GPointDouble(-6, -6, -1) * unit, GPointDouble(6, 6, 1) * unit), 0.3 * unit);
    }
}

TEST(BestFit, AllTogetherUsesTheWholeOfEachAndTellsWhoFoundNoPartner) {
    // This continues the hills at any x, so that patches and strips agree wherever they overlap.
    const auto patch = [](double fromX) {
        return Shapes::Patch(40, 40, [=](double u, double v) { return Hills(fromX + 10.0 * u, 10.0 * v); });
    };
    const auto strip = [](unsigned seed, double fromX) {
        return HillsCloud(8'000, seed, {fromX, 0, 0}, {fromX + 10, 10, 0});
    };
    // Each overlaps the next by a fifth, and the last one nothing.
    const Components components{Mesh(patch(0.0)), strip(1, 8.0), strip(2, 16.0), strip(3, 100.0)};
    const auto [output, code] =
        BestFit::Compute({.Components = components,
                          .MaxDistance = 0.5,
                          .Mode = BestFit::FitMode::AllTogether,
                          .Matrices = {{}, {}, Nudge(0.5, {0.05, -0.05, 0.1}, {21, 5, 0}), {}}});
    // One component without a partner does not spoil the fit of the others: the code is still
    // Success, and an RmsDeviation of exactly 0 marks the one that was left alone.
    // NamesWhatIsWrong shows the case in which nobody finds a partner.
    ASSERT_EQ(code, Code::Success);
    EXPECT_LT(LargestMove(output.Matrices[2], {16, 0, -1}, {26, 10, 1}), 0.01);
    EXPECT_GT(output.RmsDeviation[1], 0.0);
    EXPECT_GT(output.RmsDeviation[2], 0.0);
    EXPECT_EQ(output.RmsDeviation[3], 0.0);
}

TEST(BestFit, LinesPullNoSurfacesOutOfPlace) {
    const auto onCircle = [](double t) { return Hills(5.0 + 3.0 * std::cos(7.0 * t), 5.0 + 3.0 * std::sin(7.0 * t)); };
    const Multiline circle = Polylines::Curve(200, onCircle);
    const PointCloud one = HillsCloud(12'000, 1), other = HillsCloud(12'000, 2);
    // No matrices are given and everything is already in place, so any motion is an error. The
    // line takes the first, the second and the last position, as the first is the reference and is
    // treated differently from the others.
    for (const Components& components :
         {Components{circle, one, other}, Components{one, circle, other}, Components{one, other, circle}}) {
        for (const int mode : {BestFit::FitMode::EachOnFirst, BestFit::FitMode::AllTogether}) {
            SCOPED_TRACE(mode);
            const auto [output, code] = BestFit::Compute({.Components = components, .MaxDistance = 0.5, .Mode = mode});
            ASSERT_EQ(code, Code::Success);
            for (const Matrix3x4& matrix : output.Matrices) EXPECT_LT(Miss(matrix), 0.01);
        }
    }
}

// Nothing but noise tells where they belong along these surfaces.
TEST(BestFit, NoiseMovesNothingAlongPlanesTubesAndBalls) {
    constexpr double noise = 0.01, lift = 0.1;
    const std::pair<const char*, Scans::Shape> cases[] = {
        {"plane", [](double u, double v) { return GPointDouble(10.0 * u, 8.0 * v, 0.0); }},
        {"tube", Scans::Pipe(4.0, 10.0)},
        {"ball", Scans::Cap(4.0)},
    };
    for (const auto& [name, shape] : cases) {
        for (const std::size_t count : {2u, 3u}) {
            SCOPED_TRACE(testing::Message() << count << " scans of a " << name);
            Random random(1);
            Components components;
            // The points are kept here without their noise. Moving them by the result shows any
            // sliding along the surface, which deviations between the scans would not reveal.
            std::vector<std::vector<GPointDouble>> seen(count);
            for (std::vector<GPointDouble>& points : seen) {
                PointCloud cloud;
                // The scans start at equal steps around the shape and cover 0.6 of it, with fmod
                // wrapping them at the end. Of two scans the second starts at 0.5, so an offset of
                // 0.55 gives u = 0.05, and the two overlap by 0.1 at either end.
                const double from = double(components.size()) / double(count);
                for (int i = 0; i < 3'000; ++i) {
                    const double u = std::fmod(from + random.Number(0.0, 0.6), 1.0), v = random.Number();
                    points.push_back(shape(u, v));
                    // The distance is drawn before the direction in a separate statement, which
                    // fixes the order of the draws.
                    const double off = random.Gaussian(noise);
                    cloud.AddPoint(points.back() + random.Direction() * off);
                }
                components.push_back(cloud);
            }
            std::vector<Matrix3x4> starts(count);
            // This compares the pointers and not the texts, which works because name is the very
            // entry of the array. Only the plane is lifted, as z is the direction across it. The
            // lift is ten times the noise and must vanish, while the directions along the plane
            // stay untouched.
            if (name == cases[0].first)  // across the surface, they come together all the same
                for (std::size_t i = 1; i < count; ++i) starts[i].t.z = i % 2 ? lift : -lift;
            const int mode = count > 2 ? BestFit::FitMode::AllTogether : BestFit::FitMode::EachOnFirst;
            const auto [output, code] =
                BestFit::Compute({.Components = components, .MaxDistance = 0.5, .Mode = mode, .Matrices = starts});
            ASSERT_EQ(code, Code::Success);
            double largest = 0.0;
            for (std::size_t i = 0; i < count; ++i)
                for (const GPointDouble& p : seen[i])
                    largest = std::max(largest, (output.Matrices[i] * p - p).Length());
            EXPECT_LT(largest, 3.0 * noise);
        }
    }
}

// It is three spacings thick. Nothing holds it in its plane but the rounded surface around its edges.
TEST(BestFit, JoinsScansOfAThinPanel) {
    const GPointDouble size(100, 80, 4);
    Random random(1);
    // The generator is shared, so two calls give two different samples of the same panel.
    const auto scan = [&] {
        PointCloud cloud;
        for (int i = 0; i < 10'000; ++i) {
            GPointDouble p = random.Point({}, size);
            // The numbers are the areas of the faces across z, y and x: 100 * 80, 100 * 4 and 80 *
            // 4. Only 720 parts in 8,720 fall on the edges. For example, 8,100 gives across = 1.
            const double area = random.Number(0, 8000 + 400 + 320);
            const unsigned across = area < 8000 ? 2 : area < 8400 ? 1 : 0;
            p[across] = i % 2 ? size[across] : 0.0;
            const double off = random.Gaussian(0.2);
            cloud.AddPoint(p + random.Direction() * off);
        }
        return cloud;
    };
    const Matrix3x4 off = Nudge(1.0, {1, -1, 0.3}, {50, 40, 2});
    // The MaxDistance of 7 exceeds the thickness of 4, so points of one face can reach the
    // opposite one, and distance alone does not prevent wrong pairs.
    const auto [output, code] =
        BestFit::Compute({.Components = Components{scan(), Moved(scan(), off)}, .MaxDistance = 7});
    ASSERT_EQ(code, Code::Success);
    EXPECT_LT(LargestMove(output.Matrices[1] * off, {}, size), 0.3);
}

TEST(BestFit, JoinsScansWhoseNoiseIsTwiceTheirSpacing) {
    constexpr double noise = 0.2;
    Random random(1);
    const auto scan = [&](unsigned seed) {
        PointCloud cloud;
        // The braces around the three draws matter: they fix the evaluation from left to right,
        // which parentheses would not. With 10,000 points on 100 units of area the spacing is 0.1,
        // half of the noise.
        for (const GPointDouble& p : HillsCloud(10'000, seed))
            cloud.AddPoint(p + GVector3{random.Gaussian(noise), random.Gaussian(noise), random.Gaussian(noise)});
        return cloud;
    };
    const Matrix3x4 off = Nudge(3.0, {0.1, -0.1, 0.05});
    double sum = 0.0;  // a single pair may come out twice as far off as most
    // The pairs use seeds 1 and 2, 3 and 4, 5 and 6, so no cloud occurs twice and the average is
    // taken over independent fits.
    for (const unsigned seed : {1u, 3u, 5u}) {
        const auto [output, code] =
            BestFit::Compute({.Components = Components{scan(seed), Moved(scan(seed + 1), off)}, .MaxDistance = 1});
        ASSERT_EQ(code, Code::Success);
        sum += Miss(output.Matrices[1] * off);
    }
    EXPECT_LT(sum / 3.0, 2.0 * noise);
}

TEST(BestFit, FindsAScale) {
    Matrix3x4 shrink;
    // Shrinking moves the corners of the square by about 0.14, well within MaxDistance, so that
    // partners can be found from the start.
    shrink.InitScale({5, 5, 0}, 1.0 / 1.02);
    const Components components{HillsMesh(80), Moved(HillsCloud(600, 1), shrink)};
    const auto [output, code] = BestFit::Compute(
        {.Components = components, .MaxDistance = 0.5, .Mode = BestFit::FitMode::EachOnFirstWithScale});
    ASSERT_EQ(code, Code::Success);
    // A rotation with a uniform scale s has the determinant s³, so the cube root gives the scale
    // whatever the rotation is. Here 1.02³ is about 1.0612.
    EXPECT_NEAR(std::cbrt(output.Matrices[1].Determinant()), 1.02, 0.001);
}

TEST(BestFit, UsesOnlyTheFreedomsGiven) {
    const Components components{HillsMesh(), HillsCloud(500, 1)};
    // The start is off by 0.01 in x, which is about to be locked, and by 0.2 in z, which stays
    // free. A locked freedom must keep the value from its start and not be reset to zero.
    BestFit::Input input{.Components = components, .MaxDistance = 0.5, .Matrices = {{}, Nudge(0.0, {0.01, 0.0, 0.2})}};
    input.FreeTranslationX = input.FreeTranslationY = false;
    input.FreeRotationX = input.FreeRotationY = input.FreeRotationZ = false;
    // The locked 0.01 is taken off first, so what is left to measure is the error in height.
    EXPECT_LT(Miss(Nudge(0.0, {-0.01, 0, 0}) * BestFit::Compute(input).Output.Matrices.at(1)), 0.003);
    const Matrix3x4 lifted = BestFit::Compute(input).Output.Matrices.at(1);
    // The vector (1, 1, 1) would be changed by a turn about any other axis than its own, so this
    // shows that no rotation crept in.
    ExpectNear(lifted * GVector3(1, 1, 1), {1, 1, 1});
    ExpectNear(GVector3(lifted.t.x, lifted.t.y, 0.0), {0.01, 0, 0});

    const GPointDouble pivot(2, 3, 0);
    // Now only the turn about z is free, and it has to go through the centre given. The start
    // turns about the same pivot, so the true placement can be reached without any translation.
    input.FreeTranslationZ = false;
    input.FreeRotationZ = true;
    input.Centre = pivot;
    input.Matrices[1].InitRotZ(pivot, 0.03);
    const Matrix3x4 turned = BestFit::Compute(input).Output.Matrices.at(1);
    // The pivot and the z direction must hold to 1e-9, much more tightly than the fit itself,
    // because they are constraints and not results.
    ExpectNear(turned * pivot, pivot, 1e-9);
    ExpectNear(turned * GVector3::ZDir, GVector3::ZDir, 1e-9);
    EXPECT_LT(Miss(turned), 0.01);
}

TEST(BestFit, HoldsACentreWhereverTheComponentIsStored) {
    // The centre is meant in the common frame, after placement. In the stored coordinates of the
    // cloud that place is (4.7, 5, 0), so mixing up the two frames would be off by 0.3 along the
    // locked x.
    const Matrix3x4 stored(Matrix3x3(), {0.3, 0.0, 0.0});
    const Components components{HillsMesh(), Moved(HillsCloud(3'000, 1), stored.Inverse())};
    const GPointDouble centre(5, 5, 0);
    BestFit::Input input{.Components = components,
                         .MaxDistance = 0.5,
                         .FreeTranslationX = false,
                         .Centre = centre,
                         .Matrices = {{}, Nudge(1.0, {0, 0, 0.05}) * stored}};
    EXPECT_LT(Miss(BestFit::Compute(input).Output.Matrices.at(1) * stored.Inverse()), 0.01);
}

TEST(BestFit, TurnsAboutACentreFarFromTheComponent) {
    const Components components{HillsMesh(), HillsCloud(3'000, 1)};
    // The centre lies about 25 from the middle of the hills. A small turn about it moves them
    // almost like a translation, so the two are hard to tell apart.
    const GPointDouble centre(-20, 8, 3);
    const struct {
        // The components serve as flags, where above 0 means free, and as directions as well:
        // Turns also gives the axis of the starting turn, and Moves the direction of the starting
        // shift.
        GVector3 Turns, Moves;  // which of them are free
        std::optional<GVector3> Axis = {};
        double Scale = 1.0;
    } cases[] = {{{1, 1, 1}, {0, 0, 0}},
                 {{0, 0, 1}, {0, 0, 0}},
                 {{1, 1, 1}, {0, 0, 1}},
                 {{1, 1, 1}, {1, 0, 0}},
                 {{1, 1, 1}, {1, 1, 1}, GVector3(0, 0.6, 0.8)},
                 {{1, 1, 1}, {0, 0, 0}, {}, 1.01}};
    for (const auto& [turns, moves, axis, scale] : cases) {
        SCOPED_TRACE(testing::Message() << turns.x << turns.y << turns.z << moves.x << moves.y << moves.z);
        Matrix3x4 start;
        // The start is composed of free motions only: a scale about the centre, a turn about it,
        // and a shift along the given axis or else along the free directions. The identity
        // therefore stays within reach. With a scale of 1 the first step changes nothing.
        start.InitScale(centre, scale);
        start = Matrix3x4(centre, centre + turns, 0.02, 0) * start;
        start.t += 0.1 * axis.value_or(moves);
        const auto [output, code] = BestFit::Compute(
            {.Components = components,
             .MaxDistance = 1.0,
             .Mode = scale == 1.0 ? BestFit::FitMode::EachOnFirst : BestFit::FitMode::EachOnFirstWithScale,
             .FreeTranslationX = moves.x > 0,
             .FreeTranslationY = moves.y > 0,
             .FreeTranslationZ = moves.z > 0,
             .FreeRotationX = turns.x > 0,
             .FreeRotationY = turns.y > 0,
             .FreeRotationZ = turns.z > 0,
             .Centre = centre,
             .Axis = axis,
             .Matrices = {{}, start}});
        ASSERT_EQ(code, Code::Success);
        EXPECT_LT(Miss(output.Matrices.at(1)), 0.02);
    }
}

TEST(BestFit, LevelledScansTurnAboutAnyCentre) {
    const Components components{HillsMesh(), HillsCloud(3'000, 1)};
    Matrix3x4 start;
    start.InitRotZ({5, 5, 0}, 0.05);
    start.t += GVector3(0.1, -0.1, 0.05);
    // Translation is free, so a turn about a far centre is as good as one nearby, provided that
    // the shift makes up for it. At 1e6 a turn of 0.0001 radians moves the hills by about 141,
    // which the translation has to cancel to within 0.02. That leaves little room for rounding.
    for (const double distance : {0.0, 1e4, 1e6}) {
        const auto [output, code] = BestFit::Compute({.Components = components,
                                                      .MaxDistance = 1.0,
                                                      .FreeRotationX = false,
                                                      .FreeRotationY = false,
                                                      .Centre = GPointDouble(distance, -distance, 0),
                                                      .Matrices = {{}, start}});
        ASSERT_EQ(code, Code::Success);
        EXPECT_LT(Miss(output.Matrices.at(1)), 0.02) << distance;
    }
}

TEST(BestFit, ACentreStaysOnItsAxis) {
    const GPointDouble centre(5, 5, 0);
    // The exact inverse of this motion is out of reach: it would carry the centre down by nearly
    // 0.3 and also about 0.016 sideways. The axis allows the first and forbids the second.
    const Components components{HillsMesh(), Moved(HillsCloud(3'000, 1), Nudge(5.0, {0, 0, 0.3}, centre))};
    const auto [output, code] =
        BestFit::Compute({.Components = components, .MaxDistance = 1.0, .Centre = centre, .Axis = GVector3::ZDir});
    ASSERT_EQ(code, Code::Success);
    const GPointDouble held = output.Matrices.at(1) * centre;
    ExpectNear(GVector3(held.x, held.y, 0.0), {5, 5, 0}, 1e-6);
    // The centre must really slide down along the axis. A fit that simply froze it would pass the
    // check above.
    EXPECT_LT(held.z, -0.2);
}

TEST(BestFit, AnAxisMeansNothingWithoutACentre) {
    const Components components{HillsMesh(), HillsCloud(3'000, 1)};
    BestFit::Input input{.Components = components, .MaxDistance = 0.5, .Matrices = {{}, Nudge(1.0, {0.1, 0, 0.1})}};
    const auto without = BestFit::Compute(input).Output.Matrices;
    input.Axis = GVector3::XDir;
    // The matrices must be equal to the last bit, which shows that the axis is ignored and not
    // merely of little effect.
    EXPECT_EQ(BestFit::Compute(input).Output.Matrices, without);
}

TEST(BestFit, KeepsAnOffsetAndReportsTheWorstPoint) {
    for (const int side : {10, 30}) {  // too few points for normals, and enough
        SCOPED_TRACE(side);
        PointCloud probes;
        // The probes form a square grid at height 0.6, with number 55 raised by 0.05. They lie
        // twice the MaxDistance of 0.3 from the sheet, but only 0.1 from the surface at the offset
        // of 0.5, and so they must find partners.
        for (int i = 0; i < side * side; ++i)
            probes.AddPoint({0.7 + 8.5 * (i % side) / side, 0.6 + 8.5 * (i / side) / side, i == 55 ? 0.65 : 0.6});
        const Components components{Mesh(Shapes::Sheet(10, 10)), probes};
        const auto [output, code] = BestFit::Compute(
            {.Components = components, .MaxDistance = 0.3, .Offset = 0.5, .ComputeMaxDeviation = true});
        ASSERT_EQ(code, Code::Success);
        ExpectNear(output.Matrices[1] * GPointDouble(5, 5, 0.6), {5, 5, 0.5}, 1e-3);
        // Being one of at least 100 points, the raised probe shifts the common height by 0.0005 at
        // most through averaging, so its deviation stays close to 0.05.
        EXPECT_NEAR(output.MaxDeviation[1], 0.05, 1e-3);
        EXPECT_EQ(output.MaxDeviationIndex[1], 55.0);
        // The root of the mean square weighs the raised probe more heavily than the mean does. The
        // two would be equal only if the deviations were all of one size.
        EXPECT_LT(output.MeanDeviation[1], output.RmsDeviation[1]);
    }
}

TEST(BestFit, NamesWhatIsWrong) {
    const PointCloud cloud = HillsCloud(200, 1), other = HillsCloud(200, 2);
    const PointCloud far = Moved(HillsCloud(200, 3), Nudge(0.0, {0, 0, 50})),
                     farther = Moved(HillsCloud(200, 3), Nudge(0.0, {0, 0, 99}));
    // With no matrices at all the components start where they are stored. Any other number has to
    // match the number of components, so one matrix for two clouds is refused.
    const auto codeOf = [](const Components& components, double offset = 0.0, int mode = 0, std::size_t matrices = 0) {
        return BestFit::Compute({.Components = components,
                                 .MaxDistance = 1.0,
                                 .Offset = offset,
                                 .Mode = mode,
                                 .Matrices = std::vector<Matrix3x4>(matrices)})
            .ExitCode;
    };
    EXPECT_EQ(codeOf({}), Code::NoComponents);
    EXPECT_EQ(codeOf({cloud}), Code::InvalidInput);
    // The same handle may not appear twice. Clones with equal points are accepted, as
    // StandsHardInput shows.
    EXPECT_EQ(codeOf({cloud, cloud}), Code::InvalidInput);
    // Two clouds cannot be fitted with an offset. KeepsAnOffsetAndReportsTheWorstPoint uses one
    // with a mesh as the reference.
    EXPECT_EQ(codeOf({cloud, other}, 0.5), Code::InvalidInput);
    EXPECT_EQ(codeOf({cloud, other}, 0.0, 0, 1), Code::InvalidInput);
    EXPECT_EQ(codeOf({HillsMesh(4), cloud, other}, 0.5, BestFit::FitMode::AllTogether), Code::InvalidInput);
    // When each is fitted onto the first, a single component out of reach is enough for a failure.
    // All together, the fit fails in the next line because no two of them come within the distance
    // of 1.
    EXPECT_EQ(codeOf({cloud, other, far}), Code::PairingFailed);
    EXPECT_EQ(codeOf({cloud, far, farther}, 0.0, BestFit::FitMode::AllTogether), Code::PairingFailed);
}

TEST(BestFit, GivesTheSameOnAnyNumberOfThreads) {
    // The runs cover a cloud as the reference, a mesh as the reference, and a joint fit of three.
    // Their matrices are compared exactly, so sums must not depend on how the work is split among
    // threads.
    const auto [one, eight] = OnOneAndEightThreads([] {
        std::vector<Matrix3x4> placements;
        const PointCloud moving = Moved(HillsCloud(12'000, 2), Nudge(1.0, {0.05, 0, 0}));
        for (const BestFit::Component& reference : Components{HillsCloud(3'000, 1), HillsMesh()}) {
            const Components components{reference, moving};
            placements.push_back(
                BestFit::Compute({.Components = components, .MaxDistance = 0.5}).Output.Matrices.at(1));
        }
        const Components all{HillsCloud(3'000, 1), moving, Moved(HillsCloud(3'000, 3), Nudge(-1.0, {0, 0.05, 0}))};
        const auto together =
            BestFit::Compute({.Components = all, .MaxDistance = 0.5, .Mode = BestFit::FitMode::AllTogether}).Output;
        placements.insert(placements.end(), together.Matrices.begin(), together.Matrices.end());
        return placements;
    });
    EXPECT_EQ(one, eight);
}

TEST(BestFit, StandsHardInput) {
    const auto fitCopies = [](const auto& handle, const HardCase& c) {
        for (const int mode : {BestFit::FitMode::EachOnFirst, BestFit::FitMode::AllTogether}) {
            // A joint fit gets three copies, a fit onto the first only two. They are clones, since
            // the same handle given twice counts as invalid input.
            Components components{handle, handle.Clone()};
            if (mode == BestFit::FitMode::AllTogether) components.push_back(handle.Clone());
            const auto [output, code] = BestFit::Compute({.Components = components,
                                                          .MaxDistance = 0.1 * c.size,
                                                          .Mode = mode,
                                                          .Precision = BestFit::FitPrecision::Coarse});
            // Hard input may offer nothing to pair, so both codes are accepted. The assertion
            // leaves only this lambda when it fails, and the following cases still run. If no
            // matrices come back, the loop below has nothing to check.
            ASSERT_TRUE(code == Code::Success || code == Code::PairingFailed);
            for (const Matrix3x4& matrix : output.Matrices)
                EXPECT_LT(LargestMove(matrix, c.At(-1, -1, -1), c.At(1, 1, 1)), 2.0 * c.size);
        }
    };
    OnHardClouds(fitCopies);
    OnHardLines(fitCopies);
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        PointCloud vertices;
        mesh.Convert().Sample(0.2 * c.size, vertices.Convert(), 0, 0, nullptr);
        // The samples are the reference and the mesh is what moves. It already lies on them, so
        // its origin has to stay within a thousandth of its size.
        const Components components{vertices, mesh};
        const auto [output, code] = BestFit::Compute({.Components = components});
        ASSERT_TRUE(code == Code::Success || code == Code::PairingFailed);
        for (const Matrix3x4& matrix : output.Matrices) ExpectNear(matrix * c.origin, c.origin, 1e-3 * c.size);
    });
}

TEST(BestFit, TheGaugeMovesWhileMeshesAreFitted) {
    const Components components{HillsMesh(), Moved(HillsMesh(30), Nudge(1.0, {0.05, 0.03, 0.04}))};
    // The judge supplies the gauge and runs the fit with it. The result of the fit is of no
    // interest here.
    GaugeJudge judge([&](Thermometer* gauge) { BestFit::Compute({.Components = components, .Thermometer = gauge}); });
    judge.ExpectEven();
}

// ---- The tables' form

struct Tables {
    // The table takes addresses, so the components must outlive this object. The tests declare
    // them first, which means that they are destroyed after it.
    Tables(std::initializer_list<Data::GComp*> all) {
        for (Data::GComp* component : all) components.Add(component);
    }
    // Some tests prepare the components by InitComponents and do not end that themselves, so it is
    // done here, also after a failed assertion. The table of matrices holds pointers, which are
    // freed along with it.
    ~Tables() {
        MatrixFit::BestFitEndInternal(components);
        matrices.FreeAllAndClear();
    }
    int Fit(Thermometer* gauge = nullptr) {
        return MatrixFit::BestFitCompute(components, matrices, 0.5, 0.0, 0, 2, gauge, 0, nullptr, 63, nullptr, nullptr);
    }
    ComponentTable components;
    MatrixTable matrices;
};

TEST(BestFitCompute, LeavesComponentsPreparedOrPlainAsTheyCame) {
    Mesh mesh = HillsMesh(10);
    PointCloud cloud = Moved(HillsCloud(500, 1), Nudge(0.0, {0, 0, 0.1}));
    // This one is declared before the tables although it is added only at the end, as the tables
    // keep its address until they are destroyed.
    PointCloud unprepared = HillsCloud(50, 2);
    Tables tables{&mesh.Convert(), &cloud.Convert()};
    // The gauge breaks off the first fit by an exception. The next fit must succeed all the same,
    // and neither component may keep any fit data, since both came without it.
    StoppingGauge gauge(0.15);
    EXPECT_THROW(tables.Fit(&gauge), Exception::E_Escape);
    ASSERT_EQ(tables.Fit(), MatrixFit::BestFitResult::Done);
    EXPECT_FALSE(mesh.Convert().m_pBestFitData || cloud.Convert().m_pBestFitData);

    // The result is kept for comparison and the matrix is set back to the identity, so that the
    // second fit begins where the first did.
    const Matrix3x4 plain = std::exchange(*tables.matrices[1], Matrix3x4());
    double scale = 0.0;
    // The order matters: the scale measured here goes into InitComponents, which prepares the
    // components for it.
    ASSERT_EQ(MatrixFit::BestFitInitInternal(tables.components, tables.matrices, scale, 0, nullptr), 0);
    EXPECT_NEAR(scale, 0.1, 1e-3);
    InitComponents(tables.components, 0.5, scale, 0, nullptr);
    ASSERT_EQ(tables.Fit(), MatrixFit::BestFitResult::Done);
    // Preparing beforehand may save work but must not change the result, so the comparison is
    // exact. The data must also still be there afterwards, because the fit did not create it.
    EXPECT_EQ(*tables.matrices[1], plain);
    EXPECT_TRUE(mesh.Convert().m_pBestFitData && cloud.Convert().m_pBestFitData);

    tables.components.Add(&unprepared.Convert());
    // A matrix is added for the new component so that the numbers agree. What remains to be
    // refused is the mixture of prepared and unprepared components.
    AddIdentities(tables.matrices, 1);
    EXPECT_EQ(tables.Fit(), MatrixFit::BestFitResult::InvalidInput);
    EXPECT_EQ(InitTransformsAndScale(tables.components, tables.matrices, scale, nullptr),
              MatrixFit::BestFitResult::InvalidInput);
    EXPECT_TRUE(tables.matrices.empty());
}

TEST(InitTransformsAndScale, MeasuresAllInTheirPlacementsWithoutStrays) {
    PointCloud a = HillsCloud(2'000, 1), b = HillsCloud(2'000, 2);
    // The scale comes out as about a hundredth of the longest extent. Together the clouds reach
    // from y = 0 to y = 30, which gives 0.3. Counting the stray point at x = 500 would give about
    // 5, and counting the heap at z = 50 about 0.5.
    a.AddPoint({500, 0, 0});
    for (int i = 0; i < 1'000; ++i) a.AddPoint({0, 0, 50});  // would be the densest part
    Tables tables{&a.Convert(), &b.Convert()};
    AddIdentities(tables.matrices, 2);
    tables.matrices[1]->t = {0, 20, 0};
    double scale = 0.0;
    ASSERT_EQ(InitTransformsAndScale(tables.components, tables.matrices, scale, nullptr), 0);
    EXPECT_NEAR(scale, 0.3, 0.01);
}

TEST(FindPartner, RefusesBordersCreasesAndOtherNormals) {
    // A low pyramid with its tip at (2, 2, 0.2), and beside it a steep ridge along x = 6.
    GPolyhedron mesh = Shapes::Sheet(8, 4, [](double x, double y) {
        // The ridge rises by 2 over a width of 1 on either side, a sharp crease, whereas the tip
        // of 0.2 is nearly flat. Partners are accepted over the tip and refused over the ridge.
        return x == 6 ? 2.0 : x == 2 && y == 2 ? 0.2 : 0.0;
    });
    const Tables tables{&mesh};
    // The mesh has to be prepared before a target is made of it for the search.
    InitComponents(tables.components, 1.0, 1.0, 0, nullptr);
    const BestFitComponent target(mesh, 0, Matrix3x4());
    // Partners are moved off the mesh by the offset: over the tip the height is 0.2 + 0.25 = 0.45.
    // The reach counts from the mesh itself, so the point at 1.01 is refused although it is only
    // 0.76 from the offset surface.
    const BestFitContext context{{.m_MaxDistance = 1.0, .m_Offset = 0.25}};
    const GVector3 up = GVector3::ZDir;
    const struct {
        const char* name;
        GPointDouble point;
        std::optional<GVector3> normal;
        bool isOriented;
        std::optional<GPointDouble> partner;
    } cases[] = {
        {"over a face", {4.3, 1.6, 0.1}, up, true, {{4.3, 1.6, 0.25}}},
        {"under an edge", {4.0, 1.5, -0.5}, up, true, {{4.0, 1.5, 0.25}}},
        {"over the tip", {2, 2, 0.9}, up, true, {{2, 2, 0.45}}},
        {"facing away, without a side", {4.3, 1.6, 0.1}, -up, false, {{4.3, 1.6, 0.25}}},
        {"facing away", {4.3, 1.6, 0.1}, -up, true, {}},
        {"facing across", {4.3, 1.6, 0.1}, GVector3(0.8, 0, 0.6), false, {}},
        {"too far", {0.6, 3.7, 1.01}, {}, false, {}},
        {"beyond the border", {-0.2, 1.5, 0}, {}, false, {}},
        {"beyond a vertex of the border", {-0.2, 1.0, 0}, {}, false, {}},
        {"over the ridge", {6, 1.5, 2.5}, {}, false, {}},
        {"over a vertex of the ridge", {6, 2, 2.5}, {}, false, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto partner = FindPartner(target, context, c.point, c.isOriented, c.normal);
        // Asserting first that both agree on whether there is a partner makes it safe to read the
        // expected one below.
        ASSERT_EQ(partner.has_value(), c.partner.has_value());
        if (partner) ExpectNear(partner->Point, *c.partner);
    }
}

TEST(FindPartner, FollowsExactNormalsBetweenTheVertices) {
    GPolyhedron ball = Shapes::Sphere(2);
    // The ball has its centre at the origin and a radius of 1, so the position of a vertex is also
    // its exact outward normal.
    for (MeshVertex* v : ball.Vertices) v->SetCompressedNormal(GVector3(v->Position), MeshVertex::NormalKind::Exact);
    const Tables tables{&ball};
    InitComponents(tables.components, 1.0, 1.0, 0, nullptr);
    const BestFitComponent target(ball, 0, Matrix3x4());
    Random random;
    for (int i = 0; i < 50; ++i) {
        const auto partner =
            FindPartner(target, {{.m_MaxDistance = 1.0}}, GPointDouble(random.Direction() * 1.1), false, {});
        ASSERT_TRUE(partner);
        // The partner must lie on the round surface that the normals describe. A point on the flat
        // triangle could miss the radius by 0.018, more than four times what is allowed.
        EXPECT_NEAR(GVector3(partner->Point).Length(), 1.0, 0.004);  // the flat triangles lie up to 0.018 below
    }
}

TEST(RunsAlongCurve, TellsACableFromARoughSurfaceAndATunnel) {
    Random random;
    PointCloud cable, rough, tunnel;
    const Scans::Shape pipe = Scans::Pipe(5.0, 1000.0);
    for (int i = 0; i < 20'000; ++i) {
        const double u = random.Number(), v = random.Number();
        tunnel.AddPoint(pipe(u, v));
    }
    EXPECT_FALSE(RunsAlongCurve(tunnel.Convert()));
    PointCloud inColumns;  // each 20th point lies in the same ring
    // The first division is between integers, so i = 45 gives u = 2 / 2000 and v = 5 / 20. There
    // are 2,000 steps in u but only 20 in v, and the nearest neighbours of a point therefore lie
    // in a row, although the whole is a surface.
    for (int i = 0; i < 40'000; ++i) inColumns.AddPoint(Scans::Pipe(5.0, 5.0)(i / 20 / 2000.0, i % 20 / 20.0));
    EXPECT_FALSE(RunsAlongCurve(inColumns.Convert()));
    for (int i = 0; i < 5000; ++i) {
        // The cable is a helix of radius 1 that makes about one and a half turns and rises by 1.
        // Its points follow at about 0.002, while the noise reaches 0.02, so on the smallest scale
        // it looks like a blob, and only a wider view shows the curve. The rough slab is 5 wide
        // and 0.2 thick.
        cable.AddPoint(GPointDouble(std::cos(0.002 * i), std::sin(0.002 * i), 0.0002 * i) + random.Vector(-0.02, 0.02));
        rough.AddPoint(random.Point({0, 0, -0.1}, {5, 5, 0.1}));
    }
    EXPECT_TRUE(RunsAlongCurve(cable.Convert()));
    EXPECT_FALSE(RunsAlongCurve(rough.Convert()));
}

TEST(BestFitAccelerator, JumpsToTheEndOfStepsThatShrinkEvenly) {
    BestFitAccelerator accelerator({}, 1.0);
    // The remaining way has the length 5, and a pass covers a tenth of it, so the steps are 0.5,
    // 0.45 and 0.405 with a ratio of 0.9.
    GVector3 left(3, 0, 4);
    for (int pass = 0; pass < 3; ++pass) {
        Matrix3x4 step(Matrix3x3(), left * 0.1);
        // Update changes the step in place and returns true when it has lengthened it, here on the
        // third pass. Continued for ever, steps from 0.405 on would add up to 0.405 / (1 - 0.9) =
        // 4.05, which is just what is left after two passes.
        EXPECT_EQ(accelerator.Update(step), pass == 2);
        left -= step.t;
    }
    ExpectNear(left, {}, 1e-9);
}

}  // namespace
}  // namespace kyl::Algo::Registration
