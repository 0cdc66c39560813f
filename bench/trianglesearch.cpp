// The search octree of a bumpy surface of a million triangles: built on one thread and on all, and searched for the
// triangle nearest to points near the surface, anywhere around it, far away, and on its vertices. The rates are those
// of triangles and of queries. Run with --benchmark_enable_random_interleaving --benchmark_repetitions=5 and compare
// the smallest times.
#include <benchmark/benchmark.h>
#include <tbb/global_control.h>

#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace {

using namespace kyl::Data::Primitive;
using kyl::Math::Algebra::GPointDouble;
using kyl::Math::Algebra::GVector3;

// 708 by 708 squares make 1,002,528 triangles. They point into the vertices, which therefore must
// not be reallocated; "owned" keeps the triangles alive, and "triangles" is the same list in the
// form the octree takes.
struct Surface {
    static constexpr int Size = 708;  // squares along a side, each of two triangles
    std::vector<MeshVertex> vertices = std::vector<MeshVertex>((Size + 1) * (Size + 1));
    std::vector<std::unique_ptr<Triangle>> owned;
    std::vector<Triangle*> triangles;
    GBBox box;

    // Maps u and v from 0 to 1 onto a bumpy part of a sphere with a radius between 95 and 105. The
    // angles stop at 3, short of pi, so the sheet doesn't close on itself. At u = 0 any v gives
    // (0, 0, 100).
    static GPointDouble At(double u, double v) {
        const double r = 100 + 5 * std::sin(20 * u) * std::cos(30 * v), a = 3 * u, b = 3 * v;
        return {r * std::sin(a) * std::cos(b), r * std::sin(a) * std::sin(b), r * std::cos(a)};
    }
    Surface() {
        const auto at = [&](int x, int y) { return &vertices[std::size_t(y * (Size + 1) + x)]; };
        for (int y = 0; y <= Size; ++y)
            for (int x = 0; x <= Size; ++x) {
                at(x, y)->Position = At(double(x) / Size, double(y) / Size);
                // Grows the box vertex by vertex; the octrees below get it as the bounds of the
                // triangles.
                box.Update(at(x, y)->Position);
            }
        for (int y = 0; y < Size; ++y)
            for (int x = 0; x < Size; ++x) {
                owned.push_back(std::make_unique<Triangle>(at(x, y), at(x + 1, y), at(x, y + 1)));
                owned.push_back(std::make_unique<Triangle>(at(x + 1, y + 1), at(x, y + 1), at(x + 1, y)));
            }
        for (std::size_t i = 0; i < owned.size(); ++i) {
            triangles.push_back(owned[i].get());
            // The index equals the position in both lists, owned and triangles.
            owned[i]->TableIndex = std::uint32_t(i);
        }
        for (std::size_t i = 0; i < vertices.size(); ++i) vertices[i].TableIndex = std::uint32_t(i);
    }
};
const Surface& Mesh() {
    static const Surface mesh;
    return mesh;
}

void Build(benchmark::State& state) {
    // Limits the threads of TBB for as long as it lives, so it has to outlast the loop.
    const tbb::global_control control(tbb::global_control::max_allowed_parallelism, std::size_t(state.range(0)));
    const Surface& mesh = Mesh();
    for (auto _ : state) {
        auto octree = std::make_unique<TriangleSearchOctree>(mesh.triangles, mesh.box, nullptr);
        // The destruction of the octree is left out: only the building counts.
        state.PauseTiming();
        octree.reset();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * std::int64_t(mesh.triangles.size()));
}

// The values are the arguments of GetTriangle. DenseRange runs from the first to the last, so a
// new kind belongs between these two.
enum Queries { NearSurface, AlongSurface, Around, FarAway, OnVertices };

void GetTriangle(benchmark::State& state) {
    const Surface& mesh = Mesh();
    // Static, so that the five kinds of queries share one octree. The mesh was complete before it,
    // and statics go in reverse order, so the octree is destroyed before the mesh it refers to.
    static TriangleSearchOctree octree(mesh.triangles, mesh.box, nullptr);
    constexpr int count = 100'000;
    std::mt19937 random(1);
    std::uniform_real_distribution<double> unit(0, 1), side(-1, 1);
    std::vector<GPointDouble> points;
    for (int i = 0; i < count; ++i) {
        // A point of a cube, not a direction of length 1: 0.2 * noise shifts a point by up to
        // 0.35.
        const GVector3 noise(side(random), side(random), side(random));
        switch (state.range(0)) {
            case NearSurface:
                points.push_back(Surface::At(unit(random), unit(random)) + 0.2 * noise);
                break;
            case AlongSurface:  // one after the other, as most callers ask
                // Goes along 300 steps of v before u moves on: i = 301 gives u = 1/333 and v =
                // 1/300. The last i, 99,999, gives u = 1.
                points.push_back(Surface::At(i / 300 / 333.0, i % 300 / 300.0) + 0.2 * noise);
                break;
            case Around:
                points.push_back(GPointDouble() + 120.0 * noise);
                break;
            case FarAway:
                // Up to 1000 along each axis, against a radius of about 100; about one point in a
                // thousand still falls into the cube of 100 to each side.
                points.push_back(GPointDouble() + 1000.0 * noise);
                break;
            case OnVertices:
                // Several triangles meet at such a point and tie at distance 0.
                points.push_back(mesh.vertices[random() % mesh.vertices.size()].Position);
                break;
        }
    }
    double sum = 0.0;
    for (auto _ : state)
        for (const GPointDouble& p : points) {
            int where;
            double square;
            octree.GetTriangle(p, 0.0, where, square, 1e17, nullptr, 0.0);
            // Summing up the squares keeps the compiler from dropping the searches.
            sum += square;
        }
    benchmark::DoNotOptimize(sum);
    state.SetItemsProcessed(state.iterations() * count);
}

// Real time, as the processor time of the calling thread would miss the work of the others.
BENCHMARK(Build)->ArgName("threads")->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(GetTriangle)->ArgName("queries")->DenseRange(NearSurface, OnVertices)->Unit(benchmark::kMillisecond);

}  // namespace

// Defines main(), so nothing else in the same program may do so.
BENCHMARK_MAIN();
