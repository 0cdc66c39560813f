/*
 * Compares the search for edges with a plain count over all triangles, then checks how far a point
 * may lie from its vertex, with and without the octree, and last counts segments along polylines.
 * The sheets have vertices at whole coordinates, so the expected values follow from the numbers
 * given.
 */
#include "kyl/algo/toolbox/mesh/RepresentedSegments.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardInput.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshToolbox {
namespace {

using namespace Testing;

TEST(RepresentedSegments, AgreesWithALookAtAllTriangles) {
    // Cutting out the middle square gives the sheet an inner border as well.
    const GPolyhedron mesh = Shapes::Without(
        Shapes::Sheet(5, 5), [](const GPointDouble& p) { return p.x > 2 && p.x < 3 && p.y > 2 && p.y < 3; });
    for (const MeshVertex* const a : mesh.Vertices) {
        for (const MeshVertex* const b : mesh.Vertices) {
            int sides = 0;
            // Two triangles share an inner edge and one has a free edge. All ordered pairs are
            // tried, so both directions are covered, and a vertex with itself.
            for (const Triangle* const t : mesh.Triangles) sides += t->GetEdge(a, b) >= 0;
            EXPECT_EQ(IsValidSegment(*a, *b, false), sides > 0);
            EXPECT_EQ(IsValidSegment(*a, *b, true), sides == 1);
        }
    }
}

TEST(RepresentedSegments, Tolerances) {
    const struct {
        double offset, tolerance;
        bool isRepresented;
    } cases[] = {{0, 0, true},      {1e-9, 0, false},  {1e-6, -1, true},
                 {1e-4, -1, false}, {0.4, 0.1, false}, {0.4, 1, true}};
    Mesh sheet(Shapes::Sheet(2, 2));
    // The octree is built between the two passes, so the first one searches without it.
    for (int withOctree = 0; withOctree < 2; ++withOctree, sheet.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) {
        for (const auto& [offset, tolerance, isRepresented] : cases) {
            EXPECT_EQ(IsSegmentRepresentedInMesh({{{1 + offset, 0, 0}, {0, 0, 0}}}, sheet, true, tolerance),
                      isRepresented)
                << offset << " within " << tolerance;
        }
    }
}

TEST(RepresentedSegments, CountsAlongPolylines) {
    const Mesh strip(Shapes::Sheet(150, 1));
    // These 151 points make 150 segments. The one from x = 69 to 71 skips a vertex and is no edge,
    // which leaves 149. The last one, at x = 149, lies inside the strip that ends at 150, so only
    // 148 are free.
    std::vector<GPointDouble> points{{0, 1, 0}};
    for (int x = 0; x <= 149; ++x)
        if (x != 70) points.emplace_back(x, 0.0, 0.0);
    points.emplace_back(149.0, 1.0, 0.0);
    EXPECT_EQ(CountRepresentedSegmentsInMesh(Multiline(points), strip, true, 0.0), 148u);
    EXPECT_EQ(CountRepresentedSegmentsInMesh(Multiline(points), strip, false, -1.0), 149u);
    for (const auto& [name, line] : HardInput::Lines())
        EXPECT_EQ(CountRepresentedSegmentsInMesh(line, Shapes::Cube(0.37, {0.1, 0.1, 0.1}), false, -1.0), 0u) << name;
}

}  // namespace
}  // namespace kyl::Algo::MeshToolbox
