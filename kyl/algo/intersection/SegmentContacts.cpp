/*
 * Prepares a grid of segments for a contact search. AdaptAccuracy turns the user's accuracy into a
 * tolerance. RemoveDuplicateSegments goes through the linked segments in order, asks DuplicatesOf
 * for those with the same ends, unlinks them and takes them out of the grid.
 */
#include "kyl/algo/intersection/SegmentContacts.h"

#include <algorithm>

#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/partition/selection/segment/SelPrcSegSegInt_3D.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Intersection {

using Math::Utility::s_AbsoluteAccuracy;
using Partition::Segment::KylSeg3D;
using Partition::Segment::Segment3D;
using Partition::Segment::VoxBaseSegment3D;
using namespace Partition::Selection;

namespace {

// The direction doesn't matter: a segment and its reverse count as the same.
bool HaveSameEnds(const Segment3D& a, const Segment3D& b) {
    return (a.P0.IsEqual(b.P0) && a.P1.IsEqual(b.P1)) || (a.P0.IsEqual(b.P1) && a.P1.IsEqual(b.P0));
}

// The grid search narrows the choice to segments that meet this one; the ends are then compared.
// HaveSameEnds would accept the segment itself, so the search must not give it back.
std::vector<KylSeg3D*> DuplicatesOf(KylSeg3D& segment, const VoxBaseSegment3D& grid, SelectedList& found) {
    SelPrcSegSegInt_3D meeting(&segment, s_AbsoluteAccuracy);
    found.Clear();
    Select(grid.GetRootCell(), meeting, {.Selected = &found});
    std::vector<KylSeg3D*> duplicates;
    for (const SelectedComp& comp : found) {
        auto* const other = static_cast<KylSeg3D*>(static_cast<Segment3D*>(comp.m_Comp));
        if (HaveSameEnds(segment, *other)) duplicates.push_back(other);
    }
    return duplicates;
}

}  // namespace

// UndefinedAccuracy has to be tested first, or it would pass as a huge length. An accuracy of
// -0.01 with size 200 gives 2.
double AdaptAccuracy(double accuracy, double size) {
    if (accuracy == UndefinedAccuracy) return SelPrcSegSegInt_3D::RelativeTolerance;
    return std::max(s_AbsoluteAccuracy, accuracy >= 0.0 ? accuracy : -accuracy * size);
}

bool RemoveDuplicateSegments(VoxBaseSegment3D& grid, RemovedSegments& removed, Thermometer* progress) try {
    // These are copies: the caller's record changes only at the end, after nothing has thrown.
    auto [erase, gone] = removed;
    const std::vector<KylSeg3D*> segments = grid.GetLinkedSegments();
    General::ThermProgress steps(progress, double(segments.size()));
    SelectedList found;
    for (KylSeg3D* segment : segments) {
        steps.Progress(1.0, ProgressMode::Increment);
        // The list was taken before any removal. A removed segment would find the one that stayed
        // as its duplicate, and remove that too.
        if (gone.contains(segment)) continue;
        for (KylSeg3D* duplicate : DuplicatesOf(*segment, grid, found)) {
            if (duplicate->Prev) duplicate->Prev->Next = nullptr;
            if (duplicate->Next) duplicate->Next->Prev = nullptr;
            duplicate->Prev = duplicate->Next = nullptr;
            gone.insert(duplicate);
            grid.Remove(duplicate, erase);
        }
    }
    std::get<1>(removed) = std::move(gone);
    return true;
} catch (...) {
    HandleException();
    return false;
}

}  // namespace kyl::Algo::Intersection
