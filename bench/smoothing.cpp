// One iteration of smoothing on rough sheets of 60,000 to a million triangles, with the set-up and the normals at the
// end. A plain one should take less than a microsecond for each triangle.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "kyl/algo/polish/smoothing/MeshSmoothing.h"

namespace {

using kyl::Mesh;
using kyl::Algo::Polish::MeshSmoothing;

void Smooth(benchmark::State& state, const MeshSmoothing::Input& input) {
    const auto side = unsigned(state.range(0)) + 1;
    std::vector<Mesh::GPointDouble> points;
    std::vector<unsigned> corners;
    for (unsigned i = 0; i < side * side; ++i) {
        const double x = i % side, y = i / side;
        points.push_back({x, y, 20.0 * std::sin(x / 40) * std::cos(y / 50) + 0.1 * std::sin(x * y)});
        if (x > 0 && y > 0) corners.insert(corners.end(), {i - side - 1, i - side, i, i - side - 1, i, i - 1});
    }
    const Mesh source(points, corners);
    Mesh mesh;
    for (auto _ : state) {
        state.PauseTiming();
        mesh = source.Clone();
        state.ResumeTiming();
        MeshSmoothing::Compute(input, {mesh});
    }
    state.SetItemsProcessed(state.iterations() * source.GetTriangleCount());
}

void Sizes(benchmark::internal::Benchmark* b) { b->Arg(177)->Arg(707)->Unit(benchmark::kMillisecond)->UseRealTime(); }

BENCHMARK_CAPTURE(Smooth, Plain, MeshSmoothing::Input{})->Apply(Sizes);
BENCHMARK_CAPTURE(Smooth, KeepingDetails, MeshSmoothing::Input{.KeepDetails = true})->Apply(Sizes);
BENCHMARK_CAPTURE(Smooth, WithFlips, MeshSmoothing::Input{.NeighborLevel = 2})->Apply(Sizes);

}  // namespace
