// Stitching two wavy sheets with turned grids, of up to half a million triangles each; and joining two rings of up to
// ten thousand points by a curved band.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "kyl/algo/deformation/KylJoinContour.h"
#include "kyl/algo/fusion/stitch/StitchMeshes.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Shapes.h"

namespace {

using namespace kyl;
using Algo::Deformation::KylJoinContour;
using Algo::Fusion::StitchMeshes;

Mesh Waves(int cells, double angle, const GVector3& shift) {
    return Testing::Shapes::Patch(cells, cells, [&](double u, double v) {
        const double x = cells * (u * std::cos(angle) - v * std::sin(angle) + shift.x);
        const double y = cells * (u * std::sin(angle) + v * std::cos(angle) + shift.y);
        return GPointDouble(x, y, std::sin(0.1 * x) + std::cos(0.1 * y) + shift.z);
    });
}

// Cells along a side; with all options or none.
void Stitch(benchmark::State& state) {
    const int cells = int(state.range(0));
    const bool all = state.range(1);
    for (auto _ : state) {
        state.PauseTiming();
        Mesh base = Waves(cells, 0.0, {}), overlapping = Waves(cells, 0.2, {0.8, 0.0, 0.1});
        StitchMeshes::InOut meshes{base, overlapping};
        state.ResumeTiming();
        StitchMeshes::Compute({0.5, all, all, all, !all}, meshes);
        state.counters["pieces"] = base.CountPieces(true);
    }
}
BENCHMARK(Stitch)
    ->ArgsProduct({{250, 500}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->Iterations(1);

Multiline Ring(int points, double radius, double height) {
    Multiline ring;
    for (int i = 0; i < points; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / points;
        ring.InsertBack({radius * std::cos(angle), radius * std::sin(angle), height}, 0.0);
    }
    ring.Close();
    return ring;
}

// Points of a ring; the pairing.
void Join(benchmark::State& state) {
    const int points = int(state.range(0));
    const double radius = points / 6.0;
    for (auto _ : state) {
        KylJoinContour joiner({Ring(points, radius, 0.0), Ring(points + 30, radius + 5.0, 10.0)}, {},
                              KylJoinContour::Tangency::FirstOutwards | KylJoinContour::Tangency::SecondAlongNormal,
                              1.0, 2, 0, int(state.range(1)), KylJoinContour::SmoothControlCurves, 0);
        state.counters["triangles"] = joiner.GetJunction(nullptr).GetTriangleCount();
    }
}
BENCHMARK(Join)
    ->ArgsProduct({{2500, 10000}, {-1, 0}})
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->Iterations(1);

}  // namespace
