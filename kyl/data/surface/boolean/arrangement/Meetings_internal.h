// Finds the triangles of a surface that may meet others, by their boxes.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/data/surface/boolean/LinkedTriangles_internal.h"
#include "kyl/data/surface/boolean/SliverTree_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// Of the surfaces of these meshes, one after the other. Most of two solids lies clear of both, and most pieces never
// meet themselves.
std::vector<std::uint8_t> FindMeetings(const LinkedTriangles& surface, std::span<const GPolyhedron* const> meshes,
                                       double reach, Thermometer* progress);
// Whether a plane along a face, or along an edge of each, parts two triangles by more than the gap.
bool AreApart(const SliverTree::Corners& a, const SliverTree::Corners& b, double gap);
// All triangles that may meet one of these.
std::vector<std::uint8_t> FindAround(const LinkedTriangles& surface, const std::vector<std::uint8_t>& touched,
                                     double reach);

}  // namespace kyl::Data::Surface::Details
