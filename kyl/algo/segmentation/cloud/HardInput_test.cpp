/*
 * Runs the separations by box, swept profile and mesh distance on hard clouds, and the one by mesh
 * on hard meshes too. Each result is held against the rule that inside and outside together divide
 * the input, and against a count or distances worked out from the geometry. In the cloud tests the
 * shapes are sized and placed by the case.
 */
#include <gtest/gtest.h>

#include "kyl/algo/segmentation/cloud/CloudSeparateWithBoundingBox.h"
#include "kyl/algo/segmentation/cloud/CloudSeparateWithBox.h"
#include "kyl/algo/segmentation/cloud/CloudSeparateWithMesh.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;

TEST(HardClouds, SeparateWithBoxes) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const GBBox box(c.At(-0.1, -0.1, -9), c.At(9, 9, 9));
        const auto [byBox, boxCode] = CloudSeparateWithBoundingBox::Compute({cloud, box});
        c.Succeeds(boxCode == CloudSeparateWithBoundingBox::ExitCode::Success, {"empty"});
        ExpectDivided(cloud.Convert(), byBox.InsideCloud.Convert(), byBox.OutsideCloud.Convert());

        // The same region as the box: -0.1 + 9.1 = 9 in x and y, swept from -9 to 9 in z.
        const Multiline profile = Polylines::Rectangle(9.1 * c.size, 9.1 * c.size, c.At(-0.1, -0.1, 0));
        const auto [swept, code] =
            CloudSeparateWithBox::Compute({CloudSeparateWithBox::SeparationRequest::BothInsideAndOutside, cloud,
                                           profile, GVector3::ZDir, c.At(0, 0, -9), c.At(0, 0, 9)});
        c.Succeeds(code == CloudSeparateWithBox::ExitCode::Success, {"empty"});
        ExpectDivided(cloud.Convert(), swept.InsideCloud.Convert(), swept.OutsideCloud.Convert());

        // Three of the six sides are tested, so the count holds as long as the points don't reach
        // past the other three. Points that aren't finite are left out of it, so they must not
        // come out inside.
        const auto inside = std::ranges::count_if(FinitePointsOf(cloud.Convert()), [&](const GPointDouble& p) {
            return p.x > box.GetLowerPt().x && p.y > box.GetLowerPt().y && p.z < box.GetUpperPt().z;
        });
        EXPECT_EQ(byBox.InsideCloud.GetPointCount(), std::size_t(inside));
        EXPECT_NEAR(double(swept.InsideCloud.GetPointCount()), double(inside),
                    c.Is({"tiny"}) ? 5 : 0);  // by the accuracy
    });
}

TEST(HardClouds, SeparateWithMesh) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const Mesh cube = Shapes::Cube(c.size, c.At(-0.4, -0.4, -0.4));
        const double reach = 0.31 * c.size;
        const auto [output, code] = CloudSeparateWithMesh::Compute({cloud, cube, -reach, reach, true, true});
        c.Succeeds(code == CloudSeparateWithMesh::ExitCode::Success, {"empty"});
        ExpectDivided(cloud.Convert(), output.InsideCloud.Convert(), output.OutsideCloud.Convert());
        // A point exactly at reach counts as near.
        const auto near = std::ranges::count_if(DistancesTo(cube, FinitePointsOf(cloud.Convert())),
                                                [&](double d) { return d <= reach; });
        EXPECT_EQ(output.InsideCloud.GetPointCount(), std::size_t(near));
    });
}

TEST(HardMeshes, SeparateWithMesh) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        PointCloud cloud;
        // These are 216 points, with five steps of 0.37, or 1.85 in all, along each axis. Neither
        // the step nor the distance of 0.3 grows with the case.
        for (const GPointDouble& p : Grid(6, 6, 6, 0.37, c.At(-0.5, -0.5, -0.5))) cloud.AddPoint(p);
        const auto [output, code] = CloudSeparateWithMesh::Compute({cloud, mesh, -0.3, 0.3, true, true});
        if (!c.Succeeds(code == CloudSeparateWithMesh::ExitCode::Success, {"empty"})) return;
        ExpectDivided(cloud.Convert(), output.InsideCloud.Convert(), output.OutsideCloud.Convert());
        // No inside point may lie too far, and below no outside point too near, so together they
        // fix the division. Meshes without area are excused from the second half.
        EXPECT_LE(FarthestFrom(mesh, Clouds::PointsOf(output.InsideCloud)), 0.3);
        for (const double distance : DistancesTo(mesh, Clouds::PointsOf(output.OutsideCloud)))
            EXPECT_TRUE(distance > 0.3 || c.Is({"no area"}));
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
