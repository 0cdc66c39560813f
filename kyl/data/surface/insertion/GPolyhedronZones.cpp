// Zones leave the mesh one by one, each from the last triangle that is still there. Triangles move; vertices are
// copied, since zones may share them.
#include <algorithm>

#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/ScratchOf.h"

namespace kyl::Data::Surface {

namespace {

// The caller hands the zone numbers over in place of the scratch pointers.
std::uintptr_t ZoneOf(const Triangle& t) { return reinterpret_cast<std::uintptr_t>(t.Scratch); }
// The numbers sit in the slot that scratch data uses, so they have to go before a mesh is handed
// out.
void ClearZones(const GPolyhedron& mesh) {
    for (Triangle* const t : mesh.Triangles) ScratchClaim<Triangle>::Detach(*t);
}

// The table must not be empty: size() - 1 would wrap around. DivideZones tests for that before
// each use.
Triangle* LastOf(const GPolyhedron& mesh) { return mesh.Triangles[mesh.Triangles.size() - 1]; }

// Floods from the last triangle across edges with the same number on both sides and compares the
// count with the table. Two separate pieces that share a number are therefore not one zone.
bool IsOneZone(const GPolyhedron& mesh) {
    const auto isWithinZone = [](const Triangle& from, int edge) {
        return ZoneOf(*from.Neighbor[edge]) == ZoneOf(from);
    };
    std::vector<bool> isReached(mesh.Triangles.size());
    std::size_t count = 0;
    VisitFlooded(*LastOf(mesh), isWithinZone, isReached, [&count](const Triangle&) { ++count; });
    return count == mesh.Triangles.size();
}

void Unlink(Triangle& t, int edge) {
    // The edge's index on the other side isn't known here, so all three slots are compared. The
    // neighbour must exist.
    for (Triangle*& back : t.Neighbor[edge]->Neighbor)
        if (back == &t) back = nullptr;
    t.Neighbor[edge] = nullptr;
}

// Moves the zone around the last triangle into a mesh of its own, depth first: that is the order of its table.
std::unique_ptr<GPolyhedron> TakeOutLastZone(GPolyhedron& mesh, ScratchOf<MeshVertex, MeshVertex>& copies) {
    auto zone = std::make_unique<GPolyhedron>();
    zone->CopyTextureFrom(mesh);

    std::vector<MeshVertex*> copied;
    // Gives this zone's copy of a vertex, made at its first use. The scratch pointer of the
    // original leads to it, so triangles that shared a vertex still share one.
    const auto copyOf = [&](MeshVertex* v) {
        if (!copies.Find(v)) {
            auto copy = std::make_unique<MeshVertex>();
            copy->CopyFrom(*v, MeshVertex::CopyPart::Attributes | MeshVertex::CopyPart::ExtraData);
            zone->Vertices.RecordNewElm(copy.get());
            copies.Attach(*v, *copy.release());
            copied.push_back(v);
        }
        return copies.Find(v);
    };
    Triangle* const start = LastOf(mesh);
    const std::uintptr_t number = ZoneOf(*start);
    std::vector<Triangle*> toMove{start};
    while (!toMove.empty()) {
        Triangle* const t = toMove.back();
        toMove.pop_back();
        // A triangle can be pushed by several neighbours before its turn comes; its owner tells
        // whether it has moved already.
        if (t->Owner == zone.get()) continue;
        for (int i = 0; i < 3; ++i) {
            Triangle* const n = t->Neighbor[i];
            if (!n || n->Owner == zone.get()) continue;
            // Links within the zone stay as they are, since the triangles themselves move. Only
            // links to other zones are cut, on both sides.
            if (ZoneOf(*n) == number)
                toMove.push_back(n);
            else
                Unlink(*t, i);
        }
        mesh.RemoveTriFromTable(t);
        for (MeshVertex*& v : t->Vertex) {
            // The original vertex stays behind and must not point to a triangle that has left its
            // mesh.
            if (v->TriUsing == t) v->TriUsing = nullptr;
            v = copyOf(v);
            v->TriUsing = t;
        }
        zone->InsertInTable(t);
    }
    // Only now, as the flooding above compares these numbers up to the last triangle.
    ClearZones(*zone);
    // The next zone must find no copy here, or it would use vertices that belong to this one.
    for (MeshVertex* v : copied) copies.Detach(*v);
    return zone;
}

}  // namespace

// Consumes the mesh and returns its zones, the largest first. Without deleteUnmarked, the number 0
// is a zone number like the others.
std::vector<std::unique_ptr<GPolyhedron>> GPolyhedron::DivideZones(std::unique_ptr<GPolyhedron> mesh,
                                                                   bool deleteUnmarked) {
    std::vector<std::unique_ptr<GPolyhedron>> zones;
    mesh->OptimStruct(Operation::Delete, WaitMode::Wait);
    ScratchOf<MeshVertex, MeshVertex> copies(*mesh);
    const std::size_t count = mesh->Triangles.size();
    if (deleteUnmarked) {
        // Collected first, because the removal changes the table that is being walked.
        std::vector<Triangle*> unmarked;
        for (Triangle* t : mesh->Triangles)
            if (ZoneOf(*t) == 0) unmarked.push_back(t);
        mesh->RemoveTriFromPoly(unmarked);
    }
    if (mesh->Triangles.empty()) return zones;

    // The mesh itself can serve as the only zone, without copies, but only if nothing was deleted:
    // with 3 of 10 triangles gone, 7 != 10 and the long way is taken.
    if (mesh->Triangles.size() == count && IsOneZone(*mesh)) {
        ClearZones(*mesh);
        mesh->UpdateTriUsing(DeleteUnused);
        mesh->m_NumberOfPieces = 1;
        zones.push_back(std::move(mesh));
        return zones;
    }
    // Each round takes out at least the last triangle, so the loop ends.
    while (!mesh->Triangles.empty()) {
        GPolyhedron& zone = *zones.emplace_back(TakeOutLastZone(*mesh, copies));
        zone.m_Type = mesh->m_Type;
        zone.m_GradientMin = mesh->m_GradientMin;
        zone.m_GradientMax = mesh->m_GradientMax;
    }
    // Stable, so zones of equal size stay in the order in which they were taken out.
    std::stable_sort(zones.begin(), zones.end(),
                     [](const auto& a, const auto& b) { return a->Triangles.size() > b->Triangles.size(); });
    return zones;
}

}  // namespace kyl::Data::Surface
