// The surface that is drawn out of a tetrahedrization grows by the faces of tetrahedra, vertex by vertex. A face that
// is taken rules out its other side. Each new triangle updates what its corners know of the surface around them, and
// they are then looked at again.
#include "kyl/data/surface/volume/GPolyCont.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/SubMesh.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/TriangleMap.h"
#include "kyl/data/surface/volume/TSurfaceExtractor.h"
#include "kyl/math/geometry/Circles.h"

namespace kyl::Data::Surface {

using namespace FindSurface_internal;
using Primitive::GContElmChn;
using Primitive::GContHole;
using Primitive::GTetInfo;

GPolyCont::GPolyCont() = default;
GPolyCont::~GPolyCont() { Triangles.DeleteAll(); }

int GPolyCont::BuildTrianglesAroundVertex(TetraVertex* v, SeedSet& seeds, const std::vector<GTetFace*>& faces) {
    if (faces.empty()) return 0;
    std::vector<std::pair<const GContTri*, GTetFace*>> added;
    for (GTetFace* const face : faces) {
        GTetrah* const t = face->Tetrah;
        const int f = face->Face;
        if (t->GetContTri(f)) continue;
        GContTri* const triangle = GContTri::New(*face, *this);
        if (!triangle) break;
        added.emplace_back(triangle, face);
        t->SetContTri(f, triangle);
        t->Info[f].Set(GTetInfo::Covered);
        if (t->Neighbor[f]) t->Neighbor[f]->Info[t->Info[f].GetMatch()].Set(GTetInfo::Excluded);
    }

    for (const auto& [triangle, face] : added) {
        const double radius = std::sqrt(Math::Extraction::Circle3Points3D(
            triangle->GetVertex(0)->Position, triangle->GetVertex(1)->Position, triangle->GetVertex(2)->Position));
        for (unsigned i = 0; i < 3; ++i) {
            TetraVertex* const w = triangle->GetVertex(i);
            BlocInfoExtrSfr1& block = Block(w);
            const int count = block.TriangleCount++;
            block.MeanRadius = (block.MeanRadius * count + radius) / (count + 1);
            if (block.IsInsideMesh()) {
                block.Clear();
                continue;
            }
            block.GetAround().SolidAngle.Insert(face->GetNormal());
            if (w == v) continue;
            block.ClearListAround();
            block.FanQuality = Requeued;
            seeds.insert(w);
        }
    }
    return Block(v).HoleCount == 0 ? Growth::Closed : added.empty() ? Growth::None : Growth::GapLeft;
}

// ---- From a mesh ----

void GPolyCont::BuildFrom(GPolyVolum& source, GPolyhedron& mesh, bool sort) {
    SubMesh all(mesh);
    BuildFrom(source, all, sort);
}

void GPolyCont::BuildFrom(GPolyVolum& source, SubMesh& mesh, bool sort) {
    if (sort)
        source.InitTables(1e38);
    else
        source.InitTablesNoSort();

    const unsigned isWaiting = Triangle::SearchNumInit();
    for (Triangle* const t : mesh.GetTriangles()) t->SearchNumber = isWaiting;
    const unsigned isDone = Triangle::SearchNumInit();
    std::vector<Triangle*> stack;
    for (Triangle* const start : mesh.GetTriangles()) {
        stack.push_back(start);
        while (!stack.empty()) {
            Triangle* const t = stack.back();
            stack.pop_back();
            if (t->SearchNumber == isDone) continue;
            t->SearchNumber = isDone;
            GTetFace face = source.FindTriangle(*t);
            if (!face.Tetrah || !Algo::Reconstruction::FindSurface::NoNonManifold::CheckAllFree(&face)) continue;
            SeedSet unused;
            BuildTrianglesAroundVertex(face.GetVertex(0), unused, {&face});
            for (Triangle* const neighbour : t->Neighbor)
                if (neighbour && neighbour->SearchNumber == isWaiting) stack.push_back(neighbour);
        }
    }
}

// ---- Questions ----

std::vector<GContHole> GPolyCont::GetHoleTable() const {
    std::vector<GContHole> holes;
    std::unordered_set<const GEdge*> known;
    for (GContTri* const t : Triangles) {
        for (unsigned i = 0; i < 3; ++i) {
            GEdge* const twin = t->GetElm(i)->Twin;
            if (!twin || twin->IsTriangleEdge() || known.contains(twin)) continue;
            auto* const first = static_cast<GContElmChn*>(twin);
            for (const GContElmChn* e = first; known.insert(e).second;) e = e->Next();
            holes.emplace_back(first);
        }
    }
    std::stable_sort(holes.begin(), holes.end(),
                     [](const GContHole& a, const GContHole& b) { return a.GetNumber() < b.GetNumber(); });
    return holes;
}

bool GPolyCont::CheckAllPointsManifold() const {
    std::unordered_map<const TetraVertex*, int> triangleCounts, holeCounts;
    for (const GContTri* const t : Triangles)
        for (unsigned i = 0; i < 3; ++i) ++triangleCounts[t->GetVertex(i)];

    // One round from any edge of a vertex meets all its triangles, each once.
    std::unordered_set<const TetraVertex*> isChecked;
    std::unordered_set<const GContTri*> met;
    for (const GContTri* const t : Triangles) {
        for (unsigned i = 0; i < 3; ++i) {
            const GEdge* const start = t->GetElm(i);
            if (!isChecked.insert(start->Vertex).second) continue;
            met.clear();
            const GEdge* e = start;
            do {
                if (e->Vertex != start->Vertex || !e->Twin || e->Twin->Twin != e) return false;
                if (e->IsTriangleEdge() && !met.insert(e->GetParentTriangle()).second) return false;
                e = e->Twin->Next();
            } while (e && e != start);
            if (!e || static_cast<int>(met.size()) != triangleCounts[start->Vertex]) return false;
        }
    }

    for (const GContHole& hole : GetHoleTable()) {
        const GEdge* e = hole.GetFirst();
        for (int i = 0; i < hole.GetNumber(); ++i, e = e->Next()) ++holeCounts[e->Vertex];
    }
    return std::all_of(holeCounts.begin(), holeCounts.end(), [](const auto& entry) {
        int count = 0;
        const GEdge* const edge = TetraVertex::GetEdge(entry.first, count);
        return edge && edge->Vertex == entry.first && count == entry.second;
    });
}

}  // namespace kyl::Data::Surface
