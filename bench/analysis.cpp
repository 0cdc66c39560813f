// The measures of a rolling terrain of 100 by 100, by its points or triangles.
#include <benchmark/benchmark.h>

#include <cmath>

#include "kyl/algo/analysis/CloudFloorFlatness.h"
#include "kyl/algo/analysis/CloudPointDensity.h"
#include "kyl/algo/analysis/CloudSlope.h"
#include "kyl/algo/analysis/GeodesicDistance.h"
#include "kyl/algo/analysis/MeshCubature.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace {

using namespace kyl;
using namespace Algo::Analysis;

// Builds a square patch of cells, each counted as two triangles, from waves in u and v scaled by
// `height`.
Mesh Terrain(std::int64_t triangles, double height) {
    // The cast rounds down, so the mesh may be a little smaller than asked: 1,000,000 gives 707
    // cells a side and 999,698 triangles.
    const int cells = int(std::sqrt(double(triangles) / 2.0));
    return Testing::Shapes::Patch(cells, cells, [height](double u, double v) {
        return GPointDouble(100.0 * u, 100.0 * v, height * std::sin(20.0 * u) * std::cos(13.0 * v));
    });
}

template <class Algorithm, class Input>
void MeasureCloud(benchmark::State& state, const Input& input) {
    PointCloud cloud;
    // Asks for twice as many triangles as points, because a grid has about one vertex per two
    // triangles: 1,000,000 gives 1000 cells a side.
    const Mesh terrain = Terrain(2 * state.range(0), 2.0);
    for (const MeshVertex* const v : terrain.GetVertices()) cloud.AddPoint(v->Position);
    // Waiting here keeps the building of the tree out of the measured loop.
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    // One object serves all passes, so a later pass gets the cloud as the earlier one left it.
    typename Algorithm::InOut edited{cloud};
    for (auto _ : state)
        if (Algorithm::Compute(input, edited) != Algorithm::ExitCode::Success) return state.SkipWithError("failed");
}
void Density(benchmark::State& state) { MeasureCloud<CloudPointDensity>(state, CloudPointDensity::PointCountInput{}); }
void Slope(benchmark::State& state) { MeasureCloud<CloudSlope>(state, CloudSlope::Input{}); }
void Flatness(benchmark::State& state) { MeasureCloud<CloudFloorFlatness>(state, CloudFloorFlatness::Input{2.0}); }

void Geodesic(benchmark::State& state) {
    const Mesh terrain = Terrain(state.range(0), 2.0);
    for (auto _ : state) benchmark::DoNotOptimize(GeodesicDistance::Compute({terrain, {0}}));
}

void Cubature(benchmark::State& state) {
    // Half the triangles give 500 cells a side against 707, so the two grids don't line up.
    const Mesh before = Terrain(state.range(0), 2.0), after = Terrain(state.range(0) / 2, 1.0);
    for (auto _ : state)
        state.counters["above"] = MeshCubature::Compute({before, after, GVector3::ZDir}).Output.VolumeAbove;
}

void OfAMillion(benchmark::internal::Benchmark* b) {
    // Real time decides how many passes are run, while the CPU time covers all threads of the
    // process.
    b->Arg(1'000'000)->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();
}
BENCHMARK(Density)->Apply(OfAMillion);
BENCHMARK(Slope)->Apply(OfAMillion);
BENCHMARK(Flatness)->Apply(OfAMillion);
BENCHMARK(Geodesic)->Apply(OfAMillion);
BENCHMARK(Cubature)->Apply(OfAMillion);

}  // namespace
