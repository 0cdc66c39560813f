// Names for what holds of meshes between two stages, for assertions. A whole mesh that is edited is looked after by its
// MeshEdit.
#pragma once

#include <algorithm>

#include "kyl/data/surface/MeshCore.h"

namespace kyl::Data::Surface {

// Whether all is well with tables, links, owners and octree. Else the log of errors tells what isn't.
bool IsSoundOrTellsWhy(const MeshCore& mesh);

// Whether each neighbour has the triangle as its own.
inline bool DoLinksLeadBack(const Primitive::Triangle& t) {
    return std::ranges::all_of(t.Neighbor, [&t](const Primitive::Triangle* n) {
        return !n || std::ranges::find(n->Neighbor, &t) != std::end(n->Neighbor);
    });
}

// Whether these triangles or vertices are the mesh's own.
template <class Elements>
bool AreIn(const MeshCore& mesh, const Elements& elements) {
    return std::ranges::all_of(elements, [&mesh](const auto* element) {
        if constexpr (requires { element->Neighbor; })
            return mesh.Triangles.IsPresent(element);
        else
            return mesh.Vertices.IsPresent(element);
    });
}

}  // namespace kyl::Data::Surface
