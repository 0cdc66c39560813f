/*
 * Compares the split by a swept profile with answers worked out another way: by counting crossings
 * for a star under every mix of options, and by plain coordinates for a square. Star and Encloses
 * supply the reference shape and its answer, while Square serves the simpler tests. Further tests
 * cover hidden points, refused input and the size guess of the selection itself. The last one
 * covers the box along the axes, which treats points on its faces the other way.
 */
#include "kyl/algo/segmentation/cloud/CloudSeparateWithBox.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>

#include "kyl/algo/segmentation/cloud/CloudSeparateWithBoundingBox.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/SplitEData.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/selection/point/SelPrcPntBox.h"
#include "kyl/testing/Clouds.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing::Clouds;
using ExitCode = CloudSeparateWithBox::ExitCode;
using enum CloudSeparateWithBox::SeparationRequest;

Multiline Square() { return {{-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}, {-1, -1, 0}}; }

// Closed, in the plane z = 0, and off the axis.
Points Star() {
    // Even steps give the seven tips at radius 6, odd ones the notches at radius 2, around (3, 1).
    // Step 14 comes back to the angle of step 0, at (9, 1) but for rounding, and so closes the
    // outline.
    Points star;
    for (int i = 0; i <= 14; ++i) {
        const double angle = i * std::numbers::pi / 7.0, radius = i % 2 ? 2.0 : 6.0;
        star.emplace_back(3.0 + radius * std::cos(angle), 1.0 + radius * std::sin(angle), 0.0);
    }
    return star;
}

// Counts the edges that a ray from p towards larger x crosses; an odd number means inside. It
// reads x and y alone and adds no closing edge, so the last corner must repeat the first.
bool Encloses(const Points& outline, const GPointDouble& p) {
    bool isInside = false;
    for (std::size_t i = 1; i < outline.size(); ++i) {
        const GPointDouble &a = outline[i - 1], &b = outline[i];
        // A corner level with p counts as not above it, so an outline that passes through the ray
        // at a corner is counted once. Level edges fail the first test, which keeps the divisor
        // from being 0.
        if ((a.y > p.y) != (b.y > p.y) && p.x < a.x + (p.y - a.y) * (b.x - a.x) / (b.y - a.y)) isInside = !isInside;
    }
    return isInside;
}

TEST(CloudSeparateWithBox, AgreesWithCountingCrossings) {
    const PointCloud cloud = InCube(60000, 10.0);
    const Points star = Star();
    Math::Algebra::Matrix3x3 toStar;
    // Turns the sweep direction into the z axis, so that the reference can work in the flat plane
    // of the star. The transpose serves as the inverse, which holds for a rotation.
    toStar.InitLandmarkZ({1, -2, 2});
    const auto toWorld = [&](const GPointDouble& p) { return toStar.Transpose() * p; };

    for (int options = 0; options < 16; ++options) {
        SCOPED_TRACE(options);
        // Each bit switches one option, so the 16 runs cover all the mixes: 5, for example, is a
        // clockwise profile with a camera, but without planes or clipping.
        const bool isClockwise = options & 1, hasPlanes = options & 2, hasCamera = options & 4, isClipped = options & 8;
        Points corners;
        std::ranges::transform(star, std::back_inserter(corners), toWorld);
        if (isClockwise) std::ranges::reverse(corners);
        const Multiline profile(corners);
        const GVector3 direction = GVector3(1, -2, 2) * (isClockwise ? -0.7 : 1.0);  // either way will do
        const GPointDouble camera(-1, 0, 3);                                         // amid the points, and wide-angled
        // The input holds references to the cloud, the profile and the direction, which must
        // therefore live until Compute returns.
        CloudSeparateWithBox::Input input{BothInsideAndOutside, cloud, profile, direction};
        input.PointOnFirstPlane = toWorld({7, 7, 2});  // has no effect alone
        if (hasPlanes) input.PointOnSecondPlane = toWorld({0, 0, -6});
        if (hasCamera) input.CameraPoint = toWorld(camera);
        if (isClipped) input.ClippingPlanes.emplace().AddPlane({4, 0, 0}, GVector3::XDir);

        const auto isInside = [&](const GPointDouble& world) {
            const GPointDouble p = toStar * world;
            // The clipping plane is given in world coordinates and the ends in those of the star,
            // hence world.x beside p.z.
            if ((isClipped && world.x > 4.0) || (hasPlanes && (p.z > 2.0 || p.z < -6.0))) return false;
            if (!hasCamera) return Encloses(star, p);
            // Moves p along its line of sight into the plane z = 0 of the star. With the camera at
            // z = 3, a point at z = -3 has the factor 3 / 6, so its offset from the camera is
            // halved. Points level with the camera or behind it are ruled out first, as the
            // divisor would be 0 or negative.
            return p.z < camera.z && Encloses(star, camera + (p - camera) * (camera.z / (camera.z - p.z)));
        };
        const auto [parts, exitCode] = CloudSeparateWithBox::Compute(input);
        ASSERT_EQ(exitCode, ExitCode::Success);
        // A point may lie within the accuracy of a wall.
        EXPECT_LE(PointsOf(parts.InsideCloud, std::not_fn(isInside)).size(), 2u);
        // The allowance goes one way only: walls count as inside, so a point close to one may be
        // added to the inside but must not be missing from it.
        EXPECT_EQ(PointsOf(parts.OutsideCloud, isInside).size(), 0u);
        // An empty inside would pass the first comparison. The sum below shows that no point is
        // lost or given to both sides.
        EXPECT_GT(parts.InsideCloud.GetPointCount(), 500u);
        EXPECT_EQ(parts.InsideCloud.GetPointCount() + parts.OutsideCloud.GetPointCount(), cloud.GetPointCount());
    }
}

TEST(CloudSeparateWithBox, WallsAndEndsAreInside) {
    // These lie on a wall, on the edge where two walls meet the first end, and on the second end;
    // the outer ones miss by as little as 0.000001.
    const Points inside{{0.5, 0.5, 0.5}, {1, 0, 0.5}, {1, 1, 0}, {0, 0, 1}};
    const Points outside{{1.5, 0, 0.5}, {0, 0, 1.000001f}, {1.01f, 1.01f, 0.5}};
    const PointCloud cloud = From(inside, outside);
    // Two corners lie behind each other.
    const Multiline stepped{{-1, -1, 0}, {1, -1, 0}, {1, -1, 5}, {1, 1, 0}, {-1, 1, 0}, {-1, -1, 0}};
    for (const Multiline& profile : {Square(), stepped}) {
        const auto separate = [&](auto request) {
            // The direction points away from the second plane and isn't of unit length; neither
            // may change the result.
            return CloudSeparateWithBox::Compute({request, cloud, profile, {0, 0, -3}, {{0, 0, 0}}, {{0, 0, 1}}})
                .Output;
        };
        EXPECT_EQ(PointsOf(separate(InsideOnly).InsideCloud), inside);
        EXPECT_TRUE(separate(InsideOnly).OutsideCloud.IsEmpty());
        EXPECT_EQ(PointsOf(separate(OutsideOnly).OutsideCloud), outside);
        EXPECT_TRUE(separate(OutsideOnly).InsideCloud.IsEmpty());
    }
}

TEST(CloudSeparateWithBox, HiddenPointsAreWhereTheyLieAndStayHidden) {
    PointCloud cloud = InCube(4000, 3.0);
    const auto isInside = [&](const GPointDouble& p) { return std::max(std::abs(p.x), std::abs(p.y)) <= 1.0; };
    const unsigned short part = HideBeyond(0.3, cloud);
    const std::size_t hiddenCount = cloud.Convert().GetSplitEDataEltsNumber(part);

    const auto [parts, exitCode] = CloudSeparateWithBox::Compute({BothInsideAndOutside, cloud, Square(), {0, 0, 1}});
    ASSERT_EQ(exitCode, ExitCode::Success);
    EXPECT_EQ(PointsOf(parts.InsideCloud), PointsOf(cloud, isInside));
    EXPECT_EQ(PointsOf(parts.OutsideCloud), PointsOf(cloud, std::not_fn(isInside)));
    // The hidden points may be spread over both sides, so only the sum of the two counts can match
    // the source.
    std::size_t count = 0;
    for (const PointCloud& side : {parts.InsideCloud, parts.OutsideCloud}) {
        EXPECT_EQ(side.Convert().GetSplitEDataColor(part), Data::SplitEData::HiddenColor);
        count += side.Convert().GetSplitEDataEltsNumber(part);
    }
    EXPECT_EQ(count, hiddenCount);
}

TEST(CloudSeparateWithBox, AProfileSeenFromTheSideEnclosesNothing) {
    // The direction lies in the plane of the square, so the sweep has no volume. That is a valid
    // question with an empty answer, not an error.
    const auto [parts, exitCode] = CloudSeparateWithBox::Compute({InsideOnly, InCube(500, 2.0), Square(), {1, 1, 0}});
    EXPECT_EQ(exitCode, ExitCode::Success);
    EXPECT_TRUE(parts.InsideCloud.IsEmpty());
}

TEST(CloudSeparateWithBox, ChecksItsInput) {
    const PointCloud cloud = InCube(10, 1.0);
    const auto check = [](const PointCloud& points, const Multiline& profile, const GVector3& direction) {
        return CloudSeparateWithBox::Compute({InsideOnly, points, profile, direction}).ExitCode;
    };
    // Each call repairs just the input that the one before was refused for, which pins down the
    // order of the checks.
    EXPECT_EQ(check({}, Multiline(), {}), ExitCode::EmptyCloud);
    EXPECT_EQ(check(cloud, Multiline(), {}), ExitCode::EmptyProfile);
    EXPECT_EQ(check(cloud, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}, {}), ExitCode::OpenProfile);
    EXPECT_EQ(check(cloud, Square(), {}), ExitCode::InvalidDirection);
}

TEST(SelPrcPntBox, GuessesTheSmallerSide) {
    const Partition::Selection::SelPrcPntBox box(Square().Convert(), GVector3::ZDir, nullptr, nullptr, nullptr,
                                                 nullptr);
    // The answer has three values: it goes from 1 through -1 to 0 as the extent shrinks against
    // the square of side 2. Reading it as a truth value would confuse -1 with 1.
    EXPECT_EQ(box.ShouldSelLstBeSmaller({}, {20, 20, 0}), 1);
    EXPECT_EQ(box.ShouldSelLstBeSmaller({}, {5, 5, 0}), -1);
    EXPECT_EQ(box.ShouldSelLstBeSmaller({}, {1, 1, 0}), 0);
}

TEST(CloudSeparateWithBoundingBox, FacesAreOutside) {
    using Algorithm = CloudSeparateWithBoundingBox;
    // The middle point lies on the face x = 2 and is expected outside, unlike a point on the wall
    // of a swept profile.
    const PointCloud cloud = From({{1, 1, 1}, {2, 1, 1}, {3, 1, 1}});
    const Data::Primitive::GBBox box({0, 0, 0}, {2, 2, 2});
    const auto [parts, exitCode] = Algorithm::Compute({cloud, box});
    EXPECT_EQ(exitCode, Algorithm::ExitCode::Success);
    EXPECT_EQ(PointsOf(parts.InsideCloud), (Points{{1, 1, 1}}));
    EXPECT_EQ(PointsOf(parts.OutsideCloud), (Points{{2, 1, 1}, {3, 1, 1}}));
    EXPECT_TRUE(
        Algorithm::Compute({cloud, box, Algorithm::SeparationRequest::InsideOnly}).Output.OutsideCloud.IsEmpty());
    EXPECT_EQ(Algorithm::Compute({{}, {}}).ExitCode, Algorithm::ExitCode::EmptyCloud);
    EXPECT_EQ(Algorithm::Compute({cloud, {}}).ExitCode, Algorithm::ExitCode::EmptyBoundingBox);
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
