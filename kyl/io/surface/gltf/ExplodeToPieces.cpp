// Cutting the links along the seams lets the charts of the texture fall apart, each with vertices of its own. That
// leaves the seams within a chart, such as the one of a label around a bottle: there vertices are doubled by hand.
#include "kyl/io/surface/gltf/ExplodeToPieces.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <map>

#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/LargeArray.h"

namespace kyl::IO::Surface::Details {

using Data::ExtraData::TriangleUVCoords;
using Data::Primitive::NextCorner;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;

namespace {

using Pair = std::pair<float, float>;

Pair CoordinatesAt(const Triangle& t, int corner) {
    const auto* const all = t.ExtraData.GetExtraData(General::GetFactoryTypeId<TriangleUVCoords>());
    const auto uv = static_cast<const TriangleUVCoords*>(all)->GetCoords(static_cast<unsigned short>(corner));
    return {float(uv.x), float(uv.y)};
}

// Both triangles at an edge come to the same answer, so each clears its own link. False when a link is wrong.
bool CutAlongSeams(GPolyhedron& mesh) {
    std::atomic<bool> isConsistent = true;
    ParallelForEach(MakeBlockedRange(mesh.Triangles), [&](Triangle* t) {
        for (int k = 0; k < 3; ++k) {
            const Triangle* const n = t->Neighbor[k];
            if (!n) continue;
            const int from = n->FindVertexIndex(t->Vertex[k]), to = n->FindVertexIndex(t->Vertex[NextCorner(k)]);
            if (from < 0 || to < 0)
                isConsistent = false;
            else if (CoordinatesAt(*t, k) != CoordinatesAt(*n, from) ||
                     CoordinatesAt(*t, NextCorner(k)) != CoordinatesAt(*n, to))
                t->Neighbor[k] = nullptr;
        }
    });
    return isConsistent;
}

// A vertex keeps the first pair that is met at it, and gets a copy for each other one. Neighbours have the same pairs
// along their edge, so they go on sharing its vertices.
void GiveEachPairItsVertex(GPolyhedron& mesh) {
    const Data::Surface::MeshEdit edit(mesh);
    std::vector<std::optional<Pair>> firstPairs(mesh.Vertices.size());
    std::map<std::array<std::uint32_t, 3>, MeshVertex*> copies;  // by the vertex, and the bits of the pair
    const auto bitsOf = [](float x) { return std::bit_cast<std::uint32_t>(x == 0.0f ? 0.0f : x); };
    for (Triangle* const t : mesh.Triangles) {
        for (int k = 0; k < 3; ++k) {
            MeshVertex*& v = t->Vertex[k];
            const Pair pair = CoordinatesAt(*t, k);
            if (std::optional<Pair>& first = firstPairs[v->TableIndex]; !first) {
                first = pair;
                v->TriUsing = t;
            } else if (pair != *first) {
                MeshVertex*& copy = copies[{v->TableIndex, bitsOf(pair.first), bitsOf(pair.second)}];
                if (!copy) {
                    mesh.Vertices.RecordNewElm(copy = new MeshVertex(*v));
                    copy->TriUsing = t;
                }
                v = copy;
            }
        }
    }
}

// One piece, with nothing beside it. (The mesh would remember a count of its pieces, and files can tell.)
bool IsWhole(const GPolyhedron& mesh) {
    if (!mesh.Triangles.GetElm(0)) return false;
    std::vector<bool> isReached(mesh.Triangles.size());
    std::size_t count = 0;
    const auto isInMesh = [&](const Triangle& t, int edge) { return mesh.Triangles.IsPresent(t.Neighbor[edge]); };
    Data::Surface::VisitFlooded(*mesh.Triangles[0], isInMesh, isReached, [&count](const Triangle&) { ++count; });
    if (count != mesh.Triangles.size()) return false;

    LargeArray<std::uint8_t> isUsed(mesh.Vertices.size(), 0);
    ParallelForEach(MakeBlockedRange(mesh.Triangles), [&](const Triangle* t) {
        for (const MeshVertex* const v : t->Vertex)
            std::atomic_ref(isUsed[v->TableIndex]).store(1, std::memory_order_relaxed);
    });
    return std::ranges::find(isUsed, 0) == isUsed.end();
}

}  // namespace

std::vector<Mesh> ExplodeToPieces(const Mesh& mesh) {
    using Algo::Segmentation::MeshExplode;
    const bool isTextured = mesh.Convert().GetNumberOfStaticTextures() > 0 &&
                            mesh.IsExtraDataDefinedOnAllTriangles(General::GetFactoryTypeId<TriangleUVCoords>());
    if (!isTextured && IsWhole(mesh.Convert())) return {mesh};
    Mesh cut = isTextured ? Mesh(GPolyhedron::Copy(mesh.Convert(), false)) : mesh;
    if (isTextured && !CutAlongSeams(cut.Convert())) return {mesh};

    auto [pieces, exitCode] = MeshExplode::Compute({cut});
    if (exitCode != MeshExplode::ExitCode::Success) return {mesh};
    if (isTextured)
        ParallelForEach(MakeBlockedRange(pieces.Meshes), [](Mesh& piece) { GiveEachPairItsVertex(piece.Convert()); });
    return std::move(pieces.Meshes);
}

}  // namespace kyl::IO::Surface::Details
