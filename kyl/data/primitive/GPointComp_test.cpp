#include "kyl/data/primitive/GPointComp.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/math/Matrix3x4.h"
#include "kyl/selection/GCompSel.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Primitive {
namespace {

TEST(GPointComp, CopiesAndMoves) {
    GPointComp point({1.0, 0.0, 0.0});
    point.Normal = {1.0, 0.0, 0.0};
    point.Direction = {0.0, 1.0, 0.0};
    point.m_pBestFitData = &point;
    point += GVector3(0.0, 0.0, 5.0);
    Matrix3x3 quarter;
    quarter.InitRotOz(std::acos(0.0));
    GPointComp turned = point;
    EXPECT_TRUE(turned *= Matrix3x4(quarter, GVector3(10.0, 0.0, 0.0)));

    EXPECT_EQ(turned.m_pBestFitData, nullptr);
    EXPECT_EQ(turned.GetCompType(), GComp::GCompType::Point);
    EXPECT_LT((turned - GPointDouble(GVector3(10.0, 0.0, 5.0) + quarter * GVector3(1.0, 0.0, 0.0))).Length(), 1e-12);
    EXPECT_LT((turned.Normal - quarter * point.Normal).Length(), 1e-12);
    EXPECT_LT((turned.Direction - quarter * point.Direction).Length(), 1e-12);
}

TEST(GPointComp, ReachOfAPick) {
    const GVector3 ray(0.0, 0.0, 1.0);
    const GPointDouble near(0.3, 0.0, 1.0), far(0.3, 0.0, 10.0), behind(0.0, 0.0, -1.0);
    using Pick = Selection::GCompSel;
    const struct {
        const char* Name;
        Pick Request;
        int Near, Far, Behind;
    } cases[] = {
        {"distance from a point", Pick({0, 0, 0}, 0.0, 0, nullptr), 1, 1, 1},
        {"cylinder around the ray", Pick({0, 0, 0}, &ray, 0.2, 0, nullptr, nullptr), 0, 0, 1},
        {"wider cylinder", Pick({0, 0, 0}, &ray, 0.4, 0, nullptr, nullptr), 1, 1, 1},
        {"cone from the eye", Pick({0, 0, 0}, &ray, 0.2, 0, &ray, nullptr), 0, 1, 0},
        {"closest to the ray", Pick({0, 0, 0}, &ray, 0.0, Pick::ClosestToRay, nullptr, nullptr), 1, 1, 1},
        {"closest to the ray from the eye", Pick({0, 0, 0}, &ray, 0.0, Pick::ClosestToRay, &ray, nullptr), 1, 1, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        const auto isHit = [&](const GPointDouble& p) {
            return Selection::GPointComp_IsSelected(GComp::GCompType::Point, p, c.Request);
        };
        EXPECT_EQ(isHit(near), c.Near);
        EXPECT_EQ(isHit(far), c.Far);
        EXPECT_EQ(isHit(behind), c.Behind);
    }
}

TEST(GPointComp, APickRecordsThePoint) {
    GPointComp point({1.0, 2.0, 3.0});
    Selection::GCompSel pick({0, 0, 0}, 0.0, 0, nullptr);
    pick.m_SelMask = ~std::uint32_t(Selection::SelMask::Points);
    EXPECT_EQ(point.IsSelected(pick), 0);
    pick.m_SelMask = Selection::SelMask::Points;
    EXPECT_EQ(point.IsSelected(pick), 1);
    EXPECT_EQ(pick.m_SelComp, &point);
    EXPECT_EQ(pick.m_SelPointRef, &point);
    EXPECT_EQ(pick.m_SelIndex, 0);
    EXPECT_EQ(pick.m_ProjPoint->z, 3.0);
    EXPECT_EQ(point.IsSelected(pick), 0);  // no better than itself
}

// The rays through a parallelogram, against the point where the ray through p meets its plane.
TEST(GPointComp, VolumeOfARectangle) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> any(-1.0, 1.0);
    const auto vector = [&] { return GVector3{any(random), any(random), any(random)}; };
    int inside = 0;
    for (int i = 0; i < 20'000; ++i) {
        const GPointDouble q0(vector());
        const GVector3 e1 = 0.5 * vector(), side = vector();
        const GVector3 normal = Cross(e1, side), e2 = 0.5 * Cross(normal, e1).Normalized();
        const GPointDouble q1 = q0 + e1, q2 = q1 + e2;
        // The eye is far enough for a field of view below a right angle.
        const GPointDouble eye = q0 + 0.5 * (e1 + e2) + 2.0 * normal.Normalized();
        const double u = any(random), v = any(random), reach = 3.0 * any(random);
        const GPointDouble p = eye + (q0 + u * e1 + v * e2 - eye) * reach;

        const double depth = Dot(p - eye, normal) / Dot(q0 - eye, normal);
        const GVector3 foot = eye + (p - eye) / depth - q0, flat = p - q0;
        const auto isWithin = [&](const GVector3& v) {
            const double a = Dot(v, e1) / e1.SquareLength(), b = Dot(v, e2) / e2.SquareLength();
            return a >= 0.0 && a <= 1.0 && b >= 0.0 && b <= 1.0;
        };
        EXPECT_EQ(GPointComp::IsInVolume(p, q0, q1, q2, nullptr), isWithin(flat));
        EXPECT_EQ(GPointComp::IsInVolume(p, q0, q1, q2, &eye), depth > 0.0 && isWithin(foot));
        inside += depth > 0.0 && isWithin(foot);
    }
    EXPECT_GT(inside, 1000);
}

TEST(GPointComp, LiesInAWideRectangleUpToItsLastCorner) {
    const GPointDouble eye, first(-2, -2, 1), second(2, -2, 1), third(2, 2, 1);
    EXPECT_TRUE(GPointComp::IsInVolume({1.9, 1.9, 1}, first, second, third, &eye));
    EXPECT_FALSE(GPointComp::IsInVolume({1.9, 1.9, -1}, first, second, third, &eye));
}

}  // namespace
}  // namespace kyl::Data::Primitive
