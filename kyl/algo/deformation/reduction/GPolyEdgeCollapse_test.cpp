/*
 * Checks the collapse of one edge step by step, on small meshes for which many of the expected
 * numbers can be worked out by hand: gathering triangles, pricing, placing the vertex that stays,
 * the criteria, the collapse itself and edge flips. Edge carries the state for many of the tests:
 * its constructor refreshes the free edge attributes and gathers both fans, and the functions
 * under test then take its pointers and its list. A collapse changes both the mesh and that list,
 * so a further question needs a new Edge.
 */
#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "kyl/algo/deformation/reduction/ReduceSteps.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Deformation::GPolyEdgeCollapse {
namespace {

namespace Shapes = Testing::Shapes;

// The edge between two vertices of a mesh, and the triangles around it.
struct Edge {
    // The vertices have to share a triangle, as the search result is used at once. T is the first
    // one in the table; an inner edge has another across.
    Edge(GPolyhedron& mesh, unsigned from, unsigned to) : A(mesh.Vertices[from]), B(mesh.Vertices[to]) {
        mesh.SetAttribFreeEdge();
        T = *std::ranges::find_if(mesh.Triangles, [this](const Triangle* t) { return t->GetEdge(A, B) >= 0; });
        EXPECT_TRUE(EdgeCollapseGetTrianglesConcerned(A, B, *T, Around));
    }
    double Cost(int mode, bool moves = false, int isFromReduce = 0) const {
        return EdgeCollapseEstimation(A, B, Around, moves, mode, isFromReduce, nullptr);
    }
    bool Collapse() { return EdgeCollapse(A, B, B->Position, *T, Around, false); }

    MeshVertex *A, *B;
    Triangle* T;
    TriangleList Around;
};

// Vertex 0 over the square of the vertices 1 to 4, whose area is 2.
GPolyhedron Tent(double height) {
    return Shapes::FromArrays({{0, 0, height}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}},
                              {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 1}});
}

// The hole 0 1 2 in the triangle 3 4 5.
GPolyhedron Frame() {
    // The three outer edges have no neighbour either, so the mesh has six free edges.
    return Shapes::FromArrays({{0, 1, 0}, {-1, -1, 0}, {1, -1, 0}, {0, -9, 0}, {9, 5, 0}, {-9, 5, 0}},
                              {{1, 3, 2}, {2, 3, 4}, {2, 4, 0}, {0, 4, 5}, {0, 5, 1}, {1, 5, 3}});
}

TEST(EdgeCollapse, GathersBothFans) {
    GPolyhedron sheet = Shapes::Sheet(3, 3);
    EXPECT_EQ(Edge(sheet, 5, 6).Around.size(), 12u);
    Edge border(sheet, 1, 2);
    // Once in the fan of each end, and once more for the missing triangle across.
    EXPECT_EQ(std::ranges::count(border.Around, border.T), 3);
    EXPECT_EQ(FindOtherFreeEdgeNeighbor(border.A, border.B, border.Around), sheet.Vertices[0]);

    TriangleList list;
    // Vertex 15 is not in the triangle, so the call refuses, but by then the list has been given
    // the start triangle.
    EXPECT_FALSE(EdgeCollapseGetTrianglesConcerned(sheet.Vertices[15], border.B, *border.T, list));
    EXPECT_EQ(list, TriangleList{border.T});
    Edge inner(sheet, 5, 6);
    // Cuts the links of one triangle on its own side. Its neighbours still point to it, which the
    // walk has to notice.
    std::fill_n(inner.Around[2]->Neighbor, 3, nullptr);
    EXPECT_FALSE(EdgeCollapseGetTrianglesConcerned(inner.A, inner.B, *inner.T, list));
    // Takes out the other links too, so that the sheet is not destroyed with links that one side
    // alone knows.
    for (Triangle* const t : sheet.Triangles) std::fill_n(t->Neighbor, 3, nullptr);
}

TEST(EdgeCollapse, AspectRatios) {
    Matrix3x3 alongZ, fromBelow(1, 0, 0, 0, -1, 0, 0, 0, -1);
    alongZ.m[0][0] = AlongZ;
    // The first two ratios agree with the longest side squared over the squared height on it: 1 /
    // 0.75 for the equilateral triangle, 2 / 0.5 for the right one. With a frame, the shape is
    // judged as seen along z, so the 7 drops out. Since fromBelow reverses y and z, (0, 1, 7) is
    // seen from behind and gets a huge ratio, while (0, -1, 7) counts as the right triangle again.
    const struct {
        GPointDouble third;
        const Matrix3x3* frame;
        double ratio;
    } cases[] = {{{0.5, std::sqrt(0.75), 0}, nullptr, 4.0 / 3.0},
                 {{0, 0, 1}, nullptr, 4.0},
                 {{2, 0, 0}, nullptr, 4e10},
                 {{0, 1, 7}, &alongZ, 4.0},
                 {{0, 1, 7}, &fromBelow, 2e13},
                 {{0, -1, 7}, &fromBelow, 4.0}};
    for (const auto& c : cases)
        EXPECT_NEAR(TriangleAspectRatio({0, 0, 0}, {1, 0, 0}, c.third, c.frame), c.ratio, 1e-12 * c.ratio);
}

TEST(EdgeCollapse, Costs) {
    GPolyhedron tent = Tent(3.0), sheet = Shapes::Sheet(3, 3);
    const Edge down(tent, 0, 1);
    // The collapse flattens the tent to its base, so the whole volume is swept: 2 * 3 / 3 = 2.
    EXPECT_NEAR(down.Cost(SweptVolume), 2.0, 1e-12);      // the tent's
    // Vertex 0 brings four entries and vertex 1 two. The triangles 1 2 3 and 1 3 4 that remain
    // have a ratio of 4 each.
    EXPECT_NEAR(down.Cost(MeanShape), 8.0 / 6.0, 1e-12);  // two right triangles are left of six entries
    for (const int mode : {int(NormalChange), 3}) EXPECT_EQ(down.Cost(mode), Refused);
    EXPECT_EQ(down.Cost(SweptVolume, false, 1), Refused);
    EXPECT_EQ(Edge(sheet, 1, 2).Cost(7), 4294967294.0);
    EXPECT_EQ(Edge(sheet, 0, 1).Cost(MeanShape), 4294967295.0);

    Data::Surface::Mesh mesh(&tent, Data::Conversion::DontTakeOwnership());
    const ReduceDeviation::Input input{.ReduceOnFreeEdges = true};
    Reduce_Internal reduction(mesh, input, Reduce_Internal::Mode::Deviation);
    reduction.Setup();
    // Four edges to the top and four around the base, with two entries for each.
    EXPECT_EQ(reduction.GetPriorityQueueSize(), 16);
    EXPECT_NEAR(down.Cost(SweptVolume, true, 1), 1.0, 1e-12);
    // 1 / sqrt(10) is the cosine between z and (3, 0, 1), the mean direction of the two sides at
    // vertex 1.
    EXPECT_NEAR(down.Cost(NormalChange, false, 1), 1.0 - 1.0 / std::sqrt(10.0), 1e-12);
}

TEST(EdgeCollapse, TheNewPositionFollowsTheSurface) {
    GPolyhedron sheet = Shapes::Sheet(3, 3), sphere = Shapes::Sphere(0), tiny = Shapes::Sphere(0, 1.0 / 1024.0);
    const Edge flat(sheet, 5, 6);
    EXPECT_EQ(EdgeCollapseNewPosition(flat.A, flat.B, flat.Around), GPointDouble(1.5, 1, 0));
    const unsigned from = sphere.Triangles[0]->Vertex[0]->TableIndex, to = sphere.Triangles[0]->Vertex[1]->TableIndex;
    const Edge round(sphere, from, to), small(tiny, from, to);
    const double middle = GVector3((round.A->Position + round.B->Position) * 0.5).Length();
    const double lifted = GVector3(EdgeCollapseNewPosition(round.A, round.B, round.Around)).Length();
    // Three tenths of the gap between chord and sphere have to be closed at least: with the middle
    // at 0.9, a length from 0.93 to 1.07 passes.
    EXPECT_NEAR(lifted, 1.0, (1.0 - middle) * 0.7);
    // Scaling by a power of two is exact in floating point, so the results have to agree to the
    // last bit; a fixed tolerance in length could spoil that.
    EXPECT_EQ(GVector3(EdgeCollapseNewPosition(small.A, small.B, small.Around)).Length(), lifted / 1024.0);
}

TEST(SimulatedSurface, FindsTheNearestTriangle) {
    Testing::Random random(2);
    std::uniform_real_distribution<double> coordinate(-3.0, 3.0);
    GPolyhedron torus = Shapes::Torus(2.0, 0.7, 5, 4);
    torus.Vertices[0]->Position = torus.Vertices[1]->Position;  // two triangles without area
    SimulatedSurface surface;
    for (const Triangle* const t : torus.Triangles)
        surface.Triangles.emplace_back(*t,
                                       std::to_array<const MeshVertex*>({t->Vertex[0], t->Vertex[1], t->Vertex[2]}));
    // A search through the whole table gives the reference. The distances are squared, and so is
    // the limit of 0.5.
    for (int i = 0; i < 2000; ++i) {
        const GPointDouble p{coordinate(random), coordinate(random), coordinate(random) / 3};
        double least = 1e30;
        signed char where = 0;
        GVector3 normal;
        for (const Triangle* const t : torus.Triangles)
            least = std::min(least, t->SquareDistPtTri(p, where, normal, 1e37));
        const SimulatedTriangle* const nearest = surface.FindNearest(p, 0.5);
        ASSERT_EQ(nearest != nullptr, least <= 0.5);
        // Distances are compared, not triangles, as a point nearest to a shared edge has more than
        // one nearest triangle.
        ASSERT_NEAR(nearest ? nearest->SquareDistance(p) : least, least, 1e-12);
    }
}

TEST(EdgeCollapse, NormalCriterion) {
    Matrix3x3 alongZ, upright;
    alongZ.m[0][0] = AlongZ;
    // Turns the third vertex about the base on the x axis, so the normal turns by the same angle.
    const auto turned = [](double degrees) {
        return GPointDouble(0, std::cos(degrees * std::numbers::pi / 180), std::sin(degrees * std::numbers::pi / 180));
    };
    // In the flat cases the smallest angle counts, with 0.1 radians as the limit. Over the base
    // from -1 to 1, a height of 0.05 leaves about 0.05 radians, where 0.18 had about 0.18. Coming
    // from 0.04, the triangle was flatter still, so the same move passes.
    const struct {
        const char* name;
        GPointDouble from, to;
        const Matrix3x3* frame;
        bool avoidFlat, mayReverse, isAccepted;
    } cases[] = {
        {"40 degrees", {0, 1, 0}, turned(40), nullptr, false, false, true},
        {"50 degrees", {0, 1, 0}, turned(50), nullptr, false, false, false},
        {"over, if allowed", {0, 1, 0}, turned(170), nullptr, false, true, true},
        {"an area by rounding", {0, 1, 0}, {0.3, 1e-15, 0}, nullptr, false, false, false},
        {"upright along z", {0, 1, 0}, {0, 0, 1}, &alongZ, false, false, true},
        {"over along z", {0, 1, 0}, {0, -0.1, 1}, &alongZ, false, true, false},
        {"upright in a frame", {0, 1, 0}, {0, 0, 1}, &upright, false, false, false},
        {"gets flat", {0, 0.18, 0}, {0, 0.05, 0}, nullptr, true, false, false},
        {"may get flat", {0, 0.18, 0}, {0, 0.05, 0}, nullptr, false, false, true},
        {"was flatter", {0, 0.04, 0}, {0, 0.05, 0}, nullptr, true, false, true},
    };
    for (const auto& c : cases) {
        const GPolyhedron mesh = Shapes::FromArrays({c.from, {-1, 0, 0}, {1, 0, 0}}, {{0, 1, 2}});
        // A destination outside the mesh: the triangle does not hold it, and is judged as one that
        // stays.
        const MeshVertex b;
        EXPECT_EQ(CheckNormalCriterion(mesh.Vertices[0], &b, c.to, {mesh.Triangles[0]}, std::cos(0.1), c.frame,
                                       c.avoidFlat, c.mayReverse),
                  c.isAccepted)
            << c.name;
    }
}

TEST(EdgeCollapse, BordersAndTopology) {
    GPolyhedron frame = Frame(), tent = Tent(1.0), thin = Shapes::Torus(2.0, 0.5, 8, 3);
    const auto isCompatible = [](const Edge& e) { return CheckFreeEdgeCompatibility(e.A, e.B, *e.T); };
    EXPECT_TRUE(isCompatible({tent, 0, 1}) && isCompatible({frame, 0, 1}));
    // Moving 1 to the top would pull the border inwards; moving 0 to 4 would join the hole to the
    // outer border.
    EXPECT_FALSE(isCompatible({tent, 1, 0}) || isCompatible({frame, 0, 4}));
    int refused = 0;
    for (const Triangle* const t : thin.Triangles) {
        for (int k = 0; k < 3; ++k) {
            const Edge e(thin, t->Vertex[k]->TableIndex, t->Vertex[(k + 1) % 3]->TableIndex);
            refused += !CheckTopologicalErrorCriterion(e.A, e.B, e.Around);
        }
    }
    // Eight rings of three edges, each edge met from both its triangles. Such a ring bounds no
    // triangle, so a collapse would pinch the tube.
    EXPECT_EQ(refused, 2 * 8 * 3);  // the edges around the tube
}

TEST(EdgeCollapse, JoinsTheWingsWithTheirMarks) {
    GPolyhedron sheet = Shapes::Sheet(3, 3);
    sheet.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    Edge edge(sheet, 5, 6);
    // One of the two edges that fall together when the triangle vanishes. Its marks have to pass
    // to the joined edge, where both wings carry them: hence the two flagged triangles below.
    const int side = Data::Primitive::NextCorner(edge.T->GetEdge(edge.A, edge.B));
    edge.T->SetAttribEdge(side, 1);
    edge.T->SetNeighbor(side, edge.T->Neighbor[side], true, 2);
    EXPECT_TRUE(EdgeCollapse(edge.A, edge.B, {1.5, 1, 0}, *edge.T, edge.Around, false));
    EXPECT_EQ(sheet.GetBrokenInvariant(), "");
    EXPECT_EQ(sheet.CheckIntegrity(nullptr, 0, nullptr), 0);
    EXPECT_EQ(std::ranges::count_if(sheet.Triangles, [](const Triangle* t) { return t->Flags & Triangle::EdgeFlags; }),
              2);
    // Two of 18 triangles vanish. They had two entries each among the 12 of the list, which leaves
    // 8.
    EXPECT_EQ(sheet.Triangles.size(), 16u);
    EXPECT_EQ(edge.Around.size(), 8u);
    EXPECT_EQ(edge.A->TriUsing, nullptr);
    EXPECT_NEAR(sheet.GetSurface(), 9.0, 1e-12);
}

TEST(EdgeCollapse, ClosesAHoleOfThreeEdgesButFoldsNothing) {
    GPolyhedron frame = Frame();
    // Triangle 0 5 1 vanishes and the free edges 0 2 and 2 1 fall together, which closes the hole
    // and leaves the three outer free edges.
    Edge edge(frame, 0, 1);
    EXPECT_TRUE(CheckTopologicalErrorCriterion(edge.A, edge.B, edge.Around));
    EXPECT_TRUE(edge.Collapse());
    EXPECT_EQ(frame.GetBrokenInvariant(), "");
    for (const unsigned v : {1u, 2u}) EXPECT_FALSE(frame.Vertices[v]->GetAttribFreeEdge());
    int freeEdges = 0;
    for (const Triangle* const t : frame.Triangles) freeEdges += int(std::ranges::count(t->Neighbor, nullptr));
    EXPECT_EQ(freeEdges, 3);

    GPolyhedron tetrahedron = Shapes::Tetrahedron();
    EXPECT_FALSE(Edge(tetrahedron, 0, 1).Collapse());
    EXPECT_EQ(tetrahedron.Triangles.size(), 4u);
}

TEST(EdgeCollapse, StaysClearOfOtherSurface) {
    // The top goes from height 1 down to the base. At (0, 0.3) the side of the tent is 0.7 high,
    // so a triangle up to 0.3 is crossed by the collapsed surface alone, while one up to 3 pierced
    // the side before, and that is not held against the collapse.
    const struct {
        const char* name;
        std::vector<GPointDouble> other;
        bool staysClear;
    } cases[] = {
        {"below", {{0, 0, -1}, {0.1, 0, -1}, {0, 0.1, -1}}, true},
        {"it would cross one that stands in the tent", {{0, 0.3, -0.3}, {0, 0.3, 0.3}, {0.1, 0.4, -0.3}}, false},
        {"it crossed that before", {{0, 0.3, -0.3}, {0, 0.3, 3}, {0.1, 0.4, -0.3}}, true},
        {"it would lie on the floor", {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}}, false},
    };
    for (const auto& c : cases) {
        GPolyhedron mesh = Shapes::Together(Tent(1.0), Shapes::FromArrays(c.other, {{0, 1, 2}}));
        Data::Surface::Details::CrossingSearch search(mesh);
        // The tent comes first in the joined mesh, so these are its four triangles.
        const TriangleList around(mesh.Triangles.begin(), mesh.Triangles.begin() + 4);
        MeshVertex *const top = mesh.Vertices[0], *const corner = mesh.Vertices[1];
        for (int i = 0; i < 2; ++i)  // the first question changes nothing
            EXPECT_EQ(CollapseStaysClear(top, corner, corner->Position, around, search), c.staysClear) << c.name;
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    }
}

// The pair around the edge from (-2, 0) to (2, 0), in a ring of triangles.
TEST(EdgeCollapse, Flips) {
    const FlipCriterion never = [](auto&, auto&, auto&, double) { return false; };
    // A flip replaces the edge of length 4 by the line between the two other vertices: length 2 in
    // the thin pair, but 4 in the square, where nothing is gained. From (3, 0.1) to (2.5, -2) that
    // line passes the x axis beyond 2, outside the edge, so the triangles would fold.
    const struct {
        const char* name;
        GPointDouble above, below;
        bool isMarked;
        FlipCriterion criterion;
        bool flips;
    } cases[] = {
        {"thin", {0, 1, 0}, {0, -1, 0}, false, {}, true},
        {"a square", {0, 2, 0}, {0, -2, 0}, false, {}, false},
        {"it would fold", {3, 0.1, 0}, {2.5, -2, 0}, false, {}, false},
        {"marked", {0, 1, 0}, {0, -1, 0}, true, {}, false},
        {"the criterion refuses", {0, 1, 0}, {0, -1, 0}, false, never, false},
    };
    for (const auto& c : cases) {
        GPolyhedron mesh = Shapes::FromArrays({{-2, 0, 0}, {2, 0, 0}, c.above, c.below, {5, 1, 0}, {-5, 1, 0}},
                                              {{0, 1, 2}, {1, 0, 3}, {2, 1, 4}, {0, 2, 5}});
        Triangle &t1 = *mesh.Triangles[0], &t2 = *mesh.Triangles[1];
        t2.SetAttribEdge(0, c.isMarked);
        // These two share vertex 1 but no edge.
        EXPECT_FALSE(EdgeCollapseFlipEdgeForReduce(t2, *mesh.Triangles[2], false, nullptr, {}, 0.0));
        EXPECT_EQ(EdgeCollapseFlipEdgeForReduce(t1, t2, false, nullptr, c.criterion, 0.0), c.flips) << c.name;
        EXPECT_EQ(Holds(&t1, mesh.Vertices[3]), c.flips);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    }
}

// A long ellipse, as a fan from one of its ends, with a triangle on each edge of its rim.
TEST(EdgeCollapse, FlipsSpreadIfAsked) {
    std::vector<GPointDouble> points;
    std::vector<Shapes::Corners> fan;
    for (unsigned i = 0; i < 20; ++i) {
        points.push_back({5 * std::cos(i * std::numbers::pi / 10), std::sin(i * std::numbers::pi / 10), 0});
        if (i >= 2) fan.push_back({0, i - 1, i});
    }
    for (unsigned i = 0; i < 20; ++i) {
        const GVector3 edge = points[(i + 1) % 20] - points[i];
        // The rim runs counterclockwise, so the edge crossed with z points outwards.
        points.push_back(points[i] + 0.5 * edge + Cross(edge, GVector3::ZDir));
        fan.push_back({i, 20 + i, (i + 1) % 20});
    }
    for (const bool recursively : {false, true}) {
        GPolyhedron mesh = Shapes::FromArrays(points, fan);
        const double area = mesh.GetSurface();
        EXPECT_TRUE(
            EdgeCollapseFlipEdgeForReduce(*mesh.Triangles[6], *mesh.Triangles[7], recursively, nullptr, {}, 0.0));
        // Vertex 0 starts with 18 triangles of the fan and two on the rim. One flip takes one
        // away, which leaves 19; spreading flips have to take at least nine.
        const auto left = std::ranges::count_if(mesh.Triangles, [&](auto* t) { return Holds(t, mesh.Vertices[0]); });
        EXPECT_TRUE(recursively ? left < 12 : left == 19) << left;
        EXPECT_NEAR(mesh.GetSurface(), area, 1e-9);
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation::GPolyEdgeCollapse
