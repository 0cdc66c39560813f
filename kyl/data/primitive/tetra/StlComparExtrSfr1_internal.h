// The order in which surface extraction takes the vertices of a tetrahedrization.
#pragma once

namespace kyl::Data::Primitive {

class TetraVertex;

// Vertices with the larger sort value come first, then those with the smaller x, y, z, then index.
struct StlComparExtrSfr1 {
    bool operator()(const TetraVertex* a, const TetraVertex* b) const;
};

}  // namespace kyl::Data::Primitive
