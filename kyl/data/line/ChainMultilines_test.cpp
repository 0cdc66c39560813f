#include "kyl/data/line/ChainMultilines.h"

#include <gtest/gtest.h>

#include "kyl/testing/LineTexts.h"

namespace kyl::Algo::Fusion {
namespace {

using Testing::LinesFrom;
using Testing::TextOf;

TEST(ChainMultilines, BridgesTheShortestGaps) {
    const struct {
        const char *Name, *Lines;
        std::optional<double> Limit;
        bool Closes;
        const char* Expected;
    } cases[] = {
        {"in line", "0 1 | 6 5 | 2 3", {}, false, "6 5 3 2 1 0"},
        {"one gap is too long", "0 1 | 6 5 | 2 3", 1.5, false, "3 2 1 0 | 6 5"},
        {"a gap of just that length", "0 1 | 3 4", 2.0, false, "4 3 1 0"},
        {"ends that touch", "0 1 | 1 2", 0.5, false, "0 1 2"},
        {"one, left open", "0 1 1,1 0,0.5", {}, false, "0 1 1,1 0,0.5"},
        {"one, closed", "0 1 1,1 0,0.5", {}, true, "0 1 1,1 0,0.5 0"},
        {"one, too wide to close", "0 1 1,1 0,0.5", 0.4, true, "0 1 1,1 0,0.5"},
        {"two, left open", "0 5 | 0,1 5,2", {}, false, "5,2 0,1 0 5"},
        {"two, closed", "0 5 | 0,1 5,2", {}, true, "0 5 5,2 0,1 0"},
        {"each closed for itself", "0 5 0,1 | 20 25 20,1", 1.0, true, "0 5 0,1 0 | 20 25 20,1 20"},
        {"nothing is left", "0 | 1", {}, true, ""},
    };
    for (const auto& c : cases) {
        const auto [output, code] = ChainMultilines::Compute({LinesFrom(c.Lines), 1e-5, c.Limit, c.Closes});
        EXPECT_EQ(code, ChainMultilines::ExitCode::Success) << c.Name;
        EXPECT_EQ(TextOf(output.Multilines), c.Expected) << c.Name;
    }
}

TEST(ChainMultilines, RefusesUnfitInput) {
    using enum ChainMultilines::ExitCode;
    EXPECT_EQ(ChainMultilines::Compute({{}, 0.0, 0.0}).ExitCode, EmptyInput);
    EXPECT_EQ(ChainMultilines::Compute({LinesFrom("0 1"), 0.0, 0.0}).ExitCode, InvalidMaxDistanceToMerge);
    EXPECT_EQ(ChainMultilines::Compute({LinesFrom("0 1"), 1.0, 0.0}).ExitCode, InvalidMaxSegmentLength);
}

}  // namespace
}  // namespace kyl::Algo::Fusion
