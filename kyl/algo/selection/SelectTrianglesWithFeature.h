// What the selections of triangles by planes, a cylinder and a sphere share: one of the procedures of SelectProcTri.h,
// run over the search octree of a mesh. They leave the mesh and its selection marks as they are.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Selection::Details {

struct SolidSelection {
    enum class Type : std::uint32_t {
        StrictlyInside = 0,  // with all three corners
        Inside = 1,          // also those that cross the border
        Crossing = 2,        // only these
    };
    struct Output {
        std::vector<unsigned> SelectedTriangles;  // by table index, each once, in the order of the octree
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoSpaceTree = 1,  // the mesh has no search octree; none is built
        SelectionError = 2,
    };
};

template <class P>
struct SelectTrianglesWithFeature {
    struct Input {
        const Data::Surface::Mesh& Mesh;  // without a search octree, nothing is selected
        SolidSelection::Type Type = SolidSelection::Type::StrictlyInside;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        P* Procedure = nullptr;  // that hasn't listed anything yet
    };
    using Output = SolidSelection::Output;
    enum class ExitCode : std::uint32_t { Success = 0, UnexpectedError = 1 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Selection::Details
