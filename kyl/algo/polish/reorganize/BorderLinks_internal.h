// Which triangles have the free edges at each vertex of a mesh, while edges are flipped. Without that, the way from one
// free edge to the next leads around the vertex between them, where flips may have gathered hundreds of triangles.
#pragma once

#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Polish {

class BorderLinks {
public:
    explicit BorderLinks(const GPolyhedron& mesh);

    // The triangles whose free edges end and start at v. Null where it takes a walk to find them: at vertices that lie
    // on several borders, or among damaged links.
    const Triangle* ArrivingAt(const MeshVertex* v) const { return At(v).Arriving; }
    const Triangle* LeavingFrom(const MeshVertex* v) const { return At(v).Leaving; }

    // Tells that an edge of the triangle, which may be free, has been another one's. Threads may do so for edges
    // without a common vertex.
    void Take(const Triangle& t, int edge);

    // Whether walks would lead to the same triangles, in all places that are known.
    bool AreCurrent(const GPolyhedron& mesh) const;

private:
    struct Owners {
        const Triangle *Arriving = nullptr, *Leaving = nullptr;
        bool operator==(const Owners&) const = default;
    };
    const Owners& At(const MeshVertex* v) const;

    std::vector<Owners> m_Owners;  // by the vertex's index, and a last one for all that have none
};

}  // namespace kyl::Algo::Polish
