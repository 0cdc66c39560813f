#include "kyl/algo/segmentation/cloud/CloudLocalStructureAnalysis.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using Data::ExtraData::CloudLocalStructureExtraData;
using Data::ExtraData::LocalStructure;
using enum CloudLocalStructureAnalysis::ExitCode;
using enum LocalStructure::Class;

CloudLocalStructureAnalysis::ExitCode Analyse(PointCloud cloud, double radius, unsigned size = 1000) {
    CloudLocalStructureAnalysis::InOut inOut{cloud};
    return CloudLocalStructureAnalysis::Compute({size, radius, 5.0, 3.0}, inOut);
}

std::vector<LocalStructure> ShapesOf(const PointCloud& cloud) {
    std::vector<LocalStructure> shapes;
    for (const LocalStructure& shape :
         Data::Cloud::CloudRange(cloud, Data::Cloud::Component::ReadExtraData<CloudLocalStructureExtraData>()))
        shapes.push_back(shape);
    return shapes;
}

TEST(CloudLocalStructureAnalysis, TellsWireWallAndBlockOnTheMap) {
    Random random;
    Matrix3x4 pose = random.Motion();
    pose.t = GVector3(HardInput::MapOrigin);
    const std::tuple<LocalStructure::Class, GPointDouble, int> cases[] = {
        {Linear, {1.0, 0.001, 0.001}, 200}, {Planar, {0.1, 0.1, 0.001}, 1000}, {Scattered, {0.1, 0.1, 0.1}, 3000}};
    for (const auto& [expected, size, count] : cases) {
        SCOPED_TRACE(int(expected));
        PointCloud cloud;
        for (int i = 0; i < count; ++i) cloud.AddPoint(pose * random.Point({}, size));
        ASSERT_EQ(Analyse(cloud, expected == Linear ? 0.1 : 0.02), Success);
        int right = 0;
        for (const LocalStructure& shape : ShapesOf(cloud)) {
            if (shape.Structure != expected) continue;
            ++right;
            EXPECT_NEAR(GVector3(shape.MajorValue, shape.MiddleValue, shape.MinorValue).Length(), 1.0, 1e-12);
            const double along = std::abs(Dot(shape.MajorDirection, pose * GVector3::XDir));
            const double across = std::abs(Dot(shape.MinorDirection, pose * GVector3::ZDir));
            EXPECT_GT(expected == Linear ? along : expected == Planar ? across : 1.0, 0.99);
        }
        EXPECT_GT(right, 0.8 * count);  // not those at the borders
    }
}

TEST(CloudLocalStructureAnalysis, NeedsElevenPointsAndLeavesCopiesAlone) {
    const PointCloud row = Clouds::From(Grid(11, 1));
    EXPECT_EQ(Analyse(row, 5.5, 15), NeighborhoodTooSmall);
    EXPECT_EQ(Analyse(row, 5.5), Success);
    const PointCloud copy = row.Clone();
    EXPECT_EQ(Analyse(row, 0.0), Success);
    for (int i = 0; i < 11; ++i) {
        EXPECT_EQ(ShapesOf(copy)[i].Structure, i == 5 ? Linear : Undetermined);
        EXPECT_EQ(ShapesOf(row)[i], LocalStructure());
    }
}

TEST(HardClouds, LocalStructure) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        if (!c.Succeeds(Analyse(cloud, 0.6 * c.size) == Success, {"empty"})) return;
        for (const LocalStructure& shape : ShapesOf(cloud))
            EXPECT_NEAR(Cross(shape.MajorDirection, shape.MinorDirection).Length(), shape.Structure != Undetermined,
                        1e-6);
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
