#include <gtest/gtest.h>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/algo/approximation/PolynomialSmoothing.h"
#include "kyl/data/cloud/fit/ApproxPlaneFromCloud.h"
#include "kyl/data/cloud/fit/BestLineFromCloud.h"
#include "kyl/data/cloud/fit/FitLineToCloud.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/selection/point/SelPrcNormalComputation.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxBaseMultiPointCursor.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Testing;

TEST(HardClouds, ApproxPlaneFromCloud) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto [output, code] = ApproxPlaneFromCloud::Compute({cloud});
        if (code != ApproxPlaneFromCloud::ExitCode::Success) {
            EXPECT_TRUE(c.Is({"empty", "one point", "all equal", "on a line", "not finite", "one at 1e13"}));
            return;
        }
        EXPECT_FALSE(c.Is({"empty", "one point", "all equal", "on a line"}));
        EXPECT_TRUE(IsFinite(output.Plane.Center));
        EXPECT_NEAR(output.Plane.Normal.Length(), 1.0, 1e-9);
    });
}

TEST(HardClouds, Lines) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto [fit, code] = FitLineToCloud::Compute({&cloud, true, true});
        if (c.Succeeds(code == FitLineToCloud::ExitCode::Success, {"empty", "one point", "all equal", "not finite"})) {
            EXPECT_TRUE(IsFinite(fit.Extremities.Convert()));
            EXPECT_LT(*fit.RMSDistance, (c.Is({"on a line"}) ? 1e-6 : 1.0) * c.size);
        }
        const auto [best, bestCode] = BestLineFromCloud::Compute({&cloud, true, true, {}, {}, 5, true, true});
        if (c.Succeeds(bestCode == BestLineFromCloud::ExitCode::Success, {"empty", "one point", "all equal"})) {
            EXPECT_LT(best.RMSDistance, c.size);
            EXPECT_EQ(best.KeptPoints.GetPointCount() + 5, cloud.GetPointCount());
        }
    });
}

TEST(HardClouds, PolynomialSmoothing) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto* const octree = cloud.Convert().GetOctree(true);
        if (!octree) return;
        for (Partition::Octree3D::VoxBaseMultiPointCursor at(octree, true, nullptr, nullptr, false); !at.IsAtEnd();
             at.Next()) {
            const PointInfo& point = at.GetCurrent();
            const GPointDouble p = point.Subset->GetMatrix() * GPointDouble(*point.Point);
            Partition::Selection::SelPrcNormalComputation neighbours(0.3 * c.size, p, 100, nullptr);
            GVector3 normal;
            const GPointDouble smooth = PolynomialSmoothing::ComputePointOnSurface(neighbours, point, normal, *octree);
            ASSERT_TRUE(!IsFinite(p) || (smooth - p).Length() < (c.Is({"exact grid"}) ? 0.85 : 0.02) * c.size);
        }
    });
}

TEST(HardClouds, MatrixFit) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto sources = Clouds::PointsOf(cloud);
        Matrix3x4 motion;
        motion.InitRot(c.At(1, 0, 0), GVector3(1, 2, 3), 0.5, 0);
        std::vector<GPointDouble> targets;
        for (const GPointDouble& p : sources) targets.push_back(motion * p);
        for (const int mode : {MatrixFit::Rigid, MatrixFit::Similar, MatrixFit::Linear}) {
            Matrix3x4 found;
            const int result =
                MatrixFit::InitBestAlign(found, targets, sources, mode, MatrixFit::AllFreedoms, nullptr, nullptr);
            if (!c.Succeeds(result == 0, {"empty", "not finite"})) continue;
            const double tolerance = c.Is({"one at 1e13"}) ? 3.0 : 1e-5 * c.size;  // the stray tells one axis only
            EXPECT_LT((found * sources[0] - targets[0]).Length(), tolerance) << mode;
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Approximation
