/*
 * Closes seams on a copy of the mesh and swaps it in only at the end, so that a stop or a failed
 * weld leaves the original as it was. A quick look for border vertices at equal positions comes
 * first and spares most of the work where there is no seam.
 */
#include "kyl/algo/reconstruction/constraint/Seams_internal.h"

#include <algorithm>
#include <vector>

#include "kyl/algo/reconstruction/constraint/StitchBorderEdges.h"
#include "kyl/data/surface/EdgeCounts_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/RemoveDuplicatedVertex.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::Reconstruction {

namespace {

bool HasSeams(const Mesh& mesh) {
    std::vector<MeshVertex*> onBorder;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k]) onBorder.push_back(t->Vertex[k]);
    std::ranges::sort(onBorder, Fusion::CompareVrtxCoordinates);
    // Sorting brings equal positions together. A vertex can be listed more than once, so only two
    // different vertices at one place count.
    return std::ranges::adjacent_find(onBorder, [](const MeshVertex* a, const MeshVertex* b) {
               return a != b && a->Position == b->Position;
           }) != onBorder.end();
}

}  // namespace

void CloseSeams(Mesh& mesh, Thermometer* onlyForStop) {
    if (!HasSeams(mesh)) return;
    ThrowIfStopped(onlyForStop);
    using Fusion::RemoveDuplicatedVertex;
    Mesh welded{GPolyhedron(mesh.Convert(), /*withOptimStruct=*/false)};
    RemoveDuplicatedVertex::InOut inOut{welded};
    if (RemoveDuplicatedVertex::Compute({.LimitAngle = Degree}, inOut) != RemoveDuplicatedVertex::ExitCode::Success)
        return;
    ThrowIfStopped(onlyForStop);
    StopGauge linking(onlyForStop);
    LinkSeams(welded, &linking);
    ThrowIfStopped(onlyForStop);
    const auto countDoubled = [](const Mesh& each) { return Data::Surface::EdgeCounts(each.Convert()).Doubled; };
    // Welding can bring more than two triangles to an edge. With 0 doubled edges before and 1
    // after, the copy is dropped; with equal counts it is taken.
    if (countDoubled(welded) <= countDoubled(mesh)) Data::Surface::GPolyhedron::Swap(mesh.Convert(), welded.Convert());
}

void LinkSeams(Mesh& mesh, Thermometer* progress) {
    FuseParallelMeshingMeshesInternal::StitchBorderEdges(mesh, progress);
    // Triangles that face the same way run their common edge in opposite directions, a to b and b
    // to a. If both start it at the same vertex, the link is cut. The pass covers links from
    // before the stitching too.
    for (Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k)
            if (const int back = Data::Surface::EdgeBack(*t, k);
                back >= 0 && t->Neighbor[k]->Vertex[back] == t->Vertex[k])
                Data::Surface::CutLink(*t, k);
}

}  // namespace kyl::Algo::Reconstruction
