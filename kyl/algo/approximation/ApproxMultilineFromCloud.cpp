// A segment is fitted to the points around the seed. From its end a cone looks ahead, as wide at first as the points
// were scattered, and twice that a step farther; the next segment is fitted to what it holds. The middles of the
// segments are the vertices.
#include "kyl/algo/approximation/ApproxMultilineFromCloud.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Approximation {

using Self = ApproxMultilineFromCloud;

namespace {

constexpr double SmallestStep = 1e-5;   // in the unit of the cloud
constexpr std::size_t FewestAhead = 5;  // points, for a segment to go on through them

struct SegmentFit {
    GPointDouble Start, End;
    double Deviation = 0.0;  // of the farthest point

    GPointDouble Middle() const { return Start + (End - Start) * 0.5; }
    GVector3 Direction() const { return (End - Start).Normalized(); }
    SegmentFit Reversed() const { return {End, Start, Deviation}; }
};

std::optional<SegmentFit> FitSegmentIn(const PointCloud& cloud, const Data::Feature::GFeature& shape,
                                       std::size_t fewest) {
    PointCloud inside;
    if (SplitByShape(cloud.Convert(), shape, {.Inside = &inside.Convert()}) != 1) return {};
    Data::Feature::FLine line;
    double deviation = 0.0;
    if (inside.GetPointCount() < fewest) return {};
    if (line.InitBest(inside, /*removeCount=*/0, /*keepCenter=*/false, /*keepDirection=*/false, &deviation) != 0)
        return {};
    return SegmentFit{line.GetStart(), line.GetEnd(), deviation};
}

std::optional<SegmentFit> FitSegmentInSphere(const PointCloud& cloud, const GPointDouble& centre, double radius) {
    return FitSegmentIn(cloud, Data::Feature::FSphere(centre, radius), 2);
}

// Exact points have no scatter, but the cone needs a radius: the accuracy is the least.
std::optional<SegmentFit> FitSegmentInCone(const PointCloud& cloud, const SegmentFit& last, double step,
                                           double accuracy) {
    const GVector3 axis = last.Direction();
    const double radius = std::max(last.Deviation, accuracy);
    if (!axis.IsValid()) return {};
    const auto next =
        FitSegmentIn(cloud, Data::Feature::FCone(last.End, axis, radius, 2.0 * radius, step), FewestAhead);
    return next && Dot(next->Direction(), axis) < 0.0 ? next->Reversed() : next;
}

// The segments so far. They are sorted by their distance from the seed, so that only a few are looked at.
class Trail {
public:
    explicit Trail(const SegmentFit& seed) : m_Seed(seed.Middle()) { Add(seed); }

    // False when the segment runs along an earlier one; to cross it is no harm.
    bool Add(const SegmentFit& segment) {
        const double distance = (segment.Middle() - m_Seed).Length();
        const double reach = m_LongestHalf + m_LargestDeviation + segment.Deviation;
        const auto first = m_Segments.lower_bound(distance - reach), last = m_Segments.upper_bound(distance + reach);
        if (std::any_of(first, last, [&](const auto& earlier) { return RunsAlong(segment, earlier.second); }))
            return false;

        m_Segments.emplace(distance, segment);
        m_LongestHalf = std::max(m_LongestHalf, (segment.End - segment.Start).Length() / 2.0);
        m_LargestDeviation = std::max(m_LargestDeviation, segment.Deviation);
        return true;
    }

private:
    static constexpr double LeastCosine = 0.9;  // 25 degrees

    static bool RunsAlong(const SegmentFit& segment, const SegmentFit& earlier) {
        const GVector3 axis = earlier.Direction(), offset = segment.Middle() - earlier.Start;
        const double along = Dot(offset, axis), across = (offset - along * axis).Length();
        return along >= 0.0 && along <= (earlier.End - earlier.Start).Length() &&
               across <= segment.Deviation + earlier.Deviation &&
               std::abs(Dot(axis, segment.Direction())) > LeastCosine;
    }

    GPointDouble m_Seed;
    std::multimap<double, SegmentFit> m_Segments;
    double m_LongestHalf = 0.0, m_LargestDeviation = 0.0;
};

Result<Self::Output, Self::ExitCode> Run(const Self::Input& iParam) {
    DebugTool::Dump().Cloud("ApproxMultilineFromCloud_Cloud", iParam.Cloud);
    DebugTool::Dump().Point("ApproxMultilineFromCloud_SeedPoint", iParam.SeedPoint);
    const double step = iParam.SamplingStep;
    if (iParam.Cloud.IsEmpty()) return {{}, Self::ExitCode::EmptyCloud};
    if (step < SmallestStep || !std::isfinite(step)) return {{}, Self::ExitCode::InvalidSamplingStep};

    Multiline line;
    const std::optional<SegmentFit> seed = FitSegmentInSphere(iParam.Cloud, iParam.SeedPoint, step / 2.0);
    if (!seed) return {{line}, Self::ExitCode::Success};
    line.InsertBack(seed->Middle(), 0.0);

    General::ThermProgress progress(iParam.ProgressBar,
                                    std::max(iParam.Cloud.ComputeBoundingBox().GetDiagonalLength() / step, 1.0));
    const double accuracy = Math::Utility::AccuracyWithin(iParam.Cloud.ComputeMaxDimension(), iParam.SeedPoint);
    Trail trail(*seed);
    for (const bool isForward : {true, false}) {
        std::optional<SegmentFit> segment = isForward ? *seed : seed->Reversed();
        for (std::size_t stepsLeft = iParam.Cloud.GetPointCount(); stepsLeft > 0; --stepsLeft) {
            segment = FitSegmentInCone(iParam.Cloud, *segment, step, accuracy);
            if (!segment || !trail.Add(*segment)) break;
            line.InsertAt(segment->Middle(), isForward ? line.GetPointCount() : 0, 0.0);
            progress.Progress(1.0, ProgressMode::Increment);
        }
    }
    return {{line}, Self::ExitCode::Success};
}

}  // namespace

Result<Self::Output, Self::ExitCode> ApproxMultilineFromCloud::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.SeedPoint, iParam.SamplingStep, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Approximation
