// Which way the surface faces along segments, by the normals that the points of a cloud carry: the mean of those in a
// cylinder around a segment, less a hundredth at each end, without the directions that few of them share.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Approximation {

struct EstimateLinesNormals {
    struct Input {
        const std::vector<Multiline>& Lines;  // skipped unless open, and of 2 points
        const PointCloud& Cloud;              // gets its space tree if it has none
        double SearchRadius = 0.0;            // 0 or less: 2.5 times the spacing of the points
    };
    struct Output {
        std::vector<GVector3>
            Normals;  // for each polyline: of length 1, or null when it is skipped or has no point near
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyLines = 1,
        EmptyCloud = 3,
        MissingNormals = 4,  // on any point
        UnexpectedError = 5,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Approximation
