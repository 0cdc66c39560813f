// IntersectionBetweenMeshes as the Boolean operations need it.
#pragma once

#include "kyl/algo/intersection/IntersectionBetweenMeshes.h"

namespace kyl::Algo::Intersection::Details {

struct IntersectionBetweenMeshes_internal {
    struct Input {
        const Mesh& MeshA;
        const Mesh& MeshB;
        bool IncludeTangentContacts = false;
        Thermometer* ProgressBar = nullptr;
        bool IsBooleanOperation = false;  // keeps the contacts along free edges, even without the tangent ones
    };
    static Container::Result<IntersectionBetweenMeshes::Output, IntersectionBetweenMeshes::ExitCode> Compute(
        const Input& iParam);
};

}  // namespace kyl::Algo::Intersection::Details
