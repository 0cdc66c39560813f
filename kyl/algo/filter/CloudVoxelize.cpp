// All cores put their points into one concurrent hash map, which holds the best point so far of each voxel. "Better" is
// a total order, so it doesn't matter who comes first. The winners then become the cloud's tables of bits.
//
// Most points lose. A cache in front of the map tells them so without a lock, which is where the time would go.
#include "kyl/algo/filter/CloudVoxelize.h"

#include <libcuckoo/cuckoohash_map.hh>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <optional>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/ScatterBits_internal.h"
#include "kyl/platform/Scope.h"

namespace kyl::Algo::Filter {

namespace Component = Data::Cloud::Component;
using Collection::QuickTableOfBit;
using Data::Cloud::GCloudSubset;
using ExitCode = CloudVoxelize::ExitCode;

namespace Details {
namespace {

// For some voxels, roughly how near a point has come to the centre. A cache: the low bits of a key choose its pair of
// slots, so within these they are free to hold the distance. Threads may overwrite each other's entries; each of them
// is true.
class NearestSoFar {
public:
    explicit NearestSoFar(std::size_t pointCount)
        : m_LowBits(std::bit_ceil(std::clamp<std::size_t>(pointCount / 2, 1, MostPairs)) - 1),
          m_Slots(MakeLarge<std::uint64_t>(2 * (m_LowBits + 1), m_LowBits)) {}  // so far that it beats none

    // False when a nearer point of the voxel is known; else this one is remembered. Distances run from 0 to 1.
    bool MayWin(std::uint64_t key, double distance) {
        const std::uint64_t voxel = key & ~m_LowBits;
        const std::uint64_t entry = voxel | std::uint64_t(std::min(1.0, distance) * double(m_LowBits));
        const std::atomic_ref first(m_Slots[2 * (key & m_LowBits)]), second(m_Slots[2 * (key & m_LowBits) + 1]);
        const std::uint64_t inFirst = first.load(std::memory_order_relaxed) & ~m_LowBits;
        // Whoever is there first stays: voxels that drove each other out would both be forgotten all the time.
        const std::atomic_ref slot = inFirst == voxel || inFirst == 0 ? first : second;
        const std::uint64_t known = slot.load(std::memory_order_relaxed);
        if ((known & ~m_LowBits) == voxel && known < entry) return false;
        slot.store(entry, std::memory_order_relaxed);
        return true;
    }

private:
    static constexpr std::size_t MostPairs = 1 << 19;  // 8 MB, which the processor's cache still holds

    std::uint64_t m_LowBits;
    std::vector<std::uint64_t> m_Slots;
};

class CloudVoxelize_internal {
public:
    using BitTables = std::unordered_map<const GCloudSubset*, QuickTableOfBit>;

    CloudVoxelize_internal(double side, const GBBox& box, std::size_t pointCount)
        : m_Side(side), m_Reciprocal(1.0 / side), m_Origin(box.GetLowerPt()), m_Nearest(pointCount) {
        // One more than fits: points on the upper faces may begin a layer of their own.
        for (std::size_t a = 0; a < 3; ++a)
            m_Layers[a] = std::max(std::ceil(box.GetDiagonal()[a] * m_Reciprocal), 1.0) + 1.0;
    }

    bool HasKeyForEachVoxel() const { return m_Layers.x * m_Layers.y * m_Layers.z < 0x1p63; }

    // Growing the map stalls all threads, and takes ten times as long as filling it. So the voxels are estimated first,
    // by linear counting: each switches on one of m bits, and v voxels leave the share exp(-v / m) of them off.
    void ReserveFor(const GCloud& cloud, Thermometer* progress) {
        QuickTableOfBit seen(std::bit_ceil(cloud.GetNumber() + 1));
        const auto see = [&](std::size_t, const GPointDouble& p) {
            if (const auto voxel = VoxelOf(p)) seen.SwitchOnShared(voxel->Key & (seen.size() - 1));
        };
        ParallelForEachPoint(cloud, progress, see, Component::Coordinate());
        const auto bits = double(seen.size());
        const double voxels = -bits * std::log1p(-double(seen.GetNumberOnBits()) / bits);
        m_Voxels.reserve(std::size_t(1.25 * voxels));  // a map that is nearly full is slow too
    }

    // Whether the point is the best one of its voxel so far. For several threads at once.
    bool InsertPoint(const GPointDouble& p, const GCloudSubset* subset, std::uint64_t position) {
        const auto voxel = VoxelOf(p);
        if (!voxel) return false;
        const MapOctreeItem item{(voxel->Centre - p).SquareLength(), subset, position};
        if (!m_Nearest.MayWin(voxel->Key, item.SquareDistance * m_Reciprocal * m_Reciprocal)) return false;
        bool isBest = true;
        const auto compete = [&](MapOctreeItem& best) {
            isBest = item.IsBetterThan(best);
            if (isBest) best = item;
        };
        m_Voxels.upsert(voxel->Key, compete, item);
        return isBest;
    }

    // The winners, for the subsets that have some.
    BitTables GetBitTables(Thermometer* progress) {
        BitTables tables;
        General::ThermProgress steps(progress, double(m_Voxels.size()));
        for (const auto& [key, item] : m_Voxels.lock_table()) {
            tables.try_emplace(item.Subset, item.Subset->GetTotalNumber()).first->second.SetBit(item.Position, true);
            steps.Progress(1.0, ProgressMode::Increment);
        }
        return tables;
    }

private:
    struct MapOctreeItem {
        double SquareDistance;  // from the centre of the voxel
        const GCloudSubset* Subset;
        std::uint64_t Position;

        bool IsBetterThan(const MapOctreeItem& other) const {
            if (SquareDistance != other.SquareDistance) return SquareDistance < other.SquareDistance;
            return GetTieBreak() < other.GetTieBreak();
        }
        std::tuple<double, double, double, std::uint32_t, std::uint64_t> GetTieBreak() const {
            const GPointDouble p = Subset->GetMatrix() * GPointDouble(Subset->GetData().GetPoints()[Position]);
            return {p.x, p.y, p.z, Subset->GetIndexInCloud(), Position};
        }
    };

    struct Voxel {
        std::uint64_t Key = 0;
        GPointDouble Centre;
    };

    // None outside the grid.
    std::optional<Voxel> VoxelOf(const GPointDouble& p) const {
        const GVector3 t = (p - m_Origin) * m_Reciprocal;
        const auto isInside = [&](std::size_t a) { return t[a] >= 0.0 && t[a] < m_Layers[a]; };
        if (!isInside(0) || !isInside(1) || !isInside(2)) return std::nullopt;
        const auto i = std::int64_t(t.x), j = std::int64_t(t.y), k = std::int64_t(t.z);
        // The map takes keys for their own hashes, and gives up on those of a regular grid, which crowd into few
        // buckets.
        return Voxel{ScatterBits(std::uint64_t(i + std::int64_t(m_Layers.x) * (j + std::int64_t(m_Layers.y) * k))),
                     m_Origin + GVector3(double(i) + 0.5, double(j) + 0.5, double(k) + 0.5) * m_Side};
    }

    double m_Side, m_Reciprocal;
    GPointDouble m_Origin;
    GVector3 m_Layers;  // whole numbers, along each axis
    NearestSoFar m_Nearest;
    libcuckoo::cuckoohash_map<std::uint64_t, MapOctreeItem> m_Voxels;
};

}  // namespace
}  // namespace Details

namespace {

// The box that a cloud keeps is moved along with it, and may then miss its outermost points by a rounding error.
GBBox MeasureBox(const GCloud& cloud) {
    const auto widen = [&](const auto& chunk, GBBox box) {
        for (const GPointDouble& p :
             Data::Cloud::CloudRange(cloud, *chunk.begin(), *chunk.end(), Component::Coordinate()))
            if (p.IsValid()) box.Update(p);
        return box;
    };
    return Multithread::TBBHelper::ParallelReduce(
        Multithread::Indices(0, cloud.GetNumber(), Data::Cloud::PointsPerChunk), GBBox(), widen, std::plus());
}

ExitCode Run(const CloudVoxelize::Input& iParam, GCloud& cloud) {
    DebugTool::Dump().Cloud("CloudVoxelize_Cloud", cloud);
    if (cloud.GetNumber() == 0) return ExitCode::EmptyCloud;
    if (!(iParam.SamplingValue > 0.0)) return ExitCode::InvalidSamplingValue;
    const GBBox box = MeasureBox(cloud);
    if (box.GetDiagonalLength() <= Math::Utility::EPSIL_DBLE) return ExitCode::InvalidBoundingBox;
    Details::CloudVoxelize_internal voxels(iParam.SamplingValue, box, cloud.GetNumber());
    if (!voxels.HasKeyForEachVoxel()) return ExitCode::InvalidSamplingValue;

    cloud.AutoCompacts = false;
    const ScopeBase compactsAgain([&] { cloud.AutoCompactReset(); });
    ProgressStages progress(iParam.ProgressBar, {1, 3, 1});
    voxels.ReserveFor(cloud, progress.Next());
    const auto insert = [&](std::size_t, const auto& read) {
        const auto& [p, point] = read;
        voxels.InsertPoint(p, point.Subset, point.Index);
    };
    ParallelForEachPoint(cloud, progress.Next(), insert, Component::Coordinate(), Component::CloudPointInfo());
    auto winners = voxels.GetBitTables(progress.Next());

    const Data::Cloud::ScopeOctreeRegen scope(cloud);
    for (GCloudSubset* const subset : cloud.GetSubsets())
        subset->ApplyBitTable(winners.try_emplace(subset, subset->GetTotalNumber()).first->second);
    return ExitCode::Success;
}

}  // namespace

ExitCode CloudVoxelize::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.SamplingValue, ioParam.Cloud.Convert(), iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionOccurred, Run, iParam, ioParam.Cloud.Convert());
}

}  // namespace kyl::Algo::Filter
