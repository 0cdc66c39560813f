/*
 * Ends the six operations of Algorithm defined here in NotBuiltYet, with a different text for
 * each. None reads its arguments or the state of the object, so the order in which they are called
 * makes no difference here.
 */
#include "kyl/algo/fieldremesher/Algorithm.h"
#include "kyl/foundation/NotBuiltYet_internal.h"

namespace kyl::Algo::FieldRemesher {

bool Algorithm::ExtractNetworkGraph(Thermometer*) { NotBuiltYet("network of a remeshing"); }
IAlgorithm::Lines* Algorithm::ExtractEdges(const GPolyhedron*, Lines*, Lines*, Thermometer*) {
    NotBuiltYet("edges of a remeshing");
}
IAlgorithm::Lines* Algorithm::ExtractIsolines(double, Thermometer*) { NotBuiltYet("isolines of a remeshing"); }
IAlgorithm::Lines* Algorithm::ExtractConsensusEdges(Thermometer*) { NotBuiltYet("consensus edges of a remeshing"); }
GPolyhedron* Algorithm::ComputeUVParameterization(Thermometer*) { NotBuiltYet("lattice offsets of a remeshing"); }
GPolyhedron* Algorithm::ExtractMesh(Thermometer*) { NotBuiltYet("mesh of a remeshing"); }

}  // namespace kyl::Algo::FieldRemesher
