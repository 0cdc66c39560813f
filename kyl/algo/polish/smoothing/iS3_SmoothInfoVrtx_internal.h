// What MeshSmoothing keeps for each selected vertex, and the stages of its iterations.
//
// A vertex reaches its record by its Scratch pointer, and one without a record never moves. Its neighbours are found
// through the triangles that have a record too, see iS3_ReorgInfoTri.h. No stage tells a search octree.
#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"
#include "kyl/algo/polish/smoothing/EdgeSplitter_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/data/surface/TrianglesOfVertices_internal.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Polish {

class EdgeMarks;

constexpr double SliverHeight = 0.2;  // of the edge below it: a lower triangle is too thin to be refined

constexpr double FoldCosine = -0.9;  // between normals: 154 degrees. Beyond, any edge is sharp

// The cosine between normals below which an edge is sharp. The angle 0 leaves only folds.
double SharpCosineOf(Unit::Radian angle);

// Marks the sharp edges, which flips must leave. Folds aren't marked, since flips may mend them.
void MarkSharpEdges(EdgeMarks& marks, double sharpCosine);

struct iS3_SmoothInfoVrtx {
    using TrianglesOfVertices = Data::Surface::TrianglesOfVertices;
    using Table = std::deque<iS3_SmoothInfoVrtx>;  // whose records stay where they are when it grows
    using Scratch = Data::Surface::ScratchOf<MeshVertex, iS3_SmoothInfoVrtx>;

    GVector3 Movement;  // as planned; afterwards as it was made
    GPointDouble OriginalPosition;
    GPointDouble PreviousPosition;  // before the last ApplyMovement
    GVector3 LastPush;              // by EqualizeVolume
    unsigned NeighborCount = 0;     // that Movement is the mean of
    // These are never cleared.
    bool IsLocked = false;        // it stays, whatever the others say
    bool IsOnSharpEdge = false;   // one reason for that; its normal then belongs to neither side
    bool IsOnFreeBorder = false;  // it moves along the border

    explicit iS3_SmoothInfoVrtx(MeshVertex& v) : OriginalPosition(v.Position), PreviousPosition(v.Position) {
        Scratch::Attach(v, *this);  // becomes its record
    }
    static iS3_SmoothInfoVrtx* Of(const MeshVertex* v) { return Scratch::Find(v); }

    // ---- Records
    static double InitVrtxData(GPolyhedron& mesh, Table& table);  // for the selected vertices; gives their share
    static void ResetVrtxNeigData(GPolyhedron& mesh);             // between two iterations
    static void ResetVtxNormalFromTri(GPolyhedron& mesh);         // of all corners of triangles with records
    static void RemoveVrtxData(GPolyhedron& mesh);                // detaches them, and resets these vertices' normals

    // Sets the flags above, and the RefinementState of the edges, from the normals in the triangles' records. For a
    // refinement with fixed borders, slivers at what is locked are locked too.
    static void DetectFreeAndSharpEdge(GPolyhedron& mesh, double sharpCosine, bool smoothFreeBorders, bool refine);

    // ---- An iteration, in its order
    // Loop's share of the way to the mean of the neighbours. For the triangles around, see ForEachCorner.
    static void ComputeMovement(GPolyhedron& mesh, const TrianglesOfVertices& around);
    static void ApplyMovement(GPolyhedron& mesh);
    static void CorrectSwappedFacets(GPolyhedron& mesh);  // see TakeBackTurns
    // Pushes vertices back by most of the volume that ComputeVolumeModification found swept. They all go one way: along
    // their stored normals for the side 1, against them for -1.
    static void EqualizeVolume(GPolyhedron& mesh, const TrianglesOfVertices& around, double side);
    static void TakeBackPush(GPolyhedron& mesh, double share);  // of the last one
    // Vertices that are farther come straight back to that distance; one without a projection stays. The first ones, up
    // to a count, began on the reference.
    static void LimitVtxMovementByProjection(GPolyhedron& mesh, const Mesh& reference, std::uint32_t countOnReference,
                                             bool isComplexSurface, double maxDistance, Thermometer* progress);
    static void LimitVtxMovementByVtxToVtxDist(GPolyhedron& mesh, double maxDistance);
    // A vertex may lie near the former surface, and the new one yet be far from where the vertex was, as at the tip of
    // an ear. Of the first so many, such vertices move back until it is near again, and those around them a part of
    // their way.
    static void KeepTips(GPolyhedron& mesh, std::uint32_t count, double distance);
};

// One pass of splits (RefineTriangles.cpp), at the edges that may be split and lie in selected triangles only: where
// the curve over the edge departs from it by the deviation (negative for none), or one of its triangles has a cosine
// below cosMax with a neighbour. The others are LeftWhole afterwards. The normals of the vertices and of the triangles'
// records are current; what is new gets records in the tables.
std::vector<EdgeSplitter::Origin> RefineTriangles(GPolyhedron& mesh, double cosMax, double deviation,
                                                  iS3_SmoothInfoVrtx::Table& vertexRecords,
                                                  iS3_ReorgInfoTri::Table& triangleRecords);

}  // namespace kyl::Algo::Polish
