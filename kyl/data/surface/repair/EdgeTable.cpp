#include <algorithm>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Data::Surface::Details {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using Primitive::NextCorner;

MeshShape::MeshShape(const GPolyhedron& mesh) : MeshShape(static_cast<const MeshCore&>(mesh)) {}

MeshShape::MeshShape(const MeshCore& mesh)
    : Places(MakeLarge<GPointDouble>(mesh.Vertices.size())),
      Corners(MakeLarge<std::array<std::uint32_t, 3>>(mesh.Triangles.size())) {
    ParallelForEach(Indices(Places), [&](std::size_t i) {
        if (mesh.Vertices[i]) Places[i] = mesh.Vertices[i]->Position;
    });
    if (Places.empty()) Corners.clear();
    ParallelForEach(Indices(Corners), [&](std::size_t i) {
        if (!mesh.Triangles[i]) return;
        const MeshVertex* const* const v = mesh.Triangles[i]->Vertex;
        if (std::all_of(v, v + 3, [&](const MeshVertex* corner) { return mesh.Vertices.IsPresent(corner); }))
            Corners[i] = {v[0]->TableIndex, v[1]->TableIndex, v[2]->TableIndex};
    });
}

EdgeTable::EdgeTable(const Mesh& mesh) : EdgeTable(MeshShape(mesh.Convert())) {}

// A counting sort by the earlier vertex leaves a handful of sides to be sorted for each. They come in the order of the
// mesh, and keep it.
EdgeTable::EdgeTable(const MeshShape& shape)
    : m_Sides(shape.Places.size(), [&](const auto& add) {
          for (std::uint32_t t = 0; t < shape.Corners.size(); ++t)
              for (std::uint8_t k = 0; k < 3; ++k) {
                  const std::uint32_t from = shape.Corners[t][k], to = shape.Corners[t][std::size_t(NextCorner(k))];
                  add(std::min(from, to), Side{std::max(from, to), t, k, from < to});
              }
      }) {
    constexpr std::size_t Few = 32;
    ParallelForEach(Indices(shape.Places), [&](std::size_t low) {
        const std::span<Side> sides = m_Sides[low];
        if (sides.size() > Few) {
            std::ranges::stable_sort(sides, {}, &Side::High);
            return;
        }
        for (std::size_t i = 1; i < sides.size(); ++i) {
            const Side side = sides[i];
            std::size_t at = i;
            for (; at > 0 && side.High < sides[at - 1].High; --at) sides[at] = sides[at - 1];
            sides[at] = side;
        }
    });
}

void EdgeTable::FindAcross() const {
    m_Across = MakeLarge<Across>(m_Sides.Values.size());
    ForEachEdge([&](std::uint32_t, Sides sides) {
        if (sides.size() != 2) return;
        const Side &a = sides[0], &b = sides[1];
        m_Across[3 * std::size_t{a.Owner} + a.Edge] = {b.Owner, a.Rises == b.Rises};
        m_Across[3 * std::size_t{b.Owner} + b.Edge] = {a.Owner, a.Rises == b.Rises};
    });
}

}  // namespace kyl::Data::Surface::Details
