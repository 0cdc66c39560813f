#include "kyl/data/line/ExtractMultilineClosestVertex.h"

#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::Extraction {
namespace {

using Code = ExtractMultilineClosestVertex::ExitCode;

TEST(ExtractMultilineClosestVertex, Cases) {
    const Multiline line{{1, 0, 5}, {3, 0, 1}, {2, 0, 3}, {0.5, 0, 9}, {1, 0, 5}};
    const GPointDouble origin, nowhere(NAN, 0, 0);
    const GVector3 up(0, 0, 2);
    const struct {
        const char* Name;
        ExtractMultilineClosestVertex::Input Input;
        Code Expected;
        std::uint32_t Index;
        double SquaredDistance;
    } cases[] = {
        {"to the point", {line, origin}, Code::Success, 1, 10},
        {"the first of equals", {line, line[0], {}, 0.0}, Code::Success, 0, 0},
        {"to the axis", {line, origin, up}, Code::Success, 3, 0.25},
        {"the first along it", {line, origin, up, 2.5}, Code::Success, 2, 4},
        {"the last along it", {line, origin, -up, 2.5}, Code::Success, 3, 0.25},
        {"none in reach", {line, origin, up, 0.1}, Code::NoVertex, ~0u, 0},
        {"no reach", {line, origin, up, 0.0}, Code::NullAperture, ~0u, 0},
        {"no polyline", {{}, nowhere}, Code::EmptyMultiline, ~0u, 0},
        {"no point", {line, nowhere}, Code::InvalidBasePoint, ~0u, 0},
    };
    for (const auto& c : cases) {
        const auto [output, code] = ExtractMultilineClosestVertex::Compute(c.Input);
        EXPECT_EQ(code, c.Expected) << c.Name;
        EXPECT_EQ(output.VertexIndex, c.Index) << c.Name;
        if (code == Code::Success) {
            EXPECT_DOUBLE_EQ(output.SquaredDistance, c.SquaredDistance) << c.Name;
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Extraction
