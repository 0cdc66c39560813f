/*
 * Builds corners with a fillet of known radius, cuts and clips sections of them, and compares the
 * measured radius, opening, ends and sharp corner with the values they were built from. Placing
 * positions, clipping, smoothing and the search for curvature peaks are also tried alone, on small
 * lines whose results can be worked out by hand. At the end hard lines and meshes go through the
 * same functions, where a refusal is accepted but a success must give finite values.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/designline/SectionClipping.h"
#include "kyl/algo/designline/SectionPoints.h"
#include "kyl/algo/designline/SectionResults.h"
#include "kyl/algo/designline/Sections.h"
#include "kyl/algo/designline/SmoothingSpline.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::DesignLine {
namespace {

using namespace Testing;
using Positions = Collection::TableSimpleDOf<KylDLSectionPosition>;

constexpr double Degree = M_PI / 180, Radius = 5.0;

// Two flanks of 30 that meet at a corner, and a fillet of 64 facets between them; extruded along z.
struct RoundedEdge {
    // The corner points to +x and the profile runs from the lower flank to the upper one. Entries
    // 0 and 66 are the far ends of the flanks, 1 and 65 the ends of the fillet, and 33 is its
    // middle, where the design line passes.
    RoundedEdge(double opening, const GPointDouble& at = {}) : corner(at) {
        // The fillet touches both flanks, so it turns by pi less the opening, half of it to each
        // side. For 90 degrees the swing is 45 degrees, the centre lies 5 / sin 45 = 7.07 behind
        // the corner, and the middle of the fillet 2.07 behind it.
        const double half = opening / 2, swing = M_PI / 2 - half;
        const GPointDouble centre = corner - GVector3(Radius / std::sin(half), 0, 0);
        profile.push_back(corner + 30 * GVector3(-std::cos(half), -std::sin(half), 0));
        for (int i = -32; i <= 32; ++i)
            profile.push_back(centre + Radius * GVector3(std::cos(i * swing / 32), std::sin(i * swing / 32), 0));
        profile.push_back(corner + 30 * GVector3(-std::cos(half), std::sin(half), 0));
        position = {profile[33], GVector3::ZDir};
    }
    // The columns of the patch are the 67 points of the profile, and rounding brings u back to the
    // index. The two rows lie at z = -3 and 4, so the plane of the section, at the height of the
    // corner, passes between them and not through vertices.
    GPolyhedron Extruded() const {
        return Shapes::Patch(
            66, 1, [&](double u, double v) { return profile[std::lround(66 * u)] + GVector3(0, 0, 7 * v - 3); });
    }
    GMultiLine Section() const {
        GMultiLine raw, clipped;
        EXPECT_EQ(ComputeRawSection(raw, position, Extruded()), Code::Success);
        // The flanks reach farther than 20 from the position, so both ends of the clipped section
        // are cuts and not ends of the profile.
        EXPECT_EQ(ClipSection(clipped, raw, position, 20.0), Code::Success);
        return clipped;
    }

    GPointDouble corner;
    std::vector<GPointDouble> profile;
    KylDLSectionPosition position;
};

// The samples begin exactly with the section, but the last one may miss its end by up to a step,
// as the length need not be a multiple of it.
void ExpectSamplesNear(const KylDLSectionResults& results, const GMultiLine& section) {
    const unsigned count = results.SmoothedSection.GetPointCount();
    ASSERT_TRUE(results.CurvatureComb.GetPointCount() == count && results.Curvatures.size() == count &&
                results.Normals.size() == count);
    ExpectNear(results.SmoothedSection.GetPoint(0), section.GetPoint(0), 1e-8);
    ExpectNear(results.SmoothedSection.GetPoint(count - 1), HandleOf(section).GetLastPoint(),
               results.SampleStep * 1.01);
    for (const GPointDouble& p : results.SmoothedSection.GetPoints())
        EXPECT_LE(Polylines::DistanceTo(HandleOf(section), p), results.MaxDeviation + 1e-8);
}

CurvatureProfile Profile(std::initializer_list<double> values) {
    CurvatureProfile profile;
    for (const double value : values) profile.New(value);
    return profile;
}

TEST(DesignLine, MeasuresANominalArc) {
    for (const double opening : {60 * Degree, 90 * Degree, 135 * Degree}) {
        // The second place is far from the origin, where coordinates have fewer digits left for
        // the same small bounds.
        for (const GPointDouble& at : {GPointDouble(), GPointDouble(6e5, 5e6, 300)}) {
            SCOPED_TRACE(opening / Degree);
            const RoundedEdge edge(opening, at);
            const GMultiLine section = edge.Section();
            KylDLSectionResults r;
            // The upper end of the fillet goes in first, yet the left end must come out as the
            // lower one, profile[1].
            ASSERT_EQ(ComputeNominalSectionResults(r, section, edge.position, edge.profile[65], edge.profile[1], 0.01,
                                                   nullptr, 0.1, false),
                      Code::Success);
            EXPECT_TRUE(r.IsArc);
            EXPECT_NEAR(r.PeakRadius, Radius, 1e-3);
            EXPECT_NEAR(r.DLMRadius, Radius, 1e-3);
            EXPECT_NEAR(r.OpeningAngle, opening, 2.5 * Degree);
            // The corner lies 5 (1 / sin(opening / 2) - 1) away from the arc: 5.0 for 60 degrees,
            // 2.07 for 90 and 0.41 for 135. The farther it is, the more a small error of the
            // tangents moves their intersection, hence the wider bound for the sharpest edge.
            ExpectNear(r.TangentIntersection, edge.corner, opening < 80 * Degree ? 0.35 : 0.2);
            ExpectNear(r.DLMPoint, edge.position.Point, 0.1);
            ExpectNear(r.LeftREP, edge.profile[1], 0.101);
            ExpectNear(r.RightREP, edge.profile[65], 0.101);
            // The upper flank runs along (-cos, sin) of half the opening, so this is its
            // perpendicular, pointing away from the fillet's centre.
            ExpectNear(r.RightNormal, GVector3(std::sin(opening / 2), std::cos(opening / 2), 0), 0.03);
            EXPECT_NEAR(r.ArcLength, Radius * (M_PI - opening), 0.2);
            ExpectSamplesNear(r, section);
        }
    }
}

TEST(DesignLine, MeasuresARoundingWithoutItsEnds) {
    for (const double opening : {60 * Degree, 90 * Degree}) {
        for (const bool twice : {false, true}) {
            // The trace shows one degree more in the rounds with the last argument set: 61 stands
            // for 60 degrees.
            SCOPED_TRACE(opening / Degree + twice);
            const RoundedEdge edge(opening);
            const GMultiLine section = edge.Section();
            KylDLSectionResults r;
            ASSERT_EQ(ComputeMeasuredSectionResults(r, section, edge.position, 0.01, nullptr, 0.1, twice),
                      Code::Success);
            // The curvature is the same all along the arc, so noise decides where its peak is
            // found. It is only bound to lie between the ends, for 90 degrees within 3.54 of the
            // middle line.
            EXPECT_LT(std::abs(r.PeakPoint.y), edge.profile[65].y);
            EXPECT_NEAR(r.PeakRadius, Radius, 0.1 * Radius);
            EXPECT_NEAR(r.OpeningAngle, opening, 2 * Degree);
            ExpectNear(r.TangentIntersection, edge.corner, 0.3);
            // This is just over 0.01 times the root of 2, which results when both axes of the
            // plane are off by the whole tolerance.
            EXPECT_LT(r.MaxDeviation, 0.0142);
            if (!twice) ExpectSamplesNear(r, section);
        }
    }
}

TEST(DesignLine, TellsWhyASectionCannotBeMeasured) {
    const RoundedEdge edge(90 * Degree);
    const GMultiLine section = edge.Section();
    KylDLSectionResults r;
    const double tooLarge = 1.1;
    EXPECT_EQ(ComputeMeasuredSectionResults(r, section, edge.position, 0.01, &tooLarge, 0.1, false),
              Code::InvalidParameter);
    EXPECT_EQ(ComputeMeasuredSectionResults(r, section, edge.position, 0.0, nullptr, 0.1, false), Code::Failed);
    EXPECT_EQ(ComputeMeasuredSectionResults(r, section, edge.position, 0.01, nullptr, 0.0, false), Code::Failed);
    // The sharp corner is 2.07 away from the rounded section, so it can't be an end of the arc on
    // it.
    EXPECT_EQ(ComputeNominalSectionResults(r, section, edge.position, edge.corner, edge.profile[1], 0.01, nullptr, 0.1,
                                           false),
              Code::NotOnSection);
    // The arc begins with the section, which leaves no room for a tangent.
    const GMultiLine cut(std::vector(edge.profile.begin() + 1, edge.profile.end()));
    EXPECT_EQ(ComputeNominalSectionResults(r, cut, edge.position, edge.profile[1], edge.profile[65], 0.01, nullptr, 0.1,
                                           false),
              Code::Failed);
}

TEST(DesignLine, PlacesPositions) {
    const GMultiLine line{{0, 0, 0}, {3, 4, 0}, {3.7, 4, 0}};
    for (unsigned count = 2; count < 60; ++count) {  // the last one is at the end, however the step is rounded
        Positions positions;
        ASSERT_EQ(ComputeSectionPositions(positions, line, nullptr, nullptr, &count, nullptr, nullptr), Code::Success);
        ExpectNear(positions[count - 1]->Point, {3.7, 4, 0}, 1e-9);
        // The table isn't emptied by the call. The new positions follow those of the call before,
        // and the last one has index 2 count - 1.
        ASSERT_EQ(ComputeSectionPositions(positions, line, &GVector3::XDir, nullptr, &count, nullptr, nullptr),
                  Code::Success);
        ExpectNear(positions[2 * count - 1]->Point, {3.7, 4, 0}, 1e-9);
    }
    Positions positions;
    const double step = 1.5, offset = 0.3, all = 6.0;
    // The line is 5 + 0.7 = 5.7 long, so an offset of 6 leaves nothing of it. The next call fails
    // since it gives neither a step nor a number.
    EXPECT_EQ(ComputeSectionPositions(positions, line, nullptr, &step, nullptr, &all, nullptr), Code::Failed);
    EXPECT_EQ(ComputeSectionPositions(positions, line, nullptr, nullptr, nullptr, nullptr, nullptr), Code::Failed);
    // With a direction, steps and offsets are measured along it and not along the line. From x =
    // 0.3 to 3.7 - 0.3 = 3.4 there is room for 0.3, 1.8 and 3.3, and at x = 1.8 the first segment
    // has y = 2.4.
    ASSERT_EQ(ComputeSectionPositions(positions, line, &GVector3::XDir, &step, nullptr, &offset, &offset),
              Code::Success);
    ASSERT_EQ(positions.size(), 3u);
    ExpectNear(positions[1]->Point, {1.8, 2.4, 0}, 1e-9);
    // This line turns back in x, from 4 to 2, so places along x are ambiguous. The call fails, but
    // the two positions that it has added stay behind the three from before.
    const GMultiLine hook{{0, 0, 0}, {4, 0, 0}, {2, 1, 0}};
    EXPECT_EQ(ComputeSectionPositions(positions, hook, &GVector3::XDir, &step, nullptr, nullptr, nullptr),
              Code::Failed);
    EXPECT_EQ(positions.size(), 5u);
}

TEST(DesignLine, TakesTheNearestPieceOfASection) {
    const GPolyhedron torus = Shapes::Torus(2.0, 0.5);
    GMultiLine section;
    // The plane cuts the tube in two circles, around x = -2 and 2. The position is 0.05 outside
    // the nearer one, which is accepted; 0.2 is too far, and the plane at y = 9 misses the torus
    // altogether.
    ASSERT_EQ(ComputeRawSection(section, {{-2.55, 0, 0}, GVector3::YDir}, torus), Code::Success);
    EXPECT_TRUE(section.IsClosed());
    // A closed section starts opposite to the position, so that the edge to be measured lies in
    // the middle of the list and not across its ends.
    ExpectNear(section.GetPoint(0), {-1.5, 0, 0}, 1e-9);
    EXPECT_EQ(ComputeRawSection(section, {{-2.7, 0, 0}, GVector3::YDir}, torus), Code::NotOnSection);
    EXPECT_EQ(ComputeRawSection(section, {{0, 9, 0}, GVector3::YDir}, torus), Code::SectionFailed);
}

TEST(DesignLine, CarriesAPositionOverToAMeasuredSection) {
    // The measured edge is the nominal one moved by 0.5, and the position must move along with it.
    const RoundedEdge nominal(90 * Degree), measured(90 * Degree, {0.3, 0.4, 0});
    for (const double radius : {15.0, 25.0}) {  // shorter and longer than the nominal one
        GMultiLine section;
        ClipSection(section, GMultiLine(measured.profile), measured.position, radius);
        KylDLSectionPosition position;
        ASSERT_EQ(ComputeMeasuredSectionPosition(nominal.Section(), nominal.position, section, position),
                  Code::Success);
        ExpectNear(position.Point, measured.position.Point, 0.01);
    }
}

TEST(SectionClipping, KeepsWhatIsInTheSphere) {
    GMultiLine ring = Polylines::Circle(10.0).Convert(), clipped;
    const KylDLSectionPosition position{{10, 0, 0}, -GVector3::ZDir};  // where the ring starts
    ASSERT_EQ(ClipSection(clipped, ring, position, 10.0), Code::Success);
    // The ring and the sphere meet where x = 5, since 5 * 5 + 75 = 100. The piece wanted runs
    // across the ring's start, so it has to be joined from both ends of the list. Seen against -z
    // it runs anticlockwise, hence from positive to negative y.
    ExpectNear(clipped.GetPoint(0), {5, std::sqrt(75.0), 0}, 0.02);
    ExpectNear(HandleOf(clipped).GetLastPoint(), {5, -std::sqrt(75.0), 0}, 0.02);
    EXPECT_NEAR((clipped.GetPoint(0) - position.Point).Length(), 10.0, 1e-9);
    EXPECT_LT(clipped.GetLength() / clipped.GetPointCount(), 0.5);
    // A sphere of 11 around the centre holds the whole ring, so there is no place to cut.
    EXPECT_EQ(ClipMultiLine(ring, {}, 11.0), Code::CuttingFailed);

    double width = 0.0;
    // The two points are a quarter of the ring apart, 5 pi along it, and the width is five times
    // that.
    EXPECT_EQ(GetDefaultClippingWidth(ring, {-10, 0, 0}, {0, 10, 0}, width), Code::Success);
    EXPECT_NEAR(width, 25 * M_PI, 0.1);
}

// A rounded step, and a long way round the other way before the section passes through the sphere again.
TEST(SectionClipping, TurnsASectionByWhatIsInTheSphere) {
    // Inside the sphere there is only the left turn of the step, from down to +x. The three right
    // turns at the far vertices lie outside and would outweigh it if they counted. So the order
    // stays for a view along z and is reversed for the opposite one.
    const GMultiLine part{{0, 9, 0},  {0, 1, 0},    {0.3, 0.3, 0},  {1, 0, 0},
                          {12, 0, 0}, {12, -20, 0}, {-200, -20, 0}, {-5, -5, 0}};
    for (const GVector3& view : {GVector3::ZDir, -GVector3::ZDir}) {
        GMultiLine clipped;
        ASSERT_EQ(ClipSection(clipped, part, {{0.3, 0.3, 0}, view}, 10.0), Code::Success);
        ExpectNear(view.z > 0 ? HandleOf(clipped).GetLastPoint() : clipped.GetPoint(0), {-5, -5, 0}, 1e-9);
    }
}

TEST(SectionClipping, CutsAtSharpSides) {
    const GMultiLine steps{{0, 0, 0}, {0, 10, 0}, {10, 10, 0}, {10, 20, 0}, {20, 20, 0}};
    const struct {
        GPointDouble centre, first, last;
    } cases[] = {{{0, 5, 0}, {0, 0, 0}, {0, 9.5, 0}},
                 {{0, 10 - 1e-6, 0}, {0, 0, 0}, {9.5, 10, 0}},  // the edge to be measured is sharp itself
                 {{5, 10, 0}, {0.5, 10, 0}, {9.5, 10, 0}},
                 {{15, 20, 0}, {10.5, 20, 0}, {20, 20, 0}}};
    GMultiLine filtered;
    for (const auto& c : cases) {
        // The cut is made 0.5 before the nearest sharp corner on each side. An end of the line is
        // no corner, so nothing is taken off there, as the first case shows at (0, 0, 0).
        ASSERT_EQ(FilterSharpSides(filtered, steps, c.centre, 0.5, 0.5), Code::Success);
        ExpectNear(filtered.GetPoint(0), c.first, 1e-9);
        ExpectNear(HandleOf(filtered).GetLastPoint(), c.last, 1e-9);
    }
    // The sides are only 10 long, so 11 can't be taken off. With -0.5 as the first limit right
    // angles don't count as sharp, and all four sides come back.
    EXPECT_EQ(FilterSharpSides(filtered, steps, {0, 5, 0}, 0.5, 11.0), Code::Failed);
    EXPECT_EQ(FilterSharpSides(filtered, steps, {0, 5, 0}, -0.5, 0.5), Code::Success);
    EXPECT_EQ(filtered.GetLength(), 40.0);
}

// Its derivatives are continuous, and the third one jumps in proportion to how far a vertex is missed.
TEST(SmoothingSpline, IsTheCurveOfLeastEnergy) {
    Random random(2);
    GMultiLine line;
    for (int i = 0; i < 12; ++i) line.InsertLast(GPointDouble(2.0 * i, 0, 0) + random.Vector(-0.7, 0.7), 0.0);
    SmoothingAlgorithm smoothing(0.1, line);
    for (const double p : {0.0, 0.3, 1.0}) {
        ASSERT_EQ(smoothing.Smooth(p, nullptr, nullptr), Code::Success);
        const auto& [a, b, c, d] = smoothing.Spline.Coefficients;
        ExpectNear(a.front(), line.GetPoint(0));
        ExpectNear(a.back(), line.GetPoint(11));
        for (unsigned i = 2; i < 10; ++i) {
            // For p = 0 this demands that the third derivative never jumps, which leaves a
            // straight line; for p = 1 that the curve passes through the vertices.
            ExpectNear(6 * (1 - p) * (d[i] - d[i - 1]), p * (line.GetPoint(i) - a[i]), 1e-9);
            GPointDouble point;
            GVector3 tangent;
            // Just before the knot the point still belongs to the piece before it, whose tangent
            // there must be the one with which the next piece starts.
            smoothing.Spline.GetPoint(smoothing.Spline.Knots[i] - 1e-10, point, tangent, nullptr);
            ExpectNear(tangent, GVector3(b[i]), 1e-8);
        }
    }
}

TEST(SmoothingSpline, SearchesTheParameter) {
    const GMultiLine wave =
        Polylines::Curve(200, [](double t) { return GPointDouble(20 * t, std::sin(9 * t), 0); }).Convert();
    SmoothingAlgorithm smoothing(0.1, wave);
    GVector3 squares;
    ASSERT_EQ(smoothing.Solve(0.02, 100), Code::Success);
    smoothing.ComputeDeviation(&squares);
    // The search must end close below the tolerance, not just somewhere under it, or the curve
    // would be less smooth than allowed. The bound holds for the worst axis.
    EXPECT_NEAR(std::sqrt(squares.MaxAbs()), 0.019, 0.001);
    EXPECT_EQ(smoothing.Solve(0.02, 1), Code::TooManyTrials);
    // The wave stays well within 5 of the straight line between its ends, so parameter 0 is good
    // enough and no trial is needed.
    EXPECT_EQ(smoothing.Solve(5.0, 0), Code::Success);
    EXPECT_EQ(smoothing.SmoothingParameter, 0.0);

    const GMultiLine corner{{0, 0, 0}, {5, 0, 0}, {5, 5, 0}};  // no spline keeps to its long segments
    EXPECT_EQ(SmoothingAlgorithm(0.1, corner).Solve(0.001, 100), Code::Stalled);
}

TEST(SmoothingSpline, SmoothsAlikeInAnyUnit) {
    // The units are powers of two, so scaling by them doesn't change the rounding of the
    // coordinates. A different outcome can only come from a fixed length in the search.
    for (const double unit : {1.0 / 1024.0, 1.0, 1024.0}) {
        const Multiline wave = Polylines::Curve(60, [=](double t) {
            return GPointDouble(30 * t, 3 * std::sin(9 * t) + 0.05 * std::sin(174 * t), 0.3 * std::cos(12 * t)) * unit;
        });
        SmoothingAlgorithm smoothing(0.1 * unit, wave.Convert());
        EXPECT_EQ(smoothing.Solve(0.06 * unit, 100), Code::Success) << unit;
    }
}

TEST(SectionPoints, FindsTheExtremaThatMatter) {
    Extrema extrema;
    EXPECT_EQ(ComputeLocalExtrema(Profile({0, 1, 1, 2}), extrema), Code::NoPeak);
    ComputeLocalExtrema(Profile({0, 3, 2, 4, 4, 0}), extrema);
    // The flag is true for a maximum. The dip from 3 to 2 is too small to count, and of the two
    // equal samples at the top the last one is taken.
    EXPECT_EQ(extrema, (Extrema{{0, false}, {4, true}, {5, false}}));
    ComputeLocalExtrema(Profile({1, 0, 3, 1, 4, 3, 3.5, 0, 1}), extrema);
    // Here the dip from 3 to 1 counts, but not the rise from 3 to 3.5. Both ends of the profile
    // are extrema as well.
    EXPECT_EQ(extrema, (Extrema{{0, true}, {1, false}, {2, true}, {3, false}, {4, true}, {7, false}, {8, true}}));
}

TEST(SectionPoints, EndsARoundingWhereItsCurvatureTurns) {
    const CurvatureProfile profile =
        Profile({0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 3, 1, 0.6, 0.5, -1, -2, -1, 0, 0, 0, 0, 0});
    Extrema extrema;
    ComputeLocalExtrema(profile, extrema);
    unsigned left = 0, right = 0;
    ComputeREPs(profile, 2.5, 11, extrema, 0.1, left, right);
    // To the left of the peak at 11, sample 7 is the last one above zero. To the right the
    // curvature changes its sign between 15 and 16, so the rounding ends at 15, though the values
    // fade slowly before.
    EXPECT_EQ(left, 7u);
    EXPECT_EQ(right, 15u);
}

TEST(DesignLine, CopesWithHardInput) {
    OnHardLines([](Multiline& handle, const HardCase& c) {
        const GMultiLine& line = handle.Convert();
        const KylDLSectionPosition position{handle.IsEmpty() ? GPointDouble() : handle[handle.GetPointCount() / 2],
                                            GVector3::ZDir};
        Positions positions;
        const unsigned count = 5;
        ComputeSectionPositions(positions, line, nullptr, nullptr, &count, nullptr, nullptr);
        // The call may refuse the line, but what it has placed must be finite even then.
        for (const KylDLSectionPosition* p : positions) EXPECT_TRUE(IsFinite(p->Point) && IsFinite(p->Direction));

        GMultiLine cut = line;
        ClipMultiLine(cut, position.Point, 0.5 * c.size);
        // The results of clipping and filtering aren't compared with anything; these calls must
        // only get through.
        FilterSharpSides(cut, line, position.Point, 0.5, 0.0);
        KylDLSectionResults r;
        // Each line is measured with a given end and without one. An empty line has no start to
        // give either.
        for (const GPointDouble* const end : {&position.Point, static_cast<const GPointDouble*>(nullptr)}) {
            const GPointDouble* const start = handle.IsEmpty() ? nullptr : &handle[0];
            if (ComputeSectionResults(r, line, position, start, end, 0.01 * c.size, nullptr, 0.02 * c.size, true) != 0)
                continue;
            EXPECT_TRUE(IsFinite(r.SmoothedSection) && IsFinite(r.TangentIntersection) && r.PeakRadius > 0.0);
        }
    });
    OnHardMeshes([](Mesh& mesh, const HardCase&) {
        GMultiLine section;
        const GPointDouble point = mesh.IsEmpty() ? GPointDouble() : mesh.GetVertex(0).Position;
        const int code = ComputeRawSection(section, {point, GVector3(1, 2, 3).Normalized()}, mesh.Convert());
        // A refusal must not leave behind a section that looks usable, and a success must not give
        // an empty one.
        EXPECT_EQ(code == Code::Success, !section.IsEmpty() && IsFinite(section));
    });
}

}  // namespace
}  // namespace kyl::Algo::DesignLine
