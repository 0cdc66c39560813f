// The octree of ten million points of a bumpy surface: filled at once on one thread and on all, point by point,
// walked from coarse to fine, given normals, and destroyed. The counters tell the points of a second and, for a million
// points, the memory that each of them costs. Run with --benchmark_enable_random_interleaving --benchmark_repetitions=5
// and compare the smallest times.
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <tbb/global_control.h>

#include <cmath>
#include <memory>
#include <random>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/triangle/CreateOptimStruct.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxBaseMultiPointCursor.h"

namespace {

using namespace kyl;
using Data::Cloud::GCloud;
using Math::Algebra::GPointSimple;
using Partition::Octree3D::CreateOptimStruct;
using Partition::Octree3D::VoxBaseMulti;

enum Order { Scanned, Shuffled };

const GCloud& Surface(Order order, std::size_t count) {
    static std::unique_ptr<GCloud> clouds[2];
    std::unique_ptr<GCloud>& cloud = clouds[order];
    if (cloud && cloud->GetNumber() == count) return *cloud;
    std::mt19937 random(1);
    const auto lines = std::size_t(std::sqrt(double(count)));
    std::vector<GPointSimple> points;
    for (std::size_t i = 0; i < count; ++i) {
        const double noise = double(random()) / 4294967296.0;
        const double u = order == Scanned ? double(i / lines) / double(lines) : noise;
        const double v = order == Scanned ? double(i % lines) / double(lines) : double(random()) / 4294967296.0;
        const double r = 100 + 5 * std::sin(20 * u) * std::cos(30 * v) + 0.01 * noise;
        const double a = 3 * u, b = 3 * v;
        points.emplace_back(float(r * std::sin(a) * std::cos(b)), float(r * std::sin(a) * std::sin(b)),
                            float(r * std::cos(a)));
    }
    cloud = std::make_unique<GCloud>();
    cloud->AddPointsInMemory(points);
    return *cloud;
}

std::unique_ptr<VoxBaseMulti> EmptyOctree(const GCloud& cloud) {
    auto octree = std::make_unique<VoxBaseMulti>();
    octree->Init(cloud.GetLowerPoint(), cloud.GetUpperPoint(), 0.0, 64, 0, {});
    return octree;
}

void Fill(benchmark::State& state) {
    const GCloud& cloud = Surface(Order(state.range(1)), 10'000'000);
    const tbb::global_control control(tbb::global_control::max_allowed_parallelism, std::size_t(state.range(0)));
    for (auto _ : state) {
        auto octree = EmptyOctree(cloud);
        CreateOptimStruct::FillCloudOctree(*octree, cloud, nullptr, nullptr);
        state.PauseTiming();
        octree.reset();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * std::int64_t(cloud.GetNumber()));
}

void InsertOneByOne(benchmark::State& state) {
    const GCloud& cloud = Surface(Order(state.range(0)), 10'000'000);
    for (auto _ : state) {
        auto octree = EmptyOctree(cloud);
        GPointSimple* representative;
        for (const auto& point : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::CloudPointInfo()))
            octree->Insert(point, Partition::Octree3D::InsertAlways, representative);
        state.PauseTiming();
        octree.reset();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * std::int64_t(cloud.GetNumber()));
}

void Destroy(benchmark::State& state) {
    const GCloud& cloud = Surface(Shuffled, 10'000'000);
    for (auto _ : state) {
        state.PauseTiming();
        auto octree = EmptyOctree(cloud);
        CreateOptimStruct::FillCloudOctree(*octree, cloud, nullptr, nullptr);
        state.ResumeTiming();
        octree.reset();
    }
}

std::unique_ptr<VoxBaseMulti> FullOctree() {
    const GCloud& cloud = Surface(Shuffled, 10'000'000);
    auto octree = EmptyOctree(cloud);
    CreateOptimStruct::FillCloudOctree(*octree, cloud, nullptr, nullptr);
    return octree;
}

void WalkFromCoarseToFine(benchmark::State& state) {
    const auto octree = FullOctree();
    for (auto _ : state) {
        Partition::Octree3D::VoxBaseMultiPointCursor cursor(octree.get(), 1, nullptr, nullptr, false);
        while (!cursor.IsAtEnd()) cursor.Next();
    }
}

void Normals(benchmark::State& state) {
    const auto octree = FullOctree();
    const tbb::global_control control(tbb::global_control::max_allowed_parallelism, std::size_t(state.range(0)));
    for (auto _ : state) octree->NormalCompute(0);
    state.SetItemsProcessed(state.iterations() * octree->leafCount);
}

void MemoryOfAMillion(benchmark::State& state) {
    const GCloud& cloud = Surface(Order(state.range(0)), 1'000'000);
    const auto inUse = [] { return double(mallinfo2().uordblks + mallinfo2().hblkhd); };
    for (auto _ : state) {
        const double before = inUse();
        auto octree = EmptyOctree(cloud);
        CreateOptimStruct::FillCloudOctree(*octree, cloud, nullptr, nullptr);
        state.counters["bytes/point"] = (inUse() - before) / double(cloud.GetNumber());
    }
}

BENCHMARK(Fill)
    ->ArgNames({"threads", "shuffled"})
    ->ArgsProduct({{1, 8}, {Scanned, Shuffled}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(InsertOneByOne)->ArgName("shuffled")->Arg(Scanned)->Arg(Shuffled)->Unit(benchmark::kMillisecond);
BENCHMARK(Destroy)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(WalkFromCoarseToFine)->Unit(benchmark::kMillisecond);
BENCHMARK(Normals)->ArgName("threads")->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(MemoryOfAMillion)->ArgName("shuffled")->Arg(Scanned)->Arg(Shuffled)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
