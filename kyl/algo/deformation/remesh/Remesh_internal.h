// What Remesh and its operators share.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <unordered_set>
#include <vector>

#include "kyl/algo/deformation/remesh/RemeshOperators.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"

namespace kyl::Algo::Deformation::RemeshInternal {

// Remesh::Compute with more iterations than its input can tell. Exceptions come through.
Remesh::ExitCode RemeshRepeatedly(const Remesh::Input& iParam, std::uint32_t iterations, Mesh& mesh);

// Of the wanted length. With these two, a split or a collapse brings the edges nearer to it than they were.
inline constexpr double SplitAbove = 4.0 / 3.0;
inline constexpr double CollapseBelow = 0.8;

template <class Record>
Record& RecordOf(MeshVertex* v) {
    return *static_cast<Record*>(v->ExtraData.GetExtraData(General::GetFactoryTypeId<Record>()));
}
inline double& SizingOf(MeshVertex* v) { return RecordOf<Data::ExtraData::VertexSizingForAdaptiveRemeshing>(v).Scalar; }
inline std::set<MeshVertex*>& SharpLinksOf(MeshVertex* v) {
    return RecordOf<Data::ExtraData::SharpEdgeDataForRemeshing>(v).Neighbors;
}

// What RemeshRelocateVertex does, but the normals of the vertices stay as they were, and the caller looks after what
// the mesh carries.
RemeshRelocateVertex::ExitCode RelocateWithoutNormals(const RemeshRelocateVertex::Input& iParam, Mesh& mesh);

// What RemeshSplitEdge does, for the edges of some triangles only. They are marked by their table indices. False when a
// split fails.
bool SplitEdgesOf(const std::vector<bool>& triangles, const EdgeLengthInput& iParam, Mesh& mesh);

struct CollapseRules {            // besides those of RemeshCollapseEdge
    bool AvoidLongEdges = false;  // that Remesh would split again
    bool LoosenGrids = false;     // by some such edges: else they could lose none
    // Of the vertices on sharp lines, those that must stay. The others may go where their line hardly bends. Null: all
    // stay.
    const std::unordered_set<const MeshVertex*>* StayingVertices = nullptr;
    double MostSag = std::numeric_limits<double>::infinity();  // of round ones then, besides a small part of the length
};
// The triangles, by their indices, that have another sheet within an edge's length, or a border, beyond which one may
// lie. Edits elsewhere make nothing cross.
std::vector<std::uint32_t> FindNarrow(const Mesh& mesh);
// What RemeshCollapseEdge and RemeshFlipEdge do. The search has the narrow triangles, and goes on to have them.
void CollapseShortEdges(const EdgeLengthInput& iParam, const CollapseRules& rules,
                        Data::Surface::Details::CrossingSearch& crossings, Mesh& mesh);
RemeshFlipEdge::ExitCode FlipEdges(const RemeshFlipEdge::Input& iParam,
                                   Data::Surface::Details::CrossingSearch& crossings, Mesh& mesh);

// Selects the vertices that have no unselected triangle, and no others.
void SelectInnerVertices(Mesh& mesh);

inline bool HasLimit(const EdgeLengthInput& iParam) {
    return iParam.UseAdaptiveSizing || iParam.SquaredEdgeLength > 0.0;
}
// For the edge from a to b. An adaptive limit is the factor times the smaller sizing of the two.
inline double SquaredLimit(const EdgeLengthInput& iParam, MeshVertex* a, MeshVertex* b, double factor) {
    if (!iParam.UseAdaptiveSizing) return iParam.SquaredEdgeLength;
    const double limit = factor * std::min(SizingOf(a), SizingOf(b));
    return limit * limit;
}

}  // namespace kyl::Algo::Deformation::RemeshInternal
