// The search tree of a cloud: building it, and queries from all points of a wavy surface in random order, on one
// thread. Run with --benchmark_enable_random_interleaving --benchmark_repetitions=5 and compare the smallest times.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>
#include <vector>

#include "kyl/partition/KDTree.h"

namespace {

using namespace kyl::Partition::Octree3D;
using kyl::Math::Algebra::GPointDouble;

constexpr double Spacing = 0.001;  // of a million points on the unit square

const std::vector<GPointDouble>& Points() {
    static const std::vector<GPointDouble> points = [] {
        std::mt19937 random(1);
        const auto next = [&] { return double(random()) / 4294967296.0; };
        std::vector<GPointDouble> result(1'000'000);
        for (GPointDouble& p : result) {
            p.x = next(), p.y = next();
            p.z = 0.1 * std::sin(9 * p.x) * std::cos(7 * p.y);
        }
        return result;
    }();
    return points;
}

void Build(benchmark::State& state) {
    const std::vector<GPointDouble>& points = Points();
    for (auto _ : state) benchmark::DoNotOptimize(KDTree(points));
}

// One query per iteration.
template <class Search>
void Query(benchmark::State& state, const Search& search) {
    static const KDTree tree(Points());
    std::size_t i = 0;
    for (auto _ : state) search(tree, Points()[i++ % Points().size()]);
}
void Nearest(benchmark::State& state) {
    KNNResultSet found(unsigned(state.range(0)));
    Query(state, [&](const KDTree& tree, const GPointDouble& query) { tree.KnnSearch(query, found, false); });
}
void Within(benchmark::State& state) {
    RadiusResultSet found(2.25 * Spacing);  // about 16 points
    Query(state, [&](const KDTree& tree, const GPointDouble& query) { tree.RadiusSearch(query, found, false); });
}
void CountWithin(benchmark::State& state) {
    LightRadiusResultSet found(2.25 * Spacing);
    Query(state, [&](const KDTree& tree, const GPointDouble& query) { tree.RadiusSearch(query, found); });
}

BENCHMARK(Build)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Nearest)->Arg(1)->Arg(16)->Arg(64);
BENCHMARK(Within);
BENCHMARK(CountWithin);

}  // namespace
