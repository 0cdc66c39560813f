// Whether segments are edges of a mesh; with borderOnly, free edges. Their direction doesn't matter.
//
// A point stands for the nearest vertex that is closer than the tolerance. With 0 it must lie exactly there, and a
// negative tolerance is the absolute accuracy.
#pragma once

#include <array>
#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshToolbox {

bool IsValidSegment(const MeshVertex& a, const MeshVertex& b, bool borderOnly);

// Looks at every vertex, unless the mesh has its search octree.
bool IsSegmentRepresentedInMesh(const std::array<GPointDouble, 2>& segment, const Mesh& mesh, bool borderOnly,
                                double tolerance);

// Of the segments of a polyline. For a long one, the search octree is built if it is missing.
std::uint32_t CountRepresentedSegmentsInMesh(const Multiline& line, const Mesh& mesh, bool borderOnly,
                                             double tolerance);

}  // namespace kyl::Algo::MeshToolbox
