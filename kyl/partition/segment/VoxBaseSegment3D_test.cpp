/*
 * Checks the octree of segments against a plain search through a list of them, and checks how
 * nodes are made where linked segments meet. Samples gives polylines of different kinds. From them
 * one grid is built of plain segments, one of linked ones and one by single insertions, and
 * ExpectFindsAll compares each with its list. The same comparison is repeated while segments are
 * removed, so that lost and leftover ones both show. The smaller tests pin down links, reused
 * places, freed data, segments without length and the normals of nodes.
 */
#include "kyl/partition/segment/VoxBaseSegment3D.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>
#include <set>

#include "kyl/data/surface/Mesh.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/segment/NetworkNode.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TreeWalk.h"

namespace kyl::Partition::Segment {
namespace {

using Octree3D::VoxOctree3D;
using Segments = std::vector<Segment3D*>;

std::vector<std::pair<const char*, std::vector<PolylinePoints>>> Samples() {
    Testing::Random random(1);
    std::uniform_real_distribution<double> real(-1.0, 1.0);
    // Goes through DistinctPoints as real input does, so a sample may have fewer segments than
    // count - 1.
    const auto line = [](int count, const std::function<GPointDouble(int)>& point) {
        std::vector<GPointDouble> points;
        for (int i = 0; i < count; ++i) points.push_back(point(i));
        return DistinctPoints(points);
    };
    std::vector<std::pair<const char*, std::vector<PolylinePoints>>> samples;
    samples.push_back({"one segment", {line(2, [](int i) { return GPointDouble(i, 2 * i, 3); })}});
    // The lambda carries p from call to call: each point is the one before it plus a random step
    // of at most 1 along each axis.
    samples.push_back({"walk", {line(5000, [&, p = GPointDouble()](int) mutable {
                           return p += GVector3{real(random), real(random), real(random)};
                       })}});
    // Every second point is the origin, so all segments meet there, and no division of cells can
    // part them at that place.
    samples.push_back({"star", {line(500, [](int i) {
                           return i % 2 ? GPointDouble(std::cos(i), std::sin(i), 0.01 * i) : GPointDouble();
                       })}});
    samples.push_back({"one line along x", {line(1000, [](int i) { return GPointDouble(i, 0, 0); })}});
    std::vector<PolylinePoints> net;
    for (int i = 0; i <= 10; ++i) {
        for (int j = 0; j <= 10; ++j) {
            // 121 lines along z and 121 along x, of 10 segments each: 2420 segments that cross or
            // touch at whole coordinates.
            net.push_back(line(11, [i, j](int k) { return GPointDouble(i, j, k); }));
            net.push_back(line(11, [i, j](int k) { return GPointDouble(k, j, i); }));
        }
    }
    samples.push_back({"net", std::move(net)});
    return samples;
}

// A Cell holds a quarter of its side, hence the division by 4.
template <class Visit>
void ForEachNode(const VoxBaseSegment3D& grid, const Visit& visit) {
    Testing::ForEachNode(static_cast<const VoxOctree3D*>(grid.Root), Cell<3>{grid.Centre, grid.Side / 4}, visit);
}

// Dir has length 1, so range is measured in lengths from P0. With Length 2, a cube that the line
// passes from 3 to 5 is missed, since 3 > 2; one from 1 to 5 is crossed.
bool Crosses(const Segment3D& s, const Cell<3>& cell) {
    double range[2];
    return LineMeetsCell<3>(cell.Centre, 4 * cell.Quarter, s.P0, s.Dir, range) && range[0] <= s.Length && range[1] >= 0;
}

// Segments must be exactly those that the tree should hold: one missing from the tree or left
// behind in it makes the sets differ.
void ExpectFindsAll(const VoxBaseSegment3D& grid, const Segments& segments) {
    // The second number is a quarter of the side: a single point, a cube far away, and one of four
    // times the grid's side, which encloses it.
    std::vector<Cell<3>> cubes = {{{0, 0, 0}, 0.0}, {{1e6, 0, 0}, 1.0}, {grid.Centre, grid.Side}};
    // Takes at most 30 segments: of 4999, every 167th.
    for (std::size_t i = 0; i < segments.size(); i += segments.size() / 30 + 1) {
        const Segment3D& s = *segments[i];
        cubes.push_back({s.P0, 0.0});
        cubes.push_back({s.P0 + s.Dir * (0.3 * s.Length), 1e-3 * s.Length});
        // Its side is Length and its centre lies Length beyond P1 along x, so it begins half a
        // Length away from P1.
        cubes.push_back({s.P1 + GVector3(s.Length, 0, 0), s.Length / 4});
    }
    int number = 0;
    ForEachNode(grid, [&](const VoxOctree3D&, const Cell<3>& cell) {
        // Cubes that coincide with cells of the tree test the borders, where rounding matters
        // most.
        if (++number % 200 == 0) cubes.push_back(cell);
    });
    for (const Cell<3>& cube : cubes) {
        std::set<const Segment3D*> expected, found;
        for (const Segment3D* s : segments)
            if (Crosses(*s, cube)) expected.insert(s);
        ForEachNode(grid, [&](const VoxOctree3D& node, const Cell<3>& cell) {
            // Two cubes meet when the centre of one lies in the other widened by its size.
            // Quarters 1 and 0.5 give 1.5: centres may be 3 apart on each axis, the sum of the
            // half sides 2 and 1.
            if (node.IsInternal() || !Cell<3>{cell.Centre, cell.Quarter + cube.Quarter}.Contains(cube.Centre)) return;
            // A leaf may reach beyond the cube, so its segments are tested one by one; the set
            // drops those met in several leaves.
            for (const Segment3D* s : node.tables[0].As<Segment3D>())
                if (Crosses(*s, cube)) found.insert(s);
        });
        ASSERT_EQ(found, expected);
    }
}

TEST(VoxBaseSegment3D, FindsWhatASearchOfAllFinds) {
    for (const auto& [name, lines] : Samples()) {
        SCOPED_TRACE(name);
        VoxBaseSegment3D plain, linked, grown;
        plain.Init(lines, 0);
        linked.Init(lines, 1);
        Segments plainSegments, linkedSegments;
        for (Segment3D& s : plain.GetPlainSegments()) plainSegments.push_back(&s);
        for (KylSeg3D* s : linked.GetLinkedSegments()) linkedSegments.push_back(s);
        // These are borrowed from plain, so grown must be searched before the removals from plain
        // below change what their addresses hold.
        for (Segment3D* s : plainSegments) grown.Insert(s);
        ExpectFindsAll(plain, plainSegments);
        ExpectFindsAll(linked, linkedSegments);
        ExpectFindsAll(grown, plainSegments);
        const VoxBaseSegment3D copied(linkedSegments);
        EXPECT_EQ(copied.Side, linked.Side);

        while (!linkedSegments.empty()) {
            if (linkedSegments.size() == plainSegments.size() / 2) ExpectFindsAll(linked, linkedSegments);
            // Odd sizes erase, even ones only take the segment out of the tree. Of 4999 segments
            // 2500 die and 2499 stay in the table, which is the half expected below.
            EXPECT_EQ(linked.Remove(linkedSegments.back(), linkedSegments.size() % 2), 0);
            linkedSegments.pop_back();
        }
        EXPECT_EQ(linked.Root, nullptr);
        EXPECT_EQ(linked.GetLinkedSegments().size(), plainSegments.size() / 2);
        // An empty grid answers 1, whatever the segment; removing the last one above still gave 0.
        EXPECT_EQ(linked.Remove(plainSegments[0], 0), 1);
        while (plain.Root) {  // the first one dies, and the last one takes its place
            plain.Remove(&plain.GetPlainSegments()[0], 1);
            // The list holds addresses, not contents: after the move it is the last place that is
            // vacant, whichever segment died.
            plainSegments.pop_back();
            if (plainSegments.size() % 1000 == 500) ExpectFindsAll(plain, plainSegments);
        }
        EXPECT_TRUE(plainSegments.empty());
    }
}

TEST(VoxBaseSegment3D, LinksTheSegmentsOfAPolyline) {
    const std::vector<GPointDouble> points = {{0, 0, 0}, {1, 0, 0}, {1, 0, 1e-6}, {1, 1, 0}, {0, 0, 0}};
    const PolylinePoints triangle = DistinctPoints(points);
    EXPECT_TRUE(triangle.IsClosed);
    VoxBaseSegment3D single, both;
    single.Init({triangle}, 1);
    both.Init({triangle, triangle}, 1);
    ASSERT_EQ(single.GetLinkedSegments().size(), 3u);
    ASSERT_EQ(both.GetLinkedSegments().size(), 6u);
    for (VoxBaseSegment3D* grid : {&single, &both}) {
        const std::vector<KylSeg3D*> s = grid->GetLinkedSegments();
        EXPECT_EQ(s[0]->P0, GPointDouble(0, 0, 0));
        EXPECT_EQ(s[0]->P1, GPointDouble(1, 1, 0));
        // Segments run from the polyline's end to its start. The first leaves the closing (0, 0,
        // 0) for (1, 1, 0), which is number 2 because (1, 0, 0) and (1, 0, 1e-6) count as one
        // point.
        EXPECT_EQ(s[0]->Index, 2u);
        EXPECT_EQ(s[0]->Next, s[1]);
        EXPECT_EQ(s[1]->Prev, s[0]);
        EXPECT_EQ(s[1]->Next, s[2]);
        EXPECT_EQ(s[2]->Next, grid == &both ? s[0] : nullptr) << "two closed polylines are rings";
        EXPECT_EQ(s[0]->Prev, grid == &both ? s[2] : nullptr);
        EXPECT_DOUBLE_EQ(s[0]->Length, std::sqrt(2.0));
    }

    // Erased places are used again.
    KylSeg3D* const gone = single.GetLinkedSegments()[1];
    single.Remove(gone, 1);
    EXPECT_EQ(single.GetLinkedSegments().size(), 2u);
    // The address is compared only; gone can be used again from here on, as a new segment without
    // the old neighbours.
    EXPECT_EQ(single.NewSegment({5, 5, 5}, {6, 6, 6}), gone);
    EXPECT_EQ(gone->Prev, nullptr);
    single.Insert(gone);
    // The box leaves out gone, which lies between 5 and 6, yet the new tree must hold it.
    single.Regen({0, 0, 0}, {1, 1, 1});
    ExpectFindsAll(single, {single.GetLinkedSegments()[0], gone, single.GetLinkedSegments()[2]});
}

TEST(VoxBaseSegment3D, FreesTheDataOfItsSegmentsOnce) {  // the checked build sees leaks
    Segment3D given[] = {{{0, 0, 0}, {1, 0, 0}}, {{0, 5, 0}, {1, 5, 0}}};
    for (Segment3D& s : given) s.Data = Malloc(16);
    VoxBaseSegment3D grid(Segments{&given[0], &given[1]});
    // The copies share their Data with given, which never frees it; from here on that is up to the
    // grid.
    grid.OwnsData = true;
    grid.Remove(&grid.GetPlainSegments()[0], 1);
    ASSERT_EQ(grid.GetPlainSegments().size(), 1u);
    EXPECT_EQ(grid.GetPlainSegments()[0].Data, given[1].Data);
}

TEST(VoxBaseSegment3D, SegmentsWithoutLengthDontSplitLeavesForEver) {
    Segment3D points[5];
    // Coincident points stay together however often a leaf is divided. Near 1e11 neighbouring
    // doubles are about 1.5e-5 apart, so the centres of smaller cells can't be told apart either.
    for (Segment3D& s : points) s.SetPoints({7, 8, 1e11}, {7, 8, 1e11});
    const VoxBaseSegment3D grid({&points[0], &points[1], &points[2], &points[3], &points[4]});
    std::set<const void*> found;
    ForEachNode(grid, [&](const VoxOctree3D& node, const Cell<3>&) {
        if (!node.IsInternal())
            for (const Segment3D* s : node.tables[0].As<Segment3D>()) found.insert(s);
    });
    EXPECT_EQ(found.size(), 5u);
}

TEST(NetworkNode, StandsAcrossTheSegmentsThatMeet) {
    VoxBaseSegment3D grid;
    Collection::TableClusterOf<NetworkNode> nodes;
    // All four have an end at (2, 0, 0): s and branch their P1, next and other their P0. The grid
    // only makes them; its tree stays empty.
    KylSeg3D* const s = grid.NewSegment({0, 0, 0}, {2, 0, 0});
    KylSeg3D* const next = grid.NewSegment({2, 0, 0}, {4, 0, 0});
    KylSeg3D* const branch = grid.NewSegment({2, 5, 0}, {2, 0, 0});
    KylSeg3D* const other = grid.NewSegment({2, 0, 0}, {2, -5, 0});
    s->Next = next;
    EXPECT_EQ(MakeNetworkNode(nodes, *s, 1, nullptr), nullptr) << "the polyline just goes on";
    EXPECT_TRUE(nodes.empty());

    s->Links[1] = {branch, other};
    const NetworkNode* const node = MakeNetworkNode(nodes, *s, 1, nullptr);
    ASSERT_TRUE(node);
    // The segments lie in the plane z = 0; either side of it will do.
    EXPECT_NEAR(std::abs(node->Normal.z), 1.0, 1e-12);
    EXPECT_EQ(node->FirstSegment, s);
    EXPECT_EQ(node->FirstEnd, 1);
    // The starting segment comes first, then its links from last to first, then its neighbour.
    EXPECT_TRUE(std::ranges::equal(node->Segments, std::vector<KylSeg3D*>{s, other, branch, next}));
    EXPECT_EQ(s->Node1, node);
    EXPECT_EQ(next->Node0, node);
    EXPECT_EQ(branch->Node1, node);
    EXPECT_EQ(other->Node0, node);
    EXPECT_EQ(s->Node0, nullptr);
}

TEST(NetworkNode, TakesTheNormalOfTheMesh) {
    const Data::Surface::Mesh cube(Testing::Shapes::Cube());
    const struct {
        const char* name;
        GPointDouble place;
        GVector3 normal;
    } cases[] = {
        {"over a face", {0.3, 0.6, 1.2}, {0, 0, 1}},
        {"on an edge", {1, 0.5, 1}, {1, 0, 1}},
        {"near an edge", {0.98, 0.5, 1}, {1, 0, 1}},
        {"beyond a corner", {-1, -1, -1}, {-1, -1, -1}},
    };
    for (const auto& [name, place, normal] : cases) {
        VoxBaseSegment3D grid;
        Collection::TableClusterOf<NetworkNode> nodes;
        // The free end of a lone segment gets a node too, and its normal comes from the mesh.
        const NetworkNode* const node = MakeNetworkNode(nodes, *grid.NewSegment({5, 5, 5}, place), 1, &cube);
        ASSERT_TRUE(node) << name;
        EXPECT_NEAR(Dot(node->Normal, normal.Normalized()), 1.0, 1e-6) << name;
    }
}

}  // namespace
}  // namespace kyl::Partition::Segment
