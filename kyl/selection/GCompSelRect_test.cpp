/*
 * Compares the coarse sphere test of a selection rectangle with answers worked out by hand, for
 * prisms and pyramids, both kinds of selection, and clipping planes. A table holds a rectangle, a
 * sphere and the expected answer per case; one loop runs it on the rectangle and on two kinds of
 * copy, since copying is written by hand and must carry the planes along.
 */
#include "kyl/selection/GCompSelRect.h"

#include <gtest/gtest.h>

#include "kyl/graphics/Camera.h"
#include "kyl/graphics/GCompSelClippingPlane.h"

namespace kyl::Selection {
namespace {

using Graphics::GCompSelClippingPlane;
using Is = GCompSelRect::EIsSelected;
using Type = GCompSelRect::ESelType;

const Multiline Square{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 0, 0}};
// The same square drawn the other way round, whose planes must face inwards all the same.
const Multiline Clockwise{{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}, {0, 0, 0}};

TEST(GCompSelRect, Spheres) {
    GCompSelClippingPlane one, two;  // that hide x above 0.55, and above 7
    one.AddPlane(GPointDouble(0.55, 0, 0), GVector3::XDir);
    // The second plane is added to the copy, so the first object keeps a single one.
    two = one;
    two.AddPlane(GPointDouble(7, 0, 0), GVector3::XDir);
    const GPointDouble eye(0.5, 0.5, 2), middle(0.5, 0.5, 0);
    Graphics::Camera parallel, perspective;
    perspective.SetPosition(eye, true);
    perspective.SetPerspective();
    // The eye is 2 above a square of half width 0.5, so the pyramid widens by 0.25 per unit. At z
    // = -18, 20 below the eye, it reaches from x = -4.5 to 5.5 and holds a sphere of radius 1 at x
    // = 2. The prism ends at x = 1, so the same sphere at x = 3 is clear of it.
    const struct {
        const char* Name;
        GCompSelRect Rectangle;
        GPointDouble Centre;
        double Radius;
        Is Expected;
    } cases[] = {
        {"inside", {Square, Type::Inside, nullptr}, {0.5, 0.5, 77}, 0.1, Is::Selected},
        {"around it", {Square, Type::Inside, nullptr}, middle, 1, Is::Partial},
        {"around it, crossing", {Square, Type::Crossing, nullptr}, middle, 1, Is::Selected},
        {"beside it", {Square, Type::Crossing, nullptr}, {2, 0.5, 0}, 0.5, Is::NotSelected},
        {"over its edge", {Square, Type::Inside, nullptr}, {1.2, 0.5, 0}, 0.5, Is::NotSelected},
        {"over its edge, crossing", {Square, Type::Crossing, nullptr}, {1.2, 0.5, 0}, 0.5, Is::Partial},
        {"in the pyramid", {Square, Type::Inside, &eye}, {0.5, 0.5, -8}, 1, Is::Selected},
        {"in the pyramid through a clockwise outline",
         {Clockwise, Type::Inside, &eye},
         {0.5, 0.5, -8},
         1,
         Is::Selected},
        {"behind the eye", {Square, Type::Inside, &eye}, {0.5, 0.5, 3}, 0.5, Is::NotSelected},
        {"in the pyramid of a camera", {Square, Type::Inside, perspective}, {2, 0.5, -18}, 1, Is::Selected},
        {"in the pyramid of a view",
         {Square, Type::Inside, SelectionSettings{true, middle, eye, -GVector3::ZDir}},
         {2, 0.5, -18},
         1,
         Is::Selected},
        {"beside the prism of a camera", {Square, Type::Inside, parallel}, {3, 0.5, -18}, 1, Is::NotSelected},
        {"cut by a plane", {Square, Type::Inside, nullptr, SelMask::All, &one}, middle, 0.1, Is::Selected},
        {"cut by one of two", {Square, Type::Inside, nullptr, SelMask::All, &two}, middle, 0.1, Is::Partial},
        {"no rectangle",
         {Multiline{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}, Type::Crossing, nullptr},
         middle,
         1,
         Is::NotSelected},
    };
    for (const auto& c : cases) {
        // No inner radius is given, so a side counts as cut from outside just when the centre is
        // not within it.
        EXPECT_EQ(c.Rectangle.IsSelected(c.Centre, c.Radius, nullptr), c.Expected) << c.Name;
        GCompSelRect copy;
        copy = c.Rectangle;
        EXPECT_EQ(copy.IsSelected(c.Centre, c.Radius, nullptr), c.Expected) << c.Name;
        // The empty outline would give no planes, so the expected answer appears only if those of
        // the other rectangle are kept.
        EXPECT_EQ(GCompSelRect(copy, Multiline()).IsSelected(c.Centre, c.Radius, nullptr), c.Expected) << c.Name;
    }
}

}  // namespace
}  // namespace kyl::Selection
