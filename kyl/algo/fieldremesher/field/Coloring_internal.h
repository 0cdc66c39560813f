// Dividing a graph's vertices into classes that can be updated in parallel: no link, in whichever direction, joins two
// of one class. In a random order, each vertex takes the lowest colour that its neighbours have left.
#pragma once

#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"

namespace kyl::Algo::FieldRemesher {

Phases generate_graph_coloring_sequential(const AdjacencyMatrix& adjacency, const ProgressSink& progress = {});

// In parallel, and different from run to run. Throws std::runtime_error when 254 colours aren't enough.
Phases generate_graph_coloring(const AdjacencyMatrix& adjacency, const ProgressSink& progress = {});

}  // namespace kyl::Algo::FieldRemesher
