#include "kyl/data/line/MergeMultilines.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>

#include "kyl/data/line/ChainMultilines.h"
#include "kyl/testing/LineTexts.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Fusion {
namespace {

using Testing::LinesFrom;
using Testing::TextOf;

TEST(MergeMultilines, JoinsEndsThatMeet) {
    const struct {
        const char *Name, *Lines, *Expected;
    } cases[] = {
        {"end to start", "0 1 | 1.05 2 3", "0 1 2 3"},
        {"end to end", "0 1 | 3 2 1.05", "0 1 2 3"},
        {"at the start", "1 2 | 0 1 | 0 -1", "-1 0 1 2"},
        {"apart", "0 1 | 1.2 2", "0 1 | 1.2 2"},
        {"a ring of three", "0 1 | 0,1 0 | 1 0,1", "0 1 0,1 0"},
        {"its own ends meet", "0 1 1,1 0.08", "0.04 1 1,1 0.04"},
        {"a ring stays apart", "0 -1 | 0 1 1,1 0", "0 1 1,1 0 | 0 -1"},
        {"a fork", "0 1 | 1 2 | 1 1,1", "0 1 2 | 1 1,1"},
        {"a segment that runs back", "0 1 | 1 0 | 1 2", "0 1 2"},
        {"on through the start", "0 1 1,1 | 1,1 0 -1", "0 1 1,1 0 | 0 -1"},
        {"too small", "5 | 0 0.05 | 2 2.03 2.06", ""},
        {"small pieces of a long one", "0 0.06 | 0.06 0.12 | 0.12 0.18 | 0.18 0.24", "0 0.12 0.24"},
    };
    for (const auto& c : cases) {
        const std::vector<Multiline> lines = LinesFrom(c.Lines);
        const auto [output, code] = MergeMultilines::Compute({lines, 0.1});
        EXPECT_EQ(code, MergeMultilines::ExitCode::Success) << c.Name;
        EXPECT_EQ(TextOf(output.Multilines), c.Expected) << c.Name;
        EXPECT_EQ(TextOf(lines), c.Lines) << c.Name;
    }
    EXPECT_EQ(MergeMultilines::Compute({{}, 0.0}).ExitCode, MergeMultilines::ExitCode::EmptyInput);
    EXPECT_EQ(MergeMultilines::Compute({LinesFrom("0 1"), 0.0}).ExitCode,
              MergeMultilines::ExitCode::InvalidMaxDistanceToMerge);
}

TEST(MergeMultilines, TellsWhereThePolylinesWent) {
    std::vector<Multiline> lines = LinesFrom("0 1 | 0,5 90,5 | 1 2 | 2,4");
    lines.emplace_back();
    EXPECT_EQ(MergeMultilines::Compute({lines, 0.1, true}).Output.UsedMultilinesIndex,
              (std::vector<std::uint32_t>{0, 1, 0, 1}));
    EXPECT_TRUE(MergeMultilines::Compute({lines, 0.1, false}).Output.UsedMultilinesIndex.empty());
    EXPECT_TRUE(MergeMultilines::Compute({LinesFrom("7"), 0.1, true}).Output.UsedMultilinesIndex.empty());
}

// Each segment covers a share of the way to the next one.
std::vector<Multiline> ShuffledCircle(unsigned count, double share) {
    const auto at = [count](double k) {
        const double angle = 2.0 * std::numbers::pi * k / count;
        return GPointDouble(4e6 + 100.0 * std::cos(angle), 5e6 + 100.0 * std::sin(angle), 0.0);
    };
    Testing::Random random(1);
    std::vector<Multiline> lines;
    for (unsigned k = 0; k < count; ++k) {
        lines.push_back({at(k), at(k + share)});
        if (random() % 2) lines.back().Reverse();
    }
    std::shuffle(lines.begin(), lines.end(), random);
    return lines;
}

TEST(MergeMultilines, LooseSegmentsBecomeARing) {
    constexpr unsigned Count = 20'000;
    const auto merged = MergeMultilines::Compute({ShuffledCircle(Count, 0.9999), 1e-5, true}).Output;
    const auto chained = ChainMultilines::Compute({ShuffledCircle(Count, 0.7), 1e-5, {}, true}).Output;
    EXPECT_EQ(merged.UsedMultilinesIndex, std::vector<std::uint32_t>(Count, 0));
    for (const auto& [rings, corners] : {std::pair(merged.Multilines, Count), {chained.Multilines, 2 * Count}}) {
        ASSERT_EQ(rings.size(), 1u);
        EXPECT_TRUE(rings[0].IsClosed());
        EXPECT_EQ(rings[0].GetPointCount(), corners + 1);
        EXPECT_NEAR(rings[0].GetLength(), 200.0 * std::numbers::pi, 1e-4);
    }
}

}  // namespace
}  // namespace kyl::Algo::Fusion
