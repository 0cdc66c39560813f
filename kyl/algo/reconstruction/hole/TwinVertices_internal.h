// The places that a border passes twice, each time with another vertex. Stitching and healing give each fan a vertex of
// its own; so where two holes touch, they are one border. To fill them one by one, each pair becomes one vertex.
#pragma once

#include <vector>

#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction::Details {

class TwinVertices {
public:
    // Joins them. The mesh may get a search octree, if there are any.
    TwinVertices(Data::Surface::Mesh& mesh, const MeshHole& border);
    bool IsEmpty() const { return m_Twins.empty(); }
    // After the filling, with what is left of the holes. Fans that are still apart get their vertices back, and the
    // borders there become one again. The other vertices go.
    void Part(std::vector<MeshHole>& left);

private:
    struct Twin {
        MeshVertex *Kept, *Other;
        Triangle *OfKept, *OfOther;  // at the border, in the fan of each
    };

    Data::Surface::Mesh& m_Mesh;
    std::vector<Twin> m_Twins;
};

}  // namespace kyl::Algo::Reconstruction::Details
