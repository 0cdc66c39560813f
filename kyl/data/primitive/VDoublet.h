// The border of a region that is to be meshed anew, as the Voronoi analysis of a mesh finds it: a chain of records.
#pragma once

#include <compare>
#include <deque>

#include "kyl/data/primitive/Triangle.h"

namespace kyl::Data::Primitive {

// One vertex of the border. Order and equality are those of the inner triangles.
struct VSommet {
    MeshVertex* Vertex = nullptr;
    unsigned Kind = 0;  // 1: the vertex is joined to the new one, and walks around it may start at InnerTriangle
    Triangle* InnerTriangle = nullptr;  // of the region, or null
    Triangle* OuterTriangle = nullptr;  // across the border, or null

    friend bool operator==(const VSommet& a, const VSommet& b) { return a.InnerTriangle == b.InnerTriangle; }
    // Records without a triangle first, the others by its table index, then by its address.
    friend std::strong_ordering operator<=>(const VSommet& a, const VSommet& b);
    static int Compar1(const VSommet* a, const VSommet* b);  // -1, 0 or 1
};

struct VDoublet {
    Triangle* OuterTriangle = nullptr;
    std::deque<VSommet> Records;

    // Whether an end of the chain would join two vertices that an edge of the mesh joins already.
    int IsDuplicateEdge(const MeshVertex* a, const MeshVertex* b) const;
};

}  // namespace kyl::Data::Primitive
