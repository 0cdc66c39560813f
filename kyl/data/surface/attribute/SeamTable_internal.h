// Where the texture of a mesh is cut, and how its image goes on beside a triangle.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/Point2D.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Data::Surface {

namespace Details {

// Whether a way over the surface that keeps to a piece of the texture has to end at an edge. Where scans were sewn
// together, the texture jumps a little, and shows the same on both sides.
bool IsBarrier(const Triangle& t, int edge);

// Also beyond the triangle, by the weights of its corners. But behind a seam the image may soon show anything: places
// farther out are drawn towards the triangle's centre. The triangle has texture coordinates.
Math::Algebra::Point2D TextureNear(const Triangle& t, const std::array<double, 3>& weights);

bool HasTextureCoordinates(const GPolyhedron& mesh);  // any triangle

}  // namespace Details

// For each triangle there is a bit for each edge, which the triangle with the lower index has; and three more for those
// seams that are barriers, too.
class SeamTable {
public:
    explicit SeamTable(const GPolyhedron& mesh, bool withPieces = false);

    bool IsEmpty() const {
        return std::ranges::none_of(m_Bits, [](std::uint8_t bits) { return bits != 0; });
    }

    template <class Visit>
    void ForEachSeam(const Visit& visit) const {
        ForEachEdge(1, visit);
    }

    // The piece that a triangle belongs to. Between two of one piece, all ways that cross no seam lead to the same
    // place in the image. None where that isn't so.
    static constexpr std::uint32_t NoPiece = 0xFFFFFFFF;
    std::uint32_t PieceOf(const Triangle& t) const {
        const std::uint32_t piece = m_Pieces.find(t.TableIndex);
        return m_IsCutWithin[piece] ? NoPiece : piece;
    }

private:
    static constexpr int FirstBarrier = 1 << 3;

    template <class Visit>
    void ForEachEdge(int firstBit, const Visit& visit) const {
        for (std::size_t i = 0; i < m_Bits.size(); ++i)
            for (int k = 0; k < 3 && m_Bits[i]; ++k)
                if (m_Bits[i] & firstBit << k) visit(*m_Mesh.Triangles[i], k);
    }

    void FindCutsWithin();

    const GPolyhedron& m_Mesh;
    std::vector<std::uint8_t> m_Bits;
    Collection::DisjointSets m_Pieces{0};
    std::vector<bool> m_IsCutWithin;  // by the root of a piece
};

}  // namespace kyl::Data::Surface
