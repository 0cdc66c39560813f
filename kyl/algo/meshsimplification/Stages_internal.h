// The way of the simplifier from its input to the result, so that a caller can take collapses back one by one.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/algo/meshsimplification/Simplify.h"

namespace vg::meshsimplification {

// What was left at some time: at most 75 % of the vertices of the stage before, but for the last one, which has those
// of the result.
struct Stage {
    std::vector<std::uint32_t> vertexMap;  // from the points of the stage before, or of the input, to these
    std::vector<InputPoint> points;
};

// simplify(), with the stages instead of the whole map. Without a triangulation as the result they mean nothing.
SimplifyResult simplifyInStages(std::span<const InputTriangle> triangles, std::span<const InputPoint> points,
                                const SimplificationTarget& target, const Settings& settings,
                                std::vector<Stage>& stages, Progress progress);

// The whole way from the input's points to those of the result.
std::vector<std::uint32_t> wholeMapOf(const std::vector<Stage>& stages);

}  // namespace vg::meshsimplification
