// SelectTrianglesWithPolygon for algorithms that want the triangles themselves.
#pragma once

#include "kyl/algo/selection/SelectTrianglesWithPolygon.h"

namespace kyl::Algo::Selection {

struct SelectTrianglesWithPolygon_internal {
    struct Output {
        std::vector<Triangle*> Triangles;
    };
    static Container::Result<Output, SelectTrianglesWithPolygon::ExitCode> Compute(
        const SelectTrianglesWithPolygon::Input& iParam);
};

}  // namespace kyl::Algo::Selection
