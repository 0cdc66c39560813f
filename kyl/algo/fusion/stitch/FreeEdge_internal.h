// An edge of a triangle without a neighbour there.
#pragma once

#include <vector>

#include "kyl/data/surface/MeshCore.h"

namespace kyl::Algo::Fusion::Stitch {

// Names an edge by its triangle and the index of the corner it starts from, and gathers those
// whose neighbour slot is null.
struct FreeEdge {
    const Triangle* Face;
    int Edge;

    MeshVertex* From() const { return Face->Vertex[Edge]; }
    MeshVertex* To() const { return Face->Vertex[Data::Primitive::NextCorner(Edge)]; }
    GPointDouble At(double share) const { return From()->Position + share * (To()->Position - From()->Position); }
    GVector3 Along() const { return To()->Position - From()->Position; }
    // Crossing the edge with the face's normal points away from the triangle, because its corners
    // run counter-clockwise as seen from the normal's side.
    GVector3 Outwards() const { return Cross(Along(), Face->GetNormal(1)).Normalized(); }
};

inline std::vector<FreeEdge> FreeEdgesOf(const MeshCore& mesh) {
    std::vector<FreeEdge> edges;
    for (const Triangle* const t : mesh.Triangles)
        for (const int k : {0, 1, 2})
            if (!t->Neighbor[k]) edges.push_back({t, k});
    return edges;
}

}  // namespace kyl::Algo::Fusion::Stitch
