// The exact predicates beside the plain determinant in doubles: on scattered points, where the filter decides, and on
// points of a common plane, line or circle, where whole numbers do.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "kyl/math/geometry/Predicates.h"

namespace {

using namespace kyl::Math::Algebra;
namespace Predicates = kyl::Math::Utility::Predicates;

constexpr std::size_t Count = 4096;

template <class Make>
auto Points(const Make& make) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> number(-1.0, 1.0);
    std::vector<decltype(make(number(random), 0.0))> points;
    for (std::size_t i = 0; i < Count; ++i) {
        const double x = number(random), y = number(random);
        points.push_back(make(x, y));
    }
    return points;
}

const auto scattered2D = Points([](double x, double y) { return Point2D{x, y}; });
const auto onLine = Points([](double x, double) { return Point2D{float(x), float(x) * 0.5}; });
const auto onCircle = Points([](double x, double y) { return Point2D{x < 0 ? 3.0 : -3.0, y < 0 ? 4.0 : -4.0}; });
const auto scattered3D =
    Points([](double x, double y) { return GPointDouble(x, y, x * y * 100 - std::floor(x * y * 100)); });
const auto onPlaneOfFloats =
    Points([](double x, double y) { return GPointDouble(float(x), float(y), float(x) * 2.0); });
const auto onPlaneOfDoubles = Points([](double x, double y) { return GPointDouble(x, y, x + y); });

int Sign(double d) { return (d > 0.0) - (d < 0.0); }

int Plain(const Point2D& a, const Point2D& b, const Point2D& c) { return Sign(Cross(b - a, c - a)); }
int Plain(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, const GPointDouble& d) {
    return Sign(Dot(b - a, Cross(c - a, d - a)));
}
int PlainCircle(const Point2D& a, const Point2D& b, const Point2D& c, const Point2D& p) {
    const auto u = a - p, v = b - p, w = c - p;
    return Plain(a, b, c) *
           Sign(u.SquareLength() * Cross(v, w) + v.SquareLength() * Cross(w, u) + w.SquareLength() * Cross(u, v));
}

template <class Point, class Test>
void Run(benchmark::State& state, const std::vector<Point>& points, const Test& test) {
    for (auto _ : state) {
        int sum = 0;
        for (std::size_t i = 3; i < Count; ++i) sum += test(points[i - 3], points[i - 2], points[i - 1], points[i]);
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * (Count - 3));
}

constexpr auto plain2D = [](auto& a, auto& b, auto& c, auto&) { return Plain(a, b, c); };
constexpr auto exact2D = [](auto& a, auto& b, auto& c, auto&) { return Predicates::Orient(a, b, c); };
constexpr auto plain3D = [](auto& a, auto& b, auto& c, auto& d) { return Plain(a, b, c, d); };
constexpr auto exact3D = [](auto& a, auto& b, auto& c, auto& d) { return Predicates::Orient(a, b, c, d); };
constexpr auto exactCircle = [](auto&... p) { return Predicates::PointInTriangleCircumCircle(p...); };

BENCHMARK_CAPTURE(Run, plain_2d, scattered2D, plain2D);
BENCHMARK_CAPTURE(Run, exact_2d, scattered2D, exact2D);
BENCHMARK_CAPTURE(Run, exact_2d_line, onLine, exact2D);
BENCHMARK_CAPTURE(Run, plain_3d, scattered3D, plain3D);
BENCHMARK_CAPTURE(Run, exact_3d, scattered3D, exact3D);
BENCHMARK_CAPTURE(Run, exact_3d_plane_of_floats, onPlaneOfFloats, exact3D);
BENCHMARK_CAPTURE(Run, exact_3d_plane_of_doubles, onPlaneOfDoubles, exact3D);
BENCHMARK_CAPTURE(Run, plain_circle, scattered2D, PlainCircle);
BENCHMARK_CAPTURE(Run, exact_circle, scattered2D, exactCircle);
BENCHMARK_CAPTURE(Run, exact_circle_ties, onCircle, exactCircle);

}  // namespace
