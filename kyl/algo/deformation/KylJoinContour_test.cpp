/*
 * Joins contours whose band can be worked out beforehand, such as coaxial circles or flat sheets
 * with a gap, and judges the mesh by its area, slopes, free edges and Euler number. Joiner sets up
 * the object under test with fixed values for what the tests don't vary, and Sheets supplies two
 * meshes with their facing borders. The bands come from GetJunction; some are then fused with the
 * meshes by QuickFusion to see that the seams close. No test relies on what another has left
 * behind.
 */
#include "kyl/algo/deformation/KylJoinContour.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Threads.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using std::numbers::pi;
using Tangency = KylJoinContour::Tangency;
using Pairing = KylJoinContour::Pairing;

KylJoinContour Joiner(const std::array<Multiline, 2>& contours, const std::array<Mesh, 2>& meshes, unsigned tangency,
                      int pairing = Pairing::OwnPoints) {
    return {contours, meshes, tangency, 1.0, 2, 0, pairing, KylJoinContour::SmoothControlCurves, 0};
}

// Two sheets of 10 by 10, the second beyond a gap of 10 and with other cells.
struct Sheets {
    // The borders run opposite ways, the first up in y and the second down, as the rims of two
    // sheets that face the same way do. The joiner has to pair them in spite of that.
    explicit Sheets(double rise)
        : Meshes{Shapes::Sheet(10, 10),
                 Shapes::Patch(13, 13, [=](double u, double v) { return GPointDouble(20 + 10 * u, 10 * v, rise); })},
          Borders{Polylines::Curve(10, [](double t) { return GPointDouble(10, 10 * t, 0); }),
                  Polylines::Curve(13, [=](double t) { return GPointDouble(20, 10 - 10 * t, rise); })} {}
    std::array<Mesh, 2> Meshes;
    std::array<Multiline, 2> Borders;
};

// Of the band's triangles that have an edge on the border at x.
double SteepestSlopeAt(const Mesh& band, double x) {
    // Exact comparison works because the band keeps the contours' own coordinates. Without any
    // such triangle the result is 0, which would pass for a tangential border.
    double steepest = 0.0;
    for (const Triangle* t : band.GetTriangles())
        if (std::ranges::count_if(t->Vertex, [&](const MeshVertex* v) { return v->Position.x == x; }) == 2)
            steepest = std::max(steepest, std::acos(t->GetNormal(1).z));
    return steepest;
}

TEST(KylJoinContour, JoinsCoaxialCircles) {
    // The side of a cone's frustum has the area pi * (r1 + r2) * slant. Radii of 2 and 3 at a
    // height of 2 have a slant of sqrt(1 + 4), which makes about 35.1.
    const double frustum = pi * (2 + 3) * std::sqrt(5.0);
    for (const unsigned tangency : {0x00u, 0xC0u, 0x1C0u, 0x80u}) {
        for (const int pairing : {-1, 0, 1, 2, 3, 7}) {
            SCOPED_TRACE(testing::Message() << tangency << ", " << pairing);
            KylJoinContour joiner =
                Joiner({Polylines::Circle(2, 100), Polylines::Circle(3, 130, {0, 0, 2})}, {}, tangency, pairing);
            EXPECT_NEAR(joiner.GetRatioDist(), 1.0, 0.01);
            joiner.SetNumberPointOnCurve(6);
            const Mesh band = joiner.GetJunction(nullptr);
            ExpectSound(band);
            EXPECT_EQ(EulerNumber(band), 0);
            // 100 + 130: each edge of the contours stays one free edge, and there are no others.
            EXPECT_EQ(CountFreeEdges(band), 230u);
            EXPECT_EQ(CountPinchedVertices(band) + CountFlatTriangles(band), 0u);
            EXPECT_NEAR(band.ComputeSurface(), frustum, (tangency ? 0.07 : 0.01) * frustum);  // a curved one has more
        }
    }
}

TEST(KylJoinContour, FlipsEdgesAlongTheContoursUnlessTold) {
    for (const unsigned tangency : {0xC0u, 0x1C0u}) {
        KylJoinContour joiner = Joiner({Polylines::Circle(2, 40), Polylines::Circle(2, 97, {0, 0, 2})}, {}, tangency);
        // Neither level is above 0, so GetJunction doesn't reorganize the whole. The difference
        // comes from the joints, which BuildJoint reorganizes from level 0 on.
        joiner.SetLevelNeighbor(0);
        const auto corners = CornersOf(joiner.GetJunction(nullptr));
        joiner.SetLevelNeighbor(-1);
        EXPECT_NE(CornersOf(joiner.GetJunction(nullptr)), corners) << tangency;
    }
}

// Both sides share a contour: they are joined to the strip side by side.
TEST(KylJoinContour, IsTheSameOnAnyThreads) {
    // The second band joins the ring to itself, so both tasks of JoinToContours start from one
    // contour, which Clone() must keep apart.
    const auto [one, eight] = OnOneAndEightThreads([] {
        const Multiline ring = Polylines::Circle(3, 150);
        std::vector<decltype(CornersOf(Mesh()))> bands;
        for (const Multiline& other : {Polylines::Circle(4, 200, {0, 0, 2}), ring})
            bands.push_back(CornersOf(
                Joiner({ring, other}, {}, Tangency::FirstOutwards | Tangency::SecondOutwards).GetJunction(nullptr)));
        return bands;
    });
    EXPECT_EQ(one, eight);
    // Two empty bands would be equal as well. The 350 are the points of the first band's contours,
    // 150 + 200.
    EXPECT_GT(one[0].size(), 350u);
}

TEST(KylJoinContour, LeavesARingInwardsOrOutwards) {
    for (const bool isReversed : {false, true}) {
        const auto waist = [&](unsigned tangency) {
            std::array rings{Polylines::Circle(3, 40), Polylines::Circle(3, 40, {0, 0, 2})};
            if (isReversed) rings[0].Reverse();
            const Mesh band = Joiner(rings, {}, tangency).GetJunction(nullptr);
            double sum = 0.0;
            for (const MeshVertex* v : band.GetVertices()) sum += std::hypot(v->Position.x, v->Position.y);
            return sum / band.GetVertexCount();
        };
        EXPECT_LT(waist(Tangency::FirstInwards | Tangency::SecondInwards | Tangency::FirstOutwards), 2.9);
        EXPECT_GT(waist(Tangency::FirstOutwards | Tangency::SecondOutwards), 3.1);
    }
}

TEST(KylJoinContour, FillsTheGapBetweenCoplanarSheetsAndFusesWithThem) {
    for (const unsigned tangency : {0u, 1u, 2u, 3u, 0x103u}) {
        SCOPED_TRACE(tangency);
        Sheets sheets(0.0);
        Mesh band = Joiner(sheets.Borders, sheets.Meshes, tangency).GetJunction(nullptr);
        EXPECT_NEAR(band.ComputeSurface(), 100.0, 0.1);
        for (const Triangle* t : std::as_const(band).GetTriangles()) ASSERT_NEAR(t->GetNormal(1).z, 1.0, 1e-9);

        GPolyhedron& whole = sheets.Meshes[0].Convert();
        // Turned over on purpose: as the border is given, QuickFusion has to turn it back. The
        // second sheet already faces the right way and goes in without a line.
        band.FlipTriangleRotation(true, true);
        KylJoinContour::QuickFusion(whole, band.Convert().GetCopy(), &sheets.Borders[0].Convert(), nullptr);
        KylJoinContour::QuickFusion(whole, sheets.Meshes[1].Convert().GetCopy(), nullptr, nullptr);
        ExpectSound(whole);
        EXPECT_EQ(whole.GetNumberOfPieces(true), 1);
        EXPECT_EQ(EulerNumber(whole), 1);
    }
}

TEST(KylJoinContour, MeetsOnlyTheSidesAskedForTangentially) {
    const Sheets sheets(2.0);
    // A rise of 2 over a gap of 10 is about 11.3 degrees. A border met tangentially must stay
    // below 0.8 of that, about 9 degrees, and EXPECT_EQ also demands that the other borders don't.
    const double straight = std::atan(0.2);
    KylJoinContour joiner = Joiner(sheets.Borders, sheets.Meshes, Tangency::SecondToMesh);  // exchanges the sides
    // One joiner goes through all the values and ends with the one it began with, so each change
    // must undo what the one before has set.
    for (const unsigned tangency : {2u, 1u, 3u, 0u, 2u}) {
        SCOPED_TRACE(tangency);
        joiner.SetTangencyCondition(tangency);
        const Mesh band = joiner.GetJunction(nullptr);
        EXPECT_EQ(SteepestSlopeAt(band, 10) < 0.8 * straight, bool(tangency & Tangency::FirstToMesh))
            << SteepestSlopeAt(band, 10);
        EXPECT_EQ(SteepestSlopeAt(band, 20) < 0.8 * straight, bool(tangency & Tangency::SecondToMesh))
            << SteepestSlopeAt(band, 20);
    }
}

TEST(KylJoinContour, ChoosesThePointsAcrossByTheMeshesEdges) {
    const Sheets sheets(0.0);
    KylJoinContour joiner = Joiner(sheets.Borders, sheets.Meshes, Tangency::BothToMeshes);
    EXPECT_NEAR(joiner.GetStep(), 1.0, 0.1);
    joiner.SetNumberPointOnCurve(2);
    EXPECT_EQ(joiner.GetNumberPointOnCurve(), 4);
    // A negative number lets the joiner choose: a gap of 10 at a step of 1 gives 12.
    joiner.SetNumberPointOnCurve(-5);
    EXPECT_EQ(joiner.GetNumberPointOnCurve(), int(10.0 / joiner.GetStep()) + 2);
}

TEST(KylJoinContour, AsksForNoUnit) {
    // Its cells are the smaller, the nearer they are to the border at 0.
    const auto sheet = Shapes::Patch(30, 30, [](double u, double v) { return GPointDouble(30 * u * u, 10 * v, 0); });
    ExpectSameInAnyUnit(sheet, [](const Mesh& part, double unit) {
        const auto border = [&](double x) {
            return Polylines::Curve(30, [=](double t) { return GPointDouble(x * unit, 10 * t * unit, 0); });
        };
        return CornersOf(Joiner({border(0), border(-5)}, {part, Mesh()}, Tangency::FirstToMesh).GetJunction(nullptr));
    });
}

// As the rims of scans are. A joint that was turned over by its folds used to stay loose.
TEST(KylJoinContour, JoinsRaggedRims) {
    const GPolyhedron ball = Shapes::Sphere(5, 10.0);
    std::array<Mesh, 2> halves;
    std::array<Multiline, 2> rims;
    for (const int s : {0, 1}) {
        const double side = s == 0 ? 1.0 : -1.0;
        // The limit swings between heights of 2.4 and 3.6, 23 times around. The side also shifts
        // the phase, so the two rims don't mirror each other.
        halves[s] = Shapes::Without(ball, [=](const GPointDouble& p) {
            return side * p.z < 3.0 + 0.6 * std::sin(23.0 * std::atan2(p.y, p.x) + side);
        });
        rims[s] = Extraction::ExtractMeshAllFreeContour::Compute({halves[s]}).Output.Contours.at(0);
    }
    for (const unsigned tangency : {0x03u, 0x103u}) {
        const Mesh band = Joiner(rims, halves, tangency).GetJunction(nullptr);
        // Each fold is seen from both of its triangles, hence the half below. A band of 1000
        // triangles may have at most 19.
        unsigned folds = 0;
        for (const Triangle* t : band.GetTriangles())
            for (const Triangle* neighbour : t->Neighbor)
                folds += neighbour && Dot(t->GetNormal(1), neighbour->GetNormal(1)) < 0.0;
        EXPECT_LT(folds / 2, band.GetTriangleCount() / 50);
        // A copy, so that the first half is unchanged for the next tangency.
        GPolyhedron whole = halves[0].Convert();
        for (const Mesh& part : {band, halves[1]})
            KylJoinContour::QuickFusion(whole, part.Convert().GetCopy(), nullptr, nullptr);
        EXPECT_EQ(CountFreeEdges(whole), 0u);
    }
}

TEST(KylJoinContour, QuickFusionLeavesRefusedMeshesWithTheCaller) {
    GPolyhedron target = Shapes::Sheet(1, 1);
    Collection::TableSimpleDOf<GPolyhedron> meshes;
    EXPECT_EQ(KylJoinContour::QuickFusion(target, std::move(meshes), nullptr, nullptr), 1);
    meshes.Add(new GPolyhedron(Shapes::Moved(target, {1, 0, 0})));
    // No line for one mesh: the numbers differ, and QuickFusion must return before it swaps the
    // table, in spite of std::move.
    const Collection::TableSimpleOf<const GMultiLine> noLines;
    EXPECT_EQ(KylJoinContour::QuickFusion(target, std::move(meshes), &noLines, nullptr), 1);
    ASSERT_EQ(meshes.size(), 1u);
    EXPECT_EQ(KylJoinContour::QuickFusion(target, std::move(meshes), nullptr, nullptr), 0);
    EXPECT_TRUE(meshes.empty());
    // Two squares of 4 outer edges each, less the shared edge on both sides: 4 + 4 - 2.
    EXPECT_EQ(CountFreeEdges(target), 6u);
}

TEST(KylJoinContour, HardInput) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        for (const unsigned tangency : {0u, 0x03u, 0x10Cu, 0xC0u}) {
            Multiline other = line.Clone();
            other.Translate({0, 0, 0.2 * c.size});
            const Mesh band = Joiner({line, other}, {}, tangency).GetJunction(nullptr);
            if (c.Succeeds(!band.IsEmpty(), {"empty", "one point", "all equal", "not finite"}))
                ExpectSound(band, CountDoubledEdges(band));
        }
    });
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const std::array<Multiline, 2> lines{Multiline{c.At(0, 0, 0), c.At(1, 0, 0)},
                                             Multiline{c.At(0, -1, 0), c.At(1, -1, 0)}};
        // Just the first side has a mesh, so that is the one the band is turned to match.
        const Mesh band = Joiner(lines, {mesh, Mesh()}, Tangency::FirstToMesh).GetJunction(nullptr);
        if (c.Succeeds(!band.IsEmpty())) ExpectSound(band);
    });
}

}  // namespace
}  // namespace kyl::Algo::Deformation
