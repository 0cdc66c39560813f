/*
 * Intersects planes one after the other while keeping what they have in common so far. Run checks
 * the input, takes the line of the first two planes into a Common and lets Add narrow it with each
 * further plane, until nothing is left or all have been seen. While it is a line, ReachOver
 * collects how far the planes extend along it, and ToLine cuts it to that stretch. Distances and
 * angles come from dot products, so the normals have to be of unit length.
 */
#include "kyl/algo/intersection/IntersectionBetweenPlanes.h"

#include <algorithm>
#include <limits>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::Algo::Intersection {

using namespace Math::Intersection;
using Data::Feature::FPlane;
using Output = IntersectionBetweenPlanes::Output;
using ExitCode = IntersectionBetweenPlanes::ExitCode;

namespace {

double DistanceTo(const FPlane& plane, const GPointDouble& p) { return std::abs(Dot(p - plane.Center, plane.Normal)); }

// What the planes so far have in common: a line, or only its origin.
struct Common {
    // Stays the first member, since Run sets it by position.
    double Accuracy;
    GPointDouble Origin = {};
    GVector3 Direction = {};
    bool IsLine = true;
    // Positions along Direction, measured from Origin. They start the wrong way round, so that the
    // first corner sets both.
    double From = std::numeric_limits<double>::max(), To = std::numeric_limits<double>::lowest();

    // Take the x axis as the line so far. The plane y = 0 holds it and may lengthen it, x = 3
    // reduces it to the point (3, 0, 0), and y = 5 is parallel to it and leaves nothing. Once it
    // is a point, a further plane must pass through it.
    bool Add(const FPlane& plane) {  // false when nothing is left
        const bool holdsOrigin = DistanceTo(plane, Origin) < Accuracy;
        if (!IsLine) return holdsOrigin;
        if (holdsOrigin && std::abs(Dot(Direction, plane.Normal)) < Accuracy) {
            ReachOver(plane);
            return true;
        }
        // Origin moves to the crossing, so From and To no longer fit it; nothing reads them once
        // this is false.
        IsLine = false;
        return IntPlaneLine(Origin, plane.Center, plane.Normal, Origin, Origin + Direction, WriteCrossing::Always) !=
               PlaneCrossing::Parallel;
    }

    // Takes a copy, since the size may be changed below.
    void ReachOver(FPlane plane) {
        for (double* const extent : {&plane.Length, &plane.Width})  // planes without a size still give a visible line
            if (*extent < Accuracy) *extent = std::max(100.0 * Accuracy, Math::Utility::s_AbsoluteAccuracySquare);
        GPointDouble corners[4];
        plane.GetCornerPoints(corners);
        for (const GPointDouble& corner : corners) {
            // The range only grows: corners from -2 to 3 and then from -1 to 7 give -2 to 7.
            From = std::min(From, Dot(corner - Origin, Direction));
            To = std::max(To, Dot(corner - Origin, Direction));
        }
    }

    Multiline ToLine() const {
        constexpr double RefuseNoPoint = -1.0;
        Multiline line;
        // If the corners all fall on nearly one spot, the end is moved on, so that the line has
        // two different points.
        for (const double along : {From, To - From < Accuracy ? To + Accuracy : To})
            line.InsertBack(Origin + along * Direction, RefuseNoPoint);
        return line;
    }
};

Result<Output, ExitCode> Run(const IntersectionBetweenPlanes::Input& iParam) {
    const std::vector<FPlane>& planes = iParam.Planes;
    if (planes.size() < 2) return {{}, ExitCode::TooFewPlanes};
    const auto isUsable = [](const FPlane& plane) {
        return plane.IsInitialized() && IsFinite(plane.Center) && IsFinite(plane.Normal);
    };
    if (!std::ranges::all_of(planes, isUsable)) return {{}, ExitCode::UninitializedPlane};

    const FPlane &a = planes[0], &b = planes[1];
    // For unit normals this is the squared sine of their angle: an accuracy of 1e-6 lets a sine up
    // to 0.001 pass as parallel. Parallel planes that are apart aren't caught here and end as
    // NoCommonIntersection.
    if (Cross(a.Normal, b.Normal).SquareLength() < iParam.Accuracy && DistanceTo(a, b.Center) < iParam.Accuracy)
        return {{}, ExitCode::CoincidentPlanes};
    Common common{iParam.Accuracy};
    if (!IntPlanePlane(a.Center, a.Normal, b.Center, b.Normal, common.Origin, common.Direction))
        return {{}, ExitCode::NoCommonIntersection};
    common.ReachOver(a);
    common.ReachOver(b);
    for (std::size_t i = 2; i < planes.size(); ++i)
        if (!common.Add(planes[i])) return {{}, ExitCode::NoCommonIntersection};

    if (common.IsLine) return {{common.ToLine(), std::nullopt}, ExitCode::Success};
    return {{std::nullopt, common.Origin}, ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> IntersectionBetweenPlanes::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Intersection
