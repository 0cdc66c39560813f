// How two segments of the contour tracing come to meet with their ends only: at a crossing they are cut and linked, and
// of an overlap only one of them stays.
#include <memory>

#include "kyl/algo/extraction/contour/ExtractMultilineContour_internal.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/selection/segment/SelPrcSegLin_2D.h"
#include "kyl/partition/selection/SelectInto_internal.h"

namespace kyl::Algo::Extraction::Details {

using Engine = ExtractMultilineContour_internal;
using Interaction = Engine::Interaction;

namespace {

KylSeg2D* Adopt(std::unique_ptr<KylSeg2D> segment, SegmentTable& table, VoxBaseSegment2D& grid) {
    table.RecordNewElm(segment.get());
    KylSeg2D* const adopted = segment.release();
    grid.Insert(adopted);
    return adopted;
}

struct SegmentEnd {
    KylSeg2D* Segment;
    int End;
};

// The ends of a segment's pieces at a contact: its own end, or the two that a cut makes there.
std::vector<SegmentEnd> EndsAtContact(KylSeg2D& segment, bool isAtP0, bool isAtP1, const GPointDouble& point,
                                      SegmentTable& table, VoxBaseSegment2D& grid) {
    if (isAtP0 || isAtP1) return {{&segment, isAtP0 ? 0 : 1}};
    return {{&segment, 0}, {CutSegment(segment, point, table, grid), 1}};
}

// Replaces b by its parts beyond the ends of a.
short KeepWhatSticksOut(KylSeg2D& a, KylSeg2D& b, unsigned contact, SegmentTable& table, VoxBaseSegment2D& grid) {
    const bool runTogether = Dot(a.Dir, b.Dir) > 0.0;
    short result = Interaction::Covered;
    for (int end = 0; end < 2; ++end) {
        if (contact & (KylSeg2D::AtOtherP0 << end)) continue;
        const int endOfA = runTogether ? end : 1 - end;
        const GPointDouble joint = b.P0 + (b.P1 - b.P0) * (b.PositionOf(a.Point(endOfA)) / b.Length);
        Adopt(endOfA == 0 ? std::make_unique<KylSeg2D>(b.Point(end), joint, nullptr, -1, &a, 0)
                          : std::make_unique<KylSeg2D>(joint, b.Point(end), &a, 1, nullptr, -1),
              table, grid);
        result = Interaction::Replaced;
    }
    DeleteSegment(&b, table, grid);
    return result;
}

// The cell of the grid that holds all that a segment may touch. Most segments are tiny beside the grid, and a search
// from its root would spend its time on the way down.
Partition::Octree2D::VoxOcExplo2D SmallestCellAround(const KylSeg2D& segment, const VoxBaseSegment2D& grid) {
    const double reach = 4 * Math::Utility::s_AbsoluteAccuracy;  // more than that of the search
    const GVector3 margin(reach, reach, 0.0);
    GPointDouble low = segment.P0, high = segment.P0;
    segment.P1.BoundingBox_Update(low, high);
    low -= margin, high += margin;
    Partition::Cell<2> cell{grid.Centre, grid.Side / 4};
    if (!grid.Root || !cell.Contains(low) || !cell.Contains(high)) return grid.GetRootCell();
    int child = 0;
    Partition::Octree2D::VoxOctree2D* const node =
        Partition::Descend(grid.Root, cell, low, &high, child, [](const auto*) {});
    return {4 * cell.Quarter, 0.0, cell.Centre, node};
}

// Pieces that meet at a very small angle may overlap, though the whole segments didn't. They are looked at again, down
// to this many generations of pieces.
constexpr int Generations = 8;

short Settle(KylSeg2D& a, KylSeg2D& b, SegmentTable& table, VoxBaseSegment2D& grid, int generation) {
    GPointDouble points[2];
    const unsigned contact = a.Intersect(b, points);
    if (contact & KylSeg2D::Overlap) return KeepWhatSticksOut(a, b, contact, table, grid);
    if (!(contact & KylSeg2D::Meet)) return Interaction::None;

    const auto endsOfA = EndsAtContact(a, contact & KylSeg2D::AtP0, contact & KylSeg2D::AtP1, points[0], table, grid);
    const auto endsOfB =
        EndsAtContact(b, contact & KylSeg2D::AtOtherP0, contact & KylSeg2D::AtOtherP1, points[1], table, grid);
    for (const SegmentEnd& x : endsOfA)
        for (const SegmentEnd& y : endsOfB) y.Segment->LinkAdd(y.End, x.Segment, x.End, 1);
    const bool wasCut = endsOfA.size() > 1 || endsOfB.size() > 1;
    if (!wasCut || generation == Generations) return Interaction::Linked;

    short result = Interaction::Linked;
    for (const SegmentEnd& y : endsOfB) {
        for (const SegmentEnd& x : endsOfA) {
            if (Settle(*x.Segment, *y.Segment, table, grid, generation + 1) <= Interaction::Linked) continue;
            result = Interaction::CutAndChanged;
            break;  // y may be gone
        }
    }
    return result;
}

}  // namespace

std::vector<KylSeg2D*> NearestContacts(KylSeg2D& segment, const VoxBaseSegment2D& grid) {
    Partition::Selection::SelPrcSegLin_2D crossing(&segment, 0);
    Partition::Selection::SelectedComp best;
    Select(SmallestCellAround(segment, grid), crossing, {.Best = &best});
    return std::move(crossing.m_NearestSegs);
}

KylSeg2D* CutSegment(KylSeg2D& segment, const GPointDouble& point, SegmentTable& table, VoxBaseSegment2D& grid) {
    grid.Remove(&segment);
    KylSeg2D* const first = Adopt(std::make_unique<KylSeg2D>(segment, point), table, grid);
    grid.Insert(&segment);
    return first;
}

void DeleteSegment(KylSeg2D* segment, SegmentTable& table, VoxBaseSegment2D& grid) {
    grid.Remove(segment);
    table.RemoveElm(segment, 0);
    delete segment;
}

short Engine::Interact(KylSeg2D& a, KylSeg2D& b, SegmentTable& table, VoxBaseSegment2D& grid) {
    return Settle(a, b, table, grid, 0);
}

}  // namespace kyl::Algo::Extraction::Details
