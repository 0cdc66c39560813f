// After Hoppe and others, "Surface reconstruction from unorganized points": the side spreads along a minimum spanning
// tree of the graph of neighbours, so that it takes the safest steps first and crosses sharp edges last. A step is safe
// when the two normals are nearly parallel and it runs within the surface; one along the normal would lead to the other
// face of a thin wall. Safety is rounded to a few levels, so nothing needs sorting.
//
// The tree isn't built. Each point is in the union-find twice, as it is and turned over, and two normals that agree
// unite both pairs alike. So each piece exists twice as well, and the copy in which its first point isn't turned
// counts.
//
// VoxBaseMultiNormals.cpp compares the normals of octree leaves as if mirrored halfway between them, which leads around
// the edge of a thin wall. Single points are too close for that: where they are noisy, many pairs look like such walls.
#include "kyl/partition/UnifySides_internal.h"

#include <array>
#include <cmath>
#include <limits>
#include <numeric>

#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/partition/KDTree.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Partition {
namespace {

constexpr unsigned NeighborCount = 8;                                                 // that a side is carried on to
constexpr std::array<double, 7> LeastSafeties{0.97, 0.9, 0.75, 0.5, 0.25, 0.1, 0.0};  // of the steps of each round

using Neighbors = std::array<std::uint32_t, NeighborCount>;  // the point itself where there are no more

std::vector<Neighbors> FindNeighbors(std::span<const GPointDouble> points, const Octree3D::KDTree& tree,
                                     Thermometer* progress) {
    std::vector<Neighbors> neighbors(points.size());
    const auto find = [&](const auto& chunk) {
        Octree3D::KNNResultSet found;
        for (const std::size_t i : chunk) {
            neighbors[i].fill(std::uint32_t(i));
            found.Init(NeighborCount + 1);  // it finds the point too
            if (IsFinite(points[i])) tree.KnnSearch(points[i], found, false);
            std::size_t count = 0;
            for (const auto& result : found.GetResults())
                if (result.Index != i && count < NeighborCount) neighbors[i][count++] = std::uint32_t(result.Index);
        }
    };
    Multithread::TBBHelper::ParallelForRange(Multithread::Indices(neighbors), find, progress);
    return neighbors;
}

}  // namespace

UnifiedSides UnifySides(std::span<const GPointDouble> points, std::span<const GVector3> normals,
                        const Octree3D::KDTree& tree, const std::vector<std::uint8_t>& hasSide, Thermometer* progress) {
    if (points.size() >= std::numeric_limits<std::uint32_t>::max() / 2) return {std::vector<bool>(points.size()), {}};
    ProgressStages stages(progress, {1, 1});
    const std::vector<Neighbors> neighbors = FindNeighbors(points, tree, stages.Next());
    General::ThermProgress levels(stages.Next(), LeastSafeties.size());

    const auto count = std::uint32_t(points.size()), known = count;  // "known" leads the points that have a side
    const std::uint32_t turned = count + 1;                          // from here on: turned over
    Collection::DisjointSets sets(2 * turned);
    const auto unite = [&](std::uint32_t i, std::uint32_t j, bool areAlike) {
        sets.unite_lock_free(i, areAlike ? j : j + turned);
        sets.unite_lock_free(i + turned, areAlike ? j + turned : j);
    };
    for (std::uint32_t i = 0; i < hasSide.size(); ++i)
        if (hasSide[i]) unite(i, known, true);

    std::vector<std::uint32_t> open(count);  // points that may still unite with a neighbour
    std::iota(open.begin(), open.end(), 0);
    for (const double leastSafety : LeastSafeties) {
        std::erase_if(open, [&](std::uint32_t i) {
            bool isDone = true;
            for (const std::uint32_t j : neighbors[i]) {
                const std::uint32_t own = sets.find(i);
                if (own == sets.find(j) || own == sets.find(j + turned)) continue;
                const double cosine = Dot(normals[i], normals[j]);
                const double steepness = std::abs(Dot(normals[i], (points[j] - points[i]).Normalized()));
                if (cosine != 0.0 && std::abs(cosine) * (1.0 - steepness) >= leastSafety)
                    unite(i, j, cosine > 0.0);
                else
                    isDone = false;
            }
            return isDone;
        });
        levels.Progress(1, General::ProgressMode::Increment);
    }

    constexpr std::uint32_t None = std::numeric_limits<std::uint32_t>::max();
    std::vector<std::uint32_t> pieceOf(2 * std::size_t(turned), None);  // for the roots of the copies that count
    std::uint32_t pieceCount = 0;
    pieceOf[sets.find(known)] = pieceCount++;
    UnifiedSides sides{std::vector<bool>(count), {}};
    for (std::uint32_t i = 0; i < count; ++i) {
        std::uint32_t& piece = pieceOf[sets.find(i)];
        sides.IsTurned[i] = piece == None && pieceOf[sets.find(i + turned)] != None;
        if (piece == None && !sides.IsTurned[i]) piece = pieceCount++;
    }
    sides.Pieces = {pieceCount, [&](const auto& add) {
                        for (std::uint32_t i = 0; i < count; ++i)
                            add(pieceOf[sets.find(sides.IsTurned[i] ? i + turned : i)], i);
                    }};
    return sides;
}

}  // namespace kyl::Partition
