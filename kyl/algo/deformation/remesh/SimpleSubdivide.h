// Replaces every triangle of a mesh by four, in place, with a new vertex in the middle of each edge. Nothing moves.
//
// The new triangles follow each other four by four, in the order of the old ones, and inherit all that these carry. New
// vertices come last, and have the mean of what the ends of their edge carry.
// Neighbours are found anew, by the vertices: of the triangles on an edge, the first and the last one that runs through
// it the other way.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Deformation {

struct SimpleSubdivide {
    struct Input {
        Thermometer* Thermo = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh* Mesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        Error = 2,  // also when the user stops it, which leaves the mesh as it was
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
