// From the graph of the lattice to a mesh.
//
// Among quadrilaterals, a face of three or five sides is a fan: one column (a, b, c, c) for each side from a to b,
// around a vertex c that is added at its centre.
#pragma once

#include <optional>

#include "kyl/algo/fieldremesher/extraction/Graph_internal.h"

namespace kyl::Algo::FieldRemesher {

class BVH;

// The remeshed surface.
struct NetworkGraph {
    MatrixXu F;                            // with as many rows as the positional symmetry
    MatrixXf O;                            // positions
    MatrixXf N;                            // normals of the vertices
    MatrixXf Nf;                           // normals of the faces
    bool IsExtended = false;               // by a ring of faces around its borders
    LatticeGraph Patches{};                // of a triangular network on a mesh: what it was made from. Else empty
    Flags IsLost{};                        // the vertices of that mesh whose closed piece has no triangle
    std::uint32_t FirstOfInput = INVALID;  // from this vertex on, they are those of the input

    std::uint32_t AddVertex(const Vector3f& position, const Vector3f& normal) {
        O.push_back(position);
        N.push_back(normal);
        return std::uint32_t(O.size() - 1);
    }
};

inline bool is_fan_column(const MatrixXu& F, std::uint32_t f) { return F.rows() == 4 && F(2, f) == F(3, f); }
// How many of its sides, from the first on, are edges of the network: the spokes of a fan aren't.
inline std::uint32_t side_count(const MatrixXu& F, std::uint32_t f) { return is_fan_column(F, f) ? 1 : F.rows(); }

struct FaceOptions {
    bool fillHoles = true;     // of up to six corners
    bool pureQuad = false;     // divides each face of a square lattice into quadrilaterals
    int smoothIterations = 0;  // none below 1
    bool removeNonManifold = false;
};

// Both halves of the extraction, as one phase of a bar. The bar may be null, and so may the BVH of the input: smoothed
// vertices then aren't put back on it.
NetworkGraph run_extraction(const MultiResolutionHierarchy& hierarchy, const BVH* bvh, const VertexSet& creases,
                            const GraphOptions& graphOptions, const FaceOptions& faceOptions,
                            IProgressBar* progressBar);

// Meshes of the graph with up to eight corners become faces, counter-clockwise around the normals; unless the faces are
// known. Vertices that no face uses are left out.
NetworkGraph extract_faces(LatticeGraph graph, int positionalSymmetry, float scale, const BVH* bvh,
                           const FaceOptions& options, const MatrixXu& knownFaces = {});

// For a graph that hasn't been snapped, over an input with triangles: those whose corners have become three vertices.
// As neighbours stay neighbours, the result is closed where the input is, also at sharp edges and on thin walls, where
// the links around a vertex can't be told apart by their directions.
MatrixXu triangles_of_input(const LatticeGraph& graph, const MultiResolutionHierarchy& hierarchy);
// The vertices of the closed pieces of the input that have none of these triangles, as tiny balls; without triangles,
// all vertices.
Flags find_lost_pieces(const MatrixXu& triangles, const LatticeGraph& graph, const MultiResolutionHierarchy& hierarchy);
// Lattice points lie in tangent planes, which leave the surface at sharp edges, and may reach through a thin wall. Puts
// the vertices that are far outside on the nearest of their own triangles, but for those of the creases.
void place_on_input(LatticeGraph& graph, const MultiResolutionHierarchy& hierarchy);

// For a triangular network on a mesh, in which each vertex stands for a patch of the input's vertices: the network in
// which the patches of the marked ones fall apart, and every vertex there stands for itself, in its own place.
NetworkGraph with_patches_dissolved(const LatticeGraph& graph, const MultiResolutionHierarchy& hierarchy,
                                    const std::vector<bool>& marked, const BVH* bvh, const FaceOptions& options);

// ---- Its steps

// Walks around the face to the left of a link of "start", and marks the links as used. False, with nothing marked, if
// one was used before, or if the face hasn't the degree asked for; 0 takes any.
bool walk_face(std::vector<Links>& graph, std::uint32_t start, std::uint32_t link, std::size_t degree,
               VectorXu& corners);

// Covers a polygon with faces, the most regular ones first. Gives the columns of the fan, if one was needed.
// "edges" lists the neighbours of each vertex and gets the cuts; a cut repeats an edge only if there is no other way.
VectorXu fill_hole(NetworkGraph& mesh, VectorXu polygon, std::vector<Links>& edges);

// The unit normal of the plane that fits the vertices best, on the side of their normals and of the hint.
Vector3f fitted_normal(const NetworkGraph& mesh, std::span<const std::uint32_t> vertices, const Vector3f& hint = {});
Vector3f mean_of(const MatrixXf& values, std::span<const std::uint32_t> vertices);

// Moves each vertex but those of the creases and of the input to the middle of its neighbours, and then along its
// normal onto the input's triangles, if these are within half the scale.
void smooth_and_reproject(NetworkGraph& mesh, const VertexSet& creases, float scale, const BVH* bvh, int iterations);

struct Ray {
    Vector3f origin, direction;
    float tmin = 0.0f, tmax = Infinity;  // in lengths of the direction
};
struct RayHit {
    std::uint32_t primitive;
    float t;
    float u, v;  // the weights of the triangle's second and third corner
};
std::optional<RayHit> ray_intersect(const BVH& bvh, Ray ray);  // the nearest triangle
std::optional<RayHit> ray_triangle_intersect(const BVH& bvh, const Ray& ray, std::uint32_t face);

// Drops the faces that repeat a directed edge or a diagonal of an earlier one, and then all faces of each vertex where
// they only touch. A fan counts as one face.
void remove_nonmanifold(MatrixXu& faces, const MatrixXf& positions, MatrixXf& faceNormals);

// The triangles, less each two that lie back to back on an edge which has two faces besides. Such a flap encloses
// nothing, and the surface is whole without it.
MatrixXu without_flaps(const MatrixXu& triangles, std::size_t vertexCount);

// Numbers the faces breadth first and the vertices by their first use; unused ones go. Throws std::runtime_error, with
// nothing changed, if sizes or indices don't fit together.
void reorder_mesh(MatrixXu& faces, std::span<MatrixXf* const> vertexAttributes,
                  std::span<MatrixXf* const> faceAttributes, const ProgressSink& progress = {});

}  // namespace kyl::Algo::FieldRemesher
