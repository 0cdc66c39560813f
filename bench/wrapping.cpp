// The skin around a million points on the unit sphere. The argument is Alpha in thousandths.
#include <benchmark/benchmark.h>

#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullCloud.h"
#include "kyl/testing/SurfacePoints.h"

namespace {

using namespace kyl;

void WrapSphere(benchmark::State& state) {
    PointCloud cloud;
    for (const GPointDouble& p : Testing::SurfacePoints::Sphere(1000000, 1.0)) cloud.AddPoint(p);
    for (auto _ : state) {
        const auto [output, code] = Algo::Extraction::PseudoConvexHullCloud::Compute(
            {cloud, double(state.range(0)) / 1000, 0.005, 0.5, 0, true});
        state.counters["faces"] = output.Mesh.GetTriangleCount();
        state.counters["code"] = int(code);
    }
}
BENCHMARK(WrapSphere)->Arg(26)->Arg(13)->Unit(benchmark::kMillisecond);

}  // namespace
