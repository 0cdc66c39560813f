// A small lasso and a small tube on two million triangles. "OfAllTriangles" is the rival: the same test of a triangle,
// in a plain loop. It should take ten times as long.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "kyl/algo/selection/SelectTrianglesWithMultiline.h"
#include "kyl/algo/selection/SelectTrianglesWithPolygon.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/partition/selection/triangle/SelPrcTriCnt2.h"
#include "kyl/partition/selection/triangle/SelPrcTriPipe.h"

namespace {

using namespace kyl;
using namespace Algo::Selection;
using namespace Partition::Selection;

// Mostly downwards but a little aslant, so the lasso isn't simply a matter of x and y.
const GVector3 View(0.1, 0.2, -1.0);
constexpr double Radius = 3.0;

GPointDouble OnHills(double x, double y) { return {x, y, 20 * std::sin(x / 50) * std::cos(y / 30)}; }

// A grid of 1001 by 1001 points, built at the first call and shared by the four benchmarks. They
// fetch it before their loops, so its making isn't measured.
Mesh& Hills() {
    static Mesh mesh = [] {
        constexpr unsigned Side = 1001;
        std::vector<GPointDouble> points;
        std::vector<unsigned> indices;
        for (unsigned i = 0; i < Side * Side; ++i) {
            points.push_back(OnHills(i % Side, i / Side));
            // A point that has a left and a lower neighbour closes the square between them: i =
            // 1002 gives the triangles 0, 1, 1002 and 0, 1002, 1001. The first row and column have
            // no such square.
            if (i % Side > 0 && i / Side > 0)
                indices.insert(indices.end(), {i - Side - 1, i - Side, i, i - Side - 1, i, i - 1});
        }
        Mesh made(points, indices);
        // Waits for the tree, so that its construction doesn't run into the first measurement.
        made.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        return made;
    }();
    return mesh;
}

// A star with seven petals around (500, 400), reaching 20 to 30 from there, with its 100 points on
// the hills. The steps of pi / 50 make one full turn, and the first point isn't repeated at the
// end.
Multiline Flower() {
    std::vector<GPointDouble> points;
    for (int i = 0; i < 100; ++i) {
        const double angle = i * std::numbers::pi / 50, reach = 25 + 5 * std::sin(7 * angle);
        points.push_back(OnHills(500 + reach * std::cos(angle), 400 + reach * std::sin(angle)));
    }
    return Multiline(points);
}

void Lasso(benchmark::State& state) {
    const Mesh& mesh = Hills();
    const Multiline line = Flower();
    for (auto _ : state) SelectTrianglesWithPolygon::Compute({mesh, line, View});
}
BENCHMARK(Lasso)->Unit(benchmark::kMillisecond);

void LassoOfAllTriangles(benchmark::State& state) {
    Mesh& mesh = Hills();
    const Multiline line = Flower();
    for (auto _ : state) {
        // Made anew in each iteration, so that its preparation counts here as it does within
        // Compute.
        SelPrcTriCnt2 lasso(line.Convert(), View, ContourView::InsideOrCrossing, nullptr, nullptr);
        for (Triangle* const t : mesh.GetTriangles()) lasso.CompSelected(t, nullptr, nullptr);
    }
}
BENCHMARK(LassoOfAllTriangles)->Unit(benchmark::kMillisecond);

void Tube(benchmark::State& state) {
    const Mesh& mesh = Hills();
    const Multiline line = Flower();
    for (auto _ : state) SelectTrianglesWithMultiline::Compute({mesh, line, Radius});
}
BENCHMARK(Tube)->Unit(benchmark::kMillisecond);

void TubeOfAllTriangles(benchmark::State& state) {
    Mesh& mesh = Hills();
    const Multiline line = Flower();
    for (auto _ : state) {
        // The same line and radius as in Tube, and again the preparation is part of the time.
        SelPrcTriPipe pipe(mesh.Convert(), line.Convert(), Radius, SelPrcTriPipe::Touching);
        for (Triangle* const t : mesh.GetTriangles()) pipe.CompSelected(t, nullptr, nullptr);
    }
}
BENCHMARK(TubeOfAllTriangles)->Unit(benchmark::kMillisecond);

}  // namespace
