// What the library's loops cost beside the scheduler's own, over ten million elements.
// Compare minima of a run with --benchmark_enable_random_interleaving=true.
#include <benchmark/benchmark.h>
#include <oneapi/tbb/blocked_range.h>
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/parallel_reduce.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThreadAlgo.h"
#include "kyl/platform/Progress.h"

namespace {

using namespace kyl;
using namespace kyl::Multithread;

constexpr std::size_t Count = 10'000'000;

std::vector<float>& Values() {
    static std::vector<float> values(Count, 2.0F);
    return values;
}

// Some nanoseconds of arithmetic, as for the normal of a triangle.
float Work(std::size_t i) {
    const float x = float(i & 1023);
    return std::sqrt(x * x + 1.0F) / (std::sqrt(x + 3.0F) + 1.0F);
}

void Plain(benchmark::State& state) {
    auto& values = Values();
    for (auto _ : state) {
        tbb::parallel_for(tbb::blocked_range<std::size_t>(0, Count, 1024), [&](const auto& chunk) {
            for (std::size_t i = chunk.begin(); i != chunk.end(); ++i) values[i] = Work(i);
        });
    }
}

void ForEach(benchmark::State& state) {
    auto& values = Values();
    for (auto _ : state) TBBHelper::ParallelForEach(Indices(values), [&](std::size_t i) { values[i] = Work(i); });
}

void ForEachWithProgress(benchmark::State& state) {
    auto& values = Values();
    for (auto _ : state) {
        General::Thermometer progress("Loop", [](double, const General::KylString&) {});
        TBBHelper::ParallelForEach(
            Indices(values), [&](std::size_t i) { values[i] = Work(i); }, &progress);
    }
}

void Parts(benchmark::State& state) {
    auto& values = Values();
    for (auto _ : state) {
        ThreadAlgo::ParallelForEach(0, Count, [&](std::size_t first, std::size_t last) {
            for (std::size_t i = first; i != last; ++i) values[i] = Work(i);
        });
    }
}

void PlainReduce(benchmark::State& state) {
    const auto& values = Values();
    for (auto _ : state) {
        const auto add = [&](const auto& chunk, double sum) {
            for (std::size_t i = chunk.begin(); i != chunk.end(); ++i) sum += values[i];
            return sum;
        };
        benchmark::DoNotOptimize(tbb::parallel_deterministic_reduce(tbb::blocked_range<std::size_t>(0, Count, 1024),
                                                                    0.0, add, std::plus<>()));
    }
}

void Reduce(benchmark::State& state) {
    const auto& values = Values();
    for (auto _ : state) {
        const auto add = [&](const auto& chunk, double sum) {
            for (const std::size_t i : chunk) sum += values[i];
            return sum;
        };
        benchmark::DoNotOptimize(TBBHelper::ParallelDeterministicReduce(Indices(values), 0.0, add, std::plus<>()));
    }
}

// A loop so short that starting it is all its cost.
void PlainShort(benchmark::State& state) {
    auto& values = Values();
    for (auto _ : state) {
        tbb::parallel_for(tbb::blocked_range<std::size_t>(0, 100, 1024), [&](const auto& chunk) {
            for (std::size_t i = chunk.begin(); i != chunk.end(); ++i) values[i] = Work(i);
        });
    }
}

void Short(benchmark::State& state) {
    auto& values = Values();
    for (auto _ : state) TBBHelper::ParallelForEach(Indices(0, 100), [&](int i) { values[i] = Work(i); });
}

// The cost of counting each element of a plain loop.
void CountingEachStep(benchmark::State& state) {
    General::Thermometer gauge;
    General::ThermProgress progress(&gauge, 1e12);
    for (auto _ : state) progress.Progress(1.0, 3);
}

void Measure(benchmark::internal::Benchmark* loop) {
    loop->UseRealTime()->Unit(benchmark::kMillisecond)->Iterations(1)->Repetitions(50)->ReportAggregatesOnly();
    loop->ComputeStatistics("min", [](const std::vector<double>& v) { return *std::min_element(v.begin(), v.end()); });
}

BENCHMARK(Plain)->Apply(Measure);
BENCHMARK(ForEach)->Apply(Measure);
BENCHMARK(ForEachWithProgress)->Apply(Measure);
BENCHMARK(Parts)->Apply(Measure);
BENCHMARK(PlainReduce)->Apply(Measure);
BENCHMARK(Reduce)->Apply(Measure);
BENCHMARK(PlainShort);
BENCHMARK(Short);
BENCHMARK(CountingEachStep);

}  // namespace
