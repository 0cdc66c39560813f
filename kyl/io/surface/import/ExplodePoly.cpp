// Takes a mesh apart into the pieces that hang together by edges, without copying it: triangles and vertices move into
// the new meshes, and only vertices that several pieces share are copied.
#include "kyl/io/surface/import/ExplodePoly_internal.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Data::Surface::Details {

namespace {

struct Pieces {
    std::vector<std::uint32_t> Of;      // which piece a triangle belongs to; empty when there is only one
    std::vector<std::uint32_t> Counts;  // of triangles
};

// Union-find rather than a flood: it goes through the triangles in the order of memory, and on all cores. Pieces are
// numbered in the order of their first triangles.
Pieces NumberPieces(const GPolyhedron& mesh) {
    using namespace Multithread::TBBHelper;
    Collection::DisjointSets sets(mesh.Triangles.size());
    ParallelForEach(MakeBlockedRange(mesh.Triangles), [&](const Triangle* t) {
        for (const Triangle* const n : t->Neighbor)
            if (n && n->TableIndex < t->TableIndex && mesh.Triangles.IsPresent(n))
                sets.unite_lock_free(t->TableIndex, n->TableIndex);
    });

    const std::uint32_t root = sets.size() == 0 ? 0 : sets.find(0);
    const auto findOther = [&](const auto& chunk) {
        const bool isFound =
            std::any_of(chunk.begin(), chunk.end(), [&](std::uint32_t i) { return sets.find(i) != root; });
        return isFound ? std::optional(true) : std::nullopt;
    };
    if (!BreakableParallelForRange(Multithread::Indices<std::uint32_t>(0, sets.size()), findOther))
        return {{}, {sets.size()}};  // as it is mostly

    constexpr std::uint32_t Unnumbered = ~0u;
    Pieces pieces{MakeLarge<std::uint32_t>(sets.size()), {}};
    std::ranges::fill(pieces.Of, Unnumbered);
    for (std::uint32_t i = 0; i < sets.size(); ++i) {
        std::uint32_t& ofRoot = pieces.Of[sets.find(i)];
        if (ofRoot == Unnumbered) {
            ofRoot = std::uint32_t(pieces.Counts.size());
            pieces.Counts.push_back(0);
        }
        ++pieces.Counts[pieces.Of[i] = ofRoot];
    }
    return pieces;
}

}  // namespace

std::unique_ptr<GPolyhedron::MeshTable> ExplodePoly(GPolyhedron& mesh) {
    if (mesh.Triangles.empty()) return nullptr;
    mesh.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    const Pieces pieces = NumberPieces(mesh);
    auto table = std::make_unique<GPolyhedron::MeshTable>();
    if (pieces.Counts.size() == 1) {
        table->Add(new GPolyhedron(std::move(mesh)));
        (*table)[0]->ResetAttribSelect(GPolyhedron::SelectionMarks::Triangles);
        return table;
    }

    std::vector<std::uint32_t> order(pieces.Counts.size());
    std::iota(order.begin(), order.end(), 0u);
    std::ranges::stable_sort(order, std::greater(), [&](std::uint32_t p) { return pieces.Counts[p]; });
    std::vector<GPolyhedron*> targets(order.size());
    float min = 0.0f, max = 0.0f;
    mesh.GetGradientRange(min, max);
    for (const std::uint32_t p : order) {
        auto piece = std::make_unique<GPolyhedron>();
        piece->CopyTextureFrom(mesh);
        piece->SetType(mesh.GetType());
        piece->SetGradientRange(min, max);
        table->Add(targets[p] = piece.get());
        (void)piece.release();
    }

    // Each vertex goes with its first triangle. Other pieces get copies. HolderCount remembers who has it.
    for (MeshVertex* const v : mesh.Vertices) v->HolderCount = 0;
    std::map<std::pair<const MeshVertex*, std::uint32_t>, MeshVertex*> copies;
    const auto findVertex = [&](MeshVertex* v, std::uint32_t piece, Triangle* t) {
        if (v->HolderCount == piece + 1) return v;
        MeshVertex*& own = v->HolderCount == 0 ? v : copies[{v, piece}];
        if (own && own->HolderCount != 0) return own;
        if (!own) own = new MeshVertex(*v);
        own->HolderCount = piece + 1;
        own->TriUsing = t;
        targets[piece]->Vertices.RecordNewElm(own);
        return own;
    };
    const std::vector<Triangle*> triangles(mesh.Triangles.begin(), mesh.Triangles.end());
    mesh.Triangles.Clear();
    mesh.Vertices.Clear();
    for (std::size_t i = 0; i < triangles.size(); ++i) {
        Triangle* const t = triangles[i];
        targets[pieces.Of[i]]->InsertInTable(t);
        t->Flags |= Triangle::SelectedFlag;
        for (MeshVertex*& v : t->Vertex) v = findVertex(v, pieces.Of[i], t);
    }
    for (GPolyhedron* const piece : *table)
        for (MeshVertex* const v : piece->Vertices) v->HolderCount = 0;
    return table;
}

}  // namespace kyl::Data::Surface::Details
