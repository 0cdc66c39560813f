// Reducing sheets of 60,000 to a million triangles: the time for each triangle should hardly grow. Waves keep about a
// fortieth of them. A plane ends in huge fans along its border, and all its collapses cost the same.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "kyl/algo/deformation/reduction/ReduceDeviation.h"
#include "kyl/data/surface/Mesh.h"

namespace {

using kyl::Algo::Deformation::ReduceDeviation;
using kyl::Data::Surface::Mesh;

void Reduce(benchmark::State& state, double height, const ReduceDeviation::Input& input) {
    const auto side = unsigned(state.range(0)) + 1;
    std::vector<Mesh::GPointDouble> points;
    std::vector<unsigned> corners;
    for (unsigned i = 0; i < side * side; ++i) {
        const double x = i % side, y = i / side;
        points.push_back({x, y, height * std::sin(x / 40) * std::cos(y / 50)});
        if (x > 0 && y > 0) corners.insert(corners.end(), {i - side - 1, i - side, i, i - side - 1, i, i - 1});
    }
    const Mesh source(points, corners);
    for (auto _ : state) {
        state.PauseTiming();
        Mesh mesh = source.Clone();
        state.ResumeTiming();
        ReduceDeviation::InOut inOut{mesh};
        ReduceDeviation::Compute(input, inOut);
        state.counters["left"] = mesh.GetTriangleCount();
    }
    state.SetItemsProcessed(state.iterations() * source.GetTriangleCount());
}

void Sizes(benchmark::internal::Benchmark* b) { b->Arg(177)->Arg(354)->Arg(707)->Unit(benchmark::kMillisecond); }

constexpr ReduceDeviation::Input Plain{.Deviation = 0.1};
constexpr ReduceDeviation::Input AllOptions{.Deviation = 0.1,
                                            .RemeshLocally = true,
                                            .AvoidFlatTriangle = true,
                                            .MoveVertices = true,
                                            .ReduceOnFreeEdges = true};

BENCHMARK_CAPTURE(Reduce, Waves, 20.0, Plain)->Apply(Sizes);
BENCHMARK_CAPTURE(Reduce, WavesWithAllOptions, 20.0, AllOptions)->Apply(Sizes);
BENCHMARK_CAPTURE(Reduce, Plane, 0.0, Plain)->Apply(Sizes);

}  // namespace
