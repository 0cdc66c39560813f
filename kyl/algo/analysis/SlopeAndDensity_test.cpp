#include <gtest/gtest.h>

#include <numbers>

#include "kyl/algo/analysis/CloudPointDensity.h"
#include "kyl/algo/analysis/CloudSlope.h"
#include "kyl/algo/analysis/MeshSlope.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Inspections.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Analysis {
namespace {

using namespace Testing;
using Data::ExtraData::CloudDensityExtraData;
using Inspections::AreNear;
using Inspections::None;
using Inspections::Values;
using Inspections::ValuesOf;
using std::numbers::pi;

constexpr double Degree = pi / 180.0;

// 20 by 20 cells of 0.1.
GPolyhedron Ramp(double angle) {
    return Shapes::Patch(20, 20, [angle](double u, double v) {
        return GPointDouble(2 * u * std::cos(angle), 2 * v, 2 * u * std::sin(angle));
    });
}
PointCloud CloudOf(const GPolyhedron& mesh) { return Clouds::From(Shapes::ToArrays(mesh).points); }
constexpr std::size_t MiddleOfRamp = 21 * 21 / 2;

CloudSlope::ExitCode Slope(PointCloud& cloud, const CloudSlope::Input& input) {
    CloudSlope::InOut edited{cloud};
    return CloudSlope::Compute(input, edited);
}

MeshSlope::ExitCode Slope(Mesh& mesh) {
    MeshSlope::InOut edited{mesh};
    return MeshSlope::Compute({}, edited);
}

Values StoredDensities(const PointCloud& cloud) {
    Values values;
    for (const double value :
         Data::Cloud::CloudRange(cloud, Data::Cloud::Component::ReadExtraData<CloudDensityExtraData>()))
        values.push_back(value);
    return values;
}

template <class Input>
Values Densities(PointCloud cloud, const Input& input) {  // empty after a failure
    CloudPointDensity::InOut edited{cloud};
    const bool isDone = CloudPointDensity::Compute(input, edited) == CloudPointDensity::ExitCode::Success;
    return isDone ? StoredDensities(cloud) : Values();
}

TEST(Slope, IsTheAngleOfARamp) {
    for (const double degrees : {0.0, 30.0, 90.0, 150.0}) {
        SCOPED_TRACE(degrees);
        const double slope = std::min(degrees, 180.0 - degrees) * Degree;
        Mesh mesh = Ramp(degrees * Degree);
        PointCloud cloud = CloudOf(mesh.Convert());
        mesh.Convert().SetType(GPolyhedron::RgbColor);
        ASSERT_EQ(Slope(mesh), MeshSlope::ExitCode::Success);
        EXPECT_EQ(mesh.Convert().GetType(), GPolyhedron::FloatValue);
        EXPECT_TRUE(AreNear(ValuesOf(mesh.Convert()), Values(441, slope), 0.1 * Degree));

        ASSERT_EQ(Slope(cloud, {0.31}), CloudSlope::ExitCode::Success);
        EXPECT_TRUE(AreNear(ValuesOf(cloud.Convert()), Values(441, slope)));
        EXPECT_NEAR(cloud.Convert().GetValMax(), slope, 1e-5);
        ASSERT_EQ(Slope(cloud, {}), CloudSlope::ExitCode::Success);
        EXPECT_NEAR(ValuesOf(cloud.Convert())[MiddleOfRamp], slope, 1e-5);
    }
}

TEST(Slope, IsThatOfTheGroundWherePointsLieInLines) {
    for (const int denser : {5, 25}) {  // than the lines, which are 0.5 apart
        SCOPED_TRACE(denser);
        Random random;
        Clouds::Points points;
        for (int line = 0; line < 20; ++line)
            for (int i = 0; i < 20 * denser; ++i)
                points.emplace_back(0.5 * i / denser, 0.5 * line, 0.25 * line + random.Gaussian(0.02));
        PointCloud cloud = Clouds::From(points);
        ASSERT_EQ(Slope(cloud, {}), CloudSlope::ExitCode::Success);
        EXPECT_TRUE(AreNear(ValuesOf(cloud.Convert()), Values(points.size(), std::atan(0.5)), 5 * Degree));
    }
}

TEST(Slope, JoinsSubsetsOfDifferentFrames) {
    // Two grids, each too coarse by itself, interleave on one ramp. The second is stored level, and turned.
    PointCloud cloud = CloudOf(Ramp(30 * Degree));
    PointCloud other = CloudOf(Shapes::Moved(Ramp(0.0), {0.05, 0.05, 0.0}));
    Matrix3x3 turn;
    turn.InitRotOy(-30 * Degree);
    ASSERT_TRUE(other.Transform(Matrix3x4(turn, GVector3())));
    cloud.AddCloud(other);
    ASSERT_EQ(Slope(cloud, {0.11}), CloudSlope::ExitCode::Success);
    EXPECT_NEAR(ValuesOf(cloud.Convert())[MiddleOfRamp], 30 * Degree, 1e-5);
    EXPECT_NEAR(ValuesOf(cloud.Convert())[441 + MiddleOfRamp], 30 * Degree, 1e-5);
}

TEST(Slope, IsRightBesideAVertexThatIsNotFinite) {
    for (const double strange : {std::numeric_limits<double>::quiet_NaN(), HUGE_VAL}) {
        Mesh mesh = Ramp(30 * Degree);
        mesh.GetVertex(MiddleOfRamp).Position.y = strange;
        ASSERT_EQ(Slope(mesh), MeshSlope::ExitCode::Success);
        Values expected(441, 30 * Degree);
        expected[MiddleOfRamp] = None;
        EXPECT_TRUE(AreNear(ValuesOf(mesh.Convert()), expected, 0.1 * Degree));
    }
}

TEST(Slope, IsNoValueWithoutAPlane) {
    Clouds::Points cable;
    for (int i = 0; i < 20; ++i) cable.emplace_back(0.01 * i, 0.0, 0.0);
    for (PointCloud cloud : {CloudOf(Ramp(0.5)), Clouds::From(cable)}) {
        ASSERT_EQ(Slope(cloud, {0.11}), CloudSlope::ExitCode::Success);
        EXPECT_TRUE(AreNear(ValuesOf(cloud.Convert()), Values(cloud.GetPointCount(), None)));
    }
}

TEST(Slope, GoesIntoOtherExtraDataOrIsRefused) {
    using Code = CloudSlope::ExitCode;
    PointCloud cloud = CloudOf(Ramp(0.5));
    EXPECT_EQ(Slope(cloud, {-0.5}), Code::NegativeNeighborDistance);
    EXPECT_EQ(Slope(cloud, {0.31, 123456}), Code::UnknownExtraData);
    EXPECT_EQ(Slope(cloud, {0.31, General::GetFactoryTypeId<Data::ExtraData::DefectExtraData>()}),
              Code::ExtraDataNotFloat);
    ASSERT_EQ(Slope(cloud, {0.31, General::GetFactoryTypeId<CloudDensityExtraData>()}), Code::Success);
    EXPECT_TRUE(AreNear(StoredDensities(cloud), Values(441, 0.5)));
    EXPECT_EQ(cloud.Convert().GetType(), GCloud::NoValue);

    PointCloud lost = Clouds::From({{std::nan(""), 0.0, 0.0}});
    EXPECT_EQ(Slope(lost, {0.31}), Code::NoSearchTree);
}

TEST(CloudPointDensity, IsThatOfAGrid) {
    const PointCloud cloud = CloudOf(Ramp(30 * Degree));
    EXPECT_NEAR(Densities(cloud, CloudPointDensity::PointCountInput{}).at(MiddleOfRamp), 100.0, 5.0);
    EXPECT_NEAR(Densities(cloud, CloudPointDensity::SphereInput{0.75}).at(MiddleOfRamp), 100.0, 5.0);
    EXPECT_TRUE(Densities(cloud, CloudPointDensity::SphereInput{0.0}).empty());
}

TEST(CloudPointDensity, AgreesWithAllPairs) {
    const PointCloud cloud = Clouds::InCube(300, 1.0);
    const Clouds::Points points = Clouds::PointsOf(cloud);
    Values reaches, counts;
    for (const GPointDouble& p : points) {
        Values squares;
        for (const GPointDouble& q : points) squares.push_back((q - p).SquareLength());
        std::ranges::sort(squares);
        reaches.push_back(squares[31]);
        counts.push_back(double(std::ranges::lower_bound(squares, 0.25) - squares.begin()));
    }
    EXPECT_TRUE(AreNear(Densities(cloud, CloudPointDensity::PointCountInput{false}), reaches));
    EXPECT_EQ(Densities(cloud, CloudPointDensity::SphereInput{0.5, false}), counts);
    EXPECT_EQ(Densities(Clouds::InCube(31, 1.0), CloudPointDensity::PointCountInput{}), Values(31, 0.0));
}

TEST(SlopeAndDensity, HardInput) {
    const auto expectSlopes = [](const Values& values) {
        for (const double value : values) EXPECT_TRUE((value >= 0.0 && value < 1.571) || value > 0.99 * None) << value;
    };
    OnHardClouds([&](PointCloud& cloud, const HardCase& c) {
        for (const Values& values : {Densities(cloud, CloudPointDensity::PointCountInput{}),
                                     Densities(cloud, CloudPointDensity::SphereInput{0.3 * c.size})}) {
            EXPECT_EQ(values.size(), cloud.GetPointCount());
            for (const double value : values) EXPECT_GE(value, 0.0);
        }
        if (c.Succeeds(Slope(cloud, {}) == CloudSlope::ExitCode::Success, {"empty"}))
            expectSlopes(ValuesOf(cloud.Convert()));
    });
    OnHardMeshes([&](Mesh& mesh, const HardCase& c) {
        if (c.Succeeds(Slope(mesh) == MeshSlope::ExitCode::Success, {"empty", "no area"}))
            expectSlopes(ValuesOf(mesh.Convert()));
    });
}

}  // namespace
}  // namespace kyl::Algo::Analysis
