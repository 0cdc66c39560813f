// The Delaunay triangulation of points in a plane, with given segments between them as edges.
//
//     const auto [output, exitCode] = ConstrainedDelaunay2D::Compute({points, {{0, 7}, {7, 3}}});
//
// The triangles cover the convex hull, and the unit doesn't matter: there is no tolerance. Only where points lie on a
// side of the hull but for rounding (1e-9 of the whole size), the outline passes through them, and no sliver is left
// outside. Time grows as n log n.
#pragma once

#include <array>
#include <cstdint>
#include <list>
#include <utility>
#include <vector>

#include "kyl/math/Point2D.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

class ConstrainedDelaunay2D {
public:
    struct Input {
        // Of points in exactly one place the first stands for all, in triangles and in constraints.
        const std::vector<Math::Algebra::Point2D>& Points;
        // The constraints, as indices of points. One that runs exactly through other points becomes a chain of edges.
        std::vector<std::pair<std::uint32_t, std::uint32_t>> Edges = {};
    };
    struct Output {
        // Indices of points, anticlockwise. None after a failure, and when all points lie on a line.
        std::list<std::array<std::uint32_t, 3>> Triangles;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,  // fewer than three
        IndexOutOfRange = 2,
        UnexpectedError = 3,
        ConstraintMissing = 4,  // it crosses another one, or there is no triangle to hold it
        InvalidPoint = 5,       // not finite
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Reconstruction
