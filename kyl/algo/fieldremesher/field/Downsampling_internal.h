// One step up the hierarchy: neighbours merge in pairs, and those left over go on alone.
#pragma once

#include "kyl/algo/fieldremesher/field/Adjacency_internal.h"

namespace kyl::Algo::FieldRemesher {

// The pairs come first, then the single vertices in their old order.
struct CoarseLevel {
    AdjacencyMatrix adjacency;  // rows are sorted; a weight is the sum of the fine links between the two
    MatrixXf positions;         // means, weighted by area
    MatrixXf normals;
    VectorXf areas;         // sums
    MatrixXu coarseToFine;  // two rows; the second is INVALID for a single vertex
    VectorXu fineToCoarse;
};

// Deterministic: equally good pairs are taken in the order of their links.
CoarseLevel downsample_graph(const AdjacencyMatrix& adjacency, const MatrixXf& positions, const MatrixXf& normals,
                             const VectorXf& areas, bool deterministic, const ProgressSink& progress = {});

}  // namespace kyl::Algo::FieldRemesher
