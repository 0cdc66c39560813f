/*
 * Runs computations on the shared set of hard polylines and checks both when they succeed and what
 * they return.
 */
#include <gtest/gtest.h>

#include "kyl/data/line/MultilineArea.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Analysis {
namespace {

using namespace Testing;

TEST(HardLines, MultilineArea) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        for (const bool split : {false, true}) {
            const auto [output, code] = MultilineArea::Compute({line, GVector3::ZDir, split});
            EXPECT_EQ(code == MultilineArea::ExitCode::Success, line.IsClosed() && !c.Is({"not finite"}));
            if (code != MultilineArea::ExitCode::Success) continue;
            // The signed area must be the same with and without the split. The tolerance grows as
            // areas do: 1e-4 for a size of 10.
            EXPECT_NEAR(output.PositiveArea - output.NegativeArea, Polylines::AreaFromAbove(line),
                        1e-6 * c.size * c.size);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Analysis
