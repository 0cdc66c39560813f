/*
 * Sweeps simple profiles along straight, round, warped and guided paths and compares volume,
 * centroid and single vertices with values known from geometry. Most tests go through Sweep, which
 * also expects success; the last one calls Compute itself to see the failure codes. Closed volumes
 * are checked as solids as well, so a gap at an end or at a seam shows even where the volume is
 * nearly right.
 */
#include "kyl/algo/reconstruction/MultilineExtrusionAlongPath.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using Extrusion = MultilineExtrusionAlongPath;
using ExitCode = Extrusion::ExitCode;
using std::numbers::pi;

// Uses EXPECT because ASSERT can't leave a function that returns a value; after a failure the
// caller goes on with the mesh it got.
Mesh Sweep(const Extrusion::Input& input) {
    const auto [mesh, code] = Extrusion::Compute(input);
    EXPECT_EQ(code, ExitCode::Success);
    return mesh;
}

TEST(MultilineExtrusionAlongPath, ASquareSweptStraightIsABox) {
    // The downward path reverses the sweep against the same square, yet the volume has to come out
    // positive both times.
    for (const double height : {5.0, -5.0}) {
        for (const bool turns : {false, true}) {
            const Multiline square = Polylines::Rectangle(1, 1, {7, 0, 0}),
                            path{{0, 0, 0}, {0, 0, 0.4 * height}, {0, 0, height}};
            const Mesh box = Sweep({square, path, true, turns});
            ExpectSolid(box);
            EXPECT_NEAR(box.Convert().GetVolume(), 5.0, 1e-12);
            // The square lies 7 away from the path, and stays there: its centre is at x = 7.5, not
            // on the path.
            ExpectNear(box.Convert().GetCentroid(), GPointDouble(7.5, 0.5, height / 2), 1e-12);
            // Without filled ends, the four sides of the square stay free at each end, 8 in all.
            EXPECT_EQ(CountFreeEdges(Sweep({square, path, false, turns})), 8u);
        }
    }
}

TEST(MultilineExtrusionAlongPath, TurnsIntoATorusAboutTheOriginOfTheProfile) {
    const Multiline profile = Polylines::Polygon({{3, 0, 0}, {4, 0, 0}, {4, 0, 1}, {3, 0, 1}});
    const Multiline path = Polylines::Circle(3.0, 200);
    // Pappus: the area times the way of its centre. That follows the path, unless the profile turns about a corner.
    for (const auto& [origin, radius] : {std::pair(std::optional<GPointDouble>(), 3.0), {GPointDouble(3, 0, 0), 3.5}}) {
        // The profile has area 1. Turned about its centroid, that follows a circle of radius 3;
        // turned about its corner, the centroid runs 0.5 further out, at 3.5.
        const Mesh torus = Sweep({profile, path, true, true, origin});
        ExpectSolid(torus, 0);
        EXPECT_NEAR(torus.Convert().GetVolume(), 2 * pi * radius, 0.01);
    }
}

TEST(MultilineExtrusionAlongPath, AClosedVolumeRoundAWarpedLoopHasNoSeam) {
    const Multiline path = Polylines::Curve(200, [](double t) {
        const double a = 2 * pi * t, radius = 5 + std::cos(3 * a);
        return GPointDouble(radius * std::cos(a), radius * std::sin(a), std::sin(3 * a));
    });
    // Indices 0 and 200 are the two ends of the path, which meet in one point; 70 makes the sweep
    // start in between and run once round.
    for (const unsigned at : {0u, 70u, 200u}) {
        SCOPED_TRACE(at);
        // Takes the neighbours on both sides, across the closing point too: for 0 and for 200
        // these are points 1 and 199.
        const GVector3 tangent = (path[at % 200 + 1] - path[(at + 199) % 200]).Normalized();
        // Two perpendicular half-diagonals of length 0.2 span a square of area 2 * 0.2 * 0.2 =
        // 0.08, the volume per length expected below.
        const GVector3 u = 0.2 * Cross(tangent, GVector3::ZDir).Normalized(), v = Cross(tangent, u);
        const Multiline square = Polylines::Polygon({path[at] + u, path[at] + v, path[at] - u, path[at] - v});
        const Mesh ring = Sweep({square, path, true, true, {}, path[at]});
        ExpectSolid(ring, 0);
        EXPECT_NEAR(ring.Convert().GetVolume() / path.GetLength(), 0.08, 0.001);
        for (const Triangle* const t : ring.GetTriangles()) EXPECT_LT(t->LongestEdge(), 0.4);  // no sudden twist
    }
}

TEST(MultilineExtrusionAlongPath, RunsBothWaysFromTheIntersection) {
    const Multiline square = Polylines::Rectangle(1, 1), path{{0, 0, -2}, {0, 0, -1}, {0, 0, 3}};
    for (const double z : {-2.0, -1.0, 0.0, 3.0}) {
        const Mesh box = Sweep({square, path, true, true, {}, GPointDouble(0, 0, z)});
        ExpectSolid(box);
        // From height z the square goes 3 - z up and z + 2 down, so the middle of the box is at (3
        // - z - z - 2) / 2 = 0.5 - z.
        ExpectNear(box.Convert().GetCentroid(), GPointDouble(0.5, 0.5, 0.5 - z), 1e-12);
        EXPECT_NEAR(box.Convert().GetVolume(), 5.0, 1e-12);
    }
}

TEST(MultilineExtrusionAlongPath, AGuideTwistsTheProfile) {
    const Multiline blade{{0, 0, 0}, {1, 0, 0}};
    const Multiline path = Polylines::Curve(10, [](double t) { return GPointDouble(0, 0, 5 * t); });
    const Multiline helix =
        Polylines::Curve(10, [](double t) { return GPointDouble(std::cos(t * pi / 2), std::sin(t * pi / 2), 5 * t); });
    // At its end the guide has made a quarter turn and lies in the direction of y, so the tip of
    // the blade has to point there.
    ExpectNear(VerticesOf(Sweep({blade, path, false, true, GPointDouble(), {}, helix})).back(), GPointDouble(0, 1, 5),
               0.05);
    // A guide that is the path itself gives no direction, so the blade isn't twisted and its tip
    // stays at x = 1.
    ExpectNear(VerticesOf(Sweep({blade, path, false, true, GPointDouble(), {}, path})).back(), GPointDouble(1, 0, 5),
               1e-12);
}

TEST(MultilineExtrusionAlongPath, SaysWhatIsWrong) {
    const Multiline point{GPointDouble(0, 0, 0)}, line{{0, 0, 0}, {0, 0, 1}}, square = Polylines::Rectangle(1, 1);
    // Both are too short here, and the path is reported since it is checked first.
    EXPECT_EQ(Extrusion::Compute({point, point}).ExitCode, ExitCode::PathTooShort);
    EXPECT_EQ(Extrusion::Compute({point, line}).ExitCode, ExitCode::ProfileTooShort);
    EXPECT_EQ(Extrusion::Compute({square, line, false, false, {}, GPointDouble(1, 0, 0)}).ExitCode,
              ExitCode::IntersectionNotOnPath);
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
