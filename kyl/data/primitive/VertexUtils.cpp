#include "kyl/data/primitive/VertexUtils.h"

#include "kyl/data/surface/GPolyhedron2.h"

namespace kyl::Data::Primitive::VertexUtils {

Triangle* IsOnFreeEdge(MeshVertex* v) {
    Triangle* const t = v ? v->TriUsing : nullptr;
    const int corner = t ? t->FindVertexIndex(v) : -1;
    if (corner < 0) return nullptr;
    if (!t->Neighbor[corner] || !t->Neighbor[PreviousCorner(corner)]) return t;

    Triangle* next = nullptr;
    signed char edge, end;
    const auto k = static_cast<short>(corner);
    return Surface::GPolyhedron2::NextFacetOnContour(t, k, k, next, edge, end, nullptr,
                                                     Data::Surface::GPolyhedron2::BorderWalkMode::AcceptNoDamage) ==
                   Data::Surface::GPolyhedron2::BorderWalkResult::Found
               ? next
               : nullptr;
}

}  // namespace kyl::Data::Primitive::VertexUtils
