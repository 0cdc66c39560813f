// The closing surface is cut out of the contour, piece by piece. Each loop of a piece's border is then laid against the
// mesh: its edges should meet free edges there. One that meets an inner edge has grown in the place of a triangle that
// the tetrahedra refused, and that triangle goes. All is decided before the mesh is touched.
#include <algorithm>
#include <map>
#include <set>

#include "kyl/algo/reconstruction/hole/FillHoleVolumicStages.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/volume/TriangleMap.h"
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::Reconstruction::FillHoleVolumic_internal_helper {

using namespace Data::Primitive;
using namespace Data::Surface;

namespace {

// Whether a triangle has grown beside a forced one.
bool IsSeed(const TriangleMap& map, const GContTri& t) {
    bool isNew = false, touches = false;
    for (unsigned i = 0; i < 3; ++i) {
        TetraVertex *const a = t.GetVertex(i), *const b = t.GetVertex((i + 1) % 3);
        const bool along = map.FindEdge({a, b}), against = map.FindEdge({b, a});
        isNew |= !along;
        touches |= along != against;
    }
    return isNew && touches;
}

// Finds the vertices and edges of the mesh for those of the closing surface.
class Images {
public:
    Images(const MeshCore& filled, const SubMesh& border, const KnownVertices& known) {
        const auto keyOf = [](const MeshVertex* v) { return std::array{v->Position.x, v->Position.y, v->Position.z}; };
        std::map<std::array<double, 3>, MeshVertex*> byPlace;
        for (MeshVertex* const v : border.GetVertices()) byPlace.emplace(keyOf(v), v);
        for (const MeshVertex* const v : filled.Vertices) {
            if (const auto original = known.find(v); original != known.end()) {
                m_Vertices.push_back(original->second);
                continue;
            }
            const auto found = byPlace.find(keyOf(v));
            m_Vertices.push_back(found != byPlace.end() ? found->second : FindNear(border, v->Position));
        }
        for (Triangle* const t : border.GetTriangles())
            for (int i = 0; i < 3; ++i) m_BorderEdges.emplace(std::pair(t->Vertex[i], t->Vertex[NextCorner(i)]), t);
    }

    MeshVertex* Of(const MeshVertex* v) const { return m_Vertices[v->TableIndex]; }  // or null

    // The triangle of the mesh that runs from the image of one vertex to that of another, or null.
    Triangle* FindTriangleWithEdge(const MeshVertex* from, const MeshVertex* to) const {
        MeshVertex *const a = Of(from), *const b = Of(to);
        if (!a || !b) return nullptr;
        if (const auto found = m_BorderEdges.find({a, b}); found != m_BorderEdges.end()) return found->second;
        Triangle* found = nullptr;
        WalkFan(a->TriUsing, a, [&](Triangle& t, int corner) {
            if (corner >= 0 && t.Vertex[NextCorner(corner)] == b) found = &t;
        });
        return found;
    }

private:
    static MeshVertex* FindNear(const SubMesh& border, const GPointDouble& p) {
        for (MeshVertex* const v : border.GetVertices())
            if (v->Position.IsEqual(p)) return v;
        return nullptr;
    }

    std::vector<MeshVertex*> m_Vertices;
    std::map<std::pair<MeshVertex*, MeshVertex*>, Triangle*> m_BorderEdges;
};

struct Stitch {
    Triangle* ofMesh;
    int edge;  // of that triangle
    const Triangle* ofFilled;

    Triangle* Replaced() const { return ofMesh->Neighbor[edge]; }
};
struct Piece {
    std::vector<Stitch> Stitches;
    std::set<const Triangle*> Replaced;

    // Also those of which nothing would be left but a scrap: the tetrahedra may have refused several beside each other.
    void FindReplaced() {
        std::set<const Triangle*> stitched;
        std::vector<Triangle*> waiting;
        for (const Stitch& stitch : Stitches) {
            stitched.insert(stitch.ofMesh);
            if (stitch.Replaced()) waiting.push_back(stitch.Replaced());
        }
        const auto isReplaced = [&](Triangle* t) { return !t || Replaced.contains(t); };
        while (!waiting.empty()) {
            Triangle* const t = waiting.back();
            waiting.pop_back();
            if (!Replaced.insert(t).second) continue;
            for (Triangle* const n : t->Neighbor)
                if (n && !stitched.contains(n) && std::ranges::all_of(n->Neighbor, isReplaced)) waiting.push_back(n);
        }
    }
};
using Pieces = std::map<std::uint32_t, Piece>;  // by the SearchNumber of their triangles

std::vector<Stitch> CollectLoopLinks(const MeshHole& loop, const Images& images) {
    std::vector<Stitch> stitches;
    loop.ForEachCell([&](const KylContTriExtCell& cell) {
        const MeshVertex* const end = cell.Next->BorderVertex;
        if (Triangle* const t = images.FindTriangleWithEdge(end, cell.BorderVertex))
            stitches.push_back({t, t->FindVertexIndex(images.Of(end)), cell.BorderTriangle});
    });
    return stitches;
}

// A piece is kept when one of its loops fits. Its other loops then replace nothing, but where they run along free edges
// they are stitched too: else the mesh would have cracks without width there.
Pieces ChoosePieces(const std::vector<MeshHole>& loops, const Images& images, bool checkBorderMatch) {
    Pieces pieces;
    std::vector<Stitch> ofOtherLoops;
    for (const MeshHole& loop : loops) {
        const std::vector<Stitch> stitches = CollectLoopLinks(loop, images);
        const bool isWhole = stitches.size() == loop.Size();
        const bool fits = isWhole ? !std::ranges::all_of(stitches, &Stitch::Replaced) : !checkBorderMatch;
        for (const Stitch& stitch : stitches) {
            if (fits)
                pieces[stitch.ofFilled->SearchNumber].Stitches.push_back(stitch);
            else if (!stitch.Replaced())
                ofOtherLoops.push_back(stitch);
        }
    }
    for (const Stitch& stitch : ofOtherLoops)
        if (const auto kept = pieces.find(stitch.ofFilled->SearchNumber); kept != pieces.end())
            kept->second.Stitches.push_back(stitch);
    for (auto& [number, piece] : pieces) piece.FindReplaced();
    return pieces;
}

// Drops the pieces that have a vertex which the mesh lacks, or repeat an edge of, or cut, a triangle that stays.
void DropMisfits(const MeshCore& filled, Mesh& mesh, const Images& images, Pieces& pieces,
                 const Thermometer* onlyForStop) {
    for (const Triangle* const t : filled.Triangles) {
        ThrowIfStopped(onlyForStop);
        const auto piece = pieces.find(t->SearchNumber);
        if (piece == pieces.end()) continue;
        const auto goes = [&](const Triangle* old) { return piece->second.Replaced.contains(old); };
        bool fits = !CrossesMesh(*t, mesh, goes);
        for (int i = 0; i < 3 && fits; ++i) {
            const Triangle* const same = images.FindTriangleWithEdge(t->Vertex[i], t->Vertex[NextCorner(i)]);
            fits = images.Of(t->Vertex[i]) && (!same || goes(same));
        }
        if (!fits) pieces.erase(piece);
    }
}

}  // namespace

std::vector<GContTri*> FromSeed(const TriangleMap& map, GContTri* seed, std::vector<bool>& visited) {
    std::vector<GContTri*> piece, waiting = {seed};
    while (!waiting.empty()) {
        GContTri* const t = waiting.back();
        waiting.pop_back();
        if (visited[t->TableIndex]) continue;
        visited[t->TableIndex] = true;
        piece.push_back(t);
        for (unsigned i = 0; i < 3; ++i) {
            const GEdge* const twin = t->GetElm(i)->Twin;
            if (twin && twin->IsTriangleEdge() && !map.FindEdge({twin->Vertex, t->GetVertex(i)}))
                waiting.push_back(twin->GetParentTriangle());
        }
    }
    return piece;
}

Mesh FindFilledSurface(const GPolyCont& container) {
    Mesh filled;
    if (!container.triangleMap) return filled;
    std::vector<bool> visited(container.Triangles.size());
    for (GContTri* const t : container.Triangles)
        if (!visited[t->TableIndex] && IsSeed(*container.triangleMap, *t))
            GPolyCont::FillPolyFromTable(filled.Convert(), FromSeed(*container.triangleMap, t, visited));
    DebugTool::Dump().Mesh("closingSurf", filled);
    return filled;
}

std::vector<Triangle*> FuseOriginalAndFilled(Mesh& filled, SubMesh& border, Mesh& mesh, bool checkBorderMatch,
                                             const Thermometer* onlyForStop, const KnownVertices& known) {
    const MeshCore& surface = CoreOf(filled);
    const Images images(surface, border, known);
    const std::vector<MeshHole> loops = MeshHole_Helpers::ExtractAllHoles(filled, nullptr);
    surface.GetNumberOfPieces(true);
    Pieces pieces = ChoosePieces(loops, images, checkBorderMatch);
    DropMisfits(surface, mesh, images, pieces, onlyForStop);
    ThrowIfStopped(onlyForStop);

    std::vector<Triangle*> added, copies(surface.Triangles.size());
    std::vector<unsigned> replaced;
    {
        const MeshEdit edit(mesh.Convert(), {});
        for (const Triangle* const t : surface.Triangles) {
            if (!pieces.contains(t->SearchNumber)) continue;
            added.push_back(new Triangle(images.Of(t->Vertex[0]), images.Of(t->Vertex[1]), images.Of(t->Vertex[2])));
            CoreOf(mesh).InsertInTable(copies[t->TableIndex] = added.back());
        }
        for (const Triangle* const t : surface.Triangles)
            for (int i = 0; i < 3 && copies[t->TableIndex]; ++i)
                if (t->Neighbor[i]) copies[t->TableIndex]->Neighbor[i] = copies[t->Neighbor[i]->TableIndex];
        for (const auto& [number, piece] : pieces) {
            for (const Triangle* const old : piece.Replaced) replaced.push_back(old->TableIndex);
            for (const Stitch& stitch : piece.Stitches) {
                if (Triangle* const old = stitch.Replaced())
                    old->Neighbor[old->FindVertexIndex(stitch.ofMesh->Vertex[NextCorner(stitch.edge)])] = nullptr;
                stitch.ofMesh->SetNeighbor(stitch.edge, copies[stitch.ofFilled->TableIndex], true,
                                           Triangle::MarkTransfer::None);
            }
        }
    }
    std::ranges::sort(replaced);
    if (!replaced.empty()) mesh.DeleteTriangles(replaced);
    return added;
}

}  // namespace kyl::Algo::Reconstruction::FillHoleVolumic_internal_helper
