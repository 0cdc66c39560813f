/*
 * Runs Compute on small polylines whose means can be worked out by hand, and then on hard ones.
 * The table gives each case its lines, point count, expected code and expected median. The second
 * test hands in the same line twice, so the median has to follow that line.
 */
#include "kyl/algo/approximation/MedianLineBetweenMultilines.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Testing;
using Code = MedianLineBetweenMultilines::ExitCode;

TEST(MedianLineBetweenMultilines, AveragesAtEqualFractions) {
    const Multiline straight{{0, 0, 0}, {8, 0, 0}}, halved{{0, 2, 0}, {2, 2, 0}, {4, 2, 0}};
    const Multiline bent{{0, 4, 0}, {1, 4, 0}, {1, 7, 0}}, back{{8, 2, 0}, {0, 2, 0}};
    // Its inner vertex lies 0.000005 past the middle and should merge with that of halved; their
    // mean, x = 3.0000025, is within the 1e-5 allowed below.
    const Multiline nearlyHalved{{0, 0, 0}, {4.000005, 0, 0}, {8, 0, 0}};
    // In the first case bent has its corner at 1/4 of its length and halved its vertex at 1/2. At
    // 1/4, (1, 4, 0) and (1, 2, 0) give (1, 3, 0); at 1/2, (1, 5, 0) and (2, 2, 0) give (1.5, 3.5,
    // 0).
    const struct {
        const char* name;
        std::vector<Multiline> lines;
        std::uint32_t count;
        Code code;
        std::vector<GPointDouble> median = {};
    } cases[] = {
        {"at all vertices", {halved, bent}, 0, Code::Success, {{0, 3, 0}, {1, 3, 0}, {1.5, 3.5, 0}, {2.5, 4.5, 0}}},
        {"vertices at one fraction", {halved, nearlyHalved}, 0, Code::Success, {{0, 1, 0}, {3, 1, 0}, {6, 1, 0}}},
        {"evenly", {straight, halved, bent}, 3, Code::Success, {{0, 2, 0}, {7 / 3.0, 7 / 3.0, 0}, {13 / 3.0, 3, 0}}},
        {"only the ends", {straight, bent}, 2, Code::Success, {{0, 2, 0}, {4.5, 3.5, 0}}},
        {"single segments", {straight, straight}, 10, Code::Success, {{0, 0, 0}, {8, 0, 0}}},
        {"opposite ways", {straight, back}, 0, Code::Success, {{4, 1, 0}}},
        {"one polyline", {straight}, 0, Code::NotEnoughMultilines},
        {"one point", {straight, Multiline{GPointDouble(1, 1, 1)}}, 1, Code::NotEnoughPoints},
        {"a count of one", {straight, bent}, 1, Code::InvalidPointCount},
        {"a count below zero", {straight, bent}, -1u, Code::InvalidPointCount},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto [output, code] = MedianLineBetweenMultilines::Compute({c.lines, c.count});
        EXPECT_EQ(code, c.code);
        // Stops the test on a wrong count, since the loop would read past the end of a shorter
        // median.
        ASSERT_EQ(output.MedianLine.GetPointCount(), c.median.size());
        for (unsigned i = 0; i < c.median.size(); ++i) ExpectNear(output.MedianLine[i], c.median[i], 1e-5);
    }
}

TEST(MedianLineBetweenMultilines, StandsHardInput) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const std::vector<Multiline> lines{line, line};
        for (const std::uint32_t count : {0u, 7u}) {
            const auto [output, code] = MedianLineBetweenMultilines::Compute({lines, count});
            if (!c.Succeeds(code == Code::Success, {"empty", "one point", "all equal", "not finite"})) continue;
            EXPECT_TRUE(IsFinite(output.MedianLine.Convert()));
            // Seven even points may cut corners and shorten the line, so the length is compared
            // only when all vertices are used.
            if (count == 0) {
                EXPECT_NEAR(output.MedianLine.GetLength() / line.GetLength(), 1.0, 1e-3);
            }
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Approximation
