// All points where a straight line crosses a mesh, also beyond the ends of the line. Where it runs in the surface, the
// points where it passes from one triangle to the next.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Feature {
class FLine;
}

namespace kyl::Algo::Intersection {

struct IntersectionMeshLine {
    struct Input {
        const Data::Surface::Mesh& Mesh;  // with its search octree, see Mesh::CreateSpaceTree
        const Data::Feature::FLine& Line;
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        std::vector<GPointDouble> Points;  // along the line's direction; those within the absolute accuracy are one
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoSpaceTree = 2,
        NullDirection = 3,
        ProjectionFailed = 4,  // also after an exception
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Intersection
