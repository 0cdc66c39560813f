// The points around a vertex in a thin wall lie in two layers, which are flat or bent alike.
#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Primitive {
class GTetrah;
class TetraVertex;
}  // namespace kyl::Data::Primitive
namespace kyl::Data::Surface {
class GPolyVolum;
}

namespace kyl::Algo::Reconstruction {

// Leaves no marks, so many threads may ask at once.
std::vector<Data::Primitive::GTetrah*> TetrasAround(const Data::Primitive::TetraVertex& v);
// Without those of the enclosing box.
std::vector<Data::Primitive::TetraVertex*> VerticesOf(const std::vector<Data::Primitive::GTetrah*>& tetras);
// Those that share a tetrahedron with v, and v.
inline std::vector<Data::Primitive::TetraVertex*> VerticesAround(const Data::Primitive::TetraVertex& v) {
    return VerticesOf(TetrasAround(v));
}

// Whether a good many points, or vertices, look as if they were in a wall. In any cloud, some three in a thousand do.
bool AreThereWalls(std::size_t pointCount, const std::function<bool(std::size_t)>& isInWall, Thermometer* onlyForStop);
bool AreThereWalls(const Data::Surface::GPolyVolum& volume,
                   const std::function<bool(const Data::Primitive::TetraVertex&)>& isInWall, Thermometer* onlyForStop);

// On all cores, with their indices. Without those of the enclosing box. Throws E_Escape after a stop.
void ForEachVertex(const Data::Surface::GPolyVolum& volume, Thermometer* progress,
                   const std::function<void(std::size_t, const Data::Primitive::TetraVertex&)>& visit);
// The vertices with those of the directions, given for each, that aren't null.
std::vector<std::pair<Data::Primitive::TetraVertex*, GVector3>> PairUp(const Data::Surface::GPolyVolum& volume,
                                                                       const std::vector<GVector3>& directions);

using Layers = std::array<std::span<const GVector3>, 2>;  // either may be empty

GVector3 NormalOf(const Layers& layers);  // of both together; it may point to either side
// The height of a layer above its tangent plane at distance 1.
double BendOf(const Layers& layers, const GVector3& normal);
inline double HeightOf(const GVector3& p, const GVector3& normal, double bend) {  // above such a layer
    const double height = Dot(p, normal);
    return height - bend * (p.SquareLength() - height * height);
}

}  // namespace kyl::Algo::Reconstruction
