// A network ends up to a cell short of the input's free borders. One more ring of faces lets its lines cross them.
#pragma once

#include <memory>

#include "kyl/algo/fieldremesher/extraction/Faces_internal.h"

namespace kyl::Algo::FieldRemesher {

// A copy with that ring, in which the vertices and faces there were keep their numbers. A notch with three sides whose
// opening is wider than the reach gets a vertex in its middle. Null for a network of triangles, for one that isn't
// manifold, and after an exception, which is reported; but a stop requested at the gauge throws.
std::unique_ptr<NetworkGraph> ExtendGraph(const NetworkGraph& graph, double reach, Thermometer* progress);

}  // namespace kyl::Algo::FieldRemesher
