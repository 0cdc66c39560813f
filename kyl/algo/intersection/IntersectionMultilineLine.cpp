// The polyline is cut by the plane that holds the line and stands square on the polyline's own. A single segment has no
// plane: its point nearest to the line is taken.
#include "kyl/algo/intersection/IntersectionMultilineLine.h"

#include "kyl/algo/intersection/IntersectionMultilinePlane.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"

namespace kyl::Algo::Intersection {

using Math::Utility::s_AbsoluteAccuracy;
using Input = IntersectionMultilineLine::Input;
using Output = IntersectionMultilineLine::Output;
using ExitCode = IntersectionMultilineLine::ExitCode;

namespace {

// With two points there is one pair of lines to compare. Where a point is found but lies beyond an
// end that wasn't asked for, the output stays empty and the code is still Success or NotCoplanar.
Result<Output, ExitCode> CutSegment(const Input& iParam) {
    using namespace Math::Intersection;
    const GPointDouble &start = iParam.Multiline[0], &end = iParam.Multiline[1];
    GPointDouble p;
    const unsigned flags = IntLine3D(p, iParam.Line.GetStart(), iParam.Line.GetEnd(), start, end, s_AbsoluteAccuracy);
    if (!(flags & Line3DFound)) return {{}, ExitCode::NoIntersection};

    // Moves the point onto the segment's line and tells where it is: 0 at the start, 1 at the end.
    // On a segment from x = 0 to x = 4, a foot at x = 5 gives 1.25 and belongs to the last end, x
    // = -1 gives -0.25 and belongs to the first. The foot is needed beyond the ends too.
    const double along = Math::Projection::ProjPtLine(p, p, start, end, Math::Projection::WriteFoot::Always);
    Output output;
    if (along < 0.0 && iParam.ComputeFirstSegmentIntersection) output.FirstSegmentIntersection = p;
    if (along > 1.0 && iParam.ComputeLastSegmentIntersection) output.LastSegmentIntersection = p;
    // Both ends count as part of the segment.
    if (along >= 0.0 && along <= 1.0) output.Points = {p};
    // Lines that pass each other at a distance still have a nearest point, which is returned with
    // NotCoplanar.
    return {std::move(output), flags & Line3DMeet ? ExitCode::Success : ExitCode::NotCoplanar};
}

Result<Output, ExitCode> CutByPlane(const Input& iParam) {
    const Data::Feature::FLine& line = iParam.Line;
    GVector3 normal;
    GPointDouble middle;
    if (iParam.Multiline.GetAverageNormal(normal, middle) == Multiline::ExitCodeNormal::NoNormal)
        return {{}, ExitCode::NoIntersection};
    normal.Normalize();
    // The normal of the cutting plane, which holds both the line and the normal of the polyline.
    // For a polyline in the xy plane and a line along x, z cross x gives y, so the cut is at a
    // constant y. A line along z gives no such plane, as the product is null.
    const GVector3 across = Cross(normal, line.Normal);
    if (across.SquareLength() < Math::Utility::s_AbsoluteAccuracySquare) return {{}, ExitCode::NoIntersection};

    // The extensions beyond the first and last segment are left to the plane version too, and its
    // output is passed on as it is.
    auto [output, code] = IntersectionMultilinePlane::Compute(
        {iParam.Multiline, Data::Feature::FPlane(line.Center, across), iParam.ComputeFirstSegmentIntersection,
         iParam.ComputeLastSegmentIntersection});
    if (code != IntersectionMultilinePlane::ExitCode::Success) return {{}, ExitCode::NoIntersection};
    // A true distance only because the normal was normalized above.
    const auto isInPlane = [&](const GPointDouble& p) {
        return std::abs(Dot(p - middle, normal)) < s_AbsoluteAccuracy;
    };
    // Two points of the line in the mean plane put all of it there. Otherwise the points are those
    // seen square to the plane, and the code says so.
    const bool isCoplanar = isInPlane(line.GetStart()) && isInPlane(line.GetEnd());
    return {std::move(output), isCoplanar ? ExitCode::Success : ExitCode::NotCoplanar};
}

Result<Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().Multiline("IntersectionMultilineLine_Multiline", iParam.Multiline);
    DebugTool::Dump().Feature("IntersectionMultilineLine_Line", iParam.Line);
    if (iParam.Multiline.GetPointCount() < 2) return {{}, ExitCode::TooFewPoints};
    // Tested here because a null direction would make the cross product null as well and come out
    // as NoIntersection.
    if (iParam.Line.Normal.equals({})) return {{}, ExitCode::NullDirection};
    return iParam.Multiline.GetPointCount() == 2 ? CutSegment(iParam) : CutByPlane(iParam);
}

}  // namespace

Result<Output, ExitCode> IntersectionMultilineLine::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multiline, static_cast<const Data::Feature::GFeature&>(iParam.Line),
              iParam.ComputeFirstSegmentIntersection, iParam.ComputeLastSegmentIntersection, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::NoIntersection, [&] { return Run(iParam); });
}

}  // namespace kyl::Algo::Intersection
