// Selections from ten million points of a bumpy surface. "OfAllPoints" is the rival: a parallel loop that tests every
// point and sets its bit. Run with --benchmark_enable_random_interleaving --benchmark_repetitions=5 and compare the
// smallest times.
#include <benchmark/benchmark.h>

#include <cmath>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/point/SelPrcPnt.h"
#include "kyl/partition/selection/shape/SelPrcPlane.h"
#include "kyl/partition/selection/shape/SelPrcSph.h"

namespace {

using namespace kyl;
using Data::Cloud::GCloud;
using Math::Algebra::GPointDouble;
using Math::Algebra::GPointSimple;

const GCloud& Surface() {
    static const GCloud cloud = [] {
        constexpr int Lines = 3162;
        std::vector<GPointSimple> points;
        for (int i = 0; i < Lines * Lines; ++i) {
            const double x = i % Lines / double(Lines), y = i / Lines / double(Lines);
            points.emplace_back(float(100 * x), float(100 * y), float(5 * std::sin(20 * x) * std::cos(30 * y)));
        }
        GCloud made;
        made.AddPointsInMemory(points);
        made.GetOctree(true);
        return made;
    }();
    return cloud;
}

constexpr double Radii[] = {1.0, 10.0, 50.0};

void Ball(benchmark::State& state) {
    const GCloud& cloud = Surface();
    for (auto _ : state) {
        Partition::Selection::SelPrcSph ball(Radii[state.range(0)], {50, 50, 0}, false);
        GCloud in, out;
        cloud.ApplySelectionProcedure(ball, &in, &out, nullptr, GCloud::AutoCompactOption::None);
        state.counters["points"] = double(in.GetNumber());
    }
}
BENCHMARK(Ball)->DenseRange(0, 2)->Unit(benchmark::kMillisecond)->UseRealTime();

void BallOfAllPoints(benchmark::State& state) {
    const GCloud& cloud = Surface();
    const double square = Radii[state.range(0)] * Radii[state.range(0)];
    for (auto _ : state) {
        Collection::QuickTableOfBit bits(cloud.GetNumber());
        Multithread::TBBHelper::ParallelForRange(
            Multithread::Indices<std::uint64_t>(0, cloud.GetNumber(), 8192), [&](const auto& indices) {
                std::uint64_t i = *indices.begin();
                for (const GPointDouble& p : Data::Cloud::CloudRange(cloud, *indices.begin(), *indices.end(),
                                                                     Data::Cloud::Component::Coordinate())) {
                    if ((p - GPointDouble(50, 50, 0)).SquareLength() <= square) bits.SwitchOnShared(i);
                    ++i;
                }
            });
        GCloud in(cloud), out(cloud);
        in.GetSubsets()[0]->ApplyBooleanSet(bits);
        out.GetSubsets()[0]->ApplyBooleanMinus(bits);
        state.counters["points"] = double(in.GetNumber());
    }
}
BENCHMARK(BallOfAllPoints)->DenseRange(0, 2)->Unit(benchmark::kMillisecond)->UseRealTime();

// One thread, by way of a list of points.
void BallAsList(benchmark::State& state) {
    const auto root = Partition::Octree3D::ConstructVoxOcExplo3D(Surface());
    for (auto _ : state) {
        Partition::Selection::SelPrcSph ball(Radii[state.range(0)], {50, 50, 0}, false);
        Partition::Selection::SelectedList points;
        Select(root, ball, &points, nullptr, nullptr, nullptr);
        state.counters["points"] = double(points.size());
    }
}
BENCHMARK(BallAsList)->DenseRange(0, 2)->Unit(benchmark::kMillisecond)->UseRealTime();

void NearestPoint(benchmark::State& state) {
    const auto root = Partition::Octree3D::ConstructVoxOcExplo3D(Surface());
    double x = 0.0;
    for (auto _ : state) {
        x = std::fmod(x + 61.8034, 100.0);
        Partition::Selection::SelPrcPnt nearest({x, 100 - x, 0.1}, Partition::Selection::SelPrcPnt::NoLimit, 0.0);
        Partition::Selection::SelectedComp best;
        Select(root, nearest, nullptr, nullptr, &best, nullptr);
        benchmark::DoNotOptimize(best);
    }
}
BENCHMARK(NearestPoint);

}  // namespace

BENCHMARK_MAIN();
