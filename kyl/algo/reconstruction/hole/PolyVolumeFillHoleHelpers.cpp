// To fill holes that touch each other, the triangles around them are forced into a tetrahedrization of their vertices,
// edges first. The surface that fills the holes then grows out of these triangles, along faces of the tetrahedra.
#include "kyl/algo/reconstruction/hole/PolyVolumeFillHoleHelpers.h"

#include <algorithm>
#include <optional>
#include <unordered_set>

#include "kyl/algo/reconstruction/constraint/PolyVolumeEdgeInserter.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/PolyVolumeTriangleInserter.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction::PolyVolumeFillHoleHelpers {

using namespace Data::Primitive;

namespace {

using ExitCode = RetrieveHoleBorderMesh::ExitCode;

Result<SubMesh, ExitCode> CollectFans(const RetrieveHoleBorderMesh::Input& iParam) {
    if (!iParam.Holes || iParam.Holes->empty()) return {{}, ExitCode::EmptyHoles};
    if (std::ranges::any_of(*iParam.Holes, &MeshHole::IsEmpty)) return {{}, ExitCode::EmptyHole};

    SubMesh border;
    // The fans of neighbouring vertices overlap: a triangle with an edge on a hole turns up at
    // both ends of it. Only the first visit adds it.
    std::unordered_set<const Triangle*> listed;
    const auto add = [&](Triangle& t, int) {
        if (listed.insert(&t).second) border.AddTriangle(&t, false);
    };
    for (const MeshHole* const hole : *iParam.Holes)
        hole->ForEachCell([&](const KylContTriExtCell& cell) {
            // Where holes touch, the vertex has several fans, and knows only one of them.
            for (const Triangle* const start : {cell.BorderVertex->TriUsing, cell.BorderTriangle})
                WalkFan(start, cell.BorderVertex, add, true);
        });
    if (listed.empty()) return {{}, ExitCode::EmptyBorderMesh};
    return {std::move(border), ExitCode::Success};
}

// Whether a tetrahedron around one vertex has another one, too. Unknown after too many.
std::optional<bool> LooksForEdge(const TetraVertex* from, const TetraVertex* to, std::size_t most) {
    // The search spreads from tetrahedron to tetrahedron around the first vertex. Its marks lie in
    // the tetrahedra themselves, so they are taken away again at the end, also after an early one;
    // a mark left behind would hide a tetrahedron from the next search.
    constexpr auto Walked = GTetInfo::Walked;
    if (!from->Tetrah) return false;
    std::vector<GTetrah*> around{from->Tetrah};
    from->Tetrah->Info[0].Set(Walked);
    std::optional<bool> isThere = false;
    for (std::size_t i = 0; i < around.size(); ++i) {
        if (around[i]->FindVertexIndex(to) != GTetrah::NoVertex) isThere = true;
        // With a limit of 64, the 65th tetrahedron makes the answer unknown, whether or not it has
        // the other vertex. An empty optional differs from false, so the next line ends the loop
        // for it as for true.
        if (i == most) isThere.reset();
        if (isThere != false) break;
        // The face opposite to the vertex leads away from it. The other three have it as a corner,
        // so the tetrahedra behind them are around it, too.
        const int away = int(GTetrah::GetTriOppositeToVertex(around[i]->FindVertexIndex(from)));
        for (int f = 0; f < 4; ++f) {
            GTetrah* const next = around[i]->Neighbor[f];
            if (f == away || !next || next->Info[0].Has(Walked)) continue;
            next->Info[0].Set(Walked);
            around.push_back(next);
        }
    }
    for (GTetrah* const t : around) t->Info[0].Set(Walked, false);
    return isThere;
}

}  // namespace

Result<SubMesh, ExitCode> RetrieveHoleBorderMesh::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::ExceptionOccurred, CollectFans, iParam);
}

bool InitFromMesh(PolyVolumeTriangleInserter& inserter, GPolyVolum& tetrahedrization, GPolyCont& container,
                  SubMesh& subMesh, bool sortTables, Thermometer* progress) {
    // A vertex counts 2, a triangle 1 in the pass for edges and 1 in the pass for triangles. 100
    // vertices and 200 triangles make 200 + 200 + 200 = 600.
    General::ThermProgress steps(progress, 2.0 * double(subMesh.GetVertices().size() + subMesh.GetTriangles().size()));
    for (MeshVertex* const v : subMesh.GetVertices()) {
        steps.Progress(2.0, ProgressMode::Increment);
        inserter.AddVertex(v);
    }
    // A triangle is much easier to force when its edges are there.
    PolyVolumeEdgeInserter edges(tetrahedrization, true);
    for (const Triangle* const t : subMesh.GetTriangles()) {
        steps.Progress(1.0, ProgressMode::Increment);
        for (int k = 0; k < 3; ++k) {
            TetraVertex* const a = inserter.FindVertex(t->Vertex[k]);
            TetraVertex* const b = inserter.FindVertex(t->Vertex[NextCorner(k)]);
            // Corners that have no vertex, share one or belong to no tetrahedron give no edge to
            // force. The outcome isn't looked at here, as the next pass tries the triangle in
            // either case.
            if (a && b && a != b && a->Tetrah && b->Tetrah) edges.InsertSuccesiveEdge({a, b});
        }
    }
    std::vector<const Triangle*> forced, refused;
    for (const Triangle* const t : subMesh.GetTriangles()) {
        (inserter.InsertTriangle(t) ? forced : refused).push_back(t);
        steps.Progress(1.0, ProgressMode::Increment);
    }
    container.triangleMap = std::make_unique<TriangleMap>(std::move(inserter.triangleMap));
    TriangleMap& map = *container.triangleMap;
    map.triangles = std::move(refused);
    if (DebugTool::Dump().IsActivated()) DebugTool::Dump().Mesh("SubMesh", subMesh.ToMesh());

    container.BuildFrom(tetrahedrization, subMesh, sortTables);
    if (sortTables) {  // the map knows vertices by their positions in the table
        // Sorting gives the vertices new positions, so entries made before it would stand under
        // the wrong ones. They are made again from the forced triangles; the refused ones are
        // plain pointers into the mesh and can stay.
        map.trianglesByVertices.clear();
        map.trianglesByEdge.clear();
        for (const Triangle* const t : forced) {
            const auto corner = [&](int i) { return inserter.FindVertex(t->Vertex[i]); };
            map.AddTriangle({t, {corner(0), corner(1), corner(2)}});
        }
    }
    return !container.Triangles.empty();
}

HoleVertices GetTetraVerticesLyingOnHole(const GPolyVolum& tetrahedrization, const GPolyCont& container,
                                         const std::vector<const MeshHole*>& holes) {
    const std::vector<const Triangle*>& list = container.triangleMap->triangles;
    const std::unordered_set<const Triangle*> refused(list.begin(), list.end());
    std::vector<const MeshVertex*> onHoles, behind;
    for (const MeshHole* const hole : holes)
        hole->ForEachCell([&](const KylContTriExtCell& cell) {
            onHoles.push_back(cell.BorderVertex);
            if (!refused.contains(cell.BorderTriangle)) return;
            // When a refused triangle has the corners a, b and c, and its edge from a to b is on
            // the hole, the vertices of this cell and the next rule out a and b, and c is kept.
            for (const MeshVertex* const v : cell.BorderTriangle->Vertex)
                if (v != cell.BorderVertex && v != cell.Next->BorderVertex) behind.push_back(v);
        });
    // Each list is converted by itself, and one missing vertex empties it. The second is also
    // empty when no triangle on the holes was refused.
    return {ConvertFromMeshVertexToTetraVertex(onHoles, tetrahedrization),
            ConvertFromMeshVertexToTetraVertex(behind, tetrahedrization)};
}

std::vector<TetraVertex*> ConvertFromMeshVertexToTetraVertex(const std::vector<const MeshVertex*>& meshVertices,
                                                             const GPolyVolum& tetrahedrization) {
    std::vector<TetraVertex*> vertices;
    for (const MeshVertex* const v : meshVertices)
        if (!vertices.emplace_back(tetrahedrization.PointToVertex(v->Position))) return {};
    return vertices;
}

bool EdgeExistsInTetrahedrization(const std::pair<TetraVertex*, TetraVertex*>& edge,
                                  const GPolyVolum& tetrahedrization) {
    // Vertices that aren't in this volume are turned away before their tetrahedra are looked at.
    // If the first has 5000 of them and the second 20, the first search gives up at 64 unless it
    // meets the edge before, and the second one settles it. When both give up, the limit goes on
    // to 256, 1024 and so forth.
    if (!tetrahedrization.Vertices.IsPresent(edge.first) || !tetrahedrization.Vertices.IsPresent(edge.second))
        return false;
    // The vertex with fewer tetrahedra answers: the other one may have thousands.
    for (std::size_t most = 64;; most *= 4)
        for (const auto& [from, to] : {edge, std::pair(edge.second, edge.first)})
            if (const std::optional<bool> isThere = LooksForEdge(from, to, most)) return *isThere;
}

bool TriangleExistsInTetrahedrization(const Triangle& triangle, const GPolyVolum& tetrahedrization, GTetFace* face) {
    const std::vector<TetraVertex*> corners =
        ConvertFromMeshVertexToTetraVertex({triangle.Vertex, triangle.Vertex + 3}, tetrahedrization);
    if (corners.empty()) return false;
    std::vector<GTetrah*> around;
    GTetrah::TetrasAroundEdge(corners[0], corners[1], around);
    for (GTetrah* const t : around) {
        if (t->FindVertexIndex(corners[2]) == GTetrah::NoVertex) continue;
        if (!face) return true;
        // The apex is the one vertex that is no corner of the triangle. With the vertices (c2, c0,
        // x, c1) it is number 2, and the face opposite to it is the triangle.
        unsigned apex = 0;
        while (std::ranges::count(corners, t->Vertex[apex])) ++apex;
        *face = GTetFace(t, int(GTetrah::GetTriOppositeToVertex(apex)));
        // An inner face belongs to two tetrahedra and can be seen from either. A negative product
        // means that the one found first faces against the triangle, so the other side is taken.
        if (Dot(face->GetNormal(), triangle.GetNormal(0)) < 0.0) *face = face->OppositeFace();
        return true;
    }
    return false;
}

bool CheckInvertedTrianglesOnBorder(const Mesh& mesh) {
    constexpr double folded = -0.5;  // the cosine of 120 degrees
    for (const Triangle* const t : mesh.GetTriangles()) {
        // A triangle with three neighbours is passed over, but is still compared when it is the
        // neighbour of one on the border. A fold between two inner triangles doesn't count.
        if (t->Neighbor[0] && t->Neighbor[1] && t->Neighbor[2]) continue;
        for (const Triangle* const neighbour : t->Neighbor)
            if (neighbour && Dot(t->GetNormal(1), neighbour->GetNormal(1)) < folded) return false;
    }
    return true;
}

void DumpTetrahedrization(const GPolyVolum& tetrahedrization, const std::vector<TetraVertex*>* vertices) {
    if (!DebugTool::Dump().IsActivated()) return;
    std::unordered_set<const TetraVertex*> wanted;
    if (vertices) wanted.insert(vertices->begin(), vertices->end());
    std::vector<GTetNeighb> faces;
    for (GTetrah* const t : tetrahedrization.Tetras)
        for (int f = 0; f < 4; ++f) {
            // An inner face is listed twice, once from each of its tetrahedra. An empty list of
            // vertices, unlike null, gives no faces.
            const auto isWanted = [&](int k) { return !vertices || wanted.contains(t->GetVertex2(f, k)); };
            if (isWanted(0) && isWanted(1) && isWanted(2)) faces.emplace_back(t, f, true);
        }
    Data::Surface::FindSurface_internal::SaveToFile(faces, "Tetrahedrization");
}

}  // namespace kyl::Algo::Reconstruction::PolyVolumeFillHoleHelpers
