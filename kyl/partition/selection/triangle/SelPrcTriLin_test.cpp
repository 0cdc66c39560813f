/*
 * Checks the search for the triangle that matches a segment best, on small meshes with answers
 * known by hand and on a torus against a plain loop over all triangles. Find walks the octree of a
 * mesh and returns the triangle, or null, while the score is read from the search itself, which
 * keeps it. A search remembers its best score and the triangles it met, so it has to be copied or
 * reset before it is used again.
 */
#include "kyl/partition/selection/triangle/SelPrcTriLin.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Partition::Selection {
namespace {

const Triangle* Find(const GPolyhedron& mesh, SelPrcTriLin& search) {
    SelectedComp best;
    Select(Octree3D::ConstructVoxOcExplo3D(mesh), search, nullptr, nullptr, &best, nullptr);
    return static_cast<const Triangle*>(best.m_Comp);
}

// The scores follow from the sheet at height 0: beside it, 0.4 across and 0.3 up make a gap of
// 0.5; the vertices lie 0.3 and 0.4 below the ends, and 0.09 + 0.16 = 0.25. The limit of 0.29 is
// just less than the gap of 0.3. In the last vertex case both ends are nearest to the same corner.
TEST(SelPrcTriLin, ScoresAsKnownByHand) {
    const GPolyhedron sheet = Testing::Shapes::Sheet(8, 8);
    const GVector3 down(0.0, 0.0, -1.0), sideways(1.0, 0.0, 0.0);
    const struct {
        const char* name;
        SelPrcTriLin search;
        std::optional<double> score;
    } cases[] = {
        {"above", {{2.1, 2.5, 0.3}, {4.0, 2.5, 0.9}, false, nullptr, 0, nullptr, 0.0}, 0.3},
        {"too far", {{2.1, 2.5, 0.3}, {4.0, 2.5, 0.9}, false, nullptr, 0, nullptr, 0.29}, {}},
        {"beside", {{2.0, -0.4, 0.3}, {3.0, -0.4, 0.3}, false, nullptr, 0, nullptr, 0.0}, 0.5},
        {"a line", {{20.0, 2.5, 0.3}, {21.0, 2.5, 0.3}, true, nullptr, 0, nullptr, 1.0}, 0.3},
        {"excluded", {{2.0, 2.0, 0.0}, {3.0, 2.0, 0.0}, false, nullptr, 0, &sheet, 0.0}, {}},
        {"vertices", {{2.0, 2.0, 0.3}, {3.0, 2.0, 0.4}, false, nullptr, 1, nullptr, 0.0}, 0.25},
        {"one vertex", {{2.0, 2.0, 0.0}, {2.1, 2.0, 0.0}, false, nullptr, 1, nullptr, 0.5}, {}},
        {"seen", {{2.1, 2.5, 7.0}, {4.0, 2.5, 9.0}, false, &down, 0, nullptr, 0.0}, 0.0},
        {"seen end on", {{2.1, 2.5, 0.0}, {4.0, 2.5, 0.0}, false, &sideways, 0, nullptr, 0.0}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        SelPrcTriLin search = c.search;
        ASSERT_EQ(Find(sheet, search) != nullptr, c.score.has_value());
        // Where no triangle is expected, the score is compared with itself and passes.
        EXPECT_NEAR(search.m_BestDist, c.score.value_or(search.m_BestDist), 1e-12);
    }
}

TEST(SelPrcTriLin, PrefersTheTriangleThatFollowsTheSegmentFarthest) {
    const GPolyhedron sheet = Testing::Shapes::Sheet(20, 20);
    // The segment runs 0.1 beside the border, along the whole edge from x to x + 1 but only 0.2
    // and 0.3 of the edges next to it. The gaps are equal, so the shared length has to decide.
    for (double x = 1.0; x < 19.0; ++x) {
        SelPrcTriLin search({x - 0.2, -0.1, 0.0}, {x + 1.3, -0.1, 0.0}, false, nullptr, 0, nullptr, 0.0);
        const Triangle* const t = Find(sheet, search);
        ASSERT_TRUE(t);
        EXPECT_TRUE(t->FindVertexIndexAt({x, 0.0, 0.0}) >= 0 && t->FindVertexIndexAt({x + 1.0, 0.0, 0.0}) >= 0) << x;
    }
}

// In small units it won over those that have an edge on the segment.
TEST(SelPrcTriLin, ATriangleThatOnlyTouchesTheSegmentComesLast) {
    // The first triangle has just its lowest corner on the segment, at the middle; each of the
    // others has an edge on one half of it.
    const GPolyhedron mesh = Testing::Shapes::FromArrays(
        {{0, 0, 0}, {0.5, 0, 0}, {1, 0, 0}, {-0.2, 0.3, 0}, {1.2, 0.3, 0}}, {{1, 4, 3}, {0, 1, 3}, {1, 2, 4}});
    SelPrcTriLin search({0, 0, 0}, {1, 0, 0}, false, nullptr, 0, nullptr, 0.0);
    const Triangle* const t = Find(mesh, search);
    ASSERT_TRUE(t);
    EXPECT_NE(t->TableIndex, 0u);
}

TEST(SelPrcTriLin, FindsWhatATestOfAllTrianglesFinds) {
    const GPolyhedron torus = Testing::Shapes::Torus();
    Testing::Random random(1);
    std::uniform_real_distribution<double> any(-1.0, 1.0);
    const auto vector = [&] { return GVector3{any(random), any(random), any(random)}; };
    for (int i = 0; i < 150; ++i) {
        const GPointDouble a(3.0 * vector());
        // The index goes through the three kinds in turn: gaps, vertices, and depths along a view.
        const GVector3 view = vector();
        SelPrcTriLin search(a, a + vector(), false, i % 3 == 2 ? &view : nullptr, i % 3, nullptr, 0.0);
        Find(torus, search);
        const double found = search.m_BestDist;
        // Without the reset, triangles that the walk has met would be passed over in the loop, and
        // the score found would already stand.
        search.ResetResearch(0.0);
        for (Triangle* const t : torus.Triangles) search.CompSelected(t, nullptr, nullptr);
        EXPECT_NEAR(found, search.m_BestDist, 1e-5) << i;
    }
}

}  // namespace
}  // namespace kyl::Partition::Selection
