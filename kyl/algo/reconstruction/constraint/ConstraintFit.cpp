// After the cut, the points of the projected lines are vertices of the mesh. Those of all lines of a group are found
// first, while the mesh still lies where the lines were projected, and then moved to their targets together.
#include <algorithm>
#include <unordered_set>

#include "kyl/algo/reconstruction/constraint/ConstrainMesh_internal.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction::Constraining {

using DebugTool::Dump;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Partition::Segment::PolylineTree;

namespace {

struct Stop {  // of a chain of edges
    MeshVertex* Vertex = nullptr;
    GPointDouble Target;
};

// The chain that stands for a segment may pass other vertices, as where two lines cross. Left behind, they would be
// pits in a ridge. None are given when no chain near the segment leads from one end to the other.
std::vector<Stop> StopsBetween(const Stop& from, const Stop& to) {
    const GPointDouble& start = from.Vertex->Position;
    const GVector3 way = to.Vertex->Position - start;
    const double reach = std::max(s_AbsoluteAccuracy, way.Length() / 100.0);  // that of VertexPass::Close

    std::vector<Stop> stops;
    double done = 0.0;  // share of the way
    for (const MeshVertex* at = from.Vertex; at->TriUsing; at = stops.back().Vertex) {
        std::vector<MeshVertex*> ring;
        at->TriUsing->VerticesAroundVertex(at, ring);
        if (std::ranges::count(ring, to.Vertex) > 0) return stops;

        MeshVertex* next = nullptr;
        double nearest = reach, nextDone = done;
        for (MeshVertex* const v : ring) {
            const double along = Dot(v->Position - start, way) / way.SquareLength();
            const double aside = (v->Position - start - along * way).Length();
            if (along > done && along < 1.0 && aside < nearest) next = v, nearest = aside, nextDone = along;
        }
        if (!next) break;
        done = nextDone;
        stops.push_back({next, from.Target + done * (to.Target - from.Target)});
    }
    return {};
}

// Which vertices go where. Each moves once: the first target that it is given counts.
class Moves {
public:
    Moves(Mesh& mesh, const ConstraintsGroup& group, const ConstraintsGroup* breaklines) : m_Mesh(mesh) {
        std::vector<GPointDouble> places;
        for (const ConstraintLine& line : group.Lines)
            for (const Multiline& piece : line.ProjectedPieces) places.insert(places.end(), piece.begin(), piece.end());
        m_Vertices = Data::Surface::FindVerticesAt(places, CoreOf(mesh));
        if (!breaklines) return;
        for (const ConstraintLine& breakline : breaklines->Lines)
            m_Protected.emplace_back(std::vector<GPointDouble>(breakline.Line.begin(), breakline.Line.end()));
    }

    // For the pieces in their order. False when some point of the piece is no vertex.
    bool MatchNext(const Multiline& piece, const std::vector<GPointDouble>& targets) {
        bool isWhole = true;
        Stop last;
        for (unsigned i = 0; i < piece.GetPointCount(); ++i) {
            const Stop stop{m_Vertices[m_Next++], targets[i]};
            isWhole = isWhole && stop.Vertex;
            if (stop.Vertex) Add(stop);
            if (stop.Vertex && last.Vertex && stop.Vertex != last.Vertex)
                for (const Stop& between : StopsBetween(last, stop)) Add(between);
            last = stop;
        }
        return isWhole;
    }

    void Apply() {
        if (Dump().IsActivated()) {
            Lines ways;
            for (const auto& [v, target] : m_Stops) ways.push_back({v->Position, target});
            Dump().ListOfMultilines("ConstrainMesh_MoveMeshVertices_Translations", ways);
        }
        const Data::Surface::MeshEdit edit(m_Mesh.Convert(), Data::Surface::MeshEdit::Octree::Drop);
        for (const auto& [v, target] : m_Stops) v->Position = target;
    }

private:
    void Add(const Stop& stop) {
        const auto holdsVertex = [&](const PolylineTree& line) {
            return line.FindFirstNearer(stop.Vertex->Position, s_AbsoluteAccuracySquare).has_value();
        };
        if (m_Seen.insert(stop.Vertex).second && std::ranges::none_of(m_Protected, holdsVertex))
            m_Stops.push_back(stop);
    }

    Mesh& m_Mesh;
    std::vector<MeshVertex*> m_Vertices;  // at the points of all pieces
    std::size_t m_Next = 0;
    std::vector<PolylineTree> m_Protected;
    std::vector<Stop> m_Stops;
    std::unordered_set<const MeshVertex*> m_Seen;
};

// Whether there is mesh all along a piece of the boundary: a segment may span a hole. It is looked up at 200 places, or
// fewer if these would lie nearer to each other than 0.1, and narrower holes aren't noticed. The piece keeps the points
// that it gets for this test.
bool IsReached(const Mesh& mesh, Multiline& piece, const ConstrainMesh::Input& input) {
    using Resample = Deformation::ResampleMultilineBySegmentLength;
    using Projection::ProjectPointOnMesh;
    Resample::InOut inOut{piece};
    if (Resample::Compute({std::max(0.1, piece.GetLength() / 200.0)}, inOut) != Resample::ExitCode::Success)
        return true;
    Dump().Multiline("ConstrainMesh_MoveMeshVertices_ResampledBoundary", piece);

    const GVector3 direction = ContourDirection(ConstraintMode::Fit, input, piece);
    return std::all_of(piece.cbegin(), piece.cend(), [&](const GPointDouble& p) {
        if (ProjectPointOnMesh::Compute({mesh, p, direction}).ExitCode == ProjectPointOnMesh::ExitCode::Success)
            return true;
        // The points lie on the very border, which a ray may miss by rounding.
        const auto [nearest, code] = ProjectPointOnMesh::Compute({mesh, p});
        return code == ProjectPointOnMesh::ExitCode::Success && nearest.ProjectedPoint.IsEqual(p);
    });
}

// False for a boundary that the mesh doesn't reach everywhere.
bool MoveMeshVertices(Mesh& mesh, ConstraintsGroup& group, const ConstraintsGroup* breaklines,
                      const ConstrainMesh::Input& input, Thermometer* progress) {
    Dump().Mesh("ConstrainMesh_MoveMeshVertices_Mesh", mesh);
    if (group.Type == ContourType::Boundary) {
        Thermometer building(0.5, progress);
        Data::Surface::Details::OptimStructWithProgress(CoreOf(mesh), &building);
    }
    General::ThermProgress steps(progress, double(group.Lines.size()));
    Moves moves(mesh, group, breaklines);
    bool isReached = true;
    for (ConstraintLine& line : group.Lines) {
        Dump().ListOfMultilines("ConstrainMesh_MoveMeshVertices_Lines", line.ProjectedPieces);
        for (std::size_t k = 0; k < line.ProjectedPieces.size(); ++k) {
            Multiline& piece = line.ProjectedPieces[k];
            const bool isWhole = moves.MatchNext(piece, line.TargetPoints[k]);
            if (group.Type == ContourType::Boundary) isReached = isReached && isWhole && IsReached(mesh, piece, input);
        }
        steps.Progress(1.0, ProgressMode::Increment);
    }
    moves.Apply();
    Dump().Mesh("ConstrainMesh_MoveMeshVertices_BeforeFlatTriangleRepair", mesh);
    mesh.Convert().FlatTriangleRepair(0.0, /*borderOnly=*/false);
    Dump().Mesh("ConstrainMesh_MoveMeshVertices_Output", mesh);
    return isReached;
}

}  // namespace

bool FitGroupLines(Mesh& mesh, ConstraintsGroup& group, const ConstrainMesh::Input& input,
                   const ConstraintsGroup* breaklines, Thermometer* gauge) {
    if (std::ranges::all_of(group.Lines, [](const ConstraintLine& line) { return line.TargetPoints.empty(); }))
        return true;
    ProgressStages progress(gauge, {1.0, group.Type == ContourType::Boundary ? 1.0 : 0.0});
    if (MoveMeshVertices(mesh, group, breaklines, input, progress.Next())) return !mesh.IsEmpty();
    const ConstraintLine& boundary = group.Lines[0];
    return ExtendMeshToBoundary(mesh, Multiline(boundary.TargetPoints[0]),
                                ContourDirection(group.Mode, input, boundary.Line), progress.Next());
}

}  // namespace kyl::Algo::Reconstruction::Constraining
