// The triangles of a mesh in a sphere.
#pragma once

#include "kyl/algo/selection/SelectTrianglesWithFeature.h"

namespace kyl::Data::Feature {
// Declaring the class is enough here, since Input holds only a reference to it.
class FSphere;
}

namespace kyl::Algo::Selection {

struct SelectTrianglesWithSphere : Details::SolidSelection {
    struct Input {
        // Neither the mesh nor the sphere is copied into Input, so both must live until Compute
        // returns.
        const Data::Surface::Mesh& Mesh;
        const Data::Feature::FSphere& Sphere;
        SolidSelection::Type Type = SolidSelection::Type::StrictlyInside;
        General::Thermometer* ProgressBar = nullptr;
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
