#include <algorithm>
#include <numeric>
#include <tuple>
#include <utility>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::NextCorner;
using Data::Surface::MeshEdit;

double RaiseToRounding(double tolerance, const Mesh& mesh) {
    constexpr double RoundingError = 1e-14;  // relative to the coordinates
    const GBBox box = mesh.ComputeBoundingBox();
    const double largest = std::max(GVector3(box.GetLowerPt()).MaxAbs(), GVector3(box.GetUpperPt()).MaxAbs());
    return std::max({Math::Utility::ZERO_DBLE, RoundingError * largest, tolerance});
}

// A counting sort by the earlier vertex leaves a handful of sides to be sorted for each.
EdgeTable::EdgeTable(const Mesh& mesh)
    : m_First(mesh.GetVertexCount() + std::size_t(1)),
      m_Sides(3 * std::size_t{mesh.GetTriangleCount()}),
      m_Across(m_Sides.size()) {
    const auto forEachSide = [&](const auto& visit) {
        for (const Triangle* const t : mesh.GetTriangles())
            for (std::uint8_t k = 0; k < 3; ++k) {
                const std::uint32_t from = t->Vertex[k]->TableIndex, to = t->Vertex[NextCorner(k)]->TableIndex;
                visit(std::min(from, to), Side{std::max(from, to), t->TableIndex, k, from < to});
            }
    };
    forEachSide([&](std::uint32_t low, const Side&) { ++m_First[low]; });
    std::partial_sum(m_First.begin(), m_First.end(), m_First.begin());
    forEachSide([&](std::uint32_t low, const Side& side) { m_Sides[--m_First[low]] = side; });
    for (std::size_t low = 0; low + 1 < m_First.size(); ++low)
        std::sort(m_Sides.data() + m_First[low], m_Sides.data() + m_First[low + 1], [](const Side& a, const Side& b) {
            return std::tie(a.High, a.Owner, a.Edge) < std::tie(b.High, b.Owner, b.Edge);
        });

    ForEachEdge([&](std::uint32_t, Sides sides) {
        if (sides.size() != 2) return;
        const Side &a = sides[0], &b = sides[1];
        m_Across[3 * std::size_t{a.Owner} + a.Edge] = {b.Owner, a.Rises == b.Rises};
        m_Across[3 * std::size_t{b.Owner} + b.Edge] = {a.Owner, a.Rises == b.Rises};
    });
}

FaultyEdges::FaultyEdges(const Mesh& mesh) {
    const EdgeTable edges(mesh);
    edges.ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
        if (sides.size() == 2 && sides[0].Rises != sides[1].Rises) return;
        const double length = (mesh.GetVertex(sides[0].High).Position - mesh.GetVertex(low).Position).Length();
        if (sides.size() == 2) {
            TurnedLength += length;
            return;
        }
        ++(sides.size() == 1 ? Free : NonManifold);
        (sides.size() == 1 ? FreeLength : NonManifoldLength) += length;
    });
    if (TurnedLength == 0.0) return;

    enum Side : char { Unknown, Front, Back };
    std::vector<Side> seen(mesh.GetTriangleCount(), Unknown);
    for (std::uint32_t seed = 0; seed < seen.size(); ++seed) {
        if (seen[seed] != Unknown) continue;
        seen[seed] = Front;
        std::vector<std::uint32_t> queue{seed};
        edges.Flood(queue, [&](std::uint32_t from, std::uint32_t to, bool isSameWay) {
            const Side side = isSameWay == (seen[from] == Front) ? Back : Front;
            IsOneSided |= seen[to] != Unknown && seen[to] != side;
            return std::exchange(seen[to], seen[to] == Unknown ? side : seen[to]) == Unknown;
        });
    }
}

void TidyUp(Mesh& mesh) {
    {
        const MeshEdit edit(mesh.Convert(), MeshEdit::Octree::Drop);
        mesh.Convert().CompactTables();
        mesh.Convert().BadLinkRepair(true);
        Data::Surface::RelinkCrowdedEdges(mesh.Convert(), true);
    }
    mesh.UpdateNormals();
}

void DeleteWithVertices(Mesh& mesh, const std::vector<unsigned>& triangles) {
    if (triangles.empty()) return;
    const MeshEdit edit(mesh.Convert(), MeshEdit::Octree::Drop);
    mesh.DeleteTriangles(triangles);
    mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
}

}  // namespace kyl::Algo::MeshHealing::Details
