// Finds the triangles of a mesh that cross each other.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// The table indices of triangles that cross each other, the lower one first, in ascending order. The mesh has no
// octree afterwards.
std::vector<std::pair<std::uint32_t, std::uint32_t>> FindCrossingPairs(MeshCore& mesh, Thermometer* progress);

// Only those with one of the marked triangles, or both: in less time, where these are few.
std::vector<std::pair<std::uint32_t, std::uint32_t>> FindCrossingPairsOf(const MeshCore& mesh,
                                                                         const std::vector<char>& isMarked,
                                                                         Thermometer* progress);

// Only those that pass through each other by more than the depth.
std::vector<std::pair<std::uint32_t, std::uint32_t>> FindDeepCrossingPairs(MeshCore& mesh, double depth,
                                                                           Thermometer* progress);

// About how often two cuts would meet in one triangle, and may make a vertex, if all were cut where they cross each
// other or overlap in common planes. Looks at a sample, in a small part of the time of a search. A stop throws
// Exception::E_Escape.
double EstimateMeetings(const MeshCore& mesh, const Thermometer* onlyForStop = nullptr);

// Whether these are so many that to cut them all would take minutes, and more memory than there is: no surface could be
// found among the pieces.
bool IsTangle(const MeshCore& mesh, const Thermometer* onlyForStop = nullptr);

}  // namespace kyl::Data::Surface::Details
