// Points are sorted by their voxels, and the best one of each becomes a bit in the cloud's new tables. "Better" is a
// total order, so it doesn't matter who comes first.
//
// Most points lose. A cache tells them so before, which leaves few to sort.
#include "kyl/algo/filter/CloudVoxelize.h"

#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <tuple>
#include <vector>

#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/LargeArray.h"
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
    CloudVoxelize_internal(double side, const GBBox& box, const GCloud& cloud)
        : m_Cloud(cloud),
          m_Side(side),
          m_Reciprocal(1.0 / side),
          m_Origin(box.GetLowerPt()),
          m_Nearest(cloud.GetNumber()),
          m_Items(cloud.GetNumber()) {
        // One more than fits: points on the upper faces may begin a layer of their own.
        for (std::size_t a = 0; a < 3; ++a)
            m_Layers[a] = std::max(std::ceil(box.GetDiagonal()[a] * m_Reciprocal), 1.0) + 1.0;
    }

    bool HasKeyForEachVoxel() const { return m_Layers.x * m_Layers.y * m_Layers.z < 0x1p63; }

    // Several threads may call it together.
    void InsertPoints(std::size_t first, std::size_t last) {
        std::vector<VoxelItem> items;
        for (const auto& [p, point] :
             Data::Cloud::CloudRange(m_Cloud, first, last, Component::Coordinate(), Component::CloudPointInfo())) {
            const GVector3 t = (p - m_Origin) * m_Reciprocal;
            const auto isInside = [&](std::size_t a) { return t[a] >= 0.0 && t[a] < m_Layers[a]; };
            if (!isInside(0) || !isInside(1) || !isInside(2)) continue;
            const auto i = std::int64_t(t.x), j = std::int64_t(t.y), k = std::int64_t(t.z);
            // The cache knows voxels by their lowest bits, in which those of a regular grid would be alike.
            const std::uint64_t voxel =
                ScatterBits(std::uint64_t(i + std::int64_t(m_Layers.x) * (j + std::int64_t(m_Layers.y) * k)));
            const GPointDouble centre = m_Origin + GVector3(double(i) + 0.5, double(j) + 0.5, double(k) + 0.5) * m_Side;
            const double square = (centre - p).SquareLength();
            if (m_Nearest.MayWin(voxel, square * m_Reciprocal * m_Reciprocal))
                items.push_back({voxel, square, {point.Subset->GetIndexInCloud(), point.Index}});
        }
        std::ranges::copy(items, m_Items.begin() + std::ptrdiff_t(m_ItemCount.fetch_add(items.size())));
    }

    // The winners, for each subset.
    std::vector<QuickTableOfBit> GetBitTables(Thermometer* progress) {
        m_Items.resize(m_ItemCount);
        oneapi::tbb::parallel_sort(m_Items.begin(), m_Items.end(),
                                   [](const VoxelItem& a, const VoxelItem& b) { return a.Voxel < b.Voxel; });
        std::vector<QuickTableOfBit> tables;
        for (const GCloudSubset* const subset : m_Cloud.GetSubsets()) tables.emplace_back(subset->GetTotalNumber());
        const auto judgeVoxel = [&](std::size_t i) {
            const std::uint64_t voxel = m_Items[i].Voxel;
            if (i > 0 && m_Items[i - 1].Voxel == voxel) return;
            const VoxelItem* best = &m_Items[i];
            while (++i < m_Items.size() && m_Items[i].Voxel == voxel)
                if (IsBetter(m_Items[i], *best)) best = &m_Items[i];
            tables[best->Point.Subset].SwitchOnShared(best->Point.Position);
        };
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices(m_Items), judgeVoxel, progress);
        return tables;
    }

private:
    struct VoxelItem {
        std::uint64_t Voxel;
        double SquareDistance;  // from its centre
        Data::Cloud::GCloudPointRef Point;
    };

    bool IsBetter(const VoxelItem& a, const VoxelItem& b) const {
        if (a.SquareDistance != b.SquareDistance) return a.SquareDistance < b.SquareDistance;
        return GetTieBreak(a.Point) < GetTieBreak(b.Point);
    }
    std::tuple<double, double, double, std::uint32_t, std::uint32_t> GetTieBreak(
        const Data::Cloud::GCloudPointRef& point) const {
        const GCloudSubset& subset = *m_Cloud.GetSubsets()[point.Subset];
        const GPointDouble p = subset.GetMatrix() * GPointDouble(subset.GetData().GetPoints()[point.Position]);
        return {p.x, p.y, p.z, point.Subset, point.Position};
    }

    const GCloud& m_Cloud;
    double m_Side, m_Reciprocal;
    GPointDouble m_Origin;
    GVector3 m_Layers;  // whole numbers, along each axis
    NearestSoFar m_Nearest;
    LargeArray<VoxelItem> m_Items;  // in any order, and as many as are counted
    std::atomic<std::size_t> m_ItemCount = 0;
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
    Details::CloudVoxelize_internal voxels(iParam.SamplingValue, box, cloud);
    if (!voxels.HasKeyForEachVoxel()) return ExitCode::InvalidSamplingValue;

    cloud.AutoCompacts = false;
    const ScopeBase compactsAgain([&] { cloud.AutoCompactReset(); });
    ProgressStages progress(iParam.ProgressBar, {1, 1});
    Multithread::TBBHelper::ParallelForRange(
        Multithread::Indices(0, cloud.GetNumber(), Data::Cloud::PointsPerChunk),
        [&](const auto& chunk) { voxels.InsertPoints(*chunk.begin(), *chunk.end()); }, progress.Next());
    const auto winners = voxels.GetBitTables(progress.Next());

    const Data::Cloud::ScopeOctreeRegen scope(cloud);
    for (GCloudSubset* const subset : cloud.GetSubsets()) subset->ApplyBitTable(winners[subset->GetIndexInCloud()]);
    return ExitCode::Success;
}

}  // namespace

ExitCode CloudVoxelize::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.SamplingValue, ioParam.Cloud.Convert(), iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionOccurred, Run, iParam, ioParam.Cloud.Convert());
}

}  // namespace kyl::Algo::Filter
