// Distances of a million scattered points, beside hand-written loops, and intersections of as many random triangles.
#include <benchmark/benchmark.h>

#include <array>
#include <random>
#include <vector>

#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/TriangleIntersection.h"

namespace {

using namespace kyl::Math;
using Algebra::GPointDouble;
using Algebra::GVector3;

constexpr std::size_t Count = 1000000;
const GPointDouble A(0.1, -0.2, 0.3), B(0.4, 0.3, -0.2);

std::vector<GPointDouble> Points() {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> coordinate(-1.0, 1.0);
    std::vector<GPointDouble> points(Count);
    for (GPointDouble& p : points) p = {coordinate(random), coordinate(random), coordinate(random)};
    return points;
}

template <class Measure>
void OfEachPoint(benchmark::State& state, Measure measure) {
    const auto points = Points();
    std::vector<double> results(Count);
    for (auto _ : state) {
        for (std::size_t i = 0; i < Count; ++i) results[i] = measure(points[i]);
        benchmark::ClobberMemory();
    }
}

void ToSegment(benchmark::State& state) {
    OfEachPoint(state, [a = A, b = B](const GPointDouble& p) { return Distance::SquareDistPtLine3D(p, a, b); });
}
void ToSegmentByHand(benchmark::State& state) {
    const double dx = B.x - A.x, dy = B.y - A.y, dz = B.z - A.z, square = dx * dx + dy * dy + dz * dz;
    OfEachPoint(state, [=, a = A](const GPointDouble& p) {
        double x = p.x - a.x, y = p.y - a.y, z = p.z - a.z;
        double t = (x * dx + y * dy + z * dz) / square;
        t = t < 0.0 ? 0.0 : t > 1.0 ? 1.0 : t;
        x -= t * dx, y -= t * dy, z -= t * dz;
        return x * x + y * y + z * z;
    });
}

void ToPlane(benchmark::State& state) {
    OfEachPoint(state, [a = A, n = B - A](const GPointDouble& p) { return Distance::SquareDistPtPlane(a, n, p); });
}
void ToPlaneByHand(benchmark::State& state) {
    const double nx = B.x - A.x, ny = B.y - A.y, nz = B.z - A.z, square = nx * nx + ny * ny + nz * nz;
    OfEachPoint(state, [=, a = A](const GPointDouble& p) {
        const double height = (p.x - a.x) * nx + (p.y - a.y) * ny + (p.z - a.z) * nz;
        return height * height / square;
    });
}

void Triangles(benchmark::State& state) {
    const auto p = Points();
    for (auto _ : state) {
        int meeting = 0;
        for (std::size_t i = 0; i + 6 <= Count; ++i) {
            GPointDouble out[2];
            meeting += Intersection::IntTriTri({p[i], p[i + 1], p[i + 2]}, {p[i + 3], p[i + 4], p[i + 5]}, out) == 2;
        }
        benchmark::DoNotOptimize(meeting);
    }
}

BENCHMARK(ToSegment)->Unit(benchmark::kMillisecond);
BENCHMARK(ToSegmentByHand)->Unit(benchmark::kMillisecond);
BENCHMARK(ToPlane)->Unit(benchmark::kMillisecond);
BENCHMARK(ToPlaneByHand)->Unit(benchmark::kMillisecond);
BENCHMARK(Triangles)->Unit(benchmark::kMillisecond);

}  // namespace
