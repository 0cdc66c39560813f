// Each segment is walked a little beyond its ends, or rounding could hide a crossing at a vertex from both of its
// segments. Then both find it, and the second finding is dropped.
#include "kyl/algo/intersection/IntersectionMultilineMesh.h"

#include "kyl/algo/intersection/LineWalk_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Intersection {

using Output = IntersectionMultilineMesh::Output;
using ExitCode = IntersectionMultilineMesh::ExitCode;

namespace {

std::vector<GPointDouble> CrossingsOf(const Multiline& line, const Mesh& mesh) {
    // Half the accuracy on each side, so that the findings of two neighbouring segments around
    // their common vertex are close enough to be taken as equal.
    const double overshoot = Math::Utility::s_AbsoluteAccuracy / 2.0;
    std::vector<GPointDouble> points;
    for (unsigned i = 1; i < line.GetPointCount(); ++i) {
        const GPointDouble &start = line[i - 1], &end = line[i];
        GVector3 direction = end - start;
        // The direction becomes a unit vector, so positions in the walk are lengths, and the
        // segment's end is at its length.
        const double length = direction.Normalize();
        const std::size_t first = points.size();
        // A projection fails for a segment without direction, which crosses nothing.
        Details::LineWalk{mesh, start, direction}.AppendCrossings(-overshoot, length + overshoot, points);
        // The vertex is the last finding of the previous segment and the first of this one, as
        // crossings come in order along the walk. With V found before, and V and W now, the second
        // V goes and W stays. The index tests cover a segment without findings and one with
        // nothing before it.
        if (first > 0 && first < points.size() && points[first].IsEqual(start) && points[first - 1].IsEqual(start))
            points.erase(points.begin() + first);
    }
    const auto isAtSeam = [&](const GPointDouble& p) { return line.IsClosed() && p.IsEqual(line.GetFirstPoint()); };
    // The start of a closed polyline is also its end, so the first and the last segment may both
    // find it. With a single point, front and back are the same one, which must stay.
    if (points.size() > 1 && isAtSeam(points.front()) && isAtSeam(points.back())) points.pop_back();
    return points;
}

// Sends a ray from the end, away from its neighbour, so it prolongs the segment outwards. Every
// failure of the projection, not only a miss, gives no point.
std::optional<GPointDouble> CrossingBeyond(const GPointDouble& end, const GPointDouble& before, const Mesh& mesh) {
    using Projection::ProjectPointOnMesh;
    const auto [hit, code] = ProjectPointOnMesh::Compute({.Mesh = mesh,
                                                          .PointToProject = end,
                                                          .ProjDirection = end - before,
                                                          .ConsiderThePointToProjectAsTheOriginOfProjDir = true});
    return code == ProjectPointOnMesh::ExitCode::Success ? std::optional(hit.ProjectedPoint) : std::nullopt;
}

Result<Output, ExitCode> Run(const IntersectionMultilineMesh::Input& iParam) {
    const Multiline& line = iParam.Multiline;
    DebugTool::Dump().Multiline("IntersectionMultiline_Multiline", line);
    DebugTool::Dump().Mesh("IntersectionMultiline_Mesh", iParam.Mesh);
    const unsigned count = line.GetPointCount();
    // Also guards the accesses to the second and the last but one point below.
    if (count < 2) return {{}, ExitCode::TooFewPoints};
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};

    Output output;
    output.Points = CrossingsOf(line, iParam.Mesh);
    // The ends are prolonged whether or not the polyline itself crosses the mesh, and finding
    // nothing there doesn't change the exit code.
    if (iParam.ComputeFirstSegmentIntersection)
        output.FirstSegmentIntersection = CrossingBeyond(line[0], line[1], iParam.Mesh);
    if (iParam.ComputeLastSegmentIntersection)
        output.LastSegmentIntersection = CrossingBeyond(line[count - 1], line[count - 2], iParam.Mesh);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> IntersectionMultilineMesh::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multiline, iParam.Mesh);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Intersection
