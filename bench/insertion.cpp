// Points that are put into a mesh one by one: into a plane, where the triangulation stays Delaunay, and near a curved
// surface, where the nearest triangle is searched first.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/segment/VoxBaseVertex2D.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace {

using kyl::Data::Primitive::MeshVertex;
using kyl::Data::Primitive::Triangle;
using kyl::Data::Primitive::TriangleSearchOctree;
using kyl::Data::Surface::GPolyhedron;
using kyl::Partition::Octree2D::VoxBaseVertex2D;

constexpr double Side = 100.0;

GPolyhedron Square() {
    GPolyhedron mesh;
    for (const auto& [x, y] : {std::pair(0.0, 0.0), {Side, 0.0}, {Side, Side}, {0.0, Side}})
        mesh.Vertices.RecordNewElm(new MeshVertex(x, y, 0.0));
    const auto& v = mesh.Vertices;
    mesh.InsertInTable(new Triangle(v[0], v[1], v[2]));
    mesh.InsertInTable(new Triangle(v[0], v[2], v[3]));
    mesh.Triangles[0]->SetNeighbor(2, mesh.Triangles[1], true, 0);
    return mesh;
}

template <class Insert>
void Points(benchmark::State& state, Insert insert) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> within(0.001, Side - 0.001);
    for (int i = 0; i < state.range(0); ++i) insert(within(random), within(random));
}

void InPlane(benchmark::State& state) {
    for (auto _ : state) {
        GPolyhedron mesh = Square();
        VoxBaseVertex2D quadtree;
        Points(state, [&](double x, double y) {
            mesh.AddPointVoro2D(6, {x, y, 0.0}, nullptr, 0, 1, 0.0, &quadtree, nullptr);
        });
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void OnSurface(benchmark::State& state) {
    for (auto _ : state) {
        GPolyhedron mesh = Square();
        TriangleSearchOctree octree(mesh, nullptr);
        Points(state, [&](double x, double y) {
            MeshVertex v(x, y, 2.0 * std::sin(0.1 * x));
            mesh.AddPointVoro3D(6, v, 0.0, 1e30, 0.0, &octree, 0, 0, nullptr, 2, 0.5, nullptr);
        });
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(InPlane)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);
BENCHMARK(OnSurface)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace
