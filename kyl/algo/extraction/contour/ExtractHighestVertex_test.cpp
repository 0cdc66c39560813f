/*
 * Runs the highest-vertex searches for polylines and meshes on small shapes with known answers,
 * then on the shared hard inputs. Height is measured along a given direction, and the result is a
 * vertex index with an exit code. The first two tests pin down which index wins, the last two
 * which code comes back.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/extraction/contour/ExtractMeshHighestVertex.h"
#include "kyl/algo/extraction/contour/ExtractMultilineHighestVertex.h"
#include "kyl/testing/HardInput.h"

namespace kyl::Algo::Extraction {
namespace {

TEST(HighestVertex, IsTheFirstOfTheHighest) {
    const std::vector<GPointDouble> points{{0, 0, 1}, {1, 0, 3}, {1, 1, 3}, {0, 1, -2}};
    const Multiline line(points);
    const Mesh mesh(points, {0, 1, 2, 0, 2, 3});
    // Along {0, 0, 2} the heights are 2, 6, 6 and -4, so vertices 1 and 2 tie and the lower index
    // wins. The length of {0, 1e-300, 0} would underflow to zero when squared, yet it must still
    // count as a direction.
    const std::pair<GVector3, unsigned> cases[] = {{{0, 0, 2}, 1}, {{0, 0, -1}, 3}, {{0, 1e-300, 0}, 2}};
    for (const auto& [direction, expected] : cases) {
        const auto [onLine, lineCode] = ExtractMultilineHighestVertex::Compute({line, direction});
        const auto [onMesh, meshCode] = ExtractMeshHighestVertex::Compute({mesh, direction});
        EXPECT_EQ(onLine.VertexIndex, expected);
        EXPECT_EQ(onMesh.VertexIndex, expected);
    }
}

TEST(HighestVertex, IsNoneOfADeletedPart) {
    Mesh mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 1}, {5, 0, 9}, {6, 0, 9}, {5, 1, 9}}, {0, 1, 2, 3, 4, 5});
    ASSERT_EQ(ExtractMeshHighestVertex::Compute({mesh, {0, 0, 1}}).Output.VertexIndex, 3u);
    // Triangle 1 holds vertices 3 to 5, all at height 9. Without it the highest is vertex 2, at
    // height 1.
    mesh.DeleteTriangles({1});
    EXPECT_EQ(ExtractMeshHighestVertex::Compute({mesh, {0, 0, 1}}).Output.VertexIndex, 2u);
}

TEST(HighestVertex, OfPolylinesHasItsExitCodes) {
    using enum ExtractMultilineHighestVertex::ExitCode;
    const auto codeOf = [](const Multiline& line, const GVector3& direction) {
        const auto [output, code] = ExtractMultilineHighestVertex::Compute({line, direction});
        return code;
    };
    for (const auto& [name, line] : Testing::HardInput::Lines()) {
        EXPECT_EQ(codeOf(line, {1, 2, 3}), line.IsEmpty() ? EmptyMultiline : Success) << name;
        // Emptiness takes precedence over a bad direction.
        EXPECT_EQ(codeOf(line, {}), line.IsEmpty() ? EmptyMultiline : InvalidDirection) << name;
    }
    // The line has a vertex, but one this low counts as not found, which differs from an empty
    // line.
    EXPECT_EQ(codeOf({{0, 0, -1e101}}, {0, 0, 1}), VertexNotFound);
}

TEST(HighestVertex, OfMeshesHasItsExitCodes) {
    using enum ExtractMeshHighestVertex::ExitCode;
    for (const auto& [name, mesh] : Testing::HardInput::Meshes()) {
        const auto [found, code] = ExtractMeshHighestVertex::Compute({mesh, {1, 2, 3}});
        EXPECT_EQ(code, mesh.IsEmpty() ? EmptyMesh : Success) << name;
        // One NaN component is enough for a refusal.
        const auto [none, refusal] = ExtractMeshHighestVertex::Compute({mesh, {0, NAN, 1}});
        EXPECT_EQ(refusal, mesh.IsEmpty() ? EmptyMesh : InvalidDirection) << name;
        EXPECT_EQ(none.VertexIndex, 0xFFFFFFFF);
    }
}

}  // namespace
}  // namespace kyl::Algo::Extraction
