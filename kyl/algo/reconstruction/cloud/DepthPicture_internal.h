// Shows a surface from far away.
#pragma once

#include <array>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Reconstruction::Details {

using Corners = std::array<GVector3, 3>;  // of a triangle

// Areas, as they look from there.
struct Sight {
    double Fronts = 0.0, Backs = 0.0;
    double Straight = 0.0;  // of both, what lies about straight across the line of sight
};

// The direction to the viewer is given by two angles in radians: around z, and above the horizon. The picture is 8 to
// 256 pixels wide, by the number of triangles, and what looks smaller than a pixel may be missed.
Sight LookAt(const std::vector<Corners>& surface, double azimuth, double elevation);

}  // namespace kyl::Algo::Reconstruction::Details
