// With CloudBinarySplit and ExplodeCloudClassification, which have the same engine.
#include "kyl/algo/segmentation/cloud/ExplodeCloudByValues.h"

#include <gtest/gtest.h>

#include "kyl/algo/segmentation/cloud/CloudBinarySplit.h"
#include "kyl/algo/segmentation/cloud/ExplodeCloudClassification.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using namespace Data::ExtraData;
using Data::Cloud::CloudRange;
namespace Component = Data::Cloud::Component;

template <class T>
std::uint32_t IdOf() {
    return std::uint32_t(General::GetFactoryTypeId<T>());
}

// The value of a point and its time are its x; its class is a tenth of that, counted downwards from 9.
PointCloud Label(PointCloud cloud) {
    cloud.Convert().SetType(GCloud::FloatValue, 0.0f, 0.0f, nullptr, true);
    for (auto [p, value, time, pointClass] : CloudRange(cloud, Component::Coordinate(), Component::WriteUntypedColor(),
                                                        Component::WriteExtraData<CloudTimestampExtraData>(),
                                                        Component::WriteExtraData<CloudClassificationExtraData>())) {
        value.SetValueFloat(float(p.x));
        time = p.x;
        // x = 25 gives 9 - 2 = 7. The range is tested first, so that a NaN or a far x, whose
        // conversion to int would be undefined, gets 200.
        pointClass = std::uint8_t(p.x >= 0.0 && p.x < 100.0 ? 9 - int(p.x / 10.0) : 200);
    }
    return cloud;
}

// Several chunks of points in two subsets, of which some are removed.
PointCloud TwoScans() {
    // x runs from 0 to 29 here and from 60 to 79 in the second grid, so the values leave a gap and
    // classes 4, 5 and 6 stay empty.
    PointCloud cloud = Label(Clouds::From(Grid(30, 400)));
    cloud.AddCloud(Label(Clouds::From(Grid(20, 300, 1, 1.0, {60.0, 0.0, 0.0}))));
    cloud.Convert().SetFlagGlobal(100, 700, false);
    return cloud;
}

Clouds::Points Between(const PointCloud& cloud, double low, double high) {
    return Clouds::PointsOf(cloud, [&](const GPointDouble& p) { return low <= p.x && p.x <= high; });
}

TEST(ExplodeCloudByValues, EqualsAPlainLoopAndCopiesNoPoints) {
    const PointCloud cloud = TwoScans();
    for (const std::uint32_t id : {ExplodeCloudByValues::OwnValues, IdOf<CloudTimestampExtraData>()}) {
        // The key falls as x grows: 0 gives 9, and 79 gives 9 - 7 = 2. The first scan thus has the
        // keys 7 to 9 and the second 2 and 3, so the order expected below is not that of the
        // points. From x = 100 on the unsigned subtraction would wrap, but the scans end before
        // that.
        const auto [output, code] =
            ExplodeCloudByValues::Compute({&cloud, [](double v) { return 9 - std::size_t(v / 10.0); }, id});
        EXPECT_EQ(code, ExplodeCloudByValues::ExitCode::Success);
        std::vector<std::size_t> keys;
        for (const auto& [key, value, part] : output.Clouds) {
            keys.push_back(key);
            // Key 7 holds x from 20 to 29, and its first point has 20. The coordinates are whole
            // numbers, so value + 9 reaches the last of them.
            EXPECT_EQ(value, 90.0 - 10.0 * double(key));
            EXPECT_EQ(Clouds::PointsOf(part), Between(cloud, value, value + 9.0));
            for (const auto* const subset : part.Convert().GetSubsets()) EXPECT_TRUE(subset->IsSharingGCData());
        }
        EXPECT_EQ(keys, (std::vector<std::size_t>{2, 3, 7, 8, 9}));
    }
}

TEST(ExplodeCloudClassification, EqualsAPlainLoop) {
    PointCloud cloud = TwoScans();
    const auto [output, code] = ExplodeCloudClassification::Compute({cloud.Convert()});
    EXPECT_EQ(code, ExplodeCloudClassification::ExitCode::Success);
    std::vector<int> classes;
    for (const auto& [pointClass, part] : output.Clouds) {
        classes.push_back(pointClass);
        EXPECT_EQ(FinitePointsOf(part), Between(cloud, 90.0 - 10.0 * pointClass, 99.0 - 10.0 * pointClass));
    }
    EXPECT_EQ(classes, (std::vector{2, 3, 7, 8, 9}));

    cloud.DeleteExtraData(int(IdOf<CloudClassificationExtraData>()));
    EXPECT_EQ(ExplodeCloudClassification::Compute({cloud.Convert()}).ExitCode,
              ExplodeCloudClassification::ExitCode::NoClassification);
}

TEST(CloudBinarySplit, IncludesBothBounds) {
    const PointCloud cloud = TwoScans();
    // The first range ends on a column of points within the second scan; the second takes a single
    // column; the third falls in the gap and gives an empty inside; the last takes each point and
    // leaves the outside empty.
    for (const auto& [low, high] : {std::pair(25.0, 62.0), {7.0, 7.0}, {40.0, 50.0}, {0.0, 100.0}}) {
        const auto [output, code] = CloudBinarySplit::Compute({&cloud, low, high});
        EXPECT_EQ(code, CloudBinarySplit::ExitCode::Success);
        EXPECT_EQ(Clouds::PointsOf(output.InsideCloud), Between(cloud, low, high));
        EXPECT_EQ(output.InsideCloud.GetPointCount() + output.OutsideCloud.GetPointCount(), cloud.GetPointCount());
    }
}

TEST(CloudBinarySplit, Refusals) {
    using enum CloudBinarySplit::ExitCode;
    const PointCloud plain = Clouds::InCube(5, 1.0), labelled = Label(Clouds::InCube(5, 1.0));
    // A clone, so that adding unlabelled points leaves labelled as it was for the cases that need
    // it whole.
    PointCloud partly = labelled.Clone();
    partly.AddCloud(plain);
    const HandledExceptions handled;
    StoppingGauge gauge;
    // The first input has no values either, so it also fixes that the range is judged before them.
    // The fifth has times on only some of its points, and the last is stopped by its gauge.
    const std::pair<CloudBinarySplit::Input, CloudBinarySplit::ExitCode> cases[] = {
        {{&plain, 1.0, 0.0}, InvalidRange},
        {{&plain, 0.0, 1.0}, NoCloudValues},
        {{&labelled, 0.0, 1.0, 123'456}, UnknownExtraData},
        {{&labelled, 0.0, 1.0, IdOf<CloudNameExtraData>()}, ExtraDataNotConvertible},
        {{&partly, 0.0, 1.0, IdOf<CloudTimestampExtraData>()}, SplitFailed},
        {{&labelled, 0.0, 1.0, ExplodeCloudByValues::OwnValues, &gauge}, SplitFailed},
    };
    for (const auto& [input, expected] : cases) {
        const auto [output, code] = CloudBinarySplit::Compute(input);
        EXPECT_EQ(code, expected);
        EXPECT_TRUE(output.InsideCloud.IsEmpty() && output.OutsideCloud.IsEmpty());
    }
}

TEST(HardClouds, SplitByValues) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // The result is dropped: Label writes through its copy of the handle, and the calls below
        // need the labels in cloud itself.
        Label(cloud);
        const auto [sides, code] =
            CloudBinarySplit::Compute({&cloud, c.origin.x, 1e20, IdOf<CloudTimestampExtraData>()});
        EXPECT_EQ(code, CloudBinarySplit::ExitCode::Success);
        ExpectDivided(cloud.Convert(), sides.InsideCloud.Convert(), sides.OutsideCloud.Convert());

        const auto byClass = ExplodeCloudClassification::Compute({cloud.Convert()});
        std::size_t count = 0;
        // Label gives each point a class, 200 outside 0 to 100, so the parts must add up to the
        // whole cloud. A failed run returns no clouds, and then the sum fits only an empty one.
        for (const auto& [pointClass, part] : byClass.Output.Clouds) count += part.GetNumber();
        EXPECT_EQ(count, cloud.GetPointCount());
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
