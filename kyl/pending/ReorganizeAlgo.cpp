/*
 * Ends in NotBuiltYet before any edge is flipped. The Span holds const pointers to triangles that
 * aren't const, so its entries are fixed while the triangles themselves may change.
 */
#include "kyl/algo/polish/ReorganizeAlgo.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Polish {

void Reorganise2(const Data::Surface::GPolyhedron&, Collection::Span<Data::Primitive::Triangle* const>, unsigned,
                 unsigned, double, std::vector<Data::Primitive::Triangle*>*, bool, void*,
                 const Math::Algebra::GVector3*, void*) {
    NotBuiltYet("edge flips between the triangles of a mesh");
}

}  // namespace kyl::Algo::Polish
