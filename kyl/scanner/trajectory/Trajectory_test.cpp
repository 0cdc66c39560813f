/*
 * Checks how a trajectory sorts, interpolates, measures and stores timed poses. Three of the four
 * tests build on the same three poses, which are added out of order, so whatever needs them by
 * time must call Initialize first; the stream test leaves that out on purpose to see the stored
 * order. The remaining test starts from nothing and adds one pose, then a second, to pin down the
 * answers for too little data. Expected numbers come from steps of lengths 5 and 12, which keep
 * distances whole.
 */
#include "kyl/scanner/trajectory/Trajectory.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/Near.h"

namespace kyl::Scanner {
namespace {

using namespace Testing;
using Read = Trajectory::ExitCodeRead;
constexpr double Unset = Trajectory::Unset;

Trajectory OutOfOrder() {  // steps of 5 and 12, the second with a quarter turn
    // The rows turn x into y. This pose has the latest time but is added first, so the times are
    // stored as 3, 0, 1 until something sorts them.
    Matrix3x4 turned(Matrix3x3(0, -1, 0, 1, 0, 0, 0, 0, 1), {3, 4, 12});
    Trajectory trajectory;
    trajectory.AddDataPose(turned, 3.0);
    trajectory.AddDataPoint({0, 0, 0}, 0.0);
    trajectory.AddDataPoint({3, 4, 0}, 1.0);
    return trajectory;
}

// Keeps the stored order, which is how the stream test sees whether reading has sorted the poses.
std::vector<double> TimesOf(const Trajectory& trajectory) {
    std::vector<double> times;
    for (const auto& node : trajectory.GetNodes()) times.push_back(node.time);
    return times;
}

TEST(Trajectory, InterpolatesBetweenPosesAndStopsAtItsEnds) {
    Trajectory trajectory = OutOfOrder();
    // Before Initialize the answer is the origin, although the pose of time 1 lies at (3, 4, 0).
    ExpectNear(trajectory.EstimatePosition(1.0), {0, 0, 0});
    trajectory.Initialize();
    // At 2.5 the ratio between the poses of times 1 and 3 is 1.5 / 2 = 0.75, hence a height of
    // 0.75 * 12 = 9. Time 0.5 is as far from 0 as from 1, and the earlier one wins. Times beyond
    // the ends get the end poses.
    const std::tuple<double, GPointDouble, double> cases[] = {
        {-9, {0, 0, 0}, 0},  {0.5, {1.5, 2, 0}, 0}, {1, {3, 4, 0}, 1},
        {2.5, {3, 4, 9}, 3}, {3, {3, 4, 12}, 3},    {9, {3, 4, 12}, 3},
    };
    for (const auto& [time, position, closest] : cases) {
        ExpectNear(trajectory.EstimatePosition(time), position);
        ExpectNear(trajectory.EstimatePose(time) * GPointDouble(), position);
        EXPECT_EQ(trajectory.GetClosestTimestamp(time), closest);
    }
    // Time 2 is halfway through the quarter turn, so x is turned by 45 degrees and a length of
    // sqrt(2) becomes (1, 1, 0).
    ExpectNear(trajectory.EstimatePose(2.0) * GVector3(std::numbers::sqrt2, 0, 0), {1, 1, 0});
    // Nothing has been measured yet. Between two unset poses the surrounding comes out as a tenth
    // of Unset, on the last pose as Unset itself.
    EXPECT_EQ(trajectory.EstimateSurrounding(0.5), Unset / 10);
    EXPECT_EQ(trajectory.EstimateSurrounding(3.0), Unset);
    EXPECT_EQ(trajectory.EstimateAltitude(0.5), Unset);

    trajectory.AddDataPoint({7, 7, 7}, 1.0);  // behind the one of the same time
    ExpectNear(trajectory.EstimatePosition(1.0), {7, 7, 7});
    // Between 0 and 1 the target is still the first pose of time 1: half of (3, 4, 0), not half of
    // (7, 7, 7).
    ExpectNear(trajectory.EstimatePosition(0.5), {1.5, 2, 0});
}

TEST(Trajectory, MeasuresItsSteps) {
    Trajectory trajectory = OutOfOrder();
    trajectory.Initialize();
    EXPECT_EQ(trajectory.GetDuration(), 3.0);
    EXPECT_EQ(trajectory.GetDistance(), 17.0);
    // With two times the answer is a square, and of the straight line, not of the path: 9 + 16 +
    // 144 = 169 from the first pose to the last, and 12 * 12 = 144 from the second to the last.
    EXPECT_EQ(trajectory.GetDistance(1.0, 1.0), 169.0);
    EXPECT_EQ(trajectory.GetDistance(1.5, 2.0), 144.0);
    EXPECT_EQ(trajectory.GetDistance(4.0, 5.0), 0.0);
    double min = 0, mean = 0, max = 0;
    trajectory.GetTrajectoryInfo(min, mean, max);
    EXPECT_EQ(std::tuple(min, mean, max), std::tuple(5.0, 8.5, 12.0));
}

TEST(Trajectory, OfTooFewPosesGivesNeutralAnswers) {
    Trajectory trajectory;
    // The start values differ from the expected ones, so an output that is left untouched fails
    // the test.
    double min = 0, mean = 1, max = 1;
    trajectory.GetTrajectoryInfo(min, mean, max);
    EXPECT_EQ(std::tuple(min, mean, max), std::tuple(Unset, 0.0, 0.0));
    // An empty range has its ends swapped, so the first time compared with them would replace
    // both.
    trajectory.GetTimeStampBoundaries(min, max);
    EXPECT_EQ(std::tuple(min, max, trajectory.GetDuration()), std::tuple(Unset, -Unset, 0.0));

    trajectory.AddDataPoint({1, 2, 3}, 5.0);
    trajectory.Initialize();
    EXPECT_FALSE(trajectory.IsValid());
    ExpectNear(trajectory.EstimatePose(5.0).t, {0, 0, 0});
    EXPECT_EQ(trajectory.GetClosestTimestamp(5.0), 0.0);
    trajectory.AddDataPoint({1, 2, 3}, 4.0);
    EXPECT_TRUE(trajectory.IsValid());
    // Two poses suffice for an estimate, and the two values add up to 0 here, where three
    // unmeasured poses gave Unset at their end.
    EXPECT_EQ(trajectory.EstimateAltitude(5.0) + trajectory.EstimateSurrounding(5.0), 0.0);
}

TEST(Trajectory, ReturnsFromItsStream) {
    MemoryStream stream;
    ASSERT_EQ(OutOfOrder().BinaryWrite(stream, nullptr), Trajectory::ExitCodeWrite::Success);
    std::string bytes = stream.Bytes;
    const double firstNode[] = {0, -1, 0, 1, 0, 0, 0, 0, 1, 3, 4, 12, 3};
    // Nine bytes of header, three nodes of 13 doubles (nine of rotation by rows, three of
    // position, the time), and one byte at the end: 10 + 3 * 104 = 322.
    ASSERT_EQ(bytes.size(), 10 + 3 * sizeof firstNode);
    // The version, then the count in eight bytes, lowest first. The length must be given, or the
    // string would end at the first zero.
    EXPECT_EQ(bytes.substr(0, 9), std::string("\1\3\0\0\0\0\0\0\0", 9));
    EXPECT_EQ(bytes.substr(9, sizeof firstNode),
              std::string(reinterpret_cast<const char*>(firstNode), sizeof firstNode));

    Trajectory read;
    const auto readFrom = [&](const std::string& some) {
        MemoryStream source(some);
        return read.BinaryRead(source, nullptr);
    };
    EXPECT_EQ(readFrom(bytes), Read::Success);
    EXPECT_EQ(TimesOf(read), (std::vector{3.0, 0.0, 1.0}));
    // The last byte tells whether the poses are to be sorted: with 0 they return as they were
    // written, with 1 by time.
    bytes.back() = 1;
    EXPECT_EQ(readFrom(bytes), Read::Success);
    EXPECT_EQ(TimesOf(read), (std::vector{0.0, 1.0, 3.0}));

    for (std::size_t i = 0; i < bytes.size(); ++i) {
        EXPECT_EQ(readFrom(bytes.substr(0, i)), Read::PrematureEOF);
        // Whole nodes survive a cut: 217 bytes leave (217 - 9) / 104 = 2 of them. With 321 bytes
        // the three nodes are there, but the missing last byte still makes it a premature end.
        EXPECT_EQ(read.GetNumberOfDataPoint(), i < 9 ? 0 : (i - 9) / sizeof firstNode);
        std::string changed = bytes;
        changed[i] = char(~changed[i]);
        // Inverting a byte of the count makes it far larger than 3, so the data runs out. Changed
        // poses, or a changed last byte, are still read.
        EXPECT_EQ(readFrom(changed), i == 0 ? Read::VersionError : i < 9 ? Read::PrematureEOF : Read::Success);
        // Has no expected value: an estimate from changed times and rotations just has to return.
        read.EstimatePose(2.0);
    }
    // A stream that takes no bytes, so that writing has to report the failure.
    IO::ReadWrite full(nullptr, nullptr, [](IO::ReadWrite&, const void*, std::size_t) { return std::size_t(0); });
    EXPECT_EQ(read.BinaryWrite(full, nullptr), Trajectory::ExitCodeWrite::Failure);
}

}  // namespace
}  // namespace kyl::Scanner
