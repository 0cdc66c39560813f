/*
 * Fits planes to points whose answer is known beforehand, and compares centre, normal and exit
 * code with it. CloudOf turns a list of points into the cloud that is then fitted, whole or in
 * part. The noisy case runs at the origin and again millions of units away, where lost digits
 * would show. The failing cases also check that no half-made plane comes back.
 */
#include "kyl/data/cloud/fit/ApproxPlaneFromCloud.h"

#include <gtest/gtest.h>

#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/ApproxPlaneFromRange.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Approximation {
namespace {

using Data::Cloud::CloudRange;
using ExitCode = ApproxPlaneFromCloud::ExitCode;

PointCloud CloudOf(const std::vector<GPointDouble>& points) {
    PointCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPoint(p);
    return cloud;
}

TEST(ApproxPlaneFromCloud, FindsThePlaneAmongNoise) {
    const GVector3 exact = GVector3(1.0, 2.0, 3.0).Normalized(), x = GVector3(3.0, 0.0, -1.0).Normalized();
    for (const GPointDouble& centre : {GPointDouble(), GPointDouble(5e6, 4e5, 300.0)}) {
        Testing::Random random(1);
        // A draw of 0 gives -1, one of 2147483648 gives 0, and the largest 32-bit draw stays just
        // below 1.
        const auto next = [&] { return 2.0 * double(random()) / 4294967296.0 - 1.0; };
        std::vector<GPointDouble> points;
        for (int i = 0; i < 30'000; ++i) {
            const double u = 2.0 * next(), v = 2.0 * next(), height = 0.01 * next();
            // x lies in the plane, as 3 * 1 + 0 * 2 - 1 * 3 = 0. So u and v spread the points over
            // a square of side 4, and only height leaves it.
            points.push_back(centre + u * x + v * Cross(exact, x) + height * exact);
        }
        const auto [output, exitCode] = ApproxPlaneFromCloud::Compute({CloudOf(points)});
        EXPECT_EQ(exitCode, ExitCode::Success);
        EXPECT_LT(std::abs(Dot(output.Plane.Center - centre, exact)), 2e-4);
        // The length of the cross product is the sine of the angle between the normals, so a
        // normal of either sign passes.
        EXPECT_LT(Cross(output.Plane.Normal, exact).Length(), 2e-4);
    }
}

TEST(ApproxPlaneFromRange, TakesItsPointsOnly) {
    const PointCloud cloud = CloudOf({{9, 9, 9}, {0, 0, 5}, {1, 0, 5}, {0, 3, 5}, {7, 7, 7}});
    // The range ends before index 4. So the points at 9 and 7 stay out, and the centroid is (1/3,
    // 1, 5).
    const CloudRange middle(cloud, 1, 4, Data::Cloud::Component::Coordinate());
    const auto [output, exitCode] = ApproxPlaneFromRange::Compute(ApproxPlaneFromRange::Input{middle});
    EXPECT_EQ(exitCode, ExitCode::Success);
    EXPECT_LT((output.Plane.Normal - GVector3(0, 0, -1)).Length(), 1e-12);
    EXPECT_LT((output.Plane.Center - GPointDouble(1.0 / 3, 1, 5)).Length(), 1e-6);
}

TEST(ApproxPlaneFromCloud, TellsWhatIsMissing) {
    const struct {
        const char* name;
        std::vector<GPointDouble> points;
        ExitCode expected;
    } cases[] = {
        {"no point", {}, ExitCode::NotEnoughPoints},
        {"two points", {{0, 0, 0}, {1, 1, 1}}, ExitCode::NotEnoughPoints},
        {"three in one spot", {{1, 2, 3}, {1, 2, 3}, {1, 2, 3}}, ExitCode::DegeneratePoints},
        {"a line", {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, ExitCode::DegeneratePoints},
    };
    for (const auto& [name, points, expected] : cases) {
        SCOPED_TRACE(name);
        const auto [output, exitCode] = ApproxPlaneFromCloud::Compute({CloudOf(points)});
        EXPECT_EQ(exitCode, expected);
        EXPECT_FALSE(output.Plane.IsInitialized());
    }
}

}  // namespace
}  // namespace kyl::Algo::Approximation
