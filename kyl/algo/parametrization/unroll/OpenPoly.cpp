// The cut lines are first made chains of edges. Then the triangles on both sides of these edges are unlinked. That
// divides the fan around each vertex of a chain, and all parts but one get a copy of the vertex. Where a chain ends
// inside the mesh the fan stays whole, so the cut closes there.
#include <algorithm>

#include "kyl/algo/parametrization/unroll/Unroll_internal.h"
#include "kyl/algo/projection/ProjectPointOnMesh.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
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

bool HaveSameCorners(const Triangle& a, const Triangle& b) {
    for (int k = 0; k < 3; ++k)
        if ((a.Corner(k) - b.Corner(k)).SquareLength() != 0.0) return false;
    return true;
}

// The insertion knows nothing of textures. Each triangle that it made or changed takes them from the one below it.
void CarryTextures(const GPolyhedron& source, GPolyhedron& target) {
    using Algo::Projection::ProjectPointOnMesh;
    using Data::ExtraData::TriangleUVCoords;
    const int type = General::GetFactoryTypeId<TriangleUVCoords>();
    const auto uvOf = [&](const Triangle* t) {
        return static_cast<const TriangleUVCoords*>(t->ExtraData.GetExtraData(type));
    };
    if (std::ranges::none_of(source.Triangles, uvOf)) return;

    for (Triangle* t : target.Triangles) {
        const Triangle* const former = source.Triangles.GetElm(t->TableIndex);
        if (former && HaveSameCorners(*former, *t) && bool(uvOf(former)) == bool(uvOf(t))) continue;
        const GPointDouble centre = (t->Corner(0) + t->Corner(1) + t->Corner(2)) * (1.0 / 3);
        const Triangle* const below = ProjectPointOnMesh::Compute({Borrow(source), centre}).Output.ProjectionTriangle;
        if (!below) continue;
        t->Texture = below->Texture;
        t->ExtraData.CopyExtraDataFrom(below->ExtraData);

        const GVector3 u = below->Corner(1) - below->Corner(0), v = below->Corner(2) - below->Corner(0),
                       normal = Cross(u, v);
        const TriangleUVCoords* const given = uvOf(below);
        if (!given || normal.SquareLength() == 0.0) continue;
        const Math::Algebra::Point2D origin = given->GetCoords(0);
        for (unsigned short k = 0; k < 3; ++k) {
            const GVector3 way = (t->Corner(k) - below->Corner(0)) / normal.SquareLength();
            static_cast<TriangleUVCoords*>(t->ExtraData.GetExtraData(type))
                ->SetCoords(k, origin + (given->GetCoords(1) - origin) * Dot(Cross(way, v), normal) +
                                   (given->GetCoords(2) - origin) * Dot(Cross(u, way), normal));
        }
    }
}

std::unique_ptr<GPolyhedron> BuildConstraintMesh(const GPolyhedron& mesh, const Lines& cutLines,
                                                 Thermometer* progress) {
    Mesh copy(std::make_unique<GPolyhedron>(mesh, true));
    std::vector<Multiline> lines;
    for (const auto& line : cutLines) lines.emplace_back(GMultiLine(*line));
    // Numbering the regions is the one mode that takes no triangle away, should a line be closed.
    if (GPolyhedron::MeshContour(PointCloud(), GVector3(), copy, lines, 0.0, GPolyhedron::EdgeSplit::Always,
                                 GPolyhedron::MeshContourNumber, progress, GPolyhedron::VertexPass::Close, 0.0)
            .empty())
        return nullptr;
    for (Triangle* t : copy.Convert().Triangles) t->Scratch = nullptr;
    CarryTextures(mesh, copy.Convert());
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
            for (Triangle* t : m_Around[from->TableIndex])
                if (const int edge = t->GetEdge(from, best); edge >= 0) t->Neighbor[edge] = nullptr;
            m_IsCut[from->TableIndex] = m_IsCut[best->TableIndex] = true;
            from = best;
        }
    }

    GPolyhedron& m_Mesh;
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
