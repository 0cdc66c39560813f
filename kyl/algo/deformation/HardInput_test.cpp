/*
 * Runs offsetting, straightening and two kinds of resampling over the hard meshes and lines of the
 * test library. Each test hands a lambda to OnHardMeshes or OnHardLines, which calls it with a
 * shape and its HardCase; c.Succeeds takes the names of the cases where failure is expected, and
 * c.size scales the tolerances for lines. The line algorithms work in place, so what is compared
 * afterwards is cloned or measured before Compute.
 */
#include <gtest/gtest.h>

#include "kyl/algo/deformation/MeshOffset.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MultilineStraightenRightAngle.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;

TEST(HardMeshes, MeshOffset) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        for (const bool withoutCrossings : {false, true}) {
            const auto [output, code] = MeshOffset::Compute({.MeshToBeOffset = mesh,
                                                             .Offset = 0.1,
                                                             .AlongNormals = false,
                                                             .WithoutAutoIntersection = withoutCrossings});
            const bool isDone = code == MeshOffset::ExitCode::Success;
            // Nothing fits into the box, and where sheets meet unlinked, the copies cross each other.
            if (withoutCrossings)
                c.Succeeds(isDone, {"empty", "thin box", "unlinked seams"});
            else
                c.Succeeds(isDone, {"empty"});
            // Checked after a failure too, so a mesh that comes with an error code must be sound
            // as well.
            c.ExpectSound(output.OffsetMesh);
            // The offset of 0.1, with 2% to spare.
            EXPECT_LT(FarthestFrom(mesh, VerticesOf(output.OffsetMesh)), 0.102);
        }
    });
}

TEST(HardLines, StraightenRightAngle) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const Multiline before = line.Clone();
        MultilineStraightenRightAngle::InOut inOut{line};
        MultilineStraightenRightAngle::Compute({0.3}, inOut);
        // Ends this case when the counts differ, as the loop below indexes both lines with i.
        ASSERT_EQ(line.GetPointCount(), before.GetPointCount());
        // Points that weren't finite before are passed over; a finite one that became NaN fails,
        // since no comparison with NaN holds.
        for (unsigned i = 0; i < line.GetPointCount(); ++i)
            EXPECT_TRUE(!IsFinite(before[i]) || (line[i] - before[i]).Length() < c.size) << i;
    });
}

TEST(HardLines, ResampleByNumberOfPoints) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        using Resample = ResampleMultilineByNumberOfPoints;
        const Multiline before = line.Clone();
        Resample::InOut inOut{line};
        if (!c.Succeeds(Resample::Compute({12}, inOut) == Resample::ExitCode::Success,
                        {"empty", "one point", "all equal", "not finite"}))
            return;
        EXPECT_EQ(line.GetPointCount(),
                  c.Is({"doubles back", "closed without area"}) ? 11u : 12u);  // two fall together
        EXPECT_EQ(line.IsClosed(), before.IsClosed());
        for (const GPointDouble& p : line) EXPECT_LT(Polylines::DistanceTo(before, p), 1e-2 * c.size);
    });
}

TEST(HardLines, ResampleBySegmentLength) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        using Resample = ResampleMultilineBySegmentLength;
        if (c.Is({"one at 1e13"})) return;  // that asks for more points than a polyline can count
        const double length = line.GetLength(), step = 0.11 * c.size;
        Resample::InOut inOut{line};
        if (!c.Succeeds(Resample::Compute({step}, inOut) == Resample::ExitCode::Success,
                        {"empty", "one point", "all equal", "not finite"}))
            return;
        // Chords across corners would shorten the line, so its bends have to survive the
        // resampling.
        EXPECT_NEAR(line.GetLength(), length, 1e-6 * c.size);
        // With a size of 10 the step is 1.1, and each segment must stay below 1.1011.
        for (unsigned i = 1; i < line.GetPointCount(); ++i) EXPECT_LT((line[i] - line[i - 1]).Length(), 1.001 * step);
    });
}

}  // namespace
}  // namespace kyl::Algo::Deformation
