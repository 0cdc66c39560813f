// What the stitcher does to the two meshes where they overlap, short of cutting them. Both have their search octrees;
// before the cut they keep them.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/algo/fusion/stitch/StitchMeshes.h"
#include "kyl/algo/fusion/stitch/VertexProjection_internal.h"
#include "kyl/data/surface/MeshCore.h"

namespace kyl::Algo::Fusion::Stitch {

// What of the overlapping mesh lies on the base, by table indices.
struct Coverage {
    enum VertexState : std::uint8_t {
        Outside,
        Near,
        InsideCut
    };  // the last: it does for sure, as the border's way tells
    enum TriangleState : std::uint8_t {
        Apart,
        Touching,  // some but not all corners do, and its middle; or it meets the base though none do
        InBoth     // the base has the same triangle
    };
    std::vector<std::uint8_t> OfVertex;
    std::vector<std::uint8_t> OfTriangle;
};

// The motion of a vertex, as a weighted mean of what its surroundings ask for.
struct iS3_StitchStretchVect {
    GVector3 Sum;
    double Weight = 0.0;      // 0: it stays
    std::uint32_t Level = 0;  // so many edges from a seed
};

// How far each vertex is from the seam, by its index.
enum Ring : std::uint8_t { OnSeam = 0, BesideSeam = 1, AroundZone = 2, Far = 3 };  // the first two are the sewing zone
using Rings = std::vector<std::uint8_t>;

struct iS3_FusionOverlap {
    // ---- Before the meshes are cut

    // Also deletes the base's closed crumbs that the other mesh touches. Unless orientation is kept, pieces of the
    // overlapping mesh that mostly face against the base under them are turned over.
    static Coverage ProjectOverlapOnThis(Mesh& base, Mesh& overlapping, const Reach& reach);
    // Pulls the overlapping mesh half way to the base's free border, and then that border onto it.
    static void ProjectThisFreeEdge(Mesh& base, Mesh& overlapping, const Reach& reach);
    // Spreads the motions of the seeds, by vertex index, and moves the vertices. From one vertex to the next a motion
    // loses a tenth of the edge's length, so it ends in a ramp of that slope.
    static void StretchFieldApply(MeshCore& mesh, std::vector<iS3_StitchStretchVect>& field);

    // ---- After they are sewn (iS3_StitchPostTreatment.cpp)

    static Rings ExtendRegion(const MeshCore& mesh, const std::vector<MeshVertex*>& seam);
    // Gives the sewing zone better triangles, and blends it between the two surfaces.
    static void ModifySewingZone(Mesh& base, const Mesh& overlapping, const Rings& rings, const Reach& reach,
                                 const StitchMeshes::Input& options);
    // Moves the vertices that lie over the other mesh half way there, but for those of a sewing zone.
    static void ProjectThisOnOverlap(Mesh& base, const Mesh& overlapping, const Rings& rings, const Reach& reach);
};

}  // namespace kyl::Algo::Fusion::Stitch
