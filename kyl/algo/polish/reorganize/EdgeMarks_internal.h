// Edges that flips must leave as they are.
#pragma once

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/TriangleLinks_internal.h"

namespace kyl::Algo::Polish {

// Marks edges, which flips then leave, and takes the marks away again at its end. Edits may change the triangles of an
// edge, but not its vertices; where no edge had a mark before, they may also split it.
class EdgeMarks {
public:
    explicit EdgeMarks(MeshCore& mesh)
        : m_Mesh(mesh), m_HasOthers(std::ranges::any_of(mesh.Triangles, [](const Triangle* t) {
              return (t->Flags & Triangle::EdgeFlags) != 0;
          })) {}
    ~EdgeMarks() {
        if (m_Marked.empty()) return;
        std::ranges::sort(m_Marked);
        for (Triangle* const t : m_Mesh.Triangles)
            for (int k = 0; k < 3; ++k)
                if (t->GetAttribEdge(k) && (!m_HasOthers || std::ranges::binary_search(m_Marked, EndsOf(*t, k))))
                    t->SetAttribEdge(k, 0);
    }
    EdgeMarks(const EdgeMarks&) = delete;
    EdgeMarks& operator=(const EdgeMarks&) = delete;

    // Those for which isToStay(triangle, edge, edge of the neighbour) says so: it is asked once for each edge between
    // two triangles that has no mark yet.
    template <class Test>
    void MarkWhere(const Test& isToStay) {
        for (Triangle* const t : m_Mesh.Triangles)
            for (int k = 0; k < 3; ++k) {
                const int back = Data::Surface::EdgeBack(*t, k);
                if (back < 0 || t->Neighbor[k]->TableIndex < t->TableIndex || t->GetAttribEdge(k) ||
                    !isToStay(*t, k, back))
                    continue;
                t->SetAttribEdge(k, 1);
                t->Neighbor[k]->SetAttribEdge(back, 1);
                m_Marked.push_back(EndsOf(*t, k));
            }
    }

    // For after a step that has cleared the marks of the whole mesh.
    void MarkAgain() {
        std::ranges::sort(m_Marked);
        for (Triangle* const t : m_Mesh.Triangles)
            for (int k = 0; k < 3; ++k)
                if (std::ranges::binary_search(m_Marked, EndsOf(*t, k))) t->SetAttribEdge(k, 1);
    }

private:
    using Ends = std::pair<const MeshVertex*, const MeshVertex*>;
    static Ends EndsOf(const Triangle& t, int k) {
        const MeshVertex *const a = t.Vertex[k], *const b = t.Vertex[Data::Primitive::NextCorner(k)];
        return std::less<>()(a, b) ? Ends(a, b) : Ends(b, a);
    }

    MeshCore& m_Mesh;
    const bool m_HasOthers;
    std::vector<Ends> m_Marked;
};

}  // namespace kyl::Algo::Polish
