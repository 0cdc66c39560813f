// A stripe is split into runs (StripeSplitting.cpp). These are brought into a local frame, handed one by one to the
// stages of the mode, and brought back. All arrays belong to the calling thread's StripeFilterWork.
#include "kyl/scanner/filter/StripeFilter.h"

#include <algorithm>
#include <climits>
#include <mutex>
#include <numbers>
#include <ranges>
#include <thread>
#include <unordered_map>

#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/FeatureToggle.h"
#include "kyl/scanner/filter/StripeFilterWork_internal.h"

namespace kyl::Scanner {

namespace {

using Points = StripeFilterWork::Points;

// Init reads it through GetDefaultImposeHoleSize, so a change counts for filters set up later and
// leaves the others as they are.
Debug::FeatureToggle s_AdaptiveGaps("Stripe.Filter.Do.Not.Force.Hole.Size");

constexpr double RightAngle = std::numbers::pi / 2.0;

// Gives the cosine times its magnitude, which keeps the sign, so that it can be held against
// squared lengths without a root: pi / 3 gives 0.25, 2 pi / 3 gives -0.25. The tolerance is there
// because the cosine of the double nearest to pi / 2 isn't 0. Such a product is never below -1, so
// -2 can stand for no test.
double TurnThresholdOf(double angle) {
    if (angle == 0.0 || std::abs(angle - RightAngle) <= 1e-15) return 0.0;
    return angle > 0.0 && angle < std::numbers::pi ? std::abs(std::cos(angle)) * std::cos(angle) : -2.0;
}

// Calls found(i) for each point of "to", with the index of a near one of "from".
template <class Found>
void FollowNearest(Points from, Points to, const Found& found) {
    // It is kept from point to point, so the whole walk takes at most one step for each point of
    // "from" after the first. The <= also leads on over coincident points, where < would stop. If
    // "from" is empty, found still gets 0.
    std::size_t i = 0;
    for (const GPointDouble& p : to) {
        while (i + 1 < from.size() && (from[i + 1] - p).SquareLength() <= (from[i] - p).SquareLength()) ++i;
        found(i);
    }
}

// From the local frame to the world. When the last point lies on the line of sight of the first, as in a closed
// profile, the point farthest from that line takes its place.
Matrix3x4 LocalFrame(Points points, const SensorData& scanner) {
    // The input may hold invalid points, even as its first or last. One at least must be valid, as
    // it is once a run was found.
    auto valid = points | std::views::filter(&GPointDouble::IsValid);
    const GPointDouble& origin = valid.front();
    const GVector3 y = (scanner.HasDirection ? scanner.Direction : origin - scanner.Position).Normalized();
    const auto across = [&](const GPointDouble& p) { return Cross(p - origin, y).SquareLength(); };
    // Negated, so that a distance that is not a number counts as on the line too.
    const auto isOnSight = [&](const GPointDouble& p) {
        return !(across(p) > Math::Utility::s_AbsoluteAccuracySquare);
    };
    const GPointDouble& aside = isOnSight(valid.back()) ? *std::ranges::max_element(valid, {}, across) : valid.back();

    Matrix3x4 frame(Matrix3x3(), GVector3{origin});
    // If even the farthest point is on the line of sight, the points fix no plane and the cross
    // product below would have no direction. The frame then only shifts.
    if (isOnSight(aside)) return frame;
    const GVector3 z = Cross(aside - origin, y).Normalized(), x = Cross(y, z);
    // The axes are the columns, so the matrix leads from local to world. x has length 1 already,
    // as y and z are perpendicular unit vectors.
    frame.Linear() = Matrix3x3(x.x, y.x, z.x, x.y, y.y, z.y, x.z, y.z, z.z);
    return frame;
}

// It depends on the stripe alone, and differs from that of its neighbours.
std::uint32_t SeedOf(Points points, std::size_t runCount) {
    const GPointDouble& p = points.front();
    // 2 runs, 1000 points and a first point (-50, 0, 0) give 1002 - 1000 = 2.
    const double seed = double(runCount + points.size()) + 20.0 * p.x + 30.0 * p.y + 40.0 * p.z;
    // Converting a double beyond the 64-bit range is undefined, hence the test, which a NaN from
    // an invalid first point fails as well. By way of int64, negative values wrap to 32 bits.
    return std::abs(seed) < 0x1p63 ? std::uint32_t(std::int64_t(seed)) : 0;
}

void Append(std::vector<GPointDouble>& output, Points points) {
    output.insert(output.end(), points.begin(), points.end());
}

void FitRun(StripeFilterWork& work, Points points, const StripeRun& run) {
    using Mode = StripeFilter::Mode;
    const StripeFilterSettings& settings = work.Settings;
    if (settings.Mode > Mode::SplineBySegments) return;
    // The stages need two points, so a lone one is copied before them. The modes ruled out above
    // give nothing even for it.
    if (points.size() == 1) return Append(work.Output, points);
    switch (settings.Mode) {
        case Mode::Smooth: {
            // The deviation can be 0 here, when only a decimation length is set. The run is then
            // thinned as it was measured.
            const Points smoothed = settings.Deviation > 0.0 ? SmoothRun(work, points) : points;
            if (settings.DecimationLength > 0.0) return DecimateRun(work, smoothed, points, run);
            return Append(work.Output, smoothed);
        }
        case Mode::Polyline:
            return settings.Deviation > 0.0 ? FitPolyline(work, points) : Append(work.Output, points);
        case Mode::Lines:
            return FitLines(work, points);
        case Mode::Spline:
            return FitSpline(work, points);
        case Mode::SplineByCurvature:
            return FitSplineByCurvature(work, points);
        case Mode::SplineBySegments:
            return FitSplineBySegments(work, points);
    }
}

// Fills the work's result from its runs.
void ProduceRuns(StripeFilterWork& work, bool withSources) {
    for (const StripeRun& run : work.Runs) {
        const Points points = Points(work.Kept).subspan(run.First, run.Count);
        const std::size_t start = work.Output.size();
        if (work.Settings.FitsRuns()) {
            FitRun(work, points, run);
        } else {
            Append(work.Output, points);
        }
        if (run.Count >= 2 && work.Output.size() > start) {
            const int first = int(start), last = int(work.Output.size() - 1);
            // The complement marks an end that is not clean. A minus sign couldn't mark index 0,
            // but ~0 is -1. Output from 4 to 6 with an unclean end gives 4 and -7.
            work.RunTable.push_back(run.HasCleanStart ? first : ~first);
            work.RunTable.push_back(run.HasCleanEnd ? last : ~last);
        }
        // The search compares positions, so Output and Kept must be in the same frame at this
        // point. The index it gives counts within the run, hence run.First in the look-up.
        if (!withSources) continue;
        // Among the run's points only: a spike of the input would hold the search up.
        FollowNearest(points, Points(work.Output).subspan(start),
                      [&](std::size_t i) { work.OutputSources.push_back(work.Sources[run.First + i]); });
    }
}

void ProduceRunsInLocalFrame(StripeFilterWork& work, const StripeData& in) {
    // Seeding for each stripe keeps the result independent of what this thread filtered before.
    work.Engine.seed(work.Settings.RandomSteps ? SeedOf(in.GetPoints(), work.Runs.size()) : std::mt19937::default_seed);
    const Matrix3x4 toWorld = LocalFrame(in.GetPoints(), in);
    const Matrix3x3 turnToLocal = toWorld.Inverse().Linear();
    // The origin is subtracted before the turn: with coordinates in the millions, turning first
    // would round away digits of the small differences.
    for (GPointDouble& p : work.Kept) p = turnToLocal * (p - toWorld.t);
    ProduceRuns(work, in.HasExtraValues());
    for (GPointDouble& p : work.Output) p *= toWorld;
    for (GPointDouble& p : work.EdgePoints) p *= toWorld;
}

// It keeps its memory if it can.
void EmptyLike(const StripeData& in, StripeData& out) {
    // The copying of extra values later on counts on both stripes having them or neither.
    if (out.HasExtraValues() != in.HasExtraValues()) out = StripeData(in, false);
    static_cast<SensorData&>(out) = in;
    out.ReAlloc(0, 0);
    out.SetEdgePoints({});
}

void KeepWhole(const StripeData& in, StripeData& out) {
    if (int* const run = out.ReAlloc(in.GetPointCount(), in.GetPointCount() / 2)) run[0] = 0, run[1] = 1;
    std::ranges::copy(in.GetPoints(), out.GetPoints().begin());
    std::ranges::copy(in.GetExtraValues(), out.GetExtraValues().begin());
}

void WriteResult(const StripeFilterWork& work, const StripeData& in, StripeData& out) {
    int* const runTable = out.ReAlloc(unsigned(work.Output.size()), unsigned(work.RunTable.size() / 2));
    std::ranges::copy(work.RunTable, runTable);
    std::ranges::copy(work.Output, out.GetPoints().begin());
    std::ranges::transform(work.OutputSources, out.GetExtraValues().begin(),
                           [&](unsigned source) { return in.GetExtraValues()[source]; });
    out.SetEdgePoints(work.EdgePoints);
}

}  // namespace

// ---- Working memory

void StripeFilterWork::Begin(std::size_t pointCount) {
    // The other arrays keep what the last stripe left in them, so a stage has to set them before
    // it reads them.
    const auto clear = [](auto&... arrays) { (arrays.clear(), ...); };
    clear(Runs, Kept, Sources, Output, EdgePoints, RunTable, OutputSources);
    if (pointCount <= Capacity) return;

    // 1000 points reserve 1500, and stripes of up to 1500 then return above.
    Capacity = pointCount + pointCount / 2;
    const auto reserve = [](std::size_t count, auto&... arrays) { (arrays.reserve(count), ...); };
    reserve(Capacity, SquareGaps, Turns, Incidences, IsKept, Window, Cuts, Runs, Kept, Sources, RunTable);
    if (!Settings.FitsRuns()) return reserve(Capacity, Output, OutputSources);
    const std::size_t segments = Capacity / 2 + 1;  // each has three points at least
    // A spline gives a point twice where pieces meet, so there is one more place for each segment:
    // 1500 + 751.
    reserve(Capacity + segments, Output, OutputSources);
    // From here on it depends on the mode what is reserved, and Capacity doesn't tell for which. A
    // work must therefore not outlive a change of mode.
    if (Settings.Mode == StripeFilter::Mode::Smooth)
        return reserve(Capacity, ForwardSums, BackwardSums, Smoothed, Powers, HalfWidths, Selection);
    reserve(Capacity, Vertices, Places);
    reserve(segments, Segments, EdgePoints, Pieces, Spline);
}

double StripeFilterWork::Draw() {
    // 21 bits of the first number go below 32 of the second: 53 bits, which a double holds
    // exactly. The greatest result is 1 - 2^-53. Two calls within one expression could run in
    // either order; separate declarators fix it.
    const std::uint64_t low = Engine() >> 11, high = Engine();
    return double(high << 21 | low) * 0x1p-53;
}

// The works refer to the Settings in here, so a State has to stay at its address. The filter holds
// it by pointer.
struct StripeFilter::State {
    StripeFilterSettings Settings;
    std::mutex Lock;  // of the map
    std::unordered_map<std::thread::id, StripeFilterWork> Works;

    StripeFilterWork& WorkOfThisThread() {
        // The lock covers the look-up alone. The reference stays good after it, since an
        // unordered_map doesn't move its elements when it grows, and no other running thread has
        // this id.
        const std::lock_guard locked(Lock);
        return Works.try_emplace(std::this_thread::get_id(), Settings).first->second;
    }
};

// ---- The filter

StripeFilter::StripeFilter() : StripeFilter(0.0, 0, 0.0, 0.0) {}

StripeFilter::StripeFilter(double maxGap, unsigned minPointCount, double maxTurnAngle, double minIncidenceAngle,
                           double smoothingLength, double maxDeviation, double decimationLength, unsigned options,
                           double fitTolerance, double modeParameter, const std::optional<bool>& imposeHoleSize)
    : m_State(new State) {
    Init(maxGap, minPointCount, maxTurnAngle, minIncidenceAngle, smoothingLength, maxDeviation, decimationLength,
         options, fitTolerance, modeParameter, imposeHoleSize);
}

// The works stay behind, because they refer to the settings of the other filter.
StripeFilter::StripeFilter(const StripeFilter& other) : m_State(new State{other.m_State->Settings, {}, {}}) {}

StripeFilter::~StripeFilter() = default;

void StripeFilter::Init(double maxGap, unsigned minPointCount, double maxTurnAngle, double minIncidenceAngle,
                        double smoothingLength, double maxDeviation, double decimationLength, unsigned options,
                        double fitTolerance, double modeParameter, const std::optional<bool>& imposeHoleSize) {
    m_State->Works.clear();  // their arrays are those of the mode
    StripeFilterSettings& s = m_State->Settings;
    s.SquareGap = maxGap > 0.0 ? maxGap * maxGap : NoLimit;
    s.ImposeHoleSize = imposeHoleSize.value_or(GetDefaultImposeHoleSize());
    s.MinPointCount = int(std::min<unsigned>(minPointCount, INT_MAX));
    s.WindowLength = std::max(1, s.MinPointCount - 1);
    s.TurnThreshold = TurnThresholdOf(maxTurnAngle);
    const bool testsIncidence = minIncidenceAngle > 0.0 && minIncidenceAngle < RightAngle;
    // An angle of 0.3 gives 0.955 * 0.955 = 0.913.
    s.IncidenceThreshold = testsIncidence ? std::cos(minIncidenceAngle) * std::cos(minIncidenceAngle) : 0.0;
    s.SmoothingLength = smoothingLength;
    // With 0.0 as the first argument, std::max turns a NaN into 0 too.
    s.Deviation = std::max(0.0, maxDeviation);
    s.DecimationLength = std::max(0.0, decimationLength);
    s.FitTolerance = std::max(0.0, fitTolerance);
    s.ModeParameter = modeParameter;
    // The mode is in bits 7 to 9, the options in bits 0 to 3: 261 is 2 << 7 | 5, so Lines with
    // ExtendEnds and FineEnds.
    s.Mode = options & Mode::Mask;
    s.ExtendEnds = options & Option::ExtendEnds;
    s.GradualSteps = options & Option::GradualSteps;
    s.FineEnds = options & Option::FineEnds;
    s.RandomSteps = options & Option::RandomSteps;
}

short StripeFilter::FilterStripe(const StripeData& in, StripeData& out) const {
    // EmptyLike would wipe the input. The copy lives until the inner call has returned.
    if (&in == &out) return FilterStripe(StripeData(in), out);
    EmptyLike(in, out);
    if (in.GetPointCount() < unsigned(m_State->Settings.MinPointCount)) return Code::Done;
    // Comes before the test for a scanner, which so small a stripe doesn't need.
    if (in.GetPointCount() <= 2) {
        KeepWhole(in, out);
        return Code::Done;
    }
    if (!in.HasDirection && !in.HasPosition) return Code::NoScanner;

    StripeFilterWork& work = m_State->WorkOfThisThread();
    work.Begin(in.GetPointCount());
    if (!SplitIntoRuns(work, in.GetPoints(), in)) return Code::CoincidentPoints;
    // LocalFrame needs a valid point, and without a run there may be none.
    if (work.Runs.empty()) return Code::Done;
    if (work.Settings.FitsRuns()) {
        ProduceRunsInLocalFrame(work, in);
    } else {
        // Without a change of frame, the points keep their exact coordinates.
        ProduceRuns(work, in.HasExtraValues());
    }
    WriteResult(work, in, out);
    return Code::Done;
}

std::vector<unsigned> StripeFilter::GetIndexCorrespondance(const StripeData& a, const StripeData& b) {
    std::vector<unsigned> indices;
    indices.reserve(b.GetPointCount());
    FollowNearest(a.GetPoints(), b.GetPoints(), [&](std::size_t i) { indices.push_back(unsigned(i)); });
    return indices;
}

bool StripeFilter::GetDefaultImposeHoleSize() { return !s_AdaptiveGaps.IsFeatureEnabled(); }

void StripeFilter::SetDefaultImposeHoleSize(bool value) { s_AdaptiveGaps.SetFeatureEnabled(!value); }

}  // namespace kyl::Scanner
