// The triangles of a mesh in a box along the axes. A box without thickness selects none.
#pragma once

#include "kyl/algo/selection/SelectTrianglesWithFeature.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Selection {

struct SelectTrianglesWithBox {
    enum class Type : std::uint32_t {
        StrictlyInside = 0,
        Crossing = 1,
        Inside = 2
    };  // not the numbers of other solids
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const Data::Primitive::GBBox& Box;
        SelectTrianglesWithBox::Type Type = Type::StrictlyInside;
    };
    using Output = Details::SolidSelection::Output;
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, NoSpaceTree = 2, SelectionError = 3 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
