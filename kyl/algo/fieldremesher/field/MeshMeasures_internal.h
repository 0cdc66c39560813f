// Sizes of the solver's input, and the normals and areas of a triangle mesh's vertices.
#pragma once

#include <set>

#include "kyl/algo/fieldremesher/field/DirectedEdges_internal.h"

namespace kyl::Algo::FieldRemesher {

struct MeshStats {
    Box bounds;               // without vertices that no triangle uses
    Vector3f weightedCenter;  // of the surface, or the mean of the points; not a number without any
    // Of a cloud these are 0. An edge of two triangles counts twice.
    double averageEdgeLength = 0.0;
    double maximumEdgeLength = 0.0;
    double surfaceArea = 0.0;
};

// Without triangles: of a cloud. Deterministic: the same bits on any number of threads.
MeshStats compute_mesh_statistics(const MatrixXu& F, const MatrixXf& V, bool deterministic,
                                  const ProgressSink& progress = {});

// Of the barycentric cells: a third of each triangle around. 0 for non-manifold and isolated vertices.
VectorXf compute_dual_vertex_areas(const MatrixXu& F, const MatrixXf& V, const DirectedEdges& edges,
                                   const ProgressSink& progress = {});

// The mean of the triangles' normals, weighted by their angles at the vertex. Non-manifold and isolated vertices get
// the FallbackNormal, and triangles without area count with it.
MatrixXf compute_vertex_normals(const MatrixXu& F, const MatrixXf& V, const DirectedEdges& edges,
                                const ProgressSink& progress = {});

// The same, but edges that bend by more than creaseAngle degrees cut a fan into sectors, and only one of these counts:
// the first of an open fan, else the one that begins with the highest edge. "creases" becomes the set of such vertices.
MatrixXf compute_vertex_crease_normals(const MatrixXu& F, const MatrixXf& V, const DirectedEdges& edges,
                                       float creaseAngle, std::set<std::uint32_t>& creases,
                                       const ProgressSink& progress = {});

}  // namespace kyl::Algo::FieldRemesher
