/*
 * Runs projections onto meshes, lines and planes over collections of difficult inputs. Each result
 * is compared with a distance measured in another way or with a property it must have. Succeeds
 * takes the outcome and the names of special cases, and its answer decides whether the result is
 * checked further.
 */
#include <gtest/gtest.h>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/ProjectMultilineOnPlane.h"
#include "kyl/data/line/ProjectPointOnClosestMultiline.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Projection {
namespace {

using namespace Testing;

TEST(HardMeshes, ProjectPointOnMesh) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        for (const GPointDouble& p : Grid(5, 5, 3, 0.5, c.At(-0.5, -0.5, -0.5))) {
            const auto [foot, code] = ProjectPointOnMesh::Compute({mesh, p});
            if (c.Succeeds(code == ProjectPointOnMesh::ExitCode::Success, {"empty"})) {
                // Some other point of the mesh would be too far away, so this shows that the foot
                // is the nearest one.
                ASSERT_NEAR((foot.ProjectedPoint - p).Length(), FarthestFrom(mesh, {p}), 1e-8);
            }
            const auto [hit, hitCode] = ProjectPointOnMesh::Compute({mesh, p, GVector3::ZDir});
            // A vertical line may miss the mesh, so a failure is accepted. A hit must lie on the
            // mesh and on that line; bounding the sum of both deviations bounds each of them.
            if (hitCode == ProjectPointOnMesh::ExitCode::Success) {
                ASSERT_LT(
                    FarthestFrom(mesh, {hit.ProjectedPoint}) + Cross(hit.ProjectedPoint - p, GVector3::ZDir).Length(),
                    1e-5);
            }
        }
    });
}

TEST(HardLines, ProjectPointOnMultiline) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const GPointDouble p = c.At(-0.3, -0.9, 0.1);
        const auto [foot, code] = ProjectPointOnMultiline::Compute({p, line});
        // Giving the same line twice makes a tie, which must not change the foot. This comes
        // before the check for success, so it also covers lines that yield no foot.
        EXPECT_EQ(ProjectPointOnClosestMultiline::Compute({p, {line, line}}).Output.ProjectedPoint,
                  foot.ProjectedPoint);
        if (!c.Succeeds(code == ProjectPointOnMultiline::ExitCode::Success, {"empty"})) return;
        EXPECT_NEAR((foot.ProjectedPoint - p).Length(), Polylines::DistanceTo(line, p), 1e-8 * c.size);
        EXPECT_TRUE(IsFinite(ProjectPointOnMultiline::Compute({p, line, GVector3::ZDir}).Output.ProjectedPoint));
    });
}

TEST(HardLines, ProjectMultilineOnPlane) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const Data::Feature::FPlane plane(c.At(0, 0, 1), GVector3::ZDir);
        ProjectMultilineOnPlane::InOut inOut{line};
        if (!c.Succeeds(ProjectMultilineOnPlane::Compute({plane}, inOut) == ProjectMultilineOnPlane::ExitCode::Success,
                        {"not finite"}))
            return;
        // The projection changes the line in place, so the checks read the line itself.
        EXPECT_EQ(line.IsEmpty(), c.Is({"empty"}));
        for (const GPointDouble& p : line) EXPECT_NEAR(p.z, c.At(0, 0, 1).z, 1e-9 * c.size);
    });
}

}  // namespace
}  // namespace kyl::Algo::Projection
