// A mesh as the files hold it that name the neighbours of its triangles too: PBI and POLY.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/LargePages.h"

namespace kyl::IO {

struct IndexedMesh {
    using Three = std::array<std::uint32_t, 3>;
    static constexpr std::uint32_t None = 0xFFFFFFFF;

    std::vector<GPointDouble> Points;
    std::vector<Three> Corners, Neighbors;  // of each triangle: indices from 0, or None

    void SetTriangleCount(std::size_t count) {
        Corners = MakeLarge<Three>(count);
        Neighbors = MakeLarge<Three>(count);
    }
    bool IsFinite() const;
    // All vertices and triangles, in their order, for GPolyhedron::LinkTriangles. A triangle with a missing or repeated
    // corner gets none at all, and so no links.
    std::unique_ptr<GPolyhedron> MakeUnlinked() const;
};

void DeleteTrianglesWithoutCorners(MeshCore& mesh);  // after the linking

}  // namespace kyl::IO
