// Three ways to clean a mesh of the long triangles that bridge what wasn't scanned.
//
//     RemoveLargeTrianglesFromMesh::InOut inOut{&mesh};
//     RemoveLargeTrianglesFromMesh::Compute({.MaximalAllowedLength = 0.5}, inOut);
//
// Lengths are in the units of the mesh; a side that is exactly as long as allowed stays. So does a triangle that can't
// go without leaving a vertex at which two borders touch: on ragged scans these are many, and a second call
// may take some of them in groups. Vertices that are no longer used go too. After a requested
// stop, which is an UnexpectedError, the mesh is sound and may have lost some of the triangles.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction {

// Those with a side above a length. The others keep theirs as MeshTriangleMaxSqEdgeLength.
class RemoveLargeTrianglesFromMesh {
public:
    struct Input {
        double MaximalAllowedLength = 0.0;  // its sign doesn't count
        bool RemoveOnBorderOnly = false;    // opens no new hole: only groups that touch a border go
        bool SelectedOnly = false;
        General::Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct InOut {
        Data::Surface::Mesh* MeshToModify = nullptr;  // required
    };
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, UnexpectedError = 3 };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

// As above, for meshes of uneven density: those whose longest side is more than so many times that of some triangle
// with which they share a vertex.
class RemoveLocallyLargeTrianglesFromMesh {
public:
    struct Input {
        double MaximalRatio = 0.0;  // above 0
        bool RemoveOnBorderOnly = false;
        bool SelectedOnly = false;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh* MeshToModify = nullptr;
    };
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, UnexpectedError = 2, InvalidRatio = 3 };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

// Widens holes: those go whose free edge is too long, and then those that have come to lie on the border.
class RemoveLargeTrianglesOnHoleBorder {
public:
    struct Input {
        double MaximalAllowedLength = 0.0;  // above 0
        unsigned NumberOfIteration = 1;     // rows of triangles, at most
        bool ModifyExternalBorder = false;  // that is the longest one of the whole mesh
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh* MeshToModify = nullptr;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidMaximalAllowedLength = 2,
        UnexpectedError = 3
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Reconstruction
