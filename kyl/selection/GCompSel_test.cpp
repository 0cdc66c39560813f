/*
 * Checks how a GCompSel chooses between hits, and which ray it derives from a view or a camera.
 * IsNewSelBetter weighs a candidate against the hit that SetSelComp stored, by type and depth, by
 * closeness to the ray or by plain distance, depending on how the request was built. GetBestSel
 * chooses between two requests that hold their results already.
 */
#include "kyl/selection/GCompSel.h"

#include <gtest/gtest.h>

#include "kyl/graphics/Camera.h"
#include "kyl/graphics/GCompSelClippingPlane.h"

namespace kyl::Selection {
namespace {

using Data::Primitive::GPointComp;
using Type = Data::GComp::GCompType;

// Claims whatever type a row asks for, so the table needs no real curves or surfaces.
struct Typed : GPointComp {
    explicit Typed(Type type) { m_CompType = type; }
};

TEST(GCompSel, BetterHits) {
    const GVector3 ray = GVector3::ZDir;
    // Depth counts along z, and within the aperture of 0.5 the type outranks it: a point 0.4
    // behind a curve still wins, at 0.6 it loses.
    const GCompSel along({0, 0, -10}, &ray, 0.5, 0, nullptr, nullptr);
    // The distance from the z axis comes first: 0.1 beats 0.2 though it lies 5 deeper. At an equal
    // 0.2 the depth decides.
    const GCompSel closest({0, 0, -10}, &ray, 0.0, GCompSel::ClosestToRay, nullptr, nullptr);
    // The offset is weighed against the depth from z = -10: 0.2 / 10 = 0.02 loses to 0.3 / 20 =
    // 0.015 but beats 0.15 / 5 = 0.03.
    const GCompSel fromEye({0, 0, -10}, &ray, 0.0, GCompSel::ClosestToRay, &ray, nullptr);
    // Here the distance from the start counts: (1, 0, -1) is about 9.06 away and beats 10.
    const GCompSel nearest({0, 0, -10}, 0.5, 0, nullptr);
    const struct {
        const char* Name;
        GCompSel Request;
        Type Present;
        GPointDouble PresentPoint;
        Type New;
        GPointDouble NewPoint;
        bool IsBetter;
    } cases[] = {
        {"anything beats a component without type", along, Type::Other, {0, 0, 0}, Type::Curve, {0, 0, 9}, true},
        {"which never beats another", along, Type::Curve, {0, 0, 0}, Type::Other, {0, 0, -9}, false},
        {"foremost beats all", along, Type::Point, {0, 0, 0}, Type::Foremost, {0, 0, 9}, true},
        {"and is never beaten", along, Type::Foremost, {0, 0, 0}, Type::Point, {0, 0, -9}, false},
        {"surface at a curve", along, Type::Curve, {0, 0, 0}, Type::Surface, {0, 0, 0}, false},
        {"surface well before a curve", along, Type::Curve, {0, 0, 0}, Type::Surface, {0, 0, -0.5}, true},
        {"point just behind a curve", along, Type::Curve, {0, 0, 0}, Type::Point, {0, 0, 0.4}, true},
        {"point well behind a curve", along, Type::Curve, {0, 0, 0}, Type::Point, {0, 0, 0.6}, false},
        {"equally deep", along, Type::Point, {0, 0, 0}, Type::Point, {0, 0.1, 0}, false},
        {"nearer", along, Type::Point, {0, 0, 0}, Type::Point, {0, 0.1, -0.1}, true},
        {"closer to the ray", closest, Type::Point, {0, 0.2, 0}, Type::Point, {0, 0.1, 5}, true},
        {"as close, but nearer", closest, Type::Point, {0, 0.2, 0}, Type::Point, {0.2, 0, -1}, true},
        {"at a smaller angle", fromEye, Type::Point, {0, 0.2, 0}, Type::Point, {0, 0.3, 10}, true},
        {"at a larger angle", fromEye, Type::Point, {0, 0.2, 0}, Type::Point, {0, 0.15, -5}, false},
        {"without a ray", nearest, Type::Point, {0, 0, 0}, Type::Point, {1, 0, -1}, true},
        {"without a ray, as near", nearest, Type::Point, {0, 0, 0}, Type::Point, {0, 0, 0}, false},
    };
    for (const auto& c : cases) {
        Typed present(c.Present);
        GCompSel pick = c.Request;
        // Nothing is picked yet, so even a candidate without type must be accepted.
        EXPECT_TRUE(pick.IsNewSelBetter(c.NewPoint, c.New)) << c.Name;
        pick.SetSelComp(&present, &c.PresentPoint, nullptr);
        EXPECT_EQ(pick.IsNewSelBetter(c.NewPoint, c.New), c.IsBetter) << c.Name;
    }
}

TEST(GCompSel, AHitCanBeMovedWithItsOwnNormal) {
    GCompSel pick;
    pick.SetProjPoint({1, 2, 3}, &GVector3::XDir);
    // The normal passed in lies within the stored point that the call replaces, so the setter must
    // not lose it before it is read.
    pick.SetProjPoint({4, 5, 6}, &pick.m_ProjPoint->Normal);
    EXPECT_EQ(pick.m_ProjPoint->Normal, GVector3::XDir);
    pick.SetProjPoint(*pick.m_ProjPoint, &GVector3::YDir);
    EXPECT_EQ(*pick.m_ProjPoint, GPointDouble(4, 5, 6));
}

TEST(GCompSel, HiddenPointsAreNoHits) {
    Graphics::GCompSelClippingPlane planes;
    planes.AddPlane({0, 0, 0}, GVector3::XDir);
    const GCompSel pick({0, 0, 0}, 0.0, 0, &planes);
    // The plane hides the side its normal points to, so x = 1 is refused although no other hit
    // competes.
    EXPECT_TRUE(pick.IsNewSelBetter({-1, 0, 0}, Type::Point));
    EXPECT_FALSE(pick.IsNewSelBetter({1, 0, 0}, Type::Point));
}

TEST(GCompSel, RayOfAView) {
    SelectionSettings view{
        .m_IsPerspective = true, .m_ScreenPoint = {0, 3, 4}, .m_Eye = {0, 0, 0}, .m_ViewDir = {0, 0, 2}};
    const GCompSel perspective(view, 0.1, 0, nullptr);
    // The screen point is 5 away from the eye, which gives (0, 3, 4) / 5.
    EXPECT_EQ(perspective.m_ProjDir, GVector3(0, 0.6, 0.8));
    EXPECT_EQ(perspective.m_ScreenNormal, GVector3::ZDir);
    EXPECT_EQ(perspective.m_Point, view.m_Eye);

    view.m_IsPerspective = false;
    const GCompSel parallel(view, 0.1, 0, nullptr);
    // The view direction (0, 0, 2) has to be scaled to length 1.
    EXPECT_EQ(parallel.m_ProjDir, GVector3::ZDir);
    EXPECT_FALSE(parallel.m_ScreenNormal);
    EXPECT_EQ(parallel.m_Point, view.m_ScreenPoint);
}

TEST(GCompSel, RayOfACamera) {
    Graphics::Camera camera;
    camera.SetPosition({0, 0, 1}, false);
    camera.SetTarget({0, 0, 3}, false);
    const GPointDouble click(0, 3, 5);
    const GCompSel parallel(click, camera, 0.1, 0, nullptr);
    EXPECT_EQ(parallel.m_Point, click);
    EXPECT_EQ(parallel.m_ProjDir, GVector3::ZDir);
    EXPECT_FALSE(parallel.m_ScreenNormal);

    camera.SetPerspective();
    const GCompSel perspective(&camera, click, 0.1, GCompSel::EdgePick, nullptr);
    EXPECT_EQ(perspective.m_Point, camera.GetPosition());
    EXPECT_EQ(perspective.m_ScreenPoint, click);
    // The click less the position is (0, 3, 4), again of length 5.
    EXPECT_EQ(perspective.m_ProjDir, GVector3(0, 0.6, 0.8));
    EXPECT_EQ(perspective.m_ScreenNormal, GVector3::ZDir);
    EXPECT_EQ(perspective.m_Aperture, 0.1);
    EXPECT_EQ(perspective.m_Flags, GCompSel::EdgePick);

    // A null camera is allowed: the click remains as the place, and there is no ray.
    const GCompSel without(nullptr, click, 0.1, 0, nullptr);
    EXPECT_EQ(without.m_Point, click);
    EXPECT_FALSE(without.m_ProjDir);
}

TEST(GCompSel, BestOfTwo) {
    GPointComp component;
    const GVector3 ray = GVector3::ZDir;
    GCompSel a({0, 0, 0}, &ray, 0.0, 0, nullptr, nullptr), b = a;
    // With no hit in either, the first is returned.
    EXPECT_EQ(&GCompSel::GetBestSel(a, b), &a);
    const GPointDouble near(0, 0, 1), far(0, 0, 2);
    b.SetSelComp(&component, &far, nullptr);
    EXPECT_EQ(&GCompSel::GetBestSel(a, b), &b);
    a.SetSelComp(&component, &near, nullptr);
    EXPECT_EQ(&GCompSel::GetBestSel(a, b), &a);
    EXPECT_EQ(&GCompSel::GetBestSel(b, a), &a);
    b = a;
    // Between equal hits the second wins, unlike between two empty ones.
    EXPECT_EQ(&GCompSel::GetBestSel(a, b), &b);

    a.SetProjDir(nullptr);  // now by the distance from each one's place
    b.m_Point = {0, 0, 0.5};
    // The same hit is 1 away from the place of a, but 0.5 from that of b.
    EXPECT_EQ(&GCompSel::GetBestSel(a, b), &b);
    b.ClearResult();
    EXPECT_EQ(&GCompSel::GetBestSel(a, b), &a);
}

}  // namespace
}  // namespace kyl::Selection
