// The cells of a network. With normals that point to one side, the order of the branches around each node is a rotation
// system, and its faces are found by always leaving a node on the branch after the one of arrival.
//
// Without a mesh, a node's normal stands across its segments, on either side. The side is handed on along a minimum
// spanning tree (Prim), as for the normals of a cloud: a normal is carried along a branch by parallel transport, and
// the branch at whose end it agrees best with the one there, or with its opposite, is trusted first.
#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "kyl/algo/extraction/network/Network_internal.h"
#include "kyl/math/Angles.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Algo::Extraction::Details {

namespace {

constexpr double NoTurn = 0.01;  // in pseudo-angles, of which a cell has about 4

// Turned as one direction turns into the next. Where a line doubles back, no axis can be told, and it stays.
GVector3 Carried(const GVector3& normal, const GVector3& from, const GVector3& to) {
    Matrix3x3 turn;
    if (Dot(from.Normalized(), to.Normalized()) < -0.999 || turn.InitRot(to, from) != 0) return normal;
    return turn * normal;
}

// Of the polyline through an end, pointing into the segment.
GVector3 TangentAt(const HalfSegment& end) {
    if (!end.Neighbour()) return end.Course();
    return 0.5 * (end.Course() - HalfSegment::At(end.Neighbour(), end.Point()).Course());
}

// Segment by segment: a single turn from the first tangent to the last has no axis when the branch is a U.
GVector3 CarriedAlong(GVector3 normal, const Branch& branch) {
    GVector3 tangent = TangentAt(branch.Segments.front());
    for (const HalfSegment& half : branch.Segments) {
        normal = Carried(normal, tangent, half.Course());
        tangent = half.Course();
    }
    return Carried(normal, tangent, -TangentAt(branch.Segments.back().Opposite()));
}

void Offer(NodeQueue& queue, NetworkNode& node, double agreement) {
    const double priority = 1.0 - std::abs(agreement);
    if (node.InHeap && !(priority < node.Priority)) return;
    node.Flip = agreement < 0.0;
    node.Priority = priority;
    node.InHeap = true;
    queue.RecordNewElm(&node);
    NodeQueueSiftUp(queue, node.HeapIndex);
}

// To the left positive, as a pseudo-angle between -2 and 2.
double TurnAt(const GVector3& normal, const HalfSegment& arriving, const HalfSegment& leaving) {
    return Math::Trigo::AnglePseudo3D(normal, -arriving.Outwards(), leaving.Outwards(), nullptr) - 2.0;
}

// The turns between its nodes: about the mean of the two segments' normals, which at a crease favours neither side, or
// else about the normal of its first node, carried along.
double TurnAlong(const Branch& branch, GVector3 normal) {
    double turn = 0.0;
    for (std::size_t i = 1; i < branch.Segments.size(); ++i) {
        const HalfSegment &arriving = branch.Segments[i - 1], &leaving = branch.Segments[i];
        if (const GVector3 sum = arriving.Segment->Normal + leaving.Segment->Normal; sum.IsValid())
            normal = sum.Normalized();
        turn += TurnAt(normal, arriving, leaving);
        normal = Carried(normal, arriving.Course(), leaving.Course());
    }
    return turn;
}

// Marks the sides that it walks, whether they make a loop or not: from any other of them, the walk would be the same.
void TraceLoop(NetworkNode& start, KylSeg3D* first, std::vector<NetworkLoop>& loops) {
    NetworkLoop loop;
    std::unordered_set<const NetworkNode*> nodes;
    double turn = 0.0;
    NetworkNode* node = &start;
    KylSeg3D* leaving = first;
    do {
        if (std::exchange(HalfSegment::At(leaving, PlaceOf(*node)).Visited(), true)) return;
        const Branch branch = FollowBranch(*node, leaving);
        if (!branch.FarNode) return;
        nodes.insert(node);
        loop.Edges.push_back(leaving->Polyline);
        turn += TurnAlong(branch, node->Normal);

        node = branch.FarNode;
        const auto arrival = std::ranges::find(node->Segments, branch.Segments.back().Segment);
        if (arrival == node->Segments.end()) return;
        leaving = arrival + 1 == node->Segments.end() ? node->Segments[0] : arrival[1];
        turn += TurnAt(node->Normal, branch.Segments.back(), HalfSegment::At(leaving, PlaceOf(*node)));
    } while (node != &start || leaving != first);

    if (loop.Edges.size() > nodes.size() + 1) return;  // a figure of eight is a loop from its waist; no more than that
    loop.HasNegativeTurn = turn < NoTurn;
    loops.push_back(std::move(loop));
}

}  // namespace

void NodeQueueSiftDown(NodeQueue& queue, std::uint32_t position) {
    for (std::uint64_t p = position, child = 2 * p; child < queue.size(); p = child, child = 2 * p) {
        if (child + 1 < queue.size() && queue[child + 1]->Priority < queue[child]->Priority) ++child;
        if (!(queue[p]->Priority > queue[child]->Priority)) return;
        queue.SwapElements(p, child);
    }
}

void NodeQueueSiftUp(NodeQueue& queue, std::uint32_t position) {
    std::uint32_t p = position == 0 ? queue.size() - 1 : position;
    for (; p > 1 && queue[p / 2]->Priority > queue[p]->Priority; p /= 2) queue.SwapElements(p, p / 2);
}

void PropagateNodeNormals(NetworkNode* start) {
    NetworkNode placeholder;
    NodeQueue queue;
    queue.RecordNewElm(&placeholder);
    Offer(queue, *start, 1.0);
    while (queue.size() > 1) {
        NetworkNode& node = *queue[1];
        queue.RemoveElm(1, 0);
        NodeQueueSiftDown(queue, 1);
        node.HeapIndex = ~0u;
        if (std::exchange(node.Processed, true)) continue;
        if (node.Flip) node.Normal = -node.Normal;

        for (KylSeg3D* segment : node.Segments) {
            const Branch branch = FollowBranch(node, segment);
            if (branch.FarNode && !branch.FarNode->Processed)
                Offer(queue, *branch.FarNode, Dot(CarriedAlong(node.Normal, branch), branch.FarNode->Normal));
        }
    }
}

void SortNodeSegments(NetworkNode* node) {
    const GVector3 reference = HalfSegment{node->FirstSegment, node->FirstEnd}.Outwards();
    std::vector<std::pair<double, KylSeg3D*>> around;
    for (KylSeg3D* segment : node->Segments) {
        const GVector3 outwards = HalfSegment::At(segment, PlaceOf(*node)).Outwards();
        const double angle = Math::Trigo::AnglePseudo3D(node->Normal, reference, outwards, nullptr);
        around.emplace_back(segment == node->FirstSegment || std::isnan(angle) ? 0.0 : angle, segment);
    }
    std::ranges::stable_sort(around, {}, [](const auto& entry) { return entry.first; });
    node->Segments.Clear();
    for (auto entry = around.rbegin(); entry != around.rend(); ++entry) node->Segments.Add(entry->second);
}

void OrientSegmentNormals(NetworkNode* node) {
    for (KylSeg3D* first : node->Segments) {
        GVector3 side = node->Normal, tangent = HalfSegment::At(first, PlaceOf(*node)).Course();
        for (const HalfSegment& half : FollowBranch(*node, first).Segments) {
            GVector3& normal = half.Segment->Normal;
            side = Carried(side, std::exchange(tangent, half.Course()), half.Course());  // around a sharp crease
            if (Dot(side, normal) < 0.0) normal = -normal;
            if (normal.IsValid()) side = normal;
        }
    }
}

void TraceNodeLoops(NetworkNode* node, std::vector<NetworkLoop>& loops) {
    for (std::uint32_t i = node->Segments.size(); i-- > 0;) TraceLoop(*node, node->Segments[i], loops);
}

}  // namespace kyl::Algo::Extraction::Details
