#include "kyl/data/primitive/TriangleIntersection.h"

#include <gtest/gtest.h>

#include "kyl/data/primitive/VertexDistance.h"

namespace kyl::Data::Primitive {
namespace {

TEST(TriangleIntersection, OfMeshTriangles) {
    MeshVertex a(0, 0, 0), b(4, 0, 0), c(0, 4, 0), d(1, 1, -1), e(1, 1, 1), f(1, 9, 0);
    const Triangle flat(&a, &b, &c), upright(&d, &e, &f);
    Math::Algebra::GPointDouble out[2];
    EXPECT_EQ(Math::Intersection::IntTriTri(flat, upright, out), 2);
    EXPECT_EQ(out[0], Math::Algebra::GPointDouble(1, 3, 0));
    EXPECT_EQ(out[1], Math::Algebra::GPointDouble(1, 1, 0));
    EXPECT_EQ(Math::Intersection::IntPlaneTri(upright, a.Position, Math::Algebra::GVector3::ZDir, out), 2);
    EXPECT_EQ(out[0], Math::Algebra::GPointDouble(1, 1, 0));
    EXPECT_EQ(out[1], f.Position);
    EXPECT_EQ(Math::Distance::SquareDistVrtxLine(e, a, b), 2);
}

}  // namespace
}  // namespace kyl::Data::Primitive
