/*
 * Splits a sphere pass after pass until no work is left, then checks that edges are short enough
 * and that the mesh is still closed with nearly its old volume. The constraints are set up before
 * the first pass.
 */
#include "kyl/algo/polish/TriangleSplit.h"

#include <gtest/gtest.h>

#include <utility>

#include "kyl/data/line/Multiline.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Polish {
namespace {

TEST(TriangleSplit, SplitsARoundBodyWithoutKeepingSheetsApart) {
    Mesh mesh(Testing::Shapes::Sphere(2));
    const double volume = mesh.ComputeVolume();
    TriangleSplit splitter(/*maximumLength=*/0.2, /*cosineLimit=*/-1.0, /*splitFree=*/false);
    ASSERT_TRUE(splitter.SetupBordersConstraints(mesh, {}));
    bool isAnyLeft = true;
    while (isAnyLeft) {
        isAnyLeft = false;
        splitter.NextIteration();
        // The count is read anew at each step, so triangles added by a split are visited in the
        // same pass.
        for (std::uint32_t i = 0; i < mesh.GetTriangleCount(); ++i) {
            TriangleSplit::SquareLengths lengths;
            isAnyLeft |= splitter.GetEdgesSquareLengths(mesh.GetTriangle(i), lengths);
            const short edge = splitter.GetEdgeToInvestigate(lengths);
            if (edge >= 0) isAnyLeft |= splitter.SplitTriangleEdge(&mesh.GetTriangle(i), edge);
        }
    }
    for (const Triangle* const t : std::as_const(mesh).GetTriangles()) EXPECT_LE(t->LongestEdge(), 0.2);
    EXPECT_TRUE(mesh.IsClosed());
    EXPECT_NEAR(mesh.ComputeVolume(), volume, 0.03 * volume);
}

}  // namespace
}  // namespace kyl::Algo::Polish
