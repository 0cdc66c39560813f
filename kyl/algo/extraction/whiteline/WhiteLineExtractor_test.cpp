/*
 * Checks the search for a marking's middle, and its single steps, on artificial roads whose paint
 * is known exactly. Road lays out a jittered grid of points and lets a Paint function decide which
 * are bright, and WithValues stores the reflectances in two ways, so that either source can be
 * read. Results are measured in the road's own directions, from Origin along and across the
 * stripe. Further tests use small lists of values, a plain rectangle and hard clouds.
 */
#include "kyl/algo/extraction/whiteline/WhiteLineExtractor.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Extraction::WhiteLineExtractor {
namespace {

using namespace Testing;
using Data::Cloud::CloudRange;
using Data::Primitive::ColorValue;
using Reflectance = Data::ExtraData::CloudIntensityNewExtraData;
using Paint = std::function<bool(double along, double across)>;

int FromExtraData() { return General::GetFactoryTypeId<Reflectance>(); }

// The road climbs, and runs askew to the axes and to the rows of its points.
const GPointDouble Origin(6e5, 5e6, 300);
// The two directions are perpendicular, as -3 + 3 + 0 = 0, so a dot product with one of them gives
// the coordinate that At was called with.
const GVector3 Along = GVector3(3, 1, 0.2).Normalized(), Across = GVector3(-1, 3, 0).Normalized();
GPointDouble At(double along, double across) { return Origin + along * Along + across * Across; }

// A stripe 0.15 wide without ends. The position along it doesn't matter, which is why
// CountOffStripe can pass 0.
bool Stripe(double, double across) { return std::abs(across) < 0.075; }

// With the values both as extra data and as intensities.
GCloud WithValues(const std::vector<GPointDouble>& points, const std::vector<float>& values) {
    GCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPointInMemory(p);
    // The intensities are compressed for a range from 0 to 1. Tests with values far beyond it,
    // such as 63 or 100, read the extra data instead.
    cloud.SetType(GCloud::Intensity, 0.0f, 1.0f, nullptr, true);
    std::size_t i = 0;
    namespace Component = Data::Cloud::Component;
    for (auto&& [value, colour] :
         CloudRange(cloud, Component::WriteExtraData<Reflectance>(), Component::WriteUntypedColor())) {
        // Relies on the range visiting the points in the order in which they were added.
        value = values[i++];
        colour.SetCompressedValue(value, cloud.GetValMin(), cloud.GetValMax());
    }
    return cloud;
}

// With points every 0.01, on lines that are so many times as far apart.
GCloud Road(const Paint& isPainted, float paint = 0.8f, float ground = 0.2f, int sparser = 1) {
    // The fixed seed makes each call lay out the same jitter, so the tolerances below don't depend
    // on chance.
    Random random(4);
    std::vector<GPointDouble> points;
    std::vector<float> values;
    for (int i = -65; i <= 65; i += sparser) {
        for (int j = -65; j <= 65; ++j) {
            // The factors 0.96 and 0.28 turn the grid without stretching it, as their squares add
            // up to 1. Its half width of 0.65 leaves room for a sphere of 0.5 around the origin.
            const double along = 0.01 * (0.96 * i - 0.28 * j + random.Number(-0.3, 0.3));
            const double across = 0.01 * (0.28 * i + 0.96 * j + random.Number(-0.3, 0.3));
            points.push_back(At(along, across) + GVector3(0, 0, random.Gaussian(0.001)));
            // The noise of 0.05 leaves a wide gap between the default levels: ground stays below
            // about 0.25 and paint above about 0.75.
            values.push_back((isPainted(along, across) ? paint : ground) + float(random.Number(-0.05, 0.05)));
        }
    }
    return WithValues(points, values);
}

int CountOffStripe(const GCloud& cloud) {
    int count = 0;
    // Across has no height component, so the noise in z doesn't move a point over the edge of the
    // stripe.
    for (const GPointDouble& p : CloudRange(cloud, Data::Cloud::Component::Coordinate()))
        count += !Stripe(0.0, Dot(p - Origin, Across));
    return count;
}

TEST(WhiteLineExtractor, TellsPaintFromGround) {
    for (const unsigned options : {0u, unsigned(CloudOption::DarkPaint)}) {
        const GCloud road = options ? Road(Stripe, 0.2f, 0.8f) : Road(Stripe);
        for (const int source : {FromColorValues, FromExtraData()}) {
            GCloud white, below;
            ASSERT_EQ(ExtractWhiteLineCloud(road, Origin, 0.5, options, white, &below, source), CloudResult::Done);
            // A disc of radius 0.5 with one point for each 0.01 by 0.01 holds about pi * 0.25 /
            // 0.0001 = pi * 2500 points. Both clouds together must account for them.
            EXPECT_NEAR(double(white.GetNumber() + below.GetNumber()), M_PI * 2500, 30);
            EXPECT_LE(CountOffStripe(white), 2);
            EXPECT_NEAR(CountOffStripe(below), double(below.GetNumber()), 2);
        }
    }
}

TEST(WhiteLineExtractor, KeepsTheLargestStroke) {
    // The second stroke begins at 0.4, so the sphere cuts only a small cap of about 400 points
    // from it, and the stripe is the larger part.
    const GCloud road = Road([](double along, double across) { return Stripe(along, across) || across > 0.4; });
    GCloud white;
    ASSERT_EQ(ExtractWhiteLineCloud(road, Origin, 0.5, CloudOption::LargestPart, white, nullptr, FromColorValues), 0u);
    // The stripe within the sphere is about 1.0 by 0.15, which makes 1500 points.
    EXPECT_NEAR(double(white.GetNumber()), 1500, 30);
    EXPECT_LE(CountOffStripe(white), 2);
}

TEST(WhiteLineExtractor, KeepsAStrokeWholeAcrossScanLines) {
    // The lines are 0.05 and 0.1 apart, with points every 0.01 on them. Twice the mean spacing
    // wouldn't bridge that, and the stroke would fall into pieces of some 16 points, one for each
    // line.
    for (const int sparser : {5, 10}) {
        const GCloud road = Road(Stripe, 0.8f, 0.2f, sparser);
        GCloud all, largest;
        ASSERT_EQ(ExtractWhiteLineCloud(road, Origin, 0.5, 0, all, nullptr, FromColorValues), 0u);
        ASSERT_EQ(ExtractWhiteLineCloud(road, Origin, 0.5, CloudOption::LargestPart, largest, nullptr, FromColorValues),
                  0u);
        EXPECT_EQ(largest.GetNumber(), all.GetNumber());
    }
}

TEST(WhiteLineExtractor, FindsTheCentreLineAlsoInWornPaint) {
    const auto worn = [](double along, double across) {
        // Leaves a bare spot of radius 0.04 on the centre line. It gives the mesh a hole, whose
        // border must not be taken for the outline.
        return Stripe(along, across) && std::hypot(along - 0.1, across) > 0.04;
    };
    for (const Paint& paint : {Paint(Stripe), Paint(worn)}) {
        const GCloud road = Road(paint);
        // The outermost seed, at -0.12, lies beside the paint, whose edge is at -0.075.
        for (const double across : {-0.12, -0.06, 0.0, 0.03, 0.068}) {
            SCOPED_TRACE(across);
            GPointDouble median;
            WhiteLineSubResults parts;
            // The same number serves as the position along the road, so the median is also
            // expected there.
            ASSERT_EQ(GetMedianPoint(road, At(across, across), 0.5, MedianOption::KeepBelowThreshold, median, &parts,
                                     FromColorValues),
                      MedianResult::Found);
            EXPECT_NEAR(Dot(median - Origin, Across), 0.0, 0.01);
            EXPECT_NEAR(Dot(median - Origin, Along), across, 0.05);
            // A strip of 1.0 by 0.15 has a perimeter of 2.3 and an area of 0.15. The mesh only
            // reaches the outermost points within the paint, so both come out slightly smaller.
            EXPECT_NEAR(parts.Contour.GetLength(), 2.25, 0.2);
            EXPECT_GT(parts.BelowThresholdCloud.GetNumber(), parts.WhiteLineCloud.GetNumber());
            EXPECT_NEAR(parts.SmoothMesh.GetSurface(), 0.14, 0.02);
        }
    }
}

TEST(WhiteLineExtractor, FindsTheEndOfADash) {
    for (const double way : {-1.0, 1.0}) {
        // The dash ends at Origin, with its paint on the side where way * along is negative, so
        // both directions are tried.
        const GCloud road =
            Road([&](double along, double across) { return Stripe(along, across) && way * along < 0.0; });
        GPointDouble median;
        // Even at 0.04 the end is nearer, being 0.02 away, while the side is 0.035 away.
        for (const double across : {-0.03, 0.0, 0.04}) {
            ASSERT_EQ(GetMedianPoint(road, At(-way * 0.02, across), 0.5, 0, median, nullptr, FromExtraData()), 0u);
            ExpectNear(median, Origin, 0.02);
        }
        ASSERT_EQ(GetMedianPoint(road, At(-way * 0.15, 0.04), 0.5, 0, median, nullptr, FromExtraData()), 0u);
        ExpectNear(median, At(-way * 0.15, 0.0), 0.02);  // nearer to the side than to the end
    }
}

TEST(WhiteLineExtractor, FindsTheThresholdAmongValidValues) {
    constexpr float None = ColorValue::NoValue;
    // A threshold of -1 stands for one that was not written. With 0.1 and 0.9 every split is
    // equally good, so the first counts, and the threshold is the upper edge of bin 0. The last
    // case repeats the one before with invalid values added, which must not shift the result.
    const struct {
        std::vector<float> values;
        unsigned result;
        double threshold;
    } cases[] = {{{}, ThresholdResult::EmptyCloud, -1},
                 {{0.5f, 0.5f}, ThresholdResult::NoContrast, -1},
                 {{None, None}, ThresholdResult::NoContrast, -1},
                 {{-INFINITY, 0.5f}, ThresholdResult::InfiniteValue, -1},
                 {{0.1f, 0.9f}, ThresholdResult::Found, 0.1 + 0.8 / 63},
                 {{0, 10.5f, 50, 63}, ThresholdResult::Found, 11},
                 {{0, 10.5f, 50, 63, None, None, None, None, None, None, NAN}, ThresholdResult::Found, 11}};
    for (const auto& c : cases) {
        double threshold = -1;
        const GCloud cloud = WithValues(Random().Points(c.values.size()), c.values);
        EXPECT_EQ(ComputeReflectThreshold(cloud, threshold, FromExtraData()), c.result);
        EXPECT_NEAR(threshold, c.threshold, 1e-6);
    }
}

TEST(WhiteLineExtractor, ReadsAQuadrilateral) {
    const GMultiLine outline = Polylines::Rectangle(2.0, 0.15).Convert();
    // The longest side of 2 equals the diameter here. With a radius of 1.5 it misses the diameter
    // by 1, far more than the allowed 0.15.
    EXPECT_FALSE(IsLineExtremity(1.0, outline));
    EXPECT_TRUE(IsLineExtremity(1.5, outline));
    // Sides of such a small figure are nowhere near 18, so false can only come from the check for
    // a quadrilateral.
    EXPECT_FALSE(IsLineExtremity(9.0, Polylines::Circle(1.0, 5).Convert()));
    // The middle of the far side, at (2, 0.075), is 1.95 away from the seed and so lies on the
    // sphere. The side at x = 0 is therefore the end.
    const GMultiLine edge = GetExtremityEdge({0.05, 0.07, 0}, 1.95, outline);
    EXPECT_EQ(edge.GetPoints(), (std::vector<GPointDouble>{{0, 0.15, 0}, {0, 0, 0}}));
    // The end is 0.05 away and the nearest long side 0.07. The next seed is only 0.01 from a long
    // side.
    EXPECT_TRUE(IsClosestLineOfTheContour({0.05, 0.07, 0}, outline, edge));
    EXPECT_FALSE(IsClosestLineOfTheContour({0.05, 0.01, 0}, outline, edge));
}

TEST(WhiteLineExtractor, TellsWhatIsMissing) {
    // A spot of radius 0.012 covers four or five grid points, fewer than the ten required. At 100
    // they stand out so far from the ground that they alone reach the threshold.
    const GCloud road = Road([](double along, double across) { return std::hypot(along, across) < 0.012; }, 100.0f);
    GPointDouble median(1, 2, 3);
    EXPECT_EQ(GetMedianPoint(road, Origin, 0.0, 0, median, nullptr, FromExtraData()), MedianResult::InvalidRadius);
    EXPECT_EQ(GetMedianPoint(road, At(9, 0), 0.5, 0, median, nullptr, FromExtraData()),
              MedianResult::TooFewPointsInSphere);
    EXPECT_EQ(GetMedianPoint(road, Origin, 0.5, 0, median, nullptr, 123456), MedianResult::NoThreshold);
    // Unlike the number above, this is the id of a real type, but one that the road doesn't carry.
    const int absent = General::GetFactoryTypeId<Data::ExtraData::CloudMaxProbabilityExtraData>();
    EXPECT_EQ(GetMedianPoint(road, Origin, 0.5, 0, median, nullptr, absent), MedianResult::NoThreshold);
    EXPECT_EQ(GetMedianPoint(road, Origin, 0.5, 0, median, nullptr, FromExtraData()), MedianResult::TooFewWhitePoints);
    // None of the failures may have touched the median.
    ExpectNear(median, {1, 2, 3});
}

TEST(WhiteLineExtractor, CopesWithHardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        GPointDouble median;
        EXPECT_NE(GetMedianPoint(cloud.Convert(), c.origin, 9 * c.size, 0, median, nullptr, FromColorValues), 0u);
        int i = 0;
        // Gives two of every three points a 1 and the third a 0, so that there is contrast and the
        // steps after the threshold get to run.
        for (float& value : CloudRange(cloud, Data::Cloud::Component::WriteExtraData<Reflectance>()))
            value = ++i % 3 != 0;
        for (const unsigned options : {0u, 1u}) {
            const unsigned result =
                GetMedianPoint(cloud.Convert(), c.origin, 9 * c.size, options, median, nullptr, FromExtraData());
            // Either a median or an ordinary failure will do; only the code for a caught exception
            // is ruled out.
            EXPECT_LT(result, MedianResult::Exception);
            EXPECT_TRUE(IsFinite(median));
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction::WhiteLineExtractor
