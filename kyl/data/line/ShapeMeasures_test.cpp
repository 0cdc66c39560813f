#include "kyl/data/line/ShapeMeasures.h"

#include <gtest/gtest.h>

namespace kyl::Algo::MultilineToolbox {
namespace {

Multiline Square(double side, const GPointDouble& o = {}) {
    return {o, o + GVector3(side, 0, 0), o + GVector3(side, side, 0), o + GVector3(0, side, 0), o};
}
Multiline Reversed(const Multiline& line) {
    Multiline reversed = line.Clone();
    reversed.Reverse();
    return reversed;
}

TEST(ShapeMeasures, Centres) {
    EXPECT_EQ(ComputeInertiaCenter(Square(2, {1e7, 0, 0})), GPointDouble(1e7 + 1, 1, 0));
    EXPECT_EQ(ComputeInertiaCenter(Multiline()), GPointDouble());

    GPointDouble centroid;
    EXPECT_FALSE(ExtractLinearCentroid(Multiline(), centroid));
    EXPECT_TRUE(ExtractLinearCentroid({{0, 0, 1}, {6, 0, 1}, {6, 2, 1}}, centroid));
    EXPECT_EQ(centroid, GPointDouble(3.75, 0.25, 1));
    EXPECT_TRUE(ExtractLinearCentroid(Multiline{{1, 2, 3}}, centroid));
    EXPECT_EQ(centroid, GPointDouble(1, 2, 3));
}

TEST(ShapeMeasures, Circularity) {
    // The mean of the five points is the origin: the radii are 1, 4, 2, 4, 1.
    const Multiline kite{{1, 0, 0}, {0, 4, 0}, {-2, 0, 0}, {0, -4, 0}, {1, 0, 0}};
    EXPECT_NEAR(ComputeCircularity(kite), 1.0 - 26.0 / 3.0 / 3.0, 1e-12);

    Multiline circle;
    for (int i = 0; i <= 100; ++i)
        circle.InsertBack({50 * std::cos(i * M_PI / 50), 50 * std::sin(i * M_PI / 50), 0}, 0);
    EXPECT_GT(ComputeCircularity(circle), 0.95);
    circle.RemoveBack();
    EXPECT_EQ(ComputeCircularity(circle), -1.0);
    EXPECT_EQ(ComputeCircularity({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {0, 0, 0}}), -1.0);
}

TEST(ShapeMeasures, Coplanarity) {
    const Multiline hook{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}};
    EXPECT_TRUE(AreCoplanar(hook, {{1, 1, 0}, {3, 5, 0}}));
    EXPECT_FALSE(AreCoplanar(hook, {{1, 1, 0}, {1, 1, 1}}));
    EXPECT_TRUE(AreCoplanar(Square(1), Reversed(Square(1, {5, 5, 0}))));
    EXPECT_FALSE(AreCoplanar(Square(1), Square(1, {5, 5, 1})));
    EXPECT_TRUE(AreCoplanar(hook, Multiline()));
    const Multiline noisyStart{{0, 0, 0}, {1, 0, 0}, {2, 0.01, 1e-6}, {9, 9, 0}};
    EXPECT_TRUE(AreCoplanar(noisyStart, noisyStart.Clone()));
}

TEST(ShapeMeasures, Orientation) {
    const Multiline straight{{0, 0, 0}, {1, 0, 0}, {5, 0, 0}}, upright{{0, 0, 0}, {0, 0, 2}};
    const Multiline eight{{0, 0, 0}, {2, -2, 0}, {2, 2, 0}, {-2, -2, 0}, {-2, 2, 0}, {0, 0, 0}};
    EXPECT_EQ(Details::ComputeBorderNormal(Square(1), 0.1, false), GVector3::ZDir);
    EXPECT_EQ(Details::ComputeBorderNormal(straight, 0.1, false), GVector3::ZDir);
    EXPECT_EQ(Details::ComputeBorderNormal(eight, 0.1, true), GVector3::ZDir);

    for (const Multiline& line : {Square(1), Square(1e-3, {1e6, 0, 0}), straight, upright, eight}) {
        EXPECT_TRUE(HaveSameOrientation(line, line));
        EXPECT_FALSE(HaveSameOrientation(line, Reversed(line)));
    }
    EXPECT_TRUE(HaveSameOrientation(Square(1e-4), Square(1e8)));
    EXPECT_FALSE(HaveSameOrientation(Square(1), Multiline()));
}

}  // namespace
}  // namespace kyl::Algo::MultilineToolbox
