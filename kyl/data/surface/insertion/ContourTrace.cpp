// A trace is closed when as many of its edges arrive at each vertex as leave it. It may also end where the surface
// does: it parts the mesh all the same.
#include "kyl/data/surface/insertion/ContourTrace_internal.h"

#include <algorithm>
#include <unordered_map>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/CloseContourOnMesh.h"
#include "kyl/data/surface/insertion/ContourEdges_internal.h"
#include "kyl/data/surface/insertion/SegmentCut_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Data::Surface {

using Algo::MeshToolbox::LineSegment;

namespace Details {

bool HasLooseEnd(const ContourTrace& trace) {
    std::unordered_map<const MeshVertex*, int> balance;
    for (const auto& [from, to] : trace.Edges) --balance[from], ++balance[to];
    return std::ranges::any_of(balance, [](const auto& at) { return at.second != 0 && !IsAtEndOfSurface(at.first); });
}

namespace {

LineSegment SideOf(const MeshVertex* from, const MeshVertex* to) {
    Triangle* const t = FindTriangleWithEdge(from, to);
    return t ? LineSegment{t, static_cast<signed char>(t->FindVertexIndex(from))} : LineSegment{};
}

// Some have no triangle.
std::vector<LineSegment> SidesToMark(Mesh& mesh, const ContourTrace& trace, const Thermometer* onlyForStop) {
    std::vector<LineSegment> sides;
    if (trace.IsClosed && HasLooseEnd(trace)) {
        Algo::MeshToolbox::SegmentMap segments;
        for (const auto& [from, to] : trace.Edges) segments[from][0] = SideOf(to, from);
        Algo::MeshToolbox::CloseContourOnMesh(mesh, segments);
        for (const auto& [vertex, both] : segments) sides.insert(sides.end(), both.begin(), both.end());
    } else {
        for (const auto& [from, to] : trace.Edges) {
            ThrowIfStopped(onlyForStop);
            sides.insert(sides.end(), {SideOf(from, to), SideOf(to, from)});
        }
    }
    return sides;
}

}  // namespace

void MarkExactly(Mesh& mesh, const std::vector<ContourTrace>& traces, const Thermometer* onlyForStop) {
    for (Triangle* const t : mesh.Convert().Triangles) t->Flags &= std::uint8_t(~Triangle::EdgeFlags);
    for (const ContourTrace& trace : traces) {
        for (const auto& [t, edge] : SidesToMark(mesh, trace, onlyForStop)) {
            if (t) FlagContourEdge_Private(*t, edge);
        }
    }
}

}  // namespace Details

void GPolyhedron::ReflagContourEdges_Private(Mesh& mesh, const Collection::TableSimpleOf<Line::GMultiLine>& contours,
                                             const ContourPointMap& vertices) {
    const auto vertexAt = [&](const GPointDouble& p) {
        const auto known = vertices.find(&p);
        return known != vertices.end() && mesh.Convert().Vertices.IsPresent(known->second) ? known->second : nullptr;
    };
    std::vector<Details::ContourTrace> traces;
    for (const Line::GMultiLine* const contour : contours) {
        Details::ContourTrace& trace = traces.emplace_back();
        trace.IsClosed = contour->IsClosed();
        for (std::uint32_t i = 1; i < contour->GetPointCount(); ++i) {
            const bool comesBack = trace.IsClosed && i + 1 == contour->GetPointCount();
            MeshVertex *const a = vertexAt(contour->GetPoint(i - 1)), *const b = vertexAt(
                                                                          contour->GetPoint(comesBack ? 0 : i));
            if (a && b && (Details::FindTriangleWithEdge(a, b) || Details::FindTriangleWithEdge(b, a)))
                trace.Edges.emplace_back(a, b);
        }
    }
    Details::MarkExactly(mesh, traces);
}

}  // namespace kyl::Data::Surface
