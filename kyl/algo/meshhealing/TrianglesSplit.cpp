/*
 * Clones the input mesh, cuts the clone where the given pairs meet, and welds slivers that occur
 * twice, round after round until a pass finds none. Then it drops old healing labels if anything
 * was cut, tidies up and, unless overlaps are to be kept, hands the mesh to SuppressDoubleChunk.
 * The work is done on the clone, so a failure on the way gives an empty output and not a half-cut
 * mesh.
 */
#include "kyl/algo/meshhealing/TrianglesSplit.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "kyl/algo/meshhealing/CutTriangles_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/SuppressDoubleChunk.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = TrianglesSplit::ExitCode;

namespace {

// Where two sheets cross at a small angle, both may get the same thin triangle between the same points. So its shortest
// edge is collapsed, which closes the gap in either sheet. That may make others alike: false once there are none.
bool CollapseRepeatedSlivers(Mesh& mesh, double tolerance) {
    constexpr double LongestEdge = 4.0;  // in tolerances: a point may lie root 3 of them from the vertex that it took
    const auto& triangles = mesh.Convert().Triangles;
    // Sorting makes the key independent of the first corner and the orientation: 7, 2, 5 and 5, 7,
    // 2 both give 2, 5, 7.
    const auto cornersOf = [&](std::uint32_t t) {
        std::array<std::uint32_t, 3> corners{};
        for (std::size_t k = 0; k < 3; ++k) corners[k] = triangles[t]->Vertex[k]->TableIndex;
        std::ranges::sort(corners);
        return corners;
    };
    const auto lengthOf = [](const Triangle& t, int edge) {
        return (t.Corner((edge + 1) % 3) - t.Corner(edge)).Length();
    };
    const auto shortestOf = [&](const Triangle& t) {
        return std::ranges::min({0, 1, 2}, {}, [&](int edge) { return lengthOf(t, edge); });
    };
    std::vector<std::uint32_t> byCorners;
    for (const Triangle* const t : triangles)
        if (lengthOf(*t, shortestOf(*t)) <= LongestEdge * tolerance) byCorners.push_back(t->TableIndex);
    // Puts triangles with the same corners next to each other, so the loop below need only compare
    // each with the one before.
    std::ranges::sort(byCorners, {}, cornersOf);

    Collection::DisjointSets welded(mesh.GetVertexCount());
    bool isAnyWelded = false;
    for (std::size_t i = 1; i < byCorners.size(); ++i) {
        if (cornersOf(byCorners[i]) != cornersOf(byCorners[i - 1])) continue;
        const Triangle& t = *triangles[byCorners[i]];
        const int shortest = shortestOf(t);
        // Welds that share a vertex join into one set, so a chain of short edges ends up at a
        // single vertex.
        welded.unite_lock_free(t.Vertex[shortest]->TableIndex, t.Vertex[(shortest + 1) % 3]->TableIndex);
        isAnyWelded = true;
    }
    if (!isAnyWelded) return false;

    std::vector<unsigned> flat;
    for (Triangle* const t : triangles) {
        // Each triangle that uses a welded vertex is moved, not just the slivers, so their
        // neighbours stay attached. Those that had both ends of a welded edge now repeat a corner
        // and go into the list.
        for (MeshVertex*& v : t->Vertex) v = mesh.Convert().Vertices[welded.find(v->TableIndex)];
        if (Data::Surface::HasRepeatedCorner(*t)) flat.push_back(t->TableIndex);
    }
    mesh.Convert().UpdateTriUsing();
    DeleteWithVertices(mesh, flat);
    // The slivers that matched are among the deleted triangles, so each round that returns true
    // shrinks the mesh and the caller's loop comes to an end.
    return true;
}

Result<TrianglesSplit::Output, ExitCode> Run(const TrianglesSplit::Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Intersections->empty()) return {{*iParam.Mesh}, ExitCode::EmptyIntersections};
    // The pairs point to triangles of the input mesh, not of the clone made below, so that is
    // where they are looked up.
    for (const TriangleIntersection& pair : *iParam.Intersections)
        for (const Triangle* const t : {pair.Triangles.first, pair.Triangles.second})
            if (!iParam.Mesh->Convert().Triangles.IsPresent(t)) return {{}, ExitCode::Error};

    // The second stage has no weight when overlaps are kept, because Run then returns before it
    // asks for that stage.
    ProgressStages progress(iParam.ProgressBar, {1.0, iParam.KeepOverlappingChunks ? 0.0 : 1.0});
    Mesh mesh = iParam.Mesh->Clone();
    const double tolerance = RaiseToRounding(iParam.Tolerance, mesh);
    const CutTriangles cut = CutTriangles::Compute(mesh.Convert(), *iParam.Intersections, tolerance,
                                                   CutTriangles::Corners::Share, progress.Next());
    if (!cut.IsComplete) return {{}, ExitCode::Error};
    ThrowIfStopped(iParam.ProgressBar);
    while (CollapseRepeatedSlivers(mesh, tolerance)) ThrowIfStopped(iParam.ProgressBar);
    if (cut.HasChanged) mesh.DeleteTriangleExtraData(GetHealingTypeId());
    TidyUp(mesh, iParam.ProgressBar);
    ThrowIfStopped(iParam.ProgressBar);
    if (iParam.KeepOverlappingChunks) return {{mesh}, ExitCode::Success};

    const auto [single, code] = SuppressDoubleChunk::Compute({&mesh, false, progress.Next()});
    if (code != SuppressDoubleChunk::ExitCode::Success) return {{}, ExitCode::ErrorRemovingOverlappingChunks};
    return {{single.Mesh}, ExitCode::Success};
}

}  // namespace

Result<TrianglesSplit::Output, ExitCode> TrianglesSplit::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details
