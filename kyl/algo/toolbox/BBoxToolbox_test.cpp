/*
 * Checks the box functions on small cases worked out by hand, mostly against the unit cube, and
 * the cone test on random points. Pairs of boxes are tried in both orders, since the answers
 * mustn't depend on which comes first. The last test goes the whole way from a point and a box
 * through the enclosing cone to the meshes that are kept.
 */
#include "kyl/algo/toolbox/BBoxToolbox.h"

#include <gtest/gtest.h>

#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::BBoxToolbox {
namespace {

using namespace Testing;
using Data::Feature::FCone;

const GBBox Unit({0, 0, 0}, {1, 1, 1});

TEST(BBoxToolbox, TheMeshIsASolidThatFacesOutwards) {
    const GBBox box({1, 2, 3}, {2, 4, 6});
    const Mesh mesh = CreateMeshFromBBox(box);
    ExpectSolid(mesh);
    EXPECT_TRUE(AreBBoxEqual(mesh.ComputeBoundingBox(), box));
    // Corner 5 is 011 in the order of GetCorners, which the mesh has to keep: lower x, upper y,
    // upper z.
    EXPECT_EQ(VerticesOf(mesh).at(5), GPointDouble(1, 4, 6));
    EXPECT_TRUE(VerticesOf(CreateMeshFromBBox(GBBox())).empty());
}

TEST(BBoxToolbox, TwoBoxes) {
    // Each box is set against the unit cube. The flat face has no volume to share, yet it lies in
    // the cube, so their union is the cube itself.
    const struct {
        const char* Name;
        GBBox Box;
        bool Overlaps, FillsABox, SharesAFace;
    } cases[] = {
        {"side by side", {{1, 0, 0}, {3, 1, 1}}, false, true, true},
        {"with a gap", {{2, 0, 0}, {3, 1, 1}}, false, false, false},
        {"pushed into each other", {{0.5, 0, 0}, {3, 1, 1}}, true, true, false},
        {"an L", {{1, 0, 0}, {2, 2, 1}}, false, false, false},
        {"along an edge", {{1, 1, 0}, {2, 2, 1}}, false, false, false},
        {"inside", {{0.2, 0.2, 0.2}, {0.4, 0.4, 0.4}}, true, true, false},
        {"a face", {{0, 0, 1}, {1, 1, 1}}, false, true, true},
        {"empty", {}, false, true, false},
    };
    for (const auto& c : cases) {
        for (const auto& [a, b] : {std::pair(Unit, c.Box), std::pair(c.Box, Unit)}) {
            EXPECT_EQ(GetIntersection(a, b).has_value(), c.Overlaps) << c.Name;
            EXPECT_EQ(IsConvexUnion(a, b), c.FillsABox) << c.Name;
            EXPECT_EQ(ShareOneFace(a, b), c.SharesAFace) << c.Name;
            EXPECT_FALSE(AreBBoxEqual(a, b)) << c.Name;
        }
    }
    EXPECT_EQ(GetIntersection(Unit, {{0.5, -1, 0}, {3, 0.25, 1}}), GBBox({0.5, 0, 0}, {1, 0.25, 1}));
    EXPECT_FALSE(AreBBoxEqual({}, {}));
    EXPECT_FALSE(IsConvexUnion({}, {}));
}

TEST(BBoxToolbox, Rays) {
    EXPECT_EQ(BBoxIntersectsRay(Unit, {0.5, 0.5, 0.5}, {1, 2, 3}), RayHitsBox);
    EXPECT_EQ(BBoxIntersectsRay(Unit, {3, 3, 3}, {-1, -1, -1}), RayHitsBox);
    EXPECT_EQ(BBoxIntersectsRay(Unit, {3, 3, 3}, {1, 1, 1}), BoxBehindRay);
    // In x and y the line is between the faces from 2 to 3, but in z from 2/9 to 3/9: it has left
    // one slab before it enters the others.
    EXPECT_EQ(BBoxIntersectsRay(Unit, {3, 3, 3}, {-1, -1, -9}), LineMissesBox);
    EXPECT_EQ(BBoxIntersectsRay(Unit, {-1, 1, 0.5}, {1, 0, 0}), RayHitsBox);  // along a face
    EXPECT_EQ(BBoxIntersectsRay(Unit, {-1, 2, 0.5}, {1, 0, 0}), LineMissesBox);
    EXPECT_EQ(BBoxIntersectsRay({}, {}, {1, 1, 1}), LineMissesBox);
}

TEST(BBoxToolbox, NoBoxWithAPointInTheConeIsCulled) {
    Random random(4);
    for (const auto& [base, top] : {std::pair(3.0, 0.0), {1.5, 3.0}, {2.0, 2.0}}) {
        const GVector3 axis = random.Direction();
        // The base lies 2 before the origin and the length is 4, so the cone's middle is the
        // origin.
        const FCone cone(GPointDouble() - 2.0 * axis, axis, base, top, 4.0);
        int culled = 0;
        for (const GPointDouble& p : random.Points(2000, -4, 4)) {
            GBBox box;
            box.Init(p, p + random.Vector(-0.5, 0.5));
            // The share runs from 0 at the base to 1 at the top, and the radius goes evenly with
            // it: for 3 and 0, a share of 0.25 allows 2.25.
            const double share = Dot(p - cone.Center, axis) / 4.0, radius = Cross(p - cone.Center, axis).Length();
            const bool isInside = share > 0.0 && share < 1.0 && radius < base + share * (top - base);
            const bool meets = CheckIntersectionConeBBox(cone, box);
            // Only one direction is demanded: a box may be kept although its point is outside.
            ASSERT_TRUE(meets || !isInside);
            culled += !meets;
        }
        // Without this bound, a test that keeps each box would pass as well.
        EXPECT_GT(culled, 1400);
    }
}

TEST(BBoxToolbox, MeshesThatMayHideABox) {
    const GPointDouble eye(0.5, 0.5, 10);
    const FCone cone = GetConeEnclosingBBoxFromPoint(eye, Unit).value();
    ExpectNear(cone.Center + cone.Length * cone.Normal, eye);
    // The farthest corners are those at z = 0, 10 down and 0.5 aside in x and y; the widest angle
    // belongs to those at z = 1, just 9 down.
    EXPECT_NEAR(cone.Length, std::sqrt(100.5), 1e-12);
    EXPECT_NEAR(cone.BaseRadius / cone.Length, std::sqrt(0.5) / 9.0, 1e-12);
    EXPECT_FALSE(GetConeEnclosingBBoxFromPoint({0.5, 0.5, 1}, Unit));
    EXPECT_FALSE(GetConeEnclosingBBoxFromPoint({0.9, 0.5, 1.01}, Unit));

    std::vector<Mesh> meshes;
    // In turn: beside the cone, partly in it, behind the eye, and beyond the cone's base.
    for (const GVector3& shift : {GVector3(5, 0, 5), {0.7, 0, 5}, {0, 0, 12}, {0, 0, -3}})
        meshes.push_back(CreateMeshFromBBox(Unit + shift));
    const std::vector<Mesh> kept = FilterMeshesFromVisibilityCone(meshes, eye, Unit);
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_TRUE(kept[0].IsShallowCopy(meshes[1]));
    EXPECT_EQ(FilterMeshesFromVisibilityCone(meshes, Unit.GetCenter(), Unit).size(), 4u);
}

}  // namespace
}  // namespace kyl::Algo::BBoxToolbox
