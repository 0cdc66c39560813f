// The edges of a mesh: measuring them, splitting one in its middle, and comparing their ends by position.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "kyl/data/surface/MeshRange.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface {
class MeshExt;
}

namespace kyl::Algo::MeshToolbox {

// ---- Measures

// 0 without triangles. Where all triangles carry MeshTriangleMaxSqEdgeLength, that is taken on trust.
double ComputeMaxEdgeLengthInMesh(const Mesh& mesh);

// Gives each triangle its MeshTriangleMaxSqEdgeLength. The smallest and the largest of these squares; empty without
// any.
std::optional<std::array<double, 2>> ComputeMaxTriangleSqEdgeLength(Mesh& mesh);

// No angle, but the mean of |n.x m.x + n.y m.y| over the unit normals n and m of all neighbours: 1 on a flat wall, 0 on
// a flat floor, and 0 without neighbours.
double ComputeAverageAngleBetweenTriangles(const Data::Surface::IteratorDetails::MeshRangeImpl<Triangle, 0>& triangles);

// ---- Splits, as by TriangleToolbox::InsertOnEdge: the new vertex is the last one. They give the indices of the given
// triangles, and then of the new ones. Empty, and nothing is changed, when there is no such edge.

// A free edge.
std::optional<std::array<std::uint32_t, 2>> ComputeSplitEdgeBorderTriangle(std::uint32_t triangle, std::uint8_t edge,
                                                                           Data::Surface::MeshExt& mesh);
// The edge between two neighbours.
std::optional<std::array<std::uint32_t, 4>> ComputeSplitEdgeTriangles(std::uint32_t first, std::uint32_t second,
                                                                      Data::Surface::MeshExt& mesh);

// ---- Positions

bool VerticesAreEqual(const MeshVertex& a, const MeshVertex& b);  // within the absolute accuracy, or the relative one
bool TriVerticesAreEqual(const Triangle& a, const Triangle& b);   // each corner of b is equal to some corner of a

}  // namespace kyl::Algo::MeshToolbox
