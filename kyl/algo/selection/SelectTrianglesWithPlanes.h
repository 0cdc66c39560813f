// The triangles of a mesh on the positive side of some planes, where their normals point to.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/platform/Result.h"

namespace kyl::Data::Feature {
class FPlane;
}
namespace kyl::Data::Surface {
class Mesh;
}
namespace kyl::General {
class Thermometer;
}

namespace kyl::Algo::Selection {

struct SelectTrianglesWithPlanes {
    enum class Type : std::uint32_t {
        StrictlyInside = 0,  // with all three corners
        Inside = 1,          // also those that cross the border
        Crossing = 2,        // only these
    };
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const std::vector<Data::Feature::FPlane>& Planes;
        SelectTrianglesWithPlanes::Type Type = Type::StrictlyInside;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<unsigned> SelectedTriangles;  // by table index
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoSpaceTree = 1,  // the mesh has no search octree
        SelectionError = 2,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
