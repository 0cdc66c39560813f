// The elements of a mesh, made of arrays on all cores. For what builds links upon them: see CreateMesh.h.
#pragma once

#include <memory>
#include <span>

#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Algo::Reconstruction {

// Elements stand in the order of the arrays, and triangles have no neighbours. Throws E_Escape when a stop is
// requested, and InvalidArgumentsException for an index beyond the points.
std::unique_ptr<Data::Surface::GPolyhedron> MeshFromArrays(std::span<const Math::Algebra::GPointDouble> points,
                                                           std::span<const unsigned> triangles, bool addIndexExtraData,
                                                           General::Thermometer* progress);

}  // namespace kyl::Algo::Reconstruction
