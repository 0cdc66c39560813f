// Poses are kept in the order of their times. Between two of them, positions are interpolated linearly and rotations
// along with them; beyond the ends, the first and the last pose hold on.
#include "kyl/scanner/trajectory/Trajectory.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "kyl/foundation/Record.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Scanner {

namespace {

using Node = Trajectory::ExtendedNode;

// The nodes around a time, and how far it lies from the first to the second. Beyond the ends both are the same.
struct Bracket {
    // References into the trajectory's nodes, so a bracket is good only until a pose is added.
    const Node &Lower, &Upper;
    double Ratio = 0.0;

    bool IsSingle() const { return &Lower == &Upper; }
    double Mix(double lower, double upper) const { return (1.0 - Ratio) * lower + Ratio * upper; }
};

// Times that aren't numbers, as a damaged stream may give, go to the end: sorting and searching need a strict order.
bool IsEarlier(double a, double b) { return a < b || (std::isnan(b) && !std::isnan(a)); }

// Needs at least one node, and nodes sorted by IsEarlier. When all times are NaN, the list is left
// whole, so it never becomes empty here.
Bracket BracketOf(std::span<const Node> nodes, double time) {
    if (std::isnan(nodes.back().time) && !std::isnan(nodes.front().time))  // such poses say nothing about any time
        nodes = {nodes.begin(), std::ranges::lower_bound(nodes, nodes.back().time, IsEarlier, &Node::time)};
    // Finds the first node strictly later than the time. A time equal to a node's makes that node
    // the lower one with ratio 0; among equal times it is the last. A NaN time is before no node,
    // so it ends at the last pose.
    const auto later = std::ranges::upper_bound(nodes, time, {}, &Node::time);
    if (later == nodes.end()) return {nodes.back(), nodes.back()};
    if (later == nodes.begin()) return {nodes.front(), nodes.front()};
    const Node &lower = later[-1], &upper = *later;
    // Here lower.time <= time < upper.time, so the divisor can't be 0, even when poses share a
    // time.
    return {lower, upper, std::clamp((time - lower.time) / (upper.time - lower.time), 0.0, 1.0)};
}

GVector3 StepTo(std::span<const Node> nodes, std::size_t i) { return nodes[i].pose.t - nodes[i - 1].pose.t; }

constexpr std::uint8_t StreamVersion = 1;

struct StoredNode {
    Matrix3x4 Pose;
    double Time = 0.0;
};
// Twelve numbers for the pose and one for the time, without padding. If Matrix3x4 changes its
// size, this stops the build before the stored layout changes unnoticed; a new layout needs a new
// StreamVersion.
static_assert(sizeof(StoredNode) == 13 * sizeof(double));

}  // namespace

// ---- Building

void Trajectory::AddDataPoint(const GPointDouble& position, double time) {
    AddDataPose(Matrix3x4(Matrix3x3(), GVector3(position)), time);
}

void Trajectory::AddDataPose(const Matrix3x4& pose, double time) {
    if (m_IsInitialized) {
        // Inserting behind poses of the same time gives the same order as the stable sort in
        // Initialize. Spans from GetNodes don't survive this.
        m_Nodes.insert(std::ranges::upper_bound(m_Nodes, time, IsEarlier, &Node::time), Node{pose, time});
    } else {
        AppendLarge(m_Nodes, Node{pose, time});
    }
    // The order of the arguments matters: std::min and std::max return the first one when the
    // second is NaN, so a pose without a time leaves the bounds alone.
    m_MinTime = std::min(m_MinTime, time);
    m_MaxTime = std::max(m_MaxTime, time);
}

void Trajectory::Initialize() {
    if (!std::ranges::is_sorted(m_Nodes, IsEarlier, &Node::time))  // mostly they are
        std::ranges::stable_sort(m_Nodes, IsEarlier, &Node::time);
    m_IsInitialized = true;
}

// ---- At a time

Matrix3x4 Trajectory::EstimatePose(double time) const {
    if (!CanBeAsked()) return {};
    const Bracket around = BracketOf(m_Nodes, time);
    Matrix3x4 pose = around.Lower.pose;
    if (!around.IsSingle()) pose.Interpolate(around.Ratio, around.Lower.pose, around.Upper.pose);
    return pose;
}

GPointDouble Trajectory::EstimatePosition(double time) const {
    if (!CanBeAsked()) return {};
    const Bracket around = BracketOf(m_Nodes, time);
    const GVector3 &a = around.Lower.pose.t, &b = around.Upper.pose.t;
    return {around.Mix(a.x, b.x), around.Mix(a.y, b.y), around.Mix(a.z, b.z)};
}

double Trajectory::GetClosestTimestamp(double time) const {
    if (!CanBeAsked()) return 0.0;
    const Bracket around = BracketOf(m_Nodes, time);
    const double lower = around.Lower.time, upper = around.Upper.time;
    // The comparison includes equality, so a tie goes to the earlier pose: with poses at 2 and 4,
    // time 3 gives 2.
    return std::abs(upper - time) >= std::abs(lower - time) ? lower : upper;
}

double Trajectory::EstimateAltitude(double time) const {
    if (m_Nodes.size() < 3) return 0.0;
    const Bracket around = BracketOf(m_Nodes, time);
    return around.Mix(around.Lower.altitude, around.Upper.altitude);
}

double Trajectory::EstimateSurrounding(double time) const {
    if (m_Nodes.size() < 3) return 0.0;
    const Bracket around = BracketOf(m_Nodes, time);
    const double surrounding = around.Mix(around.Lower.surrounding, around.Upper.surrounding);
    // Next to an Unset node the mixture is huge but means nothing; the cap leaves room to multiply
    // it without overflow. At an end the node's own value is returned, so Unset can still be
    // recognized there.
    return around.IsSingle() ? surrounding : std::min(surrounding, Unset / 10.0);
}

// ---- The whole

unsigned Trajectory::GetNumberOfDataPoint() const { return unsigned(m_Nodes.size()); }

bool Trajectory::IsValid() const { return m_Nodes.size() >= 2 && HasTimes(); }

// Without any valid time the bounds are still Unset and -Unset, and their difference would
// overflow to minus infinity.
double Trajectory::GetDuration() const { return HasTimes() ? m_MaxTime - m_MinTime : 0.0; }

void Trajectory::GetTimeStampBoundaries(double& min, double& max) const {
    min = m_MinTime;
    max = m_MaxTime;
}

double Trajectory::GetDistance() const {
    double length = 0.0;
    for (std::size_t i = 1; i < m_Nodes.size(); ++i) length += StepTo(m_Nodes, i).Length();
    return length;
}

double Trajectory::GetDistance(double from, double to) const {
    double squares = 0.0;
    for (std::size_t i = 1; i < m_Nodes.size(); ++i) {
        // Before Initialize a step may lead back in time, so its two times are ordered first. A
        // step with a NaN time fails the test below and is left out. For poses at 0, 4 and 8 with
        // steps of length 4, asking from 4 to 5 touches both steps and gives 16 + 16 = 32.
        const auto [earlier, later] = std::minmax(m_Nodes[i - 1].time, m_Nodes[i].time);
        if (later >= from && earlier <= to) squares += StepTo(m_Nodes, i).SquareLength();
    }
    return squares;
}

void Trajectory::GetTrajectoryInfo(double& minStep, double& meanStep, double& maxStep) const {
    minStep = Unset;
    meanStep = maxStep = 0.0;
    for (std::size_t i = 1; i < m_Nodes.size(); ++i) {
        const double step = StepTo(m_Nodes, i).Length();
        minStep = std::min(minStep, step);
        maxStep = std::max(maxStep, step);
        meanStep += step;
    }
    // There is one step fewer than poses. The check also keeps size() - 1 from wrapping around
    // when there are none.
    if (m_Nodes.size() >= 2) meanStep /= double(m_Nodes.size() - 1);
}

// ---- Streams

Trajectory::ExitCodeWrite Trajectory::BinaryWrite(IO::ReadWrite& stream, Thermometer*) const try {
    Record::Write(stream, StreamVersion, std::uint64_t(m_Nodes.size()));
    for (const Node& node : m_Nodes) Record::Write(stream, StoredNode{node.pose, node.time});
    // Comes last, so that a reader knows it only once all nodes have arrived; BinaryRead has to
    // keep to this order.
    Record::Write(stream, m_IsInitialized);
    return ExitCodeWrite::Success;
} catch (const Exception::PrematureEOF&) {
    return ExitCodeWrite::Failure;
}

Trajectory::ExitCodeRead Trajectory::BinaryRead(IO::ReadWrite& stream, Thermometer*) try {
    *this = Trajectory();
    // The trajectory has been reset by now, so after a wrong version it is empty and no old poses
    // remain.
    if (Record::Read<std::uint8_t>(stream) != StreamVersion) return ExitCodeRead::VersionError;
    // The count may be damaged, so memory is taken only as the nodes come.
    for (auto left = Record::Read<std::uint64_t>(stream); left > 0; --left) {
        const auto [pose, time] = Record::Read<StoredNode>(stream);
        // The reset also cleared m_IsInitialized, so each pose is simply appended, in the stored
        // order.
        AddDataPose(pose, time);
    }
    // Sorts again if needed instead of relying on the stored order, as the searches depend on it.
    if (Record::Read<bool>(stream)) Initialize();
    return ExitCodeRead::Success;
} catch (const Exception::PrematureEOF&) {
    return ExitCodeRead::PrematureEOF;
}

}  // namespace kyl::Scanner
