// A network of triangles as a mesh, in the coordinates of the network.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "kyl/algo/fieldremesher/extraction/Faces_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::FieldRemesher {

// Of any network, less triangles without area and flaps; null without triangles.
std::unique_ptr<GPolyhedron> MeshOfNetwork(const NetworkGraph& network, Thermometer* progress);

// Gives the network in which the patches of the marked vertices of the input fall apart.
using Dissolve = std::function<NetworkGraph(const std::vector<bool>& marked)>;

// Of a network on a mesh with triangles, which is given as it was subdivided. Where the network crosses itself, lies on
// itself or loses what is thinner than an edge, the input stands in for it. The scale is the length of the edges. Null
// without triangles.
std::unique_ptr<GPolyhedron> SoundMeshOfNetwork(const NetworkGraph& network, const GPolyhedron& input, double scale,
                                                const Dissolve& dissolve, Thermometer* progress);

}  // namespace kyl::Algo::FieldRemesher
