// A watertight skin around any triangles: open, crossing, unlinked or turned over. It follows them from the outside,
// and bridges the gaps that are too narrow for a circle of radius Alpha.
//
//     mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
//     const auto [output, code] =
//         PseudoConvexHullMesh::Compute({.Mesh = mesh, .Alpha = 2.0, .Offset = 0.1, .RepairPinching = true});
//
// The skin faces outwards, doesn't cross itself, and holds all triangles. Through a wider gap it goes in, and covers
// the inner side too. The result doesn't depend on the number of threads.
#pragma once

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct PseudoConvexHullMesh {
    struct Input {
        const Data::Surface::Mesh& Mesh;  // only read; must have its search octree
        // Triangles with a circumradius from this on are refined; at least Offset. Their number grows as 1 / Alpha², so
        // 0 needs a MaxNumberOfFaces.
        double Alpha = 0.0;
        // The distance of the skin's vertices from the mesh; in hollow corners and narrow gaps a few come nearer. At
        // least a hundred-thousandth of the mesh's size is taken.
        double Offset = 0.0;
        bool UseMeshOrientation = false;  // the skin isn't refined on the back of the triangles
        // Refinement stops above this number of triangles; 0: no limit. Those that still reach out to the box around
        // the mesh are then drawn in, so the result has some more.
        int MaxNumberOfFaces = 0;
        bool RepairPinching = false;         // fills in where the skin touches itself, which makes it manifold
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        Data::Surface::Mesh Mesh;  // empty, unless the code is Success or NonManifoldResult
    };
    enum class ExitCode {
        Success = 0,
        InvalidParameters = 1,
        EmptyMesh = 2,
        MissingSpaceTree = 3,
        NonManifoldResult = 4,  // the skin is there, but touches itself
        UnexpectedError = 5,    // also after a stop
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
