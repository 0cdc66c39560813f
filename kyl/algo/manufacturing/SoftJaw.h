// A block for clamping a part: its front face carries the imprint of what sinks into it.
//
//     const auto [output, code] = SoftJaw::Compute({part, GVector3::ZDir, GVector3::XDir, centre, 80.0, 40.0, 25.0,
//     0.5});
//
// The imprint is a relief on a grid: over each node the block is cleared down to the part's deepest point, so that the
// part can be lifted out along the normal. Between the nodes, the block may reach into the part, beside steep walls by
// up to a step of the grid. The rim of the imprint follows the part's outline within a thousandth of the grid's step,
// with no more points than that takes. The part may reach beyond the sides of the block. It is only read.
#pragma once

#include <cstdint>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Manufacturing {

struct SoftJaw {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const GVector3& NormalAxis;  // of the front face, out of the block; its length scales the depth
        const GVector3& MainAxis;    // along the width, once it is made square to the normal
        const GPointDouble& Point;   // the centre of the front face
        const double& BoxWidth;
        const double& BoxHeight;
        const double& BoxDepth;
        double GridSize = 0.0;  // the largest step; it shrinks so that whole steps fill the width and the height
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        Data::Surface::Mesh JawMesh;  // closed, and facing outwards
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoSection = 2,        // the plane of the front face doesn't cut the part
        InvalidBoxSize = 3,   // one isn't above 0
        InvalidGridSize = 4,  // likewise
        CollinearAxes = 5,
        InvalidNormalAxis = 6,
        InvalidMainAxis = 7,
        NullAxesCrossProduct = 8,
        // Nothing lies behind that plane, or only what is so thin that it comes between the nodes of the grid; the part
        // reaches the back face; or no block came of it.
        EmptyResult = 9,
        ExceptionCaught = 10,  // also a requested stop, and a grid too fine to be had
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Manufacturing
