/*
 * Runs the contact test on pairs of triangles whose result can be worked out by hand, and on whole
 * meshes in which no two triangles may be reported. PairWith builds a pair and Tested takes it
 * through MakeCandidate and TestCandidate; tests with another tolerance or a whole mesh call these
 * two themselves. A record points into its mesh, so the mesh has to outlive any use of First and
 * Second.
 */
#include <gtest/gtest.h>

#include "kyl/algo/meshhealing/TriangleContact.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details::SelfIntersection {
namespace {

using namespace Testing;
using Search = ComputeIntersectionTriTriType;
constexpr double Tol = 1e-6;
constexpr std::uint32_t NotReported = ~0u;

// The triangle (0, 0), (6, 0), (0, 6) on the points 0 to 2, and another one on these and the points given.
GPolyhedron PairWith(std::vector<GPointDouble> points, const Shapes::Corners& second = {3, 4, 5}) {
    // The fixed corners go in front, so the given points start at index 3. The default {3, 4, 5}
    // needs three of them; {1, 0, 3} needs one and shares the edge between 0 and 1, run the other
    // way.
    points.insert(points.begin(), {{0, 0, 0}, {6, 0, 0}, {0, 6, 0}});
    return Shapes::FromArrays(points, {{0, 1, 2}, second});
}

PotentialIntersection Tested(const GPolyhedron& pair, Search type = Search::All) {
    // The higher index goes in first, against the order that the record keeps, so MakeCandidate
    // has to swap the two.
    PotentialIntersection record = MakeCandidate(*pair.Triangles[1], *pair.Triangles[0], Tol);
    // A refused record may still hold its type from before the test, and Unrelated is 0, so a
    // value that no type has marks the refusal.
    if (!TestCandidate(type, record, Tol)) record.Type = NotReported, record.Points.clear();
    return record;
}

TEST(TriangleContact, TypesAndPlaces) {
    // In the plane z = 0, "pierces" leaves the piece from (1, 1) to (2, 1), wholly inside the
    // fixed triangle, so both ends lie on edges of the second. "like chain links" reaches along y
    // = 1 from x = 1 to about 6.3, but the fixed triangle ends at x = 5, so each triangle supplies
    // one end.
    const struct {
        const char* name;
        std::vector<GPointDouble> points;
        std::uint32_t type;
        std::size_t count;
        Shapes::Corners second = {3, 4, 5};
    } cases[] = {
        {"apart", {{1, 1, 1}, {2, 1, 1}, {1, 2, 3}}, NotReported, 0},
        {"pierces", {{1, 1, -1}, {1, 1, 1}, {3, 1, 1}}, ContactType::OtherSegment, 2},
        {"like chain links", {{1, 1, -1}, {1, 1, 1}, {9, 1, 0.5}}, ContactType::OtherSegment, 2},
        {"stands on a corner", {{1, 1, 0}, {1, 1, 1}, {3, 1, 1}}, ContactType::PointInFace, 1},
        {"corner on an edge", {{1, 0, 0}, {1, 1, 1}, {3, 1, 1}}, ContactType::PointOnEdge, 1},
        {"stands on an edge", {{1, 1, 0}, {2, 1, 0}, {3, 1, 1}}, ContactType::SegmentAcrossFaces, 2},
        {"from edge to edge", {{1, 0, 0}, {0, 1, 0}, {3, 1, 1}}, ContactType::SegmentAcrossFaces, 2},
        {"within an edge", {{1, 0, 0}, {2, 0, 0}, {3, 1, 1}}, ContactType::SegmentAlongEdge, 2},
        {"edges overlap", {{1, 0, 0}, {8, 0, 0}, {3, 1, 1}}, ContactType::SegmentAlongEdge, 2},
        {"edges cross", {{1, 0, -1}, {1, 0, 1}, {1, 9, 0}}, ContactType::OtherSegment, 2},
        {"neighbour at an angle", {{1, 1, 1}}, NotReported, 0, {1, 0, 3}},
        {"flat neighbour", {{1, -1, 0}}, NotReported, 0, {1, 0, 3}},
        {"folded neighbour", {{1, 1, 0}}, ContactType::Contained, 3, {1, 0, 3}},
        {"the same", {}, ContactType::SameVertices, 3, {0, 1, 2}},
        {"pinched", {{1, 1, 1}, {2, 1, 1}}, ContactType::SharedVertex, 1, {0, 3, 4}},
        {"cuts from a vertex", {{1, 1, 1}, {1, 1, -1}}, ContactType::OtherSegment, 2, {0, 3, 4}},
        {"flat at a vertex", {{-1, -2, 0}, {-2, -1, 0}}, NotReported, 0, {0, 3, 4}},
        {"overlaps from a vertex", {{9, 1, 0}, {1, 9, 0}}, ContactType::Polygon3, 3, {0, 3, 4}},
        {"inside", {{1, 1, 0}, {2, 1, 0}, {1, 2, 0}}, ContactType::Contained, 3},
        {"parallel", {{1, 1, 1e-5}, {2, 1, 1e-5}, {1, 2, 1e-5}}, NotReported, 0},
        {"inside, within the tolerance", {{1, 1, 5e-7}, {2, 1, 5e-7}, {1, 2, 5e-7}}, ContactType::Contained, 3},
        {"a corner just beyond an edge", {{1, -0.01, 1e-7}, {2, 2, 1e-7}, {1, 2, 1e-7}}, ContactType::Polygon4, 4},
        {"crosses, hardly tilted", {{1, 1, -1e-4}, {3, 1, 1e-4}, {1, 2, -1e-4}}, ContactType::OtherSegment, 2},
        {"star", {{4, 4, 0}, {-2, 4, 0}, {4, -2, 0}}, ContactType::Polygon6, 6},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const GPolyhedron pair = PairWith(c.points, c.second);
        const PotentialIntersection record = Tested(pair);
        EXPECT_EQ(record.Type, c.type);
        EXPECT_EQ(record.Points.size(), c.count);
        for (const ContactPoint& p : record.Points)
            for (const auto& [t, code] :
                 {std::pair(record.First, p.LocationOnFirst), std::pair(record.Second, p.LocationOnSecond)}) {
                const int v = ContactLocation::VertexOf(code), e = ContactLocation::EdgeOf(code);
                EXPECT_TRUE(v < 0 || (t->Corner(v) - p.Point).Length() < Tol);
                // This length is that of the edge times the distance from its line. On an edge of
                // length 6 the point may thus be off by less than 1.7e-7.
                EXPECT_TRUE(e < 0 || Cross(t->Corner(e) - p.Point, t->Corner((e + 1) % 3) - p.Point).Length() < Tol);
            }
    }
}

TEST(TriangleContact, CornersOfAnOverlapComeInTurn) {
    const auto points = Tested(PairWith({{4, 4, 0}, {-2, 4, 0}, {4, -2, 0}})).Points;
    // Adds up a fan from point 0 as vectors, so corners out of turn would cancel part of the area.
    // The fixed triangle has 18 and loses a corner of 2 at each vertex, which leaves 12.
    GVector3 area;
    for (std::size_t i = 2; i < points.size(); ++i)
        area += 0.5 * Cross(points[i - 1].Point - points[0].Point, points[i].Point - points[0].Point);
    EXPECT_NEAR(area.Length(), 12.0, 1e-12);
}

TEST(TriangleContact, ThinOverlapsAreFoundInAnyUnit) {
    // The overlap lies between y = 8e-3 and 8.2e-3, which is 200 tolerances. Lengths and tolerance
    // grow together, so four corners are due in both units.
    for (const double unit : {1.0, 1e4}) {
        std::vector<GPointDouble> points{{0, 11e-3, 0},  {1, 8e-3, 0},   {0, 8e-3, 0},
                                         {0, 8.2e-3, 0}, {1, 8.2e-3, 0}, {1, 6e-3, 0}};
        for (GPointDouble& p : points) p = GPointDouble() + unit * (p - GPointDouble());
        const GPolyhedron pair = Shapes::FromArrays(points, {{0, 1, 2}, {3, 4, 5}});
        PotentialIntersection record = MakeCandidate(*pair.Triangles[0], *pair.Triangles[1], 1e-6 * unit);
        EXPECT_TRUE(TestCandidate(Search::All, record, 1e-6 * unit));
        EXPECT_EQ(record.Points.size(), 4u) << unit;
    }
}

TEST(TriangleContact, OnlyWhatIsAskedFor) {
    const GPolyhedron crossing = PairWith({{1, 1, -1}, {1, 1, 1}, {3, 1, 1}});
    // The order of its last two points turns the second triangle of the opposed pair to face -z,
    // while the fixed one faces +z.
    const GPolyhedron same = PairWith({}, {0, 1, 2}), opposed = PairWith({{1, 1, 0}, {1, 2, 0}, {2, 1, 0}});
    for (const Search type : {Search::Crossing, Search::CoplanarSameOrientation, Search::CoplanarOppositeOrientation}) {
        EXPECT_EQ(Tested(crossing, type).Type != NotReported, type == Search::Crossing);
        EXPECT_EQ(Tested(same, type).Type != NotReported, type == Search::CoplanarSameOrientation);
        EXPECT_EQ(Tested(opposed, type).Type != NotReported, type == Search::CoplanarOppositeOrientation);
    }
}

// Links lead through it, whichever of two triangles they start from.
TEST(TriangleContact, NoneInATipWithATriangleTurnedOver) {
    const std::vector<GPointDouble> points{{0, 0, 4}, {3, 0, 0}, {1, 3, 0}, {-3, 2, 0}, {-2, -2, 0}, {1, -3, 0}};
    // Sound neighbours run their common edge in opposite directions, as 2 to 0 and 0 to 2. The
    // third triangle breaks this: it runs 3 to 0, just as the second does.
    const std::vector<unsigned> corners{0, 1, 2, 0, 2, 3, 0, 4, 3, 0, 4, 5, 0, 5, 1};
    const Mesh tip = Reconstruction::CreateMesh::Compute({points, corners}).Output;
    for (const Triangle* const a : tip.GetTriangles())
        for (const Triangle* const b : tip.GetTriangles()) {
            PotentialIntersection pair = MakeCandidate(*a, *b, Tol);
            // Each pair comes up in both orders. Only a triangle paired with itself, which shares
            // all its vertices, is to be reported.
            EXPECT_EQ(TestCandidate(Search::All, pair, Tol), a == b) << a->TableIndex << b->TableIndex;
        }
}

TEST(TriangleContact, SoundMeshesHaveNone) {
    for (const GPolyhedron& mesh : {Shapes::Sphere(1), Shapes::GriddedCube(2), Shapes::Sheet(3, 3)})
        for (std::uint32_t i = 0; i < mesh.Triangles.size(); ++i)
            for (std::uint32_t j = 0; j < i; ++j) {
                // As j stays below i, each pair is tested once and none with itself. Neighbours
                // are among them, and their common edge or vertex must not count.
                PotentialIntersection record = MakeCandidate(*mesh.Triangles[i], *mesh.Triangles[j], Tol);
                EXPECT_FALSE(TestCandidate(Search::All, record, Tol)) << i << " " << j;
            }
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details::SelfIntersection
