// Closed lines that lie in the surface or close to it, with mesh on both sides, such as a plane's sections through a
// solid. They need no band and no joint: the mesh is cut along their way over it, one side goes, and the new rim moves
// to the line. The way is that of plane sections between the feet of the line's points.
//
// A side goes that is a mere strip, such as the ragged rim beyond an outline. Else that one goes on which parallel
// lines would be shorter, so that a line in the middle of a sheet makes a hole. By how much they grow with their
// distance tells the line's total geodesic curvature: the angles of the surface at the line's vertices, less the half
// turns.
#include "kyl/algo/deformation/borders/InlaidLines_internal.h"

#include <algorithm>
#include <cassert>
#include <numbers>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/projection/SurfaceWalk_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/math/Angles.h"

namespace kyl::Algo::Deformation {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Math::Utility::s_AbsoluteAccuracy;
using Projection::Details::SurfacePoint;

namespace {

double DistanceToSegment(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b) {
    return LineLocator(Multiline{a, b}).DistanceTo(p);
}

// The nearest place on the surface. None when it is farther away than the tolerance, or at a rim.
std::optional<SurfacePoint> FootOf(const GPointDouble& p, const Mesh& mesh, double tolerance) {
    using Projection::ProjectPointOnMesh;
    const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = mesh, .PointToProject = p});
    if (code != ProjectPointOnMesh::ExitCode::Success || (foot.ProjectedPoint - p).Length() > tolerance) return {};
    const Triangle& t = *foot.ProjectionTriangle;
    for (int edge = 0; edge < 3; ++edge)
        if (!t.Neighbor[edge] && DistanceToSegment(p, t.Corner(edge), t.Corner(NextCorner(edge))) <= tolerance)
            return {};
    return SurfacePoint{foot.ProjectedPoint, foot.ProjectionTriangle};
}

// The way of a closed line over the mesh. Empty when it has none, or is too far away somewhere.
InlaidWay InlaidIn(const Mesh& mesh, const Multiline& line, double tolerance) {
    if (!line.IsClosed() || line.GetPointCount() < 4) return {};
    InlaidWay way;
    std::vector<SurfacePoint> feet;
    for (const GPointDouble& p : line) {
        const std::optional<SurfacePoint> foot = FootOf(p, mesh, tolerance);
        if (!foot) return {};
        feet.push_back(*foot);
        way.IsExact &= (foot->Point - p).Length() <= s_AbsoluteAccuracy;
    }
    const LineLocator locator(line);
    std::vector<GPointDouble> points{feet[0].Point};
    std::vector<double>& parameters = way.Parameters = {0.0};
    for (std::size_t i = 0; i + 1 < feet.size(); ++i) {
        const auto between = Projection::Details::FindWayRound(feet[i], feet[i + 1]);
        if (!between) return {};
        const GPointDouble from = feet[i].Point, to = feet[i + 1].Point;
        for (const SurfacePoint& at : *between) {
            const double distance = locator.DistanceTo(at.Point);
            if (distance > tolerance) return {};
            way.IsExact &= distance <= s_AbsoluteAccuracy;
            const double before = (at.Point - from).Length(), after = (at.Point - to).Length();
            if (std::min((at.Point - points.back()).Length(), after) <= s_AbsoluteAccuracy) continue;
            points.push_back(at.Point);
            parameters.push_back(double(i) + before / (before + after));
        }
        if ((to - points.back()).Length() <= s_AbsoluteAccuracy) continue;
        points.push_back(to);
        parameters.push_back(double(i + 1));
    }
    if (points.size() < 4) return {};
    points.back() = points.front();
    parameters.back() = locator.LastParameter();
    way.Line = Multiline(points);
    way.Line.Close();
    assert(way.Line.GetPointCount() == parameters.size());
    return way;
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
        sum.IsStrip &= side.IsStrip;
    }
    return lines;
}

// Whether a line lies in the plane of another one, and the surface passes through that plane there.
bool IsSectionOfSamePlane(const InlaidLine& line, const InlaidLine& first, double tolerance) {
    constexpr double SameNormal = 0.999, Steepness = 0.25;  // a cosine, and a sine: a flat face may hold the line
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
    const double tolerance = m_ReconstructionDist / 6.0;  // the rim won't fold when it moves by so much
    ForEachInParallel(m_Borders, [&](std::size_t i) {
        m_Borders[i]->m_Inlaid = InlaidIn(m_Mesh, m_Borders[i]->m_SmoothLine, tolerance);
    });
}

// The surface within the reconstruction distance goes along, the less the farther away it is.
void KylSetBordersInternal::MoveRimsToInlaidLines() {
    MeshCore& mesh = CoreOf(m_Mesh);
    std::unordered_map<MeshVertex*, GVector3> motions;
    for (const auto& border : m_Borders) {
        if (border->m_Inlaid.IsExact || border->m_OuterChains.empty()) continue;
        const LineLocator way(border->m_Inlaid.Line), line(border->m_SmoothLine);
        const std::vector<double>& parameters = border->m_Inlaid.Parameters;
        const auto motionAt = [&](double onWay) {
            const auto i = std::min(std::size_t(onWay), parameters.size() - 2);
            return line.PointAt(std::lerp(parameters[i], parameters[i + 1], onWay - double(i))) - way.PointAt(onWay);
        };
        const auto share = [&](const MeshVertex* v) {
            return std::max(0.0, 1.0 - way.DistanceTo(v->Position) / m_ReconstructionDist);
        };

        std::set<GPointDouble> rim;
        for (const Multiline& chain : border->m_OuterChains) rim.insert(chain.begin(), chain.end());
        std::vector<Triangle*> atRim;
        for (Triangle* const t : mesh.Triangles)
            for (int edge = 0; edge < 3; ++edge)
                if (!t->Neighbor[edge] && rim.contains(t->Corner(edge))) atRim.push_back(t);
        const std::vector<Triangle*> near = Data::Surface::FloodTriangles(atRim, [&](const Triangle& from, int edge) {
            return share(from.Vertex[edge]) > 0.0 || share(from.Vertex[NextCorner(edge)]) > 0.0;
        });
        std::unordered_set<MeshVertex*> moving;
        for (const Triangle* const t : near) moving.insert(std::begin(t->Vertex), std::end(t->Vertex));
        for (MeshVertex* const v : moving) motions[v] += motionAt(way.ParameterOnPolyline(v->Position)) * share(v);
    }
    if (motions.empty()) return;
    const Data::Surface::MeshEdit edit(mesh);
    for (const auto& [v, motion] : motions) v->Position += motion;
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
        bool isLeftStrip = true, isRightStrip = true;
        for (const InlaidLine& line : others) {
            const double sign = isTurned(line) ? -1.0 : 1.0;
            isLeftStrip &= (isTurned(line) ? line.Right : line.Left).IsStrip;
            isRightStrip &= (isTurned(line) ? line.Left : line.Right).IsStrip;
            turning += sign * (line.Left.Turning - line.Right.Turning);
            area += sign * (line.Left.Area - line.Right.Area);
        }
        const bool keepsLeft = isLeftStrip != isRightStrip       ? isRightStrip
                               : std::abs(turning) > SameTurning ? turning > 0.0
                                                                 : area >= 0.0;
        for (const InlaidLine& line : others) {
            line.Owner->m_KeepsLeft = keepsLeft != isTurned(line);
            const InlaidSide& staying = line.Owner->m_KeepsLeft ? line.Left : line.Right;
            line.Owner->m_IsHole = staying.Outwards > 0.5 * line.Owner->m_SmoothLine.GetLength();
        }
        left.erase(others.begin(), others.end());
    }
}

}  // namespace kyl::Algo::Deformation
