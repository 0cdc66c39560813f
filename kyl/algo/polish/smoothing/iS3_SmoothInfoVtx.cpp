/*
 * Moves the vertices that have records towards their neighbours, one step per iteration.
 * ComputeMovement plans each step in the record's Move and returns the neighbour counts, which
 * ApplyMovement2 needs again for its own mean. Either apply step leaves in Move what was really
 * added to the position, and CorrectSwappedFacets relies on that. Sums and counts are indexed by
 * TableIndex, so the vertex table must stay unchanged between these calls.
 */
#include "kyl/algo/polish/smoothing/iS3_SmoothInfoVtx_internal.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/polish/smoothing/SmoothingSteps_internal.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Algo::Polish {

using Record = iS3_SmoothInfoVtx;

std::vector<unsigned> Record::ComputeMovement(GPolyhedron& mesh, const TrianglesOfVertices& around, short mode,
                                              double factor) {
    // Of the ways to the neighbours, not of their places: map coordinates would lose digits.
    std::vector<GVector3> sums(mesh.Vertices.size());
    std::vector<unsigned> counts(mesh.Vertices.size());
    ForEachNeighbor<Record>(mesh, around, [&](const MeshVertex& v, const MeshVertex& neighbour, bool) {
        sums[v.TableIndex] += neighbour.Position - v.Position;
        ++counts[v.TableIndex];
    });
    // A factor of 0, below 0 or NaN gives the full share in both modes. Otherwise 0.5 gives 0.5 in
    // Free mode, but 0.25 along normals.
    const double share = !(factor > 0.0) ? 1.0 : mode == Free ? factor : 0.5 * factor;
    ForEachRecord<Record>(mesh.Vertices, [&](const MeshVertex& v, Record& record) {
        const unsigned count = std::max(counts[v.TableIndex], 1u);
        const GVector3& sum = sums[v.TableIndex];
        const bool stays = !std::isfinite(sum.SquareLength());  // beside a corner that isn't finite
        record.Move = stays ? GVector3() : sum * (LoopVertexWeight(int(count)) * share / count);
        if (mode == Free) return;
        const GVector3 normal = v.GetCompressedNormal();
        record.Move = normal * Dot(normal, record.Move);
    });
    return counts;
}

void Record::ApplyMovement1(GPolyhedron& mesh) {
    ForEachRecord<Record>(mesh.Vertices, [](MeshVertex& v, const Record& record) { v.Position += record.Move; });
}

void Record::ApplyMovement2(GPolyhedron& mesh, const TrianglesOfVertices& around, const std::vector<unsigned>& counts,
                            double maximumDisplacement) {
    std::vector<GVector3> sums(mesh.Vertices.size());
    ForEachNeighbor<Record>(mesh, around, [&](const MeshVertex& v, const MeshVertex& neighbour, bool) {
        // Summed before the next loop overwrites Move. Neighbours without records add nothing but
        // are still in the counts: if 3 of 6 move by 1 along the normal, the mean is 0.5.
        if (const Record* const other = Of(&neighbour)) sums[v.TableIndex] += other->Move;
    });
    ForEachRecord<Record>(mesh.Vertices, [&](MeshVertex& v, Record& record) {
        const GVector3 normal = v.GetCompressedNormal();
        const double around = Dot(sums[v.TableIndex], normal) / std::max(counts[v.TableIndex], 1u);
        auto target = v.Position + (record.Move - around * normal);
        const GVector3 way = target - record.Origin;
        // The limit holds for the whole way from Origin, not for one step: with a maximum of 2, a
        // way of 5 is scaled by 0.4.
        if (way.SquareLength() > maximumDisplacement * maximumDisplacement)
            target = record.Origin + way * (maximumDisplacement / way.Length());
        // Must come before the position is overwritten.
        record.Move = target - v.Position;
        v.Position = target;
    });
}

void Record::ResetVtxNormalFromTri(GPolyhedron& mesh, bool detach) {
    for (Triangle* const t : mesh.Triangles) {
        if (!iS3_ReorgInfoTri::Of(t)) continue;
        for (MeshVertex* const v : t->Vertex) {
            v->ResetCompressedNormal();
            // A vertex in no triangle with a record keeps its own.
            if (detach) Scratch::Detach(*v);
        }
        if (detach) iS3_ReorgInfoTri::Scratch::Detach(*t);
    }
}

void Record::ResetVtxNormalFromVtx(GPolyhedron& mesh) {
    for (MeshVertex* const v : mesh.Vertices)
        if (Of(v)) v->ResetCompressedNormal();
}

void Record::CorrectSwappedFacets(GPolyhedron& mesh) { TakeBackTurns(mesh, &Record::Move); }

}  // namespace kyl::Algo::Polish
