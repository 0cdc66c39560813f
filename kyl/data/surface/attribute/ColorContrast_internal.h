// Keeps the colours of a mesh as strong as they were when its vertices come to lie between the former ones.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

using Rgb = std::array<std::uint8_t, 3>;

// What lay under the centre of a triangle, and the colours around it.
struct ColorBelow {
    float Area = 0.0f;  // of the triangle; 0 where nothing is known
    Rgb AtCenter{};
    std::array<Rgb, 3> Corners{};

    ColorBelow() = default;
    ColorBelow(const Triangle& t, const Triangle& below, const std::array<double, 3>& weights);
};

// New vertices lie between the old ones and show mixes, which are duller than what was mixed. So their colours are
// changed until the centres of the triangles look as before, by two steps towards the least squares.
void KeepContrast(const std::vector<ColorBelow>& below, const std::vector<MeshVertex*>& vertices,
                  const GPolyhedron& mesh);

}  // namespace kyl::Data::Surface::Details
