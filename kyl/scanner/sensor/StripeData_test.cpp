/*
 * Checks stripes by one sample of five points, two runs and an edge point, whose values follow
 * from the point numbers, so that expected results can be worked out by hand. The sample is moved
 * by a matrix, copied with and without its data, moved from and back, cut, enlarged and added to a
 * cloud. Tests compare the numbers of points, runs and edge points first where only the amount
 * matters. The last test is about KylScannerData, whose copy must not depend on the memory that
 * its source points to.
 */
#include "kyl/scanner/sensor/StripeData.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloudExt.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/scanner/sensor/KylScannerData.h"

namespace kyl::Scanner {
namespace {

// Five points along x with their numbers as values, in the runs 0 to 1 and 2 to 4, and an edge point.
StripeData FivePoints() {
    const GVector3 direction(1, 0, 0);
    const GPointDouble position(0, 0, 9);
    StripeData stripe(&direction, &position, true);
    GPointDouble* points = nullptr;
    // The bounds 1 and 2 are stored as complements, so the tests also cover ends that aren't
    // clean.
    std::ranges::copy(std::array{0, ~1, ~2, 4}, stripe.ReAlloc(5, 2, &points));
    for (unsigned i = 0; i < 5; ++i) {
        points[i] = GPointDouble(i, 0, 0);
        stripe.GetValues()[i] = i;
        stripe.GetExtraValues()[i] = 10 * i;
    }
    // The edge point is a copy of point 4, and doesn't follow when that one is moved or dropped.
    stripe.SetEdgePoints(stripe.GetPoints().last(1));
    stripe.StoredTag = 7;
    return stripe;
}

std::array<std::size_t, 3> Counts(const StripeData& stripe) {
    return {stripe.GetPointCount(), stripe.GetRunCount(), stripe.GetEdgePoints().size()};
}
constexpr std::array<std::size_t, 3> All{5, 2, 1}, None{};

TEST(StripeData, TransformsWhatIsKnown) {
    Math::Algebra::Matrix3x4 matrix;
    // Turns x into y and y into -x, then shifts: point (4, 0, 0) becomes (0, 4, 0) and then (10,
    // 24, 30). The direction is turned only.
    matrix.SetRow(0, {0, -1, 0});
    matrix.SetRow(1, {1, 0, 0});
    matrix.t = {10, 20, 30};
    StripeData stripe = FivePoints();
    stripe.Transform(matrix);
    EXPECT_EQ(stripe.Direction, GVector3(0, 1, 0));
    EXPECT_EQ(stripe.Position, GPointDouble(10, 20, 39));
    EXPECT_EQ(stripe.GetPoints()[4], GPointDouble(10, 24, 30));
    EXPECT_EQ(stripe.GetEdgePoints()[0], GPointDouble(4, 0, 0));

    // A null vector and a NaN coordinate aren't valid, so both count as unknown and the members
    // keep their defaults.
    const GVector3 null;
    const GPointDouble nowhere(0, std::nan(""), 0);
    StripeData unknown(&null, &nowhere, false);
    unknown.Transform(matrix);
    EXPECT_FALSE(unknown.HasDirection || unknown.HasPosition);
    EXPECT_EQ(unknown.Position, GPointDouble());
}

TEST(StripeData, CopiesAndMoves) {
    StripeData stripe = FivePoints();
    const StripeData copy(stripe), bare(stripe, false);
    EXPECT_EQ(Counts(copy), All);
    EXPECT_EQ(copy.GetExtraValues()[3], 30u);
    EXPECT_EQ(Counts(bare), None);
    EXPECT_TRUE(bare.HasExtraValues() && bare.HasPosition && bare.StoredTag == 7);

    StripeData moved(std::move(stripe));
    EXPECT_EQ(Counts(moved), All);
    // The source is read after the move on purpose: it must be empty but still know its scanner.
    EXPECT_EQ(Counts(stripe), None);
    EXPECT_TRUE(stripe.HasPosition && !stripe.HasExtraValues());
    stripe = std::move(moved);
    EXPECT_EQ(Counts(stripe), All);
    EXPECT_EQ(Counts(moved), None);
}

TEST(StripeData, RunsAreCutByShrinkingAndOutliveNoGrowth) {
    StripeData stripe = FivePoints();
    EXPECT_EQ(stripe.GetRun(0).size(), 2u);
    EXPECT_EQ(stripe.GetRun(1).front(), GPointDouble(2, 0, 0));
    EXPECT_TRUE(stripe.GetRun(2).empty());

    stripe.ReSize(4);
    EXPECT_EQ(stripe.GetRun(1).size(), 2u);
    EXPECT_EQ(stripe.GetRunTable()[3], 3);
    // More than the present 4 points only reserves memory, so the count stays while the runs go.
    stripe.ReSize(9);
    EXPECT_EQ(stripe.GetPointCount(), 4u);
    EXPECT_EQ(stripe.GetRunCount(), 0u);

    EXPECT_EQ(stripe.ReAlloc(6, 0), nullptr);
    // The fifth value, 40, was lost when the stripe was cut to 4 points, so growing to 6 brings 0
    // in its place.
    EXPECT_TRUE(std::ranges::equal(stripe.GetExtraValues(), std::array{0u, 10u, 20u, 30u, 0u, 0u}));
}

TEST(StripeData, GoesIntoACloud) {
    StripeData stripe = FivePoints();
    Data::Cloud::PointCloudExt cloud;
    EXPECT_EQ(cloud.AddStripe(StripeData()), 0);
    EXPECT_EQ(cloud.AddStripe(stripe), 5);
    ASSERT_EQ(cloud.GetPointCount(), 5u);
    EXPECT_TRUE(cloud.GetPoint(3).IsEqual({3, 0, 0}));
}

TEST(KylScannerData, ACopyOwnsItsPoints) {
    GPointDouble points[2] = {{1, 2, 3}, {4, 5, 6}};
    KylScannerData borrowed;
    borrowed.SecondPoint = borrowed.Points = borrowed.SecondPoints = points;
    borrowed.PointCount = 2;
    borrowed.SecondPointCount = -1;
    borrowed.FirstWord = 5;

    const KylScannerData copy(borrowed);
    // Overwrites the borrowed memory; a copy that still pointed there would now show zeros.
    points[0] = points[1] = {};
    EXPECT_EQ(copy.OwnerFlags, KylScannerData::OwnsPoints);
    EXPECT_EQ(*copy.SecondPoint, GPointDouble(1, 2, 3));
    EXPECT_EQ(copy.Points[copy.PointCount - 1], GPointDouble(4, 5, 6));
    // A negative count gives the copy no second points, and the 5 in FirstWord isn't taken over.
    EXPECT_TRUE(!copy.FirstPoint && !copy.SecondPoints && copy.SecondPointCount == 0 && copy.FirstWord == 0);
}

}  // namespace
}  // namespace kyl::Scanner
