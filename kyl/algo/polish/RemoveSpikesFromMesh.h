// Removes the vertices that stick out of a mesh, and closes the surface behind them.
//
//     RemoveSpikesFromMesh::InOut inOut{mesh};
//     RemoveSpikesFromMesh::Compute({.NumberOfIterations = 3, .Type = RemoveSpikesFromMesh::Type::LowSuppression},
//     inOut);
//
// First, of triangles that are there twice the same way round, one stays; and where surfaces touch in a vertex only,
// each gets one of its own. They stay whole: to have the smaller ones cut off there, call
// GPolyhedron::RemoveNonManifoldFans before. Vertices that no triangle uses go, and aren't counted. Vertices on a
// border stay, and so do those of edges with more than two triangles; those next to them can only be moved. Triangles
// that are turned against their neighbours are turned over. Spikes are told by angles, and stand out of the ground
// alone or up to six together: where more do, as along the edges of a machined part, they stay, and so do most groups
// beside such an edge. A detail of so few vertices goes, too, but no corner or tip without ground beneath it. None goes
// where the surface would come to cross itself behind it; but where a spike crosses the surface already, other
// crossings may take the place of its own, as long as they are no more. A pass may miss one vertex for each that it
// removes.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Polish {

class RemoveSpikesFromMesh {
public:
    enum class Type : std::uint32_t {
        OnlyNonManifold = 0,  // no spikes, just what comes first
        LowSuppression = 1,   // the sharpest spikes
        IntermediateSuppression = 2,
        HighSuppression = 3,  // blunt ones too
    };
    struct Input {
        std::uint32_t NumberOfIterations = 1;                // passes over all vertices
        std::optional<std::uint32_t> PropagationLevel = {};  // rings around a removed vertex that are judged at once
        RemoveSpikesFromMesh::Type Type = RemoveSpikesFromMesh::Type::OnlyNonManifold;
        bool UpdateIfNotRemovable = false;  // such a spike moves to the mean plane of its neighbours
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    struct Output {  // 0 on failure
        std::uint32_t NumberOfRemovedSpikes = 0;
        std::uint32_t NumberOfUpdatedSpikes = 0;  // a vertex counts each time that it moves
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoIteration = 2,
        UnexpectedError = 3,  // or a requested stop: the mesh is sound, and has all its spikes
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Polish
