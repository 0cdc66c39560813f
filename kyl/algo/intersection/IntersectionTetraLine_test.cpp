/*
 * Tests the walk in boxes filled with random points, and its failures in a plain cube. Scatter
 * fills a volume, Compute lists the tetrahedra between two vertices, and ExpectCovered checks that
 * list against points sampled along the segment. The seeds are fixed, so a failure can be
 * repeated.
 */
#include "kyl/algo/intersection/IntersectionTetraLine.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Intersection {
namespace {

using namespace Data::Primitive;
using Data::Surface::GPolyVolum;
using ExitCode = IntersectionTetraLine::ExitCode;

void Scatter(GPolyVolum& volume, int count, unsigned seed) {
    Testing::Random random(seed);
    std::uniform_real_distribution<double> next(0.0, 10.0);
    for (int i = 0; i < count; ++i)
        volume.InsertNewPoints(std::vector{GPointDouble{next(random), next(random), next(random)}});
}

// Each of many points along the segment lies in a listed tetrahedron, none in an earlier one than the point before.
void ExpectCovered(const std::vector<GTetrah*>& tetras, const GPointDouble& a, const GPointDouble& b) {
    // This index never goes back, so a list in the wrong order runs out of tetrahedra and fails
    // below, just as one with a gap does.
    std::size_t at = 0;
    for (int i = 0; i < 100; ++i) {
        double distance = 0.0;
        int face = 0;
        // The samples are the middles of 100 equal parts, from 0.005 to 0.995 of the way, and
        // leave out the two ends.
        const GPointDouble p = a + (b - a) * ((i + 0.5) / 100);
        while (at < tetras.size() && tetras[at]->WhereIsPoint(p, 1e-9, distance, face) == GTetrah::Location::Outside)
            ++at;
    }
    EXPECT_LT(at, tetras.size());
    EXPECT_EQ(std::set(tetras.begin(), tetras.end()).size(), tetras.size());
}

TEST(IntersectionTetraLine, ListsTheTetrahedraAlongTheWay) {
    GPolyVolum volume(-10, -10, -10, 20, 20, 20);
    Scatter(volume, 80, 1);
    int walks = 0;
    // The first pair is that of the vertices 8 and 9; the first eight vertices take no part.
    for (unsigned i = 9; i < volume.Vertices.size(); ++i) {
        TetraVertex *const a = volume.Vertices[i - 1], *const b = volume.Vertices[i];
        const auto [output, code] = IntersectionTetraLine::Compute({volume, {a, b}});
        std::vector<GTetrah*> around;
        GTetrah::TetrasAroundEdge(a, b, around);
        // TetrasAroundEdge serves as an independent check: the walk must report an existing edge
        // exactly when there are tetrahedra around it.
        ASSERT_EQ(code, around.empty() ? ExitCode::Success : ExitCode::EdgeExists);
        if (code != ExitCode::Success) continue;
        ++walks;
        ExpectCovered(output.Tetrahedra, a->Position, b->Position);
    }
    // Without this, the test would pass even if nearly all pairs were edges and hardly a walk was
    // made.
    EXPECT_GT(walks, 40);
    EXPECT_STREQ(volume.FindFault(true), nullptr);  // no mark is left
}

TEST(IntersectionTetraLine, GoesOnThroughVerticesAndAlongEdges) {
    for (unsigned seed = 1; seed <= 10; ++seed) {
        GPolyVolum volume(-10, -10, -10, 20, 20, 20);
        Scatter(volume, 60, seed);
        // The four points lie on one line: from the first, the others are 1/2, 9/16 and all of (8,
        // 4, 2) away. The walk thus has to pass through the two middle ones, which are close
        // together, so that an edge between them is likely.
        const std::vector<GPointDouble> row = {{1, 2, 3}, {5, 4, 4}, {5.5, 4.25, 4.125}, {9, 6, 5}};
        volume.InsertNewPoints(row);
        const auto [output, code] = IntersectionTetraLine::Compute(
            {volume, {volume.PointToVertex(row.front()), volume.PointToVertex(row.back())}});
        ASSERT_EQ(code, ExitCode::Success) << seed;
        ExpectCovered(output.Tetrahedra, row.front(), row.back());
    }
}

TEST(IntersectionTetraLine, TellsWhyThereIsNoWay) {
    GPolyVolum cube(0, 0, 0, 2, 2, 2);
    // The vertices come from the cube even when another volume is walked, so the empty one can be
    // tried with valid ends.
    const auto walk = [&](const GPolyVolum& volume, const GPointDouble& a, const GPointDouble& b) {
        return IntersectionTetraLine::Compute({volume, {cube.PointToVertex(a), cube.PointToVertex(b)}}).ExitCode;
    };
    EXPECT_EQ(walk(GPolyVolum(), {0, 0, 0}, {2, 2, 2}), ExitCode::EmptyTetrahedrization);
    EXPECT_EQ(walk(cube, {0, 0, 0}, {0, 0, 0}), ExitCode::DegenerateEdge);
    EXPECT_EQ(walk(cube, {0, 0, 0}, {2, 2, 2}), ExitCode::Success);
    // The way meets that diagonal at (1, 1, 0). A crossing on an edge counts as None, so the walk
    // finds no way on.
    EXPECT_EQ(walk(cube, {2, 0, 0}, {0, 2, 0}), ExitCode::WalkFailed);  // across the other diagonal of the bottom
}

}  // namespace
}  // namespace kyl::Algo::Intersection
