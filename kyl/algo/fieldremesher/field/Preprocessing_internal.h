// From a triangle mesh, or from points with normals, to a hierarchy that is ready to be solved.
#pragma once

#include <memory>
#include <set>

#include "kyl/algo/fieldremesher/field/BVH_internal.h"
#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"

namespace kyl::Algo::FieldRemesher {

// How fine the result shall be. The first of these that is positive counts; if all are negative, a sixteenth of the
// input's vertices.
struct Resolution {
    float scale = -1.0f;  // the length of edges
    std::int32_t faceCount = -1;
    std::int32_t vertexCount = -1;
};

// Works out the other two. Throws std::runtime_error when no positive, finite scale comes of it.
Resolution resolve_resolution(Resolution given, int positionalSymmetry, double surfaceArea, std::size_t inputVertices);

// Most are explained with IAlgorithm::Options.
struct PreprocessSettings {
    int rotationalSymmetry = 4;
    int positionalSymmetry = 4;
    Resolution resolution{};
    float creaseAngle = -1.0f;
    bool alignToBoundaries = false;
    int smoothIterations = 0;
    int neighborCount = 20;
    bool deterministic = true;
};

struct PreprocessedInput {
    // With random fields. The vertices of its level 0 are those of the input, and then those that subdividing has made.
    std::unique_ptr<MultiResolutionHierarchy> hierarchy;
    Box bounds;
    std::unique_ptr<BVH> bvh;  // borrows the input. Of a mesh only if there are smoothing iterations
    std::set<std::uint32_t> creases;
};

// Without triangles, the input is a cloud. The bar may be null. Throws std::runtime_error for input that is empty or
// not finite, for a resolution that can't be had, and for a cloud whose points may have no neighbours.
PreprocessedInput preprocess_input(const MatrixXu& F, const MatrixXf& V, const MatrixXf& N,
                                   const PreprocessSettings& settings, IProgressBar* progressBar);

}  // namespace kyl::Algo::FieldRemesher
