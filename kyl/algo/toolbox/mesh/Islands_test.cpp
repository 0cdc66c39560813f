/*
 * Compares the grouping of triangles, the rings around one and the verdict on removal with answers
 * found another way. Rings are grown again by scanning the whole sheet, and a verdict is checked
 * by really removing the group and counting pinched vertices. For a crowded vertex, the verdict
 * from the kept counts must agree with that from a walk while the fan shrinks.
 */
#include "kyl/algo/toolbox/mesh/Islands.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/algo/toolbox/mesh/CrowdedFans_internal.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshToolbox {
namespace {

using namespace Testing;

TEST(Islands, TheLargestFirstThenAsGiven) {
    const GPolyhedron strip = Shapes::Sheet(8, 1);  // the triangles 2i and 2i + 1 make square i
    const auto list = [&](std::vector<unsigned> indices) {
        Island triangles;
        for (const unsigned i : indices) triangles.push_back(strip.Triangles.GetElm(i));
        return triangles;
    };
    // Squares 3 and 4 share an edge and give the group of four. The two pairs are equally large,
    // and 15 was given before 0, so 14 and 15 come first. The repeated 6 and the 99 beyond the 16
    // triangles must leave no trace.
    EXPECT_EQ(FindIslands(list({15, 0, 9, 99, 6, 1, 8, 7, 14, 6})),
              (std::vector{list({6, 7, 8, 9}), list({14, 15}), list({0, 1})}));
    EXPECT_TRUE(FindIslands({}).empty());
}

TEST(Islands, RingsGrowByCorners) {
    const GPolyhedron sheet = Shapes::Sheet(7, 7);
    for (Triangle* const start : {sheet.Triangles[0], sheet.Triangles[47]}) {
        std::vector<Triangle*> within{start};
        for (unsigned rings = 0; rings < 4; ++rings) {
            std::vector<Triangle*> others = within, grown;
            std::erase(others, start);
            EXPECT_EQ(GetTrianglesInKRing(start, rings), others);
            std::set<const MeshVertex*> corners;
            for (const Triangle* const t : within) corners.insert(t->Vertex, t->Vertex + 3);
            // The scan goes in the order of the table, so the expected list is sorted like the
            // function's result without further work.
            for (Triangle* const t : sheet.Triangles)
                if (std::ranges::any_of(t->Vertex, [&](auto* v) { return corners.contains(v); })) grown.push_back(t);
            within = grown;
        }
    }
}

TEST(Islands, RemovableIsWhatLeavesNoPinch) {
    Random random;
    int removable = 0;
    for (int trial = 0; trial < 200; ++trial) {
        GPolyhedron sheet = Shapes::Sheet(3, 3);
        std::vector<Triangle*> group;
        // Of 18 triangles, odd trials take about 2 and even ones about 14, so both small holes and
        // small remainders are judged.
        for (Triangle* const t : sheet.Triangles)
            if (random.Number() < (trial % 2 ? 0.1 : 0.8)) group.push_back(t);
        // The verdict needs the links between the triangles, so it is asked before the group is
        // removed.
        const bool isRemovable = IsIslandRemovable({group.begin(), group.end()});
        removable += isRemovable;
        sheet.RemoveTriFromPoly(group);
        EXPECT_EQ(isRemovable, CountPinchedVertices(sheet) == 0) << trial;
    }
    EXPECT_GT(removable, 20);
    EXPECT_LT(removable, 180);
}

// Around a vertex with very many triangles nobody walks: the answers must be those of the walk, while triangles go.
TEST(Islands, CrowdedVerticesAreJudgedAsOthers) {
    Random random;
    GPolyhedron fan = Shapes::CrumpledFan(300);
    const MeshVertex* const centre = fan.Vertices[0];
    CrowdedFans fans(fan);
    std::vector<bool> isOfIsland;
    ASSERT_EQ(fans.CountFreeEdges(*centre), 0);
    int removable = 0, refused = 0;
    // The centre was entered while it had 300 triangles and stays known below the limit of 100, so
    // the loop goes on down to 20.
    while (fan.Triangles.size() > 20) {
        Island island;
        Triangle* t = fan.Triangles[std::uint32_t(random.Index(fan.Triangles.size()))];
        // Steps across the edge that starts at the centre, which gives one to four triangles in a
        // row around it. A gap in the fan ends the row early.
        for (std::size_t count = 1 + random.Index(4); t && count > 0; --count) {
            island.push_back(t);
            t = t->Neighbor[t->FindVertexIndex(centre)];
        }
        const bool isRemovable = IsIslandRemovable({island.begin(), island.end()});
        ASSERT_EQ(IsIslandRemovable(island, fans, isOfIsland), isRemovable) << fan.Triangles.size();
        ++(isRemovable ? removable : refused);
        // Refused islands stay, so the centre keeps a single fan: the first removal turns its 0
        // free edges into 2, and later ones keep that number.
        if (!isRemovable) continue;
        for (Triangle* const gone : island) {
            fans.BeforeRemoval(*gone);
            fan.RemoveTriAndDel(gone);
        }
    }
    EXPECT_GT(removable, 20);
    EXPECT_GT(refused, 20);
}

}  // namespace
}  // namespace kyl::Algo::MeshToolbox
