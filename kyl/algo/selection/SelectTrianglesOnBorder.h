// The band of triangles along a stretch of a mesh's free border, such as the rim of a hole.
//
// It holds the triangles around the vertices of the stretch and, with a distance, those that can be reached from them
// across edges through triangles whose three corners are all so near to the contour. The mesh is only read.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Selection {

struct SelectTrianglesOnBorder {
    struct Input {
        const Data::Surface::Mesh& Mesh;  // without a search octree, all its triangles are searched for the start
        // Open or closed, in either direction: border vertices one after the other, within the absolute accuracy.
        // Where borders touch in a vertex, it may go on along any of them.
        const Data::Line::Multiline& Contour;
        double Distance = 0.0;  // in space, not along the surface
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<unsigned> SelectedTriangles;  // by table index, each once, as they are met along the contour
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,  // fewer than 2
        EmptyMesh = 2,
        NegativeDistance = 3,    // or not a number
        ContourNotOnBorder = 4,  // it leaves the border or skips a vertex, or the links around one are broken
        UnexpectedError = 5,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
