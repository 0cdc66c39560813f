// A hall scanned from one station: near the scanner a ball of 0.5 m holds some thousand times as many points as at the
// far wall. What looks at all points around each point has its hardest case there, and a section its own in the floor.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/algo/analysis/CloudPointDensity.h"
#include "kyl/algo/analysis/CloudSlope.h"
#include "kyl/algo/section/CloudPlaneSection.h"
#include "kyl/algo/segmentation/cloud/CloudLocalStructureAnalysis.h"
#include "kyl/algo/toolbox/PCAFilter.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"

namespace {

using namespace kyl;

constexpr double Radius = 0.5;

// Of 60 by 40 by 8 m, with equal angles between the rays.
PointCloud ScanOfHall(std::int64_t count) {
    using std::numbers::pi;
    // The scanner stands 1.7 above the floor and off the middle, so the walls are at four
    // different distances, from 18 to 35.
    constexpr GPointDouble Low(-25.0, -18.0, 0.0), High(35.0, 22.0, 8.0), Scanner(0.0, 0.0, 1.7);
    // Rays go from 60 degrees below the horizon to straight up. The nearest floor points are
    // therefore about 0.98 from the spot below the scanner, and a round gap remains there.
    constexpr double Lowest = -pi / 3.0, Highest = pi / 2.0;
    // Spreads the rays over the area of angles so that turns times rises is about `count`. For
    // 100,000 the step is 0.0128, which makes some 490 turns of 204 rises.
    const double step = std::sqrt(2.0 * pi * (Highest - Lowest) / double(count));
    PointCloud cloud;
    // The small start keeps the first rays from lying exactly in the plane y = 0.
    for (double turn = 0.0001; turn < 2.0 * pi; turn += step)
        for (double rise = Lowest; rise < Highest; rise += step) {
            const GVector3 ray(std::cos(turn) * std::cos(rise), std::sin(turn) * std::cos(rise), std::sin(rise));
            // Farther than any wall, so the first wall that is found replaces it.
            double reach = 1000.0;
            // Takes for each axis the wall that the ray faces; the nearest of the three is where
            // the ray leaves the hall. For the ray (0.5, 0, -0.866), x gives 70 and z gives 1.96,
            // so it ends on the floor at x = 0.98. An axis along which the ray doesn't move is
            // passed over, as it would divide by zero.
            for (int a = 0; a < 3; ++a)
                if (ray[a] != 0.0) reach = std::min(reach, ((ray[a] > 0.0 ? High : Low)[a] - Scanner[a]) / ray[a]);
            cloud.AddPoint(Scanner + ray * reach);
        }
    return cloud;
}

// Makes the hall once and hands `work` a new clone in each pass, so that no pass sees the changes
// of another. The cloning counts in the time.
template <class Work>
void OnHall(benchmark::State& state, const Work& work) {
    const PointCloud hall = ScanOfHall(state.range(0));
    for (auto _ : state) {
        PointCloud cloud = hall.Clone();
        work(cloud);
    }
}

void Density(benchmark::State& state) {
    OnHall(state, [](PointCloud& cloud) {
        Algo::Analysis::CloudPointDensity::InOut inOut{cloud};
        Algo::Analysis::CloudPointDensity::Compute(Algo::Analysis::CloudPointDensity::SphereInput{Radius}, inOut);
    });
}
void Slope(benchmark::State& state) {
    OnHall(state, [](PointCloud& cloud) {
        Algo::Analysis::CloudSlope::InOut inOut{cloud};
        Algo::Analysis::CloudSlope::Compute({Radius}, inOut);
    });
}
void LocalStructure(benchmark::State& state) {
    OnHall(state, [](PointCloud& cloud) {
        Algo::Segmentation::CloudLocalStructureAnalysis::InOut inOut{cloud};
        // The first number is ten times the larger cloud, so the radius and not a count of points
        // should set the size of the neighbourhood.
        Algo::Segmentation::CloudLocalStructureAnalysis::Compute({10'000'000, Radius, 5.0, 3.0}, inOut);
    });
}
void PrincipalComponents(benchmark::State& state) {
    OnHall(state, [](PointCloud& cloud) {
        // New in each pass, so that the results don't add up.
        PointCloud wires, others;
        Algo::Toolbox::PCACombinedFilter(cloud, Radius / 2.0, Radius, 0.1, wires, others);
    });
}
void SectionInFloor(benchmark::State& state) {
    OnHall(state, [](PointCloud& cloud) {
        // The plane through the origin with a vertical normal is the floor itself, so all the
        // floor's points fall within the thickness of 0.02 and have to be chained, not just a thin
        // line of them.
        Algo::Section::CloudPlaneSection::Compute({.Cloud = cloud,
                                                   .Normal = GVector3::ZDir,
                                                   .PointOnTheFirstPlane = {},
                                                   .NumberOfParallelPlanes = 1,
                                                   .PlaneThickness = 0.02,
                                                   .ChainingDistance = 0.5});
    });
}

void Timed(benchmark::internal::Benchmark* b) {
    // Two sizes, ten times apart, show how the time grows: as the hall stays the same, each ball
    // then holds about ten times as many points, and work on all pairs of point and neighbour
    // grows about a hundredfold.
    b->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();
}
BENCHMARK(Density)->Apply(Timed);
BENCHMARK(Slope)->Apply(Timed);
BENCHMARK(LocalStructure)->Apply(Timed);
BENCHMARK(PrincipalComponents)->Apply(Timed);
BENCHMARK(SectionInFloor)->Apply(Timed);

}  // namespace
