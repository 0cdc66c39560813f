// What KYL_TRACE and a dump cost an algorithm while the debug tools are off: the same call with and without them.
#include <benchmark/benchmark.h>

#include "kyl/foundation/Algorithm.h"
#include "kyl/math/GPointDouble.h"

namespace {

using kyl::Math::Algebra::GPointDouble;

struct Input {
    GPointDouble Point;
    double Radius = 0.5;
    kyl::General::Thermometer* ProgressBar = nullptr;
};

[[gnu::noinline]] double Bare(const Input& iParam) { return iParam.Radius; }

[[gnu::noinline]] double Traced(const Input& iParam) {
    KYL_TRACE(iParam.Point, iParam.Radius, iParam.ProgressBar);
    return iParam.Radius;
}

[[gnu::noinline]] double TracedAndDumped(const Input& iParam) {
    KYL_TRACE(iParam.Point, iParam.Radius, iParam.ProgressBar);
    kyl::DebugTool::Dump().Point("TracedAndDumped_Point", iParam.Point);
    return iParam.Radius;
}

template <double (*Call)(const Input&)>
void Calls(benchmark::State& state) {
    const Input input;
    for (auto _ : state) benchmark::DoNotOptimize(Call(input));
}
BENCHMARK(Calls<Bare>);
BENCHMARK(Calls<Traced>);
BENCHMARK(Calls<TracedAndDumped>);

}  // namespace
