// Rids a mesh of its degenerated triangles: those with a repeated vertex, with an edge shorter than the tolerance, or
// with a height below twice the tolerance.
//
// Where the surface is flat, the triangle's blunt corner is taken out and the hole closed; else the edge across from it
// is flipped. Vertices within the tolerance become one where they share an edge of such a triangle or lie on a border,
// as those of loose triangles do; solids that only touch keep their own. Triangles that get in each other's way wait
// for the next of at most 11 passes. Some may be left in the end, and a flip may make a new one.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshHealing::Details {

struct SuppressDegeneratedTriangles {
    struct Input {
        const kyl::Mesh* Mesh = nullptr;  // required; only read
        double Tolerance = 0.0;           // a length
        // Deletes what is left after the last pass, unless that would open a slit or take a whole body away.
        bool RemoveUnrepairedTriangles = false;
        bool ReturnDegeneratedVertices = false;
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        kyl::Mesh Mesh;  // a new one, with textures, colours and extra data
        // On request: the three corners of each degenerated triangle of the input. They are the input's.
        std::vector<const MeshVertex*> DegeneratedVertices;
    };
    enum class ExitCode : std::uint32_t {
        EmptyMesh = 0,
        Success = 1,                        // also after a stop between two passes
        NoDegeneratedTriangleWasFound = 2,  // the output is empty
        Error = 3,                          // also when no triangle is left, and after a stop within a pass
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshHealing::Details
