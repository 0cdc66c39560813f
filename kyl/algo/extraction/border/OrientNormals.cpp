// As Hoppe and others do it: the normals spread their side along a minimum spanning tree of the graph of neighbours,
// which crosses sharp bends last. The weights are rounded to a few levels, so nothing needs sorting.
//
// The tree isn't built. Each point is in the union-find twice, as it is and turned over, and two normals that agree
// unite both pairs alike. So each piece exists twice as well, and the one that turns fewer points over is taken.
#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <vector>

#include "kyl/algo/extraction/border/OrientNormals_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/partition/KDTree.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::Extraction::Details {

using Data::Cloud::CloudRange;
using Partition::Octree3D::KDTree;
namespace Component = Data::Cloud::Component;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr unsigned NeighborCount = 8;                                                 // that a side is carried on to
constexpr std::array<double, 7> LeastCosines{0.99, 0.97, 0.9, 0.75, 0.5, 0.25, 0.0};  // between the lines of normals

using Neighbors = std::array<std::uint32_t, NeighborCount>;  // the point itself where there are no more

std::vector<Neighbors> FindNeighbors(const GCloud& cloud, const KDTree& tree) {
    std::vector<Neighbors> neighbors(cloud.GetNumber());
    TBBHelper::ParallelForRange(Multithread::Indices(neighbors), [&](const auto& chunk) {
        Partition::Octree3D::KNNResultSet found;
        std::size_t i = *chunk.begin();
        for (const GPointDouble& point : CloudRange(cloud, i, *chunk.end(), Component::Coordinate())) {
            neighbors[i].fill(std::uint32_t(i));
            found.Init(NeighborCount + 1);  // it finds the point too
            if (IsFinite(point)) tree.KnnSearch(point, found, true);
            std::size_t count = 0;
            for (const auto& result : found.GetResults())
                if (result.Index != i && count < NeighborCount) neighbors[i][count++] = std::uint32_t(result.Index);
            ++i;
        }
    });
    return neighbors;
}

}  // namespace

void OrientNormals(GCloud& cloud, const KDTree& tree) {
    const std::vector<GVector3> normals = cloud.BuildNormalTable();
    if (normals.empty() || normals.size() > std::numeric_limits<std::uint32_t>::max() / 2) return;
    const auto count = std::uint32_t(normals.size());
    const std::vector<Neighbors> neighbors = FindNeighbors(cloud, tree);

    Collection::DisjointSets pieces(2 * count);  // from count on: turned over
    std::vector<std::uint32_t> open(count);      // points that may still unite with a neighbour
    std::iota(open.begin(), open.end(), 0);
    for (const double leastCosine : LeastCosines) {
        std::erase_if(open, [&](std::uint32_t i) {
            bool isDone = true;
            for (const std::uint32_t j : neighbors[i]) {
                const std::uint32_t own = pieces.find(i);
                if (own == pieces.find(j) || own == pieces.find(j + count)) continue;
                const double cosine = Dot(normals[i], normals[j]);
                if (cosine == 0.0 || std::abs(cosine) < leastCosine) {
                    isDone = false;
                    continue;
                }
                pieces.unite_lock_free(i, cosine > 0.0 ? j : j + count);
                pieces.unite_lock_free(i + count, cosine > 0.0 ? j + count : j);
            }
            return isDone;
        });
    }

    std::vector<std::uint32_t> unturned(2 * std::size_t(count));
    for (std::uint32_t i = 0; i < count; ++i) ++unturned[pieces.find(i)];
    std::uint32_t i = 0;
    for (auto&& normal : CloudRange(cloud, Component::WriteNormal)) {
        const std::uint32_t asItIs = pieces.find(i), turned = pieces.find(i + count);
        const bool isTurned =
            unturned[asItIs] != unturned[turned] ? unturned[asItIs] < unturned[turned] : turned < asItIs;
        if (isTurned) normal = -normals[i];
        ++i;
    }
}

}  // namespace kyl::Algo::Extraction::Details
