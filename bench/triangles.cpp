// Walks over a mesh of 180,000 triangles: the triangles and the vertices around every vertex, and the cone of normals.
// Distances from points near the mesh to the triangles around them, as in a search for the nearest one, and projections
// on smooth patches.
#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "kyl/data/primitive/KylTriangleSurf.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/math/GSolidAngle.h"
#include "kyl/platform/table/TableSimple.h"

namespace {

using namespace kyl::Data::Primitive;
using kyl::Collection::TableSimpleOf;
using kyl::Math::Algebra::GPointDouble;
using kyl::Math::Algebra::GVector3;

// A sheet of 300 by 300 squares, each cut into a lower and an upper triangle. The triangles point
// into the vector of vertices, so that vector gets its full size at once and must not grow
// afterwards.
struct Waves {
    static constexpr int Size = 300;
    std::vector<MeshVertex> vertices = std::vector<MeshVertex>((Size + 1) * (Size + 1));
    std::vector<std::unique_ptr<Triangle>> triangles;

    Waves() {
        const auto at = [&](int x, int y) { return &vertices[std::size_t(y * (Size + 1) + x)]; };
        for (int y = 0; y <= Size; ++y)
            for (int x = 0; x <= Size; ++x) at(x, y)->Position = {double(x), double(y), std::sin(x) + std::cos(y)};
        for (int y = 0; y < Size; ++y)
            for (int x = 0; x < Size; ++x) {
                // Both triangles of a square turn the same way, and the diagonal they share lies
                // between corners 1 and 2 in both of them.
                triangles.push_back(std::make_unique<Triangle>(at(x, y), at(x + 1, y), at(x, y + 1)));
                triangles.push_back(std::make_unique<Triangle>(at(x + 1, y + 1), at(x, y + 1), at(x + 1, y)));
                Triangle *const lower = triangles.end()[-2].get(), *const upper = triangles.back().get();
                // Edge i runs from corner i to the next one. An inner edge belongs to exactly one
                // lower triangle, so it's enough to link from the lower ones: the diagonal here,
                // then the left side and the bottom.
                lower->SetNeighbor(1, upper, true, 0);
                // The last two entries are this square's own, so the third from the end is the
                // upper triangle of the square to the left.
                if (x > 0) lower->SetNeighbor(2, triangles.end()[-3].get(), true, 0);
                // The upper triangle of the square below. For x = 0, y = 1 there are 602 triangles
                // so far, and 602 - 600 - 1 = 1 is the upper one of the first square.
                if (y > 0) lower->SetNeighbor(0, triangles[triangles.size() - 2 * Size - 1].get(), true, 0);
            }
    }
};
// Built at the first call and then shared by the benchmarks of this file.
const Waves& Mesh() {
    static const Waves mesh;
    return mesh;
}

// One call per vertex; the rate is that of vertices.
template <class Visit>
void ForEachVertex(benchmark::State& state, Visit visit) {
    // Fetched ahead of the loop, which keeps the building of the mesh out of the measured time.
    const Waves& mesh = Mesh();
    for (auto _ : state)
        for (const MeshVertex& v : mesh.vertices) visit(v);
    state.SetItemsProcessed(std::int64_t(state.iterations()) * std::int64_t(mesh.vertices.size()));
}

// The count is there to give the visitor some work that can't be dropped. A full walk meets a
// triangle once for each of its corners, which makes 540,000 per iteration.
void FanWalk(benchmark::State& state) {
    std::size_t count = 0;
    ForEachVertex(state, [&](const MeshVertex& v) { WalkFan(v.TriUsing, &v, [&](Triangle&, int) { ++count; }); });
    benchmark::DoNotOptimize(count);
}
void FanWalkByHand(benchmark::State& state) {  // trusts every link
    std::size_t count = 0;
    ForEachVertex(state, [&](const MeshVertex& v) {
        const Triangle* t = v.TriUsing;
        // Crosses the edge that starts at the vertex, again and again, until the fan closes or the
        // border ends it. An inner vertex of this mesh gets round after 6 triangles.
        do {
            ++count;
            t = t->Neighbor[t->FindVertexIndex(&v)];
        } while (t && t != v.TriUsing);
        // Back at the first triangle: the fan is closed and fully counted.
        if (t) return;
        // The border was hit, so the rest lies on the other side of the first triangle. This goes
        // back there and crosses the edge that ends at the vertex. The first triangle is already
        // counted, so the step comes before the count.
        t = v.TriUsing;
        while ((t = t->Neighbor[PreviousCorner(t->FindVertexIndex(&v))])) ++count;
    });
    benchmark::DoNotOptimize(count);
}
void TriangleTable(benchmark::State& state) {
    TableSimpleOf<Triangle> table;
    ForEachVertex(state, [&](const MeshVertex& v) {
        // One table serves all vertices. Without clearing, it would pile up the triangles of the
        // vertices before; the clearing is measured too.
        table.Clear();
        v.TriUsing->TriangleAroundVertex(&v, table);
    });
}
void VertexTable(benchmark::State& state) {
    TableSimpleOf<MeshVertex> table;
    ForEachVertex(state, [&](const MeshVertex& v) {
        table.Clear();
        v.TriUsing->VerticesAroundVertex(&v, &table);
    });
}
// The cross product of two edges is a normal as long as twice the area, and it goes into the cone
// without being normalized. This visitor returns whether Insert gave 0, while that of FanWalk
// returns nothing; WalkFan takes both kinds.
void ConeOfNormals(benchmark::State& state) {
    ForEachVertex(state, [&](const MeshVertex& v) {
        kyl::Math::Algebra::GSolidAngle cone;
        WalkFan(v.TriUsing, &v, [&](const Triangle& t, int) {
            return cone.Insert(Cross(t.Corner(1) - t.Corner(0), t.Corner(2) - t.Corner(1))) == 0;
        });
        benchmark::DoNotOptimize(cone.GetNormal());
    });
}

// The rate is that of triangles: 50 for each point.
void NearestTriangle(benchmark::State& state) {
    const Waves& mesh = Mesh();
    const bool limited = state.range(0) != 0;
    std::mt19937 random(1);
    // 100 steps of 2.9 from 2 on keep x and y between 2 and 292, so the search two squares to each
    // side stays on the mesh and needs no checks of the range.
    std::uniform_real_distribution<double> place(0, 2.9), height(-0.3, 0.3);
    std::vector<GPointDouble> points;
    for (int i = 0; i < 10000; ++i) {  // row by row, as the memory of the mesh isn't the matter
        const double x = 2 + i % 100 * 2.9 + place(random), y = 2 + i / 100 * 2.9 + place(random);
        points.emplace_back(x, y, std::sin(x) + std::cos(y) + height(random));
    }
    double sum = 0.0;
    for (auto _ : state)
        for (const GPointDouble& p : points) {
            double best = 1e37;
            // Five rows of five squares, two triangles in each. For p = (10.4, 7.9) these are the
            // rows 5 to 9 and the triangles 16 to 25 of a row, which are those of the squares 8 to
            // 12.
            for (int y = int(p.y) - 2; y <= int(p.y) + 2; ++y)
                for (int x = 2 * (int(p.x) - 2); x < 2 * (int(p.x) + 3); ++x) {
                    signed char where;
                    GVector3 normal;
                    // With the limit, a triangle has to beat the best distance so far; without it,
                    // each one is measured against 1e37. Taking the minimum makes any result at or
                    // above the best harmless.
                    best = std::min(best, mesh.triangles[std::size_t(y * 2 * Waves::Size + x)]->SquareDistPtTri(
                                              p, where, normal, limited ? best : 1e37));
                }
            sum += best;
        }
    benchmark::DoNotOptimize(sum);
    state.SetItemsProcessed(std::int64_t(state.iterations()) * 50 * std::int64_t(points.size()));
}

void ProjectionOnPatch(benchmark::State& state) {
    const GVector3 n[] = {GVector3(0.3, 0, 1).Normalized(), GVector3(0, 0.2, 1).Normalized(),
                          GVector3(-0.3, -0.1, 1).Normalized()};
    std::mt19937 random(1);
    // The range reaches beyond the patch on all sides: (-0.1, 0.5) misses it on the left, and
    // (0.8, 0.8) lies past the slanted side.
    std::uniform_real_distribution<double> number(-0.2, 1);
    std::vector<GPointDouble> points(1000);
    for (GPointDouble& p : points) p = {number(random), number(random), number(random)};
    for (auto _ : state)
        for (const GPointDouble& p : points) {
            // Built anew for each point, so the rate is that of a construction and a projection
            // together.
            const KylTriangleSurf patch({0, 0, 0}, {1, 0, 0}, {0, 1, 0}, n[0], n[1], n[2], 1.0, nullptr);
            GPointDouble out;
            benchmark::DoNotOptimize(patch.ProjPtTriSurf(p, out, nullptr, nullptr, true));
        }
    state.SetItemsProcessed(std::int64_t(state.iterations()) * std::int64_t(points.size()));
}

BENCHMARK(FanWalk)->Unit(benchmark::kMillisecond);
BENCHMARK(FanWalkByHand)->Unit(benchmark::kMillisecond);
BENCHMARK(TriangleTable)->Unit(benchmark::kMillisecond);
BENCHMARK(VertexTable)->Unit(benchmark::kMillisecond);
BENCHMARK(ConeOfNormals)->Unit(benchmark::kMillisecond);
BENCHMARK(NearestTriangle)->ArgName("limited")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(ProjectionOnPatch);

}  // namespace
