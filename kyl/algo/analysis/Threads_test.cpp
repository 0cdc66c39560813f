// The measures give the same bits on one thread and on eight. The scene is several chunks of a parallel loop large.
#include "kyl/testing/Threads.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/analysis/CloudPointDensity.h"
#include "kyl/algo/analysis/CloudSlope.h"
#include "kyl/algo/analysis/ComputeSignedDistanceToFeature.h"
#include "kyl/algo/analysis/ComputeTrianglesCoherency.h"
#include "kyl/algo/analysis/MeshCloudRMSE.h"
#include "kyl/algo/analysis/MeshCubature.h"
#include "kyl/algo/analysis/MeshCurvature.h"
#include "kyl/algo/analysis/MeshMeshRMSE.h"
#include "kyl/algo/analysis/MeshSlope.h"
#include "kyl/algo/analysis/TriangleMeasures_internal.h"
#include "kyl/algo/analysis/VolumeFromElevation.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Inspections.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Analysis {
namespace {

using namespace Testing;
using Inspections::Values;
using Inspections::ValuesOf;

constexpr int Side = 48;

double Hills(double x, double y) { return std::sin(0.31 * x) * std::cos(0.23 * y); }
Mesh Terrain() { return Shapes::Sheet(Side, Side, Hills); }
Mesh Ramp() {
    return Shapes::Sheet(Side, Side, [](double x, double) { return 0.01 * x; });
}
PointCloud Scan() {
    Random random(1);
    PointCloud scan;
    for (int i = 0; i < 3000; ++i) {
        const double x = random.Number(0.0, Side), y = random.Number(0.0, Side);
        scan.AddPoint({x, y, Hills(x, y) + random.Gaussian(0.02)});
    }
    return scan;
}

template <class Measure>
void ExpectTheSame(const Measure& measure) {
    const auto [one, eight] = OnOneAndEightThreads(measure);
    EXPECT_FALSE(one.empty());
    EXPECT_EQ(one, eight);
}

template <class Algorithm, class Datum>
Values OnTriangles() {
    Mesh terrain = Terrain();
    typename Algorithm::InOut edited{terrain};
    EXPECT_EQ(Algorithm::Compute({Scan()}, edited), Algorithm::ExitCode::Success);
    Values values;
    for (Triangle* const t : terrain.GetTriangles()) values.push_back(Details::ScalarOf<Datum>(*t));
    return values;
}

TEST(OnAnyThreads, SlopeAndDensity) {
    ExpectTheSame([] {
        PointCloud scan = Scan();
        CloudSlope::InOut edited{scan};
        EXPECT_EQ(CloudSlope::Compute({3.0}, edited), CloudSlope::ExitCode::Success);
        return ValuesOf(scan.Convert());
    });
    ExpectTheSame([] {
        PointCloud scan = Scan();
        CloudPointDensity::InOut edited{scan};
        EXPECT_EQ(CloudPointDensity::Compute(CloudPointDensity::SphereInput{3.0}, edited),
                  CloudPointDensity::ExitCode::Success);
        const Data::Cloud::Component::ReadExtraData<Data::ExtraData::CloudDensityExtraData> density;
        Values values;
        for (const double value : Data::Cloud::CloudRange(scan.Convert(), density)) values.push_back(value);
        return values;
    });
    ExpectTheSame([] {
        Mesh terrain = Terrain();
        MeshSlope::InOut edited{terrain};
        EXPECT_EQ(MeshSlope::Compute({}, edited), MeshSlope::ExitCode::Success);
        return ValuesOf(terrain.Convert());
    });
}

TEST(OnAnyThreads, Curvature) {
    ExpectTheSame([] {
        Values values;
        const auto output = MeshCurvature::Compute({Terrain()}).Output;
        for (const auto& vertex : output.Curvatures)
            values.insert(values.end(), {vertex.MinCurvature, vertex.MaxCurvature, vertex.MaxDirection.x});
        return values;
    });
}

TEST(OnAnyThreads, Distances) {
    ExpectTheSame(OnTriangles<MeshCloudRMSE, Data::ExtraData::MeshCloudRMSEExtraData>);
    ExpectTheSame(OnTriangles<ComputeTrianglesCoherency, Data::ExtraData::MeshTriangleCoherency>);
    ExpectTheSame([] {
        const auto [output, code] = MeshMeshRMSE::Compute({Terrain(), Ramp()});
        EXPECT_EQ(code, MeshMeshRMSE::ExitCode::Success);
        return Values{output.RMSE};
    });
    ExpectTheSame([] {
        const Data::Feature::FSquareSlot slot({24, 24, 0}, GVector3::ZDir, GVector3::XDir, 30, 20);
        const auto output = ComputeSignedDistanceToFeature::Compute({slot, Scan()}).Output;
        Values values;
        for (const SideDistances& side : output.PositiveSides)
            values.insert(values.end(), side.Distances.begin(), side.Distances.end());
        return values;
    });
}

TEST(OnAnyThreads, Volumes) {
    ExpectTheSame([] {
        const Mesh floor = Shapes::Patch(
            1, 1, [](double u, double v) { return GPointDouble((Side + 2) * u - 1, (Side + 2) * v - 1, -2.0); });
        const auto [output, code] = MeshCubature::Compute({Terrain(), floor, GVector3::ZDir});
        EXPECT_EQ(code, MeshCubature::ExitCode::Success);
        return Values{output.VolumeAbove, output.VolumeBelow};
    });
    const Mesh wide = Shapes::Sheet(2 * Side, 2 * Side, Hills);  // its chunks are larger
    ExpectTheSame([&] { return VolumeFromElevation::Compute({wide, {-2.0}}).Output.Volumes; });
}

}  // namespace
}  // namespace kyl::Algo::Analysis
