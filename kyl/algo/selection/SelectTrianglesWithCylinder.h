// The triangles of a mesh in a cylinder, between its two ends.
#pragma once

#include "kyl/algo/selection/SelectTrianglesWithFeature.h"

namespace kyl::Data::Feature {
class FCylinder;
}

namespace kyl::Algo::Selection {

struct SelectTrianglesWithCylinder : Details::SolidSelection {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const Data::Feature::FCylinder& Cylinder;
        SolidSelection::Type Type = SolidSelection::Type::StrictlyInside;
        General::Thermometer* ProgressBar = nullptr;
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
