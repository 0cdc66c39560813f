/*
 * Fits planes to one box and compares centre, length and width with values worked out by hand.
 */
#include "kyl/algo/toolbox/FitToBoundingBox.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/primitive/GBBox.h"

namespace kyl::Algo::FeatureToolbox {
namespace {

using Data::Feature::FPlane;

TEST(FitToBoundingBox, CoversTheShadow) {
    const Data::Primitive::GBBox box({1, 1, 0}, {5, 3, 1});
    const FPlane atCorner({1, 1, 7}, {0, 0, 1}), turned({1, 1, 7}, {0, 0, 1}, {1, -1, 0}, 1, 1);
    // The half extents 2 and 1 reach 3 / sqrt(2) along either turned axis, and the size is twice
    // that.
    const double diagonal = 3.0 * std::numbers::sqrt2;
    // A factor of 1.5 adds half the larger size to both: 4 * 0.5 = 2 turns 4 by 2 into 6 by 4.
    const struct {
        FPlane Plane;
        bool Recenter;
        double Factor, MinSize;
        GPointDouble Center;
        double Length, Width;
    } cases[] = {
        {atCorner, false, 1, 0, {1, 1, 7}, 8, 4},
        {atCorner, true, 1, 0, {3, 2, 7}, 4, 2},
        {atCorner, true, 1.5, 0, {3, 2, 7}, 6, 4},
        {atCorner, true, 1, 3, {3, 2, 7}, 4, 3},
        {turned, true, 1, 0, {3, 2, 7}, diagonal, diagonal},
        {FPlane(), false, 1, 2, {}, 2, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        FPlane plane = c.Plane;
        FitToBoundingBox(plane, box, c.Recenter, c.Factor, c.MinSize);
        EXPECT_LT((plane.Center - c.Center).Length(), 1e-12);
        EXPECT_NEAR(plane.Length, c.Length, 1e-12);
        EXPECT_NEAR(plane.Width, c.Width, 1e-12);
    }
}

}  // namespace
}  // namespace kyl::Algo::FeatureToolbox
