#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/TriangleSearchOctree.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using Primitive::Triangle;
using Primitive::TriangleSearchOctree;
namespace Shapes = Testing::Shapes;

TEST(Stretch, LeavesMeshesWithoutFoldsAlone) {
    for (const auto& [name, mesh] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        GPolyhedron stretched = mesh;
        EXPECT_EQ(GPolyhedron2::StretchPoly(stretched, false, -0.9, nullptr), 0);
        EXPECT_TRUE(stretched == mesh);
    }
}

// A patch goes out of the mesh and comes back, with vertices of its own inside: the mesh is the same surface again.
TEST(Stretch, SewsAPatchToItsSurroundings) {
    for (const auto& [name, mesh] : Shapes::AllMeshes()) {
        for (const std::size_t step : {2u, 3u, 7u}) {
            SCOPED_TRACE(name + ", a patch of every " + std::to_string(step) + ". pair of triangles");
            GPolyhedron changed = mesh;
            TriangleSearchOctree octree(changed, nullptr);
            std::vector<Triangle*> patch;
            for (std::size_t i = 0; i < changed.Triangles.size(); ++i)
                if (i / 2 % step == 0) patch.push_back(changed.Triangles[i]);
            const std::size_t count = patch.size();
            EXPECT_EQ(GPolyhedron2::StretchPatch(changed, patch, false, &octree, nullptr, nullptr), 0);

            EXPECT_EQ(changed.GetBrokenInvariant(), "");
            EXPECT_TRUE(octree.IsValid(changed, nullptr));
            EXPECT_EQ(patch.size(), count);
            for (const Triangle* const t : patch) EXPECT_TRUE(changed.Triangles.IsPresent(t));
            EXPECT_EQ(changed.Triangles.size(), mesh.Triangles.size());
            EXPECT_EQ(changed.IsClosed(), mesh.IsClosed());
            EXPECT_EQ(changed.GetNumberOfPieces(true), mesh.GetNumberOfPieces(true));
            EXPECT_NEAR(changed.GetSurface(), mesh.GetSurface(), 1e-9 * mesh.GetSurface());
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
