// For loops that make the triangles of a mesh on several threads.
#pragma once

#include <atomic>

#include "kyl/data/primitive/Triangle.h"

namespace kyl::Data::Surface {

// Triangles on several threads may share a vertex. It takes the one with the lowest table index, whatever their order.
inline void OfferTriUsing(Primitive::MeshVertex& v, Primitive::Triangle* t) {
    const std::atomic_ref<Primitive::Triangle*> link(v.TriUsing);
    Primitive::Triangle* present = link;
    while ((!present || present->TableIndex > t->TableIndex) && !link.compare_exchange_weak(present, t)) {
    }
}

}  // namespace kyl::Data::Surface
