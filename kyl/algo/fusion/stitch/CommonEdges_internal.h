// Meshes that are parts of one, cut along its edges, fit each other edge to edge. There is nothing to bend or to cut.
#pragma once

#include <vector>

#include "kyl/algo/fusion/stitch/iS3_FusionOverlap_internal.h"

namespace kyl::Algo::Fusion::Stitch {

struct CommonEdge {  // free in the base, and in what the overlapping mesh has more
    Triangle *OfBase, *OfOverlap;
    int BaseEdge, OverlapEdge;
};

// Those along which all that the overlapping mesh has more than the base goes on from it. None where it doesn't: where
// the two lie on each other within reach, but not triangle on triangle, or an edge finds no partner.
std::vector<CommonEdge> FindCommonEdges(const Mesh& base, const Mesh& overlapping, const Coverage& coverage,
                                        const Reach& reach);

// For an overlapping mesh whose triangles have come into the base, with vertices of their own.
void SewAlong(GPolyhedron& base, const std::vector<CommonEdge>& edges);

}  // namespace kyl::Algo::Fusion::Stitch
