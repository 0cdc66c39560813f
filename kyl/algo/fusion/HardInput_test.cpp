/*
 * Runs the merging and chaining of lines, and the removal of duplicated vertices from meshes, on
 * the difficult inputs that the shared trial helpers supply. Besides the exit codes, the tests
 * compare what must survive: the total length of the lines and the corners of the mesh.
 */
#include <gtest/gtest.h>

#include "kyl/data/line/ChainMultilines.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/data/surface/repair/RemoveDuplicatedVertex.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::Fusion {
namespace {

using namespace Testing;

TEST(HardLines, MergeAndChain) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const Multiline other{c.At(5, 5, 5), c.At(5, 5, 7)};
        const std::vector<Multiline> lines{line, other};
        const auto [merged, mergeCode] =
            MergeMultilines::Compute({.Multilines = lines, .FillUsedMultilinesIndex = true});
        c.Succeeds(mergeCode == MergeMultilines::ExitCode::Success);
        const auto [chained, chainCode] = ChainMultilines::Compute({lines});
        c.Succeeds(chainCode == ChainMultilines::ExitCode::Success);
        // Lengths that are no numbers would fail every comparison below, so such input is only
        // tested for its exit codes.
        if (c.Is({"not finite"})) return;

        double length = 0.0;
        for (const Multiline& one : merged.Multilines) length += one.GetLength();
        // The tolerance is relative, so that it suits tiny and huge lines alike.
        EXPECT_NEAR(length, line.GetLength() + other.GetLength(), 1e-9 * length);
        ASSERT_EQ(chained.Multilines.size(), 1u);
        // Chaining makes a single line of both, and bridging a gap between them can only add
        // length.
        EXPECT_GE(chained.Multilines[0].GetLength(), length);
    });
}

TEST(HardMeshes, RemoveDuplicatedVertex) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto corners = CornersOf(mesh);
        RemoveDuplicatedVertex::InOut inOut{mesh};
        c.Succeeds(RemoveDuplicatedVertex::Compute({2.0}, inOut) == RemoveDuplicatedVertex::ExitCode::Success,
                   {"empty"});
        EXPECT_EQ(CornersOf(mesh), corners);
    });
}

}  // namespace
}  // namespace kyl::Algo::Fusion
