// The ways in which two triangles of a mesh can meet where they shouldn't.
#pragma once

#include <cstdint>

namespace kyl::Algo::MeshHealing::Details::SelfIntersection {

// What a search for self-intersections reports; added up. Higher bits mean nothing.
enum class ComputeIntersectionTriTriType : std::uint8_t {
    Crossing = 1,                     // triangles in planes that aren't parallel
    CoplanarSameOrientation = 2,      // triangles that lie on each other, with normals that aren't opposed
    CoplanarOppositeOrientation = 4,  // the same with opposed normals
    Coplanar = 6,
    All = 255,
};

}  // namespace kyl::Algo::MeshHealing::Details::SelfIntersection
