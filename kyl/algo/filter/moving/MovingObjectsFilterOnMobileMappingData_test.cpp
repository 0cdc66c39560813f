/*
 * Drives the filter through simulated streets, refused parameters and hard clouds, and its voting
 * class directly through small clouds with known answers. Street casts rays from two passes at
 * different times into a scene of boxes, so that the car of the first pass is gone in the second.
 * The filter tests compare the cloud afterwards with a clone taken before, because the filter
 * edits the cloud it is given. The tests of the voting class trace single rays and read the votes
 * by point index, or consolidate and look at what is left.
 */
#include "kyl/algo/filter/moving/MovingObjectsFilterOnMobileMappingData.h"

#include <gtest/gtest.h>

#include "kyl/algo/filter/moving/RayVotes.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/BoxScene.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Filter {
namespace {

using namespace Testing;
using Filter = MovingObjectsFilterOnMobileMappingData;
using enum Filter::ExitCode;
using Ballot = Details::MovingObjectsFilterOnMobileMappingData_internal;

// Without a scan the point gets no id component, so a cloud made that way is traced along the
// trajectory with the lowest id.
void Add(PointCloud& cloud, const GPointDouble& p, double time, std::optional<std::uint32_t> scan = {}) {
    Data::Cloud::GCloudPointData data;
    data.Point = &p;
    data.AddExtraData<Data::ExtraData::CloudTimestampExtraData>(time);
    if (scan) data.AddExtraData<Data::ExtraData::CloudScanIDExtraData>(*scan);
    cloud.AddPoint(data, true);
}

// Lasts one second from start. Initialize has to follow the data points: a trajectory without it
// is refused as InvalidTrajectory.
Scanner::Trajectory Drive(const GPointDouble& from, const GPointDouble& to, double start) {
    Scanner::Trajectory trajectory;
    trajectory.AddDataPoint(from, start), trajectory.AddDataPoint(to, start + 1.0);
    trajectory.Initialize();
    return trajectory;
}

// Stands on the ground, whose top is at z = 0, between the ways at y = 0 and 0.1 and the wall at y
// = 3.5.
const GBBox Car({1.5, 1.5, 0}, {2.3, 2.0, 0.8});

// Along a wall, twice, with a scanner that sweeps across the way.
struct Street {
    // The passes take place at 0 to 1 and 100 to 101, so a TimestampThreshold of 5 tells them
    // apart while all points of one pass count as of the same time.
    Street(int raysPerPass, bool withCar) {
        Random random;
        for (const unsigned pass : {0u, 1u}) {
            BoxScene scene{GBBox({-9, -1, -1}, {19, 4, 0}), GBBox({-9, 3.5, 0}, {19, 4, 2})};
            if (withCar && pass == 0) scene.push_back(Car);
            const Scanner::Trajectory& way = Trajectories[pass] =
                Drive({0, 0.1 * pass, 1.2}, {6, 0.1 * pass, 1.2}, 100.0 * pass);
            for (int i = 0; i < raysPerPass; ++i) {
                // The angle is in radians from the horizontal. The steepest ray upwards meets the
                // wall at about 1.2 + 3.5 * tan(0.2) = 1.91, below its top at 2; the lowest ones
                // reach the ground less than a metre away. The time stays below the end of the
                // pass, as i is less than raysPerPass.
                const double time = 100.0 * pass + double(i) / raysPerPass, angle = random.Number(-1.0, 0.2);
                const GVector3 ray(1e-3, std::cos(angle), std::sin(angle));
                if (const auto hit = CastRay(scene, way.EstimatePosition(time), ray)) Add(Cloud, *hit, time, pass);
            }
        }
    }
    Filter::TrajectoryMap Trajectories;
    PointCloud Cloud;
};

// The limit on z leaves out the ground at the foot of the car, which is just as near to the box
// but static.
std::size_t CountOnCar(const PointCloud& cloud) {
    return Clouds::PointsOf(cloud, [](const GPointDouble& p) { return DistanceFromBox(Car, p) < 1e-4 && p.z > 1e-4; })
        .size();
}

TEST(MobileMovingObjects, RemovesTheCarOfOnePassAndSparesTheStreet) {
    for (const bool withCar : {true, false}) {
        Street street(withCar ? 15000 : 4000, withCar);
        const PointCloud whole = street.Cloud.Clone();
        Filter::InOut inOut{street.Cloud};
        const auto [output, code] = Filter::Compute({street.Trajectories, 0.02, 0.2, 0.5, 5.0}, inOut);
        ASSERT_EQ(code, Success);
        ExpectDivided(whole.Convert(), street.Cloud.Convert(), output.FilteredPoints.Convert());
        EXPECT_LE(CountOnCar(street.Cloud), 0.1 * CountOnCar(whole));
        EXPECT_EQ(output.FilteredPoints.IsEmpty(), !withCar);
        // The verdict spreads by up to ten times 0.2, which is 2; the bound of 3 leaves room for
        // the points it starts from.
        for (const GPointDouble& p : output.FilteredPoints) ASSERT_LT(DistanceFromBox(Car, p), 15 * 0.2);
    }
}

TEST(MobileMovingObjects, RefusesWhatWouldEraseStaticPoints) {
    const Street street(200, true);
    const Filter::TrajectoryMap &good = street.Trajectories, none;
    Filter::TrajectoryMap oneMissing = good, oneEmpty = good, oneNotInitialized = good, unusedEmpty = good;
    // Id 0 stays good in all of these, so the test of the lowest id passes and the outcome depends
    // on the walk over the scan ids. Id 2 is on no point, so its empty trajectory does no harm.
    oneMissing.erase(1), oneEmpty[1] = {}, oneNotInitialized[1] = {}, unusedEmpty[2] = {};
    // The same time span as the second pass, so that only the call of Initialize is lacking.
    for (const double time : {100.0, 101.0}) oneNotInitialized[1].AddDataPoint({0, 0, 1}, time);
    const double nan = std::nan("");
    StoppingGauge late(0.9);
    const HandledExceptions reported;
    const struct {
        Filter::Input Input;
        PointCloud Cloud;
        Filter::ExitCode Expected;
    } cases[] = {
        {{none, 0.02, 0.2}, {}, InvalidTrajectory},
        {{oneEmpty, 0.02, 0.2}, street.Cloud, InvalidTrajectory},
        {{oneNotInitialized, 0.02, 0.2}, street.Cloud, InvalidTrajectory},
        {{unusedEmpty, 0.02, 0.2, 1.0, 500.0}, street.Cloud, Success},
        {{oneMissing, 0.02, 0.2}, street.Cloud, ExceptionOccurred},
        {{good, 0.02, 0.2}, {}, EmptyCloud},
        {{good, 0.02, 0.2}, Clouds::InCube(5, 1.0), MissingTimestamps},
        {{good, 0.0, 0.2}, street.Cloud, InvalidDistanceToRay},
        {{good, nan, 0.2}, street.Cloud, InvalidDistanceToRay},
        {{good, 0.2, 0.2}, street.Cloud, InvalidDistanceToStaticObjects},
        {{good, 0.02, nan}, street.Cloud, InvalidDistanceToStaticObjects},
        {{good, 0.02, 0.2, 50.0}, street.Cloud, InvalidSimilarityPercentage},
        {{good, 0.02, 0.2, nan}, street.Cloud, InvalidSimilarityPercentage},
        {{good, 0.02, 0.2, 0.5, -1.0}, street.Cloud, InvalidTimestampThreshold},
        {{good, 0.02, 0.2, 0.5, nan}, street.Cloud, InvalidTimestampThreshold},
        {{good, 0.02, 0.2, 0.0, 5.0, &late}, street.Cloud, ExceptionOccurred},
    };
    // The two cases with special numbers: a time threshold of 500 exceeds the 100 between the
    // passes, so no ray votes and success removes nothing. A similarity of 0 would take all
    // points, so the late stop shows that none go before the work is complete.
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        PointCloud cloud = c.Cloud.Clone();
        Filter::InOut inOut{cloud};
        const auto [output, code] = Filter::Compute(c.Input, inOut);
        EXPECT_EQ(code, c.Expected);
        EXPECT_EQ(cloud.GetPointCount(), c.Cloud.GetPointCount());
        EXPECT_TRUE(output.FilteredPoints.IsEmpty());
    }
}

TEST(MobileMovingObjects, RaysVoteAgainstOtherTimesUnlessTheyGraze) {
    PointCloud sheet;
    // Integer division gives the row, so index 220 = 10 * 21 + 10 is the point at the origin and
    // 221 its neighbour at x = 0.1, beyond the ray distance of 0.05.
    for (int i = 0; i < 21 * 21; ++i) Add(sheet, {0.1 * (i % 21 - 10), 0.1 * (i / 21 - 10), 0.0}, 0.0);
    Ballot ballot(sheet, 0.05, 0.5, 1.0);
    Ballot::ThreadContext context;
    // A difference of exactly 1.0 doesn't exceed the threshold of 1.0.
    EXPECT_FALSE(ballot.Trace({0, 0, 3}, {0, 0, -3}, 1.0, context));       // of the same time
    EXPECT_FALSE(ballot.Trace({0, 0, 3}, {0, 0, -0.4}, 9.0, context));     // near to its end
    EXPECT_FALSE(ballot.Trace({-5, 0, 0.4}, {5, 0, -0.4}, 9.0, context));  // at 4.6 degrees
    EXPECT_EQ(ballot.GetVotes(220), 0u);
    EXPECT_TRUE(ballot.Trace({0, 0, 3}, {0, 0, -3}, 9.0, context));
    EXPECT_GT(ballot.GetVotes(220), 0u);
    EXPECT_EQ(ballot.GetVotes(221), 0u);
    // The slope of 0.7 over 5 is about 8 degrees, enough for a vote where 4.6 wasn't.
    EXPECT_TRUE(ballot.Trace({-5, 0, 0.7}, {5, 0, -0.7}, 9.0, context));
}

TEST(MobileMovingObjects, AVerdictSpreadsWithinItsTimeAndTheCallbackHasTheLastWord) {
    // A lone point that many rays pass; then, within ten radii, one of its time and one of another; and a far one.
    PointCloud cloud;
    Add(cloud, {0, 0, 0}, 0.0);
    for (const auto& [x, time] : {std::pair(0.0, 0.0), {4.0, 0.5}, {-4.0, 1.0}, {6.0, 0.0}})
        Add(cloud, {x, 0, 0}, time);
    // The first point is switched off before the ballot is made, yet the others keep their
    // indices: the lone point is 1, its neighbours at 4 and -4 are 2 and 3, the far one is 4.
    cloud.Convert().SetFlagGlobal(0, false);
    Ballot ballot(cloud, 0.05, 0.5, 1.0);
    Ballot::ThreadContext context;
    // Each ray passes the lone point and ends 3 beyond it, well over the 0.5 that would silence
    // it. Ten votes are more than the 2 that a point may have and stay.
    for (int i = 0; i < 10; ++i) ballot.Trace({0, 0, 1}, {0, 0, -3}, 9.0, context);
    ballot.Consolidate(0.5, nullptr, [](const PointCloud&, Ballot::RemovalList& removals) {
        EXPECT_EQ(removals, (Ballot::RemovalList{1, 2}));
        // Point 2 is spared and point 4 put in its place, though no ray touched it; the cloud must
        // follow the changed list.
        removals = {1, 4};
    });
    EXPECT_EQ(Clouds::PointsOf(cloud), (Clouds::Points{{4, 0, 0}, {-4, 0, 0}}));
}

TEST(MobileMovingObjects, DividesHardClouds) {
    OnHardClouds([](PointCloud& hard, const HardCase& c) {
        PointCloud cloud;
        // The times alternate between 0 and 1, so with a threshold of 0.5 points that follow each
        // other are of different times. Both lie within the drive below.
        for (const GPointDouble& p : std::as_const(hard)) Add(cloud, p, double(cloud.GetPointCount() % 2));
        const PointCloud whole = cloud.Clone();
        Filter::InOut inOut{cloud};
        const Filter::TrajectoryMap trajectories{{5, Drive(c.At(-3, 0, 0), c.At(0, 0, 3), 0.0)}};
        const auto [output, code] = Filter::Compute({trajectories, 0.05 * c.size, 0.3 * c.size, 0.5, 0.5}, inOut);
        if (c.Succeeds(code == Success, {"empty"}))
            ExpectDivided(whole.Convert(), cloud.Convert(), output.FilteredPoints.Convert());
    });
}

}  // namespace
}  // namespace kyl::Algo::Filter
