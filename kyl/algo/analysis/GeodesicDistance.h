// How far each vertex of a mesh is from the nearest of some start vertices, along the surface.
//
//     const auto [output, code] = GeodesicDistance::Compute({.Mesh = mesh, .StartVertices = {0}});
//
// The way crosses triangles, and doesn't keep to their edges. Distances are exact on a mesh of some thousand triangles,
// on a finer one around the starts, and from one start wherever the surface can be flattened. Elsewhere they are mostly
// right within half a per cent; beyond bends of long, thin triangles, a few may be up to a tenth too short.
#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Analysis {

struct GeodesicDistance {
    // Of a vertex that no way leads to, such as one without a triangle.
    static constexpr double UnreachedDistance = std::numeric_limits<double>::max();
    static constexpr std::uint32_t UnreachedMark = std::numeric_limits<std::uint32_t>::max();

    struct Input {
        const Data::Surface::Mesh& Mesh;
        const std::vector<std::uint32_t>& StartVertices;  // table indices; a vertex may come twice
    };
    struct Output {  // by the table index of the vertex
        std::vector<double> Distances;
        std::vector<std::uint32_t> NearestStartVertices;  // table indices
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidMesh = 1,           // empty, in several pieces, or with links that contradict each other
        InvalidStartVertices = 2,  // none, or one that the mesh doesn't have
        UnexpectedError = 3,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Analysis
