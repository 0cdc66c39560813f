// The branches of a network: which of them stay, and the polylines that they become.
#include <algorithm>
#include <memory>

#include "kyl/algo/extraction/network/Network_internal.h"
#include "kyl/data/line/GMultiLine.h"

namespace kyl::Algo::Extraction::Details {

namespace {

// A branch that comes back is a real loop, and no kink of a noisy line, when before its last segment it has so many
// others, and is so many times as long as its end segments.
constexpr std::size_t LeastSegmentsOfLoop = 5;
constexpr double LeastLengthOfLoop = 10.0;  // times the longer of its end segments

bool IsWorthKeeping(const Branch& branch, const NetworkNode& node) {
    if (!branch.FarNode) return false;
    if (branch.FarNode != &node && !PlaceOf(*branch.FarNode).IsEqual(PlaceOf(node))) return true;
    const std::size_t count = branch.Segments.size() - 1;
    double length = 0.0;
    for (std::size_t i = 0; i < count; ++i) length += branch.Segments[i].Segment->Length;
    const double longerEnd = std::max(branch.Segments.front().Segment->Length, branch.Segments.back().Segment->Length);
    return count >= LeastSegmentsOfLoop && length >= LeastLengthOfLoop * longerEnd;
}

void Detach(KylSeg3D* segment, NetworkNode& node) {
    const GPointDouble place = PlaceOf(node);
    node.Segments.RemoveElm(segment, 1);
    if (KylSeg3D* const neighbour = std::exchange(HalfSegment::At(segment, place).Neighbour(), nullptr))
        HalfSegment::At(neighbour, place).Neighbour() = nullptr;
    for (KylSeg3D* other : node.Segments) std::erase(HalfSegment::At(other, place).Links(), segment);
}

// Returns the node that has lost a branch by this, if any.
NetworkNode* PruneOnce(NetworkNode& node) {
    std::vector<KylSeg3D*> dead;
    for (KylSeg3D* segment : node.Segments)
        if (!IsWorthKeeping(FollowBranch(node, segment), node)) dead.push_back(segment);
    for (KylSeg3D* segment : dead) Detach(segment, node);
    if (node.Segments.size() != 1) return nullptr;

    KylSeg3D* const last = node.Segments.RemoveLast();
    HalfSegment::At(last, PlaceOf(node)).Node() = nullptr;
    return FollowBranch(node, last).FarNode;
}

}  // namespace

Branch FollowBranch(const NetworkNode& node, KylSeg3D* first) {
    Branch branch;
    for (HalfSegment current = HalfSegment::At(first, PlaceOf(node));;) {
        branch.Segments.push_back(current);
        const HalfSegment far = current.Opposite();
        branch.FarNode = far.Node();
        KylSeg3D* const next = far.Neighbour();
        if (branch.FarNode || !next || next == first) return branch;
        // By the links, not by the place: a piece between two junctions that were moved may have no length left.
        const bool isOnlyAtOneEnd = next->Prev != next->Next;
        current =
            isOnlyAtOneEnd ? HalfSegment{next, next->Prev == far.Segment ? 0 : 1} : HalfSegment::At(next, far.Point());
        if (current.Neighbour() != far.Segment) return branch;
    }
}

short PruneNodeBranches(NetworkNode* node) {
    while (node) node = PruneOnce(*node);  // each round empties a node
    return 0;
}

short BuildNodePolylines(NetworkNode* node, Collection::TableSimpleOf<GMultiLine>& polylines) {
    for (std::uint32_t i = node->Segments.size(); i-- > 0;) {
        KylSeg3D* const first = node->Segments[i];
        if (first->Polyline) continue;
        const Branch branch = FollowBranch(*node, first);
        if (!branch.FarNode) {
            Detach(first, *node);
            continue;
        }
        auto polyline = std::make_unique<GMultiLine>();
        for (const HalfSegment& half : branch.Segments) {
            half.Segment->Polyline = polyline.get();
            polyline->InsertLast(std::as_const(half.Point()), 0.0);
        }
        polyline->InsertLast(std::as_const(branch.Segments.back().Opposite().Point()), 0.0);
        polylines.Add(polyline.get());
        polyline.release();
    }
    return 0;
}

}  // namespace kyl::Algo::Extraction::Details
