// Reducing sheets of 60,000 to a million triangles: the time for each triangle should hardly grow. By deviation, waves
// keep about a fortieth of them; a plane ends in huge fans along its border, and all its collapses cost the same. The
// reductions by count keep a tenth.
#include <benchmark/benchmark.h>
#include <oneapi/tbb/global_control.h>

#include <cmath>
#include <vector>

#include "kyl/algo/deformation/reduction/MeshQuickReduce.h"
#include "kyl/algo/deformation/reduction/ReduceDeviation.h"
#include "kyl/algo/deformation/reduction/ReduceMesh.h"
#include "kyl/data/surface/Mesh.h"

namespace {

using namespace kyl::Algo::Deformation;
using kyl::Data::Surface::Mesh;

Mesh Sheet(const benchmark::State& state, double height) {
    const auto side = unsigned(state.range(0)) + 1;
    std::vector<Mesh::GPointDouble> points;
    std::vector<unsigned> corners;
    for (unsigned i = 0; i < side * side; ++i) {
        const double x = i % side, y = i / side;
        points.push_back({x, y, height * std::sin(x / 40) * std::cos(y / 50)});
        if (x > 0 && y > 0) corners.insert(corners.end(), {i - side - 1, i - side, i, i - side - 1, i, i - 1});
    }
    return Mesh(points, corners);
}

void Reduce(benchmark::State& state, double height, const ReduceDeviation::Input& input) {
    const Mesh source = Sheet(state, height);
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

void Simplify(benchmark::State& state, double height, std::size_t threads) {
    const Mesh source = Sheet(state, height);
    const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, threads);
    for (auto _ : state) {
        const auto reduced =
            ReduceMesh::Compute({.Mesh = source, .TargetTriangleCount = source.GetTriangleCount() / 10});
        state.counters["left"] = reduced.Output.GetTriangleCount();
    }
    state.SetItemsProcessed(state.iterations() * source.GetTriangleCount());
}

void QuickReduce(benchmark::State& state) {
    const Mesh source = Sheet(state, 20.0);
    for (auto _ : state) {
        state.PauseTiming();
        Mesh mesh = source.Clone();
        state.ResumeTiming();
        MeshQuickReduce::InOut inOut{mesh};
        MeshQuickReduce::Compute({mesh.GetVertexCount() / 10, kyl::Unit::Radian{0.1}}, inOut);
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
BENCHMARK_CAPTURE(Simplify, WavesOnOneThread, 20.0, 1)->Apply(Sizes)->UseRealTime();
BENCHMARK_CAPTURE(Simplify, Waves, 20.0, 8)->Apply(Sizes)->UseRealTime();
BENCHMARK_CAPTURE(Simplify, Plane, 0.0, 8)->Apply(Sizes)->UseRealTime();
BENCHMARK(QuickReduce)->Apply(Sizes);

}  // namespace
