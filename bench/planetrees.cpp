// Search trees over a plane: a million scattered vertices and a walk of as many segments, inserted together and one
// after the other.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/partition/segment/VoxBaseSegment2D.h"
#include "kyl/partition/segment/VoxBaseVertex2D.h"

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

std::vector<Segment::PolylinePoints> Walk(std::size_t count) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> step(-1.0, 1.0);
    Segment::PolylinePoints line;
    kyl::Math::Algebra::GPointDouble p;
    for (std::size_t i = 0; i <= count; ++i)
        line.Points.push_back(p += kyl::Math::Algebra::GVector3(step(random), step(random), 0.0));
    return {line};
}

void SegmentsTogether(benchmark::State& state) {
    const auto walk = Walk(1000000);
    for (auto _ : state) {
        kyl::Collection::TableIndexOf<Segment::KylSeg2D> segments;
        Segment::VoxBaseSegment2D grid;
        grid.Init(walk, segments, nullptr);
        state.PauseTiming();
        grid.Clear();
        segments.DeleteAll();
        state.ResumeTiming();
    }
}
BENCHMARK(SegmentsTogether)->Unit(benchmark::kMillisecond)->UseRealTime();

void SegmentsOneByOne(benchmark::State& state) {
    kyl::Collection::TableIndexOf<Segment::KylSeg2D> segments;
    Segment::VoxBaseSegment2D made;
    made.Init(Walk(1000000), segments, nullptr);
    for (auto _ : state) {
        Segment::VoxBaseSegment2D grid;
        for (Segment::KylSeg2D* s : segments) grid.Insert(s);
        state.PauseTiming();
        grid.Clear();
        state.ResumeTiming();
    }
    segments.DeleteAll();
}
BENCHMARK(SegmentsOneByOne)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
