/*
 * Runs the searches by point and by line on octrees of simple shapes and compares the triangles
 * and scores with values known from geometry or from testing the triangles one by one. Searched
 * holds a mesh with its octree, and its Find walks from the root with an empty record, from which
 * it returns the triangle and the score. Procedures that skip visited triangles are made anew or
 * reset with Init before another search. Where nothing is found, the score is expected to be that
 * of an empty record.
 */
#include "kyl/partition/selection/triangle/SelPrcTriPnt.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/selection/triangle/SelPrcTriPnt2.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/selection/GCompSel.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Partition::Selection {
namespace {

using Data::Primitive::TriangleSearchOctree;

// The mesh has to be declared before the octree, whose initializer reads it.
struct Searched {
    GPolyhedron mesh;
    TriangleSearchOctree octree{mesh, nullptr};

    template <class Procedure>
    const Triangle* Find(Procedure& procedure, double* score = nullptr) {
        SelectedComp best;
        Select(Start(), procedure, nullptr, nullptr, &best, nullptr);
        if (score) *score = best.m_Score;
        return static_cast<Triangle*>(best.m_Comp);
    }
    VoxOcExplo3D Start() { return {octree.GetSize(), 0.0, octree.GetCenter(), octree.GetFirstVoxel()}; }
};

// The heights stay between -1 and 1, so a point at height 30 is far from everything.
GPolyhedron Hills() {
    return Testing::Shapes::Sheet(20, 20, [](double x, double y) { return std::sin(x) * std::cos(y); });
}

TEST(SelPrcTriPnt, FindsTheNearestFreeEdge) {
    Searched sheet{Testing::Shapes::Sheet(20, 20)};
    struct Case {
        GPointDouble p;
        double distance;  // negative: nothing is found
    };
    // The free edges lie at 0 and 20 in x and y. The second point is 3 outside and 4 above, hence
    // 5; the third is 0.25 inside and 1 above, hence the root of 1.0625. The last one has a square
    // of 121, beyond the limit of 100.
    const Case cases[] = {{{5.5, 0.25, 0}, 0.25}, {{5.3, -3, 4}, 5}, {{19.75, 7.5, 1}, std::sqrt(1.0625)},
                          {{5.3, 1.2, 0}, -1},   // behind the triangle
                          {{5, -1, 0}, -1},      // beside a vertex
                          {{-2, -3, 0}, -1},     // beside a corner of the sheet
                          {{5.5, -11, 0}, -1}};  // too far
    for (const auto& [p, distance] : cases) {
        SCOPED_TRACE(p.x);
        SelPrcTriPnt nearest(p, 100.0, 1e-10);
        double square = 0.0;
        const Triangle* const t = sheet.Find(nearest, &square);
        ASSERT_EQ(t != nullptr, distance >= 0.0);
        EXPECT_DOUBLE_EQ(square, t ? distance * distance : SelectedComp().m_Score);
    }
    // A closed surface has no free edge, so nothing is found although triangles are near.
    Searched sphere{Testing::Shapes::Sphere(2)};
    SelPrcTriPnt none({1, 1, 1}, 100.0, 1e-10);
    EXPECT_EQ(sphere.Find(none), nullptr);
}

TEST(SelPrcTriPnt, TellsEdgesApartThatLieLessThanAMillimetreAwayInMetres) {
    constexpr double Unit = 1e-4;
    GPolyhedron layers;
    // The nearest layer is neither the first nor the last. Its square is 1e-8 and that of the next
    // one 4e-8; if such a square passed for zero, the search would stop at whichever layer came
    // first.
    for (const double z : {5.0, 3.0, 1.0, 2.0, 4.0}) {
        const GPolyhedron layer = Testing::Shapes::Mapped(
            Testing::Shapes::Sheet(1, 1), [&](const GPointDouble& p) { return GPointDouble(p.x, p.y, z) * Unit; });
        layers = Testing::Shapes::Together(layers, layer);
    }
    Searched searched{layers};
    SelPrcTriPnt nearest(GPointDouble(0.5, 0.0, 0.0) * Unit, 100.0, 1e-10 * Unit);
    double square = 0.0;
    EXPECT_TRUE(searched.Find(nearest, &square));
    EXPECT_NEAR(std::sqrt(square), Unit, 1e-9);
}

TEST(SelPrcTriPnt3, TakesTheNearestTriangleOrOneNearEnough) {
    Searched sheet{Testing::Shapes::Sheet(20, 20)};
    const GVector3 up(0, 0, 5), down(0, 0, -1), slanted(1, 0, 1);
    const GPointDouble above(5.3, 7.6, 2);
    // The point is 2 above the sheet, so the nearest square is 4. With a stop distance of 50 the
    // first triangle below that ends the search, hence the range. The slanted direction has a
    // cosine of about 0.71 to the normal, less than 0.8, while a least cosine of -1 lets all
    // triangles pass.
    const struct {
        const char* name;
        SelPrcTriPnt3 search;
        double least, most;  // of the squared distance; negative: nothing is found
    } cases[] = {
        {"the nearest", {above, 100, 0, nullptr, 0}, 4, 4},     {"too far", {above, 3.9, 0, nullptr, 0}, -1, -1},
        {"near enough", {above, 100, 50, nullptr, 0}, 4, 50},   {"facing", {above, 100, 0, &up, 0.9}, 4, 4},
        {"turned away", {above, 100, 0, &down, 0}, -1, -1},     {"too slanted", {above, 100, 0, &slanted, 0.8}, -1, -1},
        {"any side will do", {above, 100, 0, &down, -1}, 4, 4},
    };
    // Taken by value, because a search changes its procedure and the table is constant.
    for (auto [name, search, least, most] : cases) {
        double square = 0.0;
        ASSERT_EQ(sheet.Find(search, &square) != nullptr, least >= 0.0) << name;
        if (least < 0.0) continue;
        EXPECT_NEAR(square, std::clamp(square, least, most), 1e-12) << name;
    }
    SelPrcTriPnt3 search({5.3, 7.6, 0}, 100, 0, nullptr, 0);
    const Triangle* const first = sheet.Find(search);
    EXPECT_EQ(search.m_BestFeature, -1);
    // Straight above the same spot the same triangle is nearest. It can be found again only
    // because Init makes it count as unvisited.
    search.Init(above);
    EXPECT_EQ(sheet.Find(search), first);
}

TEST(SelPrcTriPnt4, ListsAllWithinADistance) {
    Searched hills{Hills()};
    SelPrcTriPnt4 near({}, 4.0, false, false);
    for (const GPointDouble& p : {GPointDouble(3, 4, 1), GPointDouble(19.5, 10, -2), GPointDouble(10, 10, 30)}) {
        near.Init(p);
        SelectedList list;
        Select(hills.Start(), near, &list, nullptr, nullptr, nullptr);
        // Sets, because the list names a triangle once for each leaf in which it is found.
        std::set<const Triangle*> found, expected;
        for (const SelectedComp& c : list) found.insert(static_cast<Triangle*>(c.m_Comp));
        for (const Triangle* const t : hills.mesh.Triangles) {
            signed char where;
            GVector3 normal;
            if (t->SquareDistPtTri(p, where, normal, 1e37) <= 4.0) expected.insert(t);
        }
        EXPECT_EQ(found, expected);
    }
    SelPrcTriPnt4 unselected({3, 4, 1}, 4.0, false, true);
    SelectedList list;
    Select(hills.Start(), unselected, &list, nullptr, nullptr, nullptr);
    EXPECT_TRUE(list.empty());  // all are selected

    SelPrcTriPnt4 unlinked({3, 4, 1}, 4.0, true, false);
    Select(hills.Start(), unlinked, &list, nullptr, nullptr, nullptr);
    ASSERT_FALSE(list.empty());
    const auto* const spared = static_cast<Triangle*>(list[0].m_Comp);
    for (Triangle* const t : hills.mesh.Triangles) t->Scratch = t == spared ? nullptr : t;
    list.Clear();
    // No Init is needed between these two runs, as this procedure marks visits but doesn't skip
    // visited triangles. The one spared may be listed several times, so the entries are compared
    // and not counted.
    Select(hills.Start(), unlinked, &list, nullptr, nullptr, nullptr);
    EXPECT_FALSE(list.empty());
    for (const SelectedComp& c : list) EXPECT_EQ(c.m_Comp, spared);
}

TEST(SelPrcTriPnt2, FindsWhatALineHitsFirst) {
    Searched sphere{Testing::Shapes::Sphere(4)};
    Testing::Random random(1);
    std::uniform_real_distribution<double> number(-1.0, 1.0);
    for (int n = 0; n < 300; ++n) {
        const GPointDouble p = GPointDouble() + 1.5 * GVector3{number(random), number(random), number(random)};
        const GVector3 direction = GVector3{number(random), number(random), number(random)}.Normalized();
        // The faces lie close to the sphere, whose crossings are known.
        const double middle = -Dot(GVector3(p), direction);
        // The square of half the chord in a sphere of radius 1. A line that passes the centre at
        // 0.6 gives 0.64, so it enters 0.8 before the middle and leaves 0.8 behind it. A negative
        // value means a miss.
        const double square = 1.0 - Math::Distance::SquareDistPtInfLine({}, p, direction);
        // A line that just grazes the sphere may miss the flat faces. Likewise, an origin close to
        // the surface, skipped below, may lie on the other side of a face.
        if (std::abs(square) < 0.1) continue;
        const double half = std::sqrt(std::max(square, 0.0)), depths[2] = {middle - half, middle + half};
        if (std::min(std::abs(depths[0]), std::abs(depths[1])) < 0.05) continue;
        const bool hits = square > 0.0;

        const auto check = [&](std::uint32_t options, bool found, double expected, const GVector3* facing = nullptr) {
            // The factor 7 must not show in the depths, since the constructor normalizes the
            // direction.
            SelPrcTriPnt2 first(p, 7.0 * direction, options, facing, 0.0);
            double depth;
            ASSERT_EQ(sphere.Find(first, &depth) != nullptr, found);
            EXPECT_NEAR(depth, found ? expected : SelectedComp().m_Score, 0.03);
        };
        const double ahead = depths[0] > 0.0 ? depths[0] : depths[1];
        check(0, hits, depths[0]);
        // Normals point outwards, so only the far side faces along the direction.
        check(0, hits, depths[1], &direction);
        check(SelPrcTriPnt2::FromOrigin, hits && ahead > 0.0, ahead);
        check(SelPrcTriPnt2::FromOriginEitherSide, hits, std::min(std::abs(depths[0]), std::abs(depths[1])));
    }
}

// Crowded leaves of the octree come to know better than to test each triangle.
TEST(SelPrcTriPnt2, FindsTheHitAmongThousandsOfSlivers) {
    Searched disc{Testing::Shapes::Cylinder(5.0, 1.0, 600, 1)};
    Testing::Random random;
    int hits = 0;
    for (int n = 0; n < 2000; ++n) {
        const bool startsOnMesh = n % 4 == 0;  // then other crossings may lie behind the first one found
        const GPointDouble p = startsOnMesh ? disc.mesh.Triangles[random.Index(disc.mesh.Triangles.size())]->Corner(0)
                                            : random.Point({-2, -2, -1}, {2, 2, 2});
        const GVector3 direction = startsOnMesh ? GVector3(0, 0, n % 8 ? 1 : -1) : random.Direction();
        const std::uint32_t options = random.Index(4);
        SelPrcTriPnt2 first(p, direction, options, nullptr, 0.0), slow(p, direction, options, nullptr, 0.0);
        SelectedComp expected;
        // Asked directly, the procedure tests each triangle without cells or crowds, which gives
        // the answer that the walk has to match.
        for (Triangle* const t : disc.mesh.Triangles) slow.CompSelected(t, nullptr, &expected);
        double depth;
        // Only the depths are compared: a line through a shared edge hits two triangles equally
        // deep, and either may win.
        ASSERT_EQ(disc.Find(first, &depth) != nullptr, expected.m_Comp != nullptr) << n;
        ASSERT_EQ(depth, expected.m_Score) << n;
        hits += expected.m_Comp != nullptr;
    }
    // Guards against a run in which both sides agree merely because nearly all lines miss.
    EXPECT_GT(hits, 1000);
}

TEST(SelPrcTriPnt2, LooksInFrontOfWhatWasHit) {
    Searched cube{Testing::Shapes::Cube(1.0)};
    const GPointDouble above(0.3, 0.4, 5.0), hit(0.3, 0.4, 0.5);
    SelPrcTriPnt2 ray(above, {0, 0, -1}, SelPrcTriPnt2::FromOrigin, nullptr, 0.0);
    // The top of the cube is at height 1, at depth 4 from the origin. The limit is at 4.5, so the
    // top still counts; with the limit at 3.5 below, nothing does.
    ray.SetCurrentScore(&hit);
    double depth;
    ASSERT_TRUE(cube.Find(ray, &depth));
    EXPECT_DOUBLE_EQ(depth, 4.0);

    SelPrcTriPnt2 hidden(above, {0, 0, -1}, SelPrcTriPnt2::FromOrigin, nullptr, 0.0);
    // This point is beside the ray, which doesn't matter: only its depth along the direction is
    // used.
    const GPointDouble before(0, 0, 1.5);
    hidden.SetCurrentScore(&before);
    EXPECT_FALSE(cube.Find(hidden));

    SelPrcTriPnt2 filtered(above, {0, 0, -1}, SelPrcTriPnt2::FromOrigin, nullptr, 0.0);
    // Leaves out the top, so the ray goes on to the bottom at height 0. Side faces may be left out
    // as well, but the ray doesn't touch them.
    filtered.m_Filter = [](const Triangle* t) { return t->Corner(0).z == 1.0 && t->Corner(1).z == 1.0; };
    ASSERT_TRUE(cube.Find(filtered, &depth));
    EXPECT_DOUBLE_EQ(depth, 5.0);

    const GVector3 down(0, 0, -1);
    kyl::Selection::GCompSel pick(above, &down, 0.1, 0, nullptr, nullptr);
    SelPrcTriPnt2 picked(pick);
    ASSERT_TRUE(cube.Find(picked, &depth));
    EXPECT_DOUBLE_EQ(depth, 4.0);
    pick.SetProjPoint(before, nullptr);
    SelPrcTriPnt2 behind(pick);
    EXPECT_FALSE(cube.Find(behind));
}

}  // namespace
}  // namespace kyl::Partition::Selection
