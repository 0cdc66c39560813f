/*
 * Compares a mesh with its cloud before it is refined, and changes it only where large triangles
 * straddle the rim of the scan. A sample of the cloud tells how far the points lie off, which sets
 * the length down to which such triangles are halved. Fitting is judged for each vertex, and the
 * triangles whose corners don't all fit are then searched for slivers. The flags passed between
 * these two steps go by table indices, so the mesh must not be split or renumbered in between.
 */
#include "kyl/algo/deformation/refine/RefinePreparation_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/ScatterBits_internal.h"

namespace kyl::Algo::Deformation::Refinement {
namespace {

// Where vertices come unselected, these are to stay: new ones have no part in that.
bool AreAllSelected(const Mesh& mesh) { return mesh.CountSelectedVertices() == mesh.GetVertexCount(); }

}  // namespace

std::vector<GPointDouble> SomePointsOf(const GCloud& cloud) {
    constexpr std::size_t Enough = 2000;
    std::vector<GPointDouble> points;
    const std::size_t total = cloud.GetNumber(), count = std::min(total, Enough);
    for (std::size_t i = 0; i < count; ++i) {
        // With 5000 points the first stretches are 0 to 1 and 2 to 4. As there are never more
        // stretches than points, none is empty and the remainder is defined; up to 2000 points,
        // each is taken. An empty cloud skips the loop.
        const std::size_t begin = i * total / count, end = (i + 1) * total / count;
        const GPointDouble p = cloud.GetPoint(begin + ScatterBits(i) % (end - begin));
        if (p.IsValid()) points.push_back(p);
    }
    return points;
}

double DistanceOfPoints(const Settings& settings, double averageEdge) {
    // Zero stands for the average edge, and a distance that isn't set for no limit: an empty
    // optional doesn't equal 0.0.
    return settings.DistanceWrongPoint == 0.0 ? averageEdge : settings.DistanceWrongPoint.value_or(NoLimit);
}

std::vector<bool> FindFittingVertices(GPolyhedron& mesh, const GCloud& cloud, const Settings& settings,
                                      Thermometer* progress) {
    // Has to come before the search: whether a foot on a corner lies on the border is read from
    // the vertex's free edge attribute.
    mesh.SetAttribFreeEdge();
    Data::Primitive::TriangleSearchOctree octree(mesh, nullptr);
    constexpr double LargestGap = 0.25;  // of the area: what is larger wasn't scanned, and stays
    // If uncovered vertices are to move, every corner of a triangle hit by a point counts as
    // scanned, and no gap is too large to be judged by its surroundings. Otherwise, where the
    // points are dense enough to tell, a gap of 30 in an area of 100 is left as fitting, while one
    // of 20 fits only if all around it does.
    const ScanRules rules = settings.MoveNonCoveredVertices ? ScanRules{.Reach = NoLimit, .LargestGap = 1.0}
                                                            : ScanRules{settings.Reach, LargestGap};
    return FindFitting({.Cloud = &cloud,
                        .Poly = &mesh,
                        .Search = &octree,
                        .RejectBorderPoints = settings.Borders != KylRefine::GrowingBorders,
                        .DistanceMax = DistanceOfPoints(settings, KylRefine::GetAverageEdgLen(mesh)),
                        .CosAngleMax = settings.CosAngleMax,
                        .Progress = progress},
                       settings.DeviationError, rules);
}

std::optional<Slivers> FindUnfitSlivers(Mesh& mesh, const GCloud& cloud, const Settings& settings,
                                        const std::vector<bool>& fitting) {
    if (!settings.WorkOnSelection && !AreAllSelected(mesh)) return {};
    // All count as near unless TellReach says otherwise, which it doesn't when the distance
    // exceeds the size of the cloud. Chars, because several threads write to neighbouring
    // elements, which a vector of bools would pack into shared words.
    std::vector<char> isNear(mesh.GetVertexCount(), true);
    if (!settings.MoveNonCoveredVertices)
        TellReach(mesh.Convert(), cloud, DistanceOfPoints(settings, KylRefine::GetAverageEdgLen(mesh.Convert())),
                  [&](MeshVertex& v, bool isClose) { isNear[v.TableIndex] = isClose; });
    // Flips mark free edges, too, but those between two triangles are marked for the caller, and stay.
    const auto hasKeptEdge = [](const Triangle& t) {
        return std::ranges::any_of(std::array{0, 1, 2}, [&](int k) { return t.Neighbor[k] && t.GetAttribEdge(k); });
    };
    // One near corner is enough. The passes below ask this again, so they can't spread into
    // triangles that are unselected or have kept edges.
    const auto mayChange = [&](const Triangle& t) {
        return (t.IsSelected() || !settings.WorkOnSelection) && !hasKeptEdge(t) &&
               std::ranges::any_of(t.Vertex, [&](const MeshVertex* v) { return isNear[v->TableIndex]; });
    };
    std::vector<char> changes(mesh.GetTriangleCount());
    for (const Triangle* const t : mesh.GetTriangles())
        changes[t->TableIndex] = mayChange(*t) && !std::ranges::all_of(t->Vertex, [&](const MeshVertex* v) {
                                     return fitting[v->TableIndex];
                                 });
    // Among many that have few points, some fit by accident. A single long sliver that stays would cost the most.
    constexpr int Passes = 2;
    for (int i = 0; i < Passes; ++i) {
        // Each pass reads a copy, so its result doesn't hang on the order of the triangles. One
        // joins when at least two of its neighbours change, and none is ever taken out.
        const std::vector<char> before = changes;
        for (const Triangle* const t : mesh.GetTriangles())
            if (!before[t->TableIndex] && mayChange(*t))
                changes[t->TableIndex] =
                    std::ranges::count_if(t->Neighbor, [&](auto* n) { return n && before[n->TableIndex]; }) > 1;
    }
    return FindManySlivers(mesh, changes);
}

bool SplitAtRimOfScan(Mesh& mesh, const GCloud& cloud, const Settings& settings) {
    if (settings.MoveNonCoveredVertices || settings.WorkOnSelection || !AreAllSelected(mesh)) return false;
    constexpr int MostHalvings = 12, Steps = 6;
    constexpr double Small = 4.0;       // reaches
    constexpr double Sidewards = 2.0;   // a point may lie so much farther off than the surface does
    constexpr double NearlyAll = 0.95;  // of the points: the others may be strays
    std::vector<double> distances;
    {
        // The block ends the octree before the mesh it was built on is split.
        Data::Primitive::TriangleSearchOctree octree(mesh.Convert(), nullptr);
        for (const GPointDouble& p : SomePointsOf(cloud))
            if (const auto near = NearestTriangleTo(octree, p, settings.DistanceWrongPoint.value_or(NoLimit));
                near.Found)
                distances.push_back(std::sqrt(near.SquareDistance));
    }
    if (distances.empty()) return false;
    // Of 100 distances this is the one at index 94, and the few beyond it don't widen the reach.
    const auto farthest = distances.begin() + std::ptrdiff_t(NearlyAll * double(distances.size() - 1));
    std::ranges::nth_element(distances, farthest);
    const double reach = settings.Reach + Sidewards * *farthest;
    // With a Reach of 1 and points up to 0.5 off, the reach is 2 and the length 8. A minimal size
    // of 5 raises that to 10, so that halves don't fall below it.
    const double longest = std::max(Small * reach, 2.0 * settings.MinimalTriangleSize);
    constexpr double Low = 0.1;   // by that length
    std::vector<char> isOnWhole;  // by table indices: vertices of long border edges that stay whole
    const auto findWhole = [&] {
        // Each round of splits changes the table, so the flags are made anew.
        isOnWhole.assign(mesh.GetVertexCount(), false);
        if (settings.Borders != KylRefine::FixedBorders) return;
        for (const Triangle* const t : mesh.GetTriangles())
            for (int k = 0; k < 3; ++k) {
                const MeshVertex *const a = t->Vertex[k], *const b = t->Vertex[Data::Primitive::NextCorner(k)];
                if (!t->Neighbor[k] && (b->Position - a->Position).Length() > longest)
                    isOnWhole[a->TableIndex] = isOnWhole[b->TableIndex] = true;
            }
    };
    // Beside such an edge, triangles don't get shorter, but lower each time. Other low ones, as of a pipe, do get
    // short.
    const auto isLarge = [&](const Triangle& t) {
        const double edge = t.LongestEdge();
        const bool isBeside = std::ranges::any_of(t.Vertex, [&](const auto* v) { return isOnWhole[v->TableIndex]; });
        // Twice the area is the longest edge times the height over it. Beside a whole border edge,
        // with a length of 8, the height must exceed 0.8, or halving would go on without end in
        // sight.
        return edge > longest && (!isBeside || 2.0 * t.GetArea() > Low * longest * edge);
    };
    // Tests a grid of 28 places, corners and edges included, and asks the cloud no more once one
    // place was met and another missed. Gaps finer than the grid can go unnoticed.
    const auto isScannedInPart = [&](const Triangle& t) {
        bool isMet = false, isMissed = false;
        for (int i = 0; i <= Steps; ++i)
            for (int j = 0; i + j <= Steps && !(isMet && isMissed); ++j) {
                const GPointDouble p = t.Corner(0) + double(i) / Steps * (t.Corner(1) - t.Corner(0)) +
                                       double(j) / Steps * (t.Corner(2) - t.Corner(0));
                (cloud.IsPointCloseTo(reach, p) ? isMet : isMissed) = true;
            }
        return isMet && isMissed;
    };
    bool isAnySplit = false;
    for (int i = 0; i < MostHalvings; ++i) {
        ThrowIfStopped(settings.ProgressBar);
        findWhole();
        std::vector<char> isWanted(mesh.GetTriangleCount());
        // The size is tested first, as it spares most small triangles the many questions to the
        // cloud.
        ForEach(mesh.Convert().Triangles,
                [&](const Triangle& t) { isWanted[t.TableIndex] = isLarge(t) && isScannedInPart(t); });
        constexpr double MostOfEach = 6.0;  // new triangles, with those of its neighbours
        const std::uint32_t before = mesh.GetTriangleCount();
        const auto count = double(std::ranges::count(isWanted, true));
        // The round is given up beforehand if it might exceed the limit: 1000 triangles with 100
        // wanted may become 1600.
        if (count == 0.0 || before + MostOfEach * count > settings.MaxTriangles) break;
        RemeshInternal::SplitEdgesOf(
            std::vector<bool>(isWanted.begin(), isWanted.end()),
            {.SquaredEdgeLength = longest * longest, .ProcessBorderEdges = settings.Borders != KylRefine::FixedBorders},
            mesh);
        // Without a new triangle, the next round would want the same ones again.
        if (mesh.GetTriangleCount() == before) break;
        isAnySplit = true;
    }
    // All were selected on entry, and the new vertices must be too, or FindUnfitSlivers would take
    // them for ones that are to stay.
    if (isAnySplit) mesh.SelectAllVertices();
    return isAnySplit;
}

}  // namespace kyl::Algo::Deformation::Refinement
