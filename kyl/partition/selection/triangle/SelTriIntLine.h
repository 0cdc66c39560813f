// The triangles of a mesh that a polyline may meet when it is swept along a direction, both ways: all in the leaves on
// its way, each once. Run Select on the mesh's octree with a list "selected" only: in the other one, the same triangles
// may stand again. It serves one search.
#pragma once

#include <cstdint>

#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

// Whether the strip that the segment from a to b sweeps may meet a cell. It never misses one that it meets.
bool IsIntSweptSegmentCube(const VoxOcExplo3D& cell, const GVector3& direction, const GPointDouble& a,
                           const GPointDouble& b);

struct SelTriIntLine : SelectProc3D {
    Segment::PolylineTree m_Line;
    GVector3 m_Direction;  // of any length
    std::uint32_t m_SearchNum;

    SelTriIntLine(const Multiline& line, const GVector3& direction);  // fewer than two points select nothing
    SelProc_VoxSelectedOutput VoxSelected(const VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*,
                                            SelectedComp* current) const;
};

}  // namespace kyl::Partition::Selection
