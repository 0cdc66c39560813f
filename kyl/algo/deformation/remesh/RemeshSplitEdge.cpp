// The long edges are listed first, and then split in turn. Meanwhile the triangle at which an edge was listed may fall
// into pieces, four at most. These are kept in a ring, so the edge is found again without a walk around its vertices,
// which would be long at a pole and would miss the other fans of a pinched vertex.
#include <cmath>
#include <numeric>
#include <vector>

#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/algo/toolbox/mesh/MeshEdges.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation::RemeshInternal {
namespace {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Input = RemeshSplitEdge::Input;
using ExitCode = RemeshSplitEdge::ExitCode;

struct iS3_EdgeForSplit {
    MeshVertex *From, *To;
    std::uint32_t Triangle;  // that had it when it was listed
    double SquaredLength;
};

class EdgeSplit_internal {
public:
    // Only the edges of the triangles that are marked by their indices, or without marks all.
    EdgeSplit_internal(const Input& iParam, const Mesh& mesh, const std::vector<bool>& marks, Thermometer* gauge)
        : m_Param(iParam), m_Mesh(mesh), m_NextPiece(mesh.GetTriangleCount()) {
        std::iota(m_NextPiece.begin(), m_NextPiece.end(), 0u);
        const auto isWanted = [&marks](const Triangle* t) { return t && (marks.empty() || marks[t->TableIndex]); };
        General::ThermProgress progress(gauge, mesh.GetTriangleCount());
        for (const Triangle* const t : mesh.GetTriangles()) {
            for (int k = 0; k < 3; ++k)
                if (isWanted(t) || isWanted(t->Neighbor[k])) ListIfLong(*t, k);
            progress.Progress(1, ProgressMode::Increment);
        }
    }

    bool Compute(Thermometer* gauge) {
        ProgressStages stages(gauge, {0.5, 0.5});
        return SplitEdges(m_BorderEdges, stages.Next()) && SplitEdges(m_InnerEdges, stages.Next());
    }

private:
    void ListIfLong(const Triangle& t, int k) {
        const Triangle* const n = t.Neighbor[k];
        if (n ? n->TableIndex < t.TableIndex : !m_Param.ProcessBorderEdges) return;
        if (m_Param.UseSelection && (!t.IsSelected() || (n && !n->IsSelected()))) return;
        // Of two triangles that lie back to back, each would join the middle to the same corner.
        if (n && n->FindVertexIndex(t.Vertex[PreviousCorner(k)]) >= 0) return;
        MeshVertex *const a = t.Vertex[k], *const b = t.Vertex[NextCorner(k)];
        const double square = (b->Position - a->Position).SquareLength();
        if (!std::isfinite(square) || !(square > SquaredLimit(m_Param, a, b, SplitAbove))) return;
        (n ? m_InnerEdges : m_BorderEdges).push_back({a, b, t.TableIndex, square});
    }

    bool SplitEdges(std::vector<iS3_EdgeForSplit>& edges, Thermometer* gauge) {
        std::ranges::stable_sort(edges, std::greater(), &iS3_EdgeForSplit::SquaredLength);
        General::ThermProgress progress(gauge, double(edges.size()));
        for (const iS3_EdgeForSplit& edge : edges) {
            if (!Split(edge)) return false;
            GiveRecords(&m_Mesh.GetVertex(m_Mesh.GetVertexCount() - 1), edge.From, edge.To);
            progress.Progress(1, ProgressMode::Increment);
        }
        return true;
    }

    bool Split(const iS3_EdgeForSplit& edge) {
        std::uint32_t piece = edge.Triangle;
        int k = 0;
        while ((k = m_Mesh.GetTriangle(piece).GetEdge(edge.From, edge.To)) < 0) {
            piece = m_NextPiece[piece];
            if (piece == edge.Triangle) return false;
        }
        if (const Triangle* const n = m_Mesh.GetTriangle(piece).Neighbor[k]) {
            const auto pieces = MeshToolbox::ComputeSplitEdgeTriangles(piece, n->TableIndex, m_Mesh);
            if (!pieces) return false;
            AddPiece((*pieces)[0], (*pieces)[2]);
            AddPiece((*pieces)[1], (*pieces)[3]);
            return true;
        }
        const auto pieces = MeshToolbox::ComputeSplitEdgeBorderTriangle(piece, std::uint8_t(k), m_Mesh);
        if (pieces) AddPiece(piece, (*pieces)[1]);
        return pieces.has_value();
    }

    void AddPiece(std::uint32_t parent, std::uint32_t piece) {
        m_NextPiece.resize(m_Mesh.GetTriangleCount());
        m_NextPiece[piece] = std::exchange(m_NextPiece[parent], piece);
    }

    // The wanted length is there already: a new vertex has the mean of both ends.
    void GiveRecords(MeshVertex* middle, MeshVertex* a, MeshVertex* b) const {
        if (!m_Param.UseSharpEdges) return;
        middle->ExtraData.AddExtraData(*new Data::ExtraData::SharpEdgeDataForRemeshing);
        if (!SharpLinksOf(a).contains(b)) return;
        SharpLinksOf(middle) = {a, b};
        SharpLinksOf(a).insert(middle);
        SharpLinksOf(b).insert(middle);
    }

    const Input& m_Param;
    Data::Surface::MeshExt m_Mesh;
    std::vector<iS3_EdgeForSplit> m_BorderEdges, m_InnerEdges;
    std::vector<std::uint32_t> m_NextPiece;  // for each triangle, the next one that is part of the same original
};

ExitCode Run(const Input& iParam, Mesh& mesh) {
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    if (!HasLimit(iParam)) return ExitCode::InvalidEdgeLength;
    DebugTool::Dump().Mesh("RemeshSplitEdge_Mesh", mesh);

    const Data::Surface::MeshEdit edit(mesh.Convert());
    ProgressStages stages(iParam.Thermo, {0.25, 0.75});
    EdgeSplit_internal split(iParam, mesh, {}, stages.Next());
    if (!split.Compute(stages.Next())) return ExitCode::SplitFailed;
    DebugTool::Dump().Mesh("RemeshSplitEdge_Mesh", mesh);
    return ExitCode::Success;
}

}  // namespace

bool SplitEdgesOf(const std::vector<bool>& triangles, const Input& iParam, Mesh& mesh) {
    const Data::Surface::MeshEdit edit(mesh.Convert());
    return EdgeSplit_internal(iParam, mesh, triangles, nullptr).Compute(nullptr);
}

ExitCode RemeshSplitEdge::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation::RemeshInternal
