// From cloud to mesh, on one thread: a sphere, a torus and a bumpy ball, scattered evenly or not. Each mesh is also
// judged, and a run fails with a message when it isn't the solid that it should be.
// EveryPointInParallel does on all cores what EveryPoint does, and FromCentre what it does for the two balls.
//
// All of it takes a quarter of an hour and 4 GB. Choose with --benchmark_filter, such as 'EveryPoint/shape:2'.
#include <benchmark/benchmark.h>
#include <tbb/global_control.h>

#include <algorithm>
#include <cmath>

#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/algo/reconstruction/parallel/ParallelMeshingAllPoints.h"
#include "kyl/algo/reconstruction/spherical/SphericalMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/testing/SurfacePoints.h"

namespace {

using namespace kyl::Algo::Reconstruction;
using kyl::Data::Cloud::PointCloud;
using kyl::Data::Surface::GPolyhedron;
using kyl::Data::Surface::Mesh;
using namespace kyl::Testing::SurfacePoints;

const Shape& ShapeOf(const benchmark::State& state) { return SmoothShapes[std::size_t(state.range(0))]; }

Points Scatter(const benchmark::State& state, double noise) {
    const int count = int(state.range(2));
    return state.range(1) ? ShapeOf(state).ScatterUnevenly(count, noise) : ShapeOf(state).scatter(count, noise);
}

PointCloud CloudOf(const Points& points) {
    PointCloud cloud;
    for (const auto& p : points) cloud.AddPoint(p);
    return cloud;
}

void Judge(benchmark::State& state, const Points& points, const Mesh& result, double openPerTriangle = 0.0) {
    state.SetLabel(ShapeOf(state).name);
    state.counters["points"] = benchmark::Counter(double(points.size()), benchmark::Counter::kIsIterationInvariantRate);

    const GPolyhedron& mesh = result.Convert();
    state.counters["triangles"] = mesh.Triangles.size();
    std::ptrdiff_t open = 0;
    for (const auto* t : mesh.Triangles) open += std::ranges::count(t->Neighbor, nullptr);
    state.counters["open"] = double(open);
    if (double(open) > openPerTriangle * mesh.Triangles.size() || mesh.GetNumberOfPieces(true) != 1)
        state.SkipWithError("not one closed piece");
    else if (open == 0 && int(mesh.Vertices.size()) - int(mesh.Triangles.size() / 2) != ShapeOf(state).eulerNumber)
        state.SkipWithError("of the wrong genus");
    else if (mesh.IsManifold(nullptr) != GPolyhedron::ExitCodeManifold::Manifold ||
             mesh.GetVolume(nullptr, false) < 0.0)
        state.SkipWithError("not manifold, or inside out");
}

Mesh Measure(benchmark::State& state, const Points& points, Mesh3D::Input input) {
    input.CloudOfPoints = CloudOf(points);
    Mesh result;
    {
        const tbb::global_control oneThread(tbb::global_control::max_allowed_parallelism, 1);
        for (auto _ : state) result = Mesh3D::Compute(input).Output.Mesh;
    }
    Judge(state, points, result);
    return result;
}

void EveryPoint(benchmark::State& state) { Measure(state, Scatter(state, 0.0), {}); }

void EveryPointInParallel(benchmark::State& state) {
    const Points points = Scatter(state, 0.0);
    const PointCloud cloud = CloudOf(points);
    const double longestSide = 400.0 / std::sqrt(double(points.size()));  // some 10 mean spacings
    Mesh result;
    for (auto _ : state) {
        PointCloud consumed = cloud.Clone();
        ParallelMeshingAllPoints::InOut inOut{&consumed};
        result = ParallelMeshingAllPoints::Compute({.SizeTriHole = longestSide}, inOut).Output.Mesh;
    }
    Judge(state, points, result, 1e-4);
}

void FromCentre(benchmark::State& state) {
    const Points points = Scatter(state, 0.0);
    const PointCloud cloud = CloudOf(points);
    const kyl::GPointDouble centre;
    Mesh result;
    for (auto _ : state) result = SphericalMesh::Compute({&cloud, &centre}).Output;
    result.FlipTriangleRotation(false, false);
    Judge(state, points, result);
}

void WithinDeviation(benchmark::State& state) {
    constexpr double deviation = 0.005;
    const Points points = Scatter(state, 0.0);
    const Mesh mesh =
        Measure(state, points, {.CloudOfPoints = {}, .DeviationError = deviation, .MiniAverageDist = -0.5});
    kyl::Data::Primitive::TriangleSearchOctree search(mesh.Convert(), nullptr);
    const auto far = std::count_if(points.begin(), points.end(), [&](const auto& p) {
        int where = 0;
        double square = 0.0;
        return !search.GetTriangle(p, 0.0, where, square, deviation, nullptr, -2.0);
    });
    state.counters["far"] = double(far);
    if (std::size_t(far) > points.size() / 1000) state.SkipWithError("too many points beyond the deviation");
}

void Smoothed(benchmark::State& state) {
    constexpr double noise = 0.1;  // a hundredth of the radius
    const Mesh mesh = Measure(state, Scatter(state, noise),
                              {.CloudOfPoints = {}, .MiniAverageDist = 0.5, .SmoothingDistanceFactor = 2.0});
    double sum = 0.0;
    for (const auto* v : mesh.Convert().Vertices) sum += std::pow(ShapeOf(state).height(v->Position), 2);
    const double error = std::sqrt(sum / double(mesh.GetVertexCount()));
    state.counters["error"] = error;
    if (!(error < noise)) state.SkipWithError("not within the noise");
}

void AllClouds(benchmark::internal::Benchmark* b) {
    b->ArgNames({"shape", "uneven", "points"})->ArgsProduct({{0, 1, 2}, {0, 1}, {10'000, 100'000, 500'000}});
    b->Unit(benchmark::kMillisecond);
}
BENCHMARK(EveryPoint)->Apply(AllClouds)->Args({2, 0, 2'000'000});
BENCHMARK(EveryPointInParallel)
    ->Apply(AllClouds)
    ->Args({1, 0, 2'000'000})
    ->Args({2, 0, 2'000'000})
    ->UseRealTime()
    ->MeasureProcessCPUTime();
BENCHMARK(FromCentre)
    ->ArgNames({"shape", "uneven", "points"})
    ->ArgsProduct({{0, 2}, {0, 1}, {500'000}})
    ->Unit(benchmark::kMillisecond);
BENCHMARK(WithinDeviation)->Apply(AllClouds);
BENCHMARK(Smoothed)->Apply(AllClouds);

}  // namespace
