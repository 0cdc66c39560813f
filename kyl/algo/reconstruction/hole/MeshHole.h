// A hole of a mesh: the ring of free edges around it.
//
//     for (MeshHole& hole : MeshHole::AllOf(mesh)) ...
//
// It shows the border as it was when it was walked. Copies share the ring, and see what happens to it; the elements
// are the mesh's.
#pragma once

#include <memory>
#include <vector>

#include "kyl/data/surface/volume/KylContTriExtList.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction {

using Data::Surface::KylContTriExtCell;
using Data::Surface::KylContTriExtList;

class MeshHole {
public:
    using MeshVertex = Data::Primitive::MeshVertex;
    using Triangle = Data::Primitive::Triangle;

    MeshHole() : m_Contour(std::make_shared<KylContTriExtList>()) {}
    MeshHole(KylContTriExtList* contour) : m_Contour(contour) {}  // takes it over; may be null
    // These are empty when there is no free edge there, or when links of the mesh contradict each other.
    explicit MeshHole(const MeshVertex& v);          // with a free edge that starts at the vertex
    MeshHole(Triangle* triangle, signed char edge);  // with this free edge; -1: the first one of the triangle

    // The largest first. Each passes a vertex once only. Triangles that are turned against their neighbours are turned
    // back. The gauge may be null.
    static std::vector<MeshHole> AllOf(Data::Surface::Mesh& mesh, General::Thermometer* progress = nullptr);

    KylContTriExtList* GetContour() const { return m_Contour.get(); }
    bool IsEmpty() const { return Size() == 0; }
    unsigned Size() const { return m_Contour ? m_Contour->Count : 0; }  // number of edges
    double Length() const;
    Data::Primitive::GBBox GetBoundingBox() const;  // empty for an empty hole
    bool HasPoint(const MeshVertex* v) const;
    bool IsUnique() const;  // no vertex comes twice
    // Closed. Enlarged on request, as points within the absolute accuracy become one.
    Data::Line::Multiline ToMultiline(double enlargement = 1.0) const;

    // Cuts a hole that isn't empty into holes that pass each vertex once only.
    static std::vector<MeshHole> Split(MeshHole&& hole);

    template <class F>
    void ForEachCell(const F& f) const {  // calls f(cell)
        KylContTriExtCell* cell = m_Contour ? m_Contour->First : nullptr;
        for (unsigned i = Size(); i > 0; --i, cell = cell->Next) f(*cell);
    }

private:
    void Init(Triangle* triangle, int edge);

    std::shared_ptr<KylContTriExtList> m_Contour;
};

}  // namespace kyl::Algo::Reconstruction
