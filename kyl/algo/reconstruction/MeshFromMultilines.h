// A mesh through a family of polylines, such as the cross-sections of a tube: point k of each is joined to point k of
// the next.
//
//     const auto [output, exitCode] = MeshFromMultilines::Compute({.Multilines = rings, .EndPole = tip});
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

class MeshFromMultilines {
public:
    struct Input {
        // All closed or all open, with equally many points. When the last one repeats the first, the mesh closes there.
        // Polylines that all begin or all end in one point get their poles from that, and not from below: the common
        // first point, and the last point of the first polyline. If only the first is common, a fan from that last
        // point so closes the other end.
        const std::vector<Data::Line::Multiline>& Multilines;
        bool OrientNormals = false;                                 // turns a mesh of negative volume over
        std::optional<Math::Algebra::GPointDouble> StartPole = {};  // joined to the first polyline by a fan
        std::optional<Math::Algebra::GPointDouble> EndPole = {};    // and to the last one
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        Data::Surface::Mesh OutputMesh;  // empty for one polyline without a pole
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoMultiline = 1,
        DifferentMultilines = 2,
        // Fewer than two points, one that isn't finite, both poles in one place, or a pole on a family that closes.
        InvalidInput = 3,
        UnexpectedError = 4,
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Reconstruction
