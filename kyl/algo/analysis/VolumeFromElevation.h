// The volumes below and above some levels: fill and cut between a terrain and each level plane, or the two parts of a
// closed solid. Exact, also in the triangles that a level crosses; it doesn't matter which way the mesh faces.
//
//     const auto [output, code] = VolumeFromElevation::Compute({.Mesh = terrain, .Elevations = {412.0, 412.5}});
//     const auto [below, above] = output.Volumes[0];
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Analysis {

struct VolumeFromElevation {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        // Along +z they are z coordinates. Along any other direction they count from the lowest point of the mesh.
        const std::vector<double>& Elevations;
        GVector3 Direction = GVector3::ZDir;  // up; of any length
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<std::pair<double, double>> Volumes;  // below and above each level; never negative
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoElevation = 2,
        NullDirection = 3,    // or one that isn't finite
        UnexpectedError = 4,  // also for a vertex that isn't finite, and when the user stops it
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Analysis
