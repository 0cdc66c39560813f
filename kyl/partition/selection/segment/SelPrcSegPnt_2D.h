// The segment nearest to a point, seen from above, and the side of a contour on which the point lies.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/segment/Select2D.h"

namespace kyl::Partition::Segment {
class CapsuleTree;
class KylSeg2D;
class VoxBaseSegment2D;
}  // namespace kyl::Partition::Segment

namespace kyl::Partition::Selection {

// Run Select with a "best" record, which gets the segment and the square of its distance. It marks the segments: one
// search of a grid at a time.
struct SelPrcSegPnt_2D : SelectProc2D {
    using KylSeg2D = Segment::KylSeg2D;

    enum Side : int { Undecided = 0, OnContour = 1, Left = 2, Right = 3 };  // on it: within the absolute accuracy

    Math::Algebra::GPointDouble m_Point;
    double m_SqDist;  // of the nearest segment so far
    std::uint32_t m_SearchNum;

    explicit SelPrcSegPnt_2D(const Math::Algebra::GPointDouble& point) : m_Point(point) { ResetResearch(); }
    void ResetResearch();  // before another search
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo2D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* segment, SelectedComp* current);

    // The Side of the contours in a grid. The outputs may be null.
    int WhereCont(Segment::VoxBaseSegment2D& grid, double* sqDist, KylSeg2D** nearest);
    // The same by a look at each of the first segments of a list. Once their links are in order (MakeAngleList), any
    // number of threads may ask.
    static int WhereCont(const std::vector<std::unique_ptr<KylSeg2D>>* segments, std::uint64_t count,
                         const Math::Algebra::GPointDouble& point, double* sqDist, KylSeg2D** nearest);
    // And for many questions, by a tree over the whole list: of its points at height 0, in their order. With an empty
    // one, each segment is looked at.
    static int WhereCont(const std::vector<std::unique_ptr<KylSeg2D>>& segments, const Segment::CapsuleTree& tree,
                         const Math::Algebra::GPointDouble& point, double* sqDist);
};

}  // namespace kyl::Partition::Selection
