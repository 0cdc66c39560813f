// The free border of the base mesh, and its way across the overlapping mesh.
//
// Seen from the side that both meshes face, the base lies to the left of its border.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/algo/fusion/stitch/Surroundings_internal.h"
#include "kyl/data/surface/MeshCore.h"

namespace kyl::Algo::Fusion::Stitch {

// Where the border passes from one triangle of the overlapping mesh to the next. The crossed edge runs from right to
// left in the first, and from left to right in the second.
struct iS3_StitchCrossing {
    Triangle* From = nullptr;  // null: it comes in over a free edge
    Triangle* To = nullptr;    // null: it leaves over one
    int FromEdge = 0, ToEdge = 0;
    double Parameter = 0.0;  // along the border edge, from 0 to 1
    double Leftwards = 0.0;  // along the crossed edge, from 0 to 1
    GPointDouble Point;
    double ShorterEdge = 0.0;      // the length of the shorter of the two edges
    MeshVertex* Vertex = nullptr;  // of the base, once SplitCrossedEdges has made it
    bool IsAtEnd = false;          // so near to an end of the border edge that its vertex is that one
};

struct BorderEdge {
    static constexpr std::uint32_t None = ~0u;

    Triangle* Face = nullptr;  // of the base
    int Edge = 0;
    MeshVertex* Start = nullptr;
    std::uint32_t Next = None;  // none where the links are broken

    // The point that stands in for the start, just outside the base: where the edge before ends, and where this one
    // begins. Its offset is from the start; its face, of the overlapping mesh, may be null.
    Surroundings::Place Arrival, Departure;
    double Step = 0.0;                          // their distance from it, about
    std::vector<iS3_StitchCrossing> Crossings;  // from the start on
};

using BaseBorder = std::vector<BorderEdge>;

// Only triangles that face like the base are crossed. An edge gets no crossings where the meshes part by more than the
// distance, nor where more of the base lies right outside it, as along a crack. Both meshes have their search octrees.
BaseBorder FollowBorder(const Mesh& base, const Mesh& overlapping, double maxDistance);

// Gives each crossing its vertex, mostly a new one, within an edit of the whole base. The edges' faces mean nothing
// afterwards.
void SplitCrossedEdges(MeshCore& base, BaseBorder& border);

}  // namespace kyl::Algo::Fusion::Stitch
