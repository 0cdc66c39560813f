// New meshes from pieces that touch: vertices at the same place become one, and triangles that then share an edge
// become neighbours, oriented as the larger area of their piece was.
//
//     const auto [merged, code] = MergeMeshes::Compute({faces, MergeMeshes::Mode::StitchFreeBorders});
//
// Textures, colours, normals and extra data follow their triangles and vertices; equal textures become one. The result
// has the value type that all given meshes have. Triangles without area are left out, and what is there twice the same
// way round counts once, as does a closed surface with its back. The given meshes are only read.
// What is wrong with them stays, and welding may fold what is thinner than the tolerance: ComputeMeshDefects tells.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Fusion {

struct MergeMeshes {
    enum class Mode : std::int32_t {
        MergeOnly = 0,
        // Also closes T-junctions: each border vertex splits the nearest free edge that it lies beside.
        StitchFreeBorders = 1,
        // Then, if the result is a single mesh, fill its holes: all but the one with the longest border, or all.
        // The outline of a sheet counts as a hole too, and would give it a back: take the first for sheets. A hole that
        // can only be closed across the mesh stays open without a word; Mesh::IsClosed tells.
        StitchAndFillInnerHoles = 2,
        StitchAndFillAllHoles = 3,
    };
    struct Input {
        const std::vector<Mesh>& MeshToMerge;
        MergeMeshes::Mode Mode = MergeMeshes::Mode::MergeOnly;
        double Tolerance = 1e-5;             // within which vertices are welded; 0: one that suits the size
        double StitchDistance = 0.0;         // from a border vertex to the edge that it splits; 0: the tolerance
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        // One for each piece that hangs together by edges, the largest first. In the stitching modes, pieces that are
        // all closed after welding stay together as one mesh.
        std::vector<Mesh> Meshes;
        std::uint32_t ErrorCount = 0;  // always 0
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyInput = 1,         // no vertex, or no triangle, in all meshes together
        MeshBuildFailed = 2,    // no triangle is left
        ExceptionOccurred = 3,  // also after a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Fusion
