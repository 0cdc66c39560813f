// Near the sides of its box a mesh is unreliable, since points beyond them were missing: that is cropped. What is left
// of an overlap is one margin wide, and both meshes have the same vertices there. These twins tell whether two pieces
// face the same way, and which triangles are there twice.
//
// Overlaps are a small part of the meshes. One pass picks them out, which is much cheaper than search octrees.
#include "kyl/algo/reconstruction/parallel/ResolveOverlap.h"

#include <array>
#include <cassert>
#include <cmath>
#include <map>
#include <string>

#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/parallel/ResolveOverlap_internal.h"
#include "kyl/algo/toolbox/BBoxToolbox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal {

using namespace Multithread;
using Data::Primitive::NextCorner;
using Data::Primitive::TriangleFanCursor;
using Data::Primitive::WalkFan;
using Data::Surface::MeshEdit;
using Math::Utility::s_AbsoluteAccuracy;

// ---- Helpers

namespace {

// Along a unit vector that is square to no row of a grid, so that few vertices are equally high.
double HeightOf(const GPointDouble& p) { return 0.4382 * p.x + 0.5711 * p.y + 0.6941 * p.z; }

template <class Body>
void ForEachMesh(const std::vector<Mesh>& meshes, const Body& body, Thermometer* progress = nullptr) {
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, meshes.size(), 1), body, progress);
}

bool IsIn(const GBBox& box, const MeshVertex* v) { return box.Contains(GBBox(v->Position, v->Position)); }

}  // namespace

VertexFinder::VertexFinder(const std::vector<MeshVertex*>& vertices) {
    for (MeshVertex* const v : vertices) m_ByHeight.emplace_back(HeightOf(v->Position), v);
    std::ranges::sort(m_ByHeight);
}

MeshVertex* VertexFinder::Find(const GPointDouble& p) const {
    const double height = HeightOf(p);
    MeshVertex* found = nullptr;
    auto at =
        std::ranges::partition_point(m_ByHeight, [&](const auto& e) { return e.first < height - s_AbsoluteAccuracy; });
    for (; at != m_ByHeight.end() && at->first <= height + s_AbsoluteAccuracy; ++at) {
        MeshVertex* const v = at->second;
        if ((v->Position - p).SquareLength() > Math::Utility::s_AbsoluteAccuracySquare) continue;
        if (!found || v->TableIndex < found->TableIndex) found = v;
    }
    return found;
}

std::vector<Triangle*> TrianglesWhere(const MeshCore& mesh, const std::function<bool(const Triangle&)>& condition) {
    std::vector<std::uint8_t> holds(mesh.Triangles.size());
    TBBHelper::ParallelForEach(Indices(holds), [&](std::size_t i) { holds[i] = condition(*mesh.Triangles[i]); });
    std::vector<Triangle*> found;
    for (std::size_t i = 0; i < holds.size(); ++i)
        if (holds[i]) found.push_back(mesh.Triangles[i]);
    return found;
}

// A walk around a vertex would miss a second fan there. So the triangles that stay are all asked for their corners.
void RemoveTrianglesAndUpdateRelevantTriUsing(const std::vector<Triangle*>& triangles, Mesh& mesh) {
    if (triangles.empty()) return;
    MeshCore& polyhedron = CoreOf(mesh);
    const MeshEdit edit(polyhedron);
    std::vector<MeshVertex*> corners;
    for (Triangle* const t : triangles) {
        corners.insert(corners.end(), t->Vertex, t->Vertex + 3);
        polyhedron.RemoveTriAndDel(t);
    }
    SortByIndexAndUnique(corners);
    std::vector<bool> isCorner(polyhedron.Vertices.size());
    for (MeshVertex* const v : corners) {
        v->TriUsing = nullptr;
        isCorner[v->TableIndex] = true;
    }
    TBBHelper::ParallelForEach(TBBHelper::MakeBlockedRange(polyhedron.Triangles), [&](Triangle* t) {
        for (MeshVertex* const v : t->Vertex)
            if (isCorner[v->TableIndex]) Data::Surface::OfferTriUsing(*v, t);
    });
    for (MeshVertex* const v : corners)
        if (!v->TriUsing) polyhedron.DeleteVertex(v);
}

// ---- Overlaps

namespace {

// Whose vertices may have twins in which earlier mesh.
class Overlaps {
public:
    Overlaps(const std::vector<GBBox>& boxes, const std::vector<Mesh>& meshes)
        : m_Boxes(boxes), m_Neighbors(meshes.size()), m_Vertices(meshes.size()), m_Finders(meshes.size()) {
        for (GBBox& box : m_Boxes) box.ApplyFactor(1.0 + s_AbsoluteAccuracy);
        ForEachMesh(meshes, [&](std::size_t i) {
            for (std::size_t j = 0; j < meshes.size(); ++j)
                if (j != i && BBoxToolbox::GetIntersection(boxes[i], boxes[j])) m_Neighbors[i].push_back(j);
            for (MeshVertex* const v : CoreOf(meshes[i]).Vertices) {
                const auto holdsVertex = [&](std::size_t j) { return IsIn(m_Boxes[j], v); };
                if (v->TriUsing && std::ranges::any_of(m_Neighbors[i], holdsVertex)) m_Vertices[i].push_back(v);
            }
            m_Finders[i] = VertexFinder(m_Vertices[i]);
        });
    }

    // Calls visit(j, v, twin) for each vertex v of mesh i that an earlier mesh j has too, by ascending j.
    template <class Visit>
    void ForEachTwin(std::size_t i, const Visit& visit) const {
        assert(std::ranges::is_sorted(m_Neighbors[i]));
        for (const std::size_t j : m_Neighbors[i]) {
            if (j > i) break;
            for (const MeshVertex* const v : m_Vertices[i])
                if (const MeshVertex* const twin = IsIn(m_Boxes[j], v) ? m_Finders[j].Find(v->Position) : nullptr)
                    visit(j, *v, *twin);
        }
    }

private:
    std::vector<GBBox> m_Boxes;
    std::vector<std::vector<std::size_t>> m_Neighbors;  // the meshes whose boxes overlap that of each
    std::vector<std::vector<MeshVertex*>> m_Vertices;   // of each mesh in those boxes
    std::vector<VertexFinder> m_Finders;                // of these
};

// ---- Orientation

// The parts of one mesh that hang together by edges.
struct Pieces {
    std::vector<std::uint32_t> OfTriangle;  // by its table index
    std::vector<std::int64_t> Sizes;        // in triangles
    std::uint32_t First = 0;                // the number of piece 0 among those of all meshes

    std::uint32_t Of(const Triangle& t) const { return First + OfTriangle[t.TableIndex]; }
};

Pieces NumberPieces(const MeshCore& mesh) {
    Pieces pieces{std::vector<std::uint32_t>(mesh.Triangles.size()), {}};
    std::vector<bool> isReached(mesh.Triangles.size());
    for (Triangle* const seed : mesh.Triangles) {
        if (isReached[seed->TableIndex]) continue;
        pieces.Sizes.push_back(0);
        Data::Surface::VisitFlooded(*seed, Data::Surface::AcrossAnyEdge, isReached, [&](const Triangle& t) {
            pieces.OfTriangle[t.TableIndex] = std::uint32_t(pieces.Sizes.size() - 1);
            ++pieces.Sizes.back();
        });
    }
    return pieces;
}

// For two pieces, the sum of the cosines between their normals at twins: above 0 when they face the same way.
using Agreement = std::pair<std::pair<std::uint32_t, std::uint32_t>, double>;

// Kruskal's spanning forest, the clearest agreement first, so that a few doubtful ones can't turn large pieces against
// each other. Element 2 p stands for piece p as it is and 2 p + 1 for it turned over; a set holds what goes together.
std::vector<bool> ChooseTurns(std::vector<Agreement> agreements, const std::vector<std::int64_t>& sizes) {
    std::ranges::stable_sort(agreements, std::greater(), [](const Agreement& a) { return std::abs(a.second); });
    Collection::DisjointSets sides(std::uint32_t(2 * sizes.size()));
    for (const auto& [pieces, sum] : agreements) {
        const std::uint32_t a = 2 * pieces.first, b = 2 * pieces.second + (sum < 0.0);
        if (sides.find(a) == sides.find(b ^ 1)) continue;
        sides.unite_lock_free(a, b);
        sides.unite_lock_free(a ^ 1, b ^ 1);
    }
    std::vector<std::int64_t> unturned(sides.size());  // triangles, by the roots of the sets
    for (std::uint32_t p = 0; p < sizes.size(); ++p) unturned[sides.find(2 * p)] += sizes[p];
    std::vector<bool> turns(sizes.size());
    for (std::uint32_t p = 0; p < sizes.size(); ++p) {
        const std::uint32_t kept = sides.find(2 * p), turned = sides.find(2 * p + 1);
        turns[p] = unturned[kept] != unturned[turned] ? unturned[kept] < unturned[turned] : kept > turned;
    }
    return turns;
}

void OrientAlike(const Overlaps& overlaps, std::vector<Mesh>& meshes) {
    std::vector<Pieces> pieces(meshes.size());
    ForEachMesh(meshes, [&](std::size_t i) { pieces[i] = NumberPieces(CoreOf(meshes[i])); });
    std::vector<std::int64_t> sizes;
    for (Pieces& ofMesh : pieces) {
        ofMesh.First = std::uint32_t(sizes.size());
        sizes.insert(sizes.end(), ofMesh.Sizes.begin(), ofMesh.Sizes.end());
    }

    std::vector<std::map<Agreement::first_type, double>> sums(meshes.size());
    ForEachMesh(meshes, [&](std::size_t i) {
        overlaps.ForEachTwin(i, [&](std::size_t j, const MeshVertex& v, const MeshVertex& twin) {
            sums[i][{pieces[i].Of(*v.TriUsing), pieces[j].Of(*twin.TriUsing)}] +=
                Dot(Details::NormalAround(v), Details::NormalAround(twin));
        });
    });
    std::vector<Agreement> agreements;
    for (const auto& ofMesh : sums) agreements.insert(agreements.end(), ofMesh.begin(), ofMesh.end());

    const std::vector<bool> turns = ChooseTurns(std::move(agreements), sizes);
    ForEachMesh(meshes, [&](std::size_t i) {
        using Part = Triangle::InvertPart;
        for (Triangle* const t : CoreOf(meshes[i]).Triangles)
            if (turns[pieces[i].Of(*t)]) t->Invert(Part::Normal | Part::CornerNormals);
    });
}

// ---- Duplicates

// From the twins of a triangle's corners in an earlier mesh; null where there is none.
bool IsCovered(const std::array<const MeshVertex*, 3>& twins) {
    if (twins[0] && twins[1] && twins[2]) return true;
    for (int k = 0; k < 3; ++k) {
        if (!twins[k]) continue;
        const MeshVertex* const next = twins[NextCorner(k)];
        const auto hasInnerEdge = [&](const Triangle& t, int) {
            const int edge = next ? t.GetEdge(twins[k], next) : -1;
            return edge >= 0 && t.Neighbor[edge];
        };
        // The walk ends inside at such an edge, or when the fan is closed.
        if (WalkFan(twins[k]->TriUsing, twins[k], hasInnerEdge) == TriangleFanCursor::State::Inside) return true;
    }
    return false;
}

std::vector<Triangle*> FindDuplicates(const Overlaps& overlaps, std::size_t i, const MeshCore& mesh) {
    std::map<std::size_t, std::vector<std::pair<std::uint32_t, const MeshVertex*>>> twinsByMesh;
    std::vector<bool> hasTwin(mesh.Vertices.size());
    overlaps.ForEachTwin(i, [&](std::size_t j, const MeshVertex& v, const MeshVertex& twin) {
        twinsByMesh[j].emplace_back(v.TableIndex, &twin);
        hasTwin[v.TableIndex] = true;
    });
    const std::vector<Triangle*> candidates = TrianglesWhere(mesh, [&](const Triangle& t) {
        return std::ranges::any_of(t.Vertex, [&](const MeshVertex* v) { return bool(hasTwin[v->TableIndex]); });
    });

    std::vector<Triangle*> duplicates;
    std::vector<const MeshVertex*> twinOf(mesh.Vertices.size());
    for (const auto& [j, twins] : twinsByMesh) {
        for (const auto& [index, twin] : twins) twinOf[index] = twin;
        for (Triangle* const t : candidates) {
            const auto twin = [&](int k) { return twinOf[t->Vertex[k]->TableIndex]; };
            if (IsCovered({twin(0), twin(1), twin(2)})) duplicates.push_back(t);
        }
        for (const auto& [index, twin] : twins) twinOf[index] = nullptr;
    }
    SortByIndexAndUnique(duplicates);
    return duplicates;
}

void RemoveDuplicates(const Overlaps& overlaps, std::vector<Mesh>& meshes, Thermometer* gauge) {
    auto& log = DebugTool::DebugToolsManager::GetInstance().Log();
    for (std::size_t i = 0; i < meshes.size(); ++i) {
        DebugTool::Dump().Mesh("CleaningMesh_" + std::to_string(i), meshes[i]);
        for (std::size_t j = 0; j < i && !meshes[i].IsEmpty(); ++j)
            log.LogFormatted(Log::Verbosity::Detail, "Processing overlap between mesh {} and mesh {}", i, j);
    }
    // Nothing goes before all meshes have been compared.
    ProgressStages progress(gauge, {0.8, 0.2});
    std::vector<std::vector<Triangle*>> duplicates(meshes.size());
    ForEachMesh(
        meshes, [&](std::size_t i) { duplicates[i] = FindDuplicates(overlaps, i, CoreOf(meshes[i])); },
        progress.Next());
    ForEachMesh(
        meshes, [&](std::size_t i) { RemoveTrianglesAndUpdateRelevantTriUsing(duplicates[i], meshes[i]); },
        progress.Next());
}

void Crop(const GBBox& box, Mesh& mesh) {
    const auto sticksOut = [&](const Triangle& t) {
        return !IsIn(box, t.Vertex[0]) || !IsIn(box, t.Vertex[1]) || !IsIn(box, t.Vertex[2]);
    };
    RemoveTrianglesAndUpdateRelevantTriUsing(TrianglesWhere(CoreOf(mesh), sticksOut), mesh);
}

}  // namespace

void RemoveDuplicatedTriangles(const std::vector<GBBox>& boxes, std::vector<Mesh>& meshes, Thermometer* progress) {
    RemoveDuplicates(Overlaps(boxes, meshes), meshes, progress);
}

void ResolveOverlap(const std::vector<GBBox>& boxes, double margin, std::vector<Mesh>& meshes, Thermometer* gauge) {
    const GVector3 half = GVector3(margin, margin, margin) * 0.5;
    std::vector<GBBox> inner;
    for (const GBBox& box : boxes) inner.emplace_back(box.GetLowerPt() + half, box.GetUpperPt() - half);

    ProgressStages progress(gauge, {0.2, 0.8});
    ForEachMesh(
        meshes,
        [&](std::size_t k) {
            meshes[k].DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Cancel);
            Crop(inner[k], meshes[k]);
        },
        progress.Next());
    for (std::size_t k = 0; k < meshes.size() && DebugTool::Dump().IsActivated(); ++k) {
        DebugTool::Dump().Mesh("BBox_" + std::to_string(k), BBoxToolbox::CreateMeshFromBBox(inner[k]));
        DebugTool::Dump().Mesh("Mesh_" + std::to_string(k) + "_Inside", meshes[k]);
    }
    const Overlaps overlaps(inner, meshes);
    OrientAlike(overlaps, meshes);
    RemoveDuplicates(overlaps, meshes, progress.Next());
}

}  // namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal
