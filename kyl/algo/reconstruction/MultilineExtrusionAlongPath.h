// Sweeps a profile along a path: a copy of it for each point of the path, and a mesh through the copies.
//
//     const auto [pipe, exitCode] = MultilineExtrusionAlongPath::Compute(
//         {.Profile = circle, .PathToFollow = axis, .ClosedVolume = true, .TurnWithPath = true});
//
// The sweep starts with the profile where it is: that isn't moved onto the path. The mesh faces outwards. It gets thin
// at corners of the path that aren't rounded.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

class MultilineExtrusionAlongPath {
public:
    struct Input {
        const Multiline& Profile;
        const Multiline& PathToFollow;
        bool ClosedVolume = false;  // fills the ends; round a closed path, twists the sweep so that they meet
        bool TurnWithPath = false;  // with its tangent; else the profile is only shifted
        // The point that the profile turns about, and that follows the path; else its centre of mass as a wire.
        std::optional<GPointDouble> ProfileOrigin = {};
        // The point of the path that the profile belongs to, from which it is swept both ways; else the first one.
        std::optional<GPointDouble> IntersectionProfileWithPath = {};
        // A profile that turns keeps the same side towards the nearest point of this guide.
        std::optional<Multiline> SecondPath = {};
        Thermometer* ProgressBar = nullptr;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        PathTooShort = 1,  // fewer than two points
        ProfileTooShort = 2,
        IntersectionNotOnPath = 3,
        NoMesh = 4,     // the copies can't be joined, as when a point isn't finite
        NotClosed = 5,  // an end can't be filled. Only with this failure there is a mesh
    };

    // Exceptions come through, such as that of a stop asked for by the progress bar.
    static Container::Result<Mesh, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Reconstruction
