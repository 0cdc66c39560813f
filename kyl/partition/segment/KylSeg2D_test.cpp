/*
 * Exercises a directed segment that is judged in plan (x and y) while each point keeps its own z.
 * The first tests cover plain geometry: intersection as bit flags, compared with a table and with
 * an exact predicate, and the moving of an end that almost meets a point. The later ones build
 * small networks and check what segments remember about each other: links sorted by angle at each
 * end, the Prev and Next chain, and the closest contour with its side. Links are raw pointers
 * between segments, so the tests keep each segment at a fixed address, on the stack or behind a
 * unique_ptr.
 */
#include "kyl/partition/segment/KylSeg2D.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>

#include "kyl/math/geometry/Intersection.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Segment {
namespace {

using Testing::ExpectNear;

constexpr double e = 1e-5;  // the absolute accuracy

KylSeg2D Make(const GPointDouble& p, const GPointDouble& q) { return KylSeg2D(p, q); }

TEST(KylSeg2D, IntersectsWithinTheAccuracy) {
    // Meet and Overlap exclude each other in these cases. A0, A1, B0 and B1 tell which ends of
    // either segment take part. Left0 and Left1 tell which ends of b lie to the left of a, and are
    // set without any meeting too, as in "parallel above"; an end within the accuracy of the line
    // counts as on it and sets neither.
    constexpr unsigned Meet = 0x1, Overlap = 0x2, A0 = 0x4, A1 = 0x8, B0 = 0x10, B1 = 0x20, Left0 = 0x80, Left1 = 0x100;
    const struct {
        const char* name;
        GPointDouble b0, b1;  // against the segment from (0, 0, 0) to (10, 0, 10)
        unsigned bits;
        // The two points agree in plan up to the accuracy, but each has the height of its own
        // segment. In "cross", b rises from z = 0 at y = -1 to z = 4 at y = 3, so at y = 0 it has
        // gone a quarter of its way and z is 1, while a has z = 4 at x = 4.
        GPointDouble onA, onB;
    } cases[] = {
        {"cross", {4, -1, 0}, {4, 3, 4}, Meet | Left1, {4, 0, 4}, {4, 0, 1}},
        {"cross downwards", {4, 3, 4}, {4, -1, 0}, Meet | Left0, {4, 0, 4}, {4, 0, 1}},
        {"T", {5, 0, 1}, {5, 5, 1}, Meet | B0 | Left1, {5, 0, 5}, {5, 0, 1}},
        {"T from below", {5, -5, 1}, {5, 0, 1}, Meet | B1, {5, 0, 5}, {5, 0, 1}},
        {"T, almost there", {5, 0.9 * e, 0}, {5, 5, 0}, Meet | B0 | Left1, {5, 0, 5}, {5, 0.9 * e, 0}},
        {"T, not quite there", {5, 1.1 * e, 0}, {5, 5, 0}, Left0 | Left1, {}, {}},
        {"T at the start of the first", {0, -5, 0}, {0, 5, 0}, Meet | A0 | Left1, {0, 0, 0}, {0, 0, 0}},
        {"T, the first falls short by a little",
         {10 + 0.5 * e, -5, 0},
         {10 + 0.5 * e, 5, 0},
         Meet | A1 | Left1,
         {10, 0, 10},
         {10, 0, 0}},
        {"one vertex", {10, 0, 7}, {10, 5, 7}, Meet | A1 | B0 | Left1, {10, 0, 10}, {10, 0, 7}},
        {"one vertex, and on in the same line", {10, 0, 7}, {15, 0, 7}, Meet | A1 | B0, {10, 0, 10}, {10, 0, 7}},
        {"apart in one line", {11, 0, 0}, {15, 0, 0}, 0, {}, {}},
        {"cross just before their ends, which lie farther apart",
         {10 - 0.8 * e, 0.8 * e, 0},
         {10 - 0.8 * e, -5, 0},
         Meet | A1 | B0,
         {10, 0, 10},
         {10, 0, 0}},
        {"parallel above", {2, 1, 0}, {8, 1, 0}, Left0 | Left1, {}, {}},
        {"parallel below", {2, -1, 0}, {8, -1, 0}, 0, {}, {}},
        {"beside", {11, -1, 0}, {11, 1, 0}, Left1, {}, {}},
        {"overlap", {5, 0, 1}, {15, 0, 1}, Overlap | A1 | B0, {5, 0, 5}, {5, 0, 1}},
        {"overlap backwards", {15, 0, 1}, {5, 0, 1}, Overlap | A1 | B1, {5, 0, 5}, {5, 0, 1}},
        {"inside", {7, 0, 1}, {3, 0, 1}, Overlap | B0 | B1, {3, 0, 3}, {3, 0, 1}},
        {"around", {-5, 0, 1}, {15, 0, 1}, Overlap | A0 | A1, {0, 0, 0}, {0, 0, 1}},
        {"the same", {0, 0, 1}, {10, 0, 1}, Overlap | A0 | A1 | B0 | B1, {0, 0, 0}, {0, 0, 1}},
        {"the same backwards", {10, 0, 1}, {0, 0, 1}, Overlap | A0 | A1 | B0 | B1, {0, 0, 0}, {0, 0, 1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        for (const double angle : {0.0, 0.7, 2.0, 4.0}) {  // wherever both are turned and moved to
            // Turning about z and shifting in plan leave heights, lengths and sides alone, so the
            // same bits must come out and the expected points can be placed in the same way.
            const auto placed = [angle](GPointDouble p) {
                p.RotOz(angle);
                return p + Math::Algebra::GVector3(3 * angle, -angle, 0);
            };
            // Built anew for each angle, since Intersect also records the closest segment in the
            // ends, and nothing may carry over.
            KylSeg2D a = Make(placed({0, 0, 0}), placed({10, 0, 10})), b = Make(placed(c.b0), placed(c.b1));
            GPointDouble out[2];
            ASSERT_EQ(a.Intersect(b, out), c.bits) << angle;
            // Without a meeting or an overlap the points have no expected value.
            if (!(c.bits & (Meet | Overlap))) continue;
            ExpectNear(out[0], placed(c.onA), e);
            ExpectNear(out[1], placed(c.onB), e);
        }
    }
}

TEST(KylSeg2D, IntersectsLikeTheExactTest) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> coordinate(-1.0, 1.0);
    const auto point = [&] { return GPointDouble{coordinate(random), coordinate(random), coordinate(random)}; };
    int met = 0;
    for (int i = 0; i < 20000; ++i) {
        const GPointDouble a0 = point(), a1 = point(), b0 = point(), b1 = point();
        KylSeg2D a = Make(a0, a1), b = Make(b0, b1);
        GPointDouble out[2];
        const unsigned bits = a.Intersect(b, out);
        // An end close to the other segment may count as touching under the tolerance and as
        // missing in the exact test, so such pairs prove nothing. The margin of three accuracies
        // keeps clear of that zone.
        const bool near = std::min({std::abs(a.DistanceOf(b0)), std::abs(a.DistanceOf(b1)), std::abs(b.DistanceOf(a0)),
                                    std::abs(b.DistanceOf(a1))}) < 3 * e;
        if (near) continue;  // the exact test knows no tolerance
        const int expected = Math::Intersection::Int2DExist(a0, a1, b0, b1, false);
        // Meet and Overlap are the lowest two bits, numbered like the result of the exact test, so
        // they compare directly; the bits for ends and sides are masked off.
        ASSERT_EQ(bits & 3, unsigned(expected));
        if (!expected) continue;
        ++met;
        // Only x and y are compared, because two random segments cross in plan at different
        // heights.
        EXPECT_LE(std::hypot(out[0].x - out[1].x, out[0].y - out[1].y), e);
        EXPECT_LE(std::abs(a.DistanceOf(out[0])) + std::abs(b.DistanceOf(out[0])), e);
    }
    // Guards against a run that passes because hardly any pair was checked. Random segments in a
    // square cross with probability 25/108, which gives about 4600 of 20000.
    EXPECT_GT(met, 1000);
}

TEST(KylSeg2D, MovesAnEndThatAlmostMeets) {
    // The ends lie 1.5 accuracies apart, on either side of where the lines cross.
    KylSeg2D s = Make({0, 0, 5}, {1, 0, 5});
    // At 0.9 accuracies the end already counts as the same point, and at 2.1 it is too far to be
    // pulled in, so both calls return 0 and leave P1 alone. Between them, at 1.5, the end moves by
    // the 0.5 that is missing and so comes to lie one accuracy from the target, which GetSamePoint
    // then accepts as end 1. The height stays 5 although the target has 0.
    GPointDouble out;
    EXPECT_EQ(s.CheckIntOnEnd(out, 1, {1 + 0.9 * e, 0, 0}), 0);
    EXPECT_EQ(s.CheckIntOnEnd(out, 1, {1 + 2.1 * e, 0, 0}), 0);
    EXPECT_EQ(s.P1.x, 1.0);
    const GPointDouble target(1 + 1.5 * e, 0, 0);
    EXPECT_EQ(s.CheckIntOnEnd(out, 1, target), 1);
    EXPECT_EQ(s.GetSamePoint(target), 1);
    ExpectNear(out, {1 + 0.5 * e, 0, 5}, 1e-9);
    ExpectNear(out, s.P1, 0);
    // The segment starts at x = 0 and runs along x, so its length must equal the new P1.x; this
    // shows that the cached length follows the moved end.
    EXPECT_DOUBLE_EQ(s.Length, s.P1.x);
}

// Eight segments around the origin, some of which start there and some end there, linked in no order.
struct Star {
    std::vector<std::unique_ptr<KylSeg2D>> rays;
    Star() {
        for (const int i : {3, 0, 6, 5, 1, 7, 2, 4}) {
            // Steps of about an eighth of a turn. Rays with an odd number run from the tip to the
            // origin, the others outwards, so the shared vertex is end 1 of some and end 0 of
            // others.
            const GPointDouble tip(std::cos(i * 0.785), std::sin(i * 0.785), 0);
            rays.push_back(std::make_unique<KylSeg2D>(i % 2 ? tip : GPointDouble(), i % 2 ? GPointDouble() : tip));
        }
        // After sorting, rays[k] is the ray at k eighths of a turn, which lets the tests name rays
        // by index. Linking comes afterwards, in scrambled order, so that a sorted result must
        // come from LinkAdd. The -1 leaves it to LinkAdd to find which end of the other ray is at
        // the origin.
        std::sort(rays.begin(), rays.end(), [](const auto& a, const auto& b) { return Angle(*a) < Angle(*b); });
        for (const int i : {5, 2, 7, 1, 4, 6, 3}) rays[0]->LinkAdd(0, rays[i].get(), -1, 1);
    }
    static double Angle(const KylSeg2D& s) {
        // GetSamePoint gives the end at the origin, so the other one is the tip.
        const GPointDouble& tip = s.Point(1 - s.GetSamePoint({}));
        const double angle = std::atan2(tip.y, tip.x);
        // Brings atan2's range to a full turn from 0, so ray 5 becomes 3.925 instead of -2.358.
        // The limit of -0.1 rather than 0 keeps ray 0 first even if rounding makes its angle
        // slightly negative.
        return angle < -0.1 ? angle + 6.2832 : angle;
    }
};

TEST(KylSeg2D, KnowsTheOrderAroundAVertex) {
    Star star;
    KylSeg2D& first = *star.rays[0];
    const auto expectOrder = [&](int end, std::initializer_list<int> order) {
        int k = 0;
        for (const int i : order) EXPECT_EQ(first.GetNextSeg(end, k++), star.rays[i].get());
        EXPECT_EQ(first.GetNextSeg(end, k), nullptr);
    };
    expectOrder(0, {1, 2, 3, 4, 5, 6, 7});
    EXPECT_EQ(star.rays[3]->GetNextSeg(1, 0), &first) << "links go both ways";

    // Its angle is about 1.47, between ray 1 at 0.785 and ray 2 at 1.57, so it takes index 1 and
    // those behind it move up.
    KylSeg2D late(GPointDouble(), {0.1, 1, 0}, &first, 0, nullptr, 0);  // into its place in the order
    EXPECT_EQ(first.GetNextSeg(0, 1), &late);
    first.LinkAdd(0, &late, 0, 1);
    EXPECT_EQ(first.Ends[0].Links.size(), 8u) << "linked once";

    // Reversing swaps the ends together with their links: the shared vertex is now end 1 with the
    // same order, and end 0 is the free tip.
    first.Reverse();
    EXPECT_EQ(first.GetNextSeg(1, 1), &late);
    // A segment unlinks itself when it is destroyed. What remains is 1, late, 2, 3, 5, 6, 7, so
    // index 4 now holds ray 5.
    star.rays[4].reset();
    EXPECT_EQ(first.Ends[1].Links.size(), 7u);
    EXPECT_EQ(first.GetNextSeg(1, 4), star.rays[5].get());
    EXPECT_EQ(first.GetNextSeg(0, 0), nullptr);
}

TEST(KylSeg2D, ReplacesAndForgetsALinkOnItsOwnSideOnly) {
    KylSeg2D a = Make({0, 0, 0}, {1, 0, 0}), twin = Make({0, 2, 0}, {0, 0, 0});
    KylSeg2D up({0, 0, 0}, {0, 1, 0}, &a, 0, nullptr, 0);
    // The twin arrives at the origin from above, and its angle is taken along the way out from the
    // vertex: a right angle, which counts as 1 here rather than in radians.
    EXPECT_DOUBLE_EQ(a.ComputeAngle(0, twin, -1), 1.0);
    EXPECT_EQ(a.ComputeAngle(1, twin, -1), 5.0);  // it doesn't meet that end
    a.Prev = a.Ends[1].Closest = &up;
    // Replacing and removing must reach Prev, Closest and the sorted links of a alike, or one of
    // them would keep pointing to a segment that is gone from the others. The other side isn't
    // told: up still has its link to a.
    a.LinkReplace(&up, &twin);
    EXPECT_TRUE(a.Prev == &twin && a.Ends[1].Closest == &twin && a.GetNextSeg(0, 0) == &twin);
    a.LinkRemove(&twin);
    EXPECT_TRUE(!a.Prev && !a.Ends[1].Closest && !a.GetNextSeg(0, 0));
    EXPECT_EQ(up.GetNextSeg(0, 0), &a);
}

TEST(KylSeg2D, IsCutInTwo) {
    KylSeg2D a = Make({0, 0, 0}, {4, 0, 4});
    KylSeg2D before({-1, 1, 0}, {0, 0, 0}, nullptr, 0, &a, 0), after({4, 0, 4}, {5, 1, 0}, &a, 1, nullptr, 0);
    KylSeg2D back({0, 0, 0}, {4, 0, 4}, &a, 0, &a, 1);  // meets it at both ends
    back.LinkAdd(1, &a, 1, 1);
    a.Prev = &before, before.Next = &a, a.Next = &after, after.Prev = &a;

    // The new segment takes the part before the cut and a keeps the rest. Whatever met the old
    // start must therefore be handed to the new segment, while the links at the far end stay with
    // a.
    KylSeg2D start(a, {1, 0, 1});
    // Length is measured in plan: the new part is 1 long although it also rises by 1.
    EXPECT_EQ(start.Length, 1.0);
    EXPECT_EQ(a.Length, 3.0);
    // Positions count from the new start of a, so x = 2 gives 1, and the distance of 7 to the side
    // doesn't matter.
    EXPECT_EQ(a.PositionOf({2, 7, 0}), 1.0);
    EXPECT_EQ(before.Next, &start);
    EXPECT_EQ(start.Prev, &before);
    EXPECT_EQ(start.Next, &a);
    EXPECT_EQ(a.Prev, &start);
    EXPECT_EQ(after.Prev, &a);
    EXPECT_EQ(before.Ends[1].Links, (std::vector<KylSeg2D*>{&start}));
    EXPECT_EQ(start.Ends[1].Links, (std::vector<KylSeg2D*>{&a}));
    EXPECT_EQ(a.Ends[0].Links, (std::vector<KylSeg2D*>{&start}));
    // This one met a at both ends, so only its link at the start may change to the new segment.
    EXPECT_EQ(back.Ends[0].Links, (std::vector<KylSeg2D*>{&start}));
    EXPECT_EQ(back.Ends[1].Links, (std::vector<KylSeg2D*>{&a}));
}

TEST(KylSeg2D, TellsTheSideOfAContour) {
    // A square, anticlockwise: its inside is on the left.
    const GPointDouble corners[] = {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}};
    std::vector<std::unique_ptr<KylSeg2D>> sides;
    for (int i = 0; i < 4; ++i) sides.push_back(std::make_unique<KylSeg2D>(corners[i], corners[(i + 1) % 4]));
    for (int i = 0; i < 4; ++i) {
        // The contour needs both: the links at each corner, and Next and Prev for walking along
        // it.
        sides[i]->LinkAdd(1, sides[(i + 1) % 4].get(), 0, 1);
        sides[i]->Next = sides[(i + 1) % 4].get();
        sides[(i + 1) % 4]->Prev = sides[i].get();
    }
    const auto sideOf = [&](const GPointDouble& p, int segment, int end) {
        return KylSeg2D::SideOnVrtxCont(p, sides[segment].get(), end);
    };
    for (const int end : {0, 1}) {
        const int segment = end == 0 ? 1 : 0;  // both have the corner (4, 0)
        // Inside is 2, outside is 3. At this convex corner a point is inside only when it is left
        // of both sides: (5, 1) is left of the first side but right of the second, and (3, -1) the
        // other way round, so both are outside. Asking from either side of the corner must give
        // the same answer.
        EXPECT_EQ(sideOf({3, 1, 0}, segment, end), 2);
        EXPECT_EQ(sideOf({5, -1, 0}, segment, end), 3);
        EXPECT_EQ(sideOf({5, 1, 0}, segment, end), 3);
        EXPECT_EQ(sideOf({3, -1, 0}, segment, end), 3);
        EXPECT_EQ(sideOf({2, 0, 0}, segment, end), -1) << "on the contour";
        EXPECT_EQ(sideOf({4, 2, 0}, segment, end), -1);
    }
    EXPECT_EQ(KylSeg2D::SideOnVrtxCont({0, 0, 0}, std::make_unique<KylSeg2D>(corners[0], corners[1]).get(), 0), -1);

    // What starts on a corner, and what comes near, remembers the side.
    KylSeg2D inwards({4, 0, 0}, {3, 1, 0}, sides[1].get(), 0, nullptr, 0);
    EXPECT_EQ(inwards.Ends[0].Side, 2);
    EXPECT_EQ(inwards.Ends[0].Closest, sides[1].get());
    KylSeg2D outside = Make({1, -1, 0}, {9, -3, 0});
    GPointDouble out[2];
    // None of these calls finds a meeting, yet each compares the ends with another side and keeps
    // the nearest. The start (1, -1) is 1 below the first side. The end (9, -3) is nearest to the
    // corner (4, 0), with a squared distance of 25 + 9 = 34.
    for (const auto& side : sides) outside.Intersect(*side, out);
    EXPECT_EQ(outside.Ends[0].Side, 3);
    EXPECT_EQ(outside.Ends[0].Closest, sides[0].get());
    EXPECT_DOUBLE_EQ(outside.Ends[0].ClosestSquareDistance, 1.0);
    EXPECT_EQ(outside.Ends[1].Side, 1) << "beyond the end of the first side";
    EXPECT_DOUBLE_EQ(outside.Ends[1].ClosestSquareDistance, 34.0);
    // Side moves with its end, so the 3 recorded at the old start is now at end 1.
    outside.Reverse();
    EXPECT_EQ(outside.Ends[1].Side, 3);
}

}  // namespace
}  // namespace kyl::Partition::Segment
