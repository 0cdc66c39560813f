// Edges of a tetrahedrization are taken out by filling the place of the tetrahedra around them anew, without the edge.
// What was known of the faces around that place is handed on to the new tetrahedra.
#include "kyl/data/surface/volume/Tetrahedrisation.h"

#include <algorithm>
#include <unordered_set>

#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/TriangleInsertionHelpers_internal.h"
#include "kyl/data/surface/volume/TSurfaceExtractor.h"

namespace kyl::Algo::Reconstruction::Tetrahedrisation {

using namespace Data::Primitive;
using Data::Surface::FindSurface_internal::FaceIsOnMesh;
using Data::Surface::FindSurface_internal::GetTetrasAroundVertex;

namespace {

// Whether a triangle of the surface could run from a to b. The tetrahedra are those around one of the two.
bool HasFreeFace(const std::vector<GTetrah*>& tetras, const TetraVertex* a, const TetraVertex* b) {
    for (GTetrah* const t : tetras) {
        if (t->FindVertexIndex(a) == 4 || t->FindVertexIndex(b) == 4) continue;
        for (int f = 0; f < 4; ++f) {
            const GTetFace face(t, f, a);
            if (face.GetVertex(0) == a && face.GetVertex(1) == b && !FaceIsOnMesh(face) &&
                FindSurface::NoNonManifold::CheckAllFree(&face))
                return true;
        }
    }
    return false;
}

}  // namespace

std::vector<GTetrah*> TetrasAroundEdge(TetraVertex* a, const TetraVertex* b) {
    std::vector<GTetrah*> around = *GetTetrasAroundVertex(a);
    std::erase_if(around, [&](const GTetrah* t) { return t->FindVertexIndex(b) == 4; });
    return around;
}

std::vector<TetraEdge> FindContainedEdges(const std::vector<GTetrah*>& tetras) {
    const std::unordered_set<const GTetrah*> all(tetras.begin(), tetras.end());
    const auto isOpen = [&](const GTetFace& f) {  // into a tetrahedron of the set, without a triangle in between
        const GTetrah* const neighbour = f.Tetrah->Neighbor[f.Face];
        return neighbour && all.count(neighbour) && !f.Tetrah->GetContTri(f.Face) &&
               !neighbour->GetContTri(f.Tetrah->Info[f.Face].GetMatch());
    };
    std::vector<TetraEdge> edges;
    for (GTetrah* t : tetras)
        for (int f = 0; f < 4; ++f) {
            const GTetrah* const neighbour = t->Neighbor[f];
            if ((neighbour && t->TableIndex > neighbour->TableIndex) || !isOpen(GTetFace(t, f))) continue;
            for (int r = 0; r < 3; ++r) {
                const GTetFace start(t, f, r);
                TetraVertex *const a = start.GetVertex(0), *const b = start.GetVertex(1);
                if (std::any_of(edges.begin(), edges.end(), [&](const TetraEdge& e) {
                        return (e.first == a && e.second == b) || (e.first == b && e.second == a);
                    }))
                    continue;
                GTetFace face = start;
                do {
                    face = GTetFace::OtherFaceOnEdgeInSameTetra(face.OppositeFace());
                } while (isOpen(face) && !(face == start));
                if (face == start) edges.push_back({a, b});
            }
        }
    return edges;
}

std::vector<TetraEdge> FindIntersectingEdges(GPolyVolum&, const std::array<const GTetFace*, 2>& faces) {
    TriToInsert triangle;
    triangle.vertices = {faces[0]->GetVertex(1), faces[0]->GetVertex(0), faces[1]->GetVertex(2)};
    MeshVertex a(triangle.vertices[0]->Position), b(triangle.vertices[1]->Position), c(triangle.vertices[2]->Position);
    const Triangle shape(&a, &b, &c);
    triangle.triangle = &shape;
    std::vector<GTetrah*> crossed;
    PolyVolumeTriangleInserter::FindIntersectingTetras(triangle, crossed);
    return FindContainedEdges(crossed);
}

bool HasContinuation(const TetraVertex* v, const FindSurface::CurrentExtraction& extraction) {
    const GEdge* const e = v->ExtractionBlock()->Edge;
    if (!extraction.incomingFace || !extraction.outgoingFace || !e) return true;
    const TetraVertex *const next = e->Next()->Vertex, *const previous = e->Prev()->Vertex;
    const std::vector<GTetrah*>& tetras = *GetTetrasAroundVertex(v);
    if (extraction.GetFaces(next, v).empty() && !HasFreeFace(tetras, v, next)) return false;
    return !extraction.GetFaces(v, previous).empty() || HasFreeFace(tetras, previous, v);
}

void TranferInfo(const GTetNeighb& n) {
    if (!n.B.Tetrah) return;
    const GTetFace now = n.B.OppositeFace();
    if (!now.Tetrah) return;
    // The other bits belong to the tetrahedron or the link.
    constexpr int ofFace = GTetInfo::Visited | GTetInfo::Excluded | GTetInfo::Covered | GTetInfo::Forced;
    std::uint8_t& byte = now.Tetrah->Info[now.Face].Byte;
    byte = std::uint8_t((byte & ~ofFace) | (n.A.Tetrah->Info[n.A.Face].Byte & ofFace));
    GContTri* const triangle = n.A.Tetrah->GetContTri(n.A.Face);
    now.Tetrah->SetContTri(now.Face, triangle);
    if (triangle) {
        triangle->Tetrah = now.Tetrah;
        triangle->Face = now.Face;
    }
}

PolyVolumeTriangleInserter::Configuration RemoveEdge(TetraVertex* a, TetraVertex* b,
                                                     PolyVolumeTriangleInserter& inserter) {
    const std::vector<GTetrah*> around = inserter.crossedTetras = TetrasAroundEdge(a, b);
    PolyVolumeTriangleInserter::Configuration cfg;
    for (GTetrah* t : around)
        for (const TetraVertex* end : {a, b})
            cfg.front.emplace_back(t, int(GTetrah::GetTriOppositeToVertex(t->FindVertexIndex(end))), true);
    TriangleInsertionHelpers::FillVertexTable(around, inserter.vertexTable);
    std::stable_partition(cfg.front.begin(), cfg.front.end(),
                          [&](const GTetNeighb& pair) { return !TriangleInsertionHelpers::HasVertex(pair.A, a); });
    inserter.edgesToAvoid.emplace_back(a, b);
    const std::vector<GTetNeighb> links = inserter.cutLinks = cfg.front;
    for (const GTetNeighb& pair : links) pair.UnLink();

    inserter.InsertTriangle(cfg);
    if (cfg.failed) {
        inserter.UndoInsertion();
        return cfg;
    }
    for (const GTetNeighb& pair : links) TranferInfo(pair);
    for (GTetrah* t : around)
        for (TetraVertex* v : t->Vertex)
            if (BlocInfoExtrSfr1* const record = v->ExtractionBlock()) {
                record->ClearListAround();
                if (record->Around) std::erase(record->Around->Tetras, t);
                if (record->Tetrah == t) record->Tetrah = nullptr;
            }
    for (GTetrah* t : cfg.createdTetras)  // no surface goes to the corners of the enclosing box
        for (unsigned i = 0; i < 4; ++i)
            for (unsigned f = 0; t->Vertex[i]->GetAttribInternal() && f < 4; ++f)
                if (f != GTetrah::GetTriOppositeToVertex(i)) t->Info[f].Set(GTetInfo::Excluded);
    for (GTetrah* t : cfg.createdTetras)
        for (TetraVertex* v : t->Vertex) {
            v->Tetrah = t;
            BlocInfoExtrSfr1* const record = v->ExtractionBlock();
            if (!record) continue;
            if (record->Around && !record->Around->Tetras.empty()) record->Around->Tetras.push_back(t);
            if (!record->Tetrah || record->Tetrah->SquareRadius > t->SquareRadius) record->Tetrah = t;
        }
    return cfg;
}

void RemoveEdges(TetraVertex* v, GPolyVolum& volume) {
    std::vector<const TetraVertex*> onSurface = {v};
    if (const GEdge* const edge = v->ExtractionBlock()->Edge)
        edge->TurnAround([&](const GEdge& e) { onSurface.push_back(e.Next()->Vertex); });
    std::vector<TetraVertex*> others;
    TriangleInsertionHelpers::FillVertexTable(*GetTetrasAroundVertex(v), others);
    for (TetraVertex* w : others) {
        if (std::find(onSurface.begin(), onSurface.end(), w) != onSurface.end()) continue;
        PolyVolumeTriangleInserter inserter(volume);
        RemoveEdge(v, w, inserter);
        inserter.CleanUpCrossedFaces();
    }
}

}  // namespace kyl::Algo::Reconstruction::Tetrahedrisation
