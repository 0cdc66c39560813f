#include "kyl/data/line/ResampleMultiline.h"

#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::Deformation {
namespace {

using ByNumber = ResampleMultilineByNumberOfPoints;
using ByLength = ResampleMultilineBySegmentLength;

void ExpectPoints(const Multiline& line, const Multiline& expected) {
    ASSERT_EQ(line.GetPointCount(), expected.GetPointCount());
    EXPECT_EQ(line.IsClosed(), expected.IsClosed());
    for (unsigned i = 0; i < line.GetPointCount(); ++i) EXPECT_LT((line[i] - expected[i]).Length(), 1e-12) << i;
}

TEST(ResampleMultiline, ByNumberOfPoints) {
    const Multiline hook{{0, 0, 0}, {3, 0, 0}, {3, 3, 0}}, dot{{1, 1, 1}};
    const Multiline square{{0, 0, 0}, {3, 0, 0}, {3, 3, 0}, {0, 3, 0}, {0, 0, 0}};
    const Multiline kite{{0, 0, 0}, {4, 0, 0}, {4, 2, 0}, {0, 2, 0}, {0, 0, 0}};
    const struct {
        const char* Name;
        Multiline Line;
        unsigned Count;
        ByNumber::ExitCode Code;
        Multiline Expected;
    } cases[] = {
        {"ends", hook, 2, {}, {{0, 0, 0}, {3, 3, 0}}},
        {"on the corner", hook, 3, {}, hook},
        {"across the corner", hook, 4, {}, {{0, 0, 0}, {2, 0, 0}, {3, 1, 0}, {3, 3, 0}}},
        {"closed", square, 5, {}, square},
        {"closed, start left out", kite, 4, {}, {{0, 2, 0}, {2, 0, 0}, {4, 2, 0}, {0, 2, 0}}},
        {"one point wanted", hook, 1, ByNumber::ExitCode::InvalidNumberOfPoints, hook},
        {"minus one point wanted", hook, -1u, ByNumber::ExitCode::InvalidNumberOfPoints, hook},
        {"a ring of one point wanted", square, 2, ByNumber::ExitCode::InvalidNumberOfPoints, square},
        {"no length", dot, 1, ByNumber::ExitCode::InvalidMultiline, dot},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        Multiline line = c.Line.Clone();
        const Multiline sharer = line;
        ByNumber::InOut inOut{line};
        EXPECT_EQ(ByNumber::Compute({c.Count}, inOut), c.Code);
        ExpectPoints(sharer, c.Expected);
    }
}

TEST(ResampleMultiline, BySegmentLength) {
    Multiline line{{0, 0, 0}, {1, 0, 0}, {1, 2, 0}, {1, 2, 2.4}}, empty;
    ByLength::InOut inOut{line}, nothing{empty};
    EXPECT_EQ(ByLength::Compute({0.0}, nothing), ByLength::ExitCode::InvalidMultiline);
    EXPECT_EQ(ByLength::Compute({0.0}, inOut), ByLength::ExitCode::InvalidSegmentLength);
    EXPECT_EQ(ByLength::Compute({1.0}, inOut), ByLength::ExitCode::Success);
    ExpectPoints(line, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {1, 2, 0}, {1, 2, 0.8}, {1, 2, 1.6}, {1, 2, 2.4}});

    // By rounding, 2.1 is more than three times 0.7, and so is a piece of it than 0.7.
    Multiline rounded{{0, 0, 0}, {2.1, 0, 0}};
    ByLength::InOut again{rounded};
    for (int call = 0; call < 2; ++call) {
        ByLength::Compute({0.7}, again);
        ExpectPoints(rounded, {{0, 0, 0}, {0.7, 0, 0}, {1.4, 0, 0}, {2.1, 0, 0}});
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation
