#include "kyl/algo/polish/smoothing/iS3_SmoothInfoVtx_internal.h"

#include <algorithm>

#include "kyl/algo/polish/ForEachRecord_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Record = iS3_SmoothInfoVtx;

namespace {

constexpr double LeastAlignment = 109.982;  // the cosine of 30 degrees, times the 127 of a compressed normal
constexpr int MostHalvings = 32;

// Calls f(vertex, neighbour) once for each neighbour of each vertex with a record.
template <class F>
void ForEachNeighbour(const Data::Surface::GPolyhedron& mesh, const F& f) {
    for (const Triangle* const t : mesh.Triangles) {
        if (!iS3_ReorgInfoTri::Of(t)) continue;
        for (int k = 0; k < 3; ++k) {
            const MeshVertex& v = *t->Vertex[k];
            if (!Record::Of(&v)) continue;
            f(v, *t->Vertex[NextCorner(k)]);
            if (!t->Neighbor[PreviousCorner(k)]) f(v, *t->Vertex[PreviousCorner(k)]);
        }
    }
}

// Never for a triangle that had no normal.
bool HasTurned(const Triangle& t, const iS3_ReorgInfoTri& record) {
    const GVector3 former(t.CompressedNormal[0], t.CompressedNormal[1], t.CompressedNormal[2]);
    return Dot(former, record.Normal) < LeastAlignment && former.SquareLength() > 0.0;
}

// Tells whether the corners went back by more than the accuracy.
bool PullBack(const Triangle& t, iS3_ReorgInfoTri& record) {
    bool hasMoved = false;
    for (int i = 0; i < MostHalvings && HasTurned(t, record); ++i) {
        for (MeshVertex* const v : t.Vertex) {
            Record* const moving = Record::Of(v);
            if (!moving) continue;
            moving->Move *= 0.5;
            v->Position -= moving->Move;
            hasMoved |= moving->Move.SquareLength() > Math::Utility::s_AbsoluteAccuracySquare;
        }
        record.RecomputeFromTriangle(t, true);
        if (!hasMoved) break;
    }
    return hasMoved;
}

}  // namespace

std::vector<unsigned> Record::ComputeMovement(GPolyhedron& mesh, short mode, double factor) {
    // Of the ways to the neighbours, not of their places: map coordinates would lose digits.
    std::vector<GVector3> sums(mesh.Vertices.size());
    std::vector<unsigned> counts(mesh.Vertices.size());
    ForEachNeighbour(mesh, [&](const MeshVertex& v, const MeshVertex& neighbour) {
        sums[v.TableIndex] += neighbour.Position - v.Position;
        ++counts[v.TableIndex];
    });
    const double share = !(factor > 0.0) ? 1.0 : mode == Free ? factor : 0.5 * factor;
    ForEachRecord<Record>(mesh.Vertices, [&](const MeshVertex& v, Record& record) {
        const unsigned count = std::max(counts[v.TableIndex], 1u);
        record.Move = sums[v.TableIndex] * (LoopVertexWeight(int(count)) * share / count);
        if (mode == Free) return;
        const GVector3 normal = v.GetCompressedNormal();
        record.Move = normal * Dot(normal, record.Move);
    });
    return counts;
}

void Record::ApplyMovement1(GPolyhedron& mesh) {
    ForEachRecord<Record>(mesh.Vertices, [](MeshVertex& v, const Record& record) { v.Position += record.Move; });
}

void Record::ApplyMovement2(GPolyhedron& mesh, const std::vector<unsigned>& counts, double maximumDisplacement) {
    std::vector<GVector3> sums(mesh.Vertices.size());
    ForEachNeighbour(mesh, [&](const MeshVertex& v, const MeshVertex& neighbour) {
        if (const Record* const other = Of(&neighbour)) sums[v.TableIndex] += other->Move;
    });
    ForEachRecord<Record>(mesh.Vertices, [&](MeshVertex& v, Record& record) {
        const GVector3 normal = v.GetCompressedNormal();
        const double around = Dot(sums[v.TableIndex], normal) / std::max(counts[v.TableIndex], 1u);
        auto target = v.Position + (record.Move - around * normal);
        const GVector3 way = target - record.Origin;
        if (way.SquareLength() > maximumDisplacement * maximumDisplacement)
            target = record.Origin + way * (maximumDisplacement / way.Length());
        record.Move = target - v.Position;
        v.Position = target;
    });
}

void Record::ResetVtxNormalFromTri(GPolyhedron& mesh, bool detach) {
    for (Triangle* const t : mesh.Triangles) {
        if (!iS3_ReorgInfoTri::Of(t)) continue;
        for (MeshVertex* const v : t->Vertex) {
            v->ResetCompressedNormal();
            if (detach) Scratch::Detach(*v);
        }
        if (detach) iS3_ReorgInfoTri::Scratch::Detach(*t);
    }
}

void Record::ResetVtxNormalFromVtx(GPolyhedron& mesh) {
    for (MeshVertex* const v : mesh.Vertices)
        if (Of(v)) v->ResetCompressedNormal();
}

void Record::CorrectSwappedFacets(GPolyhedron& mesh) {
    std::vector<char> isTurned(mesh.Triangles.size());
    ForEachRecord<iS3_ReorgInfoTri>(mesh.Triangles, [&](const Triangle& t, const iS3_ReorgInfoTri& record) {
        isTurned[t.TableIndex] = HasTurned(t, record) && std::any_of(t.Vertex, t.Vertex + 3, Of);
    });
    std::vector<Triangle*> waiting, next;
    for (std::size_t i = 0; i < isTurned.size(); ++i)
        if (isTurned[i]) waiting.push_back(mesh.Triangles[i]);

    for (; !waiting.empty(); waiting.swap(next)) {
        for (; !waiting.empty(); waiting.pop_back()) {
            const Triangle& t = *waiting.back();
            iS3_ReorgInfoTri& record = *iS3_ReorgInfoTri::Of(&t);
            record.RecomputeFromTriangle(t, true);
            if (!PullBack(t, record)) continue;
            for (const MeshVertex* const v : t.Vertex) {  // that may have turned the triangles around
                if (!Of(v)) continue;
                WalkFan(&t, v, [&](Triangle& other, int) {
                    if (&other != &t && iS3_ReorgInfoTri::Of(&other)) next.push_back(&other);
                });
            }
        }
    }
}

}  // namespace kyl::Algo::Polish
