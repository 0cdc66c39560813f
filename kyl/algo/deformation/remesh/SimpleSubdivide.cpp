// Midpoint subdivision. The children are made and linked beside the mesh, and take their parents' place at the end.
//
// A parent has six points: its corners 0, 1, 2, and the middles 3, 4, 5 of its edges 0, 1, 2.
//
//             2
//           5   4
//         0   3   1
#include "kyl/algo/deformation/remesh/SimpleSubdivide.h"

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/LargeTable.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Multithread::TBBHelper;
using Data::Primitive::NextCorner;

constexpr std::uint32_t NoEdge = ~0u;
constexpr int ChildCount = 4;
constexpr int ChildPoints[ChildCount][3] = {{0, 3, 5}, {3, 1, 4}, {2, 5, 4}, {5, 3, 4}};

struct ChildEdge {
    int Child, Edge;
};
// The halves of edge k of the parent; and what lies along edge k of the last child, the inner one.
constexpr ChildEdge FirstHalf[3] = {{0, 0}, {1, 1}, {2, 0}};
constexpr ChildEdge SecondHalf[3] = {{1, 0}, {2, 2}, {0, 2}};
constexpr ChildEdge AlongInnerChild[3] = {{0, 1}, {1, 2}, {2, 1}};

struct Side {  // of an edge
    const Triangle* Parent = nullptr;
    int Edge = 0;
};
struct SharedEdge {
    Side First, Opposite;
    const MeshVertex* End = nullptr;  // the other one than that in whose list it stands
    std::uint32_t Next = 0;           // edge there
};

class Subdivision {
public:
    explicit Subdivision(Mesh& mesh)
        : m_Mesh(mesh), m_CornerCounts(mesh.GetVertexCount()), m_FirstEdges(mesh.GetVertexCount(), NoEdge) {
        for (const Triangle* const t : mesh.GetTriangles())
            for (const MeshVertex* const v : t->Vertex) ++m_CornerCounts[v->TableIndex];
    }

    void MakeChildren(Thermometer* gauge) {
        const std::size_t count = m_Mesh.GetTriangleCount();
        ReserveLarge(m_Children, ChildCount * count);
        const std::size_t edgeCount = count + m_Mesh.GetVertexCount();  // Euler's formula
        ReserveLarge(m_Edges, edgeCount);
        ReserveLarge(m_Middles, edgeCount);
        General::ThermProgress progress(gauge, double(count));
        for (const Triangle* const t : m_Mesh.GetTriangles()) {
            MeshVertex* const points[] = {t->Vertex[0],    t->Vertex[1],    t->Vertex[2],
                                          MiddleOf(*t, 0), MiddleOf(*t, 1), MiddleOf(*t, 2)};
            Data::Surface::TriangleHeritage heritage(*t);
            const bool isBare = !Data::Surface::CarriesAnything(*t);
            for (int k = 0; k < 3 && !isBare; ++k) heritage.PlaceOnEdge(*points[3 + k], k, 0.5);
            for (const auto& corners : ChildPoints) {
                Triangle& child = *m_Children.emplace_back(std::make_unique<Triangle>());
                for (int k = 0; k < 3; ++k) child.Vertex[k] = points[corners[k]];
                if (!isBare) heritage.GiveTo(child);
            }
            progress.Progress(1, ProgressMode::Increment);
        }
    }

    void LinkChildren(Thermometer* gauge) const {
        for (const Triangle* const t : m_Mesh.GetTriangles())
            for (int k = 0; k < 3; ++k) Link(t, {ChildCount - 1, k}, t, AlongInnerChild[k]);
        const auto linkHalves = [this](const SharedEdge& edge) {
            const Side &a = edge.First, &b = edge.Opposite;
            if (!b.Parent) return;
            Link(a.Parent, FirstHalf[a.Edge], b.Parent, SecondHalf[b.Edge]);
            Link(a.Parent, SecondHalf[a.Edge], b.Parent, FirstHalf[b.Edge]);
        };
        ParallelForEach(MakeBlockedRange(m_Edges), linkHalves, gauge);
    }

    void ReplaceParents() {
        MeshCore& mesh = m_Mesh.Convert();
        const Data::Surface::MeshEdit edit(mesh);
        ReserveLarge(mesh.Vertices, mesh.Vertices.size() + m_Middles.size());
        ReserveLarge(mesh.Triangles, m_Children.size());
        for (MeshVertex* const v : m_Mesh.GetVertices()) v->TriUsing = nullptr;
        for (auto& middle : m_Middles) mesh.Vertices.RecordNewElm(middle.release());
        for (std::uint32_t i = m_Mesh.GetTriangleCount(); i-- > 0;) mesh.RemoveTriAndDel(&m_Mesh.GetTriangle(i));
        for (auto& child : m_Children) {
            for (MeshVertex* const v : child->Vertex)
                if (!v->TriUsing) v->TriUsing = child.get();
            mesh.InsertInTable(child.release());
        }
    }

private:
    Triangle& ChildOf(const Triangle* parent, int child) const {
        return *m_Children[std::size_t(parent->TableIndex) * ChildCount + std::size_t(child)];
    }
    void Link(const Triangle* s, ChildEdge a, const Triangle* t, ChildEdge b) const {
        ChildOf(s, a.Child).Neighbor[a.Edge] = &ChildOf(t, b.Child);
        ChildOf(t, b.Child).Neighbor[b.Edge] = &ChildOf(s, a.Child);
    }

    // Also notes the triangle as a side of the edge.
    MeshVertex* MiddleOf(const Triangle& t, int k) {
        const MeshVertex *v = t.Vertex[k], *end = t.Vertex[NextCorner(k)];
        const auto keyOf = [this](const MeshVertex* w) {
            return std::pair(m_CornerCounts[w->TableIndex], w->TableIndex);
        };
        if (keyOf(end) < keyOf(v)) std::swap(v, end);
        std::uint32_t& first = m_FirstEdges[v->TableIndex];
        std::uint32_t i = first;
        while (i != NoEdge && m_Edges[i].End != end) i = m_Edges[i].Next;
        if (i == NoEdge) {
            i = std::uint32_t(m_Edges.size());
            m_Edges.push_back({{&t, k}, {}, end, std::exchange(first, i)});
            m_Middles.push_back(std::make_unique<MeshVertex>((t.Corner(k) + t.Corner(NextCorner(k))) * 0.5));
            Data::Surface::CompleteNewVertex(*m_Middles.back(), m_Mesh.Convert(), t, k);
        }
        SharedEdge& edge = m_Edges[i];
        if (edge.First.Parent->Vertex[edge.First.Edge] != t.Vertex[k]) edge.Opposite = {&t, k};
        return m_Middles[i].get();
    }

    Mesh& m_Mesh;
    // By the indices of vertices: how many triangles have it, and the start of its list of edges. Each edge stands in
    // the list of that end which has fewer triangles, so that none gets long.
    std::vector<std::uint32_t> m_CornerCounts, m_FirstEdges;
    std::vector<SharedEdge> m_Edges;
    std::vector<std::unique_ptr<MeshVertex>> m_Middles;
    std::vector<std::unique_ptr<Triangle>> m_Children;  // last, since they are destroyed before their corners
};

SimpleSubdivide::ExitCode Run(const SimpleSubdivide::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("SimpleSubdivideMesh_Mesh", mesh);
    if (mesh.IsEmpty()) return SimpleSubdivide::ExitCode::EmptyMesh;

    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh.Convert());  // files may have triangles turned over
    ProgressStages stages(iParam.Thermo, {0.5, 0.5});
    Subdivision subdivision(mesh);
    subdivision.MakeChildren(stages.Next());
    subdivision.LinkChildren(stages.Next());
    subdivision.ReplaceParents();
    return SimpleSubdivide::ExitCode::Success;
}

}  // namespace

SimpleSubdivide::ExitCode SimpleSubdivide::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh);
    return RunAlgorithm(ExitCode::Error, Run, iParam, *ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation
