// A quadtree of segments over the xy plane, for finding those near a point, a segment or a region.
//
//     TableIndexOf<KylSeg2D> segments;
//     VoxBaseSegment2D grid;
//     grid.Init(polylines, segments, progress);  // makes the segments, too
//     ...
//     segments.DeleteAll();
//
// A segment stands in every leaf whose square it crosses: a search meets it several times. Segments are borrowed.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/partition/segment/KylSeg2D.h"
#include "kyl/partition/segment/PolylinePoints.h"
#include "kyl/partition/segment/VoxOctree2D.h"

namespace kyl::Partition::Segment {

class VoxBaseSegment2D {
public:
    using VoxOctree2D = Octree2D::VoxOctree2D;
    using GPointDouble = Math::Algebra::GPointDouble;
    using Thermometer = General::Thermometer;

    VoxOctree2D* Root = nullptr;  // null while the grid is empty
    GPointDouble Centre;          // of the root's square
    double Side = 0.0;

    VoxBaseSegment2D() = default;
    ~VoxBaseSegment2D() { Clear(); }
    VoxBaseSegment2D(const VoxBaseSegment2D&) = delete;
    VoxBaseSegment2D& operator=(const VoxBaseSegment2D&) = delete;

    Octree2D::VoxOcExplo2D GetRootCell() const { return {Side, 0.0, Centre, Root}; }  // where a selection starts
    void Clear();

    // Appends the segments of the polylines to the table, and builds the grid over the whole table, on all cores. The
    // new segments are the caller's: table and grid only borrow them. What the grid held before is gone. Pieces shorter
    // than the accuracy are left out.
    void Init(const std::vector<Data::Line::Multiline>& lines, Collection::TableIndexOf<KylSeg2D>& segments,
              Thermometer* progress);
    void Init(const std::vector<PolylinePoints>& lines, Collection::TableIndexOf<KylSeg2D>& segments,
              Thermometer* progress);

    void Insert(KylSeg2D* seg);       // the root grows as needed
    int Remove(const KylSeg2D* seg);  // 1 when the grid is empty, else 0

    // The same below a node with this centre and a quarter of the side. Remove: 1 when the node itself was left empty
    // and deleted.
    static void Insert(KylSeg2D* seg, double quarter, const GPointDouble& centre, VoxOctree2D* node);
    static int Remove(const KylSeg2D* seg, double quarter, const GPointDouble& centre, VoxOctree2D* node);
};

}  // namespace kyl::Partition::Segment
