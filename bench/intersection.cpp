// The curve in which two unit spheres meet, whose centres lie a radius apart. Their search octrees are built
// beforehand.
#include <benchmark/benchmark.h>

#include "kyl/algo/intersection/IntersectionBetweenMeshes.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace {

using namespace kyl;

void TwoSpheres(benchmark::State& state) {
    const int triangles = int(state.range(0));
    Mesh a = Testing::Shapes::Globe(triangles), b = Testing::Shapes::Globe(triangles, 1.0, {0.48, 0.6, 0.64});
    for (Mesh* const mesh : {&a, &b}) mesh->CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    for (auto _ : state) {
        const auto [output, code] = Algo::Intersection::IntersectionBetweenMeshes::Compute({a, b});
        state.counters["curves"] = double(output.Multilines.size());
        state.counters["length"] = output.Multilines.at(0).GetLength();
    }
}
BENCHMARK(TwoSpheres)->Arg(20000)->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond);

}  // namespace
