/*
 * Checks that the search around marked triangles gives the same pairs, in the same order, as the
 * full search filtered by the marks. The shapes are a sheet bent through itself and two doubled
 * ones, shifted a little so that the copies cross.
 */
#include "kyl/data/surface/repair/CrossingPairs_internal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface::Details {
namespace {

using namespace Testing;

// Its last rows are bent back through the others.
GPolyhedron BentSheet() {
    GPolyhedron mesh = Shapes::Sheet(12, 12);
    // A vertex at x = 9 goes to x = 7.3 and z = 0.6, one at x = 10 to x = 6.3 and z = -0.4, so z
    // changes its sign between them.
    for (MeshVertex* const v : mesh.Vertices)
        if (v->Position.x > 8.0) v->Position = GPointDouble(16.3 - v->Position.x, v->Position.y, 9.6 - v->Position.x);
    return mesh;
}

GPolyhedron Twice(GPolyhedron mesh, const GVector3& way) {
    GPolyhedron second = mesh;
    for (MeshVertex* const v : second.Vertices) v->Position += way;
    Mesh both(std::move(mesh));
    both.AddMesh(Mesh(std::move(second)), false, nullptr);
    return both.Convert();
}

TEST(CrossingPairs, ThoseOfSomeTrianglesAreAsInAWholeSearch) {
    for (GPolyhedron mesh : {BentSheet(), Twice(Shapes::CrumpledFan(300), {0.3, 0.1, 0.02}),
                             Twice(Shapes::Cylinder(1.0, 1.0, 300, 1), {0.3, 0.1, 0.02})}) {
        const auto all = FindCrossingPairs(mesh, nullptr);
        // Without enough crossings, the comparisons below could pass on empty lists.
        ASSERT_GT(all.size(), 20u);
        // A step of 1 marks all, so the whole mesh is searched; 7 and 50 mark few, which takes the
        // way through the box tree.
        for (const std::uint32_t step : {1u, 7u, 50u}) {
            std::vector<char> isMarked(mesh.Triangles.size());
            for (std::uint32_t i = 0; i < isMarked.size(); i += step) isMarked[i] = true;
            auto expected = all;
            std::erase_if(expected, [&](const auto& pair) { return !isMarked[pair.first] && !isMarked[pair.second]; });
            EXPECT_EQ(FindCrossingPairsOf(mesh, isMarked, nullptr), expected) << step;
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Surface::Details
