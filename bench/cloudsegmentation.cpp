// Thinning and splitting a scan of a bumpy ball: 10 million points for the voxels and the values, else 1 million.
#include <benchmark/benchmark.h>

#include "kyl/algo/experimental/CloudDensityFilter.h"
#include "kyl/algo/filter/CloudReduceNeighborhood.h"
#include "kyl/algo/filter/CloudVoxelize.h"
#include "kyl/algo/segmentation/cloud/CloudExplode.h"
#include "kyl/algo/segmentation/cloud/CloudLocalStructureAnalysis.h"
#include "kyl/algo/segmentation/cloud/ExplodeCloudByValues.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/KDTree.h"
#include "kyl/testing/SurfacePoints.h"

namespace {

using namespace kyl;
using namespace kyl::Algo;
namespace Component = Data::Cloud::Component;

constexpr double Radius = 0.008;  // holds some 16 of a million points

// Of a radius of about 1, in no order.
template <int Count>
const PointCloud& Scan() {
    static const PointCloud cloud = [] {
        PointCloud points;
        for (const GPointDouble& p : Testing::SurfacePoints::BumpyBall(Count)) points.AddPoint(p * 0.1);
        return points;
    }();
    return cloud;
}

// In thousandths. 10 is the case by which other libraries were measured; with 1, two points in three stay.
void Voxelize(benchmark::State& state) {
    const PointCloud& scan = Scan<10'000'000>();
    for (auto _ : state) {
        PointCloud cloud = scan.Clone();
        Filter::CloudVoxelize::InOut inOut{cloud};
        Filter::CloudVoxelize::Compute({0.001 * double(state.range(0))}, inOut);
        state.counters["left"] = double(cloud.GetPointCount());
    }
}

void SplitByValues(benchmark::State& state) {
    PointCloud cloud = Scan<10'000'000>().Clone();
    cloud.Convert().SetType(GCloud::FloatValue, 0.0f, 0.0f, nullptr, true);
    for (auto [p, value] : Data::Cloud::CloudRange(cloud, Component::Coordinate(), Component::WriteUntypedColor()))
        value.SetValueFloat(float(p.z + 2.0));
    const auto binOf = [](double value) { return std::size_t(value * 5.0); };
    for (auto _ : state) Segmentation::ExplodeCloudByValues::Compute({&cloud, binOf});
}

void ReduceNeighborhood(benchmark::State& state) {
    const PointCloud& scan = Scan<1'000'000>();
    for (auto _ : state) {
        PointCloud cloud = scan.Clone();
        Filter::CloudReduceNeighborhood::InOut inOut{cloud};
        Filter::CloudReduceNeighborhood::Compute({.MiniAverageDist = Radius}, inOut);
    }
}

void DensityFilter(benchmark::State& state) {
    const PointCloud& scan = Scan<1'000'000>();
    for (auto _ : state) {
        PointCloud cloud = scan.Clone();
        Experimental::Filter::CloudDensityFilter::InOut inOut{cloud};
        Experimental::Filter::CloudDensityFilter::Compute({Radius, 50}, inOut);
    }
}

// In tenths of the radius. With 5 the cloud is about to fall apart, which is the worst case.
void Explode(benchmark::State& state) {
    const PointCloud& scan = Scan<1'000'000>();
    for (auto _ : state) Segmentation::CloudExplode::Compute({&scan, 0.1 * Radius * double(state.range(0))});
}

// What exploding is to be compared with.
void SearchAroundEachPoint(benchmark::State& state) {
    const PointCloud& scan = Scan<1'000'000>();
    for (auto _ : state) {
        const Partition::Octree3D::KDTree tree(scan);
        Partition::Octree3D::RadiusResultSet found(0.1 * Radius * double(state.range(0)));
        for (const GPointDouble& p : scan) tree.RadiusSearch(p, found, false);
    }
}

void LocalStructure(benchmark::State& state) {
    const PointCloud& scan = Scan<1'000'000>();
    for (auto _ : state) {
        PointCloud cloud = scan.Clone();
        Segmentation::CloudLocalStructureAnalysis::InOut inOut{cloud};
        Segmentation::CloudLocalStructureAnalysis::Compute({100, 1.5 * Radius, 5.0, 3.0}, inOut);
    }
}

void Timed(benchmark::internal::Benchmark* b) {
    b->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

}  // namespace

BENCHMARK(Voxelize)->Apply(Timed)->Arg(10)->Arg(1);
BENCHMARK(SplitByValues)->Apply(Timed);
BENCHMARK(ReduceNeighborhood)->Apply(Timed);
BENCHMARK(DensityFilter)->Apply(Timed);
BENCHMARK(Explode)->Apply(Timed)->Arg(5)->Arg(10)->Arg(40);
BENCHMARK(SearchAroundEachPoint)->Apply(Timed)->Arg(5)->Arg(10);
BENCHMARK(LocalStructure)->Apply(Timed);
