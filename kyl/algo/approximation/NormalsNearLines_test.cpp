/*
 * Runs both estimators on a flat grid whose normals are chosen by position, so that the expected
 * result follows from which points lie near a line. GiveNormals writes the normals and Floor
 * builds the grid on top of it. The last test swaps the grid for difficult clouds and lines, and
 * accepts just two outcomes: the normal that was written everywhere, or null.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/approximation/EstimateCirclesNormals.h"
#include "kyl/algo/approximation/EstimateLinesNormals.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/platform/Factory.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Testing;

// The storage for normals must be added before the loop can write into it. Normals and positions
// are paired by index alone, so both walks over the cloud have to visit the points in the same
// order.
void GiveNormals(PointCloud& cloud, const std::function<GVector3(const GPointDouble&)>& normalAt) {
    cloud.AddExtraData(General::GetFactoryTypeId<Data::ExtraData::CloudNormalExtraData>());
    const Clouds::Points points = Clouds::PointsOf(cloud);
    std::size_t i = 0;
    for (const auto& normal : Data::Cloud::CloudRange(cloud.Convert(), Data::Cloud::Component::WriteNormal))
        normal = normalAt(points[i++]);
}

// From -4 to 4, a quarter apart.
PointCloud Floor(const std::function<GVector3(const GPointDouble&)>& normalAt) {
    Clouds::Points points;
    for (int x = -16; x <= 16; ++x)
        for (int y = -16; y <= 16; ++y) points.push_back({x / 4.0, y / 4.0, 0.0});
    PointCloud cloud = Clouds::From(points);
    GiveNormals(cloud, normalAt);
    return cloud;
}

// The one point with YDir, at (3, 0), falls far short of a sixteenth of the normals near the
// circle of radius 3, so it must leave no trace. The last three lines get null: the circle of
// radius 20 lies off the floor, the square ends where it didn't begin, and the polygon has a
// corner at height 1.
TEST(EstimateCirclesNormals, TakesTheNormalsNearEachOutlineWithoutTheRareOnes) {
    const PointCloud cloud = Floor([](const GPointDouble& p) {
        if (p.x == 3.0 && p.y == 0.0) return GVector3::YDir;
        return std::hypot(p.x, p.y) > 2.0 ? GVector3::ZDir : GVector3::XDir;
    });
    const std::vector<Multiline> lines{Polylines::Circle(3.0), Polylines::Circle(1.0), Polylines::Circle(20.0),
                                       Multiline{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}},
                                       Polylines::Polygon({{0, 0, 0}, {1, 0, 0}, {1, 1, 1}, {0, 1, 0}})};
    for (const double radius : {0.3, 0.0}) {
        const auto [output, code] = EstimateCirclesNormals::Compute({lines, cloud, {0, 0, -9}, radius});
        ASSERT_EQ(code, EstimateCirclesNormals::ExitCode::Success);
        const GVector3 expected[] = {GVector3::ZDir, GVector3::XDir, {}, {}, {}};
        for (std::size_t i = 0; i < lines.size(); ++i) ExpectNear(output.Normals.at(i), expected[i], 1e-6);
        EXPECT_TRUE(output.NormalsPointAwayFromCenter);
    }
    EXPECT_FALSE(EstimateCirclesNormals::Compute({lines, cloud, {0, 0, 9}}).Output.NormalsPointAwayFromCenter);
}

// Between the ends lie x = 0.25, 0.5 and 0.75. With radius 0.24 just the row y = 0 counts, with 3
// times ZDir. At 0.25 the rows beside it join, as the limit itself belongs to the cylinder: 6
// times YDir and 3 times ZDir give (0, 6, 3), the direction of (0, 2, 1). The second line is as
// straight, but its middle point makes the result null.
TEST(EstimateLinesNormals, TakesTheNormalsInACylinderShortOfTheEnds) {
    const PointCloud cloud = Floor([](const GPointDouble& p) {
        return p.x <= 0.0 || p.x >= 1.0 ? GVector3::XDir : p.y == 0.0 ? GVector3::ZDir : GVector3::YDir;
    });
    const std::vector<Multiline> lines{Multiline{{0, 0, 0}, {1, 0, 0}}, Multiline{{0, 0, 0}, {0.5, 0, 0}, {1, 0, 0}}};
    ExpectNear(EstimateLinesNormals::Compute({lines, cloud, 0.24}).Output.Normals.at(0), GVector3::ZDir, 1e-6);
    const auto wider = EstimateLinesNormals::Compute({lines, cloud, 0.25}).Output.Normals;
    ExpectNear(wider.at(0), GVector3(0, 2, 1).Normalized(), 1e-6);
    ExpectNear(wider.at(1), {});

    using Code = EstimateLinesNormals::ExitCode;
    // Both inputs are empty here: the lines are checked first.
    EXPECT_EQ(EstimateLinesNormals::Compute({{}, PointCloud()}).ExitCode, Code::EmptyLines);
    EXPECT_EQ(EstimateLinesNormals::Compute({lines, PointCloud()}).ExitCode, Code::EmptyCloud);
    EXPECT_EQ(EstimateLinesNormals::Compute({lines, Clouds::InCube(9, 1.0)}).ExitCode, Code::MissingNormals);
}

TEST(NormalsNearLines, StandHardInput) {
    const auto expectUpOrNull = [](const std::vector<Multiline>& lines, const PointCloud& cloud) {
        for (const auto& normals : {EstimateLinesNormals::Compute({lines, cloud}).Output.Normals,
                                    EstimateCirclesNormals::Compute({lines, cloud, {}}).Output.Normals}) {
            // An empty cloud gives an empty list, while a line without usable normals still has
            // its null entry, so that indices match the lines.
            EXPECT_EQ(normals.size(), cloud.IsEmpty() ? 0 : lines.size());
            for (const GVector3& normal : normals)
                ExpectNear(normal, normal.IsValid() ? GVector3::ZDir : GVector3(), 1e-6);
        }
    };
    const auto up = [](const GPointDouble&) { return GVector3::ZDir; };
    OnHardClouds([&](PointCloud& cloud, const HardCase& c) {
        GiveNormals(cloud, up);
        expectUpOrNull({Polylines::Circle(c.size, 8, c.origin), Multiline{c.At(1, 0, 0), c.At(0, 1, 0)}}, cloud);
    });
    const PointCloud floor = Floor(up);
    OnHardLines([&](Multiline& line, const HardCase&) { expectUpOrNull({line}, floor); });
}

}  // namespace
}  // namespace kyl::Algo::Approximation
