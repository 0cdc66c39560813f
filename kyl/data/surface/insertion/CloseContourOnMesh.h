// Contours that run along the edges of a mesh: finding the edges under a polyline, and closing the gaps between them.
//
//     FindSegmentsOfMultiline(line, trianglesAroundItsPoints, segments, unmatched);
//     if (!unmatched.empty() && line.IsClosed()) CloseContourOnMesh(mesh, segments);
#pragma once

#include <array>
#include <map>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {
class LineVertex;
}

namespace kyl::Algo::MeshToolbox {

struct LineSegment {
    Triangle* OwnerTriangle = nullptr;  // null: no segment
    signed char EdgeIndex = -1;
};

// The two edges of a contour at each of its vertices. Its order is that of addresses, and means nothing.
using SegmentMap = std::map<MeshVertex*, std::array<LineSegment, 2>>;
using UnmatchedSegments = std::vector<std::pair<Data::Primitive::LineVertex*, Data::Primitive::LineVertex*>>;

// Looks for the triangle in which an edge runs against each segment, ends within the absolute accuracy; of several, the
// last one. Slot 0 of a vertex gets the segment that leaves it, slot 1 the one that arrives. Segments without a
// triangle are listed in their order. Both containers are added to.
void FindSegmentsOfMultiline(Multiline& line, const std::vector<Triangle*>& triangles, SegmentMap& segments,
                             UnmatchedSegments& unmatched);

// Replaces the edges in the slots 0 by a contour that follows them and is closed, or ends at borders of the mesh. Its
// triangles lie on the side of the given ones. In the result, slot 0 of a vertex is the edge that starts there in its
// triangle, and slot 1 the one that ends there. The mesh is only read; the work grows with the pieces of it that the
// contour touches. A failure is logged, and leaves the map as it was.
void CloseContourOnMesh(Mesh& mesh, SegmentMap& segments);

}  // namespace kyl::Algo::MeshToolbox
