/*
 * Runs the border rebuilding on sheets, boxes and a sphere, and then measures the mesh: whether it
 * is sound, its pieces, Euler number and area, and how far its rim strays from the lines. Most
 * tests go through SetBorders, which makes the object, adds the lines and lets Finish gather all
 * outputs in an Outcome. The shapes are simple enough that the expected numbers follow from
 * elementary geometry. The tests near the end look at previews, stops, dumps, the linking of lines
 * and hard input, some of them through the internal object. The one on dumps changes an
 * environment variable of the process, and relies on the count of objects made while it is set.
 */
#include "kyl/algo/deformation/borders/KylSetBorders.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <numbers>

#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/TempFolder.h"
#include "kyl/testing/Threads.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using Polylines::Circle;
constexpr double Pi = std::numbers::pi;

// What a condition leaves of a sheet from -2.4 to 2.4, with cells of 0.1: its rim is a staircase.
Mesh Ragged(const std::function<bool(double x, double y)>& stays) {
    // Takes u and v from 0..1 to -2.4..2.4; 48 cells over 4.8 give the 0.1.
    const auto point = [](double u, double v) { return GPointDouble(4.8 * u - 2.4, 4.8 * v - 2.4, 0.0); };
    // Without removes what its condition holds for, hence the negation.
    return Shapes::Without(Shapes::Patch(48, 48, point), [&](const GPointDouble& p) { return !stays(p.x, p.y); });
}
// The radius of 2.0 stays within the sheet's 2.4, so the staircase runs all around.
Mesh Disc() {
    return Ragged([](double x, double y) { return std::hypot(x, y) < 2.0; });
}
// The sine moves the rim between 1.9 and 2.1 from the middle, so it lies partly within and partly
// beyond a square of side 4.
Mesh Square() {
    return Ragged(
        [](double x, double y) { return std::max(std::abs(x), std::abs(y)) < 2.0 + 0.1 * std::sin(9 * (x + y)); });
}
// Part of the circle of radius 2 about the origin. The angles count in units of Pi: Arc(0, 1) is
// the upper half, Arc(0, 2) the whole circle, and from > to runs clockwise.
Multiline Arc(double from, double to) {
    return Polylines::Curve(40, [=](double t) {
        const double angle = (from + t * (to - from)) * Pi;
        return GPointDouble(2.0 * std::cos(angle), 2.0 * std::sin(angle), 0.0);
    });
}

// Of Cassini, with a waist of 0.88: its points have the same product of distances from (-1.6, 0) and (1.6, 0).
Multiline Oval() {
    // In polar form, the squared radius is a² cos 2θ + sqrt(b⁴ - a⁴ sin² 2θ) with a = 1.6 and b =
    // 1.66. As b is larger than a, the root stays real and the curve is a single loop. At 90
    // degrees this gives -2.56 + 2.7556 = 0.1956, so a radius of 0.442 and the waist of 0.88.
    return Polylines::Curve(160, [](double t) {
        const double angle = 2.0 * Pi * t, sine = 1.6 * 1.6 * std::sin(2.0 * angle);
        const double square = 1.6 * 1.6 * std::cos(2.0 * angle) + std::sqrt(std::pow(1.66, 4) - sine * sine);
        return GPointDouble(std::sqrt(square) * std::cos(angle), std::sqrt(square) * std::sin(angle), 0.0);
    });
}

// The -1 shows up in an expectation if a call leaves an output unset.
struct Outcome {
    int Failures = -1, Status = -1, Junctions = -1;
    std::vector<GPointDouble> Points;
};
// Asks for every output at once. The points are copied out, since the table ends with this
// function.
Outcome Finish(const KylSetBorders& borders, Thermometer* progress = nullptr) {
    Outcome outcome;
    Collection::TableSimpleDOf<GPointDouble> points;
    outcome.Failures = borders.ComputeFinalMesh(progress, &outcome.Status, &outcome.Junctions, &points);
    for (const GPointDouble* const p : points) outcome.Points.push_back(*p);
    return outcome;
}
// The mesh is edited in place and is what the tests look at next. The default distance spans five
// cells of a Ragged sheet.
Outcome SetBorders(Mesh& mesh, const BorderLines& lines, double distance = 0.5) {
    KylSetBorders borders(mesh, distance);
    borders.AddBorders(lines);
    return Finish(borders);
}

// How far the rim strays from the lines, where it is within 0.6 of them.
double RimDeviation(const Mesh& mesh, const BorderLines& lines) {
    // Measures only vertices, and gives 0 also when no rim is near the lines at all; so it proves
    // something only together with the checks of area and Euler number.
    double worst = 0.0;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int edge = 0; edge < 3; ++edge) {
            // Only edges without a neighbour are rim. Taking one corner of each is enough, since
            // going around a rim every vertex begins one edge.
            if (t->Neighbor[edge]) continue;
            double nearest = 1e100;
            for (const Multiline& line : lines)
                nearest = std::min(nearest, Polylines::DistanceTo(line, t->Corner(edge)));
            // The limit is a little more than the usual distance of 0.5: an old rim left standing
            // in the band counts as a deviation, while the sheet's outer rim around a hole in its
            // middle doesn't.
            if (nearest < 0.6) worst = std::max(worst, nearest);
        }
    return worst;
}

// The Euler number of one flat piece is 1 less its holes: 1 for a disc, 0 for a ring, -1 with two
// holes. The normals show that no triangle is turned over.
void ExpectOneFlatSheet(const Mesh& mesh, int eulerNumber) {
    ExpectSound(mesh);
    EXPECT_EQ(mesh.CountPieces(true), 1u);
    EXPECT_EQ(EulerNumber(mesh), eulerNumber);
    EXPECT_EQ(CountPinchedVertices(mesh), 0u);
    for (const Triangle* const t : mesh.GetTriangles()) ASSERT_GT(t->GetNormal(1).z, 0.99);
}

TEST(KylSetBorders, ARaggedRimEndsOnItsLines) {
    // The corners of a square of side 4, and a tip that makes a triangle with its left side: base
    // 4, height 4, area 8.
    const GPointDouble a{-2, -2, 0}, b{2, -2, 0}, c{2, 2, 0}, d{-2, 2, 0}, tip{2, 0, 0};
    // Half a disc, on the side of the sign given. Two of them are only put side by side, so they
    // end as one piece only if their seam is closed first.
    const auto half = [](double side) {
        return Ragged([side](double x, double y) { return std::hypot(x, y) < 2.0 && side * x > 0.0; });
    };
    const auto holed = [](double x, double y) { return std::hypot(x, y) > 1.0; };
    // Reaches from radius 1.2 to 2.0 and is thus only 0.8 wide.
    const auto ring = [](double x, double y) { return std::abs(std::hypot(x, y) - 1.6) < 0.4; };
    // The same 1.6 and 1.66 as in Oval, so the staircase follows that curve.
    const auto inOval = [](double x, double y) {
        return std::hypot(x - 1.6, y) * std::hypot(x + 1.6, y) < 1.66 * 1.66;
    };
    // Lies 0.2 within the rim of the 4.8 sheet, less than the distance of 0.5: what is outside it
    // is taken for ragged rim and goes. Its area is 4.4 * 4.4 = 19.36.
    const Multiline outline = Polylines::Rectangle(4.4, 4.4, {-2.2, -2.2, 0});
    // Narrows from a half-width of 2 at x = -2 to nothing at x = 2, which is the triangle of the
    // sharp corners.
    const auto wedge = [](double x, double y) { return x > -2.0 && std::abs(y) < (2.0 - x) / 2.0; };
    const struct {
        const char* name;
        Mesh mesh;
        BorderLines lines;
        double area;
        int eulerNumber;
    } cases[] = {
        {"a disc", Disc(), {Circle(2.0)}, 4 * Pi, 1},
        {"halves that aren't linked",
         Shapes::Together(half(1.0).Convert(), half(-1.0).Convert()),
         {Circle(2.0)},
         4 * Pi,
         1},
        {"a hole", Ragged(holed), {Circle(1.0)}, 4.8 * 4.8 - Pi, 0},
        {"a new hole", Ragged([](double, double) { return true; }), {Circle(1.0)}, 4.8 * 4.8 - Pi, 0},
        {"an outline within the rim",
         Ragged([](double, double) { return true; }),
         {Circle(1.0), outline},
         19.36 - Pi,
         0},
        {"two arcs", Disc(), {Arc(0, 1), Arc(1, 2)}, 4 * Pi, 1},
        {"three arcs, one backwards", Disc(), {Arc(0.1, 0.7), Arc(2.1, 1.4), Arc(0.7, 1.4)}, 4 * Pi, 1},
        {"arcs that overlap and stop short", Disc(), {Arc(0, 1.005), Arc(0.995, 1.98)}, 4 * Pi, 1},
        {"a loop that isn't closed", Disc(), {Arc(0, 1.95)}, 4 * Pi, 1},
        {"a loop that overshoots", Disc(), {Arc(0, 2.03)}, 4 * Pi, 1},
        {"a waist as wide as the band", Ragged(inOval), {Oval()}, 6.241, 1},
        {"a square", Square(), {Polylines::Rectangle(4, 4, a)}, 16.0, 1},
        {"its four sides", Square(), {{a, b}, {c, d}, {c, b}, {d, a}}, 16.0, 1},
        {"sharp corners", Ragged(wedge), {{a, tip}, {tip, d}, {d, a}}, 8.0, 1},
        {"a ring", Ragged(ring), {Circle(2.0), Circle(1.2)}, Pi * (4.0 - 1.44), 0},
    };
    // By value, since the table is const and SetBorders needs a mesh that it may change.
    for (auto [name, mesh, lines, area, eulerNumber] : cases) {
        SCOPED_TRACE(name);
        constexpr std::uint16_t AnyClass = 3;
        // Every triangle starts with the same texture, so a new one that didn't take it over from
        // the cut mesh is found below.
        for (Triangle* const t : mesh.GetTriangles()) t->Texture = AnyClass;
        // Two bands of 0.5 would need 1.0, but the ring is 0.8 wide; two of 0.3 fit.
        const Outcome outcome = SetBorders(mesh, lines, std::string(name) == "a ring" ? 0.3 : 0.5);
        EXPECT_EQ(outcome.Failures, 0);
        EXPECT_EQ(outcome.Status, 0);
        // One junction for each line, also where several lines make one rim, as no contour here
        // has a long gap.
        EXPECT_EQ(outcome.Junctions, int(lines.size()));
        ExpectOneFlatSheet(mesh, eulerNumber);
        EXPECT_LT(RimDeviation(mesh, lines), 0.005);
        // Half a percent leaves room for circles that are really polygons, and so enclose a little
        // less.
        EXPECT_NEAR(mesh.ComputeSurface(), area, 0.005 * area);
        for (const Triangle* const t : mesh.GetTriangles()) ASSERT_EQ(t->Texture, AnyClass);
    }
}

// The contour runs along edges, too, and rounding decides on which side of them.
TEST(KylSetBorders, AGriddedSheetEndsOnLinesAlongItsGrid) {
    // Each angle rounds the same coordinates differently. At 90 degrees the square grid would fall
    // on itself again, so ten steps short of that are enough.
    for (int degrees = 0; degrees < 90; degrees += 10) {
        SCOPED_TRACE(degrees);
        const auto turned = [angle = degrees * Pi / 180](const GPointDouble& p) {
            return GPointDouble(p.x * std::cos(angle) - p.y * std::sin(angle),
                                p.x * std::sin(angle) + p.y * std::cos(angle), 0.0);
        };
        Mesh mesh = Shapes::Mapped(Shapes::Sheet(20, 20), turned);
        // An open line with a corner, 2 within the rim along two sides. The distance of 3 reaches
        // beyond that rim, so the strip outside goes and 18 by 18 is left.
        const Multiline line{turned({0, 2, 0}), turned({18, 2, 0}), turned({18, 20, 0})};
        EXPECT_EQ(SetBorders(mesh, {line}, 3.0).Failures, 0);
        ExpectOneFlatSheet(mesh, 1);
        EXPECT_NEAR(mesh.ComputeSurface(), 18.0 * 18.0, 1e-3);

        // Here the old rim, too, lies at the band's distance.
        Mesh other = Shapes::Mapped(Shapes::Sheet(20, 20), turned);
        // The line runs at y = 3 and the rim at y = 0, which is exactly the distance of 3. What
        // stays is 20 by 17.
        EXPECT_EQ(SetBorders(other, {{turned({0, 3, 0}), turned({20, 3, 0})}}, 3.0).Failures, 0);
        ExpectOneFlatSheet(other, 1);
        EXPECT_NEAR(other.ComputeSurface(), 20.0 * 17.0, 1e-3);
    }
}

// Only the middle half of the lower side gets a line; the rest of the wavy rim has to stay joined
// to the new part.
TEST(KylSetBorders, AnOpenLineRebuildsOnlyItsStretchOfTheRim) {
    Mesh mesh = Square();
    const Multiline line{{-1, -2, 0}, {1, -2, 0}};
    EXPECT_EQ(SetBorders(mesh, {line}).Failures, 0);
    ExpectOneFlatSheet(mesh, 1);
    // Points on the line, its ends included, must lie on the mesh almost exactly, as the new rim
    // takes them over.
    EXPECT_LT(FarthestFrom(mesh, {{-1, -2, 0}, {-0.3, -2, 0}, {0.4, -2, 0}, {1, -2, 0}}), 1e-9);
    // The old rim waved down to about -2.1, so any vertex still lower than the line here would be
    // a leftover.
    for (const GPointDouble& p : VerticesOf(mesh)) ASSERT_FALSE(std::abs(p.x) < 1.0 && p.y < -2.0 - 1e-9);
}

TEST(KylSetBorders, ANarrowNotchIsBridgedAndAWideOnePartsTheBorder) {
    // The notch is 0.2 or 1.4 wide, against a distance of 0.5.
    for (const auto& [halfWidth, junctions] : {std::pair(0.1, 1), std::pair(0.7, 2)}) {
        SCOPED_TRACE(halfWidth);
        // The sheet ends at y = -2 and the line runs 0.05 beyond it; the notch reaches up to y =
        // -1.
        Mesh mesh = Ragged([w = halfWidth](double x, double y) { return y > -2.0 && (std::abs(x) > w || y > -1.0); });
        const Outcome outcome = SetBorders(mesh, {{{-2.4, -2.05, 0}, {2.4, -2.05, 0}}});
        EXPECT_EQ(outcome.Failures, 0);
        EXPECT_EQ(outcome.Junctions, junctions);
        // A bridged notch is closed off by the joint and becomes a hole, so the Euler number is 0;
        // an open one is just part of the rim, and it is 1.
        ExpectOneFlatSheet(mesh, junctions == 1 ? 0 : 1);
        EXPECT_LT(FarthestFrom(mesh, {{-2, -2.05, 0}, {2, -2.05, 0}}), 1e-9);
        // The middle of the line is reached by the mesh exactly when the notch was bridged.
        EXPECT_EQ(FarthestFrom(mesh, {{0, -2.05, 0}}) < 1e-9, junctions == 1);
    }
}

TEST(KylSetBorders, ALoopOverTwoNotchesIsPartedAtBoth) {
    // The chains' ends are nearer to each other over the first notch, where the line is open, than over the second.
    Mesh mesh = Ragged([](double x, double y) {
        // The right notch is 0.6 wide, the left one 1.2, and each is about 0.8 deep.
        const bool inNotch = (x > 1.2 && std::abs(y) < 0.3) || (x < -1.2 && std::abs(y) < 0.6);
        return std::hypot(x, y) < 2.0 && !inNotch;
    });
    // The open ends lie at 0.08 Pi on either side of the x axis, so at about y = 0.5 and -0.5,
    // just outside the right notch.
    const Outcome outcome = SetBorders(mesh, {Arc(0.08, 1.92)}, 0.3);
    EXPECT_EQ(outcome.Failures, 0);
    EXPECT_EQ(outcome.Junctions, 2);
    ExpectOneFlatSheet(mesh, 1);
    // The disc less both notches, taken as rectangles. They really end on the circle and are a bit
    // smaller, hence the wide tolerance.
    EXPECT_NEAR(mesh.ComputeSurface(), 4 * Pi - 0.8 * 0.6 - 0.8 * 1.2, 0.3);
}

TEST(KylSetBorders, AHoleBesideARingCostsOnlyItsStretchOfTheRim) {
    // The hole spans x from 1.4 to 2.0. The contour at the distance of 0.5 runs at radius 1.5,
    // right through it, so the strip of mesh that a closed line needs is broken.
    Mesh mesh = Ragged([](double x, double y) { return std::hypot(x, y) < 2.0 && std::hypot(x - 1.7, y) > 0.3; });
    const Outcome outcome = SetBorders(mesh, {Circle(2.0)});
    EXPECT_EQ(outcome.Failures, 1);
    EXPECT_EQ(outcome.Status, KylSetBorders::Status::JointFailed);
    // The two ends of the gap, both close to where the hole meets the rim.
    ASSERT_EQ(outcome.Points.size(), 2u);
    for (const GPointDouble& p : outcome.Points) EXPECT_LT((p - GPointDouble(2, 0, 0)).Length(), 0.8);
    ExpectSound(mesh);
    // Away from the hole, the rim must have reached the line all the same.
    EXPECT_LT(FarthestFrom(mesh, {{0, 2, 0}, {-2, 0, 0}, {0, -2, 0}}), 1e-9);
}

TEST(KylSetBorders, BandsThatCrossAreNarrowedOrTheShorterGivesUp) {
    // The lines are 2x - 0.9 apart: 0.8, 0.3 and 0.004. Two full bands need 1.0, so the first two
    // pairs need narrower ones. In the last, not even a sixteenth of the distance, about 0.03,
    // fits between them.
    for (const auto& [x, failures] : {std::pair(0.85, 0), std::pair(0.6, 0), std::pair(0.452, 1)}) {
        SCOPED_TRACE(x);
        // A gap under each line: else they lie in the sheet, and need no bands.
        Mesh mesh = Ragged([d = x](double x, double y) {
            return std::hypot(x - d - 0.4, y) > 0.06 && std::hypot(x + d + 0.5, y) > 0.06;
        });
        const Multiline shorter = Circle(0.4, 32, {x, 0, 0});
        const Outcome outcome = SetBorders(mesh, {shorter, Circle(0.5, 32, {-x, 0, 0})});
        EXPECT_EQ(outcome.Failures, failures);
        // A closed line that fails gives just one point, its first.
        EXPECT_EQ(outcome.Points, std::vector<GPointDouble>(failures, shorter[0]));
        // Two holes in each case: where the shorter line gave up, the gap under it is still there.
        ExpectOneFlatSheet(mesh, -1);
    }
}

// As parts from CAD have them: coarse triangles, far larger than the band, that meet in sharp edges.
TEST(KylSetBorders, CreasesBeyondTheBandStayWhereTheyAre) {
    const GPolyhedron box = Shapes::Box({10, 10, 10}, 2);
    // Takes off the lid, so that the upper edges of the walls are the rim on which the line lies.
    Mesh mesh = Shapes::Without(box, [](const GPointDouble& p) { return p.z > 9.9; });
    const Mesh before = mesh.Clone();
    EXPECT_EQ(SetBorders(mesh, {Polylines::Rectangle(10, 10, {0, 0, 10})}, 1.0).Failures, 0);
    ExpectSound(mesh);
    // Compares the shapes both before and after: triangles of the cut walls may change, but the
    // sharp edges of the box may not be rounded off.
    EXPECT_LT(DistanceBetween(mesh, before), 0.05);
}

// Its triangles reach far over both sides of the line's band.
TEST(KylSetBorders, ASectionOfACoarseSolidLeavesOneSideOfIt) {
    Mesh mesh = Shapes::Box({10, 10, 10}, 1);
    const Multiline section = Polylines::Rectangle(10, 10, {0, 0, 4});
    EXPECT_EQ(SetBorders(mesh, {section}, 1.0).Failures, 0);
    ExpectSound(mesh);
    // Only one opening is left, so the solid has become a disc in the sense of topology.
    EXPECT_EQ(EulerNumber(mesh), 1);
    EXPECT_LT(RimDeviation(mesh, {section}), 1e-9);
    const double area = mesh.ComputeSurface();
    // Either side may stay. Below the cut are the bottom and four walls of 10 by 4, 100 + 160 =
    // 260; above it are the top and four walls of 10 by 6, 100 + 240 = 340.
    EXPECT_LT(std::min(std::abs(area - 260.0), std::abs(area - 340.0)), 1.0) << area;
}

// The strip beyond the open line has only room for a narrow band. When the circle narrows it, the sheet used to go.
TEST(KylSetBorders, ANarrowedBandStaysOnItsSide) {
    // The open line leaves a strip of 0.3 up to the rim at y = 5, and the circle's top at y = 4.5
    // is only 0.2 from the line.
    Mesh mesh = Shapes::Patch(25, 25, [](double u, double v) { return GPointDouble(10 * u - 5, 10 * v - 5, 0); });
    SetBorders(mesh, {Circle(1.0, 32, {0, 3.5, 0}), {{-5, 4.7, 0}, {5, 4.7, 0}}});
    ExpectSound(mesh);
    // With the hole and the strip gone, about 100 - 3.1 - 3 = 93.9 should remain; a band on the
    // wrong side would take the sheet instead.
    EXPECT_GT(mesh.ComputeSurface(), 90.0);
}

// Each ring alone would keep the side on which its frustum is wider.
TEST(KylSetBorders, AllRingsOfASectionKeepTheSameSide) {
    // The half-width is the given one at z = 4, where the cut is, and changes by the taper per
    // unit of height.
    const auto frustum = [](double halfWidth, double taper) {
        return Shapes::Mapped(Shapes::Box({2, 2, 10}, 2, {-1, -1, 0}), [=](const GPointDouble& p) {
            const double width = halfWidth + taper * (p.z - 4.0);
            return GPointDouble(width * p.x, width * p.y, p.z);
        });
    };
    // The large frustum narrows upwards, the small one widens. At a distance of 1 their
    // half-widths add up to 10.2 + 3.9 = 14.1 below the cut and 9.8 + 4.1 = 13.9 above it, so both
    // keep the lower part.
    Mesh mesh = Shapes::Together(frustum(10.0, -0.2), frustum(4.0, 0.1));
    const BorderLines rings{Polylines::Rectangle(20, 20, {-10, -10, 4}), Polylines::Rectangle(8, 8, {-4, -4, 4})};
    EXPECT_EQ(SetBorders(mesh, rings, 1.0).Failures, 0);
    ExpectSound(mesh);
    EXPECT_EQ(mesh.CountPieces(true), 2u);
    for (const GPointDouble& p : VerticesOf(mesh)) ASSERT_LT(p.z, 4.0 + 1e-6);
}

// A dumbbell: the surface at the band's distance from the middle of its neck is that of the weights.
TEST(KylSetBorders, ALineOnASolidNeedsNoRoomForABand) {
    const Mesh dumbbell = Shapes::Mapped(Shapes::Box({2, 2, 10}, 10, {-1, -1, 0}), [](const GPointDouble& p) {
        const double width = std::abs(p.z - 5.0) < 1.5 ? 1.0 : 4.0;
        return GPointDouble(width * p.x, width * p.y, p.z);
    });
    // The cut runs through the middle of the neck, beside it with the line pushed 0.2 sideways,
    // and through a weight. The shift is still less than a sixth of the distance of 2.0, which is
    // 0.33, so the line counts as lying on the surface.
    for (const auto& [height, shift] : {std::pair(5.0, 0.0), std::pair(5.3, 0.2), std::pair(1.7, 0.0)}) {
        SCOPED_TRACE(height);
        Mesh mesh = dumbbell.Clone();
        auto [cut, code] = Section::MeshPlaneSection::Compute({.Mesh = mesh,
                                                               .Normal = GVector3::ZDir,
                                                               .PointOnTheFirstPlane = {0, 0, height},
                                                               .NumberOfParallelPlanes = 1});
        ASSERT_EQ(cut.Multilines.size(), 1u);
        cut.Multilines[0].Translate({shift, 0, 0});
        EXPECT_EQ(SetBorders(mesh, cut.Multilines, 2.0).Failures, 0);
        ExpectSound(mesh);
        EXPECT_EQ(EulerNumber(mesh), 1);
        EXPECT_LT(RimDeviation(mesh, cut.Multilines), 1e-9);
        // Nothing may leave the old surface farther than the rim was pushed.
        EXPECT_LT(DistanceFromTo(mesh, dumbbell), shift + 1e-9);
        GPointDouble low, high;
        mesh.Convert().GetBoundingBox(low, high);
        // Which part stays is left open. If the lower one does, the mesh ends at the height of the
        // cut; if the upper one does, it reaches up to 10.
        const bool isUpperPart = high.z > height + 1.0;
        EXPECT_NEAR(low.z, isUpperPart ? height : 0.0, 1e-9);
        EXPECT_NEAR(high.z, isUpperPart ? 10.0 : height, 1e-9);
    }
}

// The larger circle empties everything within it, so the smaller has no mesh left to be joined to
// and fails. One hole remains.
TEST(KylSetBorders, ALineWithinAnothersHoleLeavesNothingThere) {
    Mesh mesh = Ragged([](double, double) { return true; });
    EXPECT_EQ(SetBorders(mesh, {Circle(0.7), Circle(1.5)}).Failures, 1);
    ExpectOneFlatSheet(mesh, 0);
}

// The lower line keeps what is below it, and the upper one too, so that the lower one is no border.
TEST(KylSetBorders, ACutWhoseSidesBothStayIsClosed) {
    // The upper line runs 0.07 or 3.0 above the lower one, so once the bands would overlap and
    // once they are far apart.
    for (const double height : {5.1, 8.03}) {
        SCOPED_TRACE(height);
        Mesh mesh = Shapes::Box({2, 2, 10}, 4, {-1, -1, 0});
        const BorderLines lines{Polylines::Rectangle(2, 2, {-1, -1, 5.03}),
                                Polylines::Rectangle(2, 2, {-1, -1, height})};
        EXPECT_EQ(SetBorders(mesh, lines).Failures, 1);
        ExpectSound(mesh);
        EXPECT_EQ(mesh.CountPieces(true), 1u);
        EXPECT_EQ(EulerNumber(mesh), 1);
        // The box reaches up to the upper line without a break at the lower one, which is why
        // there is one piece and one opening.
        EXPECT_NEAR(mesh.ComputeBoundingBox().GetUpperPt().z, height, 1e-9);
    }
}

// Half of the hole's rim is wavy, and far longer there than the cut beside it.
TEST(KylSetBorders, AJointKeepsUpWithItsLineWhereThatIsLonger) {
    // 20 waves of 0.15 on the first half of the circle, with 15 points for each. The sine is 0 at
    // both ends of that half, so the curve has no jump.
    const Multiline rim = Polylines::Curve(600, [](double t) {
        const double angle = 2.0 * Pi * t, radius = 1.2 + (t < 0.5 ? 0.15 * std::sin(40.0 * angle) : 0.0);
        return GPointDouble(radius * std::cos(angle), radius * std::sin(angle), 0.0);
    });
    Mesh mesh = Ragged([](double x, double y) { return std::hypot(x, y) > 1.0; });
    EXPECT_EQ(SetBorders(mesh, {rim}, 0.4).Failures, 0);
    ExpectOneFlatSheet(mesh, 0);
    // Compared with the area within the polygon itself, as the waves leave no simple formula. A
    // joint that cut across them would miss the 0.01.
    EXPECT_NEAR(mesh.ComputeSurface(), 4.8 * 4.8 - Polylines::AreaFromAbove(rim), 0.01);
}

TEST(KylSetBorders, LoosePiecesGoOnlyFromHoles) {
    // A small closed cube above the middle. In the first mesh that is within the hole, in the
    // second within the outline, so only the first loses it.
    const GPolyhedron island = Shapes::Cube(0.1, {0, 0, 0.2});
    Mesh holed = Shapes::Together(Ragged([](double x, double y) { return std::hypot(x, y) > 1.0; }).Convert(), island);
    Mesh disc = Shapes::Together(Disc().Convert(), island);
    EXPECT_EQ(SetBorders(holed, {Circle(1.0)}).Failures, 0);
    EXPECT_EQ(SetBorders(disc, {Circle(2.0)}).Failures, 0);
    EXPECT_EQ(holed.CountPieces(true), 1u);
    EXPECT_EQ(disc.CountPieces(true), 2u);
}

TEST(KylSetBorders, ACurvedMeshKeepsItsShapeAndColoursOnAnyNumberOfThreads) {
    // At height 0.3 the unit sphere has a radius of sqrt(1 - 0.09), so the line lies on it
    // exactly.
    const Multiline line = Circle(std::sqrt(0.91), 48, {0, 0, 0.3});
    const auto [one, eight] = OnOneAndEightThreads([&] {
        Mesh mesh = Shapes::Without(Shapes::Sphere(4), [](const GPointDouble& p) { return p.z < 0.3; });
        mesh.Convert().SetType(GPolyhedron::FloatValue);
        // One value everywhere: however a new vertex is mixed from its neighbours, it must come to
        // 2 again.
        for (MeshVertex* const v : mesh.GetVertices()) v->Colour.SetValueFloat(2.0f);
        EXPECT_EQ(SetBorders(mesh, {line}, 0.25).Failures, 0);
        return mesh;
    });
    // Compared exactly, so that the result can't depend on which thread finishes first.
    EXPECT_EQ(CornersOf(one), CornersOf(eight));
    ExpectSound(one);
    EXPECT_LT(RimDeviation(one, {line}), 1e-9);
    EXPECT_EQ(one.Convert().GetType(), GPolyhedron::FloatValue);
    for (const MeshVertex* const v : one.GetVertices()) {
        // New vertices between the cut and the line may lie a little off the sphere, but not by
        // more than a hundredth of its radius.
        ASSERT_NEAR(GVector3(v->Position).Length(), 1.0, 0.01);
        ASSERT_NEAR(v->Colour.GetValueFloat(), 2.0f, 1e-5);
    }
}

TEST(KylSetBorders, NothingLiesUpsideDownOnWavyGround) {
    const auto onGround = [](const GPointDouble& p) {
        return GPointDouble(p.x, p.y, 0.1 * std::sin(p.x) * std::cos(1.5 * p.y));
    };
    // The lines run from within the ragged rim to about on it, so the joints differ in width and
    // in where they meet the slope.
    for (const double radius : {1.9, 1.95, 2.0}) {
        Mesh mesh = Shapes::Mapped(Disc().Convert(), onGround);
        const Multiline line = Polylines::Curve(90, [&](double t) {
            const double angle = 2.0 * Pi * t;
            return onGround({radius * std::cos(angle), radius * std::sin(angle), 0.0});
        });
        EXPECT_EQ(SetBorders(mesh, {line}).Failures, 0);
        for (const Triangle* const t : mesh.GetTriangles()) EXPECT_GT(t->GetNormal(1).z, 0.0) << radius;
    }
}

TEST(KylSetBorders, AJointThatWouldFoldOverItselfIsLeftOut) {
    Mesh mesh = Disc();
    // The first and third stretches cross at the origin. The line is 0.05 above the sheet, near
    // enough for a distance of 0.4 to be taken as a border, so the failure comes from the
    // crossing.
    const Multiline crossed{{-1.5, -1, 0.05}, {1.5, 1, 0.05}, {1.5, -1, 0.05}, {-1.5, 1, 0.05}};
    EXPECT_EQ(SetBorders(mesh, {crossed}, 0.4).Status, KylSetBorders::Status::JointFailed);
    ExpectSound(mesh);
}

// Line and distance shrink with the mesh. The result has to match that at normal size, which it
// does only if everything is enlarged by the same factor and brought back.
TEST(KylSetBorders, SmallMeshes) {
    ExpectSameWhenSmall(Disc().Convert(), [](Mesh mesh, double unit) {
        Multiline circle = Arc(0.0, 2.0);
        for (unsigned i = 0; i < circle.GetPointCount(); ++i) circle[i] *= unit;
        EXPECT_EQ(SetBorders(mesh, {circle}, 0.5 * unit).Failures, 0);
        return CornersOf(mesh);
    });
}

TEST(KylSetBorders, AFarLineFailsAndLeavesTheMesh) {
    Mesh mesh = Disc();
    const std::vector<GPointDouble> before = CornersOf(mesh), ends{{0, 0, 5}, {1, 0, 5}};
    // The first line is 5 above the disc and fails with both its ends. The second has a single
    // point and is dropped, so it counts neither as a failure nor as a junction.
    const Outcome outcome = SetBorders(mesh, {Multiline(ends), Multiline{{2, 0, 0}}});
    EXPECT_EQ(outcome.Failures, 1);
    EXPECT_EQ(outcome.Junctions, 1);
    EXPECT_EQ(outcome.Points, ends);
    // Compared exactly: a border that finds no mesh must not change a single corner.
    EXPECT_EQ(CornersOf(mesh), before);
}

TEST(KylSetBorders, ThePreviewCanBeRepeatedAndBordersAddedLater) {
    Mesh mesh = Disc();
    KylSetBorders borders(mesh, 0.4);
    // The second circle is far off the disc, so it never gets a contour.
    borders.AddBorders({Circle(2.0), Circle(1.0, 16, {9, 0, 0})});
    // The second round must give the same as the first, as each preview starts again from the
    // lines that were added.
    for (int round = 0; round < 2; ++round) {
        Collection::TableSimpleDOf<Multiline> lines, pieces;
        int status = -1;
        // The far circle counts as a failure because the pieces are asked for; the status stays 0,
        // since no band was cut away.
        EXPECT_EQ(borders.ComputeBorders(nullptr, &lines, &pieces, nullptr, &status), 1);
        EXPECT_EQ(status, 0);
        EXPECT_EQ(lines.size(), 2u);
        ASSERT_EQ(pieces.size(), 1u);
        // The contour runs 0.4 within the circle of radius 2, so at radius 1.6.
        EXPECT_NEAR(pieces[0]->GetLength(), 2 * Pi * 1.6, 0.05);
    }
    EXPECT_EQ(Finish(borders).Failures, 1);
    // Added after everything was done: the work starts over on the changed mesh with all three
    // borders, and the far one fails once more.
    borders.AddBorders({Circle(0.5, 32)});
    EXPECT_EQ(Finish(borders).Failures, 1);
    ExpectOneFlatSheet(mesh, 0);
    // The disc less the new hole, Pi * (4 - 0.25).
    EXPECT_NEAR(mesh.ComputeSurface(), Pi * 3.75, 0.05);
}

TEST(KylSetBorders, AStopLeavesASoundMeshAndTheWorkCanGoOn) {
    // By the step weights Cut ends at 0.3 and smoothing starts at 0.65. So the stops fall at the
    // very start, in the cut, just after it, and twice while smoothing.
    for (const double fraction : {0.0, 0.2, 0.31, 0.7, 0.9}) {
        SCOPED_TRACE(fraction);
        Mesh mesh = Disc();
        KylSetBorders borders(mesh, 0.5);
        borders.AddBorders({Circle(2.0)});
        StoppingGauge gauge(fraction);
        const HandledExceptions handled;
        EXPECT_EQ(Finish(borders, &gauge).Status, KylSetBorders::Status::ExceptionCaught);
        ExpectSound(mesh);
        // With its band of 0.5 cut away, the disc still has Pi * 1.5² = 7.07.
        EXPECT_GT(mesh.ComputeSurface(), 7.0);
        // The same object goes on from the step that it had finished, and still ends with the full
        // disc.
        EXPECT_EQ(Finish(borders).Failures, 0);
        EXPECT_NEAR(mesh.ComputeSurface(), 4 * Pi, 0.05);
    }
}

TEST(KylSetBorders, DumpsReplaceThoseOfEarlierRuns) {
    const TempFolder folder;
    for (const std::string dump : {"__Dump1_", "__Dump2_"}) {
        // Both folders have to exist beforehand, as the dumps are only written into folders that
        // are there.
        std::filesystem::create_directory(folder / dump);
        std::ofstream(folder / (dump + "/InputMesh.msd")) << "old";
    }
    // Set before the object is made, which reads it in its constructor. It gets number 1 only if
    // no object was made earlier in this process with the variable set.
    setenv("KylBorderDumpDir", folder.Path().c_str(), 1);
    Mesh mesh = Shapes::Sheet(2, 2);
    SetBorders(mesh, {}, 0.25);
    // Taken back at once, so that later tests write no dumps.
    unsetenv("KylBorderDumpDir");

    std::string text;
    std::getline(std::ifstream(folder / "__Dump1_/CleaningDist.txt"), text);
    EXPECT_EQ(text, "Global m_ReconstructionDist = 0.25");
    EXPECT_TRUE(std::filesystem::exists(folder / "__Dump1_/OutputMesh.msd"));
    // Nothing was written under number 2 in this run, so the old file is gone only because the
    // first object removed it.
    EXPECT_FALSE(std::filesystem::exists(folder / "__Dump2_/InputMesh.msd"));
}

// With a distance of 1.0, a gap of 2.0 between the ends is still linked and one of 2.2 isn't. The
// hairpin starts near the end of the first line but runs back beside it, and the last case starts
// 1 before that end and overlaps it.
TEST(KylSetBorders, OpenLinesAreLinkedUnlessTheyAreFarOrTurnBack) {
    const Multiline first{{0, 0, 0}, {9, 0, 0}};
    const struct {
        const char* name;
        Multiline second;
        bool isLinked;
    } cases[] = {
        {"straight on", {{9, 0, 0}, {19, 0, 0}}, true},  {"backwards", {{19, 0, 0}, {11, 0, 0}}, true},
        {"too far", {{11.2, 0, 0}, {19, 0, 0}}, false},  {"a hairpin", {{9, 1, 0}, {5, 1, 0}}, false},
        {"folded back", {{8, 0, 0}, {19, 0, 0}}, false},
    };
    for (const auto& [name, second, isLinked] : cases) {
        SCOPED_TRACE(name);
        // Linking looks only at the lines, so an empty mesh will do.
        GPolyhedron none;
        KylSetBordersInternal work(&none, 1.0);
        work.AddBorders({first, second});
        work.RunToStep(KylSetBordersInternal::Step::Borders, nullptr);
        EXPECT_EQ(work.m_Borders[0]->m_Next == work.m_Borders[1].get(), isLinked);
        // The line given backwards must have been turned, so that both run towards x = 19.
        EXPECT_TRUE(!isLinked || work.m_Borders[1]->m_SmoothLine.GetLastPoint().x == 19.0);
    }
}

TEST(KylSetBorders, TheLongestIntervalsThatDoNotTouchAreChosen) {
    using Chain = std::vector<std::size_t>;
    // The last number of an interval is what counts, not its span. The first and third lie apart
    // and make 5 + 4 = 9, while the second overlaps both.
    EXPECT_EQ(ComputeBestChain({{{}, 0, 2, 5}, {{}, 1, 3, 2}, {{}, 2.5, 4, 4}}), (Chain{0, 2}));
    // Intervals that share an end count as touching, and of two equal ones the first is taken.
    EXPECT_EQ(ComputeBestChain({{{}, 0, 1, 1}, {{}, 1, 2, 1}}), Chain{0});
    // The short interval within the long one wins with 3 against 2.
    EXPECT_EQ(ComputeBestChain({{{}, 0, 3, 2}, {{}, 1, 2, 3}}), Chain{1});
}

// Failed junctions are allowed here. What counts is that no exception was caught, that meshes stay
// sound, and that none is emptied. All sizes scale with the case, so huge and tiny ones meet the
// same proportions.
TEST(KylSetBorders, SurvivesHardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const bool wasEmpty = mesh.IsEmpty();
        const BorderLines lines{Circle(0.2 * c.size, 12, c.At(0.3, 0.3, 0)), {c.At(0, 0, 0), c.At(0.7, 0, 0)}};
        EXPECT_FALSE(SetBorders(mesh, lines, 0.15 * c.size).Status & KylSetBorders::Status::ExceptionCaught);
        // An empty mesh gets no triangles, and any other keeps some.
        EXPECT_EQ(mesh.IsEmpty(), wasEmpty);
    });
    OnHardLines([](Multiline& line, const HardCase& c) {
        Mesh mesh = Shapes::Patch(16, 16, [&](double u, double v) { return c.At(4 * u - 2, 4 * v - 2, 0); });
        EXPECT_FALSE(SetBorders(mesh, {line}, 0.5 * c.size).Status & KylSetBorders::Status::ExceptionCaught);
        ExpectSound(mesh);
        EXPECT_FALSE(mesh.IsEmpty());
    });
}

}  // namespace
}  // namespace kyl::Algo::Deformation
