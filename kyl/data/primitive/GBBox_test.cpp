#include "kyl/data/primitive/GBBox.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/data/primitive/GOrientedBBox.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Primitive {
namespace {

const double Pi = std::acos(-1.0);

Matrix3x3 RotationZ(double angle) {
    Matrix3x3 m;
    m.InitRotOz(angle);
    return m;
}

TEST(GBBox, AnEmptyBoxStaysEmpty) {
    GBBox box;
    box += box;
    box += GVector3(1, 2, 3);
    box.ApplyFactor(2.0);
    box *= Matrix3x4(RotationZ(1.0), {1, 2, 3});
    EXPECT_FALSE(box.IsValid());
    EXPECT_EQ(box.GetLowerPt().y, std::numeric_limits<double>::max());
    EXPECT_EQ(box.GetCenter(), GPointDouble());
    EXPECT_EQ(box.GetDiagonalLength(), 0.0);
    EXPECT_EQ(box.GetMaxDimension(), 0.0);
    EXPECT_FALSE(box == box);
    EXPECT_EQ(box.Contains(GPointDouble()), 0);
    EXPECT_FALSE(box.Intersects(GPointDouble(-1, 0, 0), GPointDouble(1, 0, 0)));
    EXPECT_FALSE(box.Intersects(GBBox({0, 0, 0}, {1, 1, 1}), false));

    box.Update(GPointDouble(1, 5, 0));
    EXPECT_TRUE(box.IsValid());
    EXPECT_EQ(box.GetDiagonalLength(), 0.0);
    box.Update(GPointDouble(3, 2, 4));
    EXPECT_EQ(box, GBBox({1, 2, 0}, {3, 5, 4}));
    EXPECT_EQ(box.GetMaxDimension(), 4.0);
}

TEST(GBBox, Contains) {
    const GBBox box({0, 0, 0}, {2, 2, 2});
    const struct {
        GPointDouble p;
        int result;
    } cases[] = {{{1, 1, 1}, 1},     {{2, 2, 2}, 2}, {{0, 1, 1}, 2},           {{1, 2 + 1e-13, 1}, 2},
                 {{1, 2.001, 1}, 0}, {{2, 1, 3}, 0}, {{1, std::nan(""), 1}, 0}};
    for (const auto& c : cases) EXPECT_EQ(box.Contains(c.p), c.result) << &c - cases;
}

TEST(GBBox, MeetsAnotherBox) {
    const GBBox box({0, 0, 0}, {2, 2, 2});
    const struct {
        GBBox other;
        bool touching, strict, borders;
    } cases[] = {
        {{{2, 0, 0}, {3, 2, 2}}, true, false, true},      {{{1, 1, 1}, {3, 3, 3}}, true, true, true},
        {{{.5, .5, .5}, {1, 1, 1}}, true, true, false},   {{{0, 0, 0}, {2, 2, 2}}, true, true, false},
        {{{0, 0, 2.01}, {2, 2, 3}}, false, false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        for (const auto& [a, b] : {std::pair(box, c.other), std::pair(c.other, box)}) {
            EXPECT_EQ(a.Intersects(b, false), c.touching);
            EXPECT_EQ(a.Intersects(b, true), c.strict);
            EXPECT_EQ(a.IntersectsBorders(b), c.borders);
        }
    }
}

// A segment meets the box when the part of it between the planes of each axis isn't empty.
TEST(GBBox, MeetsASegmentWhereClippingLeavesSomething) {
    const GBBox box({-1, 0, 2}, {2, 1, 5});
    Testing::Random random(1);
    std::uniform_real_distribution<double> coordinate(-4, 8);
    int met = 0;
    for (int i = 0; i < 20000; ++i) {
        const GPointDouble a{coordinate(random), coordinate(random), coordinate(random)};
        GPointDouble b{coordinate(random), coordinate(random), coordinate(random)};
        if (i % 4 == 0) b.x = a.x;
        double from = 0, to = 1;
        for (std::size_t k = 0; k < 3; ++k) {
            const double step = b[k] - a[k], low = box.GetLowerPt()[k] - a[k], high = box.GetUpperPt()[k] - a[k];
            if (step == 0) {
                if (low > 0 || high < 0) to = -1;
                continue;
            }
            from = std::max(from, std::min(low / step, high / step));
            to = std::min(to, std::max(low / step, high / step));
        }
        ASSERT_EQ(box.Intersects(a, b), from <= to) << i;
        met += from <= to;
    }
    EXPECT_GT(met, 1000);
}

TEST(GBBox, Moves) {
    GBBox box({0, 0, 0}, {1, 1, 1});
    box *= Matrix3x4(RotationZ(Pi / 4), {0, 0, 3});
    EXPECT_EQ(box, GBBox({-std::sqrt(0.5), 0, 3}, {std::sqrt(0.5), std::sqrt(2.0), 4}));

    box = GBBox({0, 0, 0}, {2, 2, 2});
    box.ApplyFactor(-1);
    box.ApplyFactor(0);
    EXPECT_EQ(box, GBBox({0, 0, 0}, {2, 2, 2}));
    box.ApplyFactor(2);
    EXPECT_EQ(box + GVector3(1, 1, 1), GBBox({0, 0, 0}, {4, 4, 4}));
}

TEST(GOrientedBBox, HoldsPointsOfItsFrame) {
    GOrientedBBox box(RotationZ(-Pi / 4));
    EXPECT_FALSE(box.Contains({0, 0, 0}));
    const double half = std::sqrt(0.5);
    box.Update({0, 0, 0});
    box.Update({half, half, 1});
    EXPECT_EQ(box.GetAxisAlignedBBox().GetDiagonalLength(), std::sqrt(2.0));
    EXPECT_TRUE(box.Contains({half / 2, half / 2, 0.5}));
    EXPECT_FALSE(box.Contains({half / 2, -half / 2, 0.5}));
    EXPECT_LT((box.ToGlobalSpace(box.ToBoxSpace({1, 2, 3})) - GPointDouble(1, 2, 3)).Length(), 1e-14);

    for (int degrees = 0; degrees < 360; degrees += 7) {
        const Matrix3x3 frame = RotationZ(degrees * Pi / 180);
        const GVector3 along = frame.Row(0);
        const GOrientedBBox flat({0, 0, 0}, GPointDouble(1000.0 * along), frame);
        EXPECT_TRUE(flat.Contains(GPointDouble(612.3 * along))) << degrees;
        EXPECT_FALSE(flat.Contains(GPointDouble(612.3 * along + 1e-9 * frame.Row(1)))) << degrees;
    }
}

TEST(GOrientedBBox, Intersects) {
    GOrientedBBox cube({0, 0, 0}, {1, 1, 1}, Matrix3x3());
    // A unit cube on one of its vertical edges, around a point.
    const auto turned = [](double x, double y) {
        GOrientedBBox box({-0.5, -0.5, 0}, {0.5, 0.5, 1}, Matrix3x3());
        box.Transform(Matrix3x4(RotationZ(Pi / 4), {x, y, 0}));
        return box;
    };
    EXPECT_TRUE(cube.Intersects(cube));
    EXPECT_TRUE(cube.Intersects(GOrientedBBox({1, 0, 0}, {2, 1, 1}, Matrix3x3())));
    EXPECT_FALSE(cube.Intersects(GOrientedBBox({1 + 1e-12, 0, 0}, {2, 1, 1}, Matrix3x3())));
    EXPECT_FALSE(cube.Intersects(turned(1.6, 1.6)));  // though the boxes around them overlap
    EXPECT_TRUE(cube.Intersects(turned(1.3, 1.3)));
    EXPECT_FALSE(cube.Intersects(GOrientedBBox()));
    cube.Update({1.2, 1.2, 1});
    EXPECT_TRUE(cube.Intersects(turned(1.5, 1.5)));
}

// Moving both boxes changes nothing, and boxes that share a point meet.
TEST(GOrientedBBox, IntersectionsDoNotDependOnThePlace) {
    Testing::Random random(2);
    std::uniform_real_distribution<double> coordinate(0, 2);
    const auto point = [&] { return GPointDouble{coordinate(random), coordinate(random), coordinate(random)}; };
    const auto rotation = [&] {
        Matrix3x3 m;
        const GVector3 x(point());
        m.InitFromVect(x, 0, GVector3(point()), 1);
        return m;
    };
    int met = 0;
    for (int i = 0; i < 2000; ++i) {
        GOrientedBBox a{point(), point(), rotation()}, b{point(), point(), rotation()};
        const bool before = a.Intersects(b);
        met += before;
        const Matrix3x4 move{rotation(), GVector3(point())};
        a.Transform(move);
        b.Transform(move);
        ASSERT_EQ(a.Intersects(b), before) << i;
        ASSERT_EQ(b.Intersects(a), before) << i;

        const GPointDouble common = point();
        a.Update(common);
        b.Update(common);
        ASSERT_TRUE(a.Intersects(b)) << i;
    }
    EXPECT_GT(met, 200);
    EXPECT_LT(met, 1800);
}

TEST(GBBox, StoredBoxes) {
    const GOrientedBBox box({0, 1, 2}, {3, 5, 8}, RotationZ(1));
    Testing::MemoryStream stream;
    EXPECT_EQ(box.SaveBin(stream), 0);
    ASSERT_EQ(stream.Bytes.size(), 194u);

    const auto read = [](std::string bytes, GOrientedBBox& into) {
        Testing::MemoryStream source(std::move(bytes));
        return into.ReadBin(source);
    };
    GOrientedBBox back;
    EXPECT_EQ(read(stream.Bytes, back), 0);
    EXPECT_EQ(back.GetAxisAlignedBBox(), box.GetAxisAlignedBBox());
    EXPECT_TRUE(back.ToBoxSpace({1, 2, 3}) == box.ToBoxSpace({1, 2, 3}));
    Testing::MemoryStream again;
    EXPECT_EQ(back.SaveBin(again), 0);
    EXPECT_EQ(again.Bytes, stream.Bytes);

    for (std::size_t size = 0; size < 194; ++size) EXPECT_EQ(read(stream.Bytes.substr(0, size), back), 1) << size;
    for (const std::size_t version : {0, 1}) {  // of the whole, of the box in it
        for (const char unknown : {'\0', '\x80'}) {
            std::string bytes = stream.Bytes;
            bytes[version] = unknown;
            EXPECT_EQ(read(bytes, back), 1);
        }
    }
    EXPECT_EQ(back.GetAxisAlignedBBox(), box.GetAxisAlignedBBox());
}

}  // namespace
}  // namespace kyl::Data::Primitive
