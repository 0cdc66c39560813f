/*
 * Feeds three separate sheets to the reduction, one per call, and checks the growing mesh after
 * each call.
 */
#include "kyl/io/surface/import/ReducePoly.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface::Helper::PolyLoadHelper {
namespace {

// Whoever looks at the mesh between two calls sees what is there by then.
TEST(ReducePoly, TheMeshGrowsByWhatIsLeftOfThePieces) {
    constexpr int Length = 20;
    std::unique_ptr<GPolyhedron> mesh;
    GPointDouble min, max;
    for (int count = 1; count <= 3; ++count) {
        ReduceTmpData data;
        auto& piece = data.Pieces.emplace_back(std::make_unique<GPolyhedron>(Testing::Shapes::Sheet(Length, Length)));
        // The sheets start at x = 0, 40 and 80 and are 20 long, so gaps of 20 keep them separate
        // pieces.
        for (MeshVertex* const v : piece->Vertices) v->Position.x += (count - 1) * 2 * Length;
        // Triangles at the border lack a neighbour and are deselected, so that the default option
        // UseSelection leaves them alone.
        for (Triangle* const t : piece->Triangles)
            if (std::ranges::find(t->Neighbor, nullptr) != std::end(t->Neighbor))
                t->Flags &= std::uint8_t(~Triangle::SelectedFlag);
            else
                t->Flags |= Triangle::SelectedFlag;
        // Counted before the call, which destroys the piece and leaves the reference dangling.
        const unsigned before = piece->Triangles.size();
        ReducePoly({.Deviation = 0.01}, data, mesh, min, max);

        EXPECT_TRUE(data.Pieces.empty());
        EXPECT_LT(mesh->Triangles.size(), count * before / 2);
        EXPECT_EQ(mesh->GetNumberOfPieces(false), count);
        ASSERT_EQ(mesh->GetBoundingBox(min, max), 0);
        // The far end in x is 20, 60 and then 100.
        EXPECT_EQ(max, GPointDouble((2 * count - 1) * Length, Length, 0));
    }
}

}  // namespace
}  // namespace kyl::Data::Surface::Helper::PolyLoadHelper
