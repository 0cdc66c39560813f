// A spiral laid on a bumpy sheet of a million triangles, whose octree is built: 1,000 points along a direction in each
// selection mode, and 10,000 points to the closest points with a walk between them.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "kyl/algo/projection/ProjectMultilineOnMesh.h"
#include "kyl/data/surface/Mesh.h"

namespace {

using namespace kyl;
using Algo::Projection::ProjectMultilineOnMesh;

constexpr unsigned Size = 708;  // squares along a side, each of two triangles

Mesh MakeSheet() {
    std::vector<GPointDouble> points;
    std::vector<unsigned> corners;
    for (unsigned y = 0; y <= Size; ++y) {
        for (unsigned x = 0; x <= Size; ++x) {
            points.emplace_back(x, y, 10 * std::sin(x / 30.0) * std::cos(y / 40.0));
            const unsigned low = y * (Size + 1) + x, high = low + Size + 1;
            if (x < Size && y < Size) corners.insert(corners.end(), {low, low + 1, high, low + 1, high + 1, high});
        }
    }
    Mesh sheet(points, corners);
    sheet.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return sheet;
}

const Mesh& Sheet() {
    static const Mesh sheet = MakeSheet();
    return sheet;
}

Multiline Spiral(int count) {
    Multiline line;
    for (int i = 0; i < count; ++i) {
        const double t = double(i) / count, radius = 0.48 * Size * t;
        line.InsertBack({Size / 2 + radius * std::cos(60 * t), Size / 2 + radius * std::sin(60 * t), 12}, 0.0);
    }
    return line;
}

void AlongDirection(benchmark::State& state) {
    const Multiline line = Spiral(1000);
    const ProjectMultilineOnMesh::Input input{Sheet(), line, GVector3::ZDir,
                                              ProjectMultilineOnMesh::SelectionMode(state.range(0))};
    for (auto _ : state) benchmark::DoNotOptimize(ProjectMultilineOnMesh::Compute(input));
}
BENCHMARK(AlongDirection)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

void OverTheSurface(benchmark::State& state) {
    const Multiline line = Spiral(10000);
    const ProjectMultilineOnMesh::Input input{.Mesh = Sheet(), .MultilineToProject = line, .UseAlongDirection = true};
    for (auto _ : state) benchmark::DoNotOptimize(ProjectMultilineOnMesh::Compute(input));
}
BENCHMARK(OverTheSurface)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
