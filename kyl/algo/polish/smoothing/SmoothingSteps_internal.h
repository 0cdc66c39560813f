// What the two smoothings of meshes share. Record is what each of them keeps for a vertex that moves: Record::Of finds
// it. Triangles take part when they have an iS3_ReorgInfoTri.
#pragma once

#include <algorithm>
#include <array>
#include <vector>

#include "kyl/algo/polish/ForEachRecord_internal.h"
#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/TrianglesOfVertices_internal.h"

namespace kyl::Algo::Polish {

// Calls f(triangle, corner) where both the triangle and the vertex have a record. With the triangles around the
// vertices, which may be empty, the vertices have their turn side by side, each with its triangles in the order of the
// mesh: sums for a vertex come out the same.
template <class Record, class F>
void ForEachCorner(const MeshCore& mesh, const Data::Surface::TrianglesOfVertices& around, const F& f) {
    if (around.size() == 0) {
        for (const Triangle* const t : mesh.Triangles)
            for (int k = 0; k < 3 && iS3_ReorgInfoTri::Of(t); ++k)
                if (Record::Of(t->Vertex[k])) f(*t, k);
        return;
    }
    ForEachRecord<Record>(mesh.Vertices, [&](const MeshVertex& v, const Record&) {
        for (const Triangle* const t : around[v.TableIndex])
            if (const int k = t->FindVertexIndex(&v); k >= 0 && iS3_ReorgInfoTri::Of(t)) f(*t, k);
    });
}

// Calls f(vertex, neighbour, whether their edge is free) once for each neighbour of each vertex with a record.
template <class Record, class F>
void ForEachNeighbor(const MeshCore& mesh, const Data::Surface::TrianglesOfVertices& around, const F& f) {
    ForEachCorner<Record>(mesh, around, [&f](const Triangle& t, int k) {
        const MeshVertex& v = *t.Vertex[k];
        const int previous = Data::Primitive::PreviousCorner(k);
        f(v, *t.Vertex[Data::Primitive::NextCorner(k)], !t.Neighbor[k]);
        if (!t.Neighbor[previous]) f(v, *t.Vertex[previous], true);
    });
}

namespace Turns {

constexpr double LeastAlignment = 109.982;  // the cosine of 30 degrees, times the 127 of a compressed normal
constexpr int MostHalvings = 32;            // of a move: what is left is less than rounding

// Never for a triangle that had no normal.
inline bool HasTurned(const Triangle& t, const iS3_ReorgInfoTri& record) {
    const GVector3 former(t.CompressedNormal[0], t.CompressedNormal[1], t.CompressedNormal[2]);
    return Dot(former, record.Normal) < LeastAlignment && former.SquareLength() > 0.0;
}

// Tells which corners went back, by more than rounding hides.
template <class Record>
std::array<bool, 3> PullBack(const Triangle& t, iS3_ReorgInfoTri& record, GVector3 Record::*move) {
    std::array<bool, 3> hasMoved{};
    for (int i = 0; i < MostHalvings && HasTurned(t, record); ++i) {
        for (std::size_t k = 0; k < 3; ++k) {
            Record* const moving = Record::Of(t.Vertex[k]);
            if (!moving) continue;
            const GPointDouble before = t.Vertex[k]->Position;
            moving->*move *= 0.5;
            t.Vertex[k]->Position -= moving->*move;
            hasMoved[k] |= (t.Vertex[k]->Position - before).SquareLength() > 0.0;
        }
        record.RecomputeFromTriangle(t, true);
        if (hasMoved == std::array<bool, 3>{}) break;
    }
    return hasMoved;
}

}  // namespace Turns

// Takes back the moves by halves where a triangle has turned by more than 30 degrees: its record has the new normal,
// and its compressed normal is the former one. "move" is where a vertex's record has the move that it made.
template <class Record>
void TakeBackTurns(MeshCore& mesh, GVector3 Record::*move) {
    std::vector<char> isTurned(mesh.Triangles.size());
    ForEachRecord<iS3_ReorgInfoTri>(mesh.Triangles, [&](const Triangle& t, const iS3_ReorgInfoTri& record) {
        isTurned[t.TableIndex] = Turns::HasTurned(t, record) && std::any_of(t.Vertex, t.Vertex + 3, Record::Of);
    });
    std::vector<Triangle*> waiting, next;
    for (std::size_t i = 0; i < isTurned.size(); ++i)
        if (isTurned[i]) waiting.push_back(mesh.Triangles[i]);

    for (; !waiting.empty(); waiting.swap(next)) {
        for (; !waiting.empty(); waiting.pop_back()) {
            const Triangle& t = *waiting.back();
            iS3_ReorgInfoTri& record = *iS3_ReorgInfoTri::Of(&t);
            record.RecomputeFromTriangle(t, true);
            const std::array<bool, 3> hasMoved = Turns::PullBack(t, record, move);
            for (std::size_t k = 0; k < 3; ++k) {  // that may have turned the triangles around
                if (!hasMoved[k]) continue;
                WalkFan(&t, t.Vertex[k], [&](Triangle& other, int) {
                    if (&other != &t && iS3_ReorgInfoTri::Of(&other)) next.push_back(&other);
                });
            }
        }
    }
}

}  // namespace kyl::Algo::Polish
