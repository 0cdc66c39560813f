/*
 * Splits a mesh into its connected pieces and returns them as a table of meshes, the one with the
 * most triangles first. FindPieces numbers the pieces by flooding over the Neighbor links.
 * ExplodePoly then makes an empty mesh for each piece and moves the triangles and vertices
 * themselves into them, so a mesh with several pieces is emptied. While that goes on, the
 * HolderCount of the vertices is used as a scratch mark.
 */
#include "kyl/io/meshimport/ExplodePoly.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <utility>
#include <vector>

#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface::Details {

using Primitive::MeshVertex;
using Primitive::Triangle;

namespace {

struct Pieces {
    std::vector<std::uint32_t> Of;      // which piece a triangle belongs to
    std::vector<std::uint32_t> Counts;  // of triangles
};

Pieces FindPieces(const GPolyhedron& mesh) {
    constexpr std::uint32_t None = ~0u;
    Pieces pieces{std::vector<std::uint32_t>(mesh.Triangles.size(), None), {}};
    std::vector<const Triangle*> reached;
    for (const Triangle* const seed : mesh.Triangles) {
        // Marks a triangle as it is put on the stack, not as it is taken off, so that none is put
        // there or counted twice. The stack replaces a recursion, which could go as deep as the
        // piece has triangles.
        const auto reach = [&](const Triangle* t) {
            if (!mesh.Triangles.IsPresent(t) || pieces.Of[t->TableIndex] != None) return;
            pieces.Of[t->TableIndex] = std::uint32_t(pieces.Counts.size()) - 1;
            ++pieces.Counts.back();
            reached.push_back(t);
        };
        if (pieces.Of[seed->TableIndex] != None) continue;
        pieces.Counts.push_back(0);
        reach(seed);
        while (!reached.empty()) {
            const Triangle* const t = reached.back();
            reached.pop_back();
            for (const Triangle* const n : t->Neighbor) reach(n);
        }
    }
    return pieces;
}

}  // namespace

std::unique_ptr<GPolyhedron::MeshTable> ExplodePoly(GPolyhedron& mesh) {
    if (mesh.Triangles.empty()) return nullptr;
    mesh.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    // Of goes by TableIndex, so the clean-up above has to come before it.
    const Pieces pieces = FindPieces(mesh);
    auto table = std::make_unique<GPolyhedron::MeshTable>();
    if (pieces.Counts.size() == 1) {
        table->Add(new GPolyhedron(std::move(mesh)));
        (*table)[0]->ResetAttribSelect(1);
        return table;
    }

    std::vector<std::uint32_t> order(pieces.Counts.size());
    std::iota(order.begin(), order.end(), 0u);
    // Counts of 5, 9, 5 give the order 1, 0, 2: pieces of equal size stay in the order of their
    // first triangles.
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
        // The mark is piece + 1, since 0 means that nobody has the vertex yet. If piece 0 takes v,
        // v gets 1. When piece 2 asks for v it looks for 3, so it makes a copy marked 3, which its
        // later triangles find in the map.
        if (v->HolderCount == piece + 1) return v;
        MeshVertex*& own = v->HolderCount == 0 ? v : copies[{v, piece}];
        if (own && own->HolderCount != 0) return own;
        if (!own) own = new MeshVertex(*v);
        own->HolderCount = piece + 1;
        own->TriUsing = t;
        targets[piece]->Vertices.RecordNewElm(own);
        return own;
    };
    // From here on the position in this list, not TableIndex, leads to the piece in Of.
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
