// Zones leave the mesh one by one, each from the last triangle that is still there. Triangles move; vertices are
// copied, since zones may share them.
#include <algorithm>

#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

namespace {

Triangle* LastOf(const GPolyhedron& mesh) { return mesh.Triangles[mesh.Triangles.size() - 1]; }

bool IsOneZone(const GPolyhedron& mesh) {
    const Triangle* const start = LastOf(mesh);
    std::vector<bool> isMet(mesh.Triangles.size(), false);
    std::vector<const Triangle*> toVisit{start};
    isMet[start->TableIndex] = true;
    std::size_t count = 0;
    while (!toVisit.empty()) {
        const Triangle* const t = toVisit.back();
        toVisit.pop_back();
        ++count;
        for (const Triangle* n : t->Neighbor) {
            if (!n || isMet[n->TableIndex]) continue;
            if (n->Scratch != start->Scratch) return false;
            isMet[n->TableIndex] = true;
            toVisit.push_back(n);
        }
    }
    return count == mesh.Triangles.size();
}

void Unlink(Triangle& t, int edge) {
    for (Triangle*& back : t.Neighbor[edge]->Neighbor)
        if (back == &t) back = nullptr;
    t.Neighbor[edge] = nullptr;
}

// Moves the zone around the last triangle into a mesh of its own.
std::unique_ptr<GPolyhedron> TakeOutLastZone(GPolyhedron& mesh) {
    auto zone = std::make_unique<GPolyhedron>();
    zone->CopyTextureFrom(mesh);

    std::vector<MeshVertex*> copied;  // their Scratch leads to the copy
    const auto copyOf = [&](MeshVertex* v) {
        if (!v->Scratch) {
            auto copy = std::make_unique<MeshVertex>();
            copy->CopyFrom(*v, MeshVertex::CopyPart::Attributes | MeshVertex::CopyPart::ExtraData);
            zone->Vertices.RecordNewElm(copy.get());
            v->Scratch = copy.release();
            copied.push_back(v);
        }
        return static_cast<MeshVertex*>(v->Scratch);
    };
    Triangle* const start = LastOf(mesh);
    void* const number = start->Scratch;
    std::vector<Triangle*> toMove{start};
    while (!toMove.empty()) {
        Triangle* const t = toMove.back();
        toMove.pop_back();
        if (t->Owner == zone.get()) continue;
        for (int i = 0; i < 3; ++i) {
            Triangle* const n = t->Neighbor[i];
            if (!n || n->Owner == zone.get()) continue;
            if (n->Scratch == number)
                toMove.push_back(n);
            else
                Unlink(*t, i);
        }
        mesh.RemoveTriFromTable(t);
        for (MeshVertex*& v : t->Vertex) {
            if (v->TriUsing == t) v->TriUsing = nullptr;
            v = copyOf(v);
            v->TriUsing = t;
        }
        zone->InsertInTable(t);
    }
    for (Triangle* t : zone->Triangles) t->Scratch = nullptr;
    for (MeshVertex* v : copied) v->Scratch = nullptr;
    return zone;
}

}  // namespace

std::vector<std::unique_ptr<GPolyhedron>> GPolyhedron::DivideZones(std::unique_ptr<GPolyhedron> mesh,
                                                                   bool deleteUnmarked) {
    std::vector<std::unique_ptr<GPolyhedron>> zones;
    mesh->OptimStruct(Operation::Delete, WaitMode::Wait);
    for (MeshVertex* v : mesh->Vertices) v->Scratch = nullptr;
    const std::size_t count = mesh->Triangles.size();
    if (deleteUnmarked) {
        std::vector<Triangle*> unmarked;
        for (Triangle* t : mesh->Triangles)
            if (!t->Scratch) unmarked.push_back(t);
        mesh->RemoveTriFromPoly(unmarked);
    }
    if (mesh->Triangles.empty()) return zones;

    if (mesh->Triangles.size() == count && IsOneZone(*mesh)) {
        for (Triangle* t : mesh->Triangles) t->Scratch = nullptr;
        mesh->UpdateTriUsing(DeleteUnused);
        mesh->m_NumberOfPieces = 1;
        zones.push_back(std::move(mesh));
        return zones;
    }
    while (!mesh->Triangles.empty()) {
        GPolyhedron& zone = *zones.emplace_back(TakeOutLastZone(*mesh));
        zone.m_Type = mesh->m_Type;
        zone.m_GradientMin = mesh->m_GradientMin;
        zone.m_GradientMax = mesh->m_GradientMax;
    }
    std::stable_sort(zones.begin(), zones.end(),
                     [](const auto& a, const auto& b) { return a->Triangles.size() > b->Triangles.size(); });
    return zones;
}

}  // namespace kyl::Data::Surface
