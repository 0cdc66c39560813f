// Lists the triangles of a mesh that are degenerate, that repeat another one, or that cut each other.
//
//     mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
//     const auto [defects, code] = ComputeMeshDefects::Compute({mesh, 1e-6});
//
// Only the places of corners count, not the links; TriangleIntersections.h has the three tests. The mesh is only read,
// and the result doesn't depend on the number of threads.
#pragma once

#include <cstdint>
#include <set>
#include <utility>
#include <vector>

#include "kyl/algo/meshrepair/TriangleIntersections.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshRepair {

struct ComputeMeshDefects {
    struct Input {
        const Data::Surface::Mesh& Mesh;  // with its search octree
        double Tolerance = 0.0;           // a length above 0, within which points coincide
        Thermometer* ProgressBar = nullptr;
    };
    // By table indices.
    struct Defects {
        std::set<std::uint32_t> DegenerateTriangles;  // these are in no other list
        // Those with the corners and the orientation of an earlier one, their original. They are compared only with
        // the triangles before that.
        std::set<std::uint32_t> SimilarTriangles;
        std::set<std::pair<std::uint32_t, std::uint32_t>> IntersectingPairs;  // the lower index first
        std::vector<Intersections> TriangleIntersections;                     // one for each pair, in their order

        void Append(Defects&& other);  // which is left empty; its records go to the end, repeated or not
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoSpaceTree = 2,
        InvalidTolerance = 3,
        UnexpectedError = 4,  // or a requested stop
    };
    static Container::Result<Defects, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshRepair
