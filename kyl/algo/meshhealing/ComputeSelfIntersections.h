// Where a mesh crosses or touches itself, as segments that each belong to two triangles: the input of TrianglesSplit.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/ComputeIntersectionTriTriType.h"
#include "kyl/algo/meshhealing/SimpleGeometry.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshHealing::Details {

using SelfIntersection::ComputeIntersectionTriTriType;

struct TriangleIntersection {
    std::pair<const Triangle*, const Triangle*> Triangles;
    std::vector<SimpleSegment> Segments;  // one without length stands for a point
};

struct ComputeSelfIntersections {
    struct Input {
        const kyl::Mesh* Mesh = nullptr;  // required; it loses its search octree, and is only read otherwise
        double Tolerance = 1e-6;          // within which things touch; above 0
        ComputeIntersectionTriTriType IntersectionType = ComputeIntersectionTriTriType::All;
        Thermometer* TheThermometer = nullptr;  // may be null
    };
    struct Output {
        // By the table indices of the triangles, each with one segment. Triangles that lie on each other come once for
        // each side of their common polygon.
        std::vector<TriangleIntersection> Intersections;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoIntersectionDetected = 1,
        EmptyMesh = 2,
        Error = 3,  // also after a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshHealing::Details
