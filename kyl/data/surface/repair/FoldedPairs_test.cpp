#include "kyl/data/surface/repair/FoldedPairs_internal.h"

#include <gtest/gtest.h>

#include "kyl/data/primitive/Triangle.h"

namespace kyl::Data::Surface::Details {
namespace {

TEST(AreFolded, AlsoWhereEachTriangleHasVerticesOfItsOwn) {
    MeshVertex a(GPointDouble(0, 0, 0)), b(GPointDouble(1, 0, 0)), tip(GPointDouble(0.2, 1, 0));
    const Triangle t(&a, &b, &tip);
    const struct {
        GPointDouble tip;
        bool isFolded;
    } cases[] = {{{0.7, 2, 1e-4}, true}, {{0.7, 2, 0.1}, false}, {{0.7, -2, 0}, false}};
    for (const auto& c : cases) {
        MeshVertex ownA(a.Position), ownB(b.Position), ownTip(c.tip);
        EXPECT_EQ(AreFolded(t, Triangle(&ownA, &ownB, &ownTip)), c.isFolded);
        EXPECT_EQ(AreFolded(t, Triangle(&ownTip, &ownB, &ownA)), c.isFolded);
    }
}

}  // namespace
}  // namespace kyl::Data::Surface::Details
