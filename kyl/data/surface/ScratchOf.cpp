/*
 * Claims the scratch pointers of one kind of element in a mesh for as long as a ScratchClaim
 * lives, and sets them to null at both ends.
 */
#include "kyl/data/surface/ScratchOf.h"

#include <cassert>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/OpenScopes_internal.h"

namespace kyl::Data::Surface {
namespace {

template <class Table>
void ClearScratch(const Table& elements) {
    for (auto* const e : elements)
        if (e) e->Scratch = nullptr;
}

}  // namespace

template <class Element>
ScratchClaim<Element>::ScratchClaim(GPolyhedron& mesh) : m_Mesh(mesh) {
    // Enter stands outside the assert because it must run in builds without asserts too: the
    // destructor calls Leave in each.
    [[maybe_unused]] const bool isAlone = OpenScopes<ScratchClaim>::Enter(mesh);
    assert(isAlone && "another algorithm is using the scratch pointers of this mesh");
    DetachAll();
}

template <class Element>
ScratchClaim<Element>::~ScratchClaim() {
    DetachAll();
    OpenScopes<ScratchClaim>::Leave(m_Mesh);
}

template <class Element>
void ScratchClaim<Element>::DetachAll() {
    if constexpr (std::is_same_v<Element, Triangle>)
        ClearScratch(m_Mesh.Triangles);
    else
        ClearScratch(m_Mesh.Vertices);
}

// The members are defined only here, so each Element in use needs its line below to link.
template class ScratchClaim<Triangle>;
template class ScratchClaim<MeshVertex>;

}  // namespace kyl::Data::Surface
