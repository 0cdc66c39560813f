// Tetrahedrizations of scattered points, all at once and one by one in the order of a grid.
#include <benchmark/benchmark.h>

#include <memory>
#include <random>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/volume/GPolyVolum.h"

namespace {

using kyl::Data::Primitive::GBBox;
using kyl::Data::Surface::GPolyVolum;
using kyl::Math::Algebra::GPointDouble;

// The cube from (0, 0, 0) to (1, 1, 1), owned by the caller; a new one for each measurement, since
// inserting points changes it.
std::unique_ptr<GPolyVolum> Box() {
    return std::unique_ptr<GPolyVolum>(GPolyVolum::Create(GBBox({0, 0, 0}, {1, 1, 1})));
}

void Scattered(benchmark::State& state) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> coordinate(0.0, 1.0);
    std::vector<GPointDouble> points(std::size_t(state.range(0)));
    for (GPointDouble& p : points) p = {coordinate(random), coordinate(random), coordinate(random)};
    // The box is built and destroyed within this statement, so both are part of the measured time.
    for (auto _ : state) benchmark::DoNotOptimize(Box()->InsertNewPoints(points));
}
void GridOneByOne(benchmark::State& state) {
    for (auto _ : state) {
        const auto volume = Box();
        // x runs fastest, then y, then z: i = 4161 gives (1, 1, 1) / 64. The 98,304 points fill
        // the cube up to z = 23/64, and the first one falls on a corner of the box.
        for (int i = 0; i < 64 * 64 * 24; ++i)
            volume->InsertNewPoint(GPointDouble(i % 64, i / 64 % 64, i / 64 / 64) / 64.0, 0.0, 0.0, 0.0, nullptr,
                                   nullptr, nullptr);
    }
}

}  // namespace

// A million points take 0.7 GB.
BENCHMARK(Scattered)->Arg(100'000)->Arg(1'000'000)->Arg(5'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(GridOneByOne)->Unit(benchmark::kMillisecond);
