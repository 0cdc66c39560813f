// Brings a mesh down to a number of vertices, in place. The flattest go first, and edges are flipped for better shapes.
//
//     MeshQuickReduce::InOut inOut{mesh};
//     MeshQuickReduce::Compute({.NumberOfVerticesToKeep = 5000, .Angle = Unit::Radian{0.1}}, inOut);
//
// The vertices that stay don't move, and the topology is kept. Those on borders and their neighbours all stay, as do
// others whose hole can't be closed, and those whose removal would turn the surface by more than 40 degrees, move it by
// more than a hundredth of the mesh's size or make it cross itself. Where small steps add up to more than two
// hundredths, the work is done again, and the vertices there stay, too. If that never helps, or leaves over twenty
// times as many as were asked for, steps may add up. So more may be left than were asked for. A model that is stored
// twice in the same place gets two copies that are alike, and so do single parts of one. Vertices that no triangle uses
// are deleted. ReduceMesh keeps shapes better. Textures, colours and the like stay. The mesh has no search octree
// afterwards.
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
        std::uint32_t NumberOfRemovedVertices = 0;  // 0 on failure
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidNumberOfVertices = 2,
        InvalidAngle = 3,
        UnexpectedError = 4,  // or a requested stop: the mesh is as it was
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
