// A closed surface out of the tetrahedrization of points on a torus, which has many long tetrahedra inside.
#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>
#include <numbers>
#include <random>
#include <vector>

#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"

namespace {

using kyl::Algo::Reconstruction::EHoleOption;
using kyl::Data::Surface::GPolyCont;
using kyl::Data::Surface::GPolyVolum;
using kyl::Math::Algebra::GPointDouble;

bool IsTorus(const GPolyCont& contour, std::size_t pointCount) {
    const kyl::Data::Surface::GPolyhedron mesh(contour);
    // Closed, it has three edges for two triangles, and as many edges as vertices and triangles together.
    return contour.CheckAllPointsManifold() && mesh.IsClosed() && mesh.GetNumberOfPieces(true) == 1 &&
           mesh.Vertices.size() == pointCount && mesh.Triangles.size() == 2 * pointCount;
}

void FindSurface(benchmark::State& state) {
    const auto count = static_cast<std::size_t>(state.range(0));
    std::mt19937 random(1);
    std::uniform_real_distribution<double> angle(0.0, 2.0 * std::numbers::pi);
    std::vector<GPointDouble> points;
    while (points.size() < count) {
        const double a = angle(random), b = angle(random), r = 10.0 + 3.0 * std::cos(b);
        points.push_back({r * std::cos(a), r * std::sin(a), 3.0 * std::sin(b)});
    }
    for (auto _ : state) {
        state.PauseTiming();
        const std::unique_ptr<GPolyVolum> volume(
            GPolyVolum::Create(kyl::Data::Primitive::GBBox({-13, -13, -3}, {13, 13, 3})));
        const std::size_t taken = count - volume->InsertNewPoints(points).size();  // two may fall together
        auto contour = std::make_unique<GPolyCont>();
        contour->volume = volume.get();
        state.ResumeTiming();
        volume->FindSurface_New(*contour, EHoleOption::CreateWaterTightMesh, -1.0, nullptr);
        state.PauseTiming();
        const bool isTorus = IsTorus(*contour, taken);
        contour.reset();
        state.ResumeTiming();
        if (!isTorus) return state.SkipWithError("the surface isn't a closed torus through all points");
    }
    state.counters["points"] = benchmark::Counter(double(count), benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK(FindSurface)->Arg(10'000)->Arg(100'000)->Arg(500'000)->Unit(benchmark::kMillisecond);

}  // namespace
