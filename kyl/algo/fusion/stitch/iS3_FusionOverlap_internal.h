// What the stitcher does to the two meshes where they overlap, short of cutting them. Both have their search octrees,
// and keep them.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/algo/fusion/stitch/VertexProjection_internal.h"

namespace kyl::Algo::Fusion::Stitch {

// What of the overlapping mesh lies on the base, by table indices.
struct Coverage {
    std::vector<std::uint8_t> OfVertex;
    std::vector<std::uint8_t> OfTriangle;  // it does, though none of its corners do
};

// The motion of a vertex, as a weighted mean of what its surroundings ask for.
struct iS3_StitchStretchVect {
    GVector3 Sum;
    double Weight = 0.0;      // 0: it stays
    std::uint32_t Level = 0;  // so many edges from a seed
};

struct iS3_FusionOverlap {
    // Also deletes the base's closed crumbs that the other mesh touches. Unless orientation is kept, pieces of the
    // overlapping mesh that mostly face against the base under them are turned over.
    static Coverage ProjectOverlapOnThis(Mesh& base, Mesh& overlapping, const Reach& reach);
    // Pulls the overlapping mesh half way to the base's free border, and then that border onto it.
    static void ProjectThisFreeEdge(Mesh& base, Mesh& overlapping, const Reach& reach);
    // Spreads the motions of the seeds, by vertex index, and moves the vertices. From one vertex to the next a motion
    // loses a tenth of the edge's length, so it ends in a ramp of that slope.
    static void StretchFieldApply(GPolyhedron& mesh, std::vector<iS3_StitchStretchVect>& field);
};

}  // namespace kyl::Algo::Fusion::Stitch
