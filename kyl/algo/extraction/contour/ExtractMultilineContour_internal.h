// The engine of ExtractMultilineContour. It sees everything from above; heights are only carried along.
#pragma once

#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/partition/segment/VoxBaseSegment2D.h"

namespace kyl::Algo::Extraction::Details {

using Partition::Segment::KylSeg2D;
using Partition::Segment::VoxBaseSegment2D;
using SegmentTable = Collection::TableIndexOf<KylSeg2D>;

// Below, the segments stand in both the grid and the table. New pieces are added to both, and what leaves them is
// deleted.
struct ExtractMultilineContour_internal {
    // The outer contours, anticlockwise, in the order found; closed, unless they are as small as the accuracy. Throws
    // when the walk doesn't come to an end.
    static std::vector<Multiline> TraceContours(const std::vector<Multiline>& lines, Thermometer* progress);

    // A segment that has the outside of all others on its right, from its start up to its first contact. Null when
    // there is no segment. It may cut and turn segments, and delete those that touch nothing.
    static KylSeg2D* GetContourSeed(VoxBaseSegment2D& grid, SegmentTable& table);

    struct Interaction {
        enum : short {
            None = 0,
            Linked = 1,         // at the contact, where either may have been cut
            Covered = 2,        // b lay on a, and is gone
            Replaced = 3,       // b is gone, and new segments stand for what of it stuck out of a
            CutAndChanged = 4,  // as Linked, but then a piece of b overlapped one of a, and is gone
        };
    };
    // Settles the contact of two segments, and tells the Interaction. A segment that is cut keeps its second part.
    static short Interact(KylSeg2D& a, KylSeg2D& b, SegmentTable& table, VoxBaseSegment2D& grid);
};

// The other segments at the first contact along a segment. At its start only overlaps count.
std::vector<KylSeg2D*> NearestContacts(KylSeg2D& segment, const VoxBaseSegment2D& grid);

// Cuts a segment at a point inside. It keeps the second part; the first one is returned.
KylSeg2D* CutSegment(KylSeg2D& segment, const GPointDouble& point, SegmentTable& table, VoxBaseSegment2D& grid);

void DeleteSegment(KylSeg2D* segment, SegmentTable& table, VoxBaseSegment2D& grid);

}  // namespace kyl::Algo::Extraction::Details
