// Arrays for a viewer from ten million points of a bumpy surface. "PlainWalk" is the rival: one thread that only copies
// the coordinates. With a camera, the time should follow the spacing and not the cloud.
#include <benchmark/benchmark.h>

#include <cmath>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/graphics/Camera.h"

namespace {

using namespace kyl;

constexpr unsigned Lines = 3162, Count = Lines * Lines;

const GCloud& Surface() {
    static const GCloud cloud = [] {
        std::vector<GPointSimple> points;
        for (unsigned i = 0; i < Count; ++i) {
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

void PlainWalk(benchmark::State& state) {
    const GCloud& cloud = Surface();
    std::vector<float> points(3 * Count);
    for (auto _ : state) {
        float* out = points.data();
        for (const GPointDouble& p : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::Coordinate()))
            *out++ = float(p.x), *out++ = float(p.y), *out++ = float(p.z);
        benchmark::DoNotOptimize(out);
    }
}
BENCHMARK(PlainWalk)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

// With a spacing of 0 all points, else those for a window of 1000 by 1000 pixels, with normals.
void DisplayArray(benchmark::State& state) {
    const GCloud& cloud = Surface();
    const double spacing = double(state.range(0));
    Graphics::Camera camera;
    camera.SetViewportSize(1000, 1000);
    camera.ZoomAll({50, 50, 0}, 70.0);
    std::vector<float> points(3 * Count);
    std::vector<short> normals(3 * Count);
    unsigned count = 0;
    const auto fill = [&] {
        cloud.GetDisplayArray(points.data(), spacing > 0 ? normals.data() : nullptr, nullptr, nullptr, Count, &camera,
                              spacing, &count, nullptr, nullptr, false, false, nullptr, nullptr);
    };
    fill();  // the leaves get their normals
    for (auto _ : state) fill();
    state.counters["points"] = count;
}
BENCHMARK(DisplayArray)
    ->Arg(0)
    ->Arg(1)
    ->Arg(4)
    ->Arg(16)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

}  // namespace
