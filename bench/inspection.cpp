// A million points against a ring of a million triangles, and against another cloud; and a coarser ring against that
// one. The points come in no order, which is the worst for caches, and the ring has its octree.
#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>
#include <numbers>
#include <random>

#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/algo/segmentation/cloud/CloudSeparateWithMesh.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"

namespace {

using namespace kyl::Data;
using kyl::Math::Algebra::GPointDouble;

// By turns around the axis and around the tube.
GPointDouble OnRing(double around, double across, double height) {
    const double a = 2 * std::numbers::pi * around, b = 2 * std::numbers::pi * across, tube = 4.0 + height;
    return {(10.0 + tube * std::cos(b)) * std::cos(a), (10.0 + tube * std::cos(b)) * std::sin(a), tube * std::sin(b)};
}

Surface::Mesh MakeRing(unsigned rows, double height) {
    const unsigned columns = 2 * rows;
    const auto at = [&](unsigned i, unsigned k) { return i % columns * rows + k % rows; };
    std::vector<GPointDouble> points;
    std::vector<unsigned> corners;
    for (unsigned i = 0; i < columns; ++i) {
        for (unsigned k = 0; k < rows; ++k) {
            points.push_back(OnRing(double(i) / columns, double(k) / rows, height));
            corners.insert(corners.end(),
                           {at(i, k), at(i + 1, k), at(i, k + 1), at(i + 1, k), at(i + 1, k + 1), at(i, k + 1)});
        }
    }
    return {points, corners};
}

Surface::Mesh& Ring() {
    static Surface::Mesh ring = MakeRing(500, 0.0);
    ring.Convert().OptimStruct(Surface::GPolyhedron::Operation::Create, Surface::GPolyhedron::WaitMode::Wait);
    return ring;
}

// Up to a height on either side, in hundredths; an edge of the ring is 5 of them.
Cloud::PointCloud Scan(std::int64_t height, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> next(-1.0, 1.0);
    Cloud::PointCloud cloud;
    for (int i = 0; i < 1'000'000; ++i)
        cloud.AddPoint(OnRing(next(random), next(random), 0.01 * double(height) * next(random)));
    return cloud;
}

void Inspect(benchmark::State& state, GComp& reference, const GComp& compared,
             const kyl::Math::Algebra::GVector3* direction = nullptr) {
    for (auto _ : state) {
        const std::unique_ptr<GComp> result(GCompHelper::CompareInspect(&reference, &compared, 0.0, 5.0, 0,
                                                                        GCompHelper::CompareMode_OnCompared, nullptr,
                                                                        nullptr, nullptr, nullptr, 0, direction, -2.0));
    }
}

void CloudAgainstMesh(benchmark::State& state) { Inspect(state, Ring().Convert(), Scan(state.range(0)).Convert()); }
void CloudAgainstMeshAlongZ(benchmark::State& state) {
    Inspect(state, Ring().Convert(), Scan(state.range(0)).Convert(), &kyl::Math::Algebra::GVector3::ZDir);
}
void CloudAgainstCloud(benchmark::State& state) {
    Inspect(state, Scan(0, 2).Convert(), Scan(state.range(0)).Convert());
}
void MeshAgainstMesh(benchmark::State& state) { Inspect(state, Ring().Convert(), MakeRing(300, 0.01).Convert()); }

void InsideOfMesh(benchmark::State& state) {
    const Cloud::PointCloud cloud = Scan(100);
    const Surface::Mesh& ring = Ring();
    for (auto _ : state) kyl::Algo::Segmentation::CloudSeparateWithMesh::Compute({cloud, ring, -1e17, 0.0, true, true});
}

void Timing(benchmark::internal::Benchmark* b) {
    b->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

BENCHMARK(CloudAgainstMesh)->Arg(1)->Arg(10)->Arg(100)->Apply(Timing);
BENCHMARK(CloudAgainstMeshAlongZ)->Arg(1)->Apply(Timing);
BENCHMARK(CloudAgainstCloud)->Arg(1)->Arg(10)->Apply(Timing);
BENCHMARK(MeshAgainstMesh)->Apply(Timing);
BENCHMARK(InsideOfMesh)->Apply(Timing);

}  // namespace
