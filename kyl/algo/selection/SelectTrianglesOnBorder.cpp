// The border is walked by the mesh's links, and the contour only confirms each step. The walk comes to a vertex along a
// free edge, turns around it through its triangles, and leaves along the free edge that ends the turn. From each
// triangle that it meets the band grows breadth first; no triangle is measured twice.
//
// Where borders touch in a vertex, the contour may go on in another fan, to which no link leads; and its first
// point may lie on the edge of some other triangle too. Only then are the free edges of the whole mesh listed, and the
// walk sets out from the one that the contour takes.
#include "kyl/algo/selection/SelectTrianglesOnBorder.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <optional>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Selection {

using ExitCode = SelectTrianglesOnBorder::ExitCode;

namespace Details {
namespace {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Primitive::TriangleFanCursor;
using Corner = std::pair<const MeshVertex*, const Triangle*>;  // both null when there is none

bool IsAt(const MeshVertex& v, const GPointDouble& p) {
    return (v.Position - p).SquareLength() <= Math::Utility::s_AbsoluteAccuracySquare;
}

const MeshVertex* FindVertexAt(const Triangle& t, const GPointDouble& p) {
    const auto found = std::ranges::find_if(t.Vertex, [&](const MeshVertex* v) { return IsAt(*v, p); });
    return found == std::end(t.Vertex) ? nullptr : *found;
}

Corner FindCorrespondingVertex(const Mesh& mesh, const GPointDouble& p) {
    using Projection::ProjectPointOnMesh;
    const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = mesh, .PointToProject = p});
    if (code != ProjectPointOnMesh::ExitCode::Success) return {};
    const MeshVertex* const v = FindVertexAt(*foot.ProjectionTriangle, foot.ProjectedPoint);
    return v ? Corner(v, foot.ProjectionTriangle) : Corner();
}

// The free edge at v that doesn't lead to the next point, and so lies behind the walk: its other end, and its triangle.
Corner FindFirstTriangle(const std::vector<const Triangle*>& fan, const MeshVertex& v, const GPointDouble& nextPoint) {
    const MeshVertex* ahead = nullptr;
    for (const Triangle* const t : fan)
        if (!ahead) ahead = FindVertexAt(*t, nextPoint);
    if (!ahead) return {};
    for (const Triangle* const t : fan) {
        const int corner = t->FindVertexIndex(&v), next = NextCorner(corner), previous = PreviousCorner(corner);
        assert(corner >= 0);
        if (!t->Neighbor[corner] && t->Vertex[next] != ahead) return {t->Vertex[next], t};
        if (!t->Neighbor[previous] && t->Vertex[previous] != ahead) return {t->Vertex[previous], t};
    }
    return {};
}

// Where a walk sets out: at a vertex, in the triangle on the free edge behind it.
struct Start {
    Corner At;
    bool IsForward;  // that edge ends at the vertex
};

std::optional<Start> FindStartInFan(const Corner& corner, const GPointDouble& nextPoint) {
    const auto [v, t] = corner;
    if (!v) return std::nullopt;
    std::vector<const Triangle*> fan;
    WalkFan(t, v, [&](const Triangle& each, int) { fan.push_back(&each); });
    const auto [behind, first] = FindFirstTriangle(fan, *v, nextPoint);
    if (!first) return std::nullopt;
    return Start{{v, first}, first->Vertex[NextCorner(first->FindVertexIndex(behind))] == v};
}

// Finds free edges by the places of their ends. The mesh is looked through at the first question.
class FreeEdges {
public:
    explicit FreeEdges(const Mesh& mesh) : m_Mesh(mesh) {}

    std::optional<Start> FindStart(const GPointDouble& point, const GPointDouble& nextPoint) {
        if (!point.IsValid()) return std::nullopt;
        if (!m_Places) ListEnds();
        std::size_t found = m_Ends.size();
        const double squareReach = 2.0 * Math::Utility::s_AbsoluteAccuracySquare;  // IsAt decides
        m_Places->ForEachWithin(point, squareReach, [&](std::uint32_t i, double) {
            if (i < found && IsAt(*m_Ends[i].first, point) && IsAt(*m_Ends[i ^ 1].first, nextPoint)) found = i;
        });
        if (found == m_Ends.size()) return std::nullopt;

        // Back through the fan, to its other free edge.
        const auto [v, t] = m_Ends[found];
        const bool isForward = found % 2 == 0;
        TriangleFanCursor cursor(t, v);
        while (cursor.IsInside()) isForward ? cursor.Backward() : cursor.Forward();
        if (cursor.GetState() != TriangleFanCursor::State::Border) return std::nullopt;
        return Start{{v, cursor.GetTriangle()}, isForward};
    }

private:
    void ListEnds() {
        std::vector<GPointDouble> places;
        for (const Triangle* const t : m_Mesh.GetTriangles()) {
            for (int k = 0; k < 3; ++k) {
                if (t->Neighbor[k] || !t->Corner(k).IsValid() || !t->Corner(NextCorner(k)).IsValid()) continue;
                for (const MeshVertex* const v : {t->Vertex[k], t->Vertex[NextCorner(k)]}) {
                    m_Ends.emplace_back(v, t);
                    places.push_back(v->Position);
                }
            }
        }
        m_Places.emplace(places);
    }

    const Mesh& m_Mesh;
    std::vector<Corner> m_Ends;  // of each edge its start, and then its end
    std::optional<Partition::RemainingPoints> m_Places;
};

// The triangles selected so far.
class Band {
public:
    Band(const Mesh& mesh, const Multiline& contour, double distance, const Triangle& first)
        : m_First(first),
          m_SquareDistance(distance * distance),
          m_IsAccepted(mesh.GetTriangleCount()),
          m_IsRefused(mesh.GetTriangleCount()) {
        if (m_SquareDistance > 0.0) m_Contour = PolylineTree(std::vector<GPointDouble>(contour.begin(), contour.end()));
        Accept(first);
    }

    void AddTouching(const Triangle& t) {
        if (m_IsAccepted[t.TableIndex]) return;
        Accept(t);
        SelectTriangleWithDistance(t);
    }

    std::vector<unsigned> Finish() && {
        SelectTriangleWithDistance(m_First);  // some may be reached through it alone

        using Log::Verbosity;
        auto& log = DebugTool::DebugToolsManager::GetInstance().Log();
        log.LogFormatted(Verbosity::Detail, "Nb accepted : {}", m_Selected.size());
        log.LogFormatted(Verbosity::Detail, "Nb refused : {}", m_RefusedCount);
        log.LogFormatted(Verbosity::Detail, "Nb triangle selected : {}", m_Selected.size());
        return std::move(m_Selected);
    }

private:
    using PolylineTree = Partition::Segment::PolylineTree;

    void Accept(const Triangle& t) {
        m_IsAccepted[t.TableIndex] = true;
        m_Selected.push_back(t.TableIndex);
    }

    bool HasGoodDistance(const Triangle& t) const {
        const double justBeyond = std::nextafter(m_SquareDistance, std::numeric_limits<double>::infinity());
        return std::ranges::all_of(t.Vertex, [&](const MeshVertex* v) {
            return m_Contour.FindFirstNearer(v->Position, justBeyond).has_value();
        });
    }

    void SelectTriangleWithDistance(const Triangle& start) {
        if (m_SquareDistance == 0.0) return;
        m_Queue.assign(1, &start);
        for (std::size_t next = 0; next < m_Queue.size(); ++next) {
            for (const Triangle* const t : m_Queue[next]->Neighbor) {
                if (!t || m_IsAccepted[t->TableIndex] || m_IsRefused[t->TableIndex]) continue;
                if (HasGoodDistance(*t)) {
                    Accept(*t);
                    m_Queue.push_back(t);
                } else {
                    m_IsRefused[t->TableIndex] = true;
                    ++m_RefusedCount;
                }
            }
        }
    }

    const Triangle& m_First;
    PolylineTree m_Contour;
    double m_SquareDistance;
    std::vector<bool> m_IsAccepted, m_IsRefused;  // by table index
    std::size_t m_RefusedCount = 0;
    std::vector<unsigned> m_Selected;
    std::vector<const Triangle*> m_Queue;
};

// From the triangle on one free edge at a vertex to that on the other. Gives the far end of this edge; none when the
// links are broken.
Corner TurnAround(const Corner& from, bool isForward, std::uint32_t mostSteps, Band& band) {
    TriangleFanCursor cursor(from.second, from.first);
    for (std::uint32_t step = 0; step < mostSteps; ++step) {
        isForward ? cursor.Forward() : cursor.Backward();
        if (!cursor.IsInside()) break;
        band.AddTouching(*cursor.GetTriangle());
    }
    if (cursor.GetState() != TriangleFanCursor::State::Border) return {};
    const int freeEdge = cursor.GetCorner();
    return {cursor.GetTriangle()->Vertex[isForward ? NextCorner(freeEdge) : freeEdge], cursor.GetTriangle()};
}

Result<SelectTrianglesOnBorder::Output, ExitCode> Run(const SelectTrianglesOnBorder::Input& iParam) {
    const Mesh& mesh = iParam.Mesh;
    const Multiline& contour = iParam.Contour;
    DebugTool::Dump().Mesh("SelectTrianglesOnBorder_Mesh", mesh);
    DebugTool::Dump().Multiline("SelectTrianglesOnBorder_Contour", contour);
    if (!(iParam.Distance >= 0.0)) return {{}, ExitCode::NegativeDistance};
    if (contour.GetPointCount() < 2) return {{}, ExitCode::NotEnoughPoints};
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};

    ProgressStages stages(iParam.ProgressBar, {1, 9});
    General::ThermProgress search(stages.Next(), 2);
    const Corner hit = FindCorrespondingVertex(mesh, contour[0]);
    search.Progress(1, ProgressMode::Increment);
    FreeEdges freeEdges(mesh);
    std::optional<Start> start = FindStartInFan(hit, contour[1]);
    if (!start) start = freeEdges.FindStart(contour[0], contour[1]);
    if (!start) return {{}, ExitCode::ContourNotOnBorder};
    search.Progress(1, ProgressMode::Increment);

    const unsigned count = contour.GetPointCount();
    General::ThermProgress walk(stages.Next(), count);
    Band band(mesh, contour, iParam.Distance, *start->At.second);
    auto [at, isForward] = *start;
    for (unsigned i = 0; i < count; ++i) {
        if (!IsAt(*at.first, contour[i])) {
            start = i > 0 ? freeEdges.FindStart(contour[i - 1], contour[i]) : std::nullopt;
            if (!start && i + 1 == count && contour.IsClosed()) break;  // the closing side needn't be an edge
            if (!start) return {{}, ExitCode::ContourNotOnBorder};
            band.AddTouching(*start->At.second);
            isForward = start->IsForward;
            at = TurnAround(start->At, isForward, mesh.GetTriangleCount(), band);
            if (!at.first || !IsAt(*at.first, contour[i])) return {{}, ExitCode::ContourNotOnBorder};
        }
        at = TurnAround(at, isForward, mesh.GetTriangleCount(), band);
        if (!at.first) return {{}, ExitCode::ContourNotOnBorder};
        walk.Progress(1, ProgressMode::Increment);
    }
    return {{std::move(band).Finish()}, ExitCode::Success};
}

}  // namespace
}  // namespace Details

Result<SelectTrianglesOnBorder::Output, ExitCode> SelectTrianglesOnBorder::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Contour, iParam.Distance);
    return RunAlgorithm(ExitCode::UnexpectedError, Details::Run, iParam);
}

}  // namespace kyl::Algo::Selection
