/*
 * Holds GCloud::ApplySelectionProcedure against plain formulas. A Shape pairs a selection
 * procedure, run as it is and as one that denies being parallel, with a predicate that tells which
 * points belong. The first test applies such shapes to sample clouds at several places and
 * compares the outcome point by point, through the bit tables of the outputs. The other two use
 * clouds with known counts to pin down the result code, the reuse of outputs that already hold
 * something, and the dropping of empty subsets.
 */
#include "kyl/data/cloud/query/ApplySelectionProcedure.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/selection/point/SelPrcPntClipPlane.h"
#include "kyl/partition/selection/shape/SelPrcBox.h"
#include "kyl/partition/selection/shape/SelPrcCyl.h"
#include "kyl/partition/selection/shape/SelPrcInfCone.h"
#include "kyl/partition/selection/shape/SelPrcPlane.h"
#include "kyl/partition/selection/shape/SelPrcSlot.h"
#include "kyl/partition/selection/shape/SelPrcSph.h"
#include "kyl/partition/selection/shape/SelPrcSurfaceOfSphereWithTolerance.h"
#include "kyl/testing/OctreeSamples.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Partition::Selection;

// A procedure that hides that it could run in parallel.
template <class Procedure>
struct OneByOne : Procedure {
    explicit OneByOne(const Procedure& p) : Procedure(p) {}
    bool IsParallel() const { return false; }
};

struct Shape {
    const char* name;
    std::function<int(const GCloud&, GCloud*, GCloud*)> select, selectOneByOne;
    std::function<bool(const GPointDouble&)> contains;
};

template <class Procedure>
Shape MakeShape(const char* name, const Procedure& procedure, std::function<bool(const GPointDouble&)> contains) {
    // The generic lambda keeps the concrete type, so a OneByOne<Procedure> reaches
    // ApplySelectionProcedure as such, and its IsParallel hides that of the base. Converted to
    // Procedure, it would lose this.
    const auto apply = [](auto p) {
        return [p](const GCloud& cloud, GCloud* selected, GCloud* rejected) {
            // The captured p is const in here. A copy gives each run a procedure that may change,
            // starting from the same state.
            auto copy = p;
            return cloud.ApplySelectionProcedure(copy, selected, rejected, nullptr, GCloud::AutoCompactOption::None);
        };
    };
    return {name, apply(procedure), apply(OneByOne<Procedure>(procedure)), std::move(contains)};
}

// Shapes of about a size, around a place. The slow ways say in plain terms what belongs to them.
std::vector<Shape> ShapesAround(const GCloud& cloud, const GPointDouble& c, double s, const GVector3& slanted) {
    // Statics aren't captured by [=]: the predicate of the clipping planes reads this one object
    // whenever it is called. The shapes of one call therefore hold only until the next call
    // refills it.
    static Collection::TableClusterOf<GPointDouble> lower, upper;
    static Graphics::GCompSelClippingPlane planes;
    lower.Clear(), upper.Clear();
    // The second box is the first one moved by (s, 0, s). They overlap, from s to 2 s in x and
    // from s to 4 s in z as seen from c, so a point may lie in both and must still be selected
    // just once.
    for (const GPointDouble& corner : {c, c + GVector3(s, 0, s)})
        lower.New(corner), upper.New(corner + s * GVector3(2, 1, 4));
    planes = {};
    planes.AddPlane(c, {0, 0, 1});
    planes.AddPlane(c + GVector3(s, 0, 0), {1, 0, 0});
    // The length of the part of v at right angles to the axis. This needs an axis of length 1,
    // which (1, 2, 2) / 3 has: the root of 1 + 4 + 4 is 3.
    const auto across = [](const GVector3& v, const GVector3& axis) { return (v - Dot(v, axis) * axis).Length(); };
    const GVector3 x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
    const auto box = [=](const GPointDouble& p) {
        const GVector3 v = p - c;
        return v.x > 0 && v.x < 2 * s && v.y > 0 && v.y < s && v.z > 0 && v.z < 4 * s;
    };
    // The point is first moved to the height of c, so that only its distance across the slot
    // counts. The centre line is 4 s long, and a radius of s at either end makes it 6 s.
    const auto roundSlot = [=](const GPointDouble& p) {  // 6 s long, 2 s wide
        return Math::Distance::SquareDistPtLine3D({p.x, p.y, c.z}, c - 2 * s * x, c + 2 * s * x);
    };
    const auto isAtHeight = [=](const GPointDouble& p) { return p.z >= c.z && p.z <= c.z + s; };
    // The choice between < and <= matters, as points of the grid lie exactly on shapes: the ball
    // keeps its surface, the slab and the box don't. The slab gets a normal of length 5 and the
    // first round slot a direction that leans along its axis; the predicates expect neither to
    // make a difference.
    return {
        MakeShape("ball", SelPrcSph(s, c, false),
                  [=](const GPointDouble& p) { return (p - c).SquareLength() <= s * s; }),
        MakeShape("slab", SelPrcPlane(c, 5 * slanted, s, nullptr, -1),
                  [=](const GPointDouble& p) { return std::abs(Dot(p - c, slanted)) < s; }),
        MakeShape("box", SelPrcBox(c, c + s * GVector3(2, 1, 4)), box),
        MakeShape("two boxes", SelPrcBBoxList(lower, upper),
                  [=](const GPointDouble& p) { return box(p) || box(p - GVector3(s, 0, s)); }),
        MakeShape("cylinder", SelPrcCyl(c, c + s * slanted, 0.0, s, false),
                  [=](const GPointDouble& p) {
                      const double along = Dot(p - c, slanted);
                      return across(p - c, slanted) <= s && along >= 0 && along <= s;
                  }),
        MakeShape("wall of an endless cylinder", SelPrcCyl(c, c + slanted, s, s / 4, true),
                  [=](const GPointDouble& p) { return std::abs(across(p - c, slanted) - s) <= s / 4; }),
        MakeShape("round slot", SelPrcRndSlot(c, c + s * z, x + z, 2 * s, 6 * s, 0, false),
                  [=](const GPointDouble& p) { return isAtHeight(p) && roundSlot(p) <= s * s; }),
        MakeShape("wall of a round slot", SelPrcRndSlot(c, c + s * z, x, 2 * s, 6 * s, s / 2, true),
                  [=](const GPointDouble& p) { return roundSlot(p) <= 2.25 * s * s && roundSlot(p) >= 0.25 * s * s; }),
        MakeShape("square slot", SelPrcSqrSlot(c, c + s * z, x, 2 * s, 6 * s, 0, false),
                  [=](const GPointDouble& p) {
                      return isAtHeight(p) && std::abs(p.x - c.x) <= 3 * s && std::abs(p.y - c.y) <= s;
                  }),
        MakeShape("wall of a square slot", SelPrcSqrSlot(c, c + s * z, x, 2 * s, 6 * s, s / 2, true),
                  [=](const GPointDouble& p) {
                      // Half the slot is 3 s by s, and the wall reaches s / 2 to either side of
                      // that: out to 3.5 s by 1.5 s, in to 2.5 s by 0.5 s. Passing one of the
                      // inner limits is enough to be out of the hollow, hence the "or".
                      const double along = std::abs(p.x - c.x), side = std::abs(p.y - c.y);
                      return along <= 3.5 * s && side <= 1.5 * s && (along >= 2.5 * s || side >= 0.5 * s);
                  }),
        MakeShape("sphere", SelPrcSurfaceOfSphereWithTolerance(s, c, s / 4, cloud, 0, nullptr),
                  [=](const GPointDouble& p) {
                      const double square = (p - c).SquareLength();
                      return square > 0.5625 * s * s && square < 1.5625 * s * s;
                  }),
        MakeShape("cone", SelPrcInfCone(c, z, 0.5),
                  [=](const GPointDouble& p) { return p.z > c.z && across(p - c, z) < 0.5 * (p.z - c.z); }),
        MakeShape("clipping planes", SelPrcPntClipPlane(planes),
                  [=](const GPointDouble& p) { return planes.IsPointVisible(p, Math::Utility::s_AbsoluteAccuracy); }),
    };
}

bool Has(const GCloud& cloud, const PointInfo& point) {  // the cloud is a clone of that of the point
    // Finding the subset by its index works as long as the output has kept its empty subsets. That
    // is why the shapes are applied with AutoCompactOption::None.
    return cloud.GetSubsets()[point.Subset->GetIndexInCloud()]->GetBitTableConst().GetBit(point.Index);
}

TEST(ApplySelectionProcedure, SelectsWhatTheShapesContain) {
    for (const Testing::Sample& sample : Testing::Samples()) {
        SCOPED_TRACE(sample.name);
        const GCloud& cloud = sample.cloud;
        const std::vector<PointInfo> points = Testing::PointsOf(cloud);
        const GPointDouble low = cloud.GetLowerPoint(), high = cloud.GetUpperPoint();
        const auto* const octree = cloud.GetOctree(true);
        // A power of two near a quarter of the greatest dimension: 63 gives 15.75, and so 8.
        // Products such as 2.25 * s * s then stay exact on the grid. The 1e-3 keeps the logarithm
        // finite for a cloud without extent.
        const double size = std::exp2(std::floor(std::log2(cloud.GetMaxDimension() / 4 + 1e-3)));
        // Points of the grid lie exactly on cells and shapes. There all sums are exact, as long as nothing is slanted;
        // elsewhere no point may lie on a shape.
        const bool isGrid = std::string_view(sample.name).starts_with("grid");
        const GVector3 slanted = isGrid ? GVector3(0, 0, 1) : GVector3(1, 2, 2) / 3;
        const GVector3 offset = isGrid ? GVector3() : size * GVector3(0.011, 0.017, -0.013);
        // The size is more than an eighth of the greatest dimension, so 64 of it are more than
        // eight times that dimension. A ball of this radius around the lowest corner holds the
        // whole cloud, and nothing is rejected.
        const struct {
            const char* name;
            GPointDouble place;
            double size;
        } places[] = {{"a point", cloud.GetPoint(cloud.GetNumber() / 2) + offset, size},
                      {"where eight cells meet", octree->rootCentre + offset, size},
                      {"outside", high + 5 * size * GVector3(1, 1, 1), size},
                      {"around all", low, 64 * size}};
        for (const auto& [placeName, place, s] : places) {
            SCOPED_TRACE(placeName);
            for (const Shape& shape : ShapesAround(cloud, place, s, slanted)) {
                SCOPED_TRACE(shape.name);
                GCloud selected, rejected, onlySelected, onlyRejected, selectedOneByOne;
                const int result = shape.select(cloud, &selected, &rejected);
                shape.select(cloud, &onlySelected, nullptr);
                shape.selectOneByOne(cloud, nullptr, &onlyRejected);
                EXPECT_EQ(shape.selectOneByOne(cloud, &selectedOneByOne, nullptr), result);
                std::size_t wrong = 0;
                for (const PointInfo& point : points) {
                    // The matrix of the subset takes the stored coordinates to those of the cloud,
                    // in which the shapes are given.
                    const bool isIn = shape.contains(point.Subset->GetMatrix() * GPointDouble(*point.Point));
                    wrong += Has(selected, point) != isIn || Has(rejected, point) == isIn ||
                             Has(onlySelected, point) != isIn || Has(onlyRejected, point) == isIn ||
                             Has(selectedOneByOne, point) != isIn;
                }
                EXPECT_EQ(wrong, 0u) << "of " << points.size();
                EXPECT_EQ(selected.GetNumber() + rejected.GetNumber(), cloud.GetNumber());
                // 2 says that nothing was rejected, 1 that nothing was selected. A procedure may
                // also answer 0 when one side turns out empty, but a 1 or 2 has to be true.
                const int expected = rejected.GetNumber() == 0 ? 2 : selected.GetNumber() == 0 ? 1 : 0;
                EXPECT_TRUE(result == expected || result == 0) << result;
            }
        }
    }
}

TEST(ApplySelectionProcedure, ReplacesWhatTheOutputsHeld) {
    GCloud cloud;
    for (int i = 0; i < 1000; ++i) cloud.AddPointInMemory(GPointDouble(i, 0, 0));
    // The points lie on the x axis from 0 to 999. The first ball stays 49 short of the nearest
    // one, the second takes those from 0 to 99, which makes 100, and the third takes all 1000.
    SelPrcSph none(1.0, {0, 50, 0}, false), some(99.5, {0, 0, 0}, false), all(2000.0, {0, 0, 0}, false);
    GCloud out(cloud);
    const auto apply = [&](SelPrcSph& ball, GCloud* selected, GCloud* rejected, GCloud::AutoCompactOption option) {
        return cloud.ApplySelectionProcedure(ball, selected, rejected, nullptr, option);
    };
    EXPECT_EQ(apply(none, &out, nullptr, GCloud::AutoCompactOption::None), 1);
    EXPECT_EQ(out.GetNumber(), 0u);
    EXPECT_EQ(apply(all, &out, nullptr, GCloud::AutoCompactOption::None), 2);
    EXPECT_EQ(out.GetNumber(), 1000u);
    EXPECT_EQ(apply(some, nullptr, nullptr, GCloud::AutoCompactOption::None), 0);
    EXPECT_EQ(apply(none, nullptr, nullptr, GCloud::AutoCompactOption::None), 1);

    // The outputs share the points, and may be the cloud itself.
    GCloud rest;
    EXPECT_EQ(apply(some, &out, &rest, GCloud::AutoCompactOption::None), 0);
    EXPECT_TRUE(GCloud::IsClone(out, cloud, false));
    EXPECT_EQ(out.GetNumberGlobal(), 1000u);
    // This has to come last, as it leaves the cloud itself with 100 points. The 900 in the rest
    // show that the split was still made from all 1000.
    EXPECT_EQ(apply(some, &cloud, &rest, GCloud::AutoCompactOption::None), 0);
    EXPECT_EQ(cloud.GetNumber(), 100u);
    EXPECT_EQ(rest.GetNumber(), 900u);
}

TEST(ApplySelectionProcedure, CompactsTheOutputsNamed) {
    using enum GCloud::AutoCompactOption;
    GCloud cloud;
    for (const double x : {0.0, 500.0}) {  // each output has subsets without points, which compacting drops
        auto* const subset = new GCloudSubset;
        for (int i = 0; i < 10'000; ++i)
            subset->AddPointInMemory(GPointDouble(x + i % 100, i / 100, 0), nullptr, false);
        cloud.AppendNewSubset(subset);
    }
    const std::size_t all = cloud.GetSubsets().size();
    // The far corner of the first block, (99, 99), is about 140 from the origin, and the second
    // block begins at 500. So the ball takes one subset whole and nothing of the other.
    SelPrcSph ball(200.0, {0, 0, 0}, false);
    for (const bool mayCompact : {false, true}) {
        for (const auto option : {None, Selected, Rejected, Both}) {
            // Compacting takes both this switch of the cloud and an option that names the output.
            // With either missing, the empty subsets stay.
            cloud.AutoCompacts = mayCompact;
            GCloud selected, rejected;
            cloud.ApplySelectionProcedure(ball, &selected, &rejected, nullptr, option);
            EXPECT_EQ(selected.GetSubsets().size(), mayCompact && (option == Selected || option == Both) ? 1 : all);
            EXPECT_EQ(rejected.GetSubsets().size(), mayCompact && (option == Rejected || option == Both) ? 1 : all);
            EXPECT_EQ(selected.GetNumber(), 10'000u);
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
