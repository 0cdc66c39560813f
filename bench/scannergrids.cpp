// A hand scanner sweeps over waves, with so many stripes of 1,000 points: each sweep overlaps the one before by a
// third.
#include <benchmark/benchmark.h>

#include <cmath>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/scanner/grid/GridTable.h"

namespace {

using namespace kyl;
using namespace Scanner;

constexpr int Rays = 1000;
constexpr double Spacing = 0.25;

std::vector<StripeData> Sweep(std::int64_t stripeCount, int number) {
    const double left = number * Rays * Spacing * 2.0 / 3.0;
    std::vector<StripeData> stripes;
    for (int k = 0; k < stripeCount; ++k) {
        const GPointDouble position(left + 0.5 * Rays * Spacing, k * Spacing, 100.0);
        StripeData& stripe = stripes.emplace_back(&GVector3::ZDir, &position, false);
        GPointDouble* points = nullptr;
        int* const run = stripe.ReAlloc(Rays, 1, &points);
        run[0] = 0, run[1] = Rays - 1;
        for (int i = 0; i < Rays; ++i) {
            const double x = left + i * Spacing;
            points[i] = {x, position.y, 2.0 * std::sin(x / 10.0) * std::cos(position.y / 10.0)};
        }
    }
    return stripes;
}

void Scan(GridTable& table, const std::vector<StripeData>& stripes) {
    for (const StripeData& stripe : stripes) table.AddStripe(&stripe);
    table.ValidateCurrentGrid(nullptr, nullptr);
    table.MergeCurrentGrid();
}

void SweepToMesh(benchmark::State& state) {
    const std::vector<StripeData> stripes = Sweep(state.range(0), 0);
    for (auto _ : state) {
        GridTable table(2.0 * Spacing);
        Scan(table, stripes);
        std::vector<Mesh> meshes;
        table.GetAllPolys(meshes, false, false, nullptr);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0) * Rays);
}

void FinalizeThreeSweeps(benchmark::State& state) {
    GridTable table(2.0 * Spacing);
    for (int number = 0; number < 3; ++number) Scan(table, Sweep(state.range(0), number));
    for (auto _ : state) state.counters["triangles"] = table.FinalizeMesh({}, {}, nullptr).GetTriangleCount();
}

BENCHMARK(SweepToMesh)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(FinalizeThreeSweeps)->Arg(300)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
