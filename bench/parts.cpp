// Parts of a cloud of four million points: hiding and showing them, all at once and by a list; a snapshot; a cloud of
// one part.
#include <benchmark/benchmark.h>

#include <random>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/split/SplitEDataContainer.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/partition/selection/Select.h"
#include "kyl/platform/table/TableCluster.h"

namespace {

using namespace kyl::Data::Cloud;

GCloud& Cloud() {  // of four parts
    static GCloud cloud = [] {
        std::mt19937 random(1);
        std::vector<kyl::Math::Algebra::GPointSimple> points;
        for (int i = 0; i < 4'000'000; ++i) points.emplace_back(float(random() % 1000), float(random() % 1000), 0.0f);
        GCloud c;
        c.AddPointsInMemory(points);
        return c;
    }();
    if (!cloud.GetSplitEData()) {
        std::mt19937 random(1);
        using Part = kyl::Data::ExtraData::CloudSplitColorExtraData;
        for (auto& part : CloudRange(cloud, Component::WriteExtraData<Part>())) part = random() % 4;
        cloud.UpdateSplitEData({1, 2, 3, 4});
    }
    return cloud;
}

void HideAndShow(benchmark::State& state) {
    GCloud& cloud = Cloud();
    GCloud::SplitEDataContainer before;
    cloud.DuplicateSplitEDataToContainer(before);
    unsigned short part = 0;
    unsigned flags = 0;
    for (auto _ : state) {
        cloud.InvertSplitEDataParts(part, &before, flags, {}, nullptr, nullptr);
        flags = GCloud::SplitIntoExisting;
    }
    cloud.ApplySplitEDataContainer(before);
}
BENCHMARK(HideAndShow)->Unit(benchmark::kMillisecond)->UseRealTime();

void HideByList(benchmark::State& state) {
    GCloud& cloud = Cloud();
    GCloud::SplitEDataContainer before;
    cloud.DuplicateSplitEDataToContainer(before);
    kyl::Partition::Selection::SelectedList list;
    for (const PointInfo& point : CloudRange(cloud, Component::CloudPointInfo()))
        list.New(kyl::Partition::Selection::SelectedComp{point.Point, 0.0, point.Subset});
    unsigned short part = 0;
    for (auto _ : state) {
        cloud.PopulateToSplitEDataFromSelectedComp(&list, part, 0, {}, nullptr, nullptr, nullptr);
        state.PauseTiming();
        cloud.ApplySplitEDataContainer(before);
        state.ResumeTiming();
    }
}
BENCHMARK(HideByList)->Unit(benchmark::kMillisecond)->UseRealTime();

void Snapshot(benchmark::State& state) {
    GCloud::SplitEDataContainer snapshot;
    for (auto _ : state) Cloud().DuplicateSplitEDataToContainer(snapshot);
}
BENCHMARK(Snapshot)->Unit(benchmark::kMillisecond)->UseRealTime();

void CloudOfOnePart(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(Cloud().CreateFromSplitEData(2, nullptr));
}
BENCHMARK(CloudOfOnePart)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
