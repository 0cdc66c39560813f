// Search trees over a plane: a million scattered vertices, inserted together and one after the other.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/partition/VoxBaseVertex2D.h"

namespace {

using namespace kyl::Partition;
using kyl::Data::Primitive::MeshVertex;

std::vector<MeshVertex> Vertices(std::size_t count) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> coordinate(-1.0, 1.0);
    std::vector<MeshVertex> vertices(count);
    for (MeshVertex& v : vertices) v.Position = {coordinate(random), coordinate(random), coordinate(random)};
    return vertices;
}

void VerticesTogether(benchmark::State& state) {
    std::vector<MeshVertex> vertices = Vertices(1000000);
    std::vector<MeshVertex*> all;
    for (MeshVertex& v : vertices) all.push_back(&v);
    for (auto _ : state) {
        Octree2D::VoxBaseVertex2D tree;
        tree.Insert(all, nullptr);
        state.PauseTiming();
        tree.Clear();
        state.ResumeTiming();
    }
}
BENCHMARK(VerticesTogether)->Unit(benchmark::kMillisecond)->UseRealTime();

void VerticesOneByOne(benchmark::State& state) {
    std::vector<MeshVertex> vertices = Vertices(1000000);
    for (auto _ : state) {
        Octree2D::VoxBaseVertex2D tree;
        for (MeshVertex& v : vertices) tree.Insert(&v);
        state.PauseTiming();
        tree.Clear();
        state.ResumeTiming();
    }
}
BENCHMARK(VerticesOneByOne)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
