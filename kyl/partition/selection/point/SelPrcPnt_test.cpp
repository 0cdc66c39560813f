/*
 * Checks the octree searches against plain loops over the same points. SearchesAround pairs each
 * nearest-point procedure with a function that rates a single point, and the first test compares
 * the rating of what the walk found with the best rating of all points. The other tests use small
 * clouds, a mesh and balls whose right answers can be worked out or counted directly. They cover
 * ties, exact limits, the caps on result lists, and the splitting of a cloud into points met and
 * not met.
 */
#include "kyl/partition/selection/point/SelPrcPnt.h"

#include <gtest/gtest.h>

#include <functional>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/selection/point/SelPrcInfLinePnt.h"
#include "kyl/partition/selection/point/SelPrcPntDir.h"
#include "kyl/partition/selection/point/SelPrcPntVect.h"
#include "kyl/partition/selection/point/SelPrcRayPnt.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/shape/SelPrcBox.h"
#include "kyl/partition/selection/shape/SelPrcSph.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/testing/OctreeSamples.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Partition::Selection {
namespace {

// The value of a point that doesn't count. If the minimum over all points is still infinite, no
// point qualifies and the search must return a null m_Comp.
constexpr double Never = std::numeric_limits<double>::infinity();

// A search for the best point, and what each point is worth to it: the least value wins.
struct Search {
    const char* name;
    std::function<SelectedComp()> run;
    std::function<double(const GPointDouble&)> value;
};

// Builds the searches around the place c, with s as the radius wherever one is needed. The results
// refer to the cloud and to the static planes, so the cloud must outlive them, and the next call
// changes the planes under the searches of the one before.
std::vector<Search> SearchesAround(const Data::Cloud::GCloud& cloud, const GPointDouble& c, double s) {
    static Graphics::GCompSelClippingPlane planes;
    // Without this reset the planes of earlier calls would pile up and hide more and more points.
    planes = {};
    planes.AddPlane(c, {0, 0.6, 0.8});
    // Of length 1, as the square root of 4 + 1 + 4 is 3. So the dot product in "along" is a true
    // distance, while some procedures below get a multiple of the ray and must cope with its
    // length.
    const GVector3 ray = GVector3(2, -1, 2) / 3;
    const auto run = [&](auto procedure) {
        return [&cloud, procedure] {
            // Procedures change while they search, for instance by lowering their best distance.
            // Each run works on its own copy, so that it starts fresh.
            auto copy = procedure;
            SelectedComp best;
            Select(Octree3D::ConstructVoxOcExplo3D(cloud), copy, nullptr, nullptr, &best, nullptr);
            return best;
        };
    };
    const auto square = [=](const GPointDouble& p) { return (p - c).SquareLength(); };
    const auto squareFromRay = [=](const GPointDouble& p) { return Math::Distance::SquareDistPtInfLine(p, c, ray); };
    const auto along = [=](const GPointDouble& p) { return Dot(p - c, ray); };
    SelPrcPnt visible(c, SelPrcPnt::NoLimit, 0);
    visible.m_ClipPlanes = &planes;
    const GPointDouble second = c + s * GVector3(0, 1, 0);
    // Limits outside the range of a cosine switch the direction tests off: -2 for SelPrcPntVect
    // and 2 for SelPrcRayPnt. The option 3 of the last search is BothWays + FromOrigin, so its
    // value is the full distance from c and points behind c count too.
    return {
        {"nearest", run(SelPrcPnt(c, SelPrcPnt::NoLimit, 0)), square},
        {"nearest within a distance", run(SelPrcPnt(c, s * s, 0)),
         [=](const GPointDouble& p) { return square(p) < s * s ? square(p) : Never; }},
        {"nearest visible", run(visible),
         [=](const GPointDouble& p) { return planes.IsPointVisible(p, 1e-5) ? square(p) : Never; }},
        {"nearest that is near a second place", run(SelPrcPnt4(c, SelPrcPnt::NoLimit, 0, second, s * s)),
         [=](const GPointDouble& p) { return (p - second).SquareLength() < s * s ? square(p) : Never; }},
        {"nearest of any direction",
         run(SelPrcPntVect(c, SelPrcPnt::NoLimit, {}, -2, nullptr, Data::Cloud::GCloud::VectorMode::ScanningDirection)),
         square},
        {"farthest along", run(SelPrcPntDir(2 * ray)), [=](const GPointDouble& p) { return -along(p); }},
        {"nearest to a line", run(SelPrcInfLinePnt(c, ray, nullptr)), squareFromRay},
        {"nearest visible to a line", run(SelPrcInfLinePnt(c, ray, &planes)),
         [=](const GPointDouble& p) { return planes.IsPointVisible(p, 1e-5) ? squareFromRay(p) : Never; }},
        {"at the smallest angle", run(SelPrcInfConicProjPnt(c, ray, nullptr)),
         [=](const GPointDouble& p) {
             // The negative cosine of the angle at c: -1 straight ahead, -0.5 at 60 degrees, 0 at
             // a right angle. The case of 0 also covers a point at c itself, where the division
             // would be 0 / 0.
             return along(p) < 0 ? Never : along(p) == 0 ? 0 : -along(p) / (p - c).Length();
         }},
        {"first along a ray", run(SelPrcRayPnt(c, 3 * ray, s, 0, 2)),
         [=](const GPointDouble& p) { return squareFromRay(p) <= s * s && along(p) >= 0 ? along(p) : Never; }},
        {"first near a line", run(SelPrcRayPnt(c, ray, s, 3, 2)),
         [=](const GPointDouble& p) { return squareFromRay(p) <= s * s ? (p - c).Length() : Never; }},
    };
}

// Compares values and not points, because several points may be equally good and the walk may
// return another one than the loop.
TEST(SelPrcPnt, FindsWhatALookAtAllPointsFinds) {
    for (const Testing::Sample& sample : Testing::Samples()) {
        SCOPED_TRACE(sample.name);
        const std::vector<PointInfo> points = Testing::PointsOf(sample.cloud);
        // The small addend keeps the radius above zero even for a cloud without extent.
        const double size = sample.cloud.GetMaxDimension() / 8 + 1e-3;
        const GPointDouble low = sample.cloud.GetLowerPoint();
        // Four kinds of places: close to a point, exactly on a point, at the centre of the root
        // cell, and outside the cloud beyond its lower corner.
        for (const GPointDouble& place :
             {sample.cloud.GetPoint(points.size() / 3) + size * GVector3(0.1, 0.02, 0.03),
              static_cast<const GPointDouble&>(sample.cloud.GetPoint(0)), sample.cloud.GetOctree(true)->rootCentre,
              low - 3 * size * GVector3(1, 1, 1)}) {
            for (const Search& search : SearchesAround(sample.cloud, place, size)) {
                SCOPED_TRACE(search.name);
                double best = Never;
                for (const PointInfo& p : points) best = std::min(best, search.value(WorldPoint(p.Point, p.Subset)));
                const SelectedComp found = search.run();
                ASSERT_EQ(found.m_Comp == nullptr, best == Never);
                if (found.m_Comp) {
                    const double value = search.value(WorldPoint(found.m_Comp, found.m_Subset));
                    // The tolerance is relative for values above 1 and absolute below: a best
                    // value of 400 allows 4e-7, one of 0.01 allows 1e-9.
                    EXPECT_NEAR(value, best, 1e-9 * std::max(1.0, std::abs(best)));
                }
            }
        }
    }
}

// All 100 points lie on one line parallel to the z axis, 20 at each of five heights, so that
// distance or angle alone can't decide between them.
TEST(SelPrcPnt, OfEquallyGoodPointsTheFirstOneAlongTheRayWins) {
    Data::Cloud::GCloud cloud;
    for (const int z : {5, 3, 9, -2, 7}) {
        for (int n = 0; n < 20; ++n) cloud.AddPointInMemory(GPointDouble(1, 0, z));
    }
    const auto root = Octree3D::ConstructVoxOcExplo3D(cloud);
    const auto heightOfBest = [&](auto procedure) {
        SelectedComp best;
        Select(root, procedure, nullptr, nullptr, &best, nullptr);
        return WorldPoint(best.m_Comp, best.m_Subset).z;
    };
    // Every point is at distance 1 from the z axis. The tie goes to the lowest z, which is -2,
    // although it lies behind the origin of the line.
    EXPECT_NEAR(heightOfBest(SelPrcInfLinePnt({}, {0, 0, 1}, nullptr)), -2, 1e-6);
    // Seen from (1, 0, 0) all points ahead are at the angle 0. The one at -2 lies behind and
    // doesn't count, so 3 comes first.
    EXPECT_NEAR(heightOfBest(SelPrcInfConicProjPnt({1, 0, 0}, {0, 0, 1}, nullptr)), 3, 1e-6);
}

TEST(SelPrcPnt, TellsWhetherAPointIsNear) {
    Data::Cloud::GCloud cloud;
    for (int i = 0; i < 100; ++i) cloud.AddPointInMemory(GPointDouble(i, 0, 0));
    const auto find = [&](double radius, const GPointDouble& p) {
        SelPrcPnt2 near(radius, p);
        // Without lists or a best record, the return value 1 alone tells that a point was met.
        return Select(Octree3D::ConstructVoxOcExplo3D(cloud), near, nullptr, nullptr, nullptr, nullptr) == 1;
    };
    EXPECT_TRUE(find(2.0, {50, 2, 0}));  // exactly at the radius
    EXPECT_FALSE(find(1.99, {50, 2, 0}));
    EXPECT_FALSE(find(2.0, {-50, 0, 0}));

    const auto findAroundCube = [&](const GPointDouble& centre) {
        SelPrcCube2 near(4.0, centre, 1.0);
        return Select(Octree3D::ConstructVoxOcExplo3D(cloud), near, nullptr, nullptr, nullptr, nullptr) == 1;
    };
    // A cube with edge 4 around y = 3 begins at y = 1, which is 1 away from the points at y = 0.
    // With the centre at 3.01 the gap is 1.01.
    EXPECT_TRUE(findAroundCube({50.5, 3, 0}));  // exactly at the distance
    EXPECT_FALSE(findAroundCube({50.5, 3.01, 0}));
    // The cube ends at x = -0.8 and begins at y = 0.8. The point at the origin is 0.8 away along
    // both axes, but 1.13 in a straight line.
    EXPECT_FALSE(findAroundCube({-2.8, 2.8, 0}));  // near along each axis, but not from the edge
}

// The sign of the radius matters to SelPrcPnt3. With a nearest vertex at 5, the radii 0 and -6
// must give that vertex, 6 may give any vertex nearer than 6, and 2.5 must give none.
TEST(SelPrcPnt, FindsVerticesOfMeshes) {
    const auto mesh = Testing::Shapes::Sphere(4, 10.0);
    const auto find = [&](double radius, const GPointDouble& p) {
        SelPrcPnt3 search(radius, p);
        Select(Octree3D::ConstructVoxOcExplo3D(mesh), search, nullptr, nullptr, nullptr, nullptr);
        return search.m_Found;
    };
    for (const GPointDouble& p : {GPointDouble(1, 2, 3), GPointDouble(20, 0, 1), mesh.Vertices[77]->Position}) {
        double nearest = Never;
        for (const auto* const v : mesh.Vertices) nearest = std::min(nearest, (v->Position - p).Length());
        EXPECT_EQ((find(0.0, p)->Position - p).Length(), nearest);
        EXPECT_EQ((find(-nearest - 1.0, p)->Position - p).Length(), nearest);
        EXPECT_LT((find(nearest + 1.0, p)->Position - p).Length(), nearest + 1.0);
        // One of the places is a vertex, so its nearest distance is 0. The lower bound keeps the
        // radius positive there, since 0 asks for the nearest vertex without a limit.
        EXPECT_EQ(find(std::max(nearest / 2, 1e-9), p) == nullptr, nearest > 0.0);
    }
}

TEST(SelPrcSph, CollectsPointsInABall) {
    for (const Testing::Sample& sample : Testing::Samples()) {
        SCOPED_TRACE(sample.name);
        const auto root = Octree3D::ConstructVoxOcExplo3D(sample.cloud);
        const GPointDouble centre = sample.cloud.GetPoint(sample.cloud.GetNumber() / 2);
        const double radius = sample.cloud.GetMaxDimension() / 5 + 1e-3;
        std::size_t inside = 0, leaves = 0;
        const auto isInside = [&](const PointInfo& p) {
            return (WorldPoint(p.Point, p.Subset) - centre).SquareLength() < radius * radius;
        };
        for (const PointInfo& p : Testing::PointsOf(sample.cloud)) inside += isInside(p);
        root.voxel->ForEachLeaf([&](const Octree3D::VoxOctree3D& leaf) {
            for (std::size_t i = 0; i < leaf.leaf.points.size(); ++i) {
                // Leaves the lambda at the first point inside, so that a leaf counts once however
                // many of its points are in the ball.
                if (isInside(leaf.leaf.points[i])) return void(++leaves);
            }
        });
        SelPrcSph2 oneOfEachLeaf(radius, centre);
        Select(root, oneOfEachLeaf, nullptr, nullptr, nullptr, nullptr);
        EXPECT_EQ(oneOfEachLeaf.m_Points.size(), leaves);
        EXPECT_EQ(oneOfEachLeaf.m_Subsets.size(), leaves);
        // The limits ask for nothing, for a few, and for more than there are, so the result is cut
        // off in the first two cases if the ball holds enough points.
        for (const std::size_t most : {std::size_t(0), std::size_t(5), inside + 1}) {
            SelPrcSph3 some(radius, centre, std::uint32_t(most));
            Select(root, some, nullptr, nullptr, nullptr, nullptr);
            EXPECT_EQ(some.m_Results.size(), std::min(most, inside));
            EXPECT_EQ(some.m_Count, some.m_Results.size());
            for (const auto& result : some.m_Results) EXPECT_LE(result.SquareDistance, radius * radius * 1.000001);

            // Count and results are all that must be reset before the same object can search
            // again.
            some.m_Count = 0;
            some.m_Results.clear();
            Select(root, some, nullptr, nullptr, nullptr, nullptr);
            EXPECT_EQ(some.m_Results.size(), std::min(most, inside));
        }
    }
}

TEST(SelPrcPnt, SearchesSplitCloudsByWhatTheyMet) {
    GCloud cloud, met, rest;
    for (int i = 0; i < 1000; ++i) cloud.AddPointInMemory(GPointDouble(i, i % 7, 0));
    // All splits share the two output clouds. The sum stays at 1000 only if each call fills them
    // anew instead of adding to them.
    const auto split = [&](auto procedure) {
        cloud.ApplySelectionProcedure(procedure, &met, &rest, nullptr, GCloud::AutoCompactOption::None);
        EXPECT_EQ(met.GetNumber() + rest.GetNumber(), 1000u);
    };
    // The farthest point must be among those met, and some points must never have been met. How
    // many were met on the way is left open.
    split(SelPrcPntDir({1, 0, 0}));
    EXPECT_EQ(met.GetUpperPoint().x, 999.0);
    EXPECT_GT(rest.GetNumber(), 0u);
    // The point 500 has y = 500 % 7 = 3 and is 0.1 away. Its neighbours 499 and 501 also differ by
    // 1 in y, so they are beyond the distance 1.
    split(SelPrcPnt({500.1, 3, 0}, 1.0, 0.0));
    EXPECT_EQ(met.GetNumber(), 1u);
    split(SelPrcPnt2(5.0, {500, 3, 0}));  // the first point ends the search
    EXPECT_EQ(met.GetNumber(), 1u);
    split(SelPrcPnt3(5.0, {500, 3, 0}));
    EXPECT_EQ(met.GetNumber(), 1u);
}

}  // namespace
}  // namespace kyl::Partition::Selection
