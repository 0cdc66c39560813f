/*
 * Checks three operations on triangle meshes: putting points into a triangulation seen in a plane,
 * filling the hole inside a contour, and replacing an edge where another sheet may be in the way.
 * Each test builds a small mesh or contour whose right outcome can be worked out by hand, runs the
 * operation and compares its result code. The insertion tests then check the mesh itself, through
 * its invariants, its counts and its areas or orientations. Random points, flips and orders bring
 * up configurations that nobody would list, while the table of refusals pins down one code per
 * situation.
 */
#include <gtest/gtest.h>

#include <random>

#include "kyl/data/surface/edit/EdgeRemeshing_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/insertion/iS3_VoroAnalyser_internal.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/segment/VoxBaseVertex2D.h"
#include "kyl/testing/Edits.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using Math::Algebra::Point2D;
using Partition::Octree2D::VoxBaseVertex2D;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
namespace Shapes = Testing::Shapes;

// What AddPointVoro2D is expected to return. The enum is unscoped so that its values compare
// directly with the int results.
enum Code { Done = 0, NotFound = 1, TooFlat = 2, InZone = 3, Occupied = 4 };

// Two counterclockwise triangles that share the diagonal from corner 0 to corner 2.
GPolyhedron Square(double side) {
    return Shapes::FromArrays({{0, 0, 0}, {side, 0, 0}, {side, side, 0}, {0, side, 0}}, {{0, 1, 2}, {0, 2, 3}});
}

// The edges whose far corner lies in the circle of the triangle before them, seen in a frame.
int CountEdgesToFlip(const GPolyhedron& mesh, const Matrix3x3& frame = {}) {
    const auto flat = [&frame](const MeshVertex* v) {
        const GPointDouble p = frame * v->Position;
        return Point2D{p.x, p.y};
    };
    int count = 0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        const Point2D a = flat(t->Vertex[0]), b = flat(t->Vertex[1]), c = flat(t->Vertex[2]);
        // The sign of the circle test below depends on the order of the corners, so a triangle
        // that is flat or turned over in the frame would make the count meaningless.
        EXPECT_GT(Math::Utility::Predicates::Orient(a, b, c), 0);
        for (int k = 0; k < 3; ++k) {
            const Triangle* const n = t->Neighbor[k];
            // An inner edge is seen from both of its triangles; only the one with the lower index
            // counts it. Free edges have nothing to flip.
            if (!n || n->TableIndex < t->TableIndex) continue;
            // The neighbour runs through the shared edge the other way, so there the edge starts
            // at the end vertex of t's edge. The corner before that start is the one off the edge.
            const Point2D far = flat(n->Vertex[PreviousCorner(n->FindVertexIndex(t->Vertex[NextCorner(k)]))]);
            // Strictly inside: four corners on one circle are fine with either diagonal.
            if (Math::Utility::Predicates::PointInTriangleCircumCircle(a, b, c, far) > 0) ++count;
        }
    }
    return count;
}

TEST(PlanarInsertion, KeepsTheTriangulationDelaunay) {
    const GVector3 slanted(1.0, 2.0, 3.0);
    for (const GVector3* const direction : {static_cast<const GVector3*>(nullptr), &slanted}) {
        SCOPED_TRACE(direction ? "seen along a slanted direction" : "seen along z");
        Matrix3x3 frame;
        if (direction) frame.InitLandmarkZ(*direction);
        GPolyhedron mesh = Square(100.0);
        // The transpose serves as the inverse of the frame: it turns the square and the points
        // from the frame into space, and CountEdgesToFlip turns them back.
        mesh.TransformAllVertices(frame.Transpose());
        VoxBaseVertex2D quadtree(direction);
        Testing::Random random(5);
        // The margin keeps the points off the border of the square. The heights are far from flat,
        // but the height test is skipped and only the view along the direction counts.
        std::uniform_real_distribution<double> within(0.001, 99.999), height(-20.0, 20.0);
        for (int i = 0; i < 3000; ++i) {
            const GPointDouble p = frame.Transpose() * GPointDouble{within(random), within(random), height(random)};
            ASSERT_EQ(mesh.AddPointVoro2D(30, p, direction ? &frame : nullptr, 0, 1, 0.0, &quadtree, nullptr), Done);
            if (Testing::IsTimeToCheck(i, 300)) {
                ASSERT_EQ(mesh.GetBrokenInvariant(), "");
            }
        }
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        EXPECT_EQ(mesh.Vertices.size(), 3004u);
        // A point inside a triangle turns one into three, a point on an inner edge turns two into
        // four. Either way two are added to the first two.
        EXPECT_EQ(mesh.Triangles.size(), 2 * 3000u + 2);
        EXPECT_EQ(CountEdgesToFlip(mesh, frame), 0);
    }
}

// On a grid most points fall on edges, and many lie on a circle.
TEST(PlanarInsertion, TakesTheNodesOfAGridInAnyOrder) {
    constexpr int Side = 30;
    std::vector<GPointDouble> nodes;
    // Leaves out the four corners, which the square already has: 31 * 31 - 4 = 957 nodes.
    for (int x = 0; x <= Side; ++x)
        for (int y = 0; y <= Side; ++y)
            if ((x % Side) || (y % Side)) nodes.push_back({4e6 + x, double(y), 0.0});
    std::shuffle(nodes.begin(), nodes.end(), Testing::Random(3));
    GPolyhedron mesh = Square(Side);
    // Far from the origin the coordinates are large compared with the grid's step of 1, which
    // leaves much less precision for the orientation and circle tests. The nodes themselves are
    // still exact.
    mesh += GVector3(4e6, 0.0, 0.0);
    for (const GPointDouble& p : nodes) {
        ASSERT_EQ(mesh.AddPointVoro2D(30, p, nullptr, 0, 1, 0.0, nullptr, nullptr), Done);
        ASSERT_EQ(mesh.AddPointVoro2D(30, p, nullptr, 0, 1, 0.0, nullptr, nullptr), Occupied);
    }
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_EQ(mesh.Triangles.size(), 2u * Side * Side);
    // A triangle between grid nodes with no other node in it or on its edges has area 1/2, so 1800
    // of them make up the 30 by 30 square.
    for (const Triangle* const t : mesh.GetTriangles()) ASSERT_DOUBLE_EQ(t->GetArea(), 0.5);
}

// Flips spoil the triangulation between the insertions, so that regions reach around triangles that stay.
TEST(PlanarInsertion, CopesWithTriangulationsThatArentDelaunay) {
    const auto side = [](const MeshVertex* a, const MeshVertex* b, const MeshVertex* c) {
        const auto flat = [](const MeshVertex* v) { return Point2D{v->Position.x, v->Position.y}; };
        return Math::Utility::Predicates::Orient(flat(a), flat(b), flat(c));
    };
    GPolyhedron mesh = Square(100.0);
    Testing::Random random(9);
    std::uniform_real_distribution<double> within(0.001, 99.999);
    for (int i = 0; i < 2000; ++i) {
        for (int flips = 0; flips < 6; ++flips) {
            Triangle& t = *mesh.Triangles[random() % mesh.Triangles.size()];
            const int k = int(random() % 3);
            const Triangle* const n = t.Neighbor[k];
            if (!n) continue;
            const MeshVertex *const a = t.Vertex[k], *const b = t.Vertex[NextCorner(k)],
                                    *const c = t.Vertex[PreviousCorner(k)],
                                    *const d = n->Vertex[PreviousCorner(n->FindVertexIndex(b))];
            // The flip replaces the edge a-b by c-d, which leaves the triangles (a, d, c) and (d,
            // b, c). Both keep their orientation only if the four corners form a strictly convex
            // quadrilateral; otherwise the flip would fold the mesh.
            if (side(a, d, c) > 0 && side(d, b, c) > 0) mesh.FlipEdge(t, k);
        }
        if (i % 5 == 0) {  // marks keep the regions from growing
            Triangle* const t = mesh.Triangles[random() % mesh.Triangles.size()];
            if (Triangle* const n = t->Neighbor[1]) {
                // Both sides of the edge must carry the mark. Edge 1 runs from corner 1 to corner
                // 2 here, so in the neighbour it starts at this triangle's corner 2.
                t->SetAttribEdge(1, 1);
                n->SetAttribEdge(n->FindVertexIndex(t->Vertex[2]), 1);
            }
        }
        const GPointDouble p{within(random), within(random), 0.0};
        const int result = mesh.AddPointVoro2D(8, p, nullptr, 0, 1, 0.0, nullptr, nullptr);
        // A refusal is allowed on such a mesh, which is why no number of vertices is expected at
        // the end.
        ASSERT_TRUE(result == Done || result == TooFlat) << result;
        if (Testing::IsTimeToCheck(i, 100)) {
            ASSERT_EQ(mesh.GetBrokenInvariant(), "") << i;
        }
        if (i % 100 == 0) {
            ASSERT_EQ(mesh.CheckIntegrity(nullptr, 0xF, nullptr), 0) << i;
        }
    }
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    for (const Triangle* const t : mesh.GetTriangles()) ASSERT_GT(side(t->Vertex[0], t->Vertex[1], t->Vertex[2]), 0);
    // With all triangles facing up, a total of 100 * 100 shows that none overlap and no gap is
    // left.
    EXPECT_NEAR(mesh.GetSurface(), 1e4, 1e-6);
}

TEST(PlanarInsertion, TellsWhyAPointIsRefused) {
    struct Case {
        const char* name;
        GPointDouble point;
        double tolerance;
        int skipHeightTest, result;
    };
    // Of four squares by four, the triangle at the origin is a zone, and a pair in the middle is internal.
    const Case cases[] = {
        {"inside a triangle", {0.3, 1.2, 0.0}, 0.0, 0, Done},
        {"on a free edge", {1.5, 0.0, 0.0}, 0.0, 0, Done},
        {"on the border of the internal region", {2.5, 2.0, 0.0}, 0.0, 0, Done},
        {"outside", {5.0, 1.0, 0.0}, 0.0, 0, NotFound},
        {"near the plane", {0.3, 1.2, 0.1}, 0.2, 0, TooFlat},
        {"near the plane, which doesn't matter", {0.3, 1.2, 0.1}, 0.2, 1, Done},
        {"high enough", {0.3, 1.2, 0.3}, 0.2, 0, Done},
        {"in the zone", {0.7, 0.1, 0.0}, 0.0, 0, InZone},
        {"over a vertex", {1.0, 2.0, 0.5}, 0.0, 0, Occupied},
        {"in the internal region", {2.7, 2.2, 0.0}, 0.0, 0, Occupied},
        {"between internal triangles", {2.5, 2.5, 0.0}, 0.0, 0, Occupied},
        {"on a marked edge", {1.5, 3.5, 0.0}, 0.0, 0, Occupied},
        {"on a free edge of an internal triangle", {4.0, 3.5, 0.0}, 0.0, 0, Occupied},
    };
    // The index of the first of a square's two triangles, the one below the diagonal; the other
    // follows it. Square (2, 2) has 20 and 21, square (1, 3) starts at 26.
    const auto square = [](int x, int y) { return std::size_t(2 * (4 * y + x)); };
    for (const Case& c : cases) {
        // The answer must not depend on how the triangle is found, so each case runs on a fresh
        // mesh both ways.
        for (const bool hasOctree : {false, true}) {
            SCOPED_TRACE(std::string(c.name) + (hasOctree ? ", with an octree" : ""));
            GPolyhedron mesh = Shapes::Sheet(4, 4);
            mesh.Triangles[0]->Flags |= Triangle::ZoneFlag;
            for (const std::size_t i : {square(2, 2), square(2, 2) + 1, square(3, 3)})
                mesh.Triangles[i]->Flags |= Triangle::InternalFlag;
            Triangle* const marked = mesh.Triangles[square(1, 3)];
            // Edge 2 of the lower triangle is the square's diagonal, and edge 0 of the upper one
            // is the same edge. The point (1.5, 3.5) is its middle.
            marked->SetAttribEdge(2, 1);
            marked->Neighbor[2]->SetAttribEdge(0, 1);
            if (hasOctree) mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
            const std::uint32_t triangles = mesh.Triangles.size(), vertices = mesh.Vertices.size();

            EXPECT_EQ(mesh.AddPointVoro2D(6, c.point, nullptr, 0, c.skipHeightTest, c.tolerance, nullptr, nullptr),
                      c.result);
            EXPECT_EQ(mesh.GetBrokenInvariant(), "");
            EXPECT_EQ(mesh.Vertices.size(), vertices + (c.result == Done));
            // Only whether the number changes is compared, since a point on a free edge adds one
            // triangle and a point inside adds two.
            EXPECT_EQ(mesh.Triangles.size() == triangles, c.result != Done);
        }
    }
}

// A hole in the shape of an L, which only some of the possible triangles stay in.
TEST(ContourHole, IsFilledFromTheSideThatItWasScannedFrom) {
    std::vector<MeshVertex> corners;
    for (const GPointDouble& p : {GPointDouble(0, 0, 0), GPointDouble(4, 0, 0), GPointDouble(4, 1, 0),
                                  GPointDouble(1, 1, 0), GPointDouble(1, 4, 0), GPointDouble(0, 4, 0)})
        corners.emplace_back(p);
    // Pointers are taken only once all corners are in the vector, because its growth would move
    // them.
    std::vector<MeshVertex*> contour;
    for (MeshVertex& v : corners) contour.push_back(&v);

    const GVector3 up(0, 0, 1), down(0, 0, -1);
    for (const GVector3* const normal : {static_cast<const GVector3*>(nullptr), &up}) {
        std::vector<std::array<MeshVertex*, 3>> triangles;
        ASSERT_EQ(GPolyhedron2::FillContourHole(contour, normal, triangles), 0);
        // A contour of n corners without inner vertices takes n - 2 triangles.
        ASSERT_EQ(triangles.size(), 4u);
        double area = 0.0;
        for (const auto& [a, b, c] : triangles)
            area += Cross(b->Position - a->Position, c->Position - a->Position).z / 2.0;
        // The foot of the L is 4 * 1 and the rest of its upright 1 * 3. The areas carry a sign, so
        // a triangle that faces down would be subtracted.
        EXPECT_DOUBLE_EQ(area, 7.0);
    }
    std::vector<std::array<MeshVertex*, 3>> triangles;
    // The contour runs counterclockwise seen from above, so it can't be filled facing down.
    EXPECT_EQ(GPolyhedron2::FillContourHole(contour, &down, triangles), 1);

    GVector3 side = up;
    // With scanning directions at none, one or two corners the given normal stays as it was. The
    // third corner is set at the end of the last round, and the call after the loop turns the
    // normal over.
    for (int i = 0; i < 3; ++i) {
        GPolyhedron2::ContourHoleNormal(contour, side);
        EXPECT_EQ(side, up) << i << " vertices tell";
        corners[i].ScanningDirectionSet(GVector3(corners[i].Position * 0.1) + down);
    }
    GPolyhedron2::ContourHoleNormal(contour, side);
    EXPECT_LT(side.z, 0.0);
    // The same call succeeded before the corners had scanning directions.
    EXPECT_EQ(GPolyhedron2::FillContourHole(contour, &up, triangles), 1);
}

// A roof whose ridge would sink into a valley: onto another sheet, unless that lies deeper.
TEST(RemeshBehind, KeepsClearOfOtherSheets) {
    // The ridge lies at height 0, and the edge that would replace it joins the two eaves at -0.3.
    // A tip at -0.15 would stick through the new valley, one at -0.5 stays below it.
    for (const double top : {-0.15, -0.5}) {
        SCOPED_TRACE(top);
        // Each slope is 0.5 high over a ridge of length 2, so the angles that face the ridge are
        // about 127 degrees each. Together they exceed 180, so that with the slopes laid flat the
        // ridge fails the Delaunay test.
        GPolyhedron mesh = Shapes::Together(
            Shapes::FromArrays({{-1, 0, 0}, {1, 0, 0}, {0, -0.4, -0.3}, {0, 0.4, -0.3}}, {{1, 0, 2}, {0, 1, 3}}),
            Shapes::FromArrays({{-0.1, 0, -1}, {0.1, 0, -1}, {0, 0, top}}, {{0, 1, 2}}));
        Details::CrossingSearch crossings(mesh);
        const bool isClear = top < -0.3;
        EXPECT_EQ(RemeshBehind(mesh.Triangles[0], 0, nullptr, {.Crossings = &crossings}), isClear);
        // The search keeps the triangle whose edge was refused, and has no entry for it when the
        // edge was replaced.
        EXPECT_EQ(crossings.Has(mesh.Triangles[0]), !isClear);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
