#include "kyl/io/surface/import/ExplodePoly_internal.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <utility>
#include <vector>

#include "kyl/platform/LargePages.h"

namespace kyl::Data::Surface::Details {

namespace {

struct Pieces {
    std::vector<std::uint32_t> Of;      // which piece a triangle belongs to
    std::vector<std::uint32_t> Counts;  // of triangles
};

// One pass in the order of the table, which is that of memory: each triangle joins the sets of its earlier neighbours.
// A set is known by its first triangle, and each member names an earlier one.
Pieces FindPieces(const GPolyhedron& mesh) {
    std::vector<std::uint32_t> earlier = MakeLarge<std::uint32_t>(mesh.Triangles.size());
    std::iota(earlier.begin(), earlier.end(), 0u);
    const auto findFirst = [&earlier](std::uint32_t i) {
        while (earlier[i] != i) i = earlier[i] = earlier[earlier[i]];
        return i;
    };
    for (const Triangle* const t : mesh.Triangles) {
        std::uint32_t own = t->TableIndex;
        for (const Triangle* const n : t->Neighbor) {
            if (!n || n->TableIndex > t->TableIndex || !mesh.Triangles.IsPresent(n)) continue;
            const std::uint32_t other = findFirst(n->TableIndex);
            earlier[std::max(own, other)] = std::min(own, other);
            own = std::min(own, other);
        }
    }
    Pieces pieces{std::move(earlier), {}};
    for (std::uint32_t i = 0; i < pieces.Of.size(); ++i) {
        const bool isFirst = pieces.Of[i] == i;
        if (isFirst) pieces.Counts.push_back(0);
        pieces.Of[i] = isFirst ? std::uint32_t(pieces.Counts.size()) - 1 : pieces.Of[pieces.Of[i]];
        ++pieces.Counts[pieces.Of[i]];
    }
    return pieces;
}

}  // namespace

std::unique_ptr<GPolyhedron::MeshTable> ExplodePoly(GPolyhedron& mesh) {
    if (mesh.Triangles.empty()) return nullptr;
    mesh.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    const Pieces pieces = FindPieces(mesh);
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
