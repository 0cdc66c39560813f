#include <gtest/gtest.h>

#include <numbers>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/partition/selection/shape/SelPrcCyl.h"
#include "kyl/partition/selection/shape/SelPrcSurfaceOfSphereWithTolerance.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/OctreeSamples.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Data::Cloud {
namespace {

using Feature::FPlane;
using Feature::GFeatureType;

GCloud Block() {  // from -5 to 5
    GCloud cloud;
    for (const GPointDouble& p : Testing::Grid(11, 11, 11, 1.0, {-5, -5, -5})) cloud.AddPointInMemory(p);
    return cloud;
}

TEST(GCloudSelection, ByPlanes) {
    const GCloud cloud = Block();
    const GVector3 slanted(1, 1, 1);
    const struct {
        const char* name;
        FPlane plane;
        double distance;
        std::size_t inside;
    } cases[] = {
        {"within a distance", {{0, 0, 2}, {0, 0, 1}}, 1.5, 3 * 121},
        {"beyond the plane", {{0, 0, 1.5}, {0, 0, 1}}, 0.0, 4 * 121},
        {"below the plane", {{0, 0, 1.5}, {0, 0, -1}}, 0.0, 7 * 121},
        {"all beyond a far plane", {{0, 0, -1000}, {0, 0, 1}}, 0.0, 1331},
        {"none beyond a far plane", {{0, 0, 1000}, {0, 0, 1}}, 0.0, 0},
        {"all beyond a corner", {{-5.1, -5.1, -5.1}, slanted}, 0.0, 1331},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GCloud in, out;
        EXPECT_EQ(cloud.AddPointsInOutFeature(c.plane, c.distance, &in, &out, nullptr), 1);
        EXPECT_EQ(in.GetNumber(), c.inside);
        EXPECT_EQ(out.GetNumber(), 1331 - c.inside);
    }
    GCloud near, far;
    EXPECT_EQ(cloud.SeparateCloudWithDistanceToPlane(cases[0].plane, 1.5, &near, &far, nullptr), 0);
    EXPECT_EQ(near.GetNumber(), 3u * 121);
    EXPECT_EQ(far.GetNumber(), 8u * 121);
    EXPECT_EQ(cloud.AddPointsInOutFeature(cases[0].plane, 1.5, nullptr, nullptr, nullptr), 0);

    Graphics::GCompSelClippingPlane clipping;
    clipping.AddPlane(cases[1].plane);
    clipping.AddPlane({0.5, 0, 0}, {1, 0, 0});
    EXPECT_EQ(cloud.SeparatePointWithClippingPlane(clipping, &near, &far, nullptr), 0);
    EXPECT_EQ(near.GetNumber(), 7u * 6 * 11);
    EXPECT_EQ(far.GetNumber(), 1331 - near.GetNumber());

    Testing::StoppingGauge impatient;
    EXPECT_EQ(cloud.SeparateCloudWithDistanceToPlane(cases[0].plane, 1.5, &near, &far, &impatient), 1);
    EXPECT_EQ(cloud.SeparatePointWithClippingPlane(clipping, &near, &far, &impatient), 1);
}

TEST(GCloudSelection, ByMeasuresOfFeatures) {
    const GCloud cloud = Block();
    const GPointDouble a(0, 0, -1), b(0, 0, 1);
    const GVector3 x(1, 0, 0);
    const struct {
        GFeatureType type;
        double size1, size2, size3;
        bool flag;
        std::size_t inside;
    } cases[] = {
        {GFeatureType::Cylinder, 1.0, 0.0, 0.0, false, 3 * 5},
        {GFeatureType::Circle, 1.0, 0.0, 0.5, true, 11 * 8},
        {GFeatureType::RoundSlot, 6.0, 2.0, 0.0, false, 3 * 17},
        {GFeatureType::SquareSlot, 6.0, 2.0, 0.0, false, 3 * 21},
        {GFeatureType::Sphere, 1.0, 0.0, 0.0, true, 7},
        {GFeatureType::Sphere, 2.0, 0.0, 0.5, true, 62},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(int(c.type));
        GCloud in, out;
        EXPECT_EQ(
            cloud.AddPointsInOutFeature(c.type, &a, &b, &x, c.size1, c.size2, c.size3, c.flag, &in, &out, nullptr), 1);
        EXPECT_EQ(in.GetNumber(), c.inside);
        EXPECT_EQ(out.GetNumber(), 1331 - c.inside);
    }
    GCloud in;
    EXPECT_EQ(cloud.AddPointsInOutFeature(GFeatureType::Contour, &a, &b, &x, 1, 1, 0, false, &in, nullptr, nullptr),
              -1);
}

TEST(GCloudSelection, ByFeatures) {
    const GCloud cloud = Block();
    const GPointDouble centre(1, 0, 0);
    const GVector3 x(1, 0, 0), z(0, 0, 1);
    const Feature::FSphere sphere(centre, 1.9);
    const Feature::FCylinder cylinder({-0.5, 0, 0}, x, 1.2, 4.0);
    const Feature::FCircle circle(centre, z, 1.2);
    const Feature::FRoundSlot roundSlot(centre, z, x, 6.2, 2.2);
    const Feature::FSquareSlot squareSlot(centre, z, x, 6.2, 2.2);
    const Feature::FLine line(centre, z, 5.0);
    const struct {
        const Feature::GFeature& feature;
        double distance;
        std::size_t inside;
    } cases[] = {
        {sphere, 0.0, 27},         {sphere, 0.2, 8 + 6}, {cylinder, 0.0, 4 * 5},    {cylinder, 0.3, 4 * 8},
        {circle, 0.0, 11 * 5},     {circle, 0.3, 8},     {roundSlot, 0.0, 11 * 17}, {squareSlot, 0.0, 11 * 21},
        {squareSlot, 0.3, 21 - 5}, {line, 1.2, 5 * 5},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        GCloud in, out;
        EXPECT_EQ(cloud.AddPointsInOutFeature(c.feature, c.distance, &in, &out, nullptr), 1);
        EXPECT_EQ(in.GetNumber(), c.inside);
        EXPECT_EQ(out.GetNumber(), 1331 - c.inside);
    }
}

TEST(GCloudSelection, ByCones) {
    const GCloud cloud = Block();
    const auto expect = [&](const Feature::FCone& cone, double distance, const auto& contains) {
        std::size_t count = 0;
        for (const GPointDouble& p : CloudRange(cloud, Component::Coordinate())) {
            count += contains(std::hypot(p.x, p.y), p.z + 2.25);
        }
        GCloud in, out;
        EXPECT_EQ(cloud.AddPointsInOutFeature(cone, distance, &in, &out, nullptr), 1);
        EXPECT_GT(count, 0u);
        EXPECT_EQ(in.GetNumber(), count);
        EXPECT_EQ(out.GetNumber(), 1331 - count);
    };
    const GPointDouble base(0, 0, -2.25);
    const GVector3 up(0, 0, 1);
    const auto isWithin = [](double height) { return height >= 0 && height <= 5; };
    expect({base, up, 4.1, 1.1, 5}, 0.0, [&](double r, double h) { return isWithin(h) && r < 4.1 - 0.6 * h; });
    expect({base, up, 1.1, 4.1, 5}, 0.0, [&](double r, double h) { return isWithin(h) && r < 1.1 + 0.6 * h; });
    expect({base, up, 3.1, 3.1, 5}, 0.0, [&](double r, double h) { return isWithin(h) && r < 3.1; });
    expect({base, up, 3.1, 3.1, 5}, 0.7,
           [&](double r, double h) { return std::hypot(r - 3.1, h - std::clamp(h, 0.0, 5.0)) <= 0.7; });
}

TEST(GCloudSelection, ByBoxes) {
    const GCloud cloud = Block();
    Collection::TableClusterOf<GPointDouble> lower, upper;
    GCloud in, out;
    lower.New(GPointDouble(-2, -2, -2)), upper.New(GPointDouble(2, 2, 2));
    lower.New(GPointDouble(0.5, 0.5, 0.5)), upper.New(GPointDouble(9, 1.5, 1.5));
    EXPECT_EQ(cloud.AddPointsInOutBBoxList(lower, upper, &in, &out, nullptr), 1);
    EXPECT_EQ(in.GetNumber(), 27u + 4);
    EXPECT_EQ(out.GetNumber(), 1331u - 31);
    lower.New(GPointDouble(0, 0, 0));
    EXPECT_EQ(cloud.AddPointsInOutBBoxList(lower, upper, &in, &out, nullptr), 0);  // without an upper corner
    upper.New(GPointDouble(1, -1, 1));
    EXPECT_EQ(cloud.AddPointsInOutBBoxList(lower, upper, &in, &out, nullptr), 0);
    EXPECT_EQ(in.GetNumber(), 31u);
}

TEST(GCloudSelection, ByScores) {
    for (const Testing::Sample& sample : Testing::Samples()) {
        SCOPED_TRACE(sample.name);
        std::vector<float> scores(sample.cloud.GetNumber());
        for (std::size_t i = 0; i < scores.size(); ++i) scores[i] = i % 3 == 0 ? 0.5f : i % 3 == 1 ? -0.25f : 0.0f;
        const std::size_t selectedCount = (scores.size() + 2) / 3;
        using Policy = GCloud::ScoreAsInspectionPolicy;
        for (const Policy policy : {Policy::Both, Policy::Selected, Policy::Rejected, Policy::None}) {
            GCloud selected, rejected;
            EXPECT_EQ(sample.cloud.SeparateCloudAccordingToSelection(scores, policy, &selected, &rejected, nullptr), 1);
            ASSERT_EQ(selected.GetNumber(), selectedCount);
            ASSERT_EQ(rejected.GetNumber(), scores.size() - selectedCount);
            const bool hasSelectedValues = policy == Policy::Both || policy == Policy::Selected;
            const bool hasRejectedValues = policy == Policy::Both || policy == Policy::Rejected;
            EXPECT_EQ(selected.GetType(), hasSelectedValues ? GCloud::Intensity : GCloud::NoValue);
            EXPECT_EQ(rejected.GetType(), hasRejectedValues ? GCloud::Intensity : GCloud::NoValue);
            const auto expectValues = [](const GCloud& cloud, const auto& valueOf) {
                if (cloud.GetNumber() == 0) return;
                EXPECT_EQ(cloud.GetValMin(), 0.0f);
                EXPECT_EQ(cloud.GetValMax(), 1.0f);
                std::size_t wrong = 0;
                for (std::size_t i = 0; i < std::min<std::size_t>(cloud.GetNumber(), 1000); ++i) {
                    const float value = cloud.GetAddressOfColorValue(i)->GetCompressedValue(0.0f, 1.0f);
                    wrong += std::abs(value - valueOf(i)) > 0.01f;
                }
                EXPECT_EQ(wrong, 0u);
            };
            if (hasSelectedValues) expectValues(selected, [](std::size_t) { return 0.5f; });
            if (hasRejectedValues) expectValues(rejected, [](std::size_t i) { return i % 2 ? 0.0f : 0.25f; });
        }
        scores.push_back(1.0f);
        GCloud out;
        EXPECT_EQ(sample.cloud.SeparateCloudAccordingToSelection(scores, Policy::None, &out, nullptr, nullptr), 0);
    }
}

TEST(GCloudSelection, NearAMesh) {
    GCloud cloud = Block();
    auto mesh = Testing::Shapes::Cube(2.0, GPointDouble(-1, -1, -1));
    const std::unique_ptr<GCloud> near(cloud.GetPointNearPoly(mesh, 0.5));
    ASSERT_TRUE(near);
    EXPECT_GE(near->GetNumber(), 26u);
    EXPECT_LT(near->GetNumber(), 1331u);
    EXPECT_EQ(near->IsPointCloseTo(0.1, {1, 1, 1}), 1);
    auto farMesh = Testing::Shapes::Cube(2.0, GPointDouble(100, 0, 0));
    EXPECT_EQ(cloud.GetPointNearPoly(farMesh, 0.5), nullptr);
}

TEST(GCloudSelection, ByAListOfPoints) {
    for (const Testing::Sample& sample : Testing::Samples()) {
        SCOPED_TRACE(sample.name);
        const std::vector<PointInfo> points = Testing::PointsOf(sample.cloud);
        Collection::TableClusterOf<Partition::Selection::LightSelectedComp> list;
        for (std::size_t i = points.size(); i > 0; i -= std::min<std::size_t>(i, 3)) {
            for (int n = 0; n < 2; ++n)
                list.New(Partition::Selection::LightSelectedComp{points[i - 1].Point, points[i - 1].Subset});
        }
        GCloud fresh, clone(sample.cloud);
        for (GCloud* const out : {&fresh, &clone}) {
            sample.cloud.PopulateFromLightSelectedComp(list, *out);
            EXPECT_TRUE(GCloud::IsClone(*out, sample.cloud, true));
            EXPECT_EQ(out->GetNumber(), list.size() / 2);
            for (const auto& p : list) {
                const auto position = p.m_Subset->GetData().GetPoints().GetIndex(
                    static_cast<const Math::Algebra::GPointSimple*>(p.m_Comp));
                ASSERT_TRUE(
                    out->GetSubsets()[p.m_Subset->GetIndexInCloud()]->GetBitTableConst().GetBit(std::size_t(position)));
            }
        }
    }
}

// A region spreads over the points of a shape, as far as they lie close to each other.
TEST(GCloudSelection, GrowsASecondCloud) {
    GCloud cloud;
    for (int i = 0; i < 600; ++i) {  // a circle with a gap, and noise beside it
        const double angle = (i < 300 ? i : i + 15) * 0.01;
        cloud.AddPointInMemory(GPointDouble(10 * std::cos(angle), 10 * std::sin(angle), 0));
        cloud.AddPointInMemory(GPointDouble(9 * std::cos(angle), 9 * std::sin(angle), 0));
    }
    const auto grow = [&](const auto& makeProcedure) {
        GCloud grown;
        GCloud::SubsetsMap map;
        GCloud::CopyWithSubsetsMap(cloud, grown, map);
        grown.SetBit({0, 0}, true);
        for (std::size_t before = 0; before != grown.GetNumber();) {
            before = grown.GetNumber();
            auto procedure = makeProcedure(grown);
            Select(Partition::Octree3D::ConstructVoxOcExplo3D(cloud), procedure, nullptr, nullptr, nullptr, nullptr);
        }
        return grown.GetNumber();
    };
    using namespace Partition::Selection;
    EXPECT_EQ(grow([&](GCloud& grown) {
                  return SelPrcCyl({}, GVector3(0, 0, 1), 1.0, 10.0, 0.1, true, 0.15 * 0.15, &grown, &cloud);
              }),
              300u);
    EXPECT_EQ(
        grow([&](GCloud& grown) { return SelPrcSurfaceOfSphereWithTolerance(10.0, {}, 0.1, cloud, 0.15, &grown); }),
        300u);
}

// The walk goes on to cells that the region reaches only later.
TEST(GCloudSelection, GrowsAlongACylinderInOneWalk) {
    GCloud cloud, grown;
    for (int i = 0; i < 8000; ++i) {
        const double angle = i / 1000 * std::numbers::pi / 4;
        cloud.AddPointInMemory(GPointDouble(std::cos(angle), std::sin(angle), 0.5 * (i % 1000)));
    }
    GCloud::SubsetsMap map;
    GCloud::CopyWithSubsetsMap(cloud, grown, map);
    grown.SetBit({0, 0}, true);
    Partition::Selection::SelPrcCyl wall({}, GVector3(0, 0, 1), 1.0, 1.0, 0.1, true, 3.0 * 3.0, &grown, &cloud);
    Select(Partition::Octree3D::ConstructVoxOcExplo3D(cloud), wall, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(grown.GetNumber(), 8000u);
}

}  // namespace
}  // namespace kyl::Data::Cloud
