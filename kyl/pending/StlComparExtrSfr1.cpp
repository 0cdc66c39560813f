/*
 * The comparison looks at neither vertex: it calls NotBuiltYet and has no bool to return
 * afterwards.
 */
#include "kyl/data/primitive/StlComparExtrSfr1.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Primitive {

bool StlComparExtrSfr1::operator()(const TetraVertex*, const TetraVertex*) const {
    NotBuiltYet("order of the vertices of a tetrahedrization");
}

}  // namespace kyl::Data::Primitive
