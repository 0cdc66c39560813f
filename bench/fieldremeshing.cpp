// A torus is remeshed into even triangles, with a seventeenth of its vertices. The argument is the number of rings of
// the input: 1120 make a million triangles.
#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>

#include "kyl/algo/fieldremesher/IAlgorithm.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Shapes.h"

namespace {

using namespace kyl;
using Algo::FieldRemesher::IAlgorithm;

void RemeshTorus(benchmark::State& state) {
    const int rings = int(state.range(0));
    const GPolyhedron torus = Testing::Shapes::Torus(2.0, 0.8, rings, rings * 2 / 5);
    const double areaPerVertex = 17 * torus.GetSurface() / torus.Vertices.size();
    const IAlgorithm::Builder builder{
        {.RotationalSymmetry = 6, .PositionalSymmetry = 3, .Scale = std::sqrt(areaPerVertex * 2 / std::sqrt(3.0))}};
    for (auto _ : state) {
        const std::unique_ptr<IAlgorithm> remesher(builder.Build());
        const bool isSolved = remesher->Preprocess(torus, nullptr) && remesher->Compute(nullptr);
        const std::unique_ptr<GPolyhedron> result(isSolved ? remesher->ExtractMesh(nullptr) : nullptr);
        if (!result) return state.SkipWithError("no mesh");
        state.counters["vertices"] = result->Vertices.size();
    }
    state.counters["input"] = torus.Triangles.size();
}
BENCHMARK(RemeshTorus)->Arg(280)->Arg(560)->Arg(1120)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
