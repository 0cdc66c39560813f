// Closed lines that lie in the surface, with mesh on both sides, such as a plane's sections through a solid. They need
// no band and no joint: the mesh is cut along the line itself, and one side goes. It is the one on which parallel lines
// would be shorter, so that a line in the middle of a sheet makes a hole. By how much they grow with their distance
// tells the line's total geodesic curvature: the angles of the surface at the line's vertices, less the half turns.
#include "kyl/algo/deformation/borders/InlaidLines_internal.h"

#include <algorithm>
#include <numbers>

#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/projection/ProjectMultilineOnMesh.h"
#include "kyl/algo/projection/ProjectPointOnMesh.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/math/Angles.h"

namespace kyl::Algo::Deformation {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

double DistanceToSegment(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b) {
    return LineLocator(Multiline{a, b}).DistanceTo(p);
}

// Whether a point lies near the surface, and not at its rim.
bool IsInlaid(const GPointDouble& p, const Mesh& mesh, double tolerance) {
    using Projection::ProjectPointOnMesh;
    const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = mesh, .PointToProject = p});
    if (code != ProjectPointOnMesh::ExitCode::Success || (foot.ProjectedPoint - p).Length() > tolerance) return false;
    const Triangle& t = *foot.ProjectionTriangle;
    for (int edge = 0; edge < 3; ++edge)
        if (!t.Neighbor[edge] && DistanceToSegment(p, t.Corner(edge), t.Corner(NextCorner(edge))) <= tolerance)
            return false;
    return true;
}

// The way of a closed line over the mesh. Empty when it has none, or is too far away somewhere.
Multiline InlaidIn(const Mesh& mesh, const Multiline& line, double tolerance) {
    using Projection::ProjectMultilineOnMesh;
    if (!line.IsClosed() || line.GetPointCount() < 4) return {};
    for (const GPointDouble& p : line)
        if (!IsInlaid(p, mesh, tolerance)) return {};
    const auto [laid, code] =
        ProjectMultilineOnMesh::Compute({.Mesh = mesh, .MultilineToProject = line, .UseAlongDirection = true});
    if (code != ProjectMultilineOnMesh::ExitCode::Success || laid.ProjectedMultilines.size() != 1) return {};
    const Multiline& way = laid.ProjectedMultilines[0];
    const LineLocator locator(line);
    const auto isNear = [&](const GPointDouble& p) {
        return locator.DistanceTo(p) <= tolerance && IsInlaid(p, mesh, tolerance);
    };
    return way.IsClosed() && std::ranges::all_of(way, isNear) ? way : Multiline();
}

// The two sides of a line, each summed over the parts of the mesh there.
struct InlaidLine {
    Border* Owner = nullptr;
    InlaidSide Left, Right;
};

std::vector<InlaidLine> SumUp(const std::vector<InlaidSide>& sides) {
    std::vector<InlaidLine> lines;
    for (const InlaidSide& side : sides) {
        auto line = std::ranges::find(lines, side.Owner, &InlaidLine::Owner);
        if (line == lines.end()) line = lines.insert(line, {side.Owner, {}, {}});
        InlaidSide& sum = side.IsLeft ? line->Left : line->Right;
        sum.Turning += side.Turning;
        sum.Inwards += side.Inwards;
        sum.Outwards += side.Outwards;
        sum.Area += side.Area;
    }
    return lines;
}

// Whether a line lies in the plane of another one, and the surface passes through that plane there.
bool IsSectionOfSamePlane(const InlaidLine& line, const InlaidLine& first, double tolerance) {
    constexpr double SameNormal = 0.999, Steepness = 0.25;
    const GVector3& normal = first.Owner->m_Normal;
    const double length = line.Owner->m_SmoothLine.GetLength();
    const double left = Dot(line.Left.Inwards, normal) / length, right = Dot(line.Right.Inwards, normal) / length;
    return std::abs(Dot(line.Owner->m_Normal, normal)) > SameNormal &&
           std::abs(Dot(line.Owner->m_Center - first.Owner->m_Center, normal)) < tolerance && left * right < 0.0 &&
           std::min(std::abs(left), std::abs(right)) > Steepness;
}

}  // namespace

void KylSetBordersInternal::FindInlaidLines() {
    if (m_Mesh.IsEmpty()) return;
    m_Mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const double tolerance = 10.0 * Math::Utility::s_AbsoluteAccuracy;
    for (const auto& border : m_Borders) border->m_InlaidLine = InlaidIn(m_Mesh, border->m_SmoothLine, tolerance);
}

void InlaidSide::AddEdge(const Triangle& t, int edge) {
    const GPointDouble &from = t.Corner(edge), &to = t.Corner(NextCorner(edge));
    const GVector3 inwards = Cross(t.GetNormal(1), to - from);  // as long as the edge
    Inwards += inwards;
    Outwards += Dot(inwards, Cross((to - from).Normalized(), Owner->m_Normal));

    Turning -= std::numbers::pi;
    for (Data::Primitive::TriangleFanCursor fan(&t, t.Vertex[edge]); fan.IsInside(); fan.Backward()) {
        const Triangle& beside = *fan.GetTriangle();
        const int corner = fan.GetCorner();
        Turning += Math::Trigo::Angle(beside.Corner(NextCorner(corner)) - beside.Corner(corner),
                                      beside.Corner(PreviousCorner(corner)) - beside.Corner(corner));
    }
}

void InlaidSide::SetDirection(bool isLeft) {
    IsLeft = isLeft;
    if (!isLeft) Outwards = -Outwards;
}

void ChooseStayingSides(const std::vector<InlaidSide>& sides, double tolerance) {
    constexpr double SameTurning = 1e-6;  // on both sides of a prism
    std::vector<InlaidLine> left = SumUp(sides);
    while (!left.empty()) {
        const InlaidLine first = left.front();
        // All sections of one plane keep the same side of it, or the two halves would hang together.
        const auto others = std::ranges::stable_partition(left, [&](const InlaidLine& line) {
            return line.Owner != first.Owner &&
                   !(IsSectionOfSamePlane(first, first, tolerance) && IsSectionOfSamePlane(line, first, tolerance));
        });
        const auto isTurned = [&](const InlaidLine& line) {
            return Dot(line.Left.Inwards, first.Left.Inwards) < 0.0 && line.Owner != first.Owner;
        };
        double turning = 0.0, area = 0.0;  // by which the first line's left side is ahead
        for (const InlaidLine& line : others) {
            const double sign = isTurned(line) ? -1.0 : 1.0;
            turning += sign * (line.Left.Turning - line.Right.Turning);
            area += sign * (line.Left.Area - line.Right.Area);
        }
        const bool keepsLeft = std::abs(turning) > SameTurning ? turning > 0.0 : area >= 0.0;
        for (const InlaidLine& line : others) {
            line.Owner->m_KeepsLeft = keepsLeft != isTurned(line);
            const InlaidSide& staying = line.Owner->m_KeepsLeft ? line.Left : line.Right;
            line.Owner->m_IsHole = staying.Outwards > 0.5 * line.Owner->m_SmoothLine.GetLength();
        }
        left.erase(others.begin(), others.end());
    }
}

}  // namespace kyl::Algo::Deformation
