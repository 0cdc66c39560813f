// A mesh from plain arrays.
//
//     const auto [mesh, exitCode] = CreateMesh::Compute({points, triangles});
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

class CreateMesh {
public:
    struct Input {
        const std::vector<Math::Algebra::GPointDouble>& Points;  // the vertices, in this order
        const std::vector<unsigned>& Triangles;                  // the corners: three indices for each triangle
        bool AddIndexExtraData = false;                          // every element gets its index as IndexExtraData
        bool RepairNonManifold = false;                          // also orients the triangles alike
        bool MergeDoubleVertices = false;                        // those within the absolute accuracy
        General::Thermometer* ProgressBar = nullptr;
    };
    // A stop asked for by the progress bar gives an empty mesh with Success.
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,
        NoTriangle = 2,
        BadTriangleIndexCount = 3,
        UnexpectedError = 4,  // also when an index lies beyond the points
    };

    static Container::Result<Data::Surface::Mesh, ExitCode> Compute(const Input& iParam);
};

// Links the triangles of a mesh that has no links yet, where they share both vertices of an edge. Of more than two at
// one edge, the first two are neighbours, then the next two, in the order of the mesh; but as far as there are such,
// neighbours run through it in opposite directions. Two with the same three corners are none.
// The progress may be null; a stop throws Exception::E_Escape, and leaves some links out.
void BuildNeighborhood(Data::Surface::Mesh& mesh, General::Thermometer* progress = nullptr);

}  // namespace kyl::Algo::Reconstruction
