// The cut lines are first made chains of edges. Then the triangles on both sides of these edges are unlinked. That
// divides the fan around each vertex of a chain, and all parts but one get a copy of the vertex. Where a chain ends
// inside the mesh the fan stays whole, so the cut closes there.
#include <algorithm>
#include <map>

#include "kyl/algo/parametrization/Log_internal.h"
#include "kyl/algo/parametrization/unroll/Unroll_internal.h"
#include "kyl/algo/reconstruction/constraint/MeshingOperations_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/KDTree.h"
#include "kyl/platform/Progress.h"

namespace AlgoUnroll {

using namespace kyl;
using Partition::Octree3D::KDTree;

namespace {

// How far a vertex of a chain may be from its line: the insertion takes an old one that is nearly there.
double ChainTolerance() { return 10 * Math::Utility::s_AbsoluteAccuracy; }

std::unique_ptr<GPolyhedron> BuildConstraintMesh(const GPolyhedron& mesh, const Lines& cutLines,
                                                 Thermometer* progress) {
    Mesh copy(std::make_unique<GPolyhedron>(mesh, true));
    std::vector<Multiline> lines;
    for (const auto& line : cutLines) lines.emplace_back(GMultiLine(*line));
    // Numbering the regions is the one mode that takes no triangle away, should a line be closed.
    if (Algo::Reconstruction::CutAlongLines(copy, lines,
                                            {.Zones = GPolyhedron::MeshContourNumber, .Progress = progress})
            .empty())
        return nullptr;
    for (Triangle* t : copy.Convert().Triangles) t->Scratch = nullptr;
    return std::make_unique<GPolyhedron>(std::move(copy.Convert()));
}

class Opener {
public:
    explicit Opener(GPolyhedron& mesh)
        : m_Mesh(mesh), m_Tree(mesh), m_Around(mesh.Vertices.size()), m_IsCut(mesh.Vertices.size()) {
        for (Triangle* t : mesh.Triangles)
            for (const MeshVertex* v : t->Vertex) m_Around[v->TableIndex].push_back(t);
    }

    void UnlinkAlong(const GMultiLine& line) {
        MeshVertex* last = nullptr;
        for (const GPointDouble& p : line.GetPoints()) {
            MeshVertex* const next = FindVertexAt(p);
            if (!next) continue;
            if (last) UnlinkBetween(last, next);
            last = next;
        }
    }

    void SeparateFans() {
        for (std::size_t i = 0; i < m_IsCut.size(); ++i) {
            if (!m_IsCut[i]) continue;
            MeshVertex* const v = m_Mesh.Vertices[i];
            const std::vector<Triangle*> kept = FanOf(m_Around[i].front(), v);
            for (Triangle* t : m_Around[i]) {
                if (t->FindVertexIndex(v) < 0 || std::ranges::count(kept, t)) continue;
                auto copy = std::make_unique<MeshVertex>();
                copy->CopyFrom(*v, MeshVertex::CopyPart::Attributes | MeshVertex::CopyPart::ExtraData);
                m_Mesh.Vertices.RecordNewElm(copy.get());
                MeshVertex* const twin = copy.release();
                for (Triangle* member : FanOf(t, v)) member->Vertex[member->FindVertexIndex(v)] = twin;
            }
        }
    }

    // The triangles that touch the cut, by their sides, and the copies of its vertices.
    void DumpSides() {
        std::vector<const Triangle*> reached;
        for (const auto& [index, side] : m_Sides) reached.push_back(m_Mesh.Triangles[index]);
        for (std::size_t i = 0; i < m_IsCut.size(); ++i)
            if (m_IsCut[i])
                for (const Triangle* t : m_Around[i]) m_Sides.try_emplace(t->TableIndex, UnrollSide::Unknown);
        for (std::size_t next = 0; next < reached.size(); ++next) {
            for (const Triangle* n : reached[next]->Neighbor) {
                const auto found = n ? m_Sides.find(n->TableIndex) : m_Sides.end();
                if (found == m_Sides.end() || found->second != UnrollSide::Unknown) continue;
                found->second = m_Sides.at(reached[next]->TableIndex);
                reached.push_back(n);
            }
        }

        std::map<UnrollSide, std::vector<GPointDouble>> centers;
        for (const auto& [index, side] : m_Sides) {
            const Triangle& t = *m_Mesh.Triangles[index];
            centers[side].push_back((t.Corner(0) + t.Corner(1) + t.Corner(2)) * (1.0 / 3));
        }
        std::vector<GPointDouble> copies;
        for (std::size_t i = m_IsCut.size(); i < m_Mesh.Vertices.size(); ++i)
            copies.push_back(m_Mesh.Vertices[i]->Position);
        Algo::Parametrization::Details::Say(Log::Verbosity::Detail, "Nb unknow tri : {}",
                                            centers[UnrollSide::Unknown].size());
        DebugTool::Dump().Cloud("RedTri", centers[UnrollSide::Red]);
        DebugTool::Dump().Cloud("BlackTri", centers[UnrollSide::Black]);
        DebugTool::Dump().Cloud("UnknownTri", centers[UnrollSide::Unknown]);
        DebugTool::Dump().Cloud("DuplicatedVtxCloud", copies);
    }

private:
    static std::vector<Triangle*> FanOf(const Triangle* start, const MeshVertex* v) {
        std::vector<Triangle*> fan;
        Data::Primitive::WalkFan(start, v, [&](Triangle& t, int) { fan.push_back(&t); });
        return fan;
    }

    MeshVertex* FindVertexAt(const GPointDouble& p) const {
        Partition::Octree3D::KNNResultSet found(4);  // the tree has floats, and may be wrong about the nearest
        m_Tree.KnnSearch(p, found, false);
        MeshVertex* nearest = nullptr;
        double least = ChainTolerance();
        for (const auto& each : found.GetResults()) {
            MeshVertex* const v = m_Mesh.Vertices[each.Index];
            if (const double distance = (v->Position - p).Length(); distance < least) nearest = v, least = distance;
        }
        return nearest;
    }

    // Mostly one edge joins the two. Otherwise the insertion has put vertices between them.
    void UnlinkBetween(MeshVertex* from, const MeshVertex* to) {
        const GPointDouble start = from->Position;
        const auto wayLeft = [&](const MeshVertex* v) { return (to->Position - v->Position).SquareLength(); };
        while (from != to) {
            MeshVertex* best = from;
            for (const Triangle* t : m_Around[from->TableIndex])
                for (MeshVertex* v : t->Vertex)
                    if (wayLeft(v) < wayLeft(best) &&
                        Math::Distance::SquareDistPtLine3D(v->Position, start, to->Position) <
                            ChainTolerance() * ChainTolerance())
                        best = v;
            if (best == from) return;
            for (Triangle* t : m_Around[from->TableIndex]) {
                const int edge = t->GetEdge(from, best);
                if (edge < 0) continue;
                t->Neighbor[edge] = nullptr;
                m_Sides[t->TableIndex] = t->Vertex[edge] == from ? UnrollSide::Red : UnrollSide::Black;
            }
            m_IsCut[from->TableIndex] = m_IsCut[best->TableIndex] = true;
            from = best;
        }
    }

    GPolyhedron& m_Mesh;
    std::map<std::uint32_t, UnrollSide> m_Sides;  // by the index of a triangle
    // All three know the vertices as they were before the cut.
    KDTree m_Tree;
    std::vector<std::vector<Triangle*>> m_Around;
    std::vector<bool> m_IsCut;
};

}  // namespace

GPolyhedron* OpenPolyUnderAxis(const GPolyhedron& mesh, const GMultiLine& axis, Lines& cutLines,
                               GVector3& seamDirection, Thermometer* progress) try {
    ProgressStages stages(progress, {4, 5, 1});
    GVector3 used = seamDirection = Down;
    Lines found = ComputeCutLines(mesh, axis, used, stages.Next());
    if (found.empty()) return nullptr;
    seamDirection = used;
    cutLines = std::move(found);

    std::unique_ptr<GPolyhedron> opened = BuildConstraintMesh(mesh, cutLines, stages.Next());
    if (!opened) return nullptr;
    DebugTool::Dump().Mesh("ConstraintMesh", *opened);

    stages.Next();
    {
        const Data::Surface::MeshEdit edit(*opened, Data::Surface::MeshEdit::Octree::Drop);
        Opener opener(*opened);
        for (const auto& line : cutLines) opener.UnlinkAlong(*line);
        opener.SeparateFans();
        if (DebugTool::Dump().IsActivated() || DebugTool::DebugToolsManager::GetInstance().Log().IsActivated())
            opener.DumpSides();
        opened->UpdateTriUsing(GPolyhedron::DeleteUnused | GPolyhedron::CountTriangles);
    }
    return opened.release();
} catch (const Exception::CriticalException&) {
    throw;
} catch (...) {
    HandleException();
    return nullptr;
}

}  // namespace AlgoUnroll
