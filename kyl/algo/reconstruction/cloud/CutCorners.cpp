// From each free edge that is too long, triangles go one after the other, as long as their new free edges are too long
// as well. What went is kept only if it is as shallow as a corner: in front of a free edge across a corner of 90
// degrees lies at most a quarter of its square. A gap between two parts of a scan is deeper. Without that test, it
// would be unzipped from the border to its other end.
#include "kyl/algo/reconstruction/cloud/CutCorners_internal.h"

#include <algorithm>
#include <vector>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Data::Primitive;

namespace {

constexpr double FarLonger = 2.0;      // than the usual edge: above, windows lose corners, and below, borders fray
constexpr double DeepestCorner = 0.5;  // area, in squares of its free edge: also for corners between three walls

struct FreeEdge {
    const Triangle* Of;
    int Edge;
};

class Corners {
public:
    explicit Corners(const MeshCore& mesh)
        : m_Longest(mesh.Vertices.size()), m_IsAtBorder(mesh.Vertices.size()), m_IsCleared(mesh.Triangles.size()) {
        for (const Triangle* const t : mesh.Triangles)
            for (int edge = 0; edge < 3; ++edge)
                for (const MeshVertex* const v : {t->Vertex[edge], t->Vertex[NextCorner(edge)]}) {
                    m_Longest[v->TableIndex] = std::max(m_Longest[v->TableIndex], SquareLength({t, edge}));
                    if (!t->Neighbor[edge]) m_IsAtBorder[v->TableIndex] = true;
                }
        for (const Triangle* const t : mesh.Triangles)
            for (int edge = 0; edge < 3; ++edge)
                if (!t->Neighbor[edge]) ClearFrom({t, edge});
    }
    bool IsCleared(const Triangle* t) const { return m_IsCleared[t->TableIndex]; }

private:
    static double SquareLength(const FreeEdge& edge) {
        return (edge.Of->Corner(NextCorner(edge.Edge)) - edge.Of->Corner(edge.Edge)).SquareLength();
    }

    // The longest edges of vertices tell how wide triangles must be here: between the lines of a scanner, those across
    // them. All but a tenth may belong to vertices around the opening.
    bool IsTooLong(const FreeEdge& edge) {
        m_Around.clear();
        const auto visitRing = [](const MeshVertex* v, const auto& visit) {
            WalkFan(v->TriUsing, v, [&](const Triangle& t, int corner) { visit(t.Vertex[NextCorner(corner)]); });
        };
        for (const MeshVertex* const end : {edge.Of->Vertex[edge.Edge], edge.Of->Vertex[NextCorner(edge.Edge)]})
            visitRing(end, [&](const MeshVertex* near) {
                visitRing(near, [&](const MeshVertex* v) { m_Around.push_back(m_Longest[v->TableIndex]); });
            });
        if (m_Around.empty()) return false;
        const auto usual = m_Around.begin() + std::ptrdiff_t(m_Around.size() / 10);
        std::nth_element(m_Around.begin(), usual, m_Around.end());
        return SquareLength(edge) > FarLonger * FarLonger * *usual;
    }

    void ClearFrom(const FreeEdge& start) {
        const double mostArea = DeepestCorner * SquareLength(start);
        double area = 0.0;
        std::vector<FreeEdge> open{start};
        std::vector<const Triangle*> cleared;
        std::vector<std::uint32_t> reached;  // vertices that come to lie at the border
        while (!open.empty() && area <= mostArea) {
            const FreeEdge edge = open.back();
            open.pop_back();
            const std::uint32_t across = edge.Of->Vertex[PreviousCorner(edge.Edge)]->TableIndex;
            if (m_IsCleared[edge.Of->TableIndex] || m_IsAtBorder[across] || !IsTooLong(edge)) continue;
            m_IsCleared[edge.Of->TableIndex] = m_IsAtBorder[across] = true;
            cleared.push_back(edge.Of);
            reached.push_back(across);
            area += edge.Of->GetArea();
            for (const int side : {NextCorner(edge.Edge), PreviousCorner(edge.Edge)}) {
                const Triangle* const next = edge.Of->Neighbor[side];
                const int back = next->GetEdge(edge.Of->Vertex[side], edge.Of->Vertex[NextCorner(side)]);
                if (back >= 0) open.push_back({next, back});
            }
        }
        if (area <= mostArea) return;
        for (const Triangle* const t : cleared) m_IsCleared[t->TableIndex] = false;
        for (const std::uint32_t v : reached) m_IsAtBorder[v] = false;
    }

    std::vector<double> m_Longest;  // of the edges at each vertex, squared
    std::vector<char> m_IsAtBorder, m_IsCleared;
    std::vector<double> m_Around;
};

}  // namespace

void ClearCutCorners(MeshCore& mesh) {
    const Corners corners(mesh);
    std::vector<Triangle*> cleared;
    for (Triangle* const t : mesh.Triangles)
        if (corners.IsCleared(t)) cleared.push_back(t);
    Data::Surface::MeshEdit edit(mesh, cleared);
    for (Triangle* const t : cleared) edit.Delete(t);
    if (!cleared.empty()) mesh.UpdateTriUsing();
}

}  // namespace kyl::Algo::Reconstruction::Details
