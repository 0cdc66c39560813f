// Welding two million points: those of a surface, each one three times, and random ones about as dense as the
// tolerance.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>
#include <vector>

#include "kyl/partition/VoxBaseAccur.h"

namespace {

using kyl::Math::Algebra::GPointDouble;
using kyl::Partition::Octree3D::VoxBaseAccur;

void Weld(benchmark::State& state, const std::vector<GPointDouble>& points, double tolerance) {
    std::size_t stored = 0;
    for (auto _ : state) {
        VoxBaseAccur<GPointDouble> welder(false);
        stored = 0;
        for (const GPointDouble& p : points) stored += welder.Insert(p, tolerance, 0) == &p;
    }
    state.counters["stored"] = double(stored);
    state.SetItemsProcessed(std::int64_t(state.iterations() * points.size()));
}

// The corners of a mesh of triangles, triangle after triangle.
void CornersOfTriangles(benchmark::State& state) {
    std::vector<GPointDouble> points;
    const auto add = [&](int i, int j) {
        points.push_back({i * 0.5, j * 0.5, 20 * std::sin(i * 0.01) * std::cos(j * 0.013)});
    };
    for (int i = 0; i < 577; ++i)
        for (int j = 0; j < 577; ++j)
            add(i, j), add(i + 1, j), add(i, j + 1), add(i + 1, j), add(i + 1, j + 1), add(i, j + 1);
    Weld(state, points, 0.0);
}
BENCHMARK(CornersOfTriangles)->Unit(benchmark::kMillisecond);

void ThinningOut(benchmark::State& state) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> coordinate(0.0, 500.0);
    std::vector<GPointDouble> points(2000000);
    for (GPointDouble& p : points) {
        const double x = coordinate(random), y = coordinate(random);
        p = {x, y, 20 * std::sin(x * 0.02)};
    }
    Weld(state, points, 0.5);
}
BENCHMARK(ThinningOut)->Unit(benchmark::kMillisecond);

}  // namespace
