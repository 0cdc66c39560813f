// The record behind each triangle that takes part in flips: its normal, the directions of its edges, and what may be
// done with them. Both triangles of an edge keep the same state for it.
#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "kyl/algo/polish/ForEachRecord_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Surface::EdgeBack;
using Record = iS3_ReorgInfoTri;
using State = Record::RefinementState;

namespace {

// Calls f(record, edge, the neighbour's record, its edge) for each edge between two records, from both sides.
template <class F>
void ForEachInnerEdge(const Data::Surface::GPolyhedron& mesh, const F& f) {
    // An inner edge comes up twice, once from each triangle. One whose neighbour does not point
    // back has a negative "back" and is passed over.
    for (const auto* const t : mesh.Triangles) {
        Record* const record = Record::Of(t);
        for (int k = 0; record && k < 3; ++k) {
            Record* const other = Record::Of(t->Neighbor[k]);
            const int back = other ? EdgeBack(*t, k) : -1;
            if (back >= 0) f(*record, k, *other, back);
        }
    }
}

}  // namespace

// The triangle itself must have a record; its neighbour may lack one or be missing.
void Record::SetEdgeStateOnBothSides(const Triangle& t, int edge, int state) {
    Of(&t)->SetEdgeState(edge, state);
    if (const int back = EdgeBack(t, edge); back >= 0 && Of(t.Neighbor[edge]))
        Of(t.Neighbor[edge])->SetEdgeState(back, state);
}

GVector3 Record::EdgeDirection(const Triangle& t, int edge) {
    return (t.Corner(NextCorner(edge)) - t.Corner(edge)).Normalized();
}

// Without withEdgeDirections the normal comes from the directions already stored, which must then
// be up to date. The values fall to 0 and have to be worked out afterwards, as Measure in
// ReorganizeAlgo.cpp does.
void Record::RecomputeFromTriangle(const Triangle& t, bool withEdgeDirections) {
    for (int k = 0; withEdgeDirections && k < 3; ++k) EdgeDir[k] = EdgeDirection(t, k);
    Normal = Cross(EdgeDir[0], EdgeDir[1]).Normalized();
    IsNormalValid = true;
    std::fill_n(EdgeValues, 3, 0.0);
}

// Rounding is symmetric, so the two triangles of an edge get exactly opposite directions without asking each other.
bool Record::RecomputeAllNormals(GPolyhedron& mesh) {
    // Threads may share this mark. It can change from true to false but not back, so their order
    // does not matter. Neighbours without a record are not checked.
    std::atomic<bool> isReciprocal = true;
    ForEachRecord<Record>(mesh.Triangles, [&](const Triangle& t, Record& record) {
        record.RecomputeFromTriangle(t, true);
        for (const Triangle* const n : t.Neighbor)
            if (Of(n) && std::find(n->Neighbor, n->Neighbor + 3, &t) == n->Neighbor + 3) isReciprocal = false;
    });
    return isReciprocal;
}

bool Record::RemoveTriData(GPolyhedron& mesh) {
    for (Triangle* const t : mesh.Triangles) {
        if (!Of(t)) continue;
        Scratch::Detach(*t);
        std::fill_n(t->CompressedNormal, 3, static_cast<signed char>(0));
    }
    return false;
}

short Record::ResetParamForRefine(GPolyhedron& mesh, bool force) {
    // Between two records, LeftWhole survives if both sides have it; otherwise the side that has
    // it takes over the state of the other.
    ForEachInnerEdge(mesh, [](Record& record, int edge, const Record& other, int back) {
        if (record.GetEdgeState(edge) == State::LeftWhole) record.SetEdgeState(edge, other.GetEdgeState(back));
    });
    for (const Triangle* const t : mesh.Triangles) {
        Record* const record = Of(t);
        for (int k = 0; record && k < 3; ++k) {
            if (!record->IsNormalValid) t->Vertex[k]->ResetCompressedNormal();
            if (t->IsSelected() && !force && record->GetEdgeState(k) == State::LeftWhole) continue;
            // Between a selected triangle and one that is not, both with records, this can give
            // MaySplit on one side and Locked on the other; the last loop then locks both.
            record->SetEdgeState(k, t->IsSelected() && Of(t->Neighbor[k]) ? State::MaySplit : State::Locked);
        }
    }
    ForEachInnerEdge(mesh, [](const Record& record, int edge, Record& other, int back) {
        if (record.GetEdgeState(edge) == State::Locked) other.SetEdgeState(back, State::Locked);
    });
    return 0;
}

void Record::SetAttribOnEdges(const std::vector<Triangle*>& triangles, bool on, bool clearValues) {
    const auto set = [&](Triangle& t, int edge) {
        t.SetAttribEdge(edge, on);
        // Marking drops the stored value on both sides of the edge, even if the neighbour is not
        // in the list. Taking marks away leaves the values alone.
        if (on && clearValues && Of(&t)) Of(&t)->EdgeValues[edge] = 0.0;
    };
    for (Triangle* const t : triangles) {
        for (int k = 0; k < 3; ++k) {
            const int back = EdgeBack(*t, k);
            if (back < 0) continue;
            set(*t, k);
            set(*t->Neighbor[k], back);
        }
    }
}

double LoopVertexWeight(int valence) {
    // Entry n is the total weight of the n neighbours of a vertex in Loop subdivision. For 6, the
    // formula below has root = 3 + 2 * 0.5 = 4 and gives 0.625 - 16 / 64 = 0.375, as here.
    // Valences 0 and 1 share the value of 2, which also keeps 0 out of the division, and negative
    // ones count as 0. From 13 on the formula is used.
    static constexpr double Usual[] = {0.609,    0.609,    0.609,    0.5625,   0.484375, 0.420466, 0.375,
                                       0.343174, 0.320542, 0.304065, 0.291778, 0.282408, 0.27512};
    if (valence < int(std::size(Usual))) return Usual[std::max(valence, 0)];
    const double root = 3.0 + 2.0 * std::cos(6.28318530718 / valence);
    return 0.625 - root * root / 64.0;
}

}  // namespace kyl::Algo::Polish
