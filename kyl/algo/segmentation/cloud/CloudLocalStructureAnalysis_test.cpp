/*
 * Checks the classes, directions and variances that the analysis writes into a cloud. Random boxes
 * and rows of points have a shape that is known beforehand; for dense clouds, the covariance is
 * summed again directly and compared. The sizes and radii are chosen so that both ways of the
 * analysis are taken, the list of neighbours and the tree of sums.
 */
#include "kyl/algo/segmentation/cloud/CloudLocalStructureAnalysis.h"

#include <gtest/gtest.h>

#include <limits>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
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

// The cloud comes by value, yet the callers read the results from their own object: the tests rely
// on a copied PointCloud sharing its data, unlike a Clone. The ratios are 5 for dominance and 3
// for similarity.
CloudLocalStructureAnalysis::ExitCode Analyse(PointCloud cloud, double radius, unsigned size = 1000) {
    CloudLocalStructureAnalysis::InOut inOut{cloud};
    return CloudLocalStructureAnalysis::Compute({size, radius, 5.0, 3.0}, inOut);
}

// The shapes come in the order of the points, so that an index fits both.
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
    // The values are variances and go with the square of the widths, so these boxes are far from
    // the ratios of 5 and 3. Within the radius lie about 40 points of the wire, 125 of the wall
    // and 100 of the block: more than the 11 needed, and below the limit of 1000.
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
            // Directions may have either sign, hence the absolute values.
            const double along = std::abs(Dot(shape.MajorDirection, pose * GVector3::XDir));
            const double across = std::abs(Dot(shape.MinorDirection, pose * GVector3::ZDir));
            // A block has no preferred direction, so 1.0 stands in and passes.
            EXPECT_GT(expected == Linear ? along : expected == Planar ? across : 1.0, 0.99);
        }
        EXPECT_GT(right, 0.8 * count);  // not those at the borders
    }
}

// As near a scanner. Each point is compared with the weighted covariance of all within the radius.
TEST(CloudLocalStructureAnalysis, IsExactAmongThousandsOfNeighbours) {
    // The box has a half diagonal of about 0.59, so a ball around its middle holds all 9000
    // points. The limit must be no less than that, or such points would be analysed from a list.
    constexpr double Radius = 0.7;
    Random random;
    PointCloud cloud;
    for (int i = 0; i < 9000; ++i)
        cloud.AddPoint(HardInput::MapOrigin + GVector3(random.Point({-0.5, -0.3, 0.0}, {0.5, 0.3, 0.1})));
    ASSERT_EQ(Analyse(cloud, Radius, 9000), Success);
    const std::vector<GPointDouble> points = Clouds::PointsOf(cloud);
    const std::vector<LocalStructure> shapes = ShapesOf(cloud);
    for (std::size_t i = 0; i < points.size(); i += 500) {
        CovarianceAccumulator sums;
        sums.Reference = points[i];
        for (const GPointDouble& p : points) {
            const double share = (p - points[i]).SquareLength() / (Radius * Radius);
            if (share < 1.0) sums.Add(p, 1.0 - share * share);
        }
        // No weight is above 1, so a sum over 2000 proves more than 2000 neighbours. This makes
        // sure that the tree of sums is what gets tested.
        ASSERT_GT(sums.TotalWeight, 2000.0);
        const auto [xx, xy, xz, yy, yz, zz] = sums.GetScatterMatrix();
        const GVector3 d = shapes[i].MajorDirection;
        const GVector3 image(xx * d.x + xy * d.y + xz * d.z, xy * d.x + yy * d.y + yz * d.z,
                             xz * d.x + yz * d.y + zz * d.z);
        // The matrix only stretches an eigenvector, so the image must be parallel to it. As the
        // direction has length 1, the image is as long as the eigenvalue.
        EXPECT_LT(Cross(image, d).Length(), 1e-6 * image.Length());
        // The root of the squares of all nine entries equals that of the squared eigenvalues, by
        // which the results are scaled. Eigenvalues 12, 4 and 3 give 13, a major value of 12/13
        // and a sum of 19/13, where 19 is the trace.
        const double size = std::sqrt(xx * xx + yy * yy + zz * zz + 2.0 * (xy * xy + xz * xz + yz * yz));
        EXPECT_NEAR(shapes[i].MajorValue, image.Length() / size, 1e-6);
        EXPECT_NEAR(shapes[i].MajorValue + shapes[i].MiddleValue + shapes[i].MinorValue, (xx + yy + zz) / size, 1e-6);
    }
}

// A size of 2200 would allow the tree of sums, but that needs a finite radius. So all 2100 points
// are listed, with weight 1, as their share of the radius is 0.
TEST(CloudLocalStructureAnalysis, AnInfiniteRadiusTakesAllPoints) {
    const PointCloud row = Clouds::From(Grid(2100, 1));
    ASSERT_EQ(Analyse(row, std::numeric_limits<double>::infinity(), 2200), Success);
    for (const LocalStructure& shape : ShapesOf(row)) ASSERT_EQ(shape.Structure, Linear);
}

TEST(CloudLocalStructureAnalysis, NeedsElevenPointsAndLeavesCopiesAlone) {
    const PointCloud row = Clouds::From(Grid(11, 1));
    EXPECT_EQ(Analyse(row, 5.5, 15), NeighborhoodTooSmall);
    EXPECT_EQ(Analyse(row, 5.5), Success);
    const PointCloud copy = row.Clone();
    // Only the point itself is within a radius of 0, so the earlier results in the row are
    // overwritten with empty ones. The clone must keep its own.
    EXPECT_EQ(Analyse(row, 0.0), Success);
    for (int i = 0; i < 11; ++i) {
        // Only the middle point has five neighbours on either side within 5.5, which makes 11.
        // Point 4 reaches from 0 to 9, just 10 points.
        EXPECT_EQ(ShapesOf(copy)[i].Structure, i == 5 ? Linear : Undetermined);
        EXPECT_EQ(ShapesOf(row)[i], LocalStructure());
    }
}

TEST(HardClouds, LocalStructure) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        if (!c.Succeeds(Analyse(cloud, 0.6 * c.size) == Success, {"empty"})) return;
        // Two perpendicular directions of length 1 have a cross product of length 1. An
        // undetermined shape has zeros, and there the comparison yields 0.
        for (const LocalStructure& shape : ShapesOf(cloud))
            EXPECT_NEAR(Cross(shape.MajorDirection, shape.MinorDirection).Length(), shape.Structure != Undetermined,
                        1e-6);
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
