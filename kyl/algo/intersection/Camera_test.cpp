/*
 * Tests both kinds of error: random poses and points show that no box holding a visible point is
 * refused, and fixed boxes just outside the view show that something is refused at all. Aim gives
 * both tests the same lens.
 */
#include "kyl/algo/intersection/Camera.h"

#include <gtest/gtest.h>

#include "kyl/testing/Random.h"
#include "kyl/texture/KylTextureMap.h"

namespace kyl::Algo::Intersection {
namespace {

using Texture::KylTextureMap;
using Texture::ProjectionType;

void Aim(KylTextureMap& map, ProjectionType projection, const Matrix3x4& pose) {
    map.Projection = projection;
    Texture::CamInternalParams& lens = map.GetInternalParams();
    lens.FocalX = lens.FocalY = 2.0;
    lens.SensorWidth = 4.0;
    lens.SensorHeight = 2.0;
    map.SetExternalParams({pose.Linear(), pose * GPointDouble()});
}

TEST(Camera, NeverRefusesABoxThatHoldsAPointInView) {
    Testing::Random random;
    KylTextureMap map;
    for (int round = 0; round < 2000; ++round) {
        const Matrix3x4 pose = random.Motion(100.0);
        Aim(map, round % 2 ? ProjectionType::Perspective : ProjectionType::Orthographic, pose);
        // In perspective this lens sees half a width of d and half a height of d / 2 at depth d.
        // At depth 6 the scale is 3, so x reaches 6 and y reaches 3, right up to the edges.
        const double depth = random.Number(0.0, 10.0), scale = round % 2 ? depth / 2.0 : 1.0;
        const GPointDouble p = pose * GPointDouble{random.Number(-2, 2) * scale, random.Number(-1, 1) * scale, -depth};
        // Tiny boxes probe the edges of the view; large ones may have all their corners outside
        // it.
        const double size = round % 3 ? 0.01 : 30.0;
        ASSERT_TRUE(Camera(map, 10.0).IsVisible({p - random.Vector(0, size), p + random.Vector(0, size)}));
    }
}

TEST(Camera, RefusesWhatLiesOutsideAndViewsThatItDoesNotKnow) {
    const auto boxAt = [](const GPointDouble& p) { return GBBox(p, p + GVector3(0.5, 0.5, 0.5)); };
    KylTextureMap map;
    for (const ProjectionType projection : {ProjectionType::Perspective, ProjectionType::Orthographic}) {
        Aim(map, projection, {});
        // Behind the camera, beyond the depth, then past each side: at depth 5 the perspective
        // view ends at x = 5 and y = 2.5, the orthographic one at 2 and 1.
        for (const GPointDouble& p :
             {GPointDouble(0, 0, 5), {0, 0, -11}, {6, 0, -5}, {-6, 0, -5}, {0, 3, -5}, {0, -4, -5}})
            EXPECT_FALSE(Camera(map, 10.0).IsVisible(boxAt(p)));
    }
    map.Projection = ProjectionType::Equirectangular;
    EXPECT_THROW(Camera(map, 10.0).IsVisible(boxAt({})), std::bad_variant_access);
}

}  // namespace
}  // namespace kyl::Algo::Intersection
