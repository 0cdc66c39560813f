// The sides of thin walls, told by the points around each vertex.
//
// Where a wall is thinner than its points are apart, the nearest neighbours of a point lie on both sides, and a surface
// through them runs to and fro. But if noise is well below the thickness, the neighbours lie in two clear layers.
#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Primitive {
class TetraVertex;
}
namespace kyl::Data::Surface {
class GPolyVolum;
}

namespace kyl::Algo::Reconstruction {

// Vertices in thin walls, each with the direction away from the other side. None when only a few look as if they were.
// Two scans of one surface that clearly don't agree look like a wall, too. The functions are only called where there
// may be walls; the gauge may be null; a stop throws E_Escape.
std::vector<std::pair<Data::Primitive::TetraVertex*, GVector3>> FindThinWalls(
    const Data::Surface::GPolyVolum& volume, const std::function<double()>& findThinnest /* wall; see TypicalNoise */,
    const std::function<Thermometer*()>& startGauge, Thermometer* onlyForStop);

// The same in a cloud that is yet to be smoothed, for each point, and null outside of walls. Empty when there are none.
std::vector<GVector3> FindSidesOfNoisyWalls(const std::vector<GPointDouble>& points,
                                            double noise /* standard deviation */, Thermometer* progress);

}  // namespace kyl::Algo::Reconstruction
