// Triangles for a region of a plane, with holes in it.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Reconstruction::Details {

// Half-edges have numbers. Those that come in are the caller's; new ones count from NewHalfEdge on, and 2 k and 2 k + 1
// are the two halves of one edge.
constexpr std::uint32_t NewHalfEdge = 1u << 31;

struct RegionSide {
    std::uint32_t Start, End, HalfEdge;
};
struct RegionTriangle {
    std::array<std::uint32_t, 3> Corners, HalfEdges;  // each half-edge starts at its corner
};
struct Region {
    std::vector<RegionTriangle> Triangles;
    std::uint32_t NewCount = 0;  // of half-edges
    bool IsSound = false;        // no triangle is missing, or folded by more than the tolerance
};

// The sides run around the region with its inside to their left, as seen against the normal, and as many start at a
// point as end there. Throws when the sides don't close.
Region TriangulateRegion(std::vector<RegionSide> sides, const std::vector<GPointDouble>& places, const GVector3& normal,
                         double tolerance);

}  // namespace kyl::Algo::Reconstruction::Details
