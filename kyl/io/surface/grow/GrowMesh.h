// A mesh from a soup of triangles, whose topology is found from the places of their corners alone.
//
//     const auto [mesh, code] = GrowMesh::Compute({&points, &indices, true});
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Surface::Experimental {

struct GrowMesh {
    struct Input {
        const std::vector<GPointDouble>* Points = nullptr;
        const std::vector<std::uint32_t>* TriangleIndices = nullptr;  // three for each triangle
        // Without it, vertices and triangles stand in the order of the arrays, and have no links. With it, vertices in
        // exactly one place become one; unused ones go, and so do triangles with an edge of at most 1e-10. Two
        // triangles become neighbours where they alone share an edge and run through it in opposite directions: none
        // is turned over. At an edge of more, the first two of each piece are linked.
        bool BuildNeighborhood = false;
        // Along with that: where a piece touches itself at a vertex or an edge, the triangles around it lose their
        // links to the rest.
        bool BreakNonManifold = false;
        bool AddIndexExtraData = false;  // each element gets its index in the arrays; but merged vertices don't
        Thermometer* TheThermometer = nullptr;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // also, with an empty mesh, after a requested stop
        NotEnoughPoints = 1,
        NoTriangle = 2,
        BadTriangleIndexCount = 3,
        UnexpectedError = 4,  // also when an index lies beyond the points
    };
    static Container::Result<Mesh, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::IO::Surface::Experimental
