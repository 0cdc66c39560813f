// The four separations that are built on it.
#include <gtest/gtest.h>

#include "kyl/algo/segmentation/cloud/SeparateCloudWithPointsHavingNormalPointingToFeatureMedialAxis.h"
#include "kyl/algo/segmentation/cloud/SeparateCloudWithPointsHavingNormalPointingToPosition.h"
#include "kyl/algo/segmentation/cloud/SeparateCloudWithPointsHavingSimilarNormal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/OrientedClouds.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using namespace Data::Feature;
using Similar = SeparateCloudWithPointsHavingSimilarNormal;
using NormalToAxis = SeparateCloudWithPointsHavingNormalPointingToPosition;
using ScanDirToAxis = SeparateCloudWithPointsHavingScanDirPointingToPosition;
using IntoFeature = SeparateCloudWithPointsHavingNormalPointingToFeatureMedialAxis;

constexpr GVector3 X = GVector3::XDir, Z = GVector3::ZDir;

// Of radius 10. Normals point inwards where x is positive, else outwards.
PointCloud Ball() {
    // At x = 4 the normal is -4p, towards the centre; at x = -4 it is 4p, away from it.
    return Clouds::WithNormals(Clouds::From(SurfacePoints::Sphere(400)),
                               [](const GPointDouble& p) { return GVector3(p) * -p.x; });
}

template <class Outcome, class Condition>
void ExpectSelects(const Outcome& outcome, const PointCloud& cloud, const Condition& isSelected) {
    // Each separation has its own ExitCode type, hence the cast. The remaining points must be the
    // exact complement of the selected ones.
    EXPECT_EQ(int(outcome.ExitCode), 0);
    EXPECT_EQ(Clouds::PointsOf(outcome.Output.SelectedCloud), Clouds::PointsOf(cloud, isSelected));
    EXPECT_EQ(Clouds::PointsOf(outcome.Output.RemainingCloud), Clouds::PointsOf(cloud, std::not_fn(isSelected)));
}

TEST(SeparateByDirections, EqualPlainLoops) {
    PointCloud ball = Ball();
    // No scanning position is set yet, so the directions are missing and the call must fail; the
    // position set next, at the centre of the ball, makes them radial.
    EXPECT_EQ(ScanDirToAxis::Compute({Z, {}, ball, true, 0.5}).ExitCode, ScanDirToAxis::ExitCode::SeparationFailed);
    ball.Convert().SetScanningPosition({});
    // A radius makes less than 0.5 with the level plane where z is within 10 sin 0.5, about 4.79,
    // of zero. The caps, less than 0.5 from the vertical, start at 10 cos 0.5, about 8.78.
    const auto isOnBelt = [](const GPointDouble& p) { return std::abs(p.z) < 10.0 * std::sin(0.5); };
    for (const bool oriented : {true, false}) {
        ExpectSelects(Similar::Compute({Z, ball, oriented, 0.5}), ball, [&](const GPointDouble& p) {
            // The z of a normal has the sign of -x * z, so it points up along Z only where x and z
            // differ in sign.
            return std::abs(p.z) > 10.0 * std::cos(0.5) && (!oriented || p.x * p.z < 0.0);
        });
        // The height of the position, 33, must not matter: only the way across to the axis through
        // it counts. Normals point that way where x is positive.
        ExpectSelects(NormalToAxis::Compute({Z, {0.0, 0.0, 33.0}, ball, oriented, 0.5}), ball,
                      [&](const GPointDouble& p) { return isOnBelt(p) && (!oriented || p.x > 0.0); });
        // The scanning directions don't turn round at x = 0 as the normals do, so orientation
        // changes nothing here.
        ExpectSelects(ScanDirToAxis::Compute({Z, {}, ball, oriented, 0.5}), ball, isOnBelt);
        const FCircle equator({}, Z, 10.0);
        ExpectSelects(IntoFeature::Compute({equator, ball, oriented, 0.5, true}), ball, isOnBelt);
    }
}

TEST(SeparateByDirections, FindsTheWayIntoEachFeature) {
    const GPointDouble centre(1.0, 2.0, 3.0);
    const double root = std::sqrt(0.75);
    const FCircle circle(centre, Z, 5.0);
    const FSphere sphere(centre, 5.0);
    const FCylinder cylinder(centre, Z, 5.0, 8.0);
    const FCone cone(centre, Z, 5.0, 0.0, 5.0);
    const FRoundSlot round(centre, Z, X, 20.0, 6.0);
    const FSquareSlot square(centre, Z, X, 20.0, 6.0);
    const FRegularPolygon hexagon(centre, Z, X, 6, 10.0);
    // The cone's point lies on a surface that narrows from 5 to 0 over a height of 5; at height 3
    // the radius is 2, and the way in goes as much down as across. The second hexagon point, at
    // about 163 degrees, faces the side whose middle is at 150, hence the cosine and sine of 30
    // degrees.
    const std::tuple<const GFeature*, GVector3, GVector3> cases[] = {
        // the point from the centre, and the way in
        {&circle, {3, 4, 1}, {-0.6, -0.8, 0}},   {&sphere, {0, 3, 4}, {0, -0.6, -0.8}},
        {&cylinder, {-3, 4, 2}, {0.6, -0.8, 0}}, {&cone, {2, 0, 3}, GVector3(-1, 0, -1).Normalized()},
        {&round, {2, 3, 0}, {0, -1, 0}},         {&square, {-4, -3, 1}, {0, 1, 0}},
        {&hexagon, {1, -5, 1}, {0, 1, 0}},       {&hexagon, {-5, 1.5, 0}, {root, -0.5, 0}},
    };
    for (const auto& [feature, offset, wayIn] : cases) {
        SCOPED_TRACE(int(feature->Type));
        // The normal is the expected way itself and the angle only 0.01, so the point is selected
        // only if the computed way agrees, sense included.
        const PointCloud cloud = Clouds::WithNormals(Clouds::From({centre + offset}), [n = wayIn](auto&) { return n; });
        const auto [output, code] = IntoFeature::Compute({*feature, cloud, true, 0.01, false, nullptr, true});
        EXPECT_EQ(output.SelectedCloud.GetPointCount(), 1u);
        ASSERT_EQ(output.Directions.size(), 1u);
        EXPECT_LT((output.Directions[0].GetLastPoint() - (centre + offset + wayIn)).Length(), 1e-6);
    }
}

TEST(SeparateByDirections, Refusals) {
    const PointCloud ball = Ball();
    const GPointDouble nowhere(std::nan(""), 0.0, 0.0);
    // The direction is unset too, so this also fixes that the angle is judged first.
    EXPECT_EQ(Similar::Compute({{}, ball, true, -1.0}).ExitCode, Similar::ExitCode::NegativeAngle);
    EXPECT_EQ(Similar::Compute({{}, ball, true, 1.0}).ExitCode, Similar::ExitCode::InvalidDirection);
    EXPECT_EQ(NormalToAxis::Compute({Z, nowhere, ball, true, 1.0}).ExitCode, NormalToAxis::ExitCode::InvalidPosition);
    EXPECT_EQ(IntoFeature::Compute({FPlane({}, Z), ball}).ExitCode, IntoFeature::ExitCode::UnsupportedFeature);
    // A circle that was never set is refused like a kind of feature that isn't supported.
    EXPECT_EQ(IntoFeature::Compute({FCircle(), ball}).ExitCode, IntoFeature::ExitCode::UnsupportedFeature);
}

TEST(HardClouds, SeparateByDirections) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto expectDivided = [&](const auto& outcome) {
            c.Succeeds(int(outcome.ExitCode) == 0, {"empty"});
            ExpectDivided(cloud.Convert(), outcome.Output.SelectedCloud.Convert(),
                          outcome.Output.RemainingCloud.Convert());
        };
        // 2.0 is past a right angle, with a cosine of about -0.42, so in an AngleTest even a null
        // direction, whose cosine comes out as 0, passes.
        expectDivided(Similar::Compute({Z, cloud, true, 2.0}));  // without normals
        Clouds::WithNormals(cloud, [&](const GPointDouble& p) { return c.origin - p; });
        expectDivided(NormalToAxis::Compute({Z, c.origin, cloud, true, 0.5}));
        const FRegularPolygon pentagon(c.origin, Z, X, 5, c.size);
        const auto intoPentagon = IntoFeature::Compute({pentagon, cloud, true, 0.5, false, nullptr, true});
        expectDivided(intoPentagon);
        // One direction is wanted for each point of the input, those of the remaining cloud
        // included.
        EXPECT_EQ(intoPentagon.Output.Directions.size(), cloud.GetPointCount());
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
