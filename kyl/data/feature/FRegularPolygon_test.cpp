#include "kyl/data/feature/FRegularPolygon.h"

#include <gtest/gtest.h>

#include "kyl/math/Matrix3x4.h"

namespace kyl::Data::Feature {
namespace {

using namespace Math::Algebra;

TEST(FRegularPolygon, IsSizedByItsInscribedCircle) {
    FRegularPolygon hexagon({}, {0, 0, 1}, {1, 0, 0}, 6, 2.0);
    EXPECT_DOUBLE_EQ(hexagon.GetPerimeter(), 6.928203230275509);
    GPointDouble low, high;
    hexagon.GetBoundingBox(low, high);
    EXPECT_EQ(low, GPointDouble(-1, -1, 0));
    EXPECT_EQ(high, GPointDouble(1, 1, 0));
    EXPECT_EQ(hexagon.GetClosestVertex({5, 0, 0}), GPointDouble(1, 1, 0));

    hexagon *= Matrix3x4(Matrix3x3(2, 0, 0, 0, 3, 0, 0, 0, 1));
    EXPECT_EQ(hexagon.GetFirstDimension(), 3.0);
}

}  // namespace
}  // namespace kyl::Data::Feature
