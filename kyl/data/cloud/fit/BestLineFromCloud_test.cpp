/*
 * Checks the plain line fit on small clouds that can be worked out by hand, and then the fit with
 * removal on a long noisy row with outliers. The plain fit comes first because the other one is
 * built on it. The long row lies far from the origin, and its values are read back from the
 * coloured clouds and compared with distances computed afresh. The last test covers outputs that
 * weren't asked for and a cloud too small for the removal.
 */
#include "kyl/data/cloud/fit/BestLineFromCloud.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/fit/FitLineToCloud.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Data::Cloud;

PointCloud CloudOf(const std::vector<GPointDouble>& points) {
    PointCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPoint(p);
    return cloud;
}

TEST(FitLineToCloud, KnownLines) {
    using enum FitLineToCloud::ExitCode;
    const std::vector<GPointDouble> row = {{0, 0, 0}, {5, 0, 0}, {10, 0, 0}};
    const GPointDouble p(0, 5, 0);
    // One Distance serves for both the largest and the RMS deviation, so in each successful case
    // all points are equally far from the line. For two points about (0, 5, 0), the offsets are
    // (1, 10, 0) and (1, -10, 0). The best line through it runs along y, both points are 1 away,
    // and their feet lie at y = 15 and y = -5.
    const struct {
        const char* Name;
        std::vector<GPointDouble> Points;
        std::optional<GPointDouble> Point;
        GVector3 Direction;
        FitLineToCloud::ExitCode Code;
        Multiline Ends = {};
        double Distance = 0.0;
    } cases[] = {
        {"one point", {p}, {}, {}, NotEnoughPoints},
        {"two in one place", {p, p}, {}, {}, Failed},
        {"all at the given point", {p, p, p}, p, {}, Failed},
        {"no number", {{3, 1, 2}, {NAN, 0, 0}, p}, {}, {1, 0, 0}, Failed},
        {"two", {{3, 1, 2}, p}, {}, {}, Success, {{3, 1, 2}, p}},
        {"two about a point", {{1, 15, 0}, {1, -5, 0}}, p, {}, Success, {{0, -5, 0}, {0, 15, 0}}, 1.0},
        {"a row", row, {}, {}, Success, {{0, 0, 0}, {10, 0, 0}}},
        {"across the row", row, {}, {0, 0, 1}, Failed},
        {"beside the row", row, p, {2, 0, 0}, Success, {p, {10, 5, 0}}, 5.0},
        {"through a point",
         {{1, 9, 0}, {-1, 9, 0}, {1, 7, 0}, {-1, 7, 0}},
         p,
         {},
         Success,
         {{0, 7, 0}, {0, 9, 0}},
         1.0},
        {"a square has no best direction",
         {{1, 1, 0}, {-1, 1, 0}, {1, -1, 0}, {-1, -1, 0}},
         {},
         {},
         Success,
         {{-1, 0, 0}, {1, 0, 0}},
         1.0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        const PointCloud cloud = CloudOf(c.Points);
        const auto [fit, code] = FitLineToCloud::Compute({&cloud, true, true, c.Point, c.Direction});
        ASSERT_EQ(code, c.Code);
        // Failing cases leave Ends empty, so this also checks that a failed fit returns no
        // extremities.
        EXPECT_EQ(fit.Extremities, c.Ends);
        if (code != Success) continue;
        // Without a given point, the centre is expected halfway between the ends.
        EXPECT_LT((fit.Line.Center - c.Point.value_or((c.Ends[0] + c.Ends[1]) * 0.5)).Length(), 1e-9);
        EXPECT_NEAR(fit.MaxDistance.value(), c.Distance, 1e-9);
        EXPECT_NEAR(fit.RMSDistance.value(), c.Distance, 1e-9);
    }
}

TEST(BestLineFromCloud, LeavesOutliersOutFarFromTheOrigin) {
    const GPointDouble start(4e5, 5e6, 300);
    const GVector3 along = GVector3(2, -1, 0.5).Normalized();
    Testing::Random random(1);
    std::uniform_real_distribution<double> noise(-0.01, 0.01);
    PointCloud cloud;
    // i % 50 is 0 for 0, 50 and so on up to 1000. These are 21 of the 1001 points, as many as are
    // removed below, which leaves 980.
    for (int i = 0; i <= 1000; ++i) {
        const GVector3 off{noise(random), noise(random), i % 50 == 0 ? 3.0 : noise(random)};  // both ends too
        cloud.AddPoint(start + i * 0.05 * along + off);
    }
    const auto [best, code] = BestLineFromCloud::Compute({&cloud, true, true, {}, {}, 21, true, true});
    ASSERT_EQ(code, BestLineFromCloud::ExitCode::Success);
    EXPECT_LT(Cross(best.Line.Normal, along).Length(), 1e-4);
    // Noise of 0.01 along each axis moves a point by at most 0.0173, so one outlier left among the
    // kept points would show here.
    EXPECT_LT(best.MaxDistance, 0.02);
    // The kept points run from i = 1 to 999 and span only about 998 * 0.05 = 49.9. A length above
    // 50 shows that the segment was extended towards the removed ends.
    EXPECT_GT(best.Extremities.GetLength(), 50.0);
    EXPECT_EQ(best.KeptPoints.GetPointCount(), 980u);
    EXPECT_EQ(best.RemovedPoints.GetPointCount(), 21u);
    using Values = Component::ReadExtraData<Data::ExtraData::CloudIntensityExtraData>;
    for (const PointCloud* part : {&best.KeptPoints, &best.RemovedPoints}) {
        float low = 0.0f, high = 0.0f;
        // Intensities are relative to the range stored with the cloud, so it is needed to turn
        // them back into distances.
        part->Convert().GetGradientRange(low, high);
        for (const auto& [p, value] : CloudRange(*part, Component::Coordinate(), Values())) {
            const double square = Math::Distance::SquareDistPtLine3D(p, best.Extremities[0], best.Extremities[1]);
            EXPECT_NEAR(value.GetValue(low, high), std::sqrt(square), (high - low) / 100.0);
            // The outliers are nearly 3 away from the line and the others less than 0.02, so a
            // square of 1 parts them clearly.
            EXPECT_EQ(square > 1.0, part == &best.RemovedPoints);
        }
    }
}

TEST(BestLineFromCloud, GivesWhatIsAskedFor) {
    const PointCloud cloud = CloudOf({{0, 0, 0}, {1, 0, 0}, {2, 1, 0}});
    const auto [best, code] = BestLineFromCloud::Compute({.Cloud = &cloud, .OutputKeptPoints = true});
    EXPECT_EQ(code, BestLineFromCloud::ExitCode::Success);
    // The line is given in any case, while extremities and removed points stay empty unless asked
    // for.
    EXPECT_TRUE(best.Line.IsInitialized() && best.Extremities.IsEmpty() && best.RemovedPoints.IsEmpty());
    EXPECT_EQ(best.MaxDistance, -1.0);
    EXPECT_EQ(best.KeptPoints.GetPointCount(), 3u);
    EXPECT_EQ(cloud.Convert().GetType(), GCloud::NoValue);  // the values went to the copy
    // Removing 2 of 3 points would leave a single one, which is too few for a line.
    EXPECT_EQ(BestLineFromCloud::Compute({.Cloud = &cloud, .NumberOfPointsToRemove = 2}).ExitCode,
              BestLineFromCloud::ExitCode::NotEnoughPoints);
}

}  // namespace
}  // namespace kyl::Algo::Approximation
