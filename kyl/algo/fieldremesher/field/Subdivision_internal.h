// Refining a triangle mesh until it is fine enough to carry the fields.
#pragma once

#include "kyl/algo/fieldremesher/field/DirectedEdges_internal.h"

namespace kyl::Algo::FieldRemesher {

// Halves the longest edge until none is longer than maxLength, which is above 0. In flat places it also flips edges, so
// that needles need few new triangles. Old vertices keep their indices, and the edges stay mutual. An edge at a
// non-manifold vertex is split only once a split beside it has changed its triangle. Always the same result.
void subdivide_to_edge_length(MatrixXu& F, MatrixXf& V, DirectedEdges& edges, float maxLength,
                              const ProgressSink& progress = {});

}  // namespace kyl::Algo::FieldRemesher
