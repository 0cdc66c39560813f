// One direction of an edge that may be collapsed.
//
// Slot k of a triangle's ReduceTriangleED::Edges holds the record that collapses corner k into corner k + 1. The other
// direction is its twin: in the neighbour's slot, or in none at a free edge. A record that is out of date isn't taken
// from the queue; it is marked invalid, and skipped when its turn comes.
#pragma once

#include <cstdint>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/foundation/ArgumentContent.h"
#include "kyl/platform/Memory.h"

namespace kyl::Algo::Deformation {

struct iS3_EdgeForReduce : AllocatedObject, DebugTool::TrackableObject {
    Data::Primitive::MeshVertex* VertexToSuppress = nullptr;
    Data::Primitive::MeshVertex* VertexDestination = nullptr;
    Data::Primitive::Triangle* Triangle = nullptr;  // one that has the edge
    iS3_EdgeForReduce* Twin = nullptr;
    bool Invalid = false;    // then its vertices and its triangle may be gone
    bool InQueue = false;    // inserted, and not popped since
    std::uint16_t Band = 0;  // these four are for the queue
    std::uint32_t Index = 0;
    double Cost = 0.0;
    double TieBreak = 0.0;

    void WriteTrace(std::ostream& stream) const override;
};

}  // namespace kyl::Algo::Deformation
