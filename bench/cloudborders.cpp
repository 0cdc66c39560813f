// The borders of a scanned plate of 2 million points with a hole, beside the time that its normals alone take.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "kyl/algo/extraction/border/ExtractCloudBorderAutomatic.h"
#include "kyl/algo/extraction/border/ExtractCloudBordersFromPoints.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"

namespace {

using namespace kyl;
using Algo::Extraction::ExtractCloudBorderAutomatic;
using Algo::Extraction::ExtractCloudBordersFromPoints;

// Cuts the hole in `Plate` and also places the point from which `PickRim` starts, so the two stay
// together.
constexpr double HoleRadius = 200.0;

const PointCloud& Plate() {
    // Built at the first call and shared by all benchmarks here. Those that need to change it work
    // on copies.
    static const PointCloud plate = [] {
        // The fixed seed gives the same plate in every run.
        std::mt19937 random(1);
        std::uniform_real_distribution<double> jitter(-0.3, 0.3);
        PointCloud cloud;
        // 1201 rows of 1801 points make 2,163,001, of which the hole takes about 126,000.
        for (int row = -600; row <= 600; ++row) {
            for (int column = -900; column <= 900; ++column) {
                // Neighbours in a row stay at least 0.4 apart, as each moves by 0.3 at most.
                const double x = column + jitter(random), y = row + jitter(random);
                if (std::hypot(x, y) >= HoleRadius) cloud.AddPoint({x, y, x * x / 5000.0});
            }
        }
        return cloud;
    }();
    return plate;
}

void NormalsAlone(benchmark::State& state) {
    const GCloud& plate = Plate().Convert();
    // The normals go into a temporary copy, so no pass finds those of an earlier one. The copying
    // is part of the time.
    for (auto _ : state) GCloud(plate).ComputePointNormals(0.0, 0, nullptr);
}

void Prepare(benchmark::State& state) {
    const PointCloud& plate = Plate();
    for (auto _ : state) ExtractCloudBordersFromPoints().Initialize({plate.Clone()});
}

void PickRim(benchmark::State& state) {
    ExtractCloudBordersFromPoints borders;
    // Done once before the loop, as `Prepare` measures this step by itself.
    borders.Initialize({Plate()});
    for (auto _ : state) {
        // The start is 3 outside the hole's edge, thus on the plate, and at x = 0 the plate's
        // height is 0.
        const auto [output, code] = borders.Compute({GPointDouble(0.0, HoleRadius + 3.0, 0.0)});
        if (!output.Border.IsClosed()) return state.SkipWithError("the rim isn't closed");
    }
}

void FindOutline(benchmark::State& state) {
    const GCloud& plate = Plate().Convert();
    for (auto _ : state) {
        const auto [output, code] = ExtractCloudBorderAutomatic::Compute({plate});
        // Seen from above, the outline is 2 * (1800 + 1200) = 6000 long, and the bend adds to it.
        // The hole's rim is only about 1257, so this limit tells them apart.
        if (output.Border.GetLength() < 5900.0) return state.SkipWithError("that isn't the outline");
    }
}

BENCHMARK(NormalsAlone)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(Prepare)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(PickRim)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(FindOutline)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
