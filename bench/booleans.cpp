// The union of two unit spheres, and the outer skin of two spheres in one mesh, by the triangles of each sphere.
#include <benchmark/benchmark.h>

#include "kyl/algo/boolean/MeshBoolean.h"
#include "kyl/testing/Shapes.h"

namespace {

using namespace kyl;
using Testing::Shapes::Globe;

void Union(benchmark::State& state) {
    // The centres are about 0.80 apart, less than the two radii together, so the spheres overlap
    // and their union must be a single mesh.
    const Mesh a(Globe(int(state.range(0)))), b(Globe(int(state.range(0)), 1.0, {0.7, 0.3, 0.25}));
    std::vector<Mesh> united;
    for (auto _ : state) united = Algo::Boolean::MeshUnion::Compute({a, b}).Output.Meshes;
    // Looks at the result of the last pass only, outside the measured time.
    if (united.size() != 1) return state.SkipWithError("no union");
    state.counters["volume"] = united[0].ComputeVolume();
}
BENCHMARK(Union)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();

void RemoveSelfIntersection(benchmark::State& state) {
    const int count = int(state.range(0));
    // Each sphere passes through the other's centre, so a large part of both surfaces lies inside
    // and has to go.
    const GPolyhedron both = Testing::Shapes::Together(Globe(count, 50.0), Globe(count, 50.0, {50.0, 0.0, 0.0}));
    std::unique_ptr<GPolyhedron> skin;
    for (auto _ : state) skin = both.RemoveSelfIntersection(nullptr);
    if (!skin) return state.SkipWithError("no skin");
    // Reported so that a change in the result shows beside the time.
    state.counters["area"] = skin->GetSurface();
}
BENCHMARK(RemoveSelfIntersection)->Arg(20'000)->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();

}  // namespace
