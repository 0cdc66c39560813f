#include "kyl/data/surface/insertion/LocalRemeshing_internal.h"

#include <algorithm>
#include <array>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Surface {

using Primitive::NextCorner;

TrackedMesh::TrackedMesh(GPolyhedron& m, Primitive::TriangleSearch* search) : mesh(m), m_Search(search) {
    // The tables see to that one.
    if (search && search == m.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait)) m_Search = nullptr;
}

void TrackedMesh::Add(Triangle* t) {
    mesh.InsertInTable(t);
    if (m_Search) m_Search->InsertTriangle(t);
}

void TrackedMesh::Remove(Triangle* t) {
    if (m_Search) m_Search->RemoveTriangle(t);
    mesh.RemoveTriFromTable(t);
}

void Link(Triangle* t, int edge, Triangle* other, int otherEdge) {
    if (t) t->Neighbor[edge] = other;
    if (other) other->Neighbor[otherEdge] = t;
    if (!t || !other) return;
    const int mark = t->GetAttribEdge(edge) | other->GetAttribEdge(otherEdge);
    t->SetAttribEdge(edge, mark);
    other->SetAttribEdge(otherEdge, mark);
}

void Inherit(Triangle& heir, int edge, const Triangle& t, int oldEdge) {
    heir.SetNeighbor(edge, t.Neighbor[oldEdge], true, Triangle::MarkTransfer::None);
    heir.SetAttribEdge(edge, t.GetAttribEdge(oldEdge));
}

std::vector<Triangle*> FanFromCorners(TrackedMesh& tracked, Triangle* t, MeshVertex& v, int skipped) {
    std::vector<Triangle*> fan;
    const int first = skipped < 0 ? 0 : NextCorner(skipped);
    for (int i = 0; i < (skipped < 0 ? 3 : 2); ++i) {
        const int edge = (first + i) % 3;
        auto* const part = new Triangle(t->Vertex[edge], t->Vertex[NextCorner(edge)], &v);
        part->Flags |= t->Flags & Triangle::InternalFlag;
        Inherit(*part, 0, *t, edge);
        if (!fan.empty()) Link(fan.back(), 1, part, 2);
        fan.push_back(part);
        for (MeshVertex* const corner : part->Vertex) corner->TriUsing = part;
    }
    if (skipped < 0) Link(fan.back(), 1, fan.front(), 2);
    for (Triangle* const part : fan) tracked.Add(part);
    tracked.Delete(t);
    return fan;
}

void PartDoubleEdges(TrackedMesh& tracked, std::vector<Triangle*>& patch) {
    for (std::size_t i = 0; i < patch.size(); ++i) {
        for (int k = 0; k < 3; ++k) {
            Triangle *const t = patch[i], *const n = t->Neighbor[k];
            int count = 0;
            Primitive::WalkFan(t, t->Vertex[k], [&](const Triangle& each, int) {
                count += each.FindVertexIndex(t->Vertex[NextCorner(k)]) >= 0;
            });
            const int back = EdgeBack(*t, k);
            const auto other = count > 2 && back >= 0 ? std::find(patch.begin(), patch.end(), n) : patch.end();
            if (other == patch.end()) continue;

            auto* const middle = new MeshVertex((t->Corner(k) + t->Corner(NextCorner(k))) * 0.5);
            tracked.mesh.Vertices.RecordNewElm(middle);
            const std::vector<Triangle*> near = FanFromCorners(tracked, t, *middle, k);
            const std::vector<Triangle*> far = FanFromCorners(tracked, n, *middle, back);
            Link(near.back(), 1, far.front(), 2);
            Link(near.front(), 2, far.back(), 1);
            patch[i] = near.front();
            *other = far.front();
            patch.insert(patch.end(), {near.back(), far.back()});
            k = -1;  // the part has old edges, too
        }
    }
}

std::vector<Triangle*> CollectTriangleNeighbourhood(Triangle* t, int steps) {
    const std::uint32_t search = Triangle::SearchNumInit();
    t->SearchNumber = search;
    std::vector<Triangle*> found{t};
    for (std::size_t begin = 0; steps > 0; --steps) {
        const std::size_t end = found.size();
        for (; begin < end; ++begin) {
            for (Triangle* const n : std::to_array(found[begin]->Neighbor)) {
                if (!n || n->SearchNumber == search) continue;
                n->SearchNumber = search;
                found.push_back(n);
            }
        }
    }
    return found;
}

}  // namespace kyl::Data::Surface
