// The least-squares conformal map of plain arrays, and the area by which a map is judged.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "kyl/algo/parametrization/LSCM.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/Point2D.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Parametrization::Details {

using Corners = std::array<std::uint32_t, 3>;

// A place in the unit square for each vertex. The triangles are one piece, oriented alike. Of the border vertices, the
// two that are farthest apart are pinned. What a vertex without a triangle gets has no meaning. "pause" is
// called many times in a second, and may throw.
Container::Result<std::vector<Math::Algebra::Point2D>, LSCM::ExitCode> SolveConformalMap(
    const std::vector<GPointDouble>& points, const std::vector<Corners>& triangles,
    const std::vector<std::uint32_t>& border, const std::function<void()>& pause);

// LSCM::Compute for a user who may lose patience: it calls "pause" many times in a second. What that throws ends it
// with UnexpectedError.
LSCM::ExitCode ComputeLSCM(const LSCM::InOut& ioParam, const std::function<void()>& pause);

// By Heron's formula, from sides in single precision; 0 where those make no triangle.
double AreaInFloats(const Math::Algebra::Triangle2D& uv);

}  // namespace kyl::Algo::Parametrization::Details
