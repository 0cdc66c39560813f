// Makes one vertex of equal positions, for soups of triangles that come with their positions as floats.
#pragma once

#include <cstddef>
#include <span>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/platform/LargeArray.h"

namespace kyl::IO {

struct WeldedTriangles {
    LargeArray<Math::Algebra::GPointDouble> Points;  // in the order in which they came first
    LargeArray<unsigned> Triangles;                  // indices of points, three for each
    std::size_t CollapsedCount = 0;  // triangles with two equal positions: left out; their points may have no triangle
};

// Three positions for each triangle. -0 is 0.
WeldedTriangles WeldCorners(std::span<const Math::Algebra::GPointSimple> corners);

}  // namespace kyl::IO
