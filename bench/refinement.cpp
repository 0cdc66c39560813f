// A ball of 320 triangles is refined to 200,000 against a million points. On one thread that should cost no more than
// twenty searches for the nearest triangle of every point.
#include <benchmark/benchmark.h>

#include "kyl/algo/polish/RemeshWithCloudInterpolated.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/SurfacePoints.h"

namespace {

void RefineBall(benchmark::State& state) {
    using Remesh = kyl::Algo::Polish::RemeshWithCloudInterpolated;
    kyl::PointCloud cloud;
    for (const auto& p : kyl::Testing::SurfacePoints::Sphere(1'000'000, 1.0)) cloud.AddPoint(p);
    for (auto _ : state) {
        kyl::Mesh mesh(kyl::Testing::Shapes::Sphere(2));
        Remesh::InOut inOut{mesh};
        Remesh::Compute({.Cloud = cloud, .DeviationError = 2e-5, .MaximalNumberOfTriangle = 200'000}, inOut);
        state.counters["triangles"] = mesh.GetTriangleCount();
    }
}
BENCHMARK(RefineBall)->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();

}  // namespace
