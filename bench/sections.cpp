// Plane sections of a bumpy ball of a million triangles, and of a million points on a cylinder.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>
#include <random>

#include "kyl/algo/section/CloudPlaneSection.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"

namespace {

using namespace kyl;
using Algo::Section::CloudPlaneSection;
using Algo::Section::MeshPlaneSection;
using std::numbers::pi;

// Open at its poles.
Mesh BumpyBall() {
    constexpr unsigned Around = 1000, Along = 500;
    std::vector<GPointDouble> points;
    std::vector<unsigned> corners;
    for (unsigned j = 0; j <= Along; ++j) {
        for (unsigned i = 0; i < Around; ++i) {
            const double u = 2 * pi * i / Around, v = 3.0 * j / Along - 1.5;
            const double radius = 1.0 + 0.05 * std::sin(7 * u) * std::sin(9 * v);
            points.push_back(radius * GPointDouble(std::cos(u) * std::cos(v), std::sin(u) * std::cos(v), std::sin(v)));
            const unsigned a = j * Around + i, b = j * Around + (i + 1) % Around;
            if (j < Along) corners.insert(corners.end(), {a, b, b + Around, a, b + Around, a + Around});
        }
    }
    return Mesh(points, corners);
}

void CountLines(benchmark::State& state, const std::vector<Multiline>& lines) {
    double closed = 0.0, length = 0.0;
    for (const Multiline& line : lines) closed += line.IsClosed(), length += line.GetLength();
    state.counters["lines"] = double(lines.size());
    state.counters["closed"] = closed;
    state.counters["mean length"] = length / double(lines.size());
}

void MeshSections(benchmark::State& state) {
    Mesh mesh = BumpyBall();
    const auto planes = std::uint32_t(state.range(0));
    if (state.range(1)) mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const double step = 1.6 / planes;
    std::vector<Multiline> lines;
    for (auto _ : state)
        lines = MeshPlaneSection::Compute({mesh, GVector3::ZDir, {0, 0, -0.8 + 0.5137 * step}, planes, step})
                    .Output.Multilines;
    CountLines(state, lines);
}
BENCHMARK(MeshSections)
    ->ArgNames({"planes", "octree"})
    ->Args({1, 0})
    ->Args({1, 1})
    ->Args({100, 0})
    ->Iterations(10)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);

void TenCloudSections(benchmark::State& state) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> next(0.0, 1.0);
    PointCloud cloud;
    for (int i = 0; i < 1'000'000; ++i) {
        const double angle = 2 * pi * next(random);
        cloud.AddPoint({std::cos(angle), std::sin(angle), 5 * next(random)});
    }
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    std::vector<Multiline> lines;
    for (auto _ : state)
        lines = CloudPlaneSection::Compute(
                    {cloud, GVector3::ZDir, {0, 0, 0.25}, 10, 0.5, 0, 0.01, 0.2, state.range(0) != 0})
                    .Output.Multilines;
    CountLines(state, lines);
}
BENCHMARK(TenCloudSections)
    ->ArgName("noise reduction")
    ->Arg(0)
    ->Arg(1)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
