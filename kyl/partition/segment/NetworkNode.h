// A junction of polylines: the vertex where the segments of several of them meet.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Collection {
template <class T>
class TableClusterOf;
}

namespace kyl::Partition::Segment {

struct KylSeg3D;

struct NetworkNode {
    Math::Algebra::GVector3 Normal;  // of length 1; null when none was found
    bool Processed = false;          // whether the normal has its final side
    KylSeg3D* FirstSegment = nullptr;
    std::uint8_t FirstEnd = 0;  // of FirstSegment: the place of the node
    Collection::TableSimpleOf<KylSeg3D> Segments;
    // For the queue of nodes while their normals are turned to one side.
    std::uint32_t HeapIndex = ~0u;
    double Priority = 0.0;
    bool InHeap = false;
    bool Flip = false;
};

// Appends a node for the place where a segment ends, and tells the segments that meet there. Its normal is that of the
// mesh there, if given; else it stands across the segments. Null, and nothing changes, when the segment ends alone or
// its polyline only goes on in line.
NetworkNode* MakeNetworkNode(Collection::TableClusterOf<NetworkNode>& nodes, KylSeg3D& segment, int end,
                             const Data::Surface::Mesh* mesh);

}  // namespace kyl::Partition::Segment
