// Parts of one mesh may overlap, touch, and lie within each other. In groups they don't.
#pragma once

#include <memory>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// By how much faces may part that should coincide, of the size; with more, parts lose their shape.
constexpr double MostNoise = 1e-4;

enum class Walls { InTheirSolid, Apart };  // of cavities

// The parts of a mesh in new ones, as few as it takes for the boxes in each to lie apart, but for those of cavities
// within their solid. None where one mesh would do. Throws where ClosedSurface does, and where walls of
// cavities that meet find no solid each.
std::vector<std::unique_ptr<GPolyhedron>> FindSolidGroups(const GPolyhedron& mesh, Walls walls);

}  // namespace kyl::Data::Surface::Details
