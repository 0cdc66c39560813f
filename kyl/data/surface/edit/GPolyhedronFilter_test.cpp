#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;
using Filter = GPolyhedron::TriangleFilter;

TEST(FilterTriangles, FindsAndRemovesTheFacesOfABoxThatFailATest) {
    const struct {
        int tests;
        double angle;
        std::size_t count;
    } cases[] = {{0, 10.0, 0},
                 {Filter::LongEdges, 10.0, 8},
                 {Filter::SteepAlongDirection, 89.0, 10},
                 {Filter::SteepAlongDirection, 90.0, 2},
                 {Filter::SteepFromViewpoint, 90.0, 6},
                 {Filter::LongEdges | Filter::SteepAlongDirection, 90.0, 10}};
    for (const auto& [tests, angle, count] : cases) {
        SCOPED_TRACE(tests);
        GPolyhedron box = Shapes::Box({1.0, 1.0, 3.0});
        std::vector<Triangle*> found, removed;
        const auto filter = [&](std::vector<Triangle*>* list, int more) {
            EXPECT_EQ(box.FilterTriangles_Private(2.0, {0, 0, 5}, {9, 9, 9}, angle, list, tests | more), 0);
        };
        filter(nullptr, 0);
        filter(&found, 0);
        EXPECT_EQ(found.size(), count);
        EXPECT_TRUE(std::ranges::is_sorted(found, {}, &Triangle::TableIndex));
        ExpectSolid(box);

        filter(&removed, Filter::Remove);
        EXPECT_EQ(removed, found);
        EXPECT_EQ(box.Triangles.size(), 12 - count);
        ExpectSound(box);
        box.Clear();
        for (Triangle* const t : removed) delete t;
    }
}

TEST(FilterTriangles, LeavesHardMeshesSound) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        EXPECT_EQ(mesh.Convert().FilterTriangles_Private(c.size, {0, 0, 1}, c.At(0, 0, 9), 60.0, nullptr,
                                                         Filter::Remove | Filter::SteepFromViewpoint),
                  0);
    });
}

}  // namespace
}  // namespace kyl::Data::Surface
