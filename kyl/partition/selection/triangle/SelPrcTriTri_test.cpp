/*
 * Checks the candidate search on a sphere, where shared vertices tell what must be listed, and on
 * a disc of thin slivers, where an intersection test of each pair tells it. Both tests count
 * results in a multiset, so that a triangle listed twice is noticed. Both also limit the length of
 * the list, because a search that returned the whole mesh would miss nothing either.
 */
#include "kyl/partition/selection/triangle/SelPrcTriTri.h"

#include <gtest/gtest.h>

#include <set>

#include "kyl/data/primitive/TriangleIntersection.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Partition::Selection {
namespace {

TEST(SelPrcTriTri, ListsOnceWhatTouchesButNoNeighbourAcrossAnEdge) {
    const GPolyhedron sphere = Testing::Shapes::Sphere(3);
    for (unsigned i = 0; i < sphere.Triangles.size(); i += 37) {
        const Triangle* const given = sphere.Triangles[i];
        SelPrcTriTri around(given);
        SelectedList found;
        Select(Octree3D::ConstructVoxOcExplo3D(sphere), around, &found, nullptr, nullptr, nullptr);
        std::multiset<const void*> listed;
        for (const SelectedComp& record : found) listed.insert(record.m_Comp);
        EXPECT_LT(listed.size(), sphere.Triangles.size() / 4);

        for (const Triangle* const t : sphere.Triangles) {
            int shared = 0;
            for (const MeshVertex* const v : t->Vertex) shared += given->FindVertexIndex(v) >= 0;
            if (shared > 0) {
                // Three shared vertices mean the given triangle and two a neighbour across an
                // edge: neither may be listed. One means a touch at a corner, which must be listed
                // once. Triangles that share none are left open, since a common leaf is enough to
                // list them.
                EXPECT_EQ(listed.count(t), shared == 1 ? 1u : 0u);
            }
        }
    }
}

// Crowded leaves of the octree come to know better than to list all that they hold.
TEST(SelPrcTriTri, ListsFewOthersThanThoseThatMeetAmongThousandsOfSlivers) {
    const GPolyhedron disc = Testing::Shapes::Cylinder(5.0, 1.0, 3000, 1);
    const GPolyhedron upright = Testing::Shapes::Mapped(
        disc, [](const GPointDouble& p) { return GPointDouble(p.x + 2.0, p.z + 1.0, p.y + 0.3); });
    const auto listFor = [&](const Triangle* given) {
        SelPrcTriTri around(given);
        SelectedList found;
        Select(Octree3D::ConstructVoxOcExplo3D(disc), around, &found, nullptr, nullptr, nullptr);
        std::multiset<const void*> listed;
        for (const SelectedComp& record : found) listed.insert(record.m_Comp);
        return listed;
    };
    // The results are dropped. What matters is that the leaves of the disc have been asked many
    // times before the lists below are counted.
    for (unsigned i = 0; i < upright.Triangles.size(); i += 2) listFor(upright.Triangles[i]);

    std::size_t listedCount = 0, meetingCount = 0;
    for (unsigned i = 0; i < upright.Triangles.size(); i += 121) {
        const std::multiset<const void*> listed = listFor(upright.Triangles[i]);
        listedCount += listed.size();
        for (const Triangle* const t : disc.Triangles) {
            GPointDouble ends[2];
            if (Math::Intersection::IntTriTri(*upright.Triangles[i], *t, ends) == 0) continue;
            ++meetingCount;
            ASSERT_EQ(listed.count(t), 1u) << i;
        }
    }
    // Keeps the ratio below from resting on a handful of pairs. With 60 meeting pairs, fewer than
    // 600 triangles may be listed.
    EXPECT_GT(meetingCount, 50u);
    EXPECT_LT(listedCount, 10 * meetingCount);
}

}  // namespace
}  // namespace kyl::Partition::Selection
