// Holes from polylines that run along the free edges of a mesh, in the direction of those edges. Three steps: build a
// hole for each polyline; link its cells to the mesh; and, if some found no edge, complete the holes.
#pragma once

#include <cstddef>
#include <unordered_map>
#include <vector>

#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction {

// An edge by the exact places of its ends, which are borrowed.
struct iS3_Edge2Points {
    const Math::Algebra::GPointDouble *Start, *End;

    bool operator==(const iS3_Edge2Points& other) const {
        return (*Start - *other.Start).equals({}) && (*End - *other.End).equals({});
    }
    struct Hash {
        std::size_t operator()(const iS3_Edge2Points& edge) const;
    };
};

namespace Details {

using HoleEdgeMap = std::unordered_map<iS3_Edge2Points, KylContTriExtCell*, iS3_Edge2Points::Hash>;

// Appends a hole of empty cells for each polyline, taken as closed, and gives the number of cells. Polylines of one
// point go to "rejected", which may be null. The polylines must outlive the map; of equal edges, it has the last.
unsigned BuildHoleEdgeLists(const std::vector<Data::Line::Multiline>& polylines, std::vector<MeshHole>& holes,
                            HoleEdgeMap& map, std::vector<Data::Line::Multiline>* rejected);

// Gives each cell that lies on a free edge its triangle and both vertices; at most edgeCount. Tells how many.
unsigned LinkFreeEdgesToHoleEdges(Data::Surface::Mesh& mesh, HoleEdgeMap& map, unsigned edgeCount);

enum class UnlinkedCells {
    GetVertices,  // which are added to the mesh
    DropTheirHole,
};
// Deals with the cells that found no edge. What is dropped is taken off the count, and its polyline goes to "rejected",
// which may be null.
void CompleteHoleEdgeLists(const std::vector<Data::Line::Multiline>& polylines, UnlinkedCells unlinked,
                           Data::Surface::Mesh& mesh, std::vector<MeshHole>& holes, unsigned& edgeCount,
                           std::vector<Data::Line::Multiline>* rejected = nullptr);

// Whether all triangles face the direction, which is first turned to the side of the first one. There must be one.
bool IsFacingViewDirection(const Data::Surface::Mesh& mesh, Math::Algebra::GVector3& direction);

}  // namespace Details
}  // namespace kyl::Algo::Reconstruction
