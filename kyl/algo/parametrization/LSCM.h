// Flattens an open mesh of one piece so that its angles change as little as possible: the least-squares conformal map.
//
//     if (LSCM::Compute({mesh}) == LSCM::ExitCode::Success) ...  // the triangles have TriangleUVCoords
//
// The image fills the unit square along one axis, and has the same scale along the other. A surface that can be rolled
// out keeps all its proportions; a strongly curved one gets areas of very different scale, and may overlap itself.
// UnwrapUV cuts such a mesh into charts. The time grows about as the number of triangles to the power of 1.5.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Parametrization {

struct LSCM {
    struct InOut {
        Data::Surface::Mesh& Mesh;  // on success gets TriangleUVCoords; nothing else changes
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // also for an empty mesh
        UnexpectedError = 1,
        InvalidMesh = 2,   // closed, in several pieces, with a triangle without area, or with contradicting links
        SolverFailed = 3,  // also for a vertex without a triangle
    };

    static ExitCode Compute(const InOut& ioParam);
};

}  // namespace kyl::Algo::Parametrization
