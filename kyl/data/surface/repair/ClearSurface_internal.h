// Most meshes cross themselves nowhere. To find that out costs a small part of a search for crossings.
#pragma once

#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

class BoxTree;

// Whether none of these triangles, given by their indices, crosses another one of them; then GetIntersections finds
// nothing there, either. False may also mean that they only touch, or that too many lie in one place for a quick
// answer. Needs no octree.
bool IsSurelyClear(const MeshCore& mesh, const std::vector<std::uint32_t>& triangles, Thermometer* progress);
bool IsSurelyClear(const MeshCore& mesh, Thermometer* progress);

// The same, but tells where to search: each triangle that crosses another one of them is among these, as is that other
// one. In open terrain they are few, and elsewhere all. None when the surface is surely clear.
std::vector<std::uint32_t> FindDoubtful(const MeshCore& mesh, const std::vector<std::uint32_t>& triangles,
                                        Thermometer* progress);

// Only those that may cross another one, however many these are. Takes longer where all lie in one place.
std::vector<std::uint32_t> FindUnclear(const MeshCore& mesh, const std::vector<std::uint32_t>& triangles,
                                       Thermometer* progress);

// Those that have another sheet within their reach, or where the surface turns back by more than a right angle. Edits
// that move it by less can make it cross there, and hardly anywhere else. With no reach, a triangle isn't asked for.
std::vector<std::uint32_t> FindNarrow(const MeshCore& mesh, const std::function<double(const Triangle&)>& reachAt,
                                      Thermometer* progress);

// Boxes around all places where edits that move the surface by less than the reach may make it cross itself: around the
// narrow ones, and where it ends just beside another sheet. Triangles for which mayMove is false aren't narrow.
BoxTree BoxNarrowPlaces(const MeshCore& mesh, double reach, Thermometer* onlyForStop,
                        const std::function<bool(const Triangle&)>& mayMove = {});

// The pairs that GetIntersections finds, as far as one of the two is marked, by their indices in ascending order. Looks
// only at these triangles, among which must be all whose boxes meet that of a marked one. Needs no octree.
// (GPolyhedronSelfIntersection.cpp)
std::vector<std::pair<std::uint32_t, std::uint32_t>> FindCrossingsOfMarked(const MeshCore& mesh,
                                                                           const std::vector<std::uint32_t>& triangles,
                                                                           const std::vector<char>& isMarked,
                                                                           Thermometer* progress);

// Whether the search for crossings takes a closer look at two triangles. (GPolyhedronSelfIntersection.cpp)
bool DoShareSegment(const Triangle& a, const Triangle& b, double accuracy);

}  // namespace kyl::Data::Surface::Details
