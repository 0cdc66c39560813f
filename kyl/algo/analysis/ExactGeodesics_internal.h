// Exact distances along the surface of a mesh, from some start vertices outwards, as far as a given effort leads.
//
//     const ExactGeodesics near = FindExactGeodesics(mesh, {0}, 50'000);
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis {

struct ExactGeodesics {
    // By the table index of the vertex, with the marks of GeodesicDistance where no way was found.
    std::vector<double> Distances;
    std::vector<std::uint32_t> Starts;
    // Distances up to this one are exact. Longer ones are those of real ways, but there may be shorter ones. Infinite:
    // all are exact.
    double Reach = 0.0;
};

// The effort is the number of windows: a coarse mesh takes some ten for each triangle, and a fine one far more. The
// links between the triangles must be sound.
ExactGeodesics FindExactGeodesics(const Mesh& mesh, const std::vector<std::uint32_t>& starts, std::size_t effort);

}  // namespace kyl::Algo::Analysis
