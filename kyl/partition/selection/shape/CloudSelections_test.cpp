// The walks of the selections by band, tube, surface, plane and cone, each against a plain loop over all points.
#include <gtest/gtest.h>

#include <set>

#include "kyl/algo/approximation/PolynomialSurface.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/selection/point/SelExtremePnt.h"
#include "kyl/partition/selection/point/SelPrcGroundPoints.h"
#include "kyl/partition/selection/point/SelPrcPntBox2.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/shape/SelAutomotiveFeatureSurfacePnt.h"
#include "kyl/partition/selection/shape/SelPrcAlongMultiline.h"
#include "kyl/partition/selection/shape/SelPrcCyl.h"
#include "kyl/partition/selection/shape/SelPrcExtractPlane.h"
#include "kyl/partition/selection/shape/SelPrcInfCone.h"
#include "kyl/partition/selection/shape/SelPrcMulti.h"
#include "kyl/partition/selection/shape/SelPrcPlane.h"
#include "kyl/partition/selection/shape/SelPrcPlane2.h"
#include "kyl/partition/selection/SortSelectedComp.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/OctreeSamples.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Selection {
namespace {

using Octree3D::ConstructVoxOcExplo3D;
using Points = std::multiset<const void*>;

// Two subsets in frames of their own, within 15 of the origin.
GCloud MovedSubsets(int count = 2500) {
    Testing::Random random(3);
    GCloud cloud;
    for (unsigned seed : {1u, 2u}) {
        PointCloud part = Testing::Clouds::InCube(count, 7.0, seed);
        part.Convert() *= random.Motion(1.0);
        cloud += part.Convert();
    }
    return cloud;
}

// Points are told apart by address, so sets match only if they hold the very same points, and the
// multiset also exposes a point taken twice.
template <class Condition>
Points Where(const GCloud& cloud, const Condition& isWanted) {
    Points found;
    for (const PointInfo& point : Testing::PointsOf(cloud))
        if (isWanted(point, WorldPoint(point.Point, point.Subset))) found.insert(point.Point);
    return found;
}
Points All(const GCloud& cloud) {
    return Where(cloud, [](const PointInfo&, const GPointDouble&) { return true; });
}

// The procedure comes by value because ApplySelectionProcedure takes it by a reference that is not
// const, while callers pass const objects and temporaries.
template <class Procedure>
Points Applied(const GCloud& cloud, Procedure procedure) {
    GCloud selected;
    cloud.ApplySelectionProcedure(procedure, &selected, nullptr, nullptr, GCloud::AutoCompactOption::None);
    return All(selected);
}

// Asks CompSelected about each point without any cell test, so where Applied differs, VoxSelected
// has lost or added points. Only SelProc_CompIn counts.
template <class Procedure>
Points OneByOne(const GCloud& cloud, const Procedure& procedure) {
    return Where(cloud, [&](const PointInfo& point, const GPointDouble&) {
        return procedure.CompSelected(point.Point, point.Subset, nullptr) == SelProc_CompIn;
    });
}

template <class Procedure>
int Walk(const GCloud& cloud, Procedure& procedure) {
    return Select(ConstructVoxOcExplo3D(cloud), procedure, nullptr, nullptr, nullptr, nullptr);
}

// The third and fourth vertices coincide, which makes a segment of no length.
const Multiline Zigzag{{-6, -4, 1}, {3, -2, -2}, {-3, 1, 0}, {-3, 1, 0}, {5, 4, 3}};

TEST(SelPrcMulti, SelectsTheTube) {
    const GCloud cloud = MovedSubsets();
    // At 5.0 the tubes of the segments overlap, and a point in several of them must still be
    // selected once.
    for (const double radius : {0.4, 5.0}) {
        const Points expected = Where(cloud, [&](const PointInfo&, const GPointDouble& p) {
            for (unsigned i = 1; i < Zigzag.GetPointCount(); ++i)
                if (Math::Distance::SquareDistPtLine3D(p, Zigzag[i - 1], Zigzag[i]) < radius * radius) return true;
            return false;
        });
        EXPECT_EQ(Applied(cloud, SelPrcMulti(Zigzag.Convert(), radius)), expected);
    }
    // One vertex makes no segment, so even a radius of 99 takes nothing.
    EXPECT_TRUE(Applied(cloud, SelPrcMulti(Multiline{{0, 0, 0}}.Convert(), 99.0)).empty());
}

TEST(Select, ListsEachPointWithItsDistanceFromThePlaneOrTheWall) {
    const GCloud cloud = MovedSubsets();
    const auto test = [&](auto procedure, const auto& measure) {
        SelectedList found;
        Select(ConstructVoxOcExplo3D(cloud), procedure, &found, nullptr, nullptr, nullptr);
        EXPECT_GT(found.size(), 1000u);
        for (const SelectedComp& point : found)
            ASSERT_NEAR(point.m_Score, measure(WorldPoint(point.m_Comp, point.m_Subset)), 1e-9);
    };
    // The length is sqrt(1 + 4 + 4) / 3 = 1, so the dot product below is a signed distance and the
    // length of the cross product is the distance from the axis.
    const GVector3 axis = GVector3(1, 2, 2) / 3;
    test(SelPrcPlane({}, axis, 6.0, nullptr, 0.0),
         [&](const GPointDouble& p) { return Dot(p - GPointDouble(), axis); });
    // The score has no sign here: points at 0.4 and 1.6 from the axis both get 0.6.
    test(SelPrcCyl({}, axis, 1.0, 1.0, 6.0, true),
         [&](const GPointDouble& p) { return std::abs(Cross(p - GPointDouble(), axis).Length() - 1.0); });
}

TEST(SelPrcAlongMultiline, CellsLoseNoPointsAtUnequalWidthsAndObliqueNormals) {
    const GCloud cloud = MovedSubsets();
    // A width of 0 still leaves the accuracy that the constructor adds, and a width of -1 shuts
    // its side altogether.
    for (const auto& [left, right] : {std::pair(2.0, 0.0), {-1.0, 0.7}, {0.05, 0.05}}) {
        const SelPrcAlongMultiline band(Zigzag, left, right, {1, 2, 3}, {2, 2, 2});
        EXPECT_FALSE(OneByOne(cloud, band).empty());
        EXPECT_EQ(Applied(cloud, band), OneByOne(cloud, band));
    }
}

TEST(SelPrcAlongMultiline, SidesAndEnds) {
    // Seen along z, the line runs from (0, 0) to (10, 0) and back to (0, 4). The corner is nearest
    // to (10.5, 0.5), at 0.71: the first segment has the point on its left, where 0.25 is too
    // little, but the sum of both directions, about (0.07, 0.37), has it on the right, within 1.0.
    // For (10.5, -0.5) it is the second segment that would say left.
    const SelPrcAlongMultiline band({{0, 0, 0}, {10, 0, 4}, {0, 4, 0}}, 0.25, 1.0, {}, {0, 0, 3});  // a sharp left turn
    // Heights of 50 and -50 change nothing, as distances are taken after projection along the
    // normal. The points off the ends are only 0.1 away and are out because their nearest place is
    // an end.
    const struct {
        const char* name;
        GPointSimple point;
        bool isIn;
    } cases[] = {
        {"at the left width", {2, 0.25, 50}, true}, {"beyond it", {2, 0.3, 0}, false},
        {"at the right width", {2, -1, -50}, true}, {"beyond that", {2, -1.1, 0}, false},
        {"before the start", {-0.1, 0, 0}, false},  {"behind the end", {-0.1, 4, 0}, false},
        {"outside the turn", {10.5, 0.5, 0}, true}, {"on its other flank", {10.5, -0.5, 0}, true},
    };
    // The copy sheds the const of the array, since CompSelected takes a plain void pointer.
    for (auto c : cases) EXPECT_EQ(band.CompSelected(&c.point, nullptr, nullptr) == SelProc_CompIn, c.isIn) << c.name;
}

TEST(SelAutomotiveFeatureSurfacePnt, CellsLoseNoPointsOfASteepSurface) {
    using enum SelAutomotiveFeatureSurfacePnt::ETypeOfSelection;
    const GCloud cloud = MovedSubsets();
    const SelAutomotiveFeatureSurfacePnt::Surface surface(
        {{1, 0, -1}, GVector3(1, 2, 2) / 3, GVector3(0, 1, -1).Normalized()},
        {-2, 1, -2, 0.5, -1, 0.7, -0.2, 0.1, 0.3, 0.2});
    for (const auto type : {Near, Above, Below}) {
        // The margin of 0.3 widens the domain of 5 by 6 to 5.3 by 6.3 for all three types, but
        // limits the height for Near alone.
        const Points expected = Where(cloud, [&](const PointInfo&, const GPointDouble& p) {
            const GPointDouble q = surface.ToUVCS(p);
            const double height = surface.GetSignedDistanceToSurface(p);
            return std::abs(q.x) <= 5.3 && std::abs(q.y) <= 6.3 &&
                   (type == Near ? std::abs(height) < 0.3 : (height > 0) == (type == Above));
        });
        EXPECT_FALSE(expected.empty());
        EXPECT_EQ(Applied(cloud, SelAutomotiveFeatureSurfacePnt(surface, {{-5, -6, 0}, {5, 6, 0}}, type, 0.3)),
                  expected);
    }
}

TEST(SelExtremePnt, FindsTheCornersOfTheBox) {
    const GCloud cloud = MovedSubsets();
    GBBox box;
    for (const PointInfo& point : Testing::PointsOf(cloud)) box.Update(WorldPoint(point.Point, point.Subset));
    // The starting corner takes part in the comparison: x and y begin above the cloud and sink to
    // its lowest values, while z begins below it at -99 and must stay.
    SelLowerPnt lower({99, 99, -99});
    SelUpperPnt upper({-99, -99, -99});
    Walk(cloud, lower);
    // There are no clouds to fill: the procedure goes in by reference and holds the result itself.
    cloud.ApplySelectionProcedure(upper, nullptr, nullptr, nullptr, GCloud::AutoCompactOption::None);
    EXPECT_EQ(lower.m_Corner, GPointDouble(box.GetLowerPt().x, box.GetLowerPt().y, -99));
    EXPECT_EQ(upper.m_Corner, box.GetUpperPt());

    SelLowerPnt ofNothing({5, 5, 5});
    Walk(GCloud(), ofNothing);
    EXPECT_EQ(ofNothing.m_Corner, GPointDouble(5, 5, 5));
}

TEST(SelPrcPlane2, ProjectsTheSlab) {
    const GCloud cloud = MovedSubsets();
    const GVector3 normal = GVector3(1, 2, 2) / 3;
    SelPrcPlane2 section({1, 0, 0}, 7 * normal, 1.5);
    Walk(cloud, section);
    EXPECT_EQ(section.m_Projected->GetNumber(), OneByOne(cloud, section).size());
    EXPECT_GT(section.m_Representatives->GetNumber(), 0u);
    EXPECT_LE(section.m_Representatives->GetNumber(), section.m_Projected->GetNumber() / 3);
    for (const GCloud* const feet : {section.m_Projected.get(), section.m_Representatives.get()})
        for (const PointInfo& foot : Testing::PointsOf(*feet))
            ASSERT_NEAR(Dot(WorldPoint(foot.Point, foot.Subset) - section.m_Point, normal), 0.0, 1e-5);
}

TEST(SelPrcExtractPlane, GrowsUpToAGapAndTakesFromTheOctree) {
    Testing::Clouds::Points points;
    // A floor of 40 by 30 points with spacing 1, whose columns from 30 on are shifted by 2: x = 29
    // is followed by 32, a gap of 3 that growth must not cross.
    for (int i = 0; i < 1200; ++i) points.emplace_back(i % 40 + (i % 40 >= 30 ? 2 : 0), i / 40, 0);
    for (int i = 0; i < 300; ++i) points.emplace_back(5, i % 30, 1 + i / 30);  // a wall
    const PointCloud source = Testing::Clouds::From(points);
    GCloud target;
    GCloud::SubsetsMap map;
    GCloud::CopyWithSubsetsMap(source.Convert(), target, map);
    // The target starts with the first point alone, as the seed to grow from.
    target.GetSubsets()[0]->SetBit(0, true);
    Octree3D::VoxBaseMulti candidates(*source.Convert().GetOctree(true));

    // Each round grows from what the target holds by then, until one adds nothing. Counting from 0
    // lets the first round run, as the seed already makes 1.
    for (std::size_t before = 0; before != target.GetNumber();) {
        before = target.GetNumber();
        SelPrcExtractPlane grow(source.Convert(), &candidates, {}, {0, 0, 2}, 1.0, 1.5, &target, 0.0);
        Select({candidates.rootSide, 0.0, candidates.rootCentre, candidates.GetRoot()}, grow, nullptr, nullptr, nullptr,
               nullptr);
        // Done between the walks and not during one, as it changes the tree that Select goes
        // through.
        candidates.DeleteRemovedVoxels();
    }
    EXPECT_EQ(All(target),
              Where(source.Convert(), [](const PointInfo&, const GPointDouble& p) { return p.z == 0 && p.x < 30; }));
    EXPECT_EQ(target.GetOctree(true)->Count(), 900u);
    // Of the 1200 + 300 points, the 899 that joined have left the candidates, so 601 remain.
    EXPECT_EQ(candidates.Count(), 1500u - 899u);  // the first point never joined
}

TEST(SelPrcGroundPoints, KeepsWhatLiesInNoCone) {
    // Two subsets of 600 make 1200 points, which holds the plain loop over pairs below to 1.44
    // million tests for each tangent.
    const GCloud cloud = MovedSubsets(600);
    std::vector<GPointDouble> places;
    for (const PointInfo& point : Testing::PointsOf(cloud)) places.push_back(WorldPoint(point.Point, point.Subset));
    for (const double tangent : {0.1, 1.0, 20.0}) {
        GCloud ground;
        SelPrcGroundPoints procedure(cloud, ground, GVector3::ZDir, tangent, nullptr);
        Walk(cloud, procedure);
        EXPECT_EQ(All(ground), Where(cloud,
                                     [&](const PointInfo&, const GPointDouble& p) {
                                         // The point itself is among the places, so IsInsideCone
                                         // must answer false for its own apex, or no ground would
                                         // be expected at all.
                                         return std::ranges::none_of(places, [&](const GPointDouble& apex) {
                                             return SelPrcInfCone::IsInsideCone(p, apex, tangent);
                                         });
                                     }))
            << tangent;
    }
}

// Gives each point a leaf of its own.
void Insert(SelPrcPntBox2::MarkedPoint* point, const VoxOcExplo3D& cell) {
    const GVector3 way = GPointDouble(point->x, point->y, point->z) - cell.centre;
    // The upper half counts 4 in x, 2 in y and 1 in z, which has to agree with the numbering of
    // cell.Child. Around (8, 8, 8), the point (15.5, 0.5, 8.5) goes to 4 + 0 + 1 = 5.
    const int octant = 4 * (way.x > 0) + 2 * (way.y > 0) + (way.z > 0);
    Octree3D::VoxOctree3D*& child = cell.voxel->children[octant];
    // The children of a cell of size 2 have size 1 and become leaves, which suits points at
    // spacing 1. A second point in the same leaf would be dropped, as the recursion enters only
    // internal voxels.
    if (!child)
        child = cell.size <= 2 ? new Octree3D::VoxOctree3D(point, Octree3D::VoxelType::OneElement)
                               : new Octree3D::VoxOctree3D;
    if (child->IsInternal()) Insert(point, cell.Child(octant));
}

TEST(SelPrcPntBox2, MarksItsOwnPointsAndNeverThoseOfACloud) {
    std::vector<SelPrcPntBox2::MarkedPoint> points;
    for (int i = 0; i < 4096; ++i) points.push_back({i % 16 + 0.5f, i / 16 % 16 + 0.5f, i / 256 + 0.5f, 0x3});
    Octree3D::VoxOctree3D root;
    const VoxOcExplo3D cell{16.0, 0.0, {8, 8, 8}, &root};
    // The leaves refer to the points by address, so the vector must not grow from here on.
    for (auto& point : points) Insert(&point, cell);

    Matrix3x3 frame;
    frame.InitLandmarkZ({1, 2, 2});
    const GPointDouble c = frame * cell.centre;
    // A right triangle with legs of 15, placed about the centre in the frame. Its long side joins
    // (9, -6) and (-6, 9), which is the line x + y = 3 tested below.
    const std::vector<GPointDouble> triangle{{c.x - 6, c.y - 6, 0}, {c.x + 9, c.y - 6, 0}, {c.x - 6, c.y + 9, 0}};
    // Inside, a mark becomes 0x3 | 0x8 = 0xB; outside, 0x3 & ~0x2 = 0x1. Both differ from the
    // start, so a skipped point shows.
    SelPrcPntBox2 prism(frame, triangle, 0x8, ~0x2u);
    prism.m_DepthLimited = 1, prism.m_DepthMin = c.z - 4.1, prism.m_DepthMax = c.z + 5.1;
    SelectedList unused;
    Select(cell, prism, &unused, &unused, nullptr, nullptr);
    EXPECT_TRUE(unused.empty());
    for (const auto& point : points) {
        const GVector3 q = frame * GPointDouble(point.x, point.y, point.z) - c;
        const bool isIn = q.x > -6 && q.y > -6 && q.x + q.y < 3 && q.z > -4.1 && q.z < 5.1;
        ASSERT_EQ(point.Mark, isIn ? 0xBu : 0x1u);
    }

    const PointCloud cloud = Testing::Clouds::InCube(2000, 16.0);
    const auto before = Testing::Clouds::PointsOf(cloud);
    prism.m_ClearMask = 0;
    Select(ConstructVoxOcExplo3D(cloud), prism, &unused, &unused, nullptr, nullptr);
    EXPECT_EQ(Testing::Clouds::PointsOf(cloud), before);
}

TEST(SortEachClusterInTableClusterOf, SortsWithinClustersUpToTheLastRecord) {
    SelectedList list;
    // Two full clusters and three records in a third, so the last one is sorted while partly
    // filled.
    std::vector<char> memory(list.GetClusterSize() * 2 + 3);
    // Filling from the highest address down puts each cluster in reverse order, and lower
    // addresses in later clusters.
    for (std::size_t i = memory.size(); i-- > 0;) list.New(SelectedComp{.m_Comp = &memory[i]});
    Collection::SortEachClusterInTableClusterOf(list, LessPointerInSelectedComp());
    // Addresses rise within a cluster. Where i is a multiple of the cluster size, the highest of
    // one cluster meets the lowest of the next, which lies below it, so the comparison must be
    // false; sorting the whole list would fail here.
    for (std::size_t i = 1; i < list.size(); ++i)
        ASSERT_EQ(list[i - 1].m_Comp < list[i].m_Comp, i % list.GetClusterSize() != 0);
}

TEST(CloudSelections, HardInput) {
    const auto lines = Testing::HardInput::Lines();
    for (const auto& [name, handle] : Testing::HardInput::Clouds()) {
        const GCloud& cloud = handle.Convert();
        for (const auto& [lineName, line] : lines) {
            SCOPED_TRACE(name + ", " + lineName);
            const SelPrcMulti tube(line.Convert(), 0.7);
            const SelPrcAlongMultiline band(line, 0.2, 0.7, {}, {0.1, 0.2, 1});
            EXPECT_EQ(Applied(cloud, tube), OneByOne(cloud, tube));
            EXPECT_EQ(Applied(cloud, band), OneByOne(cloud, band));
        }
        GCloud ground;
        SelPrcGroundPoints lowest(cloud, ground, GVector3::ZDir, 1.0, nullptr);
        Walk(cloud, lowest);
        // A cloud with points must keep at least one of them as ground, however they lie.
        EXPECT_EQ(ground.GetNumber() == 0, cloud.GetNumber() == 0) << name;
        SelPrcPlane2 section({}, {0, 0, 1}, 0.3);
        Walk(cloud, section);
        EXPECT_EQ(section.m_Projected->GetNumber(), OneByOne(cloud, section).size()) << name;
    }
}

}  // namespace
}  // namespace kyl::Partition::Selection
