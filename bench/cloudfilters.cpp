// Filters and measures of a scan of 1 million points.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/math/GPointDouble.h"

namespace {

using kyl::Data::Cloud::GCloud;
using kyl::Math::Algebra::GPointDouble;
using kyl::Math::Algebra::GVector3;

const GCloud& Scan() {
    // Built at the first call, then shared; the benchmarks that change a cloud do so on copies.
    static const GCloud cloud = [] {
        GCloud c;
        const GPointDouble scanner(0.0, 0.0, 50.0);
        // The patch holds the scanner's place, 50 above the origin, and is made before any point
        // is added.
        c.NewPatch(1, &scanner, nullptr, nullptr);
        std::mt19937 random(1);
        // The generator gives 32 bits, so dividing by 2 to the power of 32 gives numbers from 0 up
        // to but not including 1. Unlike the standard distributions, this gives the same numbers
        // with every library.
        const auto next = [&] { return double(random()) / 4294967296.0; };
        for (int i = 0; i < 1'000'000; ++i) {
            // x is drawn before y, since the declarations are evaluated in turn.
            const double x = 100.0 * next(), y = 100.0 * next();
            // A smooth wave between -2 and 2 with noise of less than 0.01 on top, so the surface
            // is locally almost flat.
            c.AddPointInMemory(GPointDouble(x, y, std::sin(x) + std::cos(y) + 0.01 * next()));
        }
        return c;
    }();
    return cloud;
}

void MeanDistanceToPlane(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(Scan().GetMeanDist2Plane({}, GVector3(0, 0, 1), false));
}

void BestPlane(benchmark::State& state) {
    GPointDouble point;
    GVector3 normal;
    // Overwrites the same point and normal in each pass; nothing is carried over on purpose.
    for (auto _ : state) Scan().BestPlane(point, normal, nullptr);
}

void BestPlaneWithoutFarPoints(benchmark::State& state) {
    GPointDouble point;
    GVector3 normal;
    double max = 0.0, rms = 0.0;
    for (auto _ : state) {
        // Empty clouds for each pass, so that the points of earlier passes don't pile up. Filling
        // and freeing them is measured too.
        GCloud rejected, kept;
        Scan().BestPlane(10'000, point, normal, max, rms, nullptr, &rejected, &kept, 0, nullptr);
    }
}

void DeviationsToCone(benchmark::State& state) {
    const kyl::Data::Feature::FCone cone({}, GVector3(0, 0, 1), 5.0, 1.0, 10.0);
    for (auto _ : state) {
        // The deviations are written into the cloud, so each pass starts from a new copy, which is
        // part of the time.
        GCloud cloud(Scan());
        cloud.ComputeDeviationsToFeature(cone);
    }
}

void FlatAndCurvedAreas(benchmark::State& state) {
    for (auto _ : state) {
        // Copied in each pass for the same reason as in `DeviationsToCone`.
        GCloud cloud(Scan());
        cloud.ComputeFlatAndCurvedAreas(0.0, nullptr, 1);
    }
}

void PointsByLocalNormals(benchmark::State& state) {
    for (auto _ : state) {
        GCloud selected, rejected;
        Scan().CleanWithLocalNormal(60.0, &selected, &rejected, nullptr);
    }
}

void PointsByScanningDirections(benchmark::State& state) {
    // One copy for all passes, made before the clock starts. What a call changes in it stays for
    // the next pass.
    GCloud cloud(Scan());
    for (auto _ : state) {
        GCloud removed;
        cloud.FilterWithScanDir(60.0, 16, 0, 0, &removed, nullptr);
    }
}

void PointsByDensity(benchmark::State& state) {
    // Shared by all passes, as in `PointsByScanningDirections`; only the two results are new each
    // time.
    GCloud cloud(Scan());
    for (auto _ : state) {
        GCloud isolated, dense;
        cloud.DensityCheck(0.5, 20, &isolated, &dense, nullptr);
    }
}

}  // namespace

BENCHMARK(MeanDistanceToPlane)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BestPlane)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BestPlaneWithoutFarPoints)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(DeviationsToCone)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(FlatAndCurvedAreas)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(PointsByLocalNormals)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(PointsByScanningDirections)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(PointsByDensity)->Unit(benchmark::kMillisecond)->UseRealTime();
