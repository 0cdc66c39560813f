// One hole with very many edges: in a level collar along a wavy line. The time grows with their square.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "kyl/algo/reconstruction/hole/FillHole2D.h"
#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/surface/Mesh.h"

namespace {

using namespace kyl::Algo::Reconstruction;
using kyl::Data::Surface::Mesh;

Mesh Collar(unsigned edges) {
    std::vector<kyl::Math::Algebra::GPointDouble> points;
    std::vector<unsigned> corners;
    for (unsigned i = 0; i < edges; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / edges, radius = 100.0 + 30.0 * std::sin(9.0 * angle);
        for (const double r : {radius, radius + 1.0})
            points.emplace_back(r * std::cos(angle), r * std::sin(angle), 0.0);
        const unsigned inner = 2 * i, next = 2 * ((i + 1) % edges);
        corners.insert(corners.end(), {next, inner, inner + 1, inner + 1, next + 1, next});
    }
    return {points, corners};
}

// Arguments: the number of edges; whether in space; whether intersections are looked for.
void Fill(benchmark::State& state) {
    const Mesh collar = Collar(unsigned(state.range(0)));
    const bool stops = state.range(2);
    for (auto _ : state) {
        Mesh mesh = collar.Clone();
        MeshHole hole(mesh.GetVertex(0));
        const auto code = state.range(1) ? FillHole3D::Compute({{}, true, stops}, {&mesh, &hole})
                                         : FillHole2D::Compute({.StopIfIntersection = stops}, {&mesh, &hole});
        if (code != FillHole::ExitCode::Success) state.SkipWithError("the hole stays open");
    }
}

BENCHMARK(Fill)->ArgsProduct({{1000, 4000, 16'000}, {0, 1}, {0, 1}})->Unit(benchmark::kMillisecond);

}  // namespace
