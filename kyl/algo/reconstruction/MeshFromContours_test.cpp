/*
 * Joins pairs of small polylines with MeshFromContours::Compute and compares the band with areas,
 * edge counts and corner orders that can be worked out by hand. Most tests go through Band, which
 * demands success and a sound mesh before it hands the mesh on. The test of failures calls Compute
 * itself, since there the exit code is the result. Flat contours are used where areas are checked,
 * so that the area between them is the expected surface.
 */
#include "kyl/algo/reconstruction/MeshFromContours.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using Polylines::AreaFromAbove;
using Polylines::Circle;
using Polylines::Polygon;
using ExitCode = MeshFromContours::ExitCode;

Mesh Band(const Multiline& a, const Multiline& b, bool unflip = false, bool similar = false) {
    const auto [output, code] = MeshFromContours::Compute({{a, b}, unflip, similar});
    // EXPECT and not ASSERT, which can't be used in a function that returns a value.
    EXPECT_EQ(code, ExitCode::Success);
    ExpectSound(output.OutputMesh);
    return output.OutputMesh;
}

// Triangles that face down count as negative. For a flat mesh the sum reaches the full surface, up
// to its sign, only if all of them face alike.
double UpwardArea(const Mesh& mesh) {
    double sum = 0.0;
    for (const Triangle* t : mesh.Convert().Triangles) sum += t->GetArea() * t->GetNormal(1).z;
    return sum;
}

TEST(MeshFromContours, FillsTheRingBetweenConcentricPolygons) {
    for (const auto& [innerSides, outerSides] : {std::pair(4, 4), {16, 16}, {7, 40}, {50, 9}, {300, 211}}) {
        // The options are bits: 1 opens folds, 2 joins by length, 4 reverses the inner contour. So
        // 5 is a reversed contour with folds opened.
        for (const int options : {0, 1, 2, 3, 4, 5, 6, 7}) {
            SCOPED_TRACE(testing::Message() << innerSides << " " << outerSides << " " << options);
            Multiline inner = Circle(1.0, innerSides);
            const Multiline outer = Circle(2.0, outerSides);
            const double between = AreaFromAbove(outer) - AreaFromAbove(inner);
            if (options & 4) inner.Reverse();
            const GPointDouble second = inner[1];
            const Mesh band = Band(inner, outer, options & 1, options & 2);
            EXPECT_NEAR(band.Convert().GetSurface(), between, 1e-9);
            // Each contour segment is one free edge. A seam left unlinked would add two: 10
            // instead of 8 for two squares.
            EXPECT_EQ(CountFreeEdges(band), std::size_t(innerSides + outerSides));  // linked where it closes
            // Compute may reverse a contour to make both run alike, but that must not reach the
            // caller's line.
            EXPECT_EQ(inner[1], second);
        }
    }
}

TEST(MeshFromContours, ATubeFacesOutwardsWhicheverEndComesFirst) {
    for (const double height : {3.0, -3.0}) {
        const Mesh tube = Band(Circle(1.0, 12), Circle(1.0, 20, {0, 0, height}));
        // The corner lies at radius 1, so the product is the cosine of the angle between normal
        // and radius. 0.9 allows about 26 degrees; a corner of the 12-sided circle is 15 degrees
        // from the middle of its side.
        for (const Triangle* t : tube.Convert().Triangles)
            EXPECT_GT(Dot(t->GetNormal(1), GVector3(t->Corner(0).x, t->Corner(0).y, 0)), 0.9);
    }
}

TEST(MeshFromContours, ParallelLinesTakeTurnsTheSecondFirst) {
    const Mesh band = Band({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, {{0, 1, 0}, {1, 1, 0}, {2, 1, 0}}, false, true);
    std::vector<unsigned> corners;
    for (const Triangle* t : band.Convert().Triangles)
        for (const MeshVertex* v : t->Vertex) corners.push_back(v->TableIndex);
    // Vertices 0 to 2 are the first line, 3 to 5 the second. The triangles stand in turn on
    // segments 3-4, 0-1, 4-5 and 1-2, and both their order and their first corners are fixed here.
    EXPECT_EQ(corners, (std::vector<unsigned>{4, 3, 0, 0, 1, 4, 5, 4, 1, 1, 2, 5}));
}

TEST(MeshFromContours, NarrowsToWhatOpenContoursShare) {
    const Multiline straight{{0, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}, {9, 0, 0}};
    const Multiline wavy{{0, 1e-6, 0}, {0, 5, 0}, {2, 0, 0}, {3, 0, 0}, {5, 1, 0}, {9, 0, 0}};
    const Mesh band = Band(straight, wavy);
    // Two triangles are left: 2 * 5 / 2 = 5 at the start, and 6 * 1 / 2 = 3 between x = 3 and x =
    // 9. The starts, 1e-6 apart, count as one point, which makes 7 vertices and not 8.
    EXPECT_NEAR(band.Convert().GetSurface(), 5.0 + 3.0, 1e-9);
    EXPECT_EQ(band.GetVertexCount(), 7u);
}

TEST(MeshFromContours, ClosedContoursThatShareSegmentsGivePatchesThatFaceAlike) {
    const Multiline inner =
        Polygon({{0, 0, 0}, {4, 0, 0}, {4, 2, 0}, {4, 4, 0}, {0, 4, 0}, {0, 3, 0}, {0, 2, 0}, {0, 1, 0}});
    // The inner square has area 16, and the outers add 2 + 3 = 5, 3 + 3 = 6 and 4. The first
    // starts at another corner, so the starts must be brought together before the pieces can be
    // paired.
    const std::vector<Multiline> outers = {
        Polygon({{4, 4, 0}, {0, 4, 0}, {-1, 2, 0}, {0, 0, 0}, {4, 0, 0}, {5, 1, 0}, {5, 2, 0}, {5, 3, 0}}),
        Polygon({{0, 0, 0}, {4, 0, 0}, {5, 1, 0}, {5, 2, 0}, {5, 3, 0}, {4, 4, 0}, {0, 4, 0}, {-1, 3, 0}, {-1, 1, 0}}),
        // Its left side is the same, but in one segment.
        Polygon({{0, 0, 0}, {4, 0, 0}, {6, 2, 0}, {4, 4, 0}, {0, 4, 0}}),
    };
    for (const Multiline& outer : outers) {
        const Mesh patches = Band(inner, outer);
        EXPECT_NEAR(patches.Convert().GetSurface(), AreaFromAbove(outer) - 16.0, 1e-9);
        // Patches that face opposite ways would cancel here, though not in the surface above.
        // Which way they face is left open, hence the absolute value.
        EXPECT_NEAR(std::abs(UpwardArea(patches)), AreaFromAbove(outer) - 16.0, 1e-9);
    }
}

TEST(MeshFromContours, OpensFoldsWhenAsked) {
    const Multiline straight{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}, {5, 0, 0}};
    const Multiline crossing{{0, 1, 0.1}, {1, 1, 0.1}, {2, 0.5, 0.1}, {3, -0.5, 0.1}, {4, -1, 0.1}, {5, -1, 0.1}};
    // The least cosine between the normals of neighbours: 1 for a flat band, near -1 where it
    // folds back on itself. A free edge has no neighbour.
    const auto sharpest = [](const Mesh& mesh) {
        double least = 1.0;
        for (const Triangle* t : mesh.Convert().Triangles)
            for (const Triangle* next : t->Neighbor)
                if (next) least = std::min(least, Dot(t->GetNormal(1), next->GetNormal(1)));
        return least;
    };
    // Makes sure that there is a fold to open; otherwise the next check would tell nothing. That
    // one asks for a milder fold, not for a flat band.
    EXPECT_LT(sharpest(Band(straight, crossing, false, true)), -0.9);
    EXPECT_GT(sharpest(Band(straight, crossing, true, true)), sharpest(Band(straight, crossing, false, true)));
}

TEST(MeshFromContours, SaysWhyThereIsNoBand) {
    const GPointDouble a(0, 0, 0), b(4, 0, 0), c(4, 4, 0), d(0, 4, 0);
    // A contour equals its reverse, so the second case is identical. In the fourth, the loop at c
    // is a piece that the square lacks. The last runs round the square twice and shares
    // everything, which is a success with an empty mesh.
    const std::tuple<Multiline, Multiline, ExitCode> cases[] = {
        {{a}, {b, c}, ExitCode::NotEnoughPoints},
        {{a, b, c}, {c, b, a}, ExitCode::IdenticalContours},
        {{a, b}, {a, {1, 0, 0}, b}, ExitCode::NoTriangle},
        {Polygon({a, b, c, d}), Polygon({a, b, c, {6, 5, 0}, {5, 6, 0}, c, d}), ExitCode::UnmatchedPieces},
        {Polygon({a, b, c, d}), Polygon({a, b, c, d, a, b, c, d}), ExitCode::Success},
    };
    for (const auto& [first, second, expected] : cases) {
        const auto [output, code] = MeshFromContours::Compute({{first, second}});
        EXPECT_EQ(code, expected);
        EXPECT_TRUE(output.OutputMesh.IsEmpty());
    }
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
