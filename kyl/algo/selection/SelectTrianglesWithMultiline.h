// The triangles of a mesh near a polyline: in the tube around it, or in the band that it sweeps along a direction.
//
// The time follows what is selected, not the size of the mesh. Other threads may read the mesh meanwhile, also with
// selections and measurements of their own.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Selection {

struct SelectTrianglesWithMultiline {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const Data::Line::Multiline& Mlt;
        double Radius = 0.0;  // of the tube, or half the width of the band; both have round ends
        // Without one, any point of a triangle may lie in the tube. With one, of any length, a corner or an edge must
        // be seen in the band, at whatever depth.
        std::optional<Math::Algebra::GVector3> Direction = {};
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<unsigned> SelectedTriangles;  // by table index, each once, in the order of the octree
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,  // fewer than 2
        NullDirection = 2,
        NegativeRadius = 3,  // or not a number
        NoSpaceTree = 4,     // the mesh has no search octree; none is built
        UnexpectedError = 5,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
