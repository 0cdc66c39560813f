// The points where a polyline crosses a mesh. Segments with an end that isn't finite cross nothing.
//
// Without a search octree every triangle is looked at for each segment: for more than a few, call Mesh::CreateSpaceTree
// first.
#pragma once

#include <cstdint>

#include "kyl/algo/intersection/MultilineCrossings.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Intersection {

struct IntersectionMultilineMesh {
    struct Input {
        const Data::Line::Multiline& Multiline;
        const Data::Surface::Mesh& Mesh;
        bool ComputeFirstSegmentIntersection = false;  // the nearest one; of closed polylines too
        bool ComputeLastSegmentIntersection = false;
    };
    using Output = MultilineCrossings;
    enum class ExitCode : std::uint32_t { Success = 0, TooFewPoints = 1, EmptyMesh = 2, ExceptionCaught = 3 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Intersection
