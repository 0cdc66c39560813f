/*
 * Runs the filter on stripes whose right answer is known: short profiles written out by hand, and
 * rays simulated over a height function with seeded noise. StripeOf gives each point its index as
 * extra value, so the extra values of a result tell which input points it comes from. Settings are
 * held in a Recipe, and Filtered makes a new filter from one and expects it to succeed. A few
 * tests reach past the filter to a stage, the spline or a helper. The last two check that results
 * don't depend on threads or on earlier stripes, and that degenerate clouds give finite points and
 * ordered runs.
 */
#include "kyl/scanner/filter/StripeFilter.h"

#include <gtest/gtest.h>

#include <numeric>
#include <thread>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/scanner/filter/StripeFilterWork_internal.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/SimulatedScanner.h"

namespace kyl::Scanner {
namespace {

using namespace Testing;
using Mode = StripeFilter::Mode;
using Option = StripeFilter::Option;
using Code = StripeFilter::Code;
using Ints = std::vector<int>;
using Points = std::span<const GPointDouble>;

// A recipe left as it is cuts at steps longer than 1 and wants three points, but tests no angles
// and fits nothing. The fields are in the order of the constructor's parameters, and designated
// initializers have to keep to it.
struct Recipe {
    double Gap = 1.0;
    unsigned Least = 3;
    double Turn = -1.0, Incidence = -1.0, Smoothing = 0.0, Deviation = 0.0, Length = 0.0;
    unsigned Options = 0;
    double Tolerance = 0.0, Parameter = 0.0;
    std::optional<bool> Impose = {};

    StripeFilter Make() const {
        return {Gap, Least, Turn, Incidence, Smoothing, Deviation, Length, Options, Tolerance, Parameter, Impose};
    }
};

// Seen from above. The extra value of a point is its index.
StripeData StripeOf(Points points) {
    StripeData stripe(&GVector3::ZDir, nullptr, true);
    stripe.ReAlloc(unsigned(points.size()), 0);
    std::ranges::copy(points, stripe.GetPoints().begin());
    std::iota(stripe.GetExtraValues().begin(), stripe.GetExtraValues().end(), 0u);
    return stripe;
}

// Points beyond the end of "heights" get the height 0.
StripeData Profile(const std::vector<double>& xs, const std::vector<double>& heights = {}) {
    std::vector<GPointDouble> points;
    for (std::size_t i = 0; i < xs.size(); ++i) points.emplace_back(xs[i], 0.0, i < heights.size() ? heights[i] : 0.0);
    return StripeOf(points);
}

// 1000 rays from x = -50 on, 0.1 apart.
StripeData Scan(const std::function<double(double)>& height, double noise, unsigned seed = 1) {
    // Ray i is at x = -50 + 0.1 i, so the corner of Vee is at ray 500.
    SimulatedScanner scanner{.Height = [&](double x, double) { return height(x); }, .Spacing = 0.1, .Noise = noise};
    scanner.Chance = Random(seed);
    return StripeOf(scanner.Stripe({-50, 0, 0}, GVector3::XDir, 1000).GetPoints());
}
double Flat(double) { return 0.0; }
double Vee(double x) { return std::abs(x); }
// The root stays real, as a scan reaches no farther than 50 from the middle.
double Arc(double x) { return std::sqrt(80.0 * 80.0 - x * x); }

// With a spike at x = -30, and without the points from 20 to 25.
StripeData FaultyVee(unsigned seed = 1) {
    const StripeData whole = Scan(Vee, 0.01, seed);
    std::vector<GPointDouble> points(whole.GetPoints().begin(), whole.GetPoints().end());
    // Ray 200 is at x = -30. The rays erased below are 700 to 749, so 950 points remain, with a
    // step of about 7.2 across the hole. They are numbered anew afterwards: the extra values are
    // indices among the 950.
    points[200].z += 5.0;
    points.erase(points.begin() + 700, points.begin() + 750);
    return StripeOf(points);
}

StripeData Filtered(const StripeData& in, const Recipe& setup) {
    StripeData out;
    EXPECT_EQ(setup.Make().FilterStripe(in, out), Code::Done);
    return out;
}

Ints RunsOf(const StripeData& s) { return {s.GetRunTable().begin(), s.GetRunTable().end()}; }
Ints SourcesOf(const StripeData& s) { return {s.GetExtraValues().begin(), s.GetExtraValues().end()}; }

double DistanceToPolyline(const GPointDouble& p, Points line) {
    // With fewer than two points the distance stays infinite, so that a check against an upper
    // bound fails instead of passing for want of lines.
    double least = INFINITY;
    for (std::size_t i = 1; i < line.size(); ++i)
        least = std::min(least, Math::Distance::SquareDistPtLine3D(p, line[i - 1], line[i]));
    return std::sqrt(least);
}

double ErrorOf(const StripeData& stripe, const std::function<double(double)>& height) {  // root mean square
    double squares = 0.0;
    for (const GPointDouble& p : stripe.GetPoints()) squares += std::pow(p.z - height(p.x), 2);
    // An empty stripe gives 0 / 0, a NaN, which fails any EXPECT_LT.
    return std::sqrt(squares / stripe.GetPointCount());
}

double LongestStep(Points points) {
    double longest = 0.0;
    for (std::size_t i = 1; i < points.size(); ++i) longest = std::max(longest, (points[i] - points[i - 1]).Length());
    return longest;
}

// ---- Splitting

TEST(StripeFilter, DropsAndSplitsByItsRules) {
    const std::vector<double> even = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, gapped = {0, 1, 2, 3, 4, 9, 10, 11, 12, 13};
    const Ints all = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
    // "kept" holds indices of input points, "runs" the first and last position of each run in the
    // output, complemented where the end isn't clean. In "a spike of two", points 4 and 5 are
    // dropped: the step from 3 to 6 is 3 long, within the gap of 4, so one run goes from 0 to 7.
    // In "a sharp turn", the turn at point 4 is a right angle, 1.57 and thus above 1.0. Without
    // that point the turns are pi / 4 and the step is 2, so the run holds together.
    const struct {
        const char* name;
        StripeData in;
        Recipe setup;
        Ints kept, runs;
    } cases[] = {
        {"too few", Profile({0, 1}), {}, {}, {}},
        {"one", Profile({0}), {.Least = 0}, {0}, {}},
        {"two, however far apart", Profile({0, 50}), {.Least = 2}, {0, 1}, {0, 1}},
        {"a gap", Profile(gapped), {.Gap = 4}, all, {0, 4, 5, 9}},
        {"a gap that adapts", Profile(gapped), {.Gap = 0, .Impose = false}, all, {0, 4, 5, 9}},
        {"no limit: the way back drops the point before the long step",
         Profile(gapped),
         {.Gap = 0},
         {0, 1, 2, 3, 5, 6, 7, 8, 9},
         {0, 8}},
        {"a spike of two", Profile(even, {0, 0, 0, 0, 9, 9}), {.Gap = 4}, {0, 1, 2, 3, 6, 7, 8, 9}, {0, 7}},
        {"no number", Profile(even, {0, NAN}), {.Gap = 4}, {0, 2, 3, 4, 5, 6, 7, 8, 9}, {~0, 8}},
        {"a short tail", Profile({0, 1, 2, 3, 4, 20, 21}), {.Gap = 4}, {0, 1, 2, 3, 4}, {0, ~4}},
        {"a short head", Profile({0, 1, 2, 3, 20, 21, 22}), {.Gap = 4}, {4, 5, 6}, {0, 2}},
        {"a gap that only the way back sees",
         Profile({0, 4, 8, 12, 16, 20, 21, 22, 23, 24}),
         {.Gap = 0, .Impose = false},
         all,
         {0, 4, 5, 9}},
        {"a sharp turn",
         Profile(even, {4, 3, 2, 1, 0, 1, 2, 3, 4, 5}),
         {.Gap = 4, .Turn = 1.0},
         {0, 1, 2, 3, 5, 6, 7, 8, 9},
         {0, 8}},
        {"a wall along the sight",
         Profile({0, 1, 2, 3, 4, 5, 5, 5, 5, 5, 6, 7, 8}, {4, 4, 4, 4, 4, 4, 3, 2, 1}),
         {.Gap = 4, .Incidence = 0.3},
         {0, 1, 2, 3, 4, 5, 9, 10, 11, 12},
         {0, ~5, ~6, 9}},
        {"a mode without points", Profile(even), {.Gap = 4, .Deviation = 1, .Options = Mode::Mask}, {}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const StripeData out = Filtered(c.in, c.setup);
        EXPECT_EQ(SourcesOf(out), c.kept);
        EXPECT_EQ(RunsOf(out), c.runs);
    }
}

TEST(StripeFilter, RefusalsLeaveOnlyTheScanner) {
    // "out" starts full, so that points left over from before would show.
    StripeData in = Profile({0, 0.5, 0.5, 1}), out = FaultyVee();
    in.TransientTag = 9;
    // A turn angle is needed for the refusal: the same pair at 0.5 passes the default filter
    // below, whose angle of 0 counts as a right one.
    EXPECT_EQ(Recipe{.Turn = 1.0}.Make().FilterStripe(in, out), Code::CoincidentPoints);
    EXPECT_EQ(out.GetPointCount(), 0u);
    EXPECT_EQ(out.TransientTag, 9u);
    // Input and output are the same object here, so the filter has to work from a copy.
    EXPECT_EQ(StripeFilter().FilterStripe(in, in), Code::Done);
    EXPECT_EQ(in.GetPointCount(), 4u);
    // StripeOf gives no position, so nothing is left to tell the line of sight.
    in.HasDirection = false;
    EXPECT_EQ(StripeFilter().FilterStripe(in, out), Code::NoScanner);
}

TEST(StripeFilter, TheDefaultForGapsCountsWhenAFilterIsSetUp) {
    StripeFilter::SetDefaultImposeHoleSize(false);
    const StripeFilter adaptive = Recipe{.Gap = 0}.Make();
    // The default is shared by the whole process. It is set back before anything is checked, so
    // that other tests find it as it was.
    StripeFilter::SetDefaultImposeHoleSize(true);
    StripeData out;
    // The copy must carry the setting along. With no limit for gaps, only the adaptive rule can
    // cut at the hole: two runs with it, one without.
    StripeFilter(adaptive).FilterStripe(FaultyVee(), out);
    EXPECT_EQ(out.GetRunCount(), 2u);
    EXPECT_EQ(Filtered(FaultyVee(), {.Gap = 0}).GetRunCount(), 1u);
}

TEST(StripeFilter, CorrespondenceOnlyGoesForwards) {
    // The search goes to 0 for 0.4. For 1.5 it goes on to 2, as a tie moves it forwards. It can't
    // return for 0 and stays at 2, and 9 takes it to 3.
    EXPECT_EQ(StripeFilter::GetIndexCorrespondance(Profile({0, 1, 2, 3}), Profile({0.4, 1.5, 0, 9})),
              (std::vector<unsigned>{0, 2, 2, 3}));
}

// ---- Smoothing and decimation

TEST(StripeFilter, SmoothingStaysWithinTheDeviation) {
    const StripeData in = FaultyVee(), kept = Filtered(in, {});
    // 950 points less the spike are 949. The 700 before the hole lose one and fill 0 to 698, and
    // the 250 behind it fill 699 to 948. The step over the spike is about 0.28, so it makes no
    // gap.
    EXPECT_EQ(RunsOf(kept), (Ints{0, 698, 699, 948}));
    for (const double deviation : {0.002, 0.03}) {
        const StripeData out = Filtered(in, {.Smoothing = 0.5, .Deviation = deviation, .Options = Option::ExtendEnds});
        ASSERT_EQ(RunsOf(out), RunsOf(kept));
        for (unsigned i = 0; i < out.GetPointCount(); ++i) {
            // 16 kept points around the i-th. The clamp keeps them inside at both ends: i = 0
            // looks at 0 to 15, i = 948 at 933 to 948. That is enough, as smoothing moves a point
            // only a little, and it spares a walk along the whole stripe for each.
            const Points near = kept.GetPoints().subspan(std::clamp(i, 5u, 938u) - 5, 16);
            EXPECT_LE(DistanceToPolyline(out.GetPoints()[i], near), deviation + 1e-12) << i;
            EXPECT_NEAR(out.GetExtraValues()[i], kept.GetExtraValues()[i], 1);  // also behind the spike
        }
        // ExtendEnds has to move the ends too.
        EXPECT_NE(out.GetPoints()[0], in.GetPoints()[0]);
        // The noise is 0.01. A deviation of 0.002 leaves little room to reduce it, hence the
        // weaker bound.
        EXPECT_LT(ErrorOf(out, Vee), deviation > 0.01 ? 0.005 : 0.009);
    }
    // The points still go through the local frame and back, so they agree but for rounding.
    EXPECT_NEAR(ErrorOf(Filtered(in, {.Deviation = 0.03}), Vee), ErrorOf(kept, Vee), 1e-12);  // without a length
}

TEST(StripeFilter, SmoothingIsTheWeightedMeanOverTheWidestWindow) {
    const StripeData in = Profile({0, 1, 2, 3, 4}, {0, 0, 0.001, 0, 0});
    // The gap has to exceed 1, because the steps at the raised point are slightly longer than
    // that. The deviation is too large to limit anything.
    const StripeData out = Filtered(in, {.Gap = 4, .Smoothing = std::sqrt(0.8), .Deviation = 1});  // weights halve
    // A point's own weight is 2, that of its neighbours 1/2, of the next 1/4. The window reaches
    // equally far to both sides and ends with the run. Point 1 has one neighbour on its left, so
    // the weights sum up to 2 + 2 * 0.5 = 3, and the raised point counts 0.5.
    EXPECT_NEAR(out.GetPoints()[1].z, 0.001 * 0.5 / 3.0, 1e-9);
    // In the middle the window reaches two points to each side: 2 + 2 * 0.5 + 2 * 0.25 = 3.5.
    EXPECT_NEAR(out.GetPoints()[2].z, 0.001 * 2.0 / 3.5, 1e-9);
}

TEST(StripeFilter, DecimationKeepsCornersAndItsLength) {
    EXPECT_EQ(SourcesOf(Filtered(Scan(Flat, 0), {.Length = 200})), (Ints{0, 999}));
    const Ints fine = SourcesOf(Filtered(Scan(Flat, 0), {.Length = 3.25, .Options = Option::FineEnds}));
    // The steps are 1, 2, 4, 8, 16, 32 and again 32 points: at 0.1 apart, no more than 32 fit into
    // 3.25.
    EXPECT_EQ(Ints(fine.begin(), fine.begin() + 8), (Ints{0, 1, 3, 7, 15, 31, 63, 95}));
    EXPECT_LE(fine.back() - fine.end()[-2], 2);

    // Steps of 2 go through all combinations of GradualSteps, FineEnds and RandomSteps, without
    // ExtendEnds. The number also seeds the noise.
    for (unsigned options = 0; options < 16; options += 2) {
        for (const double length : {1.0, 2.3, 7.0}) {
            SCOPED_TRACE(testing::Message() << options << " " << length);
            const StripeData in = Scan(Vee, 0.002, options);
            const Recipe setup{.Smoothing = 0.3, .Deviation = 0.02, .Length = length, .Options = options};
            const StripeData out = Filtered(in, setup);
            const Ints sources = SourcesOf(out);
            // Finds a pair that doesn't increase, so no input point may be picked twice or out of
            // order.
            EXPECT_EQ(std::ranges::adjacent_find(sources, std::greater_equal()), sources.end());
            // The profile is about 141 long. With a length of 1 it needs some 141 steps, and up to
            // 279 points pass.
            EXPECT_LT(out.GetPointCount(), 30 + 250 / length);
            EXPECT_LE(LongestStep(out.GetPoints()), length);
            // Looks the other way, from the input to the result: no stretch may be cut short,
            // least of all the corner.
            for (unsigned i = 0; i < 1000; i += 4)
                EXPECT_LT(DistanceToPolyline(in.GetPoints()[i], out.GetPoints()), 0.04);
        }
    }
    // The long steps before the corner are divided.
    const auto stepsToCorner = [](unsigned options) {
        // Counts the picked rays from 441 to 498, just before the corner at 500. A step of 7 spans
        // up to 49 rays on this slope.
        return std::ranges::count_if(SourcesOf(Filtered(Scan(Vee, 0), {.Length = 7, .Options = options})),
                                     [](int i) { return i > 440 && i < 499; });
    };
    EXPECT_GT(stepsToCorner(Option::GradualSteps), stepsToCorner(0));
}

TEST(StripeFilter, GeometricSeriesReachTheirSums) {
    // 1 + 2 = 3, so the greatest ratio needs a single further term.
    EXPECT_EQ(GeometricSeriesRatio(3.0).Count, 1);
    for (const double sum : {3.0, 3.5, 7.0, 8.0, 40.0}) {
        const auto [count, ratio] = GeometricSeriesRatio(sum);
        // The closed form of the series. It would divide by 0 for a ratio of 1, which none of
        // these sums gives.
        EXPECT_NEAR((std::pow(ratio, count + 1) - 1.0) / (ratio - 1.0), sum, 0.01 * sum);
    }
}

// ---- Lines

TEST(StripeFilter, LinesFindTheCornerOfAVee) {
    for (unsigned seed = 1; seed <= 10; ++seed) {
        SCOPED_TRACE(seed);
        StripeData in = FaultyVee(seed);
        // A motion with a range of 1e6 makes the coordinates large, so that the fit depends on the
        // local frame for its accuracy.
        Matrix3x4 motion = Random(seed).Motion(1e6);
        in.Transform(motion);
        // The corner is a right angle, 1.57 and thus below the parameter 2, so it gives the one
        // edge point. The hole lies within a straight flank and must not give another.
        const StripeData lines =
            Filtered(in, {.Deviation = 0.05, .Options = Mode::Lines, .Tolerance = 0.5, .Parameter = 2});
        ASSERT_EQ(lines.GetEdgePoints().size(), 1u);
        ExpectNear(lines.GetEdgePoints()[0], motion * GPointDouble(), 0.05);
        StripeData polyline = Filtered(in, {.Deviation = 0.05, .Options = Mode::Polyline});
        // Moved back, so that the vertices can be compared with Vee.
        polyline.Transform(motion.Inverse());
        EXPECT_EQ(polyline.GetRunCount(), 2u);
        EXPECT_LT(polyline.GetPointCount(), 50u);
        EXPECT_LT(DistanceToPolyline({}, polyline.GetPoints()), 0.1);
        EXPECT_LT(ErrorOf(polyline, Vee), 0.02);
    }
}

TEST(StripeFilter, StraightRunsBecomeTheirEnds) {
    const StripeData in = Scan([](double x) { return 0.5 * x; }, 0);
    // A line takes about as many points as the tables have places, 200, so even a perfectly
    // straight run gets a vertex after every 201 points.
    EXPECT_EQ(SourcesOf(Filtered(in, {.Deviation = 0.05, .Options = Mode::Polyline})),
              (Ints{0, 201, 402, 603, 804, 999}));
    // Mode::Lines has to join these pieces again.
    EXPECT_EQ(SourcesOf(Filtered(in, {.Deviation = 0.05, .Options = Mode::Lines, .Parameter = 3})), (Ints{0, 999}));
    // A line of length 0.2 is shorter than the tolerance of 0.3 and is left out.
    EXPECT_EQ(
        Filtered(Profile({0, 0.1, 0.2}), {.Deviation = 1, .Options = Mode::Lines, .Tolerance = 0.3}).GetPointCount(),
        0u);

    const StripeData spread = Filtered(in, {.Deviation = 0.05, .Length = 2, .Options = Mode::Lines});
    EXPECT_LE(LongestStep(spread.GetPoints()), 2.0);
    EXPECT_TRUE(std::ranges::is_sorted(spread.GetPoints(), {}, &GPointDouble::x));
    EXPECT_LT(ErrorOf(spread, [](double x) { return 0.5 * x; }), 1e-9);
    // The line is about 111.7 long. Steps of at most 2 take at least 56, and the bound allows
    // about twice as many.
    EXPECT_LT(spread.GetPointCount(), 112u);
}

TEST(StripeFilter, AClosedProfileIsFittedInItsPlane) {
    std::vector<GPointDouble> points;
    // A circle of radius 5 in the plane of y and z. But for rounding its last point is its first,
    // so it can't give the plane, and the frame has to take the point farthest from the line of
    // sight.
    for (int i = 0; i <= 400; ++i) points.emplace_back(0, 5 * std::sin(i * M_PI / 200), 5 * std::cos(i * M_PI / 200));
    const StripeData out = Filtered(StripeOf(points), {.Deviation = 0.05, .Options = Mode::Lines, .Parameter = 2});
    EXPECT_TRUE(out.GetEdgePoints().empty());
    for (const GPointDouble& p : out.GetPoints()) EXPECT_NEAR(GVector3(p).Length(), 5.0, 0.05);
}

// ---- Splines

TEST(StripeFilter, SplinesHalveTheNoise) {
    // At x = 3 both parts have the height 3 and the slope 1, so only the curvature jumps, from 1/3
    // to 0.
    const auto fillet = [](double x) { return std::abs(x) < 3 ? 1.5 + x * x / 6 : std::abs(x); };
    for (const unsigned mode : {Mode::Spline, Mode::SplineByCurvature, Mode::SplineBySegments}) {
        SCOPED_TRACE(mode >> 7);
        // The parameter exceeds the radius of Arc, 80, so SplineByCurvature takes the arc for
        // bent.
        const Recipe setup{.Deviation = 0.15, .Options = mode, .Parameter = 100};
        EXPECT_LT(ErrorOf(Filtered(Scan(Arc, 0.01), setup), Arc), 0.005);
        EXPECT_LT(ErrorOf(Filtered(Scan(fillet, 0.01), setup), fillet), 0.015);  // its curvature jumps
        const StripeData corner = Filtered(Scan(Vee, 0.01), setup);
        // More than the deviation of 0.15, as a spline may exceed it next to a sharp corner.
        for (const GPointDouble& p : corner.GetPoints()) EXPECT_NEAR(p.z, Vee(p.x), 0.25);
        for (const std::size_t count : {2, 3, 4, 5, 203, 1000}) {  // a line stays as it is
            const StripeData line = Scan([](double x) { return 0.5 * x; }, 0);
            // This point is cut off by a gap and dropped, as a run needs two. The line then starts
            // at index 1, so the sources have to count in the input and not in the run.
            std::vector<GPointDouble> points(1, {-99, 0, 0});
            points.insert(points.end(), line.GetPoints().begin(), line.GetPoints().begin() + std::ptrdiff_t(count));
            const StripeData out =
                Filtered(StripeOf(points), {.Least = 2, .Deviation = 0.15, .Options = mode, .Parameter = 9});
            // There is a sample for each point, and a second one where two pieces meet.
            ASSERT_GE(out.GetPointCount(), count);
            for (unsigned i = 0; i < out.GetPointCount(); ++i)
                ExpectNear(out.GetPoints()[i], points[out.GetExtraValues()[i]], 1e-7);
        }
    }
}

TEST(StripeFilter, WhatHasASmallerRadiusIsBent) {
    // Two straight flanks, and an arc of radius 10 between x = -6 and 6.
    std::vector<GPointDouble> run;
    for (int i = -200; i <= 200; ++i) {
        const double x = 0.1 * i;
        // The stage is called without the filter, so the run is given in the local frame, as a
        // profile in x and y. At x = 6 arc and flank both have the height 8 and the slope -0.75.
        run.emplace_back(x, std::abs(x) < 6 ? std::sqrt(100 - x * x) : 12.5 - 0.75 * std::abs(x), 0.0);
    }
    // The arc has a radius of 10: bent for 20, but not for 5, and 0 bends nothing.
    for (const double radius : {0.0, 5.0, 20.0}) {
        const StripeFilterSettings settings{.Deviation = 0.03, .ModeParameter = radius};
        StripeFilterWork work(settings);
        work.Begin(run.size());
        FitSplineByCurvature(work, run);
        ASSERT_GT(work.Segments.size(), 6u);
        for (const StripeLineSegment& segment : work.Segments) {
            const double x = std::abs(segment.GetCentroid().x);
            // A segment near x = 6 may belong partly to the arc and partly to the flank.
            if (x > 5 && x < 8) continue;
            EXPECT_EQ(segment.IsBent, radius > 10 && x < 5) << radius << " at " << x;
        }
        // Bent segments are joined under longer cubics, so there are fewer pieces than segments
        // just when some are bent.
        EXPECT_EQ(work.Pieces.size() < work.Segments.size(), radius > 10) << radius;
    }
}

TEST(StripeFilter, ASplineKeepsToPrescribedEnds) {
    const StripeData stripe = Scan(Flat, 0);
    const PrecalculatedAlgo tables(0);
    std::vector<PolynomialFitAccumulator> pieces = {{stripe.GetPoints(), tables, 0}, {stripe.GetPoints(), tables, 9}};
    // The pieces cover the points 0 to 9 and 9 to 18, and share number 9 at x = -49.1.
    for (PolynomialFitAccumulator& piece : pieces) piece.AddNext(10);
    HermiteSpline spline;
    // The ends are set to the heights 1 and -1, off the points, which all have 0. A mere fit would
    // not go there.
    spline.Solve(pieces, tables, Knot{{-50, 0, 1}, {0.1, 0, 0}}, Knot{{-48.2, 0, -1}, {0.1, 0, 0}});
    std::vector<GPointDouble> samples;
    spline.Sample(pieces, samples);
    ExpectNear(samples.front(), {-50, 0, 1});
    // The joint is sampled twice, as 9 and as 10. It lies at height 0, since the two ends pull
    // equally in opposite directions.
    ExpectNear(samples.at(10), {-49.1, 0, 0}, 1e-9);
    ExpectNear(samples.back(), {-48.2, 0, -1});
}

// ---- All modes

TEST(StripeFilter, EightThreadsShareOne) {
    for (unsigned mode = 0; mode <= 5; ++mode) {
        const Recipe setup{.Smoothing = 0.3, .Deviation = 0.05, .Length = 2, .Options = mode << 7 | 15, .Parameter = 2};
        const StripeFilter shared = setup.Make();
        std::vector<StripeData> results(8);
        std::vector<std::jthread> threads;
        for (unsigned i = 0; i < 8; ++i)
            threads.emplace_back([&, i] {
                // The stripe of seed 99 comes first, so that the second call finds used working
                // memory, a used random engine and an output with points in it. None of them may
                // show in the result.
                for (const unsigned seed : {99u, i}) shared.FilterStripe(FaultyVee(seed), results[i]);
            });
        // Destroying a jthread joins it, so the results are complete from here on.
        threads.clear();
        StripeData alone;
        for (unsigned i = 0; i < 8; ++i) {
            shared.FilterStripe(FaultyVee(i), alone);
            EXPECT_TRUE(std::ranges::equal(results[i].GetPoints(), alone.GetPoints())) << mode;
        }
    }
}

TEST(StripeFilter, HardInputGivesSoundStripes) {
    StripeFilter filter;
    Random random(4);
    OnHardClouds([&](PointCloud& cloud, const HardCase& c) {
        std::vector<GPointDouble> points;
        // The first 150 points of a cloud, in their order, serve as a stripe.
        for (std::size_t i = 0; i < std::min<std::size_t>(cloud.GetPointCount(), 150); ++i)
            points.push_back(cloud.GetPoint(i));
        // So few points are copied as they are, even if they aren't finite.
        if (points.size() <= 2) return;
        const StripeData in = StripeOf(points);
        const auto either = [&](double value) { return random.Index(2) ? value : 0.0; };
        for (unsigned mode = 0; mode <= 5; ++mode) {
            // The values are drawn in separate declarators, which fixes their order. As arguments
            // of Init they could be drawn in any order, and a failure might not repeat elsewhere.
            // The turn angle is -1 or 0, so coincident points are never refused and Done can be
            // expected below.
            const double maxGap = either(0.5 * c.size), maxTurn = either(-1.0), minIncidence = either(0.2),
                         maxDeviation = either(0.01 * c.size), decimation = either(0.1 * c.size),
                         fitTolerance = either(0.1 * c.size);
            const unsigned leastPoints = unsigned(random.Index(5)), options = mode << 7 | unsigned(random.Index(16));
            filter.Init(maxGap, leastPoints, maxTurn, minIncidence, c.size, maxDeviation, decimation, options,
                        fitTolerance, 2.0, random.Index(2) == 0);
            StripeData out;
            ASSERT_EQ(filter.FilterStripe(in, out), Code::Done);
            EXPECT_TRUE(std::ranges::all_of(out.GetPoints(), [](const GPointDouble& p) { return IsFinite(p); }))
                << mode;
            // The least bound that is still allowed. The table 0, 698, 699, 948 takes it to 1,
            // 699, 700 and 949. So runs may not overlap, and each must have two points or more.
            unsigned next = 0;
            for (std::size_t i = 0; i < out.GetRunTable().size(); ++i) {
                const unsigned bound = StripeData::DecodeBound(out.GetRunTable()[i]);
                EXPECT_TRUE(next <= bound && bound < out.GetPointCount());
                next = bound + 1;
            }
        }
    });
}

}  // namespace
}  // namespace kyl::Scanner
