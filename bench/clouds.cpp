// A cloud of a million points: walking over it, beside a loop over an array of floats with the same matrix; filling,
// copying, measuring; normals; and its values.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"

namespace {

using namespace kyl::Data::Cloud;
using kyl::Math::Algebra::GPointDouble;
using kyl::Math::Algebra::GPointSimple;
using kyl::Math::Algebra::GVector3;
using kyl::Math::Algebra::Matrix3x4;

constexpr std::size_t Count = 1'000'000;

// A turn by 0.5 about a slanted axis, so that all three coordinates get mixed and the matrix can't
// pass for a plain shift.
Matrix3x4 Frame() {
    Matrix3x4 frame;
    frame.InitRot({1.0, 2.0, 3.0}, GVector3(1.0, 1.0, 0.0), 0.5, 0);
    return frame;
}

std::vector<GPointSimple> Floats() {
    // The same seed at each call gives the same points each time. `ClosestPoint` relies on this to
    // ask for places beside the cloud's own points.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> coordinate(-1.0f, 1.0f);
    std::vector<GPointSimple> points;
    for (std::size_t i = 0; i < Count; ++i) {
        // Drawn into variables first, because the order in which a call evaluates its arguments
        // isn't fixed, and x, y and z could change places between compilers.
        const float x = coordinate(random), y = coordinate(random), z = coordinate(random);
        points.emplace_back(x, y, z);
    }
    return points;
}

const GCloud& Cloud() {
    static const GCloud cloud = [] {
        GCloud c;
        c.AddPointsInMemory(Floats());
        // The matrix stands beside the stored floats, so a walk over the cloud has to apply it to
        // each point, as `ArrayWithMatrix` does by hand.
        c.SetMatrix(Frame(), 0);
        return c;
    }();
    return cloud;
}

const GCloud& Half() {  // of the points
    static const GCloud cloud = [] {
        GCloud c(Cloud());
        std::mt19937 random(1);
        // Sets each point's bit to 0 or 1 at random, so that the chosen points lie scattered and a
        // walk can't skip long runs. The fixed seed keeps the choice the same.
        for (std::size_t i = 0; i < Count; ++i) c.GetSubsets()[0]->SetBit(i, random() % 2);
        return c;
    }();
    return cloud;
}

// The sum of what the points give: so little work that the walk itself shows.
template <class Points>
double Sum(const Points& points) {
    double sum = 0.0;
    for (const GPointDouble& p : points) sum += p.x * p.y + p.z;
    return sum;
}

// Does the same sum as `Sum`, with the matrix applied to bare floats. What `Range` takes beyond
// this is the price of walking over a cloud.
void ArrayWithMatrix(benchmark::State& state) {
    const auto points = Floats();
    const Matrix3x4 frame = Frame();
    for (auto _ : state) {
        double sum = 0.0;
        for (const GPointSimple& stored : points) {
            const GPointDouble p = frame * GPointDouble(stored);
            sum += p.x * p.y + p.z;
        }
        // Without a use of the sum the compiler could drop the whole loop.
        benchmark::DoNotOptimize(sum);
    }
}
void Range(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(Sum(CloudRange(Cloud(), Component::Coordinate())));
}
void RangeOfHalf(benchmark::State& state) {  // half a million points
    for (auto _ : state) benchmark::DoNotOptimize(Sum(CloudRange(Half(), Component::Coordinate())));
}

void AddPoints(benchmark::State& state) {
    const auto points = Floats();
    for (auto _ : state) {
        // Starts empty in each pass, so the growth of the storage is measured along with the
        // adding.
        GCloud cloud;
        for (const GPointSimple& p : points) cloud.AddPointInMemory(GPointDouble(p));
        benchmark::DoNotOptimize(cloud.GetNumber());
    }
}
void Copy(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(GCloud(Cloud()).GetNumber());
}
void DeepCopy(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(GCloud(Cloud(), true, false).GetNumber());
}
void BoundingBox(benchmark::State& state) {
    // The shared cloud is constant, so the update runs on a copy, made outside the loop.
    GCloud cloud(Cloud());
    for (auto _ : state) cloud.UpdateBoundingBox();
}
void Centroid(benchmark::State& state) {
    GPointDouble centroid;
    for (auto _ : state) benchmark::DoNotOptimize(Cloud().GetCentroid(centroid));
}

void Normals(benchmark::State& state) {  // of a sphere
    std::vector<GPointSimple> points = Floats();
    // Moves each point onto the unit sphere by scaling its distance from the origin to 1: (0.3,
    // 0.4, 0) becomes (0.6, 0.8, 0).
    for (GPointSimple& p : points) p = GPointSimple(GPointDouble() + (GPointDouble(p) - GPointDouble()).Normalized());
    GCloud cloud;
    cloud.AddPointsInMemory(points);
    for (auto _ : state) {
        cloud.OptimStructDisable();
        benchmark::DoNotOptimize(cloud.ComputePointNormals(0.0, 0, nullptr));
    }
}

void Scale(benchmark::State& state) {
    // Copied with the same arguments as in `DeepCopy`, before the clock starts.
    GCloud cloud(Cloud(), true, false);
    Matrix3x4 scale;
    scale.InitScale({}, 2.0);
    // Undoes the doubling within the same pass. With the doubling alone the coordinates would grow
    // from pass to pass until they overflow. One pass thus measures two transformations.
    const Matrix3x4 back = scale.Inverse();
    for (auto _ : state) {
        cloud *= scale;
        cloud *= back;
    }
}
void InertiaAxes(benchmark::State& state) {
    kyl::Math::Algebra::Matrix3x3 axes;
    for (auto _ : state) benchmark::DoNotOptimize(Cloud().GetInertiaOrientation(axes, nullptr, nullptr, nullptr));
}
void DeepCopyOfHalf(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(GCloud(Half(), true, false).GetNumber());
}
void JoinHalves(benchmark::State& state) {  // with the copy
    GCloud other(Cloud());
    // Leaves the points that `Half` doesn't have, so joining the two gives the whole cloud again.
    other -= Half();
    // Adds to a temporary copy; otherwise the cloud would grow with each pass.
    for (auto _ : state) benchmark::DoNotOptimize((GCloud(Half()) += other).GetNumber());
}
void ClosestPoint(benchmark::State& state) {  // of a place near the points; with the octree at hand
    const GCloud& cloud = Cloud();
    // Asked for before the loop, so that the first search doesn't have to build it.
    cloud.GetOctree(true);
    const std::vector<GPointSimple> places = Floats();
    std::size_t i = 0;
    GPointDouble closest;
    for (auto _ : state) {
        // 7919 has no common factor with a million, so the index visits every place before one
        // comes back: 7919, 15838 and so on. The matrix brings the stored place into the cloud's
        // frame, and the shift of 0.01 keeps the search from starting exactly on a point.
        const GPointDouble p = Frame() * GPointDouble(places[i = (i + 7919) % Count]) + GVector3(0.01, 0.0, 0.0);
        benchmark::DoNotOptimize(cloud.GetClosestPoint(p, closest, nullptr, 0.0, nullptr));
    }
}

// Gives a copy of the cloud one float per point. The type has to be set before the values are
// written, and the range is updated after them because it depends on them.
GCloud MakeMeasured() {
    GCloud cloud(Cloud());
    cloud.SetType(GCloud::FloatValue, 0.0f, 0.0f, nullptr, true);
    float value = 1.0f;
    // The value is raised before it is stored, so the first is 1.001 and the last about 1001.
    for (auto&& stored : CloudRange(cloud, Component::WriteUntypedColor())) stored.SetValueFloat(value += 0.001f);
    cloud.UpdateGradientRange();
    return cloud;
}
void CopyValuesOnWrite(benchmark::State& state) {
    const GCloud cloud = MakeMeasured();
    // The copy is a temporary, so each pass begins with values that are shared again.
    for (auto _ : state) GCloud(cloud).UnshareColorExtraData();
}
void RangeOfValues(benchmark::State& state) {
    const GCloud cloud = MakeMeasured();
    float min = 0.0f, max = 0.0f;
    // The limits of 2 and 900 cut off some values at both ends of about 1 to 1001, so the search
    // has something to leave out.
    for (auto _ : state) benchmark::DoNotOptimize(cloud.GetGradientRangeWithin(min, max, 2.0f, 900.0f));
}
void ValuesToIntensities(benchmark::State& state) {  // with the copy
    const GCloud cloud = MakeMeasured();
    for (auto _ : state) GCloud(cloud).SetType(GCloud::Intensity, 0.0f, 0.0f, nullptr, true);
}
void ValuesToColours(benchmark::State& state) {  // with the copy
    const GCloud cloud = MakeMeasured();
    // Sets red alone and ignores its first argument, so that the conversion of the cloud outweighs
    // the choice of colour.
    const auto colourOf = [](const void*, unsigned char* rgb, float value) {
        rgb[0] = static_cast<unsigned char>(value);
        return 0;
    };
    for (auto _ : state) GCloud(cloud).ConvertInspectionToColor(&cloud, colourOf, nullptr, -1);
}

}  // namespace

BENCHMARK(ArrayWithMatrix)->Unit(benchmark::kMillisecond);
BENCHMARK(Range)->Unit(benchmark::kMillisecond);
BENCHMARK(RangeOfHalf)->Unit(benchmark::kMillisecond);
BENCHMARK(AddPoints)->Unit(benchmark::kMillisecond);
BENCHMARK(Copy)->Unit(benchmark::kMillisecond);
BENCHMARK(DeepCopy)->Unit(benchmark::kMillisecond);
BENCHMARK(BoundingBox)->Unit(benchmark::kMillisecond);
BENCHMARK(Centroid)->Unit(benchmark::kMillisecond);
BENCHMARK(Normals)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Scale)->Unit(benchmark::kMillisecond);
BENCHMARK(InertiaAxes)->Unit(benchmark::kMillisecond);
BENCHMARK(DeepCopyOfHalf)->Unit(benchmark::kMillisecond);
BENCHMARK(JoinHalves)->Unit(benchmark::kMillisecond);
// In microseconds, because a pass is a single search and not a walk over a million points.
BENCHMARK(ClosestPoint)->Unit(benchmark::kMicrosecond);
BENCHMARK(CopyValuesOnWrite)->Unit(benchmark::kMillisecond);
BENCHMARK(RangeOfValues)->Unit(benchmark::kMillisecond);
BENCHMARK(ValuesToIntensities)->Unit(benchmark::kMillisecond);
BENCHMARK(ValuesToColours)->Unit(benchmark::kMillisecond);
