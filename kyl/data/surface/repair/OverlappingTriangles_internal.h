// Open terrain hardly ever crosses itself: nearly every line from above meets it once.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface {

class MeshCore;

namespace Details {

// Of triangles, given by their indices, that nearly all face one way: those that overlap others as seen from there.
// Where two cross, both are among them; needles thinner than the accuracy may be left out. Nothing for any other
// surface, nor where borders touch. Takes a small part of the time of a search for crossings, also where thousands of
// slivers meet in a vertex. The gauge may be null, and stays where it is.
std::optional<std::vector<std::uint32_t>> FindOverlapping(const MeshCore& mesh,
                                                          const std::vector<std::uint32_t>& triangles,
                                                          Thermometer* onlyForStop = nullptr);

// Whether each line along the direction surely meets the mesh once at most. Steep triangles leave it in doubt.
bool IsOneLayer(const MeshCore& mesh, const GVector3& direction);

}  // namespace Details
}  // namespace kyl::Data::Surface
