#include "kyl/partition/selection/triangle/SelPrcTriTri.h"

#include <gtest/gtest.h>

#include <set>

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
                EXPECT_EQ(listed.count(t), shared == 1 ? 1u : 0u);
            }
        }
    }
}

}  // namespace
}  // namespace kyl::Partition::Selection
