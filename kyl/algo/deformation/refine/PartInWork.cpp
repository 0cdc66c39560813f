// The part's triangles and vertices change to tables of their own, which take the place of the mesh's. At the end they
// go back to their slots, and the edges around them are linked again by their vertices.
#include "kyl/algo/deformation/refine/PartInWork_internal.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <span>
#include <utility>

#include "kyl/algo/deformation/refine/RefinePasses_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"

namespace kyl::Algo::Deformation::Refinement {

using Data::Primitive::NextCorner;

namespace {

constexpr std::size_t Small = 10'000;  // triangles: such a mesh is soon done as a whole
constexpr double LargestShare = 0.5;   // of the triangles
constexpr std::size_t MostNew = 3;     // triangles for each one, in one round of splits

GBBox BoxAround(const Triangle& t) {
    GBBox box;
    for (const MeshVertex* const v : t.Vertex) box.Update(v->Position);
    return box;
}

// Some rings around the selected vertices, and what they may come to cross or lie on, as the other side of a thin wall.
std::vector<std::uint32_t> FindSurroundings(const MeshCore& mesh, std::size_t most, double reach) {
    constexpr double Width = 0.5;        // of the surroundings of a triangle, by its size
    constexpr int Rings = 3;             // and of triangles
    constexpr double Farthest = 4.0;     // of the reach, by the same size: else triangles much smaller take too long
    constexpr double OfSameSheet = 0.5;  // and above: the cosine between two triangles
    std::vector<char> isIn(mesh.Triangles.size());
    ForEach(mesh.Triangles, [&](const Triangle& t) {
        isIn[t.TableIndex] = std::ranges::any_of(t.Vertex, &MeshVertex::GetAttribSelect);
    });
    std::vector<std::uint32_t> found;
    const auto collect = [&] {
        found.clear();
        for (std::uint32_t i = 0; i < isIn.size(); ++i)
            if (isIn[i]) found.push_back(i);
        return !found.empty() && found.size() <= most;
    };
    if (!collect()) return {};
    const auto widened = [](const GBBox& box, double least) {
        const double size = box.GetMaxDimension();
        return Data::Surface::Details::Widened(box, std::clamp(least, Width * size, Farthest * size));
    };
    const Data::Surface::Details::BoxTree places(
        found, [&](std::uint32_t i) { return widened(BoxAround(*mesh.Triangles[i]), reach); });
    ForEach(mesh.Triangles, [&](const Triangle& t) {
        if (isIn[t.TableIndex]) return;
        const GBBox box = BoxAround(t);
        const GVector3 normal = t.GetNormal(1);
        isIn[t.TableIndex] = places.MeetsAny(box, [&](std::uint32_t i) {
            const Triangle& other = *mesh.Triangles[i];
            return Dot(other.GetNormal(1), normal) < OfSameSheet ||
                   widened(BoxAround(other), 0.0).Intersects(box, false);
        });
    });
    for (int ring = 0; ring < Rings; ++ring) {
        if (!collect()) return {};
        for (const std::uint32_t i : found)
            for (const Triangle* const n : mesh.Triangles[i]->Neighbor)
                if (n) isIn[n->TableIndex] = true;
    }
    return collect() ? found : std::vector<std::uint32_t>();
}

std::pair<std::uintptr_t, std::uintptr_t> EndsOf(const Triangle& t, int k) {
    const auto a = reinterpret_cast<std::uintptr_t>(t.Vertex[k]);
    return std::minmax({a, reinterpret_cast<std::uintptr_t>(t.Vertex[NextCorner(k)])});
}

// Gives the table the elements at these places, and keeps all.
template <class Table>
void TakeOut(Table& table, const std::vector<std::uint32_t>& places, Table& part) {
    for (std::size_t i = 0; i < places.size(); ++i) part.SetElm(i, table[places[i]]);
    table.Swap(part);
}

template <class Table>
void PutIn(Table& table, const std::vector<std::uint32_t>& places, Table& all) {
    const std::size_t kept = std::min<std::size_t>(table.size(), places.size());
    for (std::size_t i = 0; i < kept; ++i) all.SetElm(places[i], table[i]);
    for (std::size_t i = places.size(); i > kept; --i) all.RemoveElm(places[i - 1], /*keepOrder=*/0);
    for (std::size_t i = kept; i < table.size(); ++i) all.RecordNewElm(table[i]);
    table.Swap(all);
    all.Clear();
}

}  // namespace

std::unique_ptr<PartInWork> PartInWork::TakeSelected(MeshCore& mesh, double reach, double mostTriangles) {
    const double count = mesh.Triangles.size(),
                 most = std::min(LargestShare * count, (mostTriangles - count) / MostNew);
    if (count < Small || most < 1.0) return {};
    std::vector<std::uint32_t> triangles = FindSurroundings(mesh, std::size_t(most), reach);
    if (triangles.empty()) return {};
    std::unique_ptr<PartInWork> part(new PartInWork(mesh, std::move(triangles)));
    return part;
}

PartInWork::PartInWork(MeshCore& mesh, std::vector<std::uint32_t> triangles)
    : m_Mesh(mesh), m_TriangleIndices(std::move(triangles)) {
    std::vector<char> isIn(mesh.Triangles.size()), isVertexIn(mesh.Vertices.size());
    for (const std::uint32_t i : m_TriangleIndices) {
        isIn[i] = true;
        for (const MeshVertex* const v : mesh.Triangles[i]->Vertex) isVertexIn[v->TableIndex] = true;
    }
    for (std::uint32_t i = 0; i < isVertexIn.size(); ++i)
        if (isVertexIn[i]) m_VertexIndices.push_back(i);
    const auto isOutside = [&isIn](const Triangle* t) { return t && !isIn[t->TableIndex]; };
    for (const std::uint32_t i : m_TriangleIndices) {
        const Triangle& t = *mesh.Triangles[i];
        for (int k = 0; k < 3; ++k) {
            if (!t.Neighbor[k] || isIn[t.Neighbor[k]->TableIndex]) continue;
            m_Rim.push_back({EndsOf(t, k), &t, t.Neighbor[k], Data::Surface::EdgeBack(t, k)});
            for (MeshVertex* const v : {t.Vertex[k], t.Vertex[NextCorner(k)]})
                m_RimVertices.push_back({v, v->Attrib, isOutside(v->TriUsing) ? v->TriUsing : nullptr});
        }
    }
    std::ranges::sort(m_Rim, std::less<>(), &RimEdge::Ends);
    // Now, so that nothing can fail on the way back.
    const std::size_t room = MostNew * m_TriangleIndices.size();
    mesh.Triangles.Reallocate(mesh.Triangles.size() + room, /*slots=*/false);
    mesh.Vertices.Reallocate(mesh.Vertices.size() + room, /*slots=*/false);
    m_Triangles.Reallocate(m_TriangleIndices.size(), /*slots=*/true);
    m_Vertices.Reallocate(m_VertexIndices.size(), /*slots=*/true);

    for (const std::uint32_t i : m_TriangleIndices) {
        Triangle& t = *mesh.Triangles[i];
        for (MeshVertex* const v : t.Vertex)
            if (!v->TriUsing || !isIn[v->TriUsing->TableIndex]) v->TriUsing = &t;
    }
    for (const std::uint32_t i : m_TriangleIndices)
        for (Triangle*& n : mesh.Triangles[i]->Neighbor)
            if (n && !isIn[n->TableIndex]) n = nullptr;
    TakeOut(mesh.Triangles, m_TriangleIndices, m_Triangles);
    TakeOut(mesh.Vertices, m_VertexIndices, m_Vertices);
    mesh.ResetBoundingBox();
}

bool PartInWork::PutBack() noexcept {
    if (std::exchange(m_IsBack, true)) return true;
    for (const RimEdge& edge : m_Rim)
        if (edge.Back >= 0) edge.Outside->Neighbor[edge.Back] = nullptr;
    std::size_t linked = 0;
    for (Triangle* const t : m_Mesh.Triangles)
        for (int k = 0; k < 3; ++k) linked += !t->Neighbor[k] && Link(*t, k);
    for (const auto& [v, attributes, triUsing] : m_RimVertices) {
        v->Attrib = attributes;
        if (triUsing) v->TriUsing = triUsing;
    }
    PutIn(m_Mesh.Triangles, m_TriangleIndices, m_Triangles);
    PutIn(m_Mesh.Vertices, m_VertexIndices, m_Vertices);
    m_Mesh.ResetBoundingBox();
    return linked == m_Rim.size();
}

// To what lay behind that edge, if it is one of those around the part.
bool PartInWork::Link(Triangle& inside, int k) noexcept {
    RimEdge* found = nullptr;  // of several between the same vertices, that of the same triangle
    for (RimEdge& edge : std::ranges::equal_range(m_Rim, EndsOf(inside, k), std::less<>(), &RimEdge::Ends))
        if (edge.Outside && (!found || edge.Inside == &inside)) found = &edge;
    if (!found) return false;
    inside.Neighbor[k] = found->Outside;
    if (found->Back >= 0) found->Outside->Neighbor[found->Back] = &inside;
    found->Outside = nullptr;
    return true;
}

}  // namespace kyl::Algo::Deformation::Refinement
