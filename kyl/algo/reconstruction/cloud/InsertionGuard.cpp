/*
 * Holds back the outcome of an insertion until it has been judged. Triangles that go leave the
 * octree at once and are remembered by their corners, while new ones wait in a list. KeepIfSound
 * checks that list, has the old triangles rebuilt if need be, and hands to the octree what the
 * mesh then has. Both lists and the vertex count stand for one insertion, so it must run before
 * the next.
 */
#include "kyl/algo/reconstruction/cloud/InsertionGuard_internal.h"

#include <algorithm>

#include "kyl/algo/reconstruction/cloud/Untangle_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/iS3_IntersectionTriTri.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Data::Primitive;

namespace {

// Links a triangle with those of the list that have one of its edges free, the other way round.
void LinkWith(Triangle& t, const std::vector<Triangle*>& others) {
    for (int k = 0; k < 3; ++k) {
        for (Triangle* const other : others) {
            const int back = other->FindVertexIndex(t.Vertex[NextCorner(k)]);
            // Edge k runs from corner k to the next. For k = 0 of (a, b, c), (b, a, d) fits: a
            // follows b, and that edge has no neighbour yet.
            if (back < 0 || other->Vertex[NextCorner(back)] != t.Vertex[k] || other->Neighbor[back]) continue;
            t.SetNeighbor(k, other, true, Triangle::MarkTransfer::None);
            break;
        }
    }
}

}  // namespace

InsertionGuard::InsertionGuard(Data::Surface::GPolyhedron& mesh, TriangleSearchOctree& octree)
    : m_Mesh(mesh), m_Octree(octree), m_VertexCount(mesh.Vertices.size()) {}

Triangle* InsertionGuard::GetTriangle(const GPointDouble& p, double goodEnough, int& where, double& squareDistance,
                                      double maximumDistance, const GVector3* direction, double minimumCosine) {
    return m_Octree.GetTriangle(p, goodEnough, where, squareDistance, maximumDistance, direction, minimumCosine);
}

void InsertionGuard::RemoveTriangle(Triangle* t) {
    // Made and dropped within one insertion: the octree hasn't seen it, and TakeBack mustn't
    // rebuild it.
    if (std::erase(m_New, t) != 0) return;
    m_Old.push_back(std::to_array(t->Vertex));
    m_Octree.RemoveTriangle(t);
}

bool InsertionGuard::KeepIfSound() {
    if (m_Mesh.Vertices.size() > m_VertexCount && !IsSound()) TakeBack();
    // After TakeBack, these are the rebuilt triangles, which the octree had lost.
    for (Triangle* const t : m_New) m_Octree.InsertTriangle(t);
    m_New.clear();
    m_Old.clear();
    const std::uint32_t before = std::exchange(m_VertexCount, m_Mesh.Vertices.size());
    return m_VertexCount > before;
}

bool InsertionGuard::IsSound() const {
    // Around a fold, triangles are taken out and put back as they were. What is wrong with those isn't new.
    std::vector<Triangle*> changed = m_New;
    // Corners are compared in order: (b, c, a) counts as changed where (a, b, c) was taken out.
    const auto unchanged = std::ranges::partition(
        changed, [this](const Triangle* t) { return std::ranges::count(m_Old, std::to_array(t->Vertex)) == 0; });
    const std::size_t count = changed.size() - unchanged.size();
    if (std::any_of(changed.begin(), unchanged.begin(), IsFolded)) return false;
    return !Data::Surface::iS3_IntersectionTriTri::DoesAnyCross(changed, count, m_Octree);
}

// Leaves the old triangles in the place of the new ones.
void InsertionGuard::TakeBack() {
    std::vector<Triangle*> around;
    // The surroundings must be gathered before the new triangles are deleted, and their links with
    // them.
    for (const Triangle* const t : m_New)
        for (Triangle* const n : t->Neighbor)
            if (n && std::ranges::count(m_New, n) == 0) around.push_back(n);
    for (Triangle* const t : m_New) m_Mesh.RemoveTriAndDel(t);
    m_New.clear();
    // With 12 vertices before, the new one has index 12.
    m_Mesh.DeleteVertex(m_Mesh.Vertices[m_VertexCount]);

    for (const auto& [a, b, c] : m_Old) {
        auto* const t = new Triangle(a, b, c);
        m_Mesh.InsertInTable(t);
        LinkWith(*t, around);
        // Old triangles that follow can then link with this one, too.
        around.push_back(t);
        m_New.push_back(t);
    }
    for (Triangle* const t : around)
        for (MeshVertex* const v : t->Vertex) v->TriUsing = t;
}

}  // namespace kyl::Algo::Reconstruction::Details
