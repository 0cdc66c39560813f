// All segments go into an octree, which each of them then asks for those that it meets. A pair is worked out once; and
// since several pairs meet where a crossing lies on a vertex, the points are welded at the end.
#include "kyl/algo/intersection/IntersectionBetweenMultilines.h"

#include <algorithm>
#include <optional>
#include <set>

#include "kyl/algo/intersection/SegmentContacts.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/partition/selection/segment/SelPrcSegSegInt_3D.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Intersection {

using namespace Partition::Segment;
using namespace Partition::Selection;
using Input = IntersectionBetweenMultilines::Input;
using Output = IntersectionBetweenMultilines::Output;
using ExitCode = IntersectionBetweenMultilines::ExitCode;

namespace {

// The grid doesn't link the first and the last segment of a closed polyline when that is its only one.
bool CloseTheirRing(const KylSeg3D& a, const KylSeg3D& b) {
    // The ends must coincide and both links be missing; otherwise the grid has already linked the
    // two. Without this test, a closed polyline would report its own seam as a self-intersection.
    const auto leadsInto = [](const KylSeg3D& last, const KylSeg3D& first) {
        return !last.Next && !first.Prev && last.P1.IsEqual(first.P0);
    };
    // Asking one polyline is enough, since the caller gets here only when both segments belong to
    // the same one.
    return (leadsInto(a, b) || leadsInto(b, a)) && a.Polyline->IsClosed();
}

// Works on the endless lines first and then drops a point that is too far from a. Only a is
// measured, so the result can depend on which segment comes first.
std::optional<GPointDouble> CrossingOf(const KylSeg3D& a, const KylSeg3D& b, double tolerance) {
    // The relative setting is a marker, not a distance, and has to be replaced before it is used
    // as one. Segments of length 2 and 5 get a tenth of the shorter, 0.2.
    if (tolerance == SelPrcSegSegInt_3D::RelativeTolerance) tolerance = std::min(a.Length, b.Length) / 10.0;
    GPointDouble p;
    if (!Math::Intersection::IntLine3D(p, a.P0, a.P1, b.P0, b.P1, tolerance)) return std::nullopt;
    return Math::Distance::SquareDistPtLine3D(p, a.P0, a.P1) <= tolerance * tolerance ? std::optional(p) : std::nullopt;
}

std::vector<GPointDouble> FindCrossings(VoxBaseSegment3D& grid, const Input& iParam, Thermometer* progress) {
    const double tolerance = AdaptAccuracy(iParam.Accuracy, grid.Side);
    const std::vector<KylSeg3D*> segments = grid.GetLinkedSegments();
    General::ThermProgress steps(progress, double(segments.size()));
    std::vector<GPointDouble> points;
    // Pairs that gave a point and whose second segment has not had its turn. When A finds B, (A,
    // B) is stored; when B finds A, that entry is erased and the pair skipped, so the set shrinks
    // again. A pair without a point isn't stored, and is tried once more with the roles swapped.
    std::set<std::pair<const KylSeg3D*, const KylSeg3D*>> crossed;
    SelPrcSegSegInt_3D meeting;
    SelectedList candidates;
    for (KylSeg3D* const segment : segments) {
        steps.Progress(1.0, ProgressMode::Increment);
        meeting.Init(segment, tolerance);
        // The list is reused, and hits left from the previous segment would be tested against this
        // one.
        candidates.Clear();
        Select(grid.GetRootCell(), meeting, {.Selected = &candidates});
        for (const SelectedComp& candidate : candidates) {
            // The casts aren't checked: they rely on each component of this grid being a KylSeg3D.
            const auto* const other = static_cast<KylSeg3D*>(static_cast<Segment3D*>(candidate.m_Comp));
            const bool isOwn = other->Polyline == segment->Polyline;
            if (isOwn && (!iParam.IncludeSelfIntersections || CloseTheirRing(*segment, *other))) continue;
            if (crossed.erase({other, segment})) continue;
            if (const std::optional<GPointDouble> p = CrossingOf(*segment, *other, tolerance)) {
                points.push_back(*p);
                crossed.emplace(segment, other);
            }
        }
    }
    return points;
}

// Walks the points in order, keeps each one that is still there and removes its surroundings. What
// is kept is a found point, not a mean, and stays sorted. Welding doesn't run along chains: of
// three points at 0, 0.8 and 1.6 times the accuracy, the first takes the second and the third
// stays.
std::vector<GPointDouble> SortedAndWelded(std::vector<GPointDouble> points) {
    // Has to come before the set of remaining points is built, which names points by their index.
    std::ranges::sort(points, std::less<GPointDouble>());
    Partition::RemainingPoints rest(points);
    std::vector<GPointDouble> welded;
    for (std::uint32_t i = 0; i < points.size(); ++i) {
        if (!rest.Contains(i)) continue;
        welded.push_back(points[i]);
        // Takes a squared distance. The point itself is within it and is removed too.
        rest.ForEachWithin(points[i], Math::Utility::s_AbsoluteAccuracySquare,
                           [&](std::uint32_t near, double) { rest.Remove(near); });
    }
    return welded;
}

Result<Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().ListOfMultilines("IntersectionBetweenMultilines_Lines", iParam.Lines);
    // Written as a negation because every comparison with NaN is false; a test for less than 0
    // would let it through.
    if (!(iParam.Accuracy >= 0.0)) return {{}, ExitCode::NegativeAccuracy};
    // For an empty list this is false, so that case goes on to its own exit code below.
    if (std::ranges::any_of(iParam.Lines, &Multiline::IsEmpty)) return {{}, ExitCode::LineWithoutPoints};
    if (iParam.Lines.empty()) return {{}, ExitCode::NoLines};

    constexpr short LinkedSegments = 1;
    constexpr bool Erase = true;
    VoxBaseSegment3D grid(iParam.Lines, LinkedSegments, iParam.ProgressBar);
    RemovedSegments removed{Erase, {}};
    ProgressStages progress(iParam.ProgressBar, {1, 2});
    // Duplicates are removed in the grid itself, so this must come before the search, which asks
    // the grid for its segments.
    if (!RemoveDuplicateSegments(grid, removed, progress.Next())) {
        ThrowIfStopped(iParam.ProgressBar);  // else it is a failure
        return {{}, ExitCode::DuplicateRemovalFailed};
    }
    return {{SortedAndWelded(FindCrossings(grid, iParam, progress.Next()))}, ExitCode::Success};
}

}  // namespace

// A stop that is thrown inside Run doesn't reach the caller as an exception; RunAlgorithm turns it
// into ExceptionCaught.
Result<Output, ExitCode> IntersectionBetweenMultilines::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Lines, iParam.Accuracy, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Intersection
