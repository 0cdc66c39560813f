#include "kyl/data/surface/attribute/SeamTable_internal.h"

#include <cmath>
#include <memory>
#include <utility>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/foundation/IsAnyOf_internal.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface {

using Math::Algebra::Point2D;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace Details {

bool HasTextureCoordinates(const GPolyhedron& mesh) {
    return Multithread::IsAnyOf(mesh.Triangles, [](const Triangle& t) { return TextureCoordinatesOf(t) != nullptr; });
}

bool IsBarrier(const Triangle& t, int edge) {
    constexpr double LittleJump = 0.1;  // of the edge
    if (!IsSeam(t, edge)) return false;
    const Triangle& n = *t.Neighbor[edge];
    const auto *const here = TextureCoordinatesOf(t), *const there = TextureCoordinatesOf(n);
    if (!here || !there || t.Texture != n.Texture) return true;
    const auto at = [](const ExtraData::TriangleUVCoords& given, int k) {
        return given.GetCoords(static_cast<unsigned short>(k));
    };
    const int end = Primitive::NextCorner(edge);
    const double length = (at(*here, end) - at(*here, edge)).Length();
    return std::ranges::any_of(std::array{edge, end}, [&](int k) {
        const int other = n.FindVertexIndex(t.Vertex[k]);
        return other < 0 || (at(*here, k) - at(*there, other)).Length() > LittleJump * length;
    });
}

Point2D TextureNear(const Triangle& t, const std::array<double, 3>& weights) {
    constexpr double FarthestBehindSeam = 0.2, OfCenter = 1.0 / 3.0;  // in heights of the triangle
    constexpr double Rounding = 1e-6;                                 // also that of places kept as floats
    const ExtraData::TriangleUVCoords& given = *TextureCoordinatesOf(t);
    double share = 1.0;
    for (int k = 0; k < 3; ++k) {
        const double weight = weights[std::size_t(k)];
        if (weight < -FarthestBehindSeam && IsBarrier(t, Primitive::NextCorner(k)))
            share = std::min(share, (OfCenter + FarthestBehindSeam) / (OfCenter - weight));
        if (std::abs(weight - 1.0) < Rounding && std::ranges::min(weights) > -Rounding)
            return given.GetCoords(static_cast<unsigned short>(k));
    }
    Point2D place;
    for (unsigned short k = 0; k < 3; ++k)
        place = place + given.GetCoords(k) * (OfCenter + share * (weights[k] - OfCenter));
    return place;
}

}  // namespace Details

SeamTable::SeamTable(const GPolyhedron& mesh, bool withPieces) : m_Mesh(mesh) {
    if (!Details::HasTextureCoordinates(mesh)) return;
    m_Bits.resize(mesh.Triangles.size());
    if (withPieces) m_Pieces = Collection::DisjointSets(mesh.Triangles.size());
    // Looked up once for each triangle, and not again for each edge.
    std::vector<const ExtraData::TriangleUVCoords*> coordinates(m_Bits.size());
    ParallelForEach(Indices(coordinates), [&](std::size_t i) {
        if (const Triangle* const t = mesh.Triangles[i]) coordinates[i] = TextureCoordinatesOf(*t);
    });
    ParallelForEach(Indices<std::uint32_t>(0, mesh.Triangles.size()), [&](std::uint32_t i) {
        for (int k = 0; k < 3 && mesh.Triangles[i]; ++k) {
            const Triangle &t = *mesh.Triangles[i], *const n = t.Neighbor[k];
            if (!n || n->TableIndex < i) continue;
            const bool isSeam = IsSeamBetween(t, k, coordinates[i], coordinates[n->TableIndex]);
            if (isSeam) m_Bits[i] |= std::uint8_t(1 << k);
            if (!withPieces) continue;
            if (isSeam && Details::IsBarrier(t, k))
                m_Bits[i] |= std::uint8_t(FirstBarrier << k);
            else
                m_Pieces.unite_lock_free(i, n->TableIndex);
        }
    });
    if (withPieces) FindCutsWithin();
}

// As where a tube was cut open: by a seam, or by a slit, whose sides have vertices of their own.
void SeamTable::FindCutsWithin() {
    m_IsCutWithin.resize(m_Bits.size());
    const auto markCut = [this](std::uint32_t a, std::uint32_t b) {
        if (m_Pieces.find(a) == m_Pieces.find(b)) m_IsCutWithin[m_Pieces.find(a)] = true;
    };
    ForEachEdge(FirstBarrier,
                [&](const Triangle& t, int edge) { markCut(t.TableIndex, t.Neighbor[edge]->TableIndex); });

    std::vector<std::pair<GVector3, std::uint32_t>> freeEdges;  // by the sum of their ends
    for (const Triangle* const t : m_Mesh.Triangles)
        for (int k = 0; k < 3 && t; ++k)
            if (!t->Neighbor[k])
                freeEdges.emplace_back(GVector3(t->Corner(k)) + GVector3(t->Corner(Primitive::NextCorner(k))),
                                       t->TableIndex);
    std::ranges::sort(freeEdges);
    for (std::size_t i = 1; i < freeEdges.size(); ++i)
        if (freeEdges[i - 1].first == freeEdges[i].first) markCut(freeEdges[i - 1].second, freeEdges[i].second);
}

bool HasSeams(const GPolyhedron& mesh) { return !SeamTable(mesh).IsEmpty(); }

std::shared_ptr<const SeamTable> FindSeams(const GPolyhedron& mesh) {
    return std::make_shared<SeamTable>(mesh, /*withPieces=*/true);
}

std::vector<std::array<std::uint32_t, 2>> SeamsOf(const GPolyhedron& mesh) { return SeamsOf(SeamTable(mesh)); }

std::vector<std::array<std::uint32_t, 2>> SeamsOf(const SeamTable& table) {
    std::vector<std::array<std::uint32_t, 2>> seams;
    table.ForEachSeam([&seams](const Triangle& t, int edge) {
        seams.push_back({t.Vertex[edge]->TableIndex, t.Vertex[Primitive::NextCorner(edge)]->TableIndex});
    });
    return seams;
}

std::vector<std::array<std::uint32_t, 2>> SeamsToKeep(const GPolyhedron& mesh) {
    constexpr std::size_t EdgesForEach = 5;  // seam: denser ones would leave hardly any edge free
    const std::size_t edgeCount = 3 * std::size_t{mesh.Triangles.size()} / 2;
    std::vector<std::array<std::uint32_t, 2>> seams = SeamsOf(mesh);
    return seams.size() * EdgesForEach < edgeCount ? seams : std::vector<std::array<std::uint32_t, 2>>();
}

}  // namespace kyl::Data::Surface
