// Cuts the triangles of a mesh along the lines in which they cross each other, so that those lines become edges.
//
//     CorefineMesh::InOut inOut{mesh};
//     const auto [pairsLeft, code] = CorefineMesh::Compute({.Tolerance = 1e-6}, inOut);
//
// Close vertices are snapped first, see SnapMeshVertices.h, and those that a cut makes to the ones beside them. The
// pieces of a triangle come at the end of the mesh, each on vertices of its own and without links: MergeDoubleVertices
// joins them. Triangles that repeat another one with the same orientation are deleted. Degenerate ones stay uncut; but
// where one round of cuts isn't enough, some are cut, too, or collapse and go. Pieces that keep within the tolerance of
// each other may still seem to touch. In some meshes the cuts find no end, as where rough surfaces cross all over, and
// the code tells. The mesh ends with a search octree.
//
// The time grows with the pieces. Slivers that lie across each other in one plane give very many: two discs of n around
// different centres some n² / 2.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/algo/meshrepair/TriangleIntersections.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshRepair {

struct CorefineMesh {
    struct Input {
        double Tolerance = 0.0;  // a length above 0, within which points coincide
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    // After the last two, the mesh keeps the changes so far.
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidTolerance = 2,
        NotConverged = 3,     // crossings are left: they stopped getting fewer, or outlasted 15 rounds of cutting
        UnexpectedError = 4,  // also a requested stop, and a tolerance so large that snapping left no triangle
    };
    // The value is the number of pairs that still cross or touch: 0 unless NotConverged.
    static Container::Result<std::uint64_t, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

namespace Details {
// One round: replaces the triangles that the records name by their pieces, and deletes vertices without a triangle.
void SplitMeshByIntersections(Mesh& mesh, const std::vector<Intersections>& records, double tolerance,
                              Thermometer& progress);
}  // namespace Details

}  // namespace kyl::Algo::MeshRepair
