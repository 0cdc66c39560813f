/*
 * Works out from the outline of a marking where its end or its two sides are. An outline reduced
 * to four corners tells by its longest side whether the marking ends in the sphere, and which of
 * its sides is that end. The other two functions start from the point of a contour nearest to the
 * seed: one checks whether it lies on a given edge, the other follows the line through it and the
 * seed to the opposite side. No state is shared, and failures come back as false, an empty line or
 * a code.
 */
#include <algorithm>
#include <cmath>

#include "kyl/algo/extraction/whiteline/WhiteLineExtractor.h"
#include "kyl/algo/intersection/IntersectionMultilineLine.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/platform/Exception.h"

namespace kyl::Algo::Extraction::WhiteLineExtractor {

using Projection::ProjectPointOnMultiline;

namespace {

constexpr int Sides = 4;

bool IsQuadrilateral(const GMultiLine& line) { return line.IsClosed() && line.GetPointCount() == Sides + 1; }

}  // namespace

bool IsLineExtremity(double radius, const GMultiLine& quadrilateral) {
    if (!IsQuadrilateral(quadrilateral)) return false;
    double longest = 0.0;
    // The last step reads point 4, which repeats the first corner, so the closing side is measured
    // too.
    for (int i = 0; i < Sides; ++i)
        longest = std::max(longest, (quadrilateral.GetPoint(i + 1) - quadrilateral.GetPoint(i)).Length());
    // With a radius of 0.5, a longest side between 0.95 and 1.05 counts as crossing the whole
    // sphere.
    return std::abs(longest - 2.0 * radius) > 0.1 * radius;
}

GMultiLine GetExtremityEdge(const GPointDouble& seed, double radius, const GMultiLine& quadrilateral) try {
    if (!IsQuadrilateral(quadrilateral)) return {};
    const auto corner = [&](int i) { return quadrilateral.GetPoint(i % Sides); };
    const auto fromSphere = [&](int side) {
        // The absolute value treats a middle just inside the sphere like one just outside.
        return std::abs(((corner(side) + corner(side + 1)) * 0.5 - seed).Length() - radius);
    };
    const int cut = std::ranges::min({0, 1, 2, 3}, {}, fromSphere);
    // The opposite side starts two corners further on, and the indices wrap around: for cut = 3
    // these are corners 1 and 2.
    return {corner(cut + 2), corner(cut + 3)};
} catch (...) {
    HandleException();
    return {};
}

bool IsClosestLineOfTheContour(const GPointDouble& seed, const GMultiLine& contour, const GMultiLine& edge) try {
    const auto [foot, code] = ProjectPointOnMultiline::Compute({seed, HandleOf(contour)});
    double coordinate = 0.0;
    // The position along the edge isn't used, only whether the point is found on it. The edge
    // should therefore be a side of this same contour.
    return code == ProjectPointOnMultiline::ExitCode::Success &&
           MultilineToolbox::CurvilinearDistance(HandleOf(edge), foot.ProjectedPoint, coordinate, nullptr, nullptr);
} catch (...) {
    HandleException();
    return false;
}

unsigned GetOpposedPointsOnContour(const GPointDouble& seed, const GMultiLine& contour, const GPointDouble& planePoint,
                                   const GVector3& planeNormal, std::pair<GPointDouble, GPointDouble>& opposed) try {
    using Intersection::IntersectionMultilineLine;
    const auto [foot, footCode] = ProjectPointOnMultiline::Compute({seed, HandleOf(contour)});
    if (footCode != ProjectPointOnMultiline::ExitCode::Success) return OpposedResult::NoNearestPoint;
    const GPointDouble& nearest = foot.ProjectedPoint;

    // Both go into the plane: the rounding of the contour would tilt the line through two near points out of it.
    GPointDouble from = nearest, through = seed;
    // Projection moves the two copies in place, while "nearest" remains the point on the contour
    // that is handed back.
    if (from.Projection(planePoint, planeNormal) != 0 || through.Projection(planePoint, planeNormal) != 0)
        return OpposedResult::InvalidPlane;
    const auto [crossings, code] =
        IntersectionMultilineLine::Compute({HandleOf(contour), Data::Feature::FLine(from, through)});
    if (code != IntersectionMultilineLine::ExitCode::Success) return OpposedResult::IntersectionFailed;
    if (crossings.Points.size() < 2) return OpposedResult::TooFewCrossings;

    const auto away = [&](const GPointDouble& p) { return (p - nearest).SquareLength(); };
    // One of the two crossings can be the nearest point itself, so the one farther from it is
    // taken as the other side.
    opposed = {nearest, std::ranges::max(crossings.Points[0], crossings.Points[1], {}, away)};
    return OpposedResult::Found;
} catch (...) {
    HandleException();
    return OpposedResult::IntersectionFailed;
}

}  // namespace kyl::Algo::Extraction::WhiteLineExtractor
