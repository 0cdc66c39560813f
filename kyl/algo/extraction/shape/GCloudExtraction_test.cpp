/*
 * Extracts planes and spheres from made-up clouds whose right answer is known beforehand, and
 * compares what comes back with it. A test builds its cloud from grids and scanned balls, makes an
 * Extraction from seed points, calls Plane or Sphere on it, and then reads the results from the
 * same object. Tests on easy clouds demand exact or nearly exact results. Where noise may rightly
 * make a fit fail, they count successes over many seeds instead and ask for a least number.
 */
#include <gtest/gtest.h>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Scans.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing;
using Outcome = GCloud::ExtractResult;

// Holds the seeds together with the results of a call, since both calls write into the same
// fields. Results stay until the next call overwrites them, so the tests use a fresh object for
// nearly every extraction.
struct Extraction {
    explicit Extraction(const Clouds::Points& seeds) {
        for (const GPointDouble& seed : seeds) Seeds.Add(new GPointDouble(seed));
    }
    int Plane(PointCloud& cloud, double tolerance, unsigned flags = 0, double minCosine = 0.0) {
        return cloud.Convert().ExtractPlane(tolerance, Seeds, flags, Point, Normal, Max, Rms, &Patch, &Drawing, nullptr,
                                            nullptr, &Rest, minCosine);
    }
    int Sphere(PointCloud& cloud, double tolerance, unsigned flags = 0) {
        return cloud.Convert().ExtractSphere(tolerance, Seeds, flags, Point, Radius, Max, Rms, &Patch, &Drawing,
                                             nullptr, nullptr, &Rest);
    }

    Collection::TableSimpleDOf<GPointDouble> Seeds;
    // Read as well as written: with the Keep flags a plane starts from the Point and Normal set
    // here before the call.
    GPointDouble Point;
    GVector3 Normal;
    // Zero at the start, so that a test can see whether a failed call left Radius alone.
    double Radius = 0.0, Max = 0.0, Rms = 0.0;
    PointCloud Patch, Rest;
    Multiline Drawing;
};

// Of n by n points, a unit apart.
void AddGrid(PointCloud& cloud, const GPointDouble& corner, const GVector3& u, const GVector3& v, int n, double noise) {
    Random random;
    // Runs along u first, then v: with n = 100, i = 205 lies 5 along u and 2 along v. The noise
    // goes along Cross(u, v), square to the grid, and is to scale only while u and v are
    // perpendicular unit vectors.
    for (int i = 0; i < n * n; ++i)
        cloud.AddPoint(corner + u * (i % n) + v * (i / n) + Cross(u, v) * random.Gaussian(noise));
}
void AddFloor(PointCloud& cloud, const GPointDouble& corner, int n, double noise = 0.01) {
    AddGrid(cloud, corner, GVector3::XDir, GVector3::YDir, n, noise);
}

TEST(ExtractPlane, TakesTheSeededPatchOnlyWithItsDeviations) {
    const GPointDouble corner = Scans::OnTheMap;
    PointCloud cloud;
    AddFloor(cloud, corner, 100);
    // Lies in the same plane as the first floor, which ends at x = 99 while this one begins at
    // 115. Distance to the plane can't tell them apart; only the gap of 16 between points that are
    // otherwise 1 apart can.
    AddFloor(cloud, corner + GVector3(115, 0, 0), 100);
    cloud.Convert().SetScanningDirection(GVector3::ZDir);

    Extraction e({corner + GVector3(3, 4, 0)});
    ASSERT_EQ(e.Plane(cloud, 0.04), Outcome::Done);
    // The tolerance is four times the noise, so hardly a point should be lost; up to 100 of the
    // 10000 may be.
    EXPECT_GE(e.Patch.GetPointCount(), 9900u);
    EXPECT_LT(e.Patch.Convert().GetUpperPoint().x, corner.x + 100.0);
    ExpectDivided(cloud.Convert(), e.Patch.Convert(), e.Rest.Convert());
    ExpectNear(e.Normal, GVector3::ZDir, 1e-4);
    EXPECT_NEAR(e.Rms, 0.01, 0.001);
    EXPECT_LE(e.Max, 0.04);
    EXPECT_EQ(e.Drawing.GetPointCount(), 6u);
    // The deviations belong to the patch alone, and the source must not have become a cloud with
    // values.
    EXPECT_EQ(cloud.Convert().GetType(), GCloud::NoValue);
    // Max has no sign while the values do, so the larger of the two ends counts: values from
    // -0.038 to 0.035 give 0.038.
    EXPECT_FLOAT_EQ(std::max(-e.Patch.Convert().GetValMin(), e.Patch.Convert().GetValMax()), float(e.Max));
    for (const auto& [p, value] : CloudRange(e.Patch, Component::Coordinate(), Component::ReadUntypedColor()))
        ASSERT_NEAR(value.GetValueFloat(), Dot(p - e.Point, e.Normal), 1e-6);
}

TEST(ExtractPlane, KeepsWhatTheFlagsSayAndLeavesWallsByTheirNormals) {
    PointCloud cloud;
    AddFloor(cloud, {}, 60, 0.0);
    // The wall stands at x = 30 with heights from -29.5 to 29.5 in steps of 1, and touches no
    // floor point, as the floor ends at y = 59.
    AddGrid(cloud, {30, 60, -29.5}, GVector3::YDir, GVector3::ZDir, 60, 0.0);  // two of its rows lie near the floor

    Extraction all({{20, 20, 0}}), flat({{20, 20, 0}});
    // The normal is deliberately not of unit length. Taken as it is, it would double all
    // distances, and the row at -0.5 would drop out with 1.5 instead of 0.75.
    all.Point = {1, 2, 0.25}, all.Normal = {0, 0, 2};
    ASSERT_EQ(all.Plane(cloud, 1.0, GCloud::PlaneFit::KeepPoint | GCloud::PlaneFit::KeepNormal), Outcome::Done);
    ExpectNear(all.Point, {1, 2, 0.25});
    // From the kept height of 0.25, the rows at -0.5 and 0.5 are 0.75 and 0.25 away, and the next
    // ones 1.75 and 1.25. So two rows of 60 join the whole floor.
    EXPECT_EQ(all.Patch.GetPointCount(), 3600u + 120u);

    ASSERT_EQ(flat.Plane(cloud, 1.0, 0, 0.9), Outcome::Done);
    EXPECT_GT(flat.Patch.GetPointCount(), 3000u);
    // The wall reaches y = 119, so a patch that had run along its two near rows would show here.
    // The slack beyond 59 is for points around the edge.
    EXPECT_LT(flat.Patch.Convert().GetUpperPoint().y, 70.0);
}

TEST(ExtractPlane, NeverLeavesItsSeedsBehindOnABend) {
    PointCloud cloud;
    // Twenty points across at each x, with a height that grows as the square of x: 0.05 at x = 10,
    // but 11.1 at x = 149.
    for (int i = 0; i < 150 * 20; ++i) cloud.AddPoint({i / 20 * 1.0, i % 20 * 1.0, 0.0005 * (i / 20) * (i / 20)});
    Extraction e({{0, 10, 0}});
    ASSERT_EQ(e.Plane(cloud, 0.05), Outcome::Done);
    EXPECT_LT(std::abs(Dot(GPointDouble(0, 10, 0) - e.Point, e.Normal)), 0.065);
    // A plane can follow this bend within 0.05 over some 28 units, as 0.0005 * 28 * 28 / 8 is
    // 0.049. That makes about 29 rows of 20 points, well below the limit.
    EXPECT_LT(e.Patch.GetPointCount(), 1000u);
    ExpectDivided(cloud.Convert(), e.Patch.Convert(), e.Rest.Convert());
}

// The first points around a pick in a dense scan bend less than their noise, and some picks are refused for that.
TEST(ExtractSphere, FindsABallAboveAFloorHoweverDenseItIs) {
    for (const auto& [count, noise] : {std::pair(2000, 0.01), std::pair(20000, 0.02)}) {
        SCOPED_TRACE(count);
        PointCloud cloud = Scans::Bench(1, {15, 15, 8}).Scan(Scans::Cap(5.0), count, noise);
        // Added after the scan, so that the first ten points, which serve as seeds, are on the
        // ball.
        AddFloor(cloud, {}, 30);
        int found = 0;
        for (int pick = 0; pick < 10; ++pick) {
            Extraction e({cloud.GetPoint(pick)});
            if (e.Sphere(cloud, 4.0 * noise) != Outcome::Done) continue;
            ++found;
            EXPECT_NEAR(e.Radius, 5.0, 0.01);
            ExpectNear(e.Point, {15, 15, 8}, 0.01);
            EXPECT_NEAR(e.Rms, noise, 0.1 * noise);
            EXPECT_GE(e.Patch.GetPointCount(), 0.99 * count);
            // The ball reaches down to z = 3 and the floor lies around 0, so a patch that stays
            // above 2 has none of the floor.
            EXPECT_GT(e.Patch.Convert().GetLowerPoint().z, 2.0);
            EXPECT_FALSE(e.Drawing.IsEmpty());
            ExpectDivided(cloud.Convert(), e.Patch.Convert(), e.Rest.Convert());
        }
        EXPECT_GE(found, 6);
    }
}

// A ball that is small beside its cloud: the first fit takes in some of the floor, and may end up anywhere.
TEST(ExtractSphere, FindsTheBallAtItsSeedOrNone) {
    constexpr double Radius = 0.5;
    const GPointDouble centre(75, 75, 1.3);
    PointCloud ball = Scans::Bench(1, centre).Scan(Scans::Cap(Radius), 50, 0.005), cloud;
    AddFloor(cloud, {}, 150);
    std::vector<GPointDouble> seeds;
    // The ball's points go into the large cloud too, so each seed can be tried with the floor and
    // without it.
    for (const GPointDouble& p : CloudRange(ball, Component::Coordinate())) seeds.push_back(p), cloud.AddPoint(p);
    int found = 0, foundWithinNoise = 0, off = 0;
    const auto isOff = [&](const Extraction& e) { return (e.Point - centre).Length() > 0.05; };
    for (const GPointDouble& seed : seeds) {
        Extraction e({seed}), alone({seed}), withinNoise({seed});  // beyond which one point in three lies
        if (e.Sphere(cloud, 0.05) == Outcome::Done) ++found, off += isOff(e);
        // Without a floor there is nothing to lead the fit astray, so here no seed may fail.
        ASSERT_EQ(alone.Sphere(ball, 0.05), Outcome::Done);
        ExpectNear(alone.Point, centre, 0.05);
        if (withinNoise.Sphere(ball, 0.005) == Outcome::Done) ++foundWithinNoise, off += isOff(withinNoise);
    }
    EXPECT_GE(found, 25);
    EXPECT_GE(foundWithinNoise, 35);
    EXPECT_LE(off, 5);  // a few keep some of the floor, or only a part of the ball

    Extraction together(seeds);  // of which noise leaves some beyond twice its deviation
    ASSERT_EQ(together.Sphere(ball, 0.01), Outcome::Done);
    ExpectNear(together.Point, centre, 0.01);
}

// Few points in a corner, so the first fit takes in as many of the walls.
TEST(ExtractSphere, PassesThroughItsSeed) {
    // The ball touches the floor at z = 0 and stays 0.2 clear of the wall at y = 0, so both come
    // within reach of a first fit.
    PointCloud ball = Scans::Bench(1, {20, 0.7, 0.5}).Scan(Scans::Cap(0.5), 30, 0.005), cloud;
    AddFloor(cloud, {}, 40);
    AddGrid(cloud, {}, GVector3::ZDir, GVector3::XDir, 40, 0.01);
    const Clouds::Points seeds = FinitePointsOf(ball.Convert());
    for (const GPointDouble& seed : seeds) cloud.AddPoint(seed);
    int found = 0;
    for (const GPointDouble& seed : seeds) {
        Extraction e({seed});
        if (e.Sphere(cloud, 0.05) != Outcome::Done) continue;
        ++found;
        EXPECT_NEAR((seed - e.Point).Length(), e.Radius, 0.1);  // twice the tolerance, for noise
    }
    EXPECT_GE(found, 20);
}

TEST(Extraction, FailsWhereThereIsNoSuchShape) {
    PointCloud floor;
    AddFloor(floor, {}, 40);
    Extraction none({}), far({{500, 0, 0}}), onFloor({{20, 20, 0}});
    EXPECT_EQ(none.Plane(floor, 0.04), Outcome::Failed);
    EXPECT_EQ(none.Sphere(floor, 0.04), Outcome::Failed);
    // The two shapes report a distant seed differently: only the plane has an outcome of its own
    // for it.
    EXPECT_EQ(far.Plane(floor, 0.04), Outcome::FarFromSeeds);
    EXPECT_EQ(far.Sphere(floor, 0.04), Outcome::Failed);
    EXPECT_EQ(onFloor.Sphere(floor, 0.04), Outcome::Failed);
    EXPECT_EQ(onFloor.Radius, 0.0);
    EXPECT_EQ(onFloor.Plane(floor, 1e-9), Outcome::Failed);  // far below the noise
}

TEST(Extraction, MayLeaveTheRestInTheCloudItself) {
    PointCloud cloud;
    AddFloor(cloud, {}, 30);
    AddFloor(cloud, {0, 0, 9}, 20);
    Extraction e({{15, 15, 0}});
    // Makes Rest stand for the very cloud that is extracted from, which is why the count of cloud
    // itself falls from 1300 to 400 below.
    e.Rest = cloud;
    ASSERT_EQ(e.Plane(cloud, 0.1), Outcome::Done);
    EXPECT_EQ(e.Patch.GetPointCount(), 900u);
    EXPECT_EQ(cloud.GetPointCount(), 400u);
}

TEST(Extraction, DividesHardCloudsOrFails) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const Clouds::Points points = FinitePointsOf(cloud.Convert());
        for (const bool isSphere : {false, true}) {
            // A cloud without a finite point still gets a seed, so that the call is made for it as
            // well.
            Extraction e({points.empty() ? c.origin : points[0]});
            if ((isSphere ? e.Sphere(cloud, 0.05 * c.size) : e.Plane(cloud, 0.05 * c.size)) != Outcome::Done) {
                // Failing is a fair answer to a hard cloud, except in the cases named here, where
                // the shape must be found.
                EXPECT_FALSE(isSphere ? c.Is({"map coordinates", "huge", "some removed"}) : c.Is({"on a plane"}));
                continue;
            }
            ExpectDivided(cloud.Convert(), e.Patch.Convert(), e.Rest.Convert());
            // A plane leaves Radius and a sphere leaves Normal as they began, so one check serves
            // both shapes.
            EXPECT_TRUE(IsFinite(e.Point) && IsFinite(e.Normal) && std::isfinite(e.Radius));
            EXPECT_LE(e.Max, 0.0501 * c.size);
        }
    });
}

}  // namespace
}  // namespace kyl::Data::Cloud
