// The triangles of a mesh on the positive side of some planes, where their normals point to.
#pragma once

#include "kyl/algo/selection/SelectTrianglesWithFeature.h"

namespace kyl::Data::Feature {
class FPlane;
}

namespace kyl::Algo::Selection {

struct SelectTrianglesWithPlanes : Details::SolidSelection {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const std::vector<Data::Feature::FPlane>& Planes;
        SolidSelection::Type Type = SolidSelection::Type::StrictlyInside;
        General::Thermometer* ProgressBar = nullptr;
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
