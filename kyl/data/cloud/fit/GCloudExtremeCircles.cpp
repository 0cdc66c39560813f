// The inner and the outer circle of a cloud. Each search picks its points as seen from a centre, so it is repeated from
// the centre that it found, beginning with that of the least squares.
#include <optional>

#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/fit/ExtremeCircles.h"
#include "kyl/data/cloud/fit/Fitting_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Data::Cloud {

using namespace Fit;

namespace {

using Flag = GCloud::ExtremeCircleFit;

// Returns nothing if the first search gives no circle of positive radius. From then on best holds
// a circle, and isTrespassed is the flag that came with best, not with the newest circle.
std::optional<Round> Search(const GCloud& cloud, bool inner, bool balanced, const Round& start) {
    constexpr int MostSearches = 21;  // each from the circle found before
    // A circle that has slipped out between the points leans on three in a row, and may have any size.
    constexpr double Outside = 10.0;
    // With a start radius of 5 and a cloud dimension of 12, a radius above 10 * 12 = 120 counts as
    // astray.
    const double largest = Outside * std::max(start.Radius, cloud.GetMaxDimension());
    Round circle = start;
    const auto search = [&](unsigned sections) {
        const GPointDouble from = circle.Centre;
        const bool isTrespassed = Algo::Approximation::ComputeBestCircleWithSection(
            sections, circle.Axis, &cloud, inner, circle.Centre, circle.Radius, balanced);
        // Radius 0 is the mark for astray that the loop below tests. The centre goes back to where
        // this search began, so that halving the way to the start begins from a sensible place.
        if (circle.Radius > largest) circle.Centre = from, circle.Radius = 0.0;
        return isTrespassed;
    };
    bool isTrespassed = search(32);
    if (!(circle.Radius > 0.0)) return {};
    Round best = circle;
    for (int i = 0; i < MostSearches; ++i) {
        const bool isTrespassedNow = search(64);
        if (circle.Radius == 0.0) {  // astray: back towards the start
            // Astray searches halve the distance to the start, say 8, 4, 2. Once there, another
            // search would only repeat the last, so best is kept.
            if ((circle.Centre - start.Centre).SquareLength() <= Math::Utility::s_AbsoluteAccuracySquare) break;
            circle.Centre = (circle.Centre + start.Centre) / 2.0;
            continue;
        }
        const bool isBetter = inner ? circle.Radius > best.Radius : circle.Radius < best.Radius;
        // A trespassed best gives way even to a circle of worse size. Only a better size earns
        // another search: inner radii of 4.0, 4.2 and 4.2 stop at the third.
        if (isBetter || isTrespassed) best = circle;
        if (!isBetter) break;
        isTrespassed = isTrespassedNow;
    }
    return best;
}

// Returns 0 on success. Up to the end of the search only copies are changed, so a failure until
// then leaves centre, normal and radius as they were, though the drawing may be cleared already.
short FindExtremeCircle(const GCloud& cloud, bool inner, GPointDouble& centre, GVector3& normal, double& radius,
                        unsigned flags, bool inPlane, double& maxDeviation, double& rmsDeviation,
                        Line::Multiline* drawing, PointCloud* rejected) {
    if (cloud.GetNumber() < 3) return 1;
    if (drawing) drawing->Clear();
    GCloud points(cloud);
    // The flattened points replace the copy, so the deviations say nothing of how far the points
    // lie off the plane.
    if (inPlane) {
        GPointDouble middle;
        GVector3 across;
        if (cloud.BestPlane(middle, across, nullptr) != 0) return 1;
        points = GCloud();
        for (const GPointDouble& p : Flattened(PointsOf(cloud), middle, across)) points.AddPointInMemory(p);
    }

    Round start{centre, normal, radius};
    if (BestCircleOf(points, start.Centre, start.Axis, start.Radius,
                     {.Flags = flags & Flag::FromCentre ? GCloud::CircleFit::KeepCentre : 0u}) != 0)
        return 1;
    const std::optional<Round> best = Search(points, inner, flags & Flag::Balanced, start);
    if (!best) return 1;
    centre = best->Centre;
    if (!(flags & Flag::GivenRadius)) radius = best->Radius;
    if (!(flags & Flag::GivenNormal)) normal = best->Axis;
    using Kept = GCloud::CircleFit;
    // With centre, radius and normal all kept, this call only measures and fills drawing and
    // rejected. Under GivenRadius or GivenNormal it measures against the caller's value, not the
    // one found.
    return short(BestCircleOf(points, centre, normal, radius,
                              {.Flags = Kept::KeepRadius | Kept::KeepCentre | Kept::KeepNormal,
                               .Drawing = drawing,
                               .MaxDeviation = &maxDeviation,
                               .RmsDeviation = &rmsDeviation},
                              {.Rejected = rejected}));
}

}  // namespace

short GCloud::BestCircleInner(unsigned, GPointDouble& centre, GVector3& normal, double& radius, unsigned flags,
                              bool inPlane, double& maxDeviation, double& rmsDeviation, Line::Multiline* drawing,
                              PointCloud* rejected, PointCloud*) const {
    return FindExtremeCircle(*this, true, centre, normal, radius, flags, inPlane, maxDeviation, rmsDeviation, drawing,
                             rejected);
}

short GCloud::BestCircleOuter(unsigned, GPointDouble& centre, GVector3& normal, double& radius, unsigned flags,
                              bool inPlane, double& maxDeviation, double& rmsDeviation, Line::Multiline* drawing,
                              PointCloud* rejected, PointCloud*) const {
    return FindExtremeCircle(*this, false, centre, normal, radius, flags, inPlane, maxDeviation, rmsDeviation, drawing,
                             rejected);
}

}  // namespace kyl::Data::Cloud
