/*
 * Checks the welding tree against plain comparison with all stored points, then at its limits:
 * huge coordinates, tiny tolerances, invalid positions, removal down to an empty tree, and
 * descents from a given node. Apart from the test of copies, the welders borrow their elements, so
 * Insert answers with addresses of the test's own points, and comparing pointers tells which point
 * stands for which. An array of points must therefore be complete before its first Insert, as
 * growing it could move them.
 */
#include "kyl/partition/VoxBaseAccur.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "kyl/data/primitive/LineVertex.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/math/Tolerances.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Octree3D {
namespace {

using Data::Primitive::LineVertex;

using Points = std::vector<GPointDouble>;

bool HaveSamePosition(const GPointDouble& a, const GPointDouble& b) { return a.x == b.x && a.y == b.y && a.z == b.z; }

// The first stored point within the tolerance.
const GPointDouble* InsertSlowly(std::vector<const GPointDouble*>& stored, const GPointDouble& p, double tolerance) {
    for (const GPointDouble* const q : stored)
        if ((*q - p).Length() < tolerance) return q;
    stored.push_back(&p);
    return &p;
}

TEST(VoxBaseAccur, WeldsWhatComparingWithAllPointsWelds) {
    Testing::Random random(3);
    const auto next = [&] { return double(random()) / 4294967296.0 - 0.5; };
    // Each place is met several times, with a deviation far below the distance between places.
    for (const GPointDouble& centre : {GPointDouble(), GPointDouble(-1e5, 3e4, 0.1)}) {
        for (const double tolerance : {1e-3, 0.0}) {
            // next() stays within half a unit, so points of one place differ by at most tolerance
            // / 4 on an axis, and by 0.44 of the tolerance in all. They weld to whichever came
            // first, and no second stored point is in reach, so the order of searching can't
            // change the answer.
            const double deviation = (tolerance == 0.0 ? Math::Utility::s_AbsoluteAccuracy : tolerance) / 4;
            Points points;
            for (int i = 0; i < 5000; ++i) {
                const unsigned place = random() % 1000;
                points.push_back(centre + GVector3{place % 10 + deviation * next(),
                                                   place / 10 % 10 + deviation * next(),
                                                   place / 100 * 7.7 + deviation * next()});
            }
            VoxBaseAccur<GPointDouble> welder(false);
            std::vector<const GPointDouble*> stored;
            for (const GPointDouble& p : points) {
                const GPointDouble* const expected =
                    InsertSlowly(stored, p, tolerance == 0.0 ? Math::Utility::s_AbsoluteAccuracy : tolerance);
                int isNew = -1;
                ASSERT_EQ(welder.Insert(p, tolerance, 0, &isNew), expected);
                ASSERT_EQ(isNew, expected == &p);
                ASSERT_EQ(welder.GetPoint(p, tolerance), expected);
            }
            EXPECT_LE(stored.size(), 1000u);
        }
    }
}

// Whatever comes in between: points on the borders of cells, far ones that make the tree grow, ones side by side.
TEST(VoxBaseAccur, EqualPositionsAreAlwaysWelded) {
    struct Case {
        const char* name;
        double tolerance, spacing;
        GPointDouble centre;
        double farthest;
    };
    // Squared, 1e-300 becomes 0, and a negative tolerance is raised to 0, so the distance test
    // then accepts equal positions only. Near 1e12 neighbouring doubles are about 0.00012 apart,
    // which swallows a tolerance of 1e-12.
    const Case cases[] = {
        {"on borders of cells", 2.0, 3.0, {}, 0.0},
        {"closer than the tolerance", 0.5, 0.25, {}, 0.0},
        {"far from the origin", 0.0, 0.7, {1e7, -1e7, 1e6}, 0.0},
        {"tolerance below the rounding", 1e-12, 0.001, {1e12, 1e12, 0.1}, 0.0},
        {"a tolerance next to nothing", 1e-300, 0.1, {0.3, 0.4, 0.5}, 0.0},
        {"a negative tolerance", -1.0, 0.1, {}, 0.0},
        {"stray points", 0.0, 0.3, {0.1, 0.2, 0.3}, 1e30},
        {"stray points at the end of float", 0.0, 0.3, {0.1, 0.2, 0.3}, std::numeric_limits<float>::max()},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Testing::Random random(5);
        Points points;
        for (int i = 0; i < 3000; ++i) {
            // 12 steps per axis make 1728 positions for 3000 points, so some must repeat. 1000
            // stands for the steps 4, 11 and 6.
            const unsigned place = random();
            points.push_back(
                c.centre + GVector3(place % 12 * c.spacing, place / 12 % 12 * c.spacing, place / 144 % 12 * c.spacing));
            // The strays at i = 10, 510 and so on lie in turn far up and far down x, so the root
            // has to grow both ways between the other points.
            if (c.farthest > 0.0 && i % 500 == 10)
                points.push_back({i % 1000 == 10 ? c.farthest : -c.farthest, i * 1.0, 0});
        }
        VoxBaseAccur<GPointDouble> welder(false);
        std::vector<const GPointDouble*> first;
        for (const GPointDouble& p : points) first.push_back(welder.Insert(p, c.tolerance, 0));
        for (std::size_t i = 0; i < points.size(); ++i) {
            ASSERT_NE(first[i], nullptr);
            if (first[i] != &points[i]) {
                // Two steps of rounding may lie between points that no cell can part.
                const double rounding = 1e-15 * (std::abs(points[i].x) + std::abs(points[i].y) + std::abs(points[i].z));
                ASSERT_LE((*first[i] - points[i]).Length(), std::max(c.tolerance, rounding) + 1e-5);
                continue;
            }
            int isNew = -1;
            // The copy has another address, so getting first[i] back shows that the equal position
            // was found, however far the tree has grown since.
            const GPointDouble again = points[i];
            ASSERT_EQ(welder.Insert(again, c.tolerance, 0, &isNew), first[i]);
            ASSERT_EQ(isNew, 0);
        }
        for (std::size_t i = 0; i < points.size(); ++i) {
            // The answer is 0 for a stored point and 1 for a welded one. This relies on the order
            // of insertion: the earlier point that a duplicate equals is already gone.
            ASSERT_EQ(welder.RemovePoint(points[i], 0), first[i] != &points[i]);
        }
        EXPECT_EQ(welder.GetRoot(), nullptr);
    }
}

TEST(VoxBaseAccur, TheToleranceIsABallForInsertingAndABoxForSearching) {
    struct Case {
        GVector3 offset;
        bool isWelded, isFound;
    };
    // (0.9, 0.9, 0) is 1.27 long and so outside the ball, but inside the box, as each coordinate
    // stays below 1. Both limits are strict, so exactly 1 fails.
    for (const Case& c :
         {Case{{0.999, 0, 0}, true, true}, Case{{1, 0, 0}, false, false}, Case{{0.9, 0.9, 0}, false, true},
          Case{{0.5, 0.5, 0.5}, true, true}, Case{{-0.999, 0, 0}, true, true}}) {
        const GPointDouble p(5, 6, 7), q = p + c.offset;
        VoxBaseAccur<GPointDouble> welder(false);
        int isNew = -1;
        EXPECT_EQ(welder.GetPoint(p, 1.0), nullptr);
        EXPECT_EQ(welder.Insert(p, 1.0, 0, &isNew), &p);
        EXPECT_EQ(isNew, 1);
        EXPECT_TRUE(HaveSamePosition(welder.GetRootCentre(), p));
        EXPECT_EQ(welder.GetRootSide(), 1.0);
        // The first cell reaches only 0.5 from p along each axis, and GetPoint gives up outside
        // the root. Growing it both ways brings q inside.
        const GPointDouble around[] = {{100, 100, 100}, {-100, -100, -100}};  // the search ends where the root ends
        for (const GPointDouble& far : around) welder.Insert(far, 1.0, 0);
        // Must come before q is inserted, as a stored q would be found itself.
        EXPECT_EQ(welder.GetPoint(q, 1.0) == &p, c.isFound);
        EXPECT_EQ(welder.Insert(q, 1.0, 0, &isNew), c.isWelded ? &p : &q);
        EXPECT_EQ(isNew, !c.isWelded);
    }
}

TEST(VoxBaseAccur, ZeroFollowsTheAccuracyOfTheLibrary) {
    const double before = Math::Utility::s_AbsoluteAccuracy;
    const GPointDouble far(50, 50, 50), p(1, 1, 1), q(1.01, 1, 1);
    VoxBaseAccur<GPointDouble> welder(false);
    welder.Insert(far, 0.0, 0);
    welder.Insert(p, 0.0, 0);
    EXPECT_EQ(welder.GetPoint(q, 0.0), nullptr);
    Math::Utility::AbsoluteAccuracySet(0.1);
    EXPECT_EQ(welder.Insert(q, 0.0, 0), &p);
    // The accuracy is shared by the whole program. EXPECT instead of ASSERT above lets this line
    // run even after a failed check.
    Math::Utility::AbsoluteAccuracySet(before);
}

template <class T>
void CopyInsertRemoveAndDelete() {
    // So the locals below must go in as copies.
    VoxBaseAccur<T> welder;  // deletes its elements
    const double nan = std::numeric_limits<double>::quiet_NaN();
    const T offered(GPointDouble(1, 2, 3)), invalid(GPointDouble(nan, 0, 0)), far(GPointDouble(9, 9, 9));
    T* const stored = welder.Insert(offered, 0.0, 1);
    EXPECT_NE(stored, &offered);
    EXPECT_EQ(welder.Insert(offered, 0.0, 1), stored);
    int isNew = -1;
    T* const unplaced = welder.Insert(invalid, 0.0, 1, &isNew);  // equals nothing
    EXPECT_EQ(isNew, 1);
    EXPECT_NE(welder.Insert(invalid, 0.0, 1), unplaced);
    // Elements without a valid position are told apart by address alone. The same one offered
    // again isn't added twice, so it is deleted only once.
    EXPECT_EQ(welder.Insert(*unplaced, 0.0, 0, &isNew), unplaced);
    EXPECT_EQ(isNew, 0);
    EXPECT_EQ(welder.GetPoint(invalid, 0.0), nullptr);
    EXPECT_EQ(welder.RemovePoint(invalid, 1), 1);

    // One step of rounding away: removal asks for the exact position, whatever the tolerance.
    EXPECT_EQ(welder.RemovePoint(T(GPointDouble(1, 2, std::nextafter(3.0, 4.0))), 1), 1);
    // Deletes the copy, so "stored" dangles from here on. The root goes with the last placed
    // element, while the invalid ones are still held.
    EXPECT_EQ(welder.RemovePoint(offered, 1), 0);
    EXPECT_EQ(welder.GetRoot(), nullptr);
    welder.Insert(far, 0.0, 1);
    welder.Insert(offered, 0.0, 1);
    welder.DelPoints();
    EXPECT_EQ(welder.GetPoint(far, 0.0), nullptr);
    // The nodes outlive their elements, so the next Insert descends into the old cells instead of
    // starting a new tree.
    EXPECT_NE(welder.GetRoot(), nullptr);
    welder.Insert(far, 0.0, 1);
    EXPECT_NE(welder.GetPoint(far, 0.0), nullptr);
}
TEST(VoxBaseAccur, OwnsCopiesOfPoints) { CopyInsertRemoveAndDelete<GPointDouble>(); }
TEST(VoxBaseAccur, OwnsCopiesOfVertices) {
    CopyInsertRemoveAndDelete<LineVertex>();
    CopyInsertRemoveAndDelete<MeshVertex>();
}

TEST(VoxBaseAccur, DescendsFromRootAndFromNodes) {
    const Points points = {{0, 0, 0}, {10, 0, 0}, {0, 10, 3}, {-7, 1, 1}, {0.5, 0.25, 0}};
    VoxBaseAccur<GPointDouble> welder(false);
    int octant = 0;
    double quarter = 0.0;
    GPointDouble centre;
    EXPECT_EQ(welder.WhichVoxel(points[0], octant, quarter, centre, nullptr, nullptr), nullptr);
    for (const GPointDouble& p : points) welder.Insert(p, 0.01, 0);
    std::vector<VoxOctree3D*> path;
    for (const GPointDouble& p : points) {
        VoxOctree3D* const leaf = welder.WhichVoxel(p, octant, quarter, centre, nullptr, &path);
        ASSERT_EQ(leaf->element, &p);
        EXPECT_EQ(path.front(), welder.GetRoot());
        EXPECT_EQ(path.back(), leaf);
        // Quarter and centre are read as the cell of the start, then overwritten with that of the
        // node found, so each descent needs them set anew.
        double startQuarter = welder.GetRootSide() / 4;
        GPointDouble startCenter = welder.GetRootCentre();
        int again = 0;
        EXPECT_EQ(welder.WhichVoxel(p, again, startQuarter, startCenter, path.front(), nullptr), leaf);
        EXPECT_EQ(startQuarter, quarter);
        EXPECT_TRUE(HaveSamePosition(startCenter, centre));
        EXPECT_EQ(again, octant);
    }
    EXPECT_EQ(welder.WhichVoxel({1e6, -1e6, 1e6}, octant, quarter, centre, nullptr, nullptr), nullptr);
    // A larger cell would stretch up x and z but down y, which makes the old root its child low on
    // x and z and high on y.
    EXPECT_EQ(octant, 2);  // the upper half along y
}

}  // namespace
}  // namespace kyl::Partition::Octree3D
