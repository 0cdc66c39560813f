// New triangles are linked and added before the old ones are deleted. So no vertex is ever without a triangle, and the
// slot that an old triangle leaves in the table goes to a new one.
#include "kyl/data/surface/insertion/LocalRemeshing_internal.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Data::Surface {

using ExtraData::TriangleUVCoords;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

// Gives a part of t, (edge's start, edge's end, p), its share of the texture coordinates that it has from t.
void CutTextureCoordinates(Triangle& part, const Triangle& t, int edge, int cutEdge, const GPointDouble& p) {
    // Reads from "part" by the corner numbers of t, so its coordinates must still be in t's order.
    // It may be t itself.
    TriangleUVCoords* const coordinates = TextureCoordinatesOf(part);
    if (!coordinates) return;
    const auto at = [&](int corner) { return coordinates->GetCoords(static_cast<unsigned short>(corner)); };
    const GVector3 along = t.Corner(NextCorner(cutEdge)) - t.Corner(cutEdge);
    const double square = along.SquareLength();
    // The place of p along the cut edge. For an edge from x = 0 to x = 4 and p at x = 1 this is 4
    // / 16 = 0.25, and coordinates 0.2 and 0.6 give 0.3. An edge without length gives 0 instead of
    // a division by zero.
    const double share = square > 0.0 ? std::clamp(Dot(p - t.Corner(cutEdge), along) / square, 0.0, 1.0) : 0.0;
    // All four are read before the first one is written, as they share the same storage.
    const auto start = at(edge), end = at(NextCorner(edge)), a = at(cutEdge), b = at(NextCorner(cutEdge));
    coordinates->SetCoords(0, start);
    coordinates->SetCoords(1, end);
    coordinates->SetCoords(2, {std::lerp(a.x, b.x, share), std::lerp(a.y, b.y, share)});
}

}  // namespace

TriangleUVCoords* TextureCoordinatesOf(Triangle& t) {
    // Null when the triangle has no such data; the cast relies on the lookup by type id.
    return static_cast<TriangleUVCoords*>(t.ExtraData.GetExtraData(General::GetFactoryTypeId<TriangleUVCoords>()));
}

TrackedMesh::TrackedMesh(GPolyhedron& m, Primitive::TriangleSearch* search) : mesh(m), m_Search(search) {
    // The tables see to that one. Asked for without a search too, so that no build in the background outlasts this.
    if (search == m.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait)) m_Search = nullptr;
}

void TrackedMesh::Add(Triangle* t) {
    mesh.InsertInTable(t);
    if (m_Search) m_Search->InsertTriangle(t);
}

void TrackedMesh::Remove(Triangle* t) {
    if (m_Search) m_Search->RemoveTriangle(t);
    mesh.RemoveTriFromTable(t);
}

// Takes t out of the search structures while its corners change, but leaves it in the mesh's
// table. As the table isn't touched, the mesh's own octree has to be told here as well. EndChange
// must follow.
void TrackedMesh::BeginChange(Triangle* t) {
    if (m_Search) m_Search->RemoveTriangle(t);
    if (auto* const own = mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait))
        own->RemoveTriangle(t);
}

// To be called once the corners are final, since t is filed anew by them.
void TrackedMesh::EndChange(Triangle* t) {
    if (m_Search) m_Search->InsertTriangle(t);
    if (auto* const own = mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait))
        own->InsertTriangle(t);
}

void Link(Triangle* t, int edge, Triangle* other, int otherEdge) {
    if (t) t->Neighbor[edge] = other;
    if (other) other->Neighbor[otherEdge] = t;
    // With one side missing there is nothing to merge: the other loses its neighbour but keeps its
    // mark.
    if (!t || !other) return;
    const int mark = t->GetAttribEdge(edge) | other->GetAttribEdge(otherEdge);
    t->SetAttribEdge(edge, mark);
    other->SetAttribEdge(otherEdge, mark);
}

void Inherit(Triangle& heir, int edge, const Triangle& t, int oldEdge) {
    // No marks are transferred here; the next line sets exactly that of the old edge.
    heir.SetNeighbor(edge, t.Neighbor[oldEdge], true, Triangle::MarkTransfer::None);
    heir.SetAttribEdge(edge, t.GetAttribEdge(oldEdge));
}

std::vector<Triangle*> FanFromCorners(TrackedMesh& tracked, Triangle* t, MeshVertex& v, int skipped) {
    std::vector<Triangle*> fan;
    // With skipped = 1 the edges are 2 and 0, so the open ends of the fan lie at the skipped edge.
    const int first = skipped < 0 ? 0 : NextCorner(skipped);
    for (int i = 0; i < (skipped < 0 ? 3 : 2); ++i) {
        const int edge = (first + i) % 3;
        auto* const part = new Triangle(t->Vertex[edge], t->Vertex[NextCorner(edge)], &v);
        part->Flags |= t->Flags & Triangle::InternalFlag;
        Inherit(*part, 0, *t, edge);
        // Edge 1 of a part runs from its edge's end to v, and edge 2 of the next one runs back
        // from v to the same corner.
        if (!fan.empty()) Link(fan.back(), 1, part, 2);
        fan.push_back(part);
        // Leaves no corner pointing to t, which is deleted below.
        for (MeshVertex* const corner : part->Vertex) corner->TriUsing = part;
    }
    // With all three edges the fan closes around v.
    if (skipped < 0) Link(fan.back(), 1, fan.front(), 2);
    for (Triangle* const part : fan) tracked.Add(part);
    tracked.Delete(t);
    return fan;
}

// Cuts t from v, on its third edge, to the corner opposite. t itself lives on with the kept edge
// as its edge 0; the new part gets the given edge as its own edge 0. Edge numbers that a caller
// holds for t are void afterwards.
Triangle* CutTriangle(TrackedMesh& tracked, Triangle* t, int keptEdge, int givenEdge, MeshVertex& v, bool inherit) {
    // The three edge numbers add up to 3: with 0 kept and 1 given, edge 2 is cut.
    const int cutEdge = 3 - keptEdge - givenEdge, cutMark = t->GetAttribEdge(cutEdge);
    auto* const part = new Triangle(t->Vertex[givenEdge], t->Vertex[NextCorner(givenEdge)], &v);
    part->Flags |= t->Flags & Triangle::InternalFlag;
    Inherit(*part, 0, *t, givenEdge);
    if (inherit) {
        part->Texture = t->Texture;
        // The copy comes in t's corner order, which the next call needs, and must be made before
        // t's own coordinates are overwritten.
        part->ExtraData = t->ExtraData;
        CutTextureCoordinates(*part, *t, givenEdge, cutEdge, v.Position);
    }
    CutTextureCoordinates(*t, *t, keptEdge, cutEdge, v.Position);

    tracked.BeginChange(t);
    // The corner that t gives up for v. It belongs to the new part in both cases, so that can
    // stand in as its triangle.
    MeshVertex* const lost = t->Vertex[PreviousCorner(keptEdge)];
    if (lost->TriUsing == t) lost->TriUsing = part;
    // With keptEdge = 1, (A, B, C) becomes (B, C, A) and then (B, C, v).
    std::rotate(t->Vertex, t->Vertex + keptEdge, t->Vertex + 3);
    t->Vertex[2] = &v;
    t->Neighbor[0] = t->Neighbor[keptEdge];
    t->SetAttribEdge(0, t->GetAttribEdge(keptEdge));

    // Edge 1 of the part that comes first around t is edge 2 of the other one.
    const auto [first, second] = givenEdge == NextCorner(keptEdge) ? std::pair(t, part) : std::pair(part, t);
    // Link merges the marks of both sides, so what t still has in these slots from its old edges
    // must be cleared first.
    first->SetAttribEdge(1, 0);
    second->SetAttribEdge(2, 0);
    Link(first, 1, second, 2);
    // The halves of the cut edge are left open, each with the old mark. SplitEdge joins them to
    // the other side.
    first->Neighbor[2] = second->Neighbor[1] = nullptr;
    first->SetAttribEdge(2, cutMark);
    second->SetAttribEdge(1, cutMark);
    tracked.EndChange(t);
    tracked.Add(part);
    return part;
}

std::pair<Triangle*, Triangle*> SplitEdge(TrackedMesh& tracked, Triangle* t, int edge, MeshVertex& v) {
    // Read before the first cut, which clears this link. The edge runs the other way in n, so it
    // starts there at the corner where it ends in t.
    Triangle* const n = t->Neighbor[edge];
    const int back = n ? n->FindVertexIndex(t->Vertex[NextCorner(edge)]) : -1;
    Triangle* const near = CutTriangle(tracked, t, PreviousCorner(edge), NextCorner(edge), v, false);
    if (!n) return {near, nullptr};
    Triangle* const far = CutTriangle(tracked, n, NextCorner(back), PreviousCorner(back), v, false);
    // For t = (A, B, C) cut on AB and n = (B, A, D), the parts are t = (C, A, v), near = (B, C,
    // v), n = (A, D, v) and far = (D, B, v). So t meets n along Av, and near meets far along Bv.
    Link(t, 1, n, 2);
    Link(near, 2, far, 1);
    return {near, far};
}

void PartDoubleEdges(TrackedMesh& tracked, std::vector<Triangle*>& patch) {
    // By index, because the list grows: the new parts are examined, too.
    for (std::size_t i = 0; i < patch.size(); ++i) {
        for (int k = 0; k < 3; ++k) {
            Triangle *const t = patch[i], *const n = t->Neighbor[k];
            int count = 0;
            Primitive::WalkFan(t, t->Vertex[k], [&](const Triangle& each, int) {
                count += each.FindVertexIndex(t->Vertex[NextCorner(k)]) >= 0;
            });
            // An edge has two triangles at most, so a third one around this corner shows a second
            // edge between the same vertices. Only edges with the patch on both sides are split.
            if (count <= 2 || EdgeBack(*t, k) < 0 || std::find(patch.begin(), patch.end(), n) == patch.end()) continue;

            auto* const middle = new MeshVertex((t->Corner(k) + t->Corner(NextCorner(k))) * 0.5);
            tracked.mesh.Vertices.RecordNewElm(middle);
            const auto [near, far] = SplitEdge(tracked, t, k, *middle);
            // t and n were cut in place and are in the list already. The edges of t have new
            // numbers now, hence the fresh start.
            patch.insert(patch.end(), {near, far});
            k = -1;  // the part has old edges, too
        }
    }
}

std::vector<Triangle*> CollectTriangleNeighbourhood(Triangle* t, int steps) {
    const std::uint32_t search = Triangle::SearchNumInit();
    t->SearchNumber = search;
    std::vector<Triangle*> found{t};
    // "begin" carries on from round to round, so each ring is expanded once. With 0 steps only t
    // is found; with 1 step, t and up to three neighbours.
    for (std::size_t begin = 0; steps > 0; --steps) {
        // Fixed before the ring is expanded, or a step would run on into the triangles that it has
        // just found.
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

// Without an octree, the whole table is searched. Otherwise only the leaf at v's position is, so v
// must lie where it was when its triangles were filed.
std::vector<Triangle*> FindUsers(const GPolyhedron& mesh, Primitive::TriangleSearchOctree* search,
                                 const MeshVertex& v) {
    std::span<Triangle* const> candidates(mesh.Triangles.begin(), mesh.Triangles.end());
    auto* const own = mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait);
    if (auto* const octree = own ? own : search) {
        double quarter = 0.0;
        GPointDouble centre;
        unsigned char octant = 0;
        const auto* const leaf = octree->WhichVoxel(v.Position, 1, 0, nullptr, quarter, centre, octant, nullptr);
        // No leaf at this place means no users.
        if (!leaf || leaf->IsInternal()) return {};
        candidates = Partition::Octree3D::TriangleTree::TrianglesOf(*leaf);
    }
    std::vector<Triangle*> users;
    for (Triangle* const t : candidates)
        if (t->FindVertexIndex(&v) >= 0) users.push_back(t);
    return users;
}

}  // namespace kyl::Data::Surface
