/*
 * Tries the help line, the axis and the call that joins them on shapes whose true centre line and
 * size are known: a bent tube, a long pipe, a rectangular gallery and a short tunnel. The results
 * are compared with that line and size, within bounds that depend on the options. ExpectAlongArc
 * does this for the bent tube, whose scan is built once and shared, so a test that needs other
 * points has to clone it. The last tests turn to refused and hard input.
 */
#include "kyl/algo/surveying/axis/NeutralAxis.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/algo/surveying/axis/HelpLine.h"
#include "kyl/algo/surveying/axis/NeutralAxisAndHelpLine.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TunnelScene.h"

namespace kyl::Algo::Surveying::NeutralAxis {
namespace {

using namespace Data::Feature;
using namespace Testing;
using std::numbers::pi;
using Both = NeutralAxisAndHelpLine;

// A tube around a quarter circle of radius 40, at map coordinates. Both parameters run from 0 to 1.
const GPointDouble Origin(2'600'000, 5'400'000, 300);
// A quarter of the circumference, 2 * pi * 40 / 4, or about 62.8.
constexpr double ArcLength = 20 * pi;

// The first parameter turns a right angle about the centre of the bend, the second a full circle
// about the centre line. So out, the distance from the centre of the bend as seen from above, runs
// from 38 to 42 for a radius of 2, and is largest where around is 0.
GPointDouble OnTube(double along, double around, double radius) {
    const double out = 40 + radius * std::cos(2 * pi * around);
    return Origin +
           GVector3(out * std::cos(along * pi / 2), out * std::sin(along * pi / 2), radius * std::sin(2 * pi * around));
}

// The points are spread evenly over the parameters, not over the surface, so they lie closer
// together on the inside of the bend. The radius scatters about 2 with a deviation of 0.005, which
// the bounds of the tests have to leave room for.
const ScannedGeometry& ScannedTube() {
    static const ScannedGeometry tube = [] {
        Random random;
        PointCloud cloud;
        for (int i = 0; i < 30000; ++i) {
            const double along = random.Number(), around = random.Number();
            cloud.AddPoint(OnTube(along, around, 2 + random.Gaussian(0.005)));
        }
        return cloud;
    }();
    return tube;
}

// Radius 0 still sets a nominal circle, only one without a size. Without any nominal the call
// would end with NoNominalProfile.
SectionProfile Round(double radius) {
    MF_Circle circle;
    circle.SetNominal(radius > 0 ? FCircle({}, GVector3::ZDir, radius) : FCircle());
    return circle;
}

double RadiusOf(const SectionProfile& profile) { return std::get<MF_Circle>(profile).GetRadius(MF_NOMINAL); }

// In order, over three quarters of its length, and but for two diameters at each end so near to it.
void ExpectAlongArc(const Multiline& line, double tolerance) {
    std::vector<double> places;
    for (const GPointDouble& p : line) {
        const GVector3 d = p - Origin;
        // The angle about the centre of the bend times its radius gives the length along the arc,
        // from 0 at one end to about 62.8 at the other.
        places.push_back(40 * std::atan2(d.y, d.x));
        if (places.back() > 8 && places.back() < ArcLength - 8) {
            EXPECT_LT(std::hypot(std::hypot(d.x, d.y) - 40, d.z), tolerance) << places.back();
        }
    }
    // Guards front() and back() below. A failure leaves only this helper, and the test that called
    // it goes on.
    ASSERT_GE(places.size(), 2u);
    // The line may run either way, but mustn't turn back on itself. It has to cover at least 47.1
    // of the 62.8.
    EXPECT_TRUE(std::ranges::is_sorted(places) || std::ranges::is_sorted(places, std::greater()));
    EXPECT_GT(std::abs(places.back() - places.front()), 0.75 * ArcLength);
}

TEST(HelpLine, FollowsABentTube) {
    // Both 0 and -1 stand for an unknown diameter, which must be found within 0.4. A given one has
    // to come back exactly, hence the tolerance of 0. The smoothed line may stray further from the
    // arc.
    for (const auto& [given, smooth] : {std::pair(0.0, false), {4.0, false}, {-1.0, true}}) {
        double diameter = given;
        HelpLine::InOut inOut{diameter};
        const auto [out, code] = HelpLine::Compute({ScannedTube(), smooth}, inOut);
        ASSERT_EQ(code, HelpLine::ExitCode::Success);
        EXPECT_NEAR(diameter, 4.0, given > 0 ? 0.0 : 0.4);
        ExpectAlongArc(out.HelpLine, smooth ? 0.5 : 0.2);
    }
}

TEST(HelpLine, ReachesTheEndOfALongPipeInOrder) {
    PointCloud cloud;
    for (int i = 0; i < 50'000; ++i) {
        // Each point is 2.4 radians further round and 0.016 further on, so the points wind along
        // the wall without lining up. They make a pipe 800 long and 0.6 wide, over 1300 times as
        // long as it is wide.
        const double angle = 2.4 * i;
        cloud.AddPoint(Origin + GVector3(i * 0.016, 0.3 * std::cos(angle), 0.3 * std::sin(angle)));
    }
    double diameter = 0.6;
    HelpLine::InOut inOut{diameter};
    const auto [out, code] = HelpLine::Compute({cloud}, inOut);
    ASSERT_EQ(code, HelpLine::ExitCode::Success);
    // The ends of the line are read from its first and last vertex, not from the extremes of all.
    // So vertices in the wrong order fail here too, unless these two happen to be right.
    const double first = out.HelpLine[0].x, last = out.HelpLine[out.HelpLine.GetPointCount() - 1].x;
    EXPECT_LT(std::min(first, last) - Origin.x, 2.0);
    EXPECT_GT(std::max(first, last) - Origin.x, 798.0);
}

TEST(HelpLine, IgnoresAStrayFarAway) {
    PointCloud cloud = std::get<PointCloud>(ScannedTube()).Clone();
    // Over 1100 from the origin, while the tube itself spans about 42 in x and in y: a box around
    // all the points is almost empty. The bounds below are still those of the test without the
    // stray.
    cloud.AddPoint(Origin + GVector3(900, -700, 50));
    double diameter = 0.0;
    HelpLine::InOut inOut{diameter};
    const auto [out, code] = HelpLine::Compute({cloud}, inOut);
    ASSERT_EQ(code, HelpLine::ExitCode::Success);
    EXPECT_NEAR(diameter, 4.0, 0.4);
    ExpectAlongArc(out.HelpLine, 0.2);
}

TEST(NeutralAxis, CentresAHelpLineThatIsOff) {
    std::vector<GPointDouble> points;
    // The rough line keeps 0.3 from the centre, about 0.24 outwards and 0.18 up, and stops a
    // thirtieth of the arc, about 2.1, short of each end.
    for (int i = 1; i < 30; ++i) points.push_back(OnTube(i / 30.0, 0.1, 0.3));
    const Multiline rough(points);
    const ScannedGeometry mesh = Mesh(Shapes::Patch(60, 48, [](double u, double v) { return OnTube(u, v, 2); }));
    for (const ScannedGeometry* const geometry : {&ScannedTube(), &mesh}) {
        for (const bool isFixed : {false, true}) {
            SCOPED_TRACE(testing::Message() << geometry->index() << ' ' << isFixed);
            SectionProfile profile = Round(1.8);
            NeutralAxis::InOut inOut{profile};
            const auto [out, code] = NeutralAxis::Compute({*geometry, rough, false, isFixed}, inOut);
            ASSERT_EQ(code, NeutralAxis::ExitCode::Success);
            // The default number of sections, so none of them may fail to take the profile.
            EXPECT_EQ(out.NeutralAxis.GetPointCount(), 20u);
            // With the radius held at 1.8 on a tube of 2 the centre is less sure, so it gets five
            // times the tolerance. The radius itself must then stay exactly as it was; otherwise
            // it has to grow to 2.
            ExpectAlongArc(out.NeutralAxis, isFixed ? 0.1 : 0.02);
            EXPECT_NEAR(RadiusOf(profile), isFixed ? 1.8 : 2.0, isFixed ? 0.0 : 0.02);
        }
    }
}

TEST(NeutralAxis, MeasuresARectangularGallery) {
    Random random;
    PointCloud cloud;
    for (int i = 0; i < 30000; ++i) {
        const double x = random.Number(0, 20), t = random.Number(-1, 1), side = i % 2 ? 1 : -1;
        // Four points in seven go to the floor and the roof, 4 wide, and three to the walls, 3
        // high, which makes the density even all round. As 7 is odd, i % 2 reaches both sides of
        // either pair.
        cloud.AddPoint(Origin + (i % 7 < 4 ? GVector3(x, 2 * t, 1.5 * side) : GVector3(x, 2 * side, 1.5 * t)));
    }
    MF_SquareSlot slot;
    // One side starts a tenth too short, 3.6 for 4, and the other a tenth too long, 3.3 for 3.
    // Their mean is nearly right, so each has to be fitted by itself.
    slot.SetNominal(FSquareSlot({}, GVector3::XDir, GVector3::YDir, 3.6, 3.3));
    SectionProfile profile = slot;
    NeutralAxis::InOut inOut{profile};
    const Multiline rough{Origin + GVector3(1, 0.3, 0), Origin + GVector3(19, 0, -0.2)};
    const auto [out, code] = NeutralAxis::Compute({cloud, rough}, inOut);
    ASSERT_EQ(code, NeutralAxis::ExitCode::Success);
    for (const GPointDouble& p : out.NeutralAxis) EXPECT_LT(std::hypot(p.y - Origin.y, p.z - Origin.z), 0.05);
    EXPECT_NEAR(std::get<MF_SquareSlot>(profile).GetLength(MF_NOMINAL), 4.0, 0.08);
    EXPECT_NEAR(std::get<MF_SquareSlot>(profile).GetWidth(MF_NOMINAL), 3.0, 0.06);
}

// The estimate from the help line is written into the profile and is the size the sections start
// from. Their mean then has to be far closer than the 0.4 in diameter that the help line alone is
// allowed.
TEST(NeutralAxisAndHelpLine, NeedsNoSize) {
    SectionProfile profile = Round(0);
    Both::InOut inOut{profile};
    const auto [out, code] = Both::Compute({.Geometry = ScannedTube()}, inOut);
    ASSERT_EQ(code, Both::ExitCode::Success);
    EXPECT_TRUE(out.HelpLine);
    ExpectAlongArc(out.NeutralAxis.value(), 0.02);
    EXPECT_NEAR(RadiusOf(profile), 2.0, 0.02);
}

TEST(NeutralAxisAndHelpLine, TakesAPieceAsLongAsWide) {
    // The radius is 3, so the shorter piece is just as long as it is wide.
    for (const double length : {6.0, 12.0}) {
        const TunnelScene scene{.length = length, .density = 50.0, .origin = Origin};
        for (const auto& [radius, precise] : {std::pair(0.0, false), {0.0, true}, {3.0, false}}) {
            SCOPED_TRACE(testing::Message() << length << ' ' << radius << ' ' << precise);
            SectionProfile profile = Round(radius);
            Both::InOut inOut{profile};
            const auto [out, code] = Both::Compute({.Geometry = scene.Scan(), .HighPrecision = precise}, inOut);
            ASSERT_EQ(code, Both::ExitCode::Success);
            EXPECT_EQ(out.NeutralAxis->GetPointCount(), precise ? 200u : 20u);
            // Allows 4.8 to 6 for the short piece and 9.6 to 12 for the long one: the axis may end
            // early, but mustn't run out of the tunnel.
            EXPECT_NEAR(out.NeutralAxis->GetLength(), 0.9 * length, 0.1 * length);
            for (const GPointDouble& p : *out.NeutralAxis) {
                const TunnelScene::Place place = scene.PlaceOf(p);
                EXPECT_LT(std::hypot(place.right, place.up), 0.15);  // towards the pipe
            }
            EXPECT_NEAR(RadiusOf(profile), 3.0, 0.06);
        }
    }
}

TEST(NeutralAxisAndHelpLine, TellsWhatIsMissing) {
    // A default profile holds a circle without a nominal feature. The first two calls below each
    // have a second fault as well, so they also pin down the order of the checks: geometry,
    // profile, help line.
    SectionProfile profile = Round(2), shapeless;
    Both::InOut inOut{profile}, without{shapeless};
    EXPECT_EQ(Both::Compute({.Geometry = Mesh()}, without).ExitCode, Both::ExitCode::EmptyGeometry);
    Both::Input input{.Geometry = ScannedTube(), .UseGivenHelpLine = true};
    EXPECT_EQ(Both::Compute(input, without).ExitCode, Both::ExitCode::NoNominalProfile);
    EXPECT_EQ(Both::Compute(input, inOut).ExitCode, Both::ExitCode::EmptyGivenHelpLine);
    input.HelpLine = Multiline{{0, 0, 0}, {10, 0, 0}};  // far from the tube
    EXPECT_EQ(Both::Compute(input, inOut).ExitCode, Both::ExitCode::HelpLineFailed);
    // The search failed before any section gave a size, so the nominal radius is untouched.
    EXPECT_EQ(RadiusOf(profile), 2.0);

    // The same distant line now comes back as it was given, since the call ends before anything is
    // fitted along it.
    input.HelpLineOnly = true;
    const auto [out, code] = Both::Compute(input, inOut);
    EXPECT_EQ(out.HelpLine, input.HelpLine);
    EXPECT_FALSE(out.NeutralAxis);
}

// A failure with a code of its own is accepted here. What counts is that the call ends in a
// foreseen way and that no infinite or undefined number gets into the profile or the axis.
TEST(NeutralAxisAndHelpLine, TakesHardInput) {
    const auto trial = [](const auto& geometry, const HardCase&) {
        SectionProfile profile = Round(0);
        Both::InOut inOut{profile};
        const auto [out, code] = Both::Compute({.Geometry = geometry, .SmoothHelpLine = true}, inOut);
        EXPECT_NE(code, Both::ExitCode::UnexpectedError);
        EXPECT_TRUE(std::isfinite(RadiusOf(profile)));
        // The axis is read only after a success, as there is none to dereference otherwise.
        EXPECT_TRUE(code != Both::ExitCode::Success || IsFinite(out.NeutralAxis->Convert()));
    };
    OnHardClouds(trial);
    OnHardMeshes(trial);
}

}  // namespace
}  // namespace kyl::Algo::Surveying::NeutralAxis
