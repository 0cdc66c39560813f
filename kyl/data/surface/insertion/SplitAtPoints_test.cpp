#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;

// Left beside its vertex, a point would get a second one there from whoever follows the line.
TEST(SplitAtPoints, PointsMoveOntoTheirVertices) {
    Mesh mesh = Shapes::Sheet(1, 1);
    constexpr double Off = 4e-6;  // less than the accuracy
    std::vector<Line::Multiline> lines{{{0.3, 0.3 + Off, 0}, {0.6, 0.6 - Off, Off}, {0.8, 0.4, Off}, {1, 1 - Off, 0}},
                                       {{0.3 + Off, 0.3, 0}, {2, 2, 0}}};
    SplitAtPoints(mesh, lines);
    ExpectSound(mesh);
    EXPECT_EQ(mesh.GetVertexCount(), 7u);
    for (const GPointDouble& p : {lines[0][0], lines[0][1], lines[0][2], lines[0][3], lines[1][0]})
        EXPECT_TRUE(std::ranges::any_of(mesh.GetVertices(), [&](const auto* v) { return v->Position == p; })) << p.x;
    EXPECT_EQ(lines[0][0], lines[1][0]);
    EXPECT_EQ(lines[1][1], GPointDouble(2, 2, 0));
}

}  // namespace
}  // namespace kyl::Data::Surface
