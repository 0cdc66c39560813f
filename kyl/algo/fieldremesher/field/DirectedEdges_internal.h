// What lies beside what in a list of triangles or quadrilaterals. MatrixXu tells how directed edges are numbered.
#pragma once

#include "kyl/algo/fieldremesher/field/Matrices_internal.h"
#include "kyl/algo/fieldremesher/field/SolverProgress_internal.h"

namespace kyl::Algo::FieldRemesher {

struct DirectedEdges {
    // An edge that leaves the vertex: the first of an open fan, the smallest of a closed one. INVALID for a vertex that
    // is isolated or non-manifold. Where fans only touch at a vertex, the fan of its smallest edge counts.
    VectorXu vertexToEdge;
    // Always mutual. INVALID on a boundary, from a vertex to itself, and where two faces run the same way.
    VectorXu edgeToOpposite;
    Flags boundary;     // the vertex's fan is open
    Flags nonManifold;  // the vertex ends an edge that has several opposites

    // Calls visit(e) for the edges that leave a vertex, one in each face of its fan, from "start" on. Returns whether
    // the walk came round; else the last edge visited has no opposite.
    template <class Visit>
    bool WalkFan(const MatrixXu& F, std::uint32_t start, const Visit& visit) const {
        if (start == INVALID) return false;
        std::uint32_t e = start;
        do {
            visit(e);
            if (edgeToOpposite[e] == INVALID) return false;
            e = F.next(edgeToOpposite[e]);
        } while (e != start);
        return true;
    }
};

// Of V, only the size counts. Throws std::runtime_error for a corner beyond it. Quiet: no log line and no progress.
DirectedEdges build_directed_edges(const MatrixXu& F, const MatrixXf& V, const ProgressSink& progress = {},
                                   bool quiet = false);

}  // namespace kyl::Algo::FieldRemesher
