// Brings a mesh down to a number of vertices, in place. The flattest go first, and edges are flipped for better shapes.
//
//     MeshQuickReduce::InOut inOut{mesh};
//     MeshQuickReduce::Compute({.NumberOfVerticesToKeep = 5000, .Angle = Unit::Radian{0.1}}, inOut);
//
// The vertices that stay don't move, and the topology is kept. Those on borders and their neighbours all stay, as do
// others whose hole can't be closed, or only by triangles that fold or cross the surface: if more are left for that
// than were asked for, the code tells. Few vertices make a coarse shape; ReduceMesh keeps it better, and
// ReduceDeviation within a distance. A model that is stored twice in the same place gets two copies that are alike, and
// so do single parts of one. Vertices that no triangle uses are deleted. Textures, colours and the like stay, but where
// every fifth edge is a seam, the texture gets ragged. The mesh has no search octree afterwards.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Deformation {

class MeshQuickReduce {
public:
    struct Input {
        std::uint32_t NumberOfVerticesToKeep = 0;  // at least 3, and fewer than there are
        Unit::Radian Angle = {};                   // the smallest that flips may give a triangle; not 0
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    struct Output {
        std::uint32_t NumberOfRemovedVertices = 0;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidNumberOfVertices = 2,
        InvalidAngle = 3,
        UnexpectedError = 4,  // or a requested stop: the mesh is as it was
        CountNotReached = 5,  // the mesh is reduced as far as it goes
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
