// Joins the meshes of overlapping boxes, which have the same vertices where they overlap, into one.
//
// Each is cropped to its box less half the margin, and loses what an earlier one covers. Pieces that overlap are turned
// alike, the way that most of their triangles face. Triangles that would make a seam non-manifold are removed.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/algo/reconstruction/parallel/MeshingTask.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

class FuseParallelMeshingMeshes {
public:
    struct Input {
        // Their meshes, which have no textures, move into the result. After an UnexpectedError they may be partly gone.
        std::vector<ParallelMeshing::Internal::MeshingTask>& Tasks;
        General::Thermometer* ProgressBar = nullptr;  // may be null
        double Margin = 0.0;  // by which the boxes were widened; above 0. Longer triangles may get lost
    };
    struct Output {
        Data::Surface::Mesh Mesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // the mesh may be empty
        InvalidMargin = 1,
        UnexpectedError = 2,  // also when a stop was requested
        EmptyTaskList = 3,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Reconstruction
