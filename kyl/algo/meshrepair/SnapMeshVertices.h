// Moves vertices that lie close together, directly or by a chain of others, to their common mean.
//
// They are moved, not welded: the mesh keeps all its vertices, also those that no triangle uses any more. Triangles
// with two corners in one group are deleted. A search octree is built anew.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshRepair {

struct SnapMeshVertices {
    struct Input {
        double Threshold = 0.0;  // above 0; vertices at most so far apart are close
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh* Mesh = nullptr;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidThreshold = 2,
        UnexpectedError = 3,  // or a requested stop, which leaves the mesh as it was
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::MeshRepair
