// Contours and networks of 25,000 and 100,000 segments: four times the segments are to take about four times as long.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "kyl/algo/extraction/contour/ExtractMultilineContour.h"
#include "kyl/algo/extraction/network/ExtractNetworkFromMultilines.h"

namespace {

using namespace kyl;
using namespace kyl::Algo::Extraction;

// Wavy lines across as many others, with four segments from one crossing to the next.
std::vector<Multiline> Weave(std::int64_t segments) {
    const int count = int(std::sqrt(double(segments) / 8));
    std::vector<Multiline> lines(2 * count);
    for (int i = 0; i < count; ++i) {
        for (int k = 0; k <= 4 * count; ++k) {
            const double along = 0.25 * k - 0.6, across = i + 0.2 * std::sin(along + i);
            lines[2 * i].InsertBack({along, across, 0.0}, 0.0);
            lines[2 * i + 1].InsertBack({across, along, 0.0}, 0.0);
        }
    }
    return lines;
}

// All its segments are on the contour.
std::vector<Multiline> Flower(std::int64_t segments) {
    Multiline line;
    for (std::int64_t i = 0; i <= segments; ++i) {
        const double angle = 2 * M_PI * double(i) / double(segments), radius = 100 + 10 * std::sin(50 * angle);
        line.InsertBack({radius * std::cos(angle), radius * std::sin(angle), 0.0}, 0.0);
    }
    return {line};
}

void Contour(benchmark::State& state, std::vector<Multiline> (*make)(std::int64_t)) {
    const std::vector<Multiline> lines = make(state.range(0));
    for (auto _ : state) benchmark::DoNotOptimize(ExtractMultilineContour::Compute({.Multilines = lines}));
}

void Network(benchmark::State& state) {
    const std::vector<Multiline> lines = Weave(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(ExtractNetworkFromMultilines::Compute({.Multilines = lines, .ComputeLoops = true}));
}

BENCHMARK_CAPTURE(Contour, Weave, Weave)->Arg(25'000)->Arg(100'000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Contour, Flower, Flower)->Arg(25'000)->Arg(100'000)->Unit(benchmark::kMillisecond);
BENCHMARK(Network)->Arg(25'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace
