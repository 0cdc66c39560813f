// The circle on which the vertices of a mesh lie near a seed, such as the rim of a bore.
//
//     const auto [output, code] = ExtractCircleFromMesh::Compute({mesh, picked});
//
// It passes through the nearest corner of the triangle at the seed, and two more vertices on each side, joined by
// edges. They must lie on it within about a thousandth of its radius: this is for meshes from CAD, not for scans. Where
// several circles pass, as on a sphere, the most exact one wins. Between slivers, that corner may be on the rim of
// another bore: pick near a vertex of the rim.
#pragma once

#include <cstdint>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractCircleFromMesh {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const GPointDouble& SeedPoint;
    };
    struct Output {
        Data::Feature::FCircle Circle;  // its normal points either way
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidSeedPoint = 2,
        ProjectionFailed = 3,
        InvalidTopology = 4,  // a vertex there knows no triangle, or has no neighbour
        CircleNotFound = 5,
        ExceptionRaised = 6,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
