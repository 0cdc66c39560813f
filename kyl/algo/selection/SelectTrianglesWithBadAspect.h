// The triangles of a mesh whose circumradius is much larger than that of the triangles around them: those that span the
// holes and bays of a cloud. Single ones and pairs amid others don't count.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Selection {

struct SelectTrianglesWithBadAspect {
    struct Input {
        Data::Surface::Mesh& Mesh;               // only its scratch pointers change: they are cleared
        double AspectThreshold = 3.0;            // how many times larger; at least 1, and exactly 1 stands for 3
        Math::Algebra::GVector3 Direction = {};  // circles are measured as seen along it; null: in space
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<unsigned> SelectedTriangles;  // by table index, ascending
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidAspectThreshold = 2,
        MeshNotFacingDirection = 3,  // a triangle is seen edge-on, or from the other side than the first one
        UnexpectedError = 4,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
