// The stages of ExtractNetworkFromMultilines, and what they share.
//
// Segments are chained by Prev and Next; at a junction they also list those of other polylines, in Links. A branch is
// the chain from a node to the next node, or into the void. Polylines may be joined head to head, so the segments of a
// chain needn't run the same way.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/partition/segment/NetworkNode.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Algo::Extraction::Details {

using Partition::Segment::KylSeg3D;
using Partition::Segment::NetworkNode;
using Partition::Segment::VoxBaseSegment3D;

// A segment as it is seen from one of its ends.
struct HalfSegment {
    KylSeg3D* Segment = nullptr;
    int End = 0;

    static HalfSegment At(KylSeg3D* segment, const GPointDouble& p) {  // from the nearer end
        return {segment, (segment->P1 - p).SquareLength() < (segment->P0 - p).SquareLength() ? 1 : 0};
    }
    bool operator==(const HalfSegment&) const = default;

    HalfSegment Opposite() const { return {Segment, 1 - End}; }
    GVector3 Outwards() const { return Opposite().Point() - Point(); }
    // The same as the polyline was given, before its crossings bent it.
    GVector3 Course() const { return Segment->Dir * (End == 0 ? Segment->Length : -Segment->Length); }

    // What is at this end.
    GPointDouble& Point() const { return End == 0 ? Segment->P0 : Segment->P1; }
    KylSeg3D*& Neighbour() const { return End == 0 ? Segment->Prev : Segment->Next; }
    std::vector<KylSeg3D*>& Links() const { return Segment->Links[End]; }
    NetworkNode*& Node() const { return Segment->Node(End); }
    bool& Visited() const { return End == 0 ? Segment->Visited0 : Segment->Visited1; }
};

inline GPointDouble PlaceOf(const NetworkNode& node) { return node.FirstSegment->Point(node.FirstEnd); }

// ---- Crossings (NetworkCrossings.cpp)

// Makes segments that meet within the accuracy share a point, and links them there. Returns how many there are then.
// Each piece is left with the Dir of the given segment that it comes from, so the grid is no longer fit for searches.
int IntersectNetworkSegments(VoxBaseSegment3D& grid, double accuracy, const Mesh* mesh, Thermometer* gauge);
// The same for one pair, however far apart they pass. A segment that is cut keeps its first part. Nothing happens when
// they are parallel without a common end, when their lines cross beyond one of them, or when the mesh disagrees.
void SplitSegmentsAtCrossing(VoxBaseSegment3D& grid, KylSeg3D* a, KylSeg3D* b, const Mesh* mesh);
// All ends that are linked or chained to this one, directly or not; itself first.
std::vector<HalfSegment> JunctionAt(const HalfSegment& end);

// ---- Branches (NetworkBranches.cpp)

struct Branch {
    std::vector<HalfSegment> Segments;  // each from the end where the walk enters it
    NetworkNode* FarNode = nullptr;     // null: it ends in the void
};
Branch FollowBranch(const NetworkNode& node, KylSeg3D* first);

// Takes off the branches that end in the void, or come back too soon. A node left with one branch is emptied, and the
// node at its other end is pruned in turn.
short PruneNodeBranches(NetworkNode* node);
// Appends a polyline for each branch that has none yet, and tells its segments.
short BuildNodePolylines(NetworkNode* node, Collection::TableSimpleOf<GMultiLine>& polylines);

// ---- Normals and loops (NetworkLoops.cpp)

struct ByHeapIndex {
    static std::uint32_t GetIndex(const NetworkNode* node) { return node->HeapIndex; }
    static void SetIndex(NetworkNode* node, std::uint32_t index) { node->HeapIndex = index; }
};
// A binary heap with the least Priority at position 1; position 0 holds a placeholder. Equal keys are never swapped.
using NodeQueue = Collection::TableIndexOf<NetworkNode, ByHeapIndex>;
void NodeQueueSiftDown(NodeQueue& queue, std::uint32_t position);
void NodeQueueSiftUp(NodeQueue& queue, std::uint32_t position);  // 0 stands for the last position

void PropagateNodeNormals(NetworkNode* start);  // turns those of all nodes that hang together with it to its side
void SortNodeSegments(NetworkNode* node);       // clockwise about its normal, with FirstSegment last
void OrientSegmentNormals(NetworkNode* node);   // turns those along its branches to its side

struct NetworkLoop {
    std::vector<const GMultiLine*> Edges;
    bool HasNegativeTurn = false;
};
// Appends the loops through the node that haven't been walked yet.
void TraceNodeLoops(NetworkNode* node, std::vector<NetworkLoop>& loops);

// Of the triangle nearest to the point; null without one.
const Triangle* TriangleUnder(const GPointDouble& point, const Mesh& mesh);

}  // namespace kyl::Algo::Extraction::Details
