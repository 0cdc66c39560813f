// A cloud of 100 million points is made, copied, selected from, transformed and saved. Each step runs once, and tells
// how many bytes per point the whole program holds afterwards. It needs 4.5 GB of memory and 1.3 GB of disk.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/fitted/FPlane.h"

namespace {

using kyl::Data::Cloud::GCloud;
using kyl::Math::Algebra::GPointDouble;
using kyl::Math::Algebra::GVector3;
using kyl::Math::Algebra::Matrix3x4;

constexpr std::size_t Count = 100'000'000;

GCloud& Scan() {
    static GCloud cloud;
    std::mt19937 random(1);
    const auto next = [&] { return double(random()) / 4294967296.0; };
    while (cloud.GetNumber() < Count) {
        const double x = 100.0 * next() - 50.0, y = 100.0 * next();
        cloud.AddPointInMemory(GPointDouble(x, y, 0.004 * x * x + 0.01 * next()));
    }
    return cloud;
}

void ReportMemory(benchmark::State& state) {
    double all = 0.0, resident = 0.0;  // pages
    std::ifstream("/proc/self/statm") >> all >> resident;
    state.counters["bytes/point"] = resident * double(sysconf(_SC_PAGESIZE)) / Count;
}

void Create(benchmark::State& state) {
    for (auto _ : state) Scan();
    ReportMemory(state);
}

void CopyAndTurn(benchmark::State& state) {  // with the new box
    const GCloud& cloud = Scan();
    Matrix3x4 turn;
    turn.InitRot({1.0, 2.0, 3.0}, GVector3(1.0, 1.0, 0.0), 0.5, 0);
    GCloud copy;
    for (auto _ : state) {
        copy = cloud;
        copy *= turn;
        benchmark::DoNotOptimize(copy.GetLowerPoint());
    }
    ReportMemory(state);
}

void Scale(benchmark::State& state) {
    GCloud& cloud = Scan();
    Matrix3x4 scale;
    scale.InitScale({}, 2.0);
    for (auto _ : state) cloud *= scale;
    ReportMemory(state);
}

void Save(benchmark::State& state) {
    const GCloud& cloud = Scan();
    const std::string path = std::filesystem::temp_directory_path() / ("huge" + std::to_string(getpid()) + ".nsd");
    for (auto _ : state) {
        if (cloud.SaveNSD(kyl::General::KylString(path), nullptr) != 0) state.SkipWithError("not saved");
    }
    std::filesystem::remove(path);
    ReportMemory(state);
}

void BuildOctree(benchmark::State& state) {  // the first selection does it otherwise
    GCloud& cloud = Scan();
    for (auto _ : state) cloud.GetOctree(true);
    ReportMemory(state);
}

void Select(benchmark::State& state) {
    const GCloud& cloud = Scan();
    cloud.GetOctree(true);
    const kyl::Data::Feature::FPlane ground({}, GVector3(0.0, 0.0, 1.0));
    GCloud near, far;
    for (auto _ : state) cloud.SeparateCloudWithDistanceToPlane(ground, 2.0, &near, &far, nullptr);
    ReportMemory(state);
}

void Once(benchmark::internal::Benchmark* step) {
    step->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime()->MeasureProcessCPUTime();
}

}  // namespace

BENCHMARK(Create)->Apply(Once);
BENCHMARK(CopyAndTurn)->Apply(Once);
BENCHMARK(Scale)->Apply(Once);
BENCHMARK(Save)->Apply(Once);
BENCHMARK(BuildOctree)->Apply(Once);
BENCHMARK(Select)->Apply(Once);
