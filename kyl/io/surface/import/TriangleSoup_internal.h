// Loose triangles all at once: which of their corners are one vertex, and which triangles are neighbours. It finds what
// OpenBorder_internal.h finds for one triangle after the other, but on all cores.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "kyl/data/primitive/ColorValue.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/File.h"
#include "kyl/platform/LargeArray.h"

namespace kyl::IO::MeshImport {

struct TriangleSoup {
    // The points, in one of two forms.
    LargeArray<Math::Algebra::GPointDouble> Points;
    LargeArray<std::array<float, 3>> SinglePoints;
    LargeArray<Data::Primitive::ColorValue> Colours;  // of all points, or of none
    LargeArray<std::uint32_t> Corners;  // points, three for each triangle; none: the points as they follow one another

    // Of all triangles, or of none: which texture coordinates their corners have, -1 for none, and the file of the
    // image.
    LargeArray<std::array<std::int32_t, 3>> TextureIndices;
    LargeArray<const FilePath*> Images;

    std::size_t GetPointCount() const { return SinglePoints.empty() ? Points.size() : SinglePoints.size(); }
    std::size_t GetTriangleCount() const { return (Corners.empty() ? GetPointCount() : Corners.size()) / 3; }
    std::size_t GetPoint(std::size_t corner) const { return Corners.empty() ? corner : Corners[corner]; }
    Math::Algebra::GPointDouble GetPlace(std::size_t point) const {
        if (SinglePoints.empty()) return Points[point];
        const auto [x, y, z] = SinglePoints[point];
        return {double(x), double(y), double(z)};
    }
};

// Corner k of triangle t has the number 3 * t + k, and so has the edge that begins there.
struct SoupLinks {
    static constexpr std::uint32_t None = ~0u;
    static constexpr std::size_t MostPoints = 1u << 30, MostTriangles = None / 2 / 3;

    LargeArray<std::uint32_t> FirstCorners;  // of each vertex: where it comes first. This is their order
    LargeArray<std::uint32_t> Vertices;      // of each corner
    LargeArray<std::uint32_t> Neighbors;     // across each edge: a triangle, or None
    bool IsAnyTurned = false;                // whether two neighbours run through their edge in the same direction
};

// For each point the first one at the same place, mostly itself. No more points than SoupLinks says.
LargeArray<std::uint32_t> FindFirstAtPlaces(const TriangleSoup& soup);

// Corners at the same place are one vertex. With "forgets", that ends when the triangles around it are closed: so
// solids that only touch keep vertices of their own. Of more than two triangles at an edge, the first two are
// neighbours, then the next two. Nothing when a triangle comes twice, which only the slow way can tell from its
// neighbours, nor for more points or triangles than SoupLinks says.
std::optional<SoupLinks> LinkSoup(const TriangleSoup& soup, bool forgets);

// Whether all triangles hang together by their links.
bool IsOnePiece(const SoupLinks& links);

}  // namespace kyl::IO::MeshImport
