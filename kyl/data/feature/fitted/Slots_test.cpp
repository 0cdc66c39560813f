/*
 * Checks how round and square slots are built, scaled and measured against. Both kinds run through
 * the same templated checks wherever they agree, and side by side with different expected numbers
 * where they don't. Most slots lie in the XY plane around the origin or a simple centre, so the
 * expected values can be worked out by hand. The tests share only the constant axes and the small
 * helpers, and can run in any order.
 */
#include <gtest/gtest.h>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Data::Feature {
namespace {

using namespace Math::Algebra;

const GVector3 X(1, 0, 0), Y(0, 1, 0), Z(0, 0, 1);

// Each slot must have Z as its normal. The errors of centre and directions are added up, so one
// tolerance covers all three.
template <class Slot>
void ExpectSlot(const Slot& slot, const GPointDouble& center, const GVector3& xDir, double length, double width) {
    EXPECT_LT((slot.Center - center).Length() + (slot.XDir - xDir).Length() + (slot.Normal - Z).Length(), 1e-12);
    EXPECT_NEAR(slot.Length, length, 1e-12);
    EXPECT_NEAR(slot.Width, width, 1e-12);
}

struct Points : Collection::TableSimpleDOf<GPointDouble> {
    Points(std::initializer_list<GPointDouble> points) {
        for (const GPointDouble& p : points) Add(new GPointDouble(p));
    }
};

// The first two points give the axis, the third the width. For the round slot the third lies on
// one side, so its distance counts twice: 4 gives 8. A distance of 12 gives 24, more than the 10
// along X, so length and width swap and the slot runs along Y. The square slot has the third point
// on its opposite side: the distance counts once, the centre moves by half of it, and the
// direction stays.
TEST(Slots, FromThreePoints) {
    Points narrow{{0, 0, 0}, {10, 0, 0}, {3, 4, 0}}, wide{{0, 0, 0}, {10, 0, 0}, {3, 12, 0}};
    ExpectSlot(FRoundSlot(narrow), {5, 0, 0}, X, 10, 8);
    ExpectSlot(FRoundSlot(wide), {5, 0, 0}, Y, 24, 10);
    ExpectSlot(FSquareSlot(narrow), {5, 2, 0}, X, 10, 4);
    ExpectSlot(FSquareSlot(wide), {5, 6, 0}, X, 10, 12);
}

template <class Slot>
void TryGivenValues() {
    Points two{{0, 0, 0}, {10, 0, 0}}, inLine{{0, 0, 0}, {10, 0, 0}, {3, 0, 0}};
    const GPointDouble center(1, 2, 3);
    const GVector3 null;
    const double width = 2.0, length = 6.0, none = 0.0;
    Slot slot;
    EXPECT_EQ(slot.Init(two, &center, &Z, &Y, &width, &length), 0);
    ExpectSlot(slot, center, Y, 6, 2);
    // Points in a line are enough here because the normal is given; they supply only the direction
    // X and the length 10.
    EXPECT_EQ(slot.Init(inLine, &center, &Z, nullptr, &width, nullptr), 0);
    ExpectSlot(slot, center, X, 10, 2);
    // From here on each call must fail: too few points for the missing length, a width of 0, a
    // direction without length, and points in a line with no normal to complete the plane.
    EXPECT_EQ(slot.Init(two, &center, &Z, &Y, &width, nullptr), 1);
    EXPECT_EQ(slot.Init(two, &center, &Z, &Y, &none, &length), 1);
    EXPECT_EQ(slot.Init(two, &center, &Z, &null, &width, &length), 1);
    EXPECT_EQ(slot.Init(inLine, nullptr, nullptr, nullptr, &width, nullptr), 1);
    EXPECT_FALSE(slot.IsInitialized());
}

TEST(Slots, FromGivenValues) {
    TryGivenValues<FRoundSlot>();
    TryGivenValues<FSquareSlot>();
    ExpectSlot(FSquareSlot(FPlane({1, 2, 3}, Z, Y, 3.0, 5.0)), {1, 2, 3}, Y, 3, 5);
    FRoundSlot round({1, 2, 3}, Z, Y, 5.0, 3.0);
    // The round slot must still be whole here, so this comes before the move. Place and directions
    // are expected to carry over, but not the sizes 5 and 3.
    ExpectSlot(FSquareSlot(round), {1, 2, 3}, Y, 0, 0);
    EXPECT_FALSE(FSquareSlot(std::move(round)).IsInitialized());
    EXPECT_FALSE(FRoundSlot(FSquareSlot({1, 2, 3}, Z, Y, 5.0, 3.0)).IsInitialized());
}

// The matrix stretches Y by 3, so the width 4 becomes 12 and exceeds the length 10.
TEST(Slots, OnlyTheRoundOneTurnsWhenItGetsWiderThanLong) {
    const Matrix3x4 wider(Matrix3x3(1, 0, 0, 0, 3, 0, 0, 0, 1));
    FRoundSlot round({}, Z, X, 10.0, 4.0);
    FSquareSlot square({}, Z, X, 10.0, 4.0);
    round *= wider;
    square *= wider;
    ExpectSlot(round, {}, Y, 12, 10);
    ExpectSlot(square, {}, X, 10, 12);
}

// The round slot has straight sides from x = -3 to 3, as (10 - 4) / 2 = 3, and ends of radius 2.
// Points with several equally near places fix which one wins: from the origin the round slot
// answers with its upper side, the square one with its lower. At a corner the normal is Y, not X.
TEST(Slots, DistancesWhereCasesMeet) {
    const FRoundSlot round({}, Z, X, 10.0, 4.0);
    const FSquareSlot square({}, Z, X, 10.0, 4.0);
    const struct {
        const GFeature& Slot;
        GPointDouble Point, Nearest;
        GVector3 Normal;
    } cases[] = {
        {round, {0, 0, 0}, {0, 2, 0}, Y},    {round, {3, 0, 0}, {3, 2, 0}, Y},    {round, {-5, 0, 0}, {-5, 0, 0}, -X},
        {square, {0, 0, 0}, {0, -2, 0}, -Y}, {square, {8, 6, 0}, {5, 2, 0}, Y},   {square, {5, 7, 0}, {5, 2, 0}, Y},
        {square, {-9, 2, 0}, {-5, 2, 0}, Y}, {square, {4.5, 1, 0}, {5, 1, 0}, X},
    };
    for (const auto& [slot, p, expected, outwards] : cases) {
        SCOPED_TRACE(::testing::Message() << p.x << " " << p.y);
        GPointDouble nearest;
        GVector3 normal;
        EXPECT_EQ(slot.PointDistance(p, true, &nearest, &normal), (p - expected).Length());
        EXPECT_EQ(nearest, expected);
        EXPECT_EQ(normal, outwards);
    }
    // The slot is flat, so all its points are equally high along Z; this fixes which corner is
    // returned.
    GPointDouble highest;
    square.GetHighestPoint(Z, highest);
    EXPECT_EQ(highest, GPointDouble(5, 2, 0));
    EXPECT_EQ(FRoundSlot(round).GetClosestVertex({-1, -5, 0}), GPointDouble(-3, -2, 0));
}

}  // namespace
}  // namespace kyl::Data::Feature
