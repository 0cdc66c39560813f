// Cuts the links around the places where a piece of a grown mesh touches itself. An umbrella is a fan of linked
// triangles around one vertex. Only links and search numbers change; the latter must name the pieces beforehand.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/io/surface/grow/MeshTopology.h"

namespace kyl::IO::Surface::Experimental {

using Umbrellas = std::vector<std::vector<Triangle*>>;

// At vertices with several fans, all of one piece; but not at the ends of doubled edges.
void BreakNonManifoldVertex(GPolyhedron& mesh, const DoubledEdges& edges);
// At both ends of edges that more than two triangles of one piece share.
void BreakNonManifoldEdge(const DoubledEdges& edges);

// Both isolate the umbrellas that they find, and leave the mark on their triangles.
// The fans of the triangles around a vertex, but for those that have the mark already.
Umbrellas UmbrellasDecomposition(std::span<Triangle* const> around, const MeshVertex* v, std::uint32_t mark);
// The fans of more than two that lead from the triangles at an edge around either end. They stop at the edge, and at
// triangles with the walk mark, which those of smaller fans keep.
Umbrellas UmbrellasDecomposition(std::span<Triangle* const> around, const MeshVertex* a, const MeshVertex* b,
                                 std::uint32_t mark, std::uint32_t walkMark);

void IsolateUmbrellas(const Umbrellas& umbrellas);  // from the triangles that are in none of them

}  // namespace kyl::IO::Surface::Experimental
