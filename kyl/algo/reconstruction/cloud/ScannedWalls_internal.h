// The sides of thin walls in a cloud that knows from where each point was seen.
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

// Vertices in thin walls and around them, each with the normal of its side, by which a surface extraction tells the
// sides apart more surely than by scanning directions. All vertices have one of these. The gauge, which may be null, is
// only asked for where there are any; a stop throws E_Escape.
std::vector<std::pair<Data::Primitive::TetraVertex*, GVector3>> FindScannedWalls(
    const Data::Surface::GPolyVolum& volume, const std::function<Thermometer*()>& startGauge, Thermometer* onlyForStop);

}  // namespace kyl::Algo::Reconstruction
