/*
 * Checks GCloud::CompareInspect on clouds made so that the right deviation is known. A test builds
 * a reference and a compared cloud, runs them through an Inspection that holds the options, and
 * reads one value for each compared point, in their order, with None where nothing was found.
 * Random clouds and noise come from fixed seeds. Where scattered points leave single values
 * uncertain, a test asks for a share of good values or for their mean instead of for all of them.
 */
#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "kyl/testing/Inspections.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing::Clouds;
using namespace Testing::Inspections;
using Testing::SurfacePoints::Sphere;

// Points a tenth apart, from -3 to 3.
PointCloud Slope(double rise, double height = 0.0) {
    // This makes 61 x 61 points. The step holds in x and y, so along a slope with a rise of 1 they
    // lie 0.14 apart.
    Points points;
    for (int i = -30; i <= 30; ++i)
        for (int k = -30; k <= 30; ++k) points.emplace_back(0.1 * i, 0.1 * k, height + 0.1 * i * rise);
    return From(points);
}

// Gives all points one scanning direction. CompareInspect looks at whether the compared cloud has
// them on all its points before it applies an angle limit.
PointCloud ScannedFromAbove(PointCloud cloud) {
    cloud.Convert().SetScanningDirection(GVector3::ZDir);
    return cloud;
}

TEST(CloudAgainstCloud, MeasuresToTheSurfaceAndNotToItsPoints) {
    const PointCloud reference = From(Sphere(40000));  // about 0.18 apart
    for (const double gap : {0.0, 0.02, 0.15, 3.0}) {
        // With a limit of 0, CompareInspect finds its own: 1.1 times the largest distance from a
        // compared point to its nearest reference point.
        for (const double limit : {0.0, 5.0}) {
            SCOPED_TRACE(testing::Message() << gap << " within " << limit);
            Points points = Sphere(3000, 10.0 + gap);
            // Swapping the axes keeps the distance from the centre, but moves the points away from
            // the pattern in which the sphere was made.
            for (GPointDouble& p : points) p = {p.y, -p.z, p.x};
            Values errors = ValuesOf(*Inspection{.DistMax = limit}.Cloud(reference.Convert(), From(points)));
            // The sign counts here: outside the sphere, the deviation has to be positive.
            for (double& value : errors) value = std::abs(value - gap);
            std::ranges::sort(errors);
            // Of 3000 sorted errors, nine in ten have to be below 0.003, a sixtieth of the
            // spacing. Distances to the points themselves would be far off for the small gaps.
            EXPECT_LT(errors[2700], 0.003);
            EXPECT_LT(errors.back(), 0.03);
        }
    }
}

TEST(CloudAgainstCloud, Options) {
    // The third probe is 4 beyond the border and 3 above the floor, so its nearest point (3, 0, 0)
    // is 5 away, and a vertical line through it meets nothing. The first is 0.5 from the plane but
    // sqrt(0.03² + 0.04² + 0.5²) = 0.5025 from the nearest point, which is what counts with a huge
    // limit.
    const PointCloud probes = ScannedFromAbove(From({{0.03, 0.04, 0.5}, {1.01, -1.02, -0.25}, {7, 0, 3}}));
    const struct {
        const char* name;
        Inspection inspection;
        Values expected;
    } cases[] = {
        {"none", {}, {0.5, -0.25, 5}},
        {"the offset has no effect", {.Offset = 1.0, .DistMax = 0.4}, {None, -0.25, None}},
        {"no sides", {.Mask = ProjMask_ProcedureFlag}, {0.5, 0.25, 5}},
        {"a huge limit: far points have no side", {.DistMax = 1e10}, {0.5025, 0.251, 5}},
        {"along a direction", {.Direction = {0, 0, 2}}, {-0.5, 0.25, None}},
        {"and not against it", {.Mask = ProjMask_ForwardOnly, .Direction = {0, 0, 2}}, {None, 0.25, None}},
    };
    const PointCloud floor = ScannedFromAbove(Slope(0.0));
    // Along the direction, which points up, the floor is behind the first probe and ahead of the
    // second. Hence -0.5 and 0.25, the reverse of the signs without a direction.
    for (const auto& [name, inspection, expected] : cases)
        EXPECT_TRUE(AreNear(ValuesOf(*inspection.Cloud(floor.Convert(), probes)), expected, 0.001)) << name;

    const auto stored = Inspection{.DistMax = 1.0, .Mask = ProjMask_StoreProjPoint | ProjMask_StoreProjDir}.Cloud(
        floor.Convert(), probes);
    // The stored points are the feet on the plane, not the nearest points of the floor, which
    // would be (0, 0, 0) and (1, -1, 0).
    EXPECT_TRUE(AreAt(Stored<ExtraData::CloudProjPointExtraData>(*stored),
                      {{0.03, 0.04, 0}, {1.01, -1.02, 0}, {None, None, None}}));
    EXPECT_TRUE(AreAt(Stored<ExtraData::CloudProjDirExtraData>(*stored), {{0, 0, 1}, {0, 0, 1}, {}}));
    // The third probe is out of reach, and mustn't enter the range of the values.
    EXPECT_TRUE(AreNear({stored->GetValMin(), stored->GetValMax()}, {-0.25, 0.5}));
}

// Of a sheet that is twice as thick as its points lie apart, the other side is no noise.
TEST(CloudAgainstCloud, TheSidesOfAThinSheetStayApart) {
    // The seed also shifts the grid by 0.3 of a spacing, so that no two sides have their points
    // right above each other.
    const auto side = [](double height, unsigned seed) {
        Testing::Random random(seed);
        Points points;
        for (int x = 0; x < 60; ++x)
            for (int y = 0; y < 60; ++y) points.emplace_back(x + 0.3 * seed, y, height + random.Gaussian(0.1));
        return From(points);
    };
    PointCloud sheet = side(0.0, 1);
    sheet.AddCloud(side(-2.0, 2));
    double sum = 0.0;
    // The mean height takes in points within five times the noise, about 0.5 here, so the side at
    // -2 stays out of it. Were it averaged in, the mean of the values would come out larger than
    // 0.5.
    for (const double value : ValuesOf(*Inspection{.DistMax = 5.0}.Cloud(sheet.Convert(), side(0.5, 3)))) sum += value;
    EXPECT_NEAR(sum / 3600, 0.5, 0.02);
}

// Of a sheet that is half as thick as its points lie apart, the nearest point is often one of the far side.
TEST(CloudAgainstCloud, TheNearSideOfAVeryThinSheetCounts) {
    Points skins = PointsOf(InCube(20'000, 10.0)), upper = PointsOf(InCube(3000, 9.0, 2));
    // Even points go to the lower skin and odd ones to the upper, so both are equally dense and
    // cover the same area.
    for (std::size_t i = 0; i < skins.size(); ++i) skins[i].z = i % 2 ? 0.0 : -0.1;
    for (GPointDouble& p : upper) p.z = 0.0;
    const Values values = ValuesOf(*Inspection().Cloud(From(skins).Convert(), From(upper)));
    // The compared points lie in the upper skin, so the right value is 0, and one measured to the
    // lower skin would be 0.1. At least 95% have to be right.
    EXPECT_GT(std::ranges::count_if(values, [](double v) { return std::abs(v) < 0.03; }), 2850);
}

// A slope runs through corners of octree cells in which it has no point.
TEST(CloudAgainstCloud, ADirectionHoldsOnASlope) {
    for (const double rise : {0.0, 0.3, 1.0}) {
        Points points = PointsOf(InCube(2000, 2.0));
        // The points lie 1 below the slope as measured along z, whatever the rise. The shortest
        // way to it would be only 0.71 for a rise of 1, so the test tells the two apart.
        for (GPointDouble& p : points) p.z = p.x * rise - 1.0;
        Values errors = ValuesOf(*Inspection{.Direction = {0, 0, 1}}.Cloud(Slope(rise).Convert(), From(points)));
        for (double& value : errors) value = std::abs(value - 1.0);
        EXPECT_LT(std::ranges::max(errors), 0.001) << rise;
    }
}

// In a scan, the gaps between the points are uneven, and a line may slip through one.
TEST(CloudAgainstCloud, ADirectionHardlyEverPassesThroughAThinSheet) {
    for (const unsigned seed : {2, 3, 4}) {
        Points skins = PointsOf(InCube(20'000, 10.0, seed)), above = PointsOf(InCube(3000, 9.0, seed + 1));
        // The upper skin is 0.3 behind the compared points as the direction goes, which gives
        // -0.3. The lower one would give -0.9.
        for (std::size_t i = 0; i < skins.size(); ++i) skins[i].z = i % 2 ? 0.0 : -0.6;
        for (GPointDouble& p : above) p.z = 0.3;
        const Inspection inspection{.DistMax = 5.0, .Direction = {0, 0, 1}};
        const Values values = ValuesOf(*inspection.Cloud(From(skins).Convert(), From(above)));
        // Not exact: of so thin a sheet, the skins tilt each other's planes a little.
        const auto isOnUpperSkin = [](double value) { return std::abs(value + 0.3) < 0.3; };
        // Of 3000 points, five may miss the upper skin.
        EXPECT_LE(std::ranges::count_if(values, std::not_fn(isOnUpperSkin)), 5) << seed;
    }
}

TEST(CloudAgainstCloud, TheNearestSurfaceIsExactOnASlopeToo) {
    for (const double rise : {0.2, 0.7, 1.0}) {
        const double gap = 0.02, steepness = std::hypot(rise, 1.0);
        Points points = PointsOf(InCube(2000, 2.0));
        // The vertical offset is longer than the gap by the steepness: for a rise of 1, a gap of
        // 0.02 needs 0.028. The gap is a fifth of the spacing, so the nearest point alone would
        // give a much larger distance.
        for (GPointDouble& p : points) p.z = p.x * rise - gap * steepness;
        Values errors = ValuesOf(*Inspection().Cloud(Slope(rise).Convert(), From(points)));
        // The clouds have no scanning direction, so the sign is left out of the comparison.
        for (double& value : errors) value = std::abs(std::abs(value) - gap);
        EXPECT_LT(std::ranges::max(errors), 0.001) << rise;
    }
}

// At a ragged border, octree cells hold few points and are large: the surface doesn't fill them.
TEST(CloudAgainstCloud, ASurfaceEndsAtItsBorder) {
    for (const unsigned seed : {1, 2, 3}) {
        Points sheet = PointsOf(InCube(10'000, 10.0, seed)), beside = PointsOf(InCube(1000, 1.0, seed));
        for (GPointDouble& p : sheet) p.z = 0.0;
        // These points are at least 1 away from the sheet, but within 0.1 of its height. A plane
        // that ran on past the border would bring the distance down to that.
        for (GPointDouble& p : beside) p = {11.0, 9.0 * p.y, 0.1 * p.z};
        const Values distances = ValuesOf(*Inspection().Cloud(From(sheet).Convert(), From(beside)));
        EXPECT_GT(std::abs(*std::ranges::min_element(distances, {}, [](double d) { return std::abs(d); })), 0.6)
            << seed;
    }
}

// Where its points are scattered, one place in a thousand is far from all of them. One in 10,000 may by chance have no
// point within two spacings.
TEST(CloudAgainstCloud, ASurfaceHasNoHolesByChance) {
    Points sheet = PointsOf(InCube(20'000, 10.0)), above = PointsOf(InCube(10'000, 9.0, 2));
    for (GPointDouble& p : sheet) p.z = 0.0;
    for (GPointDouble& p : above) p.z = 0.05;
    Points twice = sheet;  // as where a scan was merged with itself
    // Now the nearest neighbour of every point is its own copy, at distance 0, so a spacing taken
    // from that alone would be 0.
    twice.insert(twice.end(), sheet.begin(), sheet.end());
    for (const Points& points : {sheet, twice}) {
        const Values values = ValuesOf(*Inspection().Cloud(From(points).Convert(), From(above)));
        EXPECT_GE(std::ranges::count_if(values, [](double v) { return std::abs(v - 0.05) < 1e-5; }), 9999);
    }
}

TEST(CloudAgainstCloud, TheLinesOfAScannerMakeASurface) {
    Points lines, above = PointsOf(InCube(1000, 9.0));
    // Eleven lines lie 2 apart, with points every 0.1, all on the plane z = 0.1 x. Halfway between
    // two lines, the nearest point is about 1 away, far more than the 0.3 to be measured.
    for (int i = -5; i <= 5; ++i)
        for (int k = -100; k <= 100; ++k) lines.emplace_back(2.0 * i, 0.1 * k, 0.2 * i);
    for (GPointDouble& p : above) p.z = 0.1 * p.x + 0.3;
    // The compared points are 0.3 above the plane along z, which makes 0.2985 at right angles to
    // it. Without a direction, this is the value to expect.
    const double upright = 0.3 / std::hypot(1.0, 0.1);
    for (const GVector3& direction : {GVector3(), GVector3::ZDir}) {
        Values errors = ValuesOf(*Inspection{.Direction = direction}.Cloud(From(lines).Convert(), From(above)));
        for (double& value : errors) value = std::abs(std::abs(value) - (direction.IsValid() ? 0.3 : upright));
        EXPECT_LT(std::ranges::max(errors), 0.01);
    }
}

// Its rings lie the farther apart, the farther away they are: a few cm at first, and 10 m at the end.
TEST(CloudAgainstCloud, GroundAroundAScannerShowsHowFarItRose) {
    constexpr double step = 0.01, rise = 0.03, noise = 0.0005;
    const auto scan = [](double height, unsigned seed) {
        Testing::Random random(seed);
        // The scanner stays at a height of 1.7 in both scans while the ground rises, so its rings
        // shift outwards or inwards as well as up.
        const double above = 1.7 - height;
        Points ground;
        // Equal steps of the angle give rings whose spacing grows about with the square of the
        // distance: step * (away² + above²) / above is 0.04 at a distance of 2, and 9.4 at 40.
        for (double down = std::atan(above / 2.0); down > std::atan(above / 40.0); down -= step) {
            const double away = above / std::tan(down);
            // The seed turns the start a little, so the points of the two scans don't lie on the
            // same rays.
            for (double around = 0.002 * seed; around < 0.25 * std::numbers::pi; around += step)
                ground.emplace_back(away * std::cos(around), away * std::sin(around), height + random.Gaussian(noise));
        }
        return From(ground);
    };
    for (const GVector3& direction : {GVector3(), GVector3::ZDir}) {
        Values errors = ValuesOf(*Inspection{.Direction = direction}.Cloud(scan(0.0, 1).Convert(), scan(rise, 2)));
        for (double& value : errors) value = std::abs(std::abs(value) - rise);
        // The allowed error is 0.0025, a twelfth of the rise.
        const auto isRight = [](double error) { return error < 5.0 * noise; };
        EXPECT_GT(std::ranges::count_if(errors, isRight), 0.95 * errors.size()) << direction.z;
    }
}

// As seen from a car, an alley has few points on the ground, and many on the walls.
TEST(CloudAgainstCloud, TheGroundBetweenWallsStaysFlat) {
    constexpr double height = 1.7, aside = 2.0;
    const auto scan = [](double x, unsigned seed) {
        Testing::Random random(seed);
        const GPointDouble laser(x, 0.0, height);
        PointCloud cloud;
        cloud.NewPatch(0, &laser, nullptr, nullptr);
        for (double up = 0.03; up > -0.43; up -= 0.015)
            for (double around = 0.001; around < 2.0 * std::numbers::pi; around += 0.003) {
                const GVector3 beam(std::cos(up) * std::cos(around), std::cos(up) * std::sin(around), std::sin(up));
                // The beam meets the ground after height / -beam.z and a wall after aside /
                // |beam.y|. The larger of the inverses belongs to the nearer one. For a beam that
                // goes up, the first term is negative, so the wall decides.
                const double way = 1.0 / std::max(-beam.z / height, std::abs(beam.y) / aside);
                if (way < 40.0) cloud.AddPoint(laser + beam * (way + random.Gaussian(0.01)));
            }
        return cloud;
    };
    const auto shareOfGround = [](const PointCloud& cloud, const auto& isWrong) {
        double wrong = 0.0, all = 0.0;
        std::size_t i = 0;
        for (const GPointDouble& p : cloud) {
            const double away = std::abs(p.x);
            // Takes the middle of the ground, 1 or more away from the walls, at distances where
            // the rings are already wide apart.
            if (p.z < 0.1 && std::abs(p.y) < 1.0 && away > 8.0 && away < 20.0) ++all, wrong += isWrong(i);
            // The index counts the skipped points too, as the normals and values are looked up by
            // the place in the whole cloud.
            ++i;
        }
        return wrong / all;
    };
    const PointCloud reference = scan(0.0, 1), compared = scan(0.9, 2);
    const Values values = ValuesOf(*Inspection().Cloud(reference.Convert(), compared));
    const std::vector<GVector3> normals = reference.Convert().BuildNormalTable();
    // A normal with z below 0.5 leans by more than 60 degrees, more like that of a wall than of
    // the ground.
    EXPECT_LT(shareOfGround(reference, [&](std::size_t i) { return normals[i].z < 0.5; }), 0.04);
    EXPECT_LT(shareOfGround(compared, [&](std::size_t i) { return std::abs(values[i]) > 0.1; }), 0.1);
}

// In spacings: the noise of the points, and how far the face moved.
TEST(CloudAgainstCloud, NoiseHidesNoMovement) {
    constexpr int side = 60;
    const auto face = [](double noise, double height, unsigned seed) {
        Testing::Random random(seed);
        Points points;
        for (int x = 0; x < side; ++x)
            for (int y = 0; y < side; ++y) points.emplace_back(x + 0.3 * seed, y, height + random.Gaussian(noise));
        return ScannedFromAbove(From(points));
    };
    for (const double noise : {0.02, 0.2, 2.0}) {
        const PointCloud reference = face(noise, 0.0, 1);
        // With a noise of 0.2, the face moves by 1 either way, and the mean has to be right within
        // 0.02.
        for (const double moved : {0.0, -5.0 * noise, 5.0 * noise}) {
            // Pointing down, the direction meets the reference ahead of a face that moved up, so
            // the sign agrees with that of the measurement without a direction.
            for (const GVector3& direction : {GVector3(), -GVector3::ZDir}) {
                double sum = 0.0;
                const auto found = Inspection{.DistMax = 20.0, .Direction = direction}.Cloud(reference.Convert(),
                                                                                             face(noise, moved, 2));
                for (const double value : ValuesOf(*found)) sum += value;
                EXPECT_NEAR(sum / (side * side), moved, 0.1 * noise) << noise << ' ' << direction.z;
            }
        }
        // The face now lies right at the limit, where noise puts some points within it and others
        // beyond. Putting the foot at the mean height mustn't carry a value past the limit.
        const double limit = 5.0 * noise;
        const Values values = ValuesOf(*Inspection{.DistMax = limit}.Cloud(reference.Convert(), face(noise, limit, 2)));
        EXPECT_TRUE(std::ranges::all_of(values, [&](double v) { return v == None || std::abs(v) <= limit; })) << noise;
    }
}

// The mean of the heights around the top of a bulge lies below it.
TEST(CloudAgainstCloud, NoiseMovesNoRoundSurface) {
    constexpr double radius = 20.0, spacing = 1.0, noise = 0.1, moved = 0.5;
    // One point for each square spacing of the area, which makes 5026.
    const int count = int(4.0 * std::numbers::pi * radius * radius / (spacing * spacing));
    const PointCloud reference = From(Sphere(count, radius, noise));
    double sum = 0.0;
    // Three spacings aside of the foot, the sphere has fallen by about 9 / 40 = 0.22, more than
    // the noise. A plain mean of the heights around would put the surface too low, and the values
    // would exceed 0.5.
    for (const double value : ValuesOf(*Inspection().Cloud(reference.Convert(), From(Sphere(count, radius + moved)))))
        sum += std::abs(value);
    EXPECT_NEAR(sum / count, moved, 0.03);
}

// The points that stand for a surface may lie behind where that is ahead, and ahead where it is behind.
TEST(CloudAgainstCloud, ForwardOnlyTellsWhetherASlopeIsAheadOrBehind) {
    const PointCloud slope = Slope(1.0);
    const Inspection inspection{.DistMax = 1.0, .Mask = ProjMask_ForwardOnly, .Direction = {0, 0, 1}};
    for (const double gap : {0.02, -0.02}) {
        Points points = PointsOf(InCube(500, 2.0));
        // For a gap of 0.02 the slope is ahead by that much. For -0.02 it is behind, and the
        // points have to stay without a value.
        for (GPointDouble& p : points) p.z = p.x - gap;
        const Values values = ValuesOf(*inspection.Cloud(slope.Convert(), From(points)));
        const auto isRight = [&](double value) { return gap > 0.0 ? std::abs(value - gap) < 0.001 : value == None; };
        EXPECT_GT(std::ranges::count_if(values, isRight), 490) << gap;
    }
}

TEST(CloudAgainstCloud, ADirectionPassesStrays) {
    PointCloud floor = Slope(0.0);
    // Each stray stands right above a point of the floor, and so on the line of a compared point,
    // only 0.3 to 0.5 away from it. The floor at 1.2 has to win all the same.
    floor.AddCloud(From({{-1.5, -1.0, 0.8}, {0.5, 1.2, 0.9}, {1.7, -0.6, 0.7}}));
    const Inspection inspection{.Direction = {0, 0, 1}};
    EXPECT_TRUE(AreNear(ValuesOf(*inspection.Cloud(floor.Convert(), Slope(0.0, 1.2))), Values(61 * 61, -1.2), 0.001));
}

// Lines between the points of one surface run straight onto points of another one, which is out of reach.
TEST(CloudAgainstCloud, ADirectionFindsTheSurfaceWithinReach) {
    PointCloud slab = Slope(0.0), underside = Slope(0.0, -1.0);
    // Moves the lower points under the middles of the gaps in the upper surface, right below the
    // compared points.
    underside.Translate(GVector3(0.05, 0.05, 0.0));
    slab.AddCloud(underside);
    const PointCloud compared = From({{0.05, 0.05, 0.1}, {1.05, -0.55, -0.1}, {0.05, 1.05, 0.6}});
    const Inspection inspection{.DistMax = 0.5, .Direction = {0, 0, 1}};
    // The first point has the surface behind it and the second ahead. The third is 0.6 above it,
    // beyond the limit of 0.5.
    EXPECT_TRUE(AreNear(ValuesOf(*inspection.Cloud(slab.Convert(), compared)), {-0.1, 0.1, None}));
}

// The two sides of a wall; the compared points were scanned from above, but lie nearer to the lower side.
TEST(CloudAgainstCloud, TheAngleLimitPassesOverTheFarSide) {
    PointCloud wall = ScannedFromAbove(Slope(0.0, 1.0)), below = Slope(0.0, -1.0);
    below.Convert().SetScanningDirection(-GVector3::ZDir);
    wall.AddCloud(below);
    const PointCloud compared = ScannedFromAbove(Slope(0.0, -0.5));
    const auto valuesFor = [&](double minCosine) {
        return ValuesOf(*Inspection{.DistMax = 2.0, .Mask = ProjMask_UseMaxCos, .MinCosine = minCosine}.Cloud(
            wall.Convert(), compared));
    };
    // The lower side is only 0.5 away, but was scanned from below, so the limit rules it out. The
    // upper side is left, 1.5 above the points.
    EXPECT_TRUE(AreNear(valuesFor(0.5), Values(61 * 61, -1.5)));
    // A cosine of -1 sets no limit, so the nearer side counts. The points are inside the wall,
    // behind that side as well, which makes the value negative.
    EXPECT_TRUE(AreNear(valuesFor(-1.0), Values(61 * 61, -0.5)));
}

TEST(CloudAgainstCloud, OddInput) {
    PointCloud cloud = From(Sphere(500)), empty;
    const GVector3 null;
    EXPECT_FALSE(GCloud::CompareInspect(nullptr, &cloud.Convert(), 0.0, 0, nullptr, nullptr, -2.0));
    // A direction of length 0 can't be normalized, and is turned down with a null result like a
    // missing cloud.
    EXPECT_FALSE(GCloud::CompareInspect(&cloud.Convert(), &cloud.Convert(), 0.0, 0, nullptr, &null, -2.0));
    EXPECT_TRUE(AreNear(ValuesOf(*Inspection().Cloud(cloud.Convert(), cloud)), Values(500, 0.0)));
    EXPECT_TRUE(AreNear(ValuesOf(*Inspection().Cloud(empty.Convert(), cloud)), Values(500, None)));
    EXPECT_EQ(Inspection().Cloud(cloud.Convert(), empty)->GetNumber(), 0u);
    // A single point still serves as a reference: all of the sphere is at its radius of 10 from
    // the centre.
    EXPECT_TRUE(AreNear(ValuesOf(*Inspection().Cloud(From({{0, 0, 0}}).Convert(), cloud)), Values(500, 10.0)));
    // The values go into a copy, so the compared cloud itself has none after all these calls.
    EXPECT_EQ(cloud.Convert().GetType(), GCloud::NoValue);
}

}  // namespace
}  // namespace kyl::Data::Cloud
