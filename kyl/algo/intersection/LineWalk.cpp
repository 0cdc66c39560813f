// Each ray starts a step of the absolute accuracy beyond the last crossing, so that an edge or a vertex, which several
// triangles share, is met once. A ray that runs in a triangle would meet it again at every step: such a
// triangle is passed as a whole.
#include <algorithm>
#include <cmath>

#include "kyl/algo/intersection/LineWalk_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Intersection::Details {

using Projection::ProjectPointOnMesh;

namespace {

// How far the line gets from a point of the triangle before it passes an edge, seen square to the triangle; 0 for a
// line that leaves the plane.
double RunInTriangle(const Triangle& t, const GPointDouble& p, const GVector3& direction) {
    constexpr double LeastSine = 1e-9;  // between the line and an edge or a plane; below it they run together
    const GVector3 normal = t.GetNormal(1);
    if (!normal.IsValid() || std::abs(Dot(direction, normal)) > LeastSine) return 0.0;
    double run = t.LongestEdge();
    for (int j = 0; j < 3; ++j) {
        const GVector3 outwards = Cross(t.Corner(Data::Primitive::NextCorner(j)) - t.Corner(j), normal).Normalized();
        const double sine = Dot(direction, outwards);
        if (sine > LeastSine) run = std::min(run, Dot(t.Corner(j) - p, outwards) / sine);
    }
    return std::max(run, 0.0);
}

}  // namespace

bool LineWalk::AppendCrossings(double from, double to, std::vector<GPointDouble>& points, Thermometer* progress) const {
    const double accuracy = Math::Utility::s_AbsoluteAccuracy;
    const Triangle* previous = nullptr;
    for (double step = accuracy; from <= to;) {
        const Thermometer query(0.5, ThermoShare::OfRest, progress);
        const bool isRay = std::isfinite(from);
        const GPointDouble start = isRay ? Origin + from * Direction : Origin;
        const auto [hit, code] = ProjectPointOnMesh::Compute({Mesh, start, Direction, isRay});
        if (code != ProjectPointOnMesh::ExitCode::Success) return code == ProjectPointOnMesh::ExitCode::NoProjection;

        const double at = Dot(hit.ProjectedPoint - Origin, Direction);
        if (!(at <= to)) break;
        if (hit.ProjectionTriangle == previous || at < from - step / 2.0) {  // rounding has swallowed the step
            step *= 2.0;
            from += step;
            continue;
        }
        // A stretch that goes on from the last triangle has no new start.
        const double run = RunInTriangle(*hit.ProjectionTriangle, hit.ProjectedPoint, Direction);
        if (!previous || run == 0.0 || at > from + accuracy / 2.0) points.push_back(hit.ProjectedPoint);
        if (run > accuracy && at + run <= to) points.push_back(hit.ProjectedPoint + run * Direction);
        previous = hit.ProjectionTriangle;
        step = accuracy;
        from = at + run + step;
    }
    return true;
}

}  // namespace kyl::Algo::Intersection::Details
