// Measures each point of a cloud on all cores. Points near each other are measured one after the other, in the order of
// a coarse grid, since their searches then pass through the same part of an octree while it is in the cache.
#include "kyl/algo/analysis/PointDeviations_internal.h"

#include <vector>

#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::Analysis::Inspection_internal {

using namespace Data::Cloud;
using namespace Data::ExtraData;
using Data::GCompHelper;
using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

// One type of extra data, to be written by several threads.
template <class T>
class Column {
public:
    Column(GCloud& cloud, bool isWanted) {
        if (!isWanted) return;
        const int type = General::GetFactoryTypeId<T>();
        cloud.AddExtraData(type);
        cloud.UnshareExtraData(type);
        cloud.GetExtraDataForEachSubset(type, m_Blocks);
    }
    typename T::Value* At(const PointInfo& point) const {  // null unless it was wanted
        if (m_Blocks.empty()) return nullptr;
        return static_cast<typename T::Value*>(m_Blocks[point.Subset->GetIndexInCloud()]->GetElm(point.Index));
    }

private:
    std::vector<GCloud::Container> m_Blocks;
};

// The cells of a grid over a cloud, numbered as a walk through an octree would meet them.
class CoarseGrid {
public:
    static constexpr int Levels = 6, Side = 1 << Levels, Count = Side * Side * Side;  // cells: 64 along each axis

    explicit CoarseGrid(const GCloud& cloud) : m_Low(cloud.GetLowerPoint()), m_Scale(Side / cloud.GetMaxDimension()) {}

    std::uint32_t CellOf(const GPointDouble& p) const {
        const GVector3 place = (p - m_Low) * m_Scale;
        std::uint32_t cell = 0;
        for (int axis = 0; axis < 3; ++axis) {
            const auto step = std::uint32_t(place[axis] > 0.0 ? std::min(place[axis], Side - 1.0) : 0.0);
            for (int level = 0; level < Levels; ++level) cell |= (step >> level & 1) << (3 * level + axis);
        }
        return cell;
    }

private:
    GPointDouble m_Low;
    double m_Scale;
};

InspectedPoint Inspected(const PointInfo& point, std::size_t index) {
    return {point, index, point.Subset->GetMatrix() * GPointDouble(*point.Point)};
}

// Of the points with the indices first up to, not including, last.
ValueRange MeasureByPlace(const GCloud& cloud, std::size_t first, std::size_t last, const Measure& measure,
                          General::Thermometer* progress) {
    const CoarseGrid grid(cloud);
    std::vector<PointInfo> points(last - first);
    std::vector<std::uint32_t> cells(points.size());
    TBBHelper::ParallelForRange(Indices(first, last), [&](const auto& chunk) {
        std::size_t i = *chunk.begin() - first;
        for (auto&& [point, position] :
             CloudRange(cloud, *chunk.begin(), *chunk.end(), Component::CloudPointInfo(), Component::Coordinate())) {
            points[i] = point;
            cells[i++] = grid.CellOf(position);
        }
    });
    const Collection::PackedLists<std::uint32_t> pointsOfCells(CoarseGrid::Count, [&](const auto& add) {
        for (std::uint32_t i = 0; i < cells.size(); ++i) add(cells[i], i);
    });

    // What lies near each other is spread over memory, so each point is asked for some steps before its turn.
    const auto measureChunk = [&](const auto& chunk, ValueRange range) {
        constexpr std::ptrdiff_t Ahead = 8;
        for (auto i = chunk.begin(); i != chunk.end(); ++i) {
            const std::ptrdiff_t left = chunk.end() - i;
            if (left > 2 * Ahead) __builtin_prefetch(&points[i[2 * Ahead]]);
            if (left > Ahead) __builtin_prefetch(points[i[Ahead]].Point);
            if (const auto value = measure(Inspected(points[*i], first + *i)).Value) range.Add(float(*value));
        }
        return range;
    };
    return TBBHelper::ParallelReduce(TBBHelper::MakeBlockedRange(pointsOfCells.Values), ValueRange(), measureChunk,
                                     ValueRange::Join, progress);
}

ValueRange MeasureAsStored(const GCloud& cloud, const Measure& measure, General::Thermometer* progress) {
    const auto measureChunk = [&](const auto& chunk, ValueRange range) {
        std::size_t i = *chunk.begin();
        for (const PointInfo& point : CloudRange(cloud, i, *chunk.end(), Component::CloudPointInfo()))
            if (const auto value = measure(Inspected(point, i++)).Value) range.Add(float(*value));
        return range;
    };
    return TBBHelper::ParallelReduce(Indices<std::size_t>(0, cloud.GetNumber()), ValueRange(), measureChunk,
                                     ValueRange::Join, progress);
}

}  // namespace

GVector3 InspectedPoint::ScanningDirection() const {
    return GCloudSubset::GetScanningDirectionOfPoint(Stored, true, ScanFeatureStorage::None).Normalized();
}

GVector3 InspectedPoint::Normal() const { return GCloudSubset::GetNormalExtraDataOfPoint(Stored); }

void ValueRange::GiveTo(GCloud& cloud) const {
    cloud.SetValMin(Min);
    cloud.SetValMax(Max);
}

ValueRange MeasurePoints(const GCloud& cloud, Order order, const Measure& measure, General::Thermometer* progress) {
    constexpr std::size_t FewestToSort = 4096, MostAtOnce = 1 << 21;  // each takes 32 bytes meanwhile
    const std::size_t count = cloud.GetNumber();
    if (order == Order::AsStored || count < FewestToSort) return MeasureAsStored(cloud, measure, progress);
    ValueRange range;
    for (std::size_t first = 0; first < count; first += MostAtOnce) {
        const std::size_t last = std::min(first + MostAtOnce, count);
        General::Thermometer share(double(last - first) / double(count), progress);
        range = ValueRange::Join(range, MeasureByPlace(cloud, first, last, measure, &share));
    }
    return range;
}

ValueRange StoreDeviations(GCloud& cloud, int mask, Order order, const Measure& measure,
                           General::Thermometer* progress) {
    SetValueType(cloud, GCloud::FloatValue);
    const Column<CloudInspectionExtraData> values(cloud, true);
    const Column<CloudProjPointExtraData> feet(cloud, mask & GCompHelper::ProjMask_StoreProjPoint);
    const Column<CloudProjDirExtraData> directions(cloud, mask & GCompHelper::ProjMask_StoreProjDir);
    const auto measureAndStore = [&](const InspectedPoint& point) {
        const Deviation found = measure(point);
        values.At(point.Stored)->SetValueFloat(float(found.Value.value_or(NoValue)));
        if (auto* const slot = feet.At(point.Stored)) StoreTransformedProjPoint(point.Stored, *slot, found.Foot);
        if (auto* const slot = directions.At(point.Stored)) StoreRotatedProjDir(point.Stored, *slot, found.Direction);
        return found;
    };
    return MeasurePoints(cloud, order, measureAndStore, progress);
}

void StoreTransformedProjPoint(const PointInfo& at, GPointSimple& slot, const GPointDouble& point) {
    slot = GPointSimple(at.Subset->GetInverseMatrix() * point);
}

void StoreRotatedProjDir(const PointInfo& at, GPointSimple& slot, const GVector3& direction) {
    slot = GPointSimple(GPointDouble(at.Subset->GetInverseMatrix() * direction));
}

void MovePoints(GCloud& cloud, std::span<const GPointDouble> places) {
    if (places.empty()) return;
    cloud.SetThreadSafe();
    auto place = places.begin();
    for (auto&& point : CloudRange(cloud, Component::EditCoordinate())) point.SetValue(*place++);
}

}  // namespace kyl::Algo::Analysis::Inspection_internal
