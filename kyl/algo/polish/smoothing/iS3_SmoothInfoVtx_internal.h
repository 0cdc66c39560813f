// What the older smoothing keeps for each vertex that moves, and the stages of one of its iterations.
//
// A vertex reaches its record by its Scratch pointer. Its neighbours are found through the triangles that have a record
// too, see iS3_ReorgInfoTri.h.
#pragma once

#include <deque>
#include <vector>

#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"
#include "kyl/algo/polish/smoothing/EdgeSplitter_internal.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/data/surface/TrianglesOfVertices_internal.h"

namespace kyl::Algo::Polish {

struct iS3_SmoothInfoVtx {
    using GPolyhedron = Data::Surface::GPolyhedron;
    using MeshVertex = Data::Primitive::MeshVertex;
    using TrianglesOfVertices = Data::Surface::TrianglesOfVertices;  // empty ones will do, see ForEachCorner
    using Table = std::deque<iS3_SmoothInfoVtx>;                     // whose records stay where they are when it grows

    enum Mode : short { Free = 1, AlongNormals = 2 };

    Math::Algebra::GPointDouble Origin;  // where the vertex was at first
    Math::Algebra::GVector3 Move;        // as planned; afterwards as it was made
    bool IsMovable = false;              // it has a triangle, and no free edge so far

    using Scratch = Data::Surface::ScratchOf<MeshVertex, iS3_SmoothInfoVtx>;
    explicit iS3_SmoothInfoVtx(MeshVertex& v) : Origin(v.Position) { Scratch::Attach(v, *this); }  // becomes its record
    static iS3_SmoothInfoVtx* Of(const MeshVertex* v) { return Scratch::Find(v); }

    // Plans a step towards the mean of the neighbours: Loop's share of the way, times the factor unless that is 0.
    // Along the stored normals, the factor counts half. Gives the numbers of neighbours, by the vertices' indices.
    static std::vector<unsigned> ComputeMovement(GPolyhedron& mesh, const TrianglesOfVertices& around, short mode,
                                                 double factor);
    static void ApplyMovement1(GPolyhedron& mesh);
    // Less what the neighbours move along the normal, so that the mesh doesn't shrink; and not farther from the origin
    // than this.
    static void ApplyMovement2(GPolyhedron& mesh, const TrianglesOfVertices& around,
                               const std::vector<unsigned>& counts, double maximumDisplacement);

    // Reset the normals of all corners of triangles with records, or of the vertices with records. The first may also
    // detach the records of both.
    static void ResetVtxNormalFromTri(GPolyhedron& mesh, bool detach);
    static void ResetVtxNormalFromVtx(GPolyhedron& mesh);

    static void CorrectSwappedFacets(GPolyhedron& mesh);  // see TakeBackTurns
};

// Splits the edges at which triangles with new records meet at an angle between the two, in degrees, and the flatter
// edges of these triangles. What is new gets records in the tables. The mesh must not have a search octree.
std::vector<EdgeSplitter::Origin> SplitEdgesByDihedralAngle(GPolyhedron& mesh, General::Thermometer* progress,
                                                            double lowAngle, double highAngle, double mostMoved,
                                                            iS3_SmoothInfoVtx::Table& vertexRecords,
                                                            iS3_ReorgInfoTri::Table& triangleRecords);

}  // namespace kyl::Algo::Polish
