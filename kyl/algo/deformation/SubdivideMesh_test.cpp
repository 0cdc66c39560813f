/*
 * Runs SubdivideMesh::Compute on made shapes and checks what comes out by measures that don't
 * depend on where the cuts fall, such as the longest edge, area, volume, the angle between
 * neighbours and the distance from the former surface. Most tests build a mesh, pass it through
 * the helper Subdivide and then look at that same mesh, as the work is done in place. So whatever
 * is needed of the former shape has to be taken before the call: a copy of the GPolyhedron, a
 * Clone, a HarmJudge or a count.
 */
#include "kyl/algo/deformation/SubdivideMesh.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Deformation {
namespace {

using Data::Surface::GPolyhedron;
using enum SubdivideMesh::ExitCode;
namespace Shapes = Testing::Shapes;

// The mesh comes by value, yet the caller sees the result: copies of the handle share one surface,
// even if the caller's is const. A test that still needs the old surface must copy it first.
SubdivideMesh::ExitCode Subdivide(Mesh mesh, const SubdivideMesh::Input& input) {
    SubdivideMesh::InOut inOut{&mesh};
    return SubdivideMesh::Compute(input, inOut);
}

TEST(SubdivideMesh, RefusesUnfitInput) {
    Mesh cube = Shapes::Cube();
    // The mesh is empty here as well, so this also fixes the order: the size is looked at before
    // the mesh. NAN is refused because the check asks for "above 0", which no comparison with NAN
    // fulfils.
    EXPECT_EQ(Subdivide({}, {NAN}), InvalidSizeMax);
    EXPECT_EQ(Subdivide({}, {1.0}), EmptyMesh);
    const Multiline endless{{0, 0, 0}, {INFINITY, 0, 0}};
    EXPECT_EQ(Subdivide(cube, {.SizeMax = 0.1, .BorderTable = {endless}}), BorderConstraintsFailed);
    // The failure comes after the work has begun, but before caps are removed or edges split, so
    // the cube must still have its 12 triangles.
    EXPECT_EQ(cube.GetTriangleCount(), 12u);
    cube.UnselectAllTriangles();
    EXPECT_EQ(Subdivide(cube, {0.1}), NoSelectedTriangle);
}

TEST(SubdivideMesh, LeavesNoLongEdgeAndKeepsCreases) {
    for (const auto& [name, original] : Shapes::AllMeshes()) {
        for (const double angle : {0.001, 0.5, std::numbers::pi}) {
            SCOPED_TRACE(name + ", creases from " + std::to_string(angle));
            Mesh mesh{Data::Surface::GPolyhedron(original)};
            mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
            // Less than half of the average edge, so that an edge of average length needs two
            // rounds of halving: 1 to 0.5 to 0.25, in units of that average.
            const double size = 0.45 * original.AverageEdgeLength(true);
            // Free edges must be split too, or an open shape would keep long edges on its border
            // and fail the length check below.
            EXPECT_EQ(Subdivide(mesh, {size, true, {angle}}), Success);
            EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
            // Subdivide drops the tree for its edits; Run has to notice beforehand that there was
            // one and make it again.
            EXPECT_TRUE(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
            EXPECT_EQ(mesh.IsClosed(), original.IsClosed() != 0);
            for (const Triangle* const t : mesh.GetTriangles()) {
                ASSERT_LE(t->LongestEdge(), size * (1 + 1e-12));
                // Exactly this one flag: the marks for short triangles and for creases share the
                // same byte and have to be cleared at the end.
                ASSERT_EQ(t->Flags, Triangle::SelectedFlag);
            }
            for (const MeshVertex* const v : mesh.GetVertices()) ASSERT_EQ(v->Scratch, nullptr);
            // At 0.001 nearly every bend is a crease, since normals count as different once their
            // product is below 1 - 5e-7. Cuts then stay within flat parts and the area can't
            // change. With the larger angles they may cross bends, so it isn't compared.
            if (angle < 0.01) {
                EXPECT_NEAR(mesh.ComputeSurface(), original.GetSurface(), 1e-6 * original.GetSurface());
            }
        }
    }
}

TEST(SubdivideMesh, CoarseBodiesKeepTheirShape) {
    for (const GPolyhedron& original :
         {Shapes::Cylinder(1.0, 2.0, 12, 1), Shapes::Sphere(1), Shapes::Torus(1, 0.3, 12, 6)})
        for (const double size : {0.5, 0.05}) {
            // The limit angle is left at pi, so no crease is marked, and nothing is projected
            // back. The shape has to hold by the choice of cuts alone, to within 0.1 for the
            // coarse size and 0.01 for the fine one.
            Mesh mesh{GPolyhedron(original)};
            EXPECT_EQ(Subdivide(mesh, {size}), Success);
            EXPECT_LT(Testing::DistanceBetween(mesh, original), 0.2 * size);
        }
}

// Seen from the side, three vertices of a round rim nearly lie on a line: the wall may have no triangle there.
TEST(SubdivideMesh, FoldsNoTriangleOntoTheTopOfACone) {
    const Mesh mesh{Shapes::Mapped(Shapes::Cylinder(1.0, 8.0, 48, 1), [](const GPointDouble& p) {
        const double widening = 1.0 + 0.0125 * p.z;
        return GPointDouble(widening * p.x, widening * p.y, p.z);
    })};
    // An angle of 1 lies between the two kinds of bend: neighbouring sides of the wall differ by
    // 360 / 48 = 7.5 degrees, about 0.13, and stay open to cuts across them, while the rims turn
    // by about a right angle and become creases.
    EXPECT_EQ(Subdivide(mesh, {.SizeMax = 0.4, .LimitAngle = {1.0}}), Success);
    EXPECT_LT(mesh.GetTriangleCount(), 2500u);  // three times as many, if the wall is to stay as it was
    // Below -0.5 the normals would be more than 120 degrees apart, as with a triangle folded back
    // onto its neighbour. Neighbours are used without a test for null, so the shape must be
    // closed.
    for (const Triangle* const t : mesh.GetTriangles())
        for (const Triangle* const n : t->Neighbor) EXPECT_GT(Dot(t->GetNormal(1), n->GetNormal(1)), -0.5);
}

// Where slivers turn away beside each other, a split can cross what lies around it.
TEST(SubdivideMesh, TheLongStripsOfARoundedEdgeDoNotComeToCross) {
    const std::vector<GPointDouble> points{{0, 0, 13},
                                           {0, -76, 6},
                                           {0, 178, 6},
                                           {0, 178, 13},
                                           {-34, 154, 13},
                                           {-39, 152, 0},
                                           {-37.5, 153, 0},
                                           {-6.5, 0, 0},
                                           {-37, 154, 0},
                                           {-6.35, 178, 0},
                                           {-71, 0, 0},
                                           {0, -76, 5},
                                           {-0.2, 177.8, 4.7},
                                           {-0.9, -76, 3},
                                           {-1, 177.8, 3},
                                           {-1.85, -76, 1.85},
                                           {-2, 177.85, 2},
                                           {-3.175, -76.17, 0.85},
                                           {-3.18, 177.83, 0.85},
                                           {-4.7, -76.17, 0.2},
                                           {-4.7, 177.83, 0.216}};
    const std::vector<Shapes::Corners> triangles{{0, 1, 2},    {0, 2, 3},    {4, 0, 3},    {5, 6, 7},    {7, 6, 8},
                                                 {7, 8, 9},    {7, 10, 5},   {2, 1, 11},   {2, 11, 12},  {12, 11, 13},
                                                 {12, 13, 14}, {14, 13, 15}, {14, 15, 16}, {16, 15, 17}, {16, 17, 18},
                                                 {18, 17, 19}, {18, 19, 20}, {20, 19, 7},  {20, 7, 9}};
    Mesh mesh = Shapes::FromArrays(points, triangles);
    const Data::Surface::Details::HarmJudge judge(mesh.Convert(), 1.0);
    // The strips are 254 long, from y = -76 to 178, and some are less than 2 wide. Five halvings
    // bring 254 to 7.9, below 10, so many cuts fall side by side across narrow strips.
    EXPECT_EQ(Subdivide(mesh, {.SizeMax = 10.0, .PreserveGeometry = true}), Success);
    EXPECT_TRUE(judge.FindTwisted(mesh.Convert()).empty());
}

// Gives 0 for a mesh without triangles.
double LongestEdge(const Mesh& mesh) {
    double longest = 0.0;
    for (const Triangle* const t : mesh.GetTriangles()) longest = std::max(longest, t->LongestEdge());
    return longest;
}

TEST(SubdivideMesh, FlatTrianglesDoNotMultiply) {
    // Points 0 and 1 are the ends of the long edge, 3 and 4 the tips on either side. The third
    // point decides the case: on that edge it makes triangle 0 1 2 a cap, and upon point 0 a
    // needle. Point 5 is a second one on the edge, for the cases with two caps.
    const auto kite = [](const GPointDouble& third, const std::vector<Shapes::Corners>& triangles) {
        return Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, third, {2, 3, 0}, {2, -3, 0}, {3, 0, 0}}, triangles);
    };
    const std::vector<Shapes::Corners> around = {{0, 1, 2}, {0, 2, 3}, {2, 1, 3}, {1, 0, 4}};
    const struct {
        const char* name;
        GPolyhedron mesh;
        std::size_t flatLeft;
    } cases[] = {
        {"a cap", kite({1.3, 0, 0}, around), 0},
        {"nearly a cap", kite({1.3, 1e-4, 0}, around), 0},
        {"a cap on the border", kite({1.3, 0, 0}, {{0, 1, 2}, {0, 2, 3}, {2, 1, 3}}), 0},
        {"a cap on a cap", kite({1.3, 0, 0}, {{2, 1, 5}, {0, 1, 2}, {0, 2, 3}, {2, 5, 3}, {5, 1, 3}, {1, 0, 4}}), 0},
        {"back to back", kite({1.3, 0, 0}, {{0, 1, 2}, {0, 2, 3}, {2, 1, 3}, {1, 0, 5}, {5, 0, 4}, {1, 5, 4}}), 0},
        {"a needle", kite({0, 0, 0}, {{0, 1, 2}, {2, 1, 3}, {1, 0, 4}}), 1},
    };
    for (const auto& [name, original, flatLeft] : cases) {
        SCOPED_TRACE(name);
        const Mesh mesh{GPolyhedron(original)};
        // The kite is open, and its outer edges are about 3.6 long. They must be split as well for
        // the limit of 0.4 to hold.
        EXPECT_EQ(Subdivide(mesh, {0.4, true, {0.35}}), Success);
        Testing::ExpectSound(mesh);
        EXPECT_EQ(Testing::CountFlatTriangles(mesh), flatLeft);
        EXPECT_LE(LongestEdge(mesh), 0.4);
        // The whole kite has an area of 12, which takes about 170 equilateral triangles of side
        // 0.4. The limit leaves room for worse shapes, but not for flat triangles that breed.
        EXPECT_LT(mesh.GetTriangleCount(), 800u);
        // All points lie in the plane z = 0, so the area stays the same unless triangles overlap
        // or leave a gap.
        EXPECT_NEAR(mesh.ComputeSurface(), original.GetSurface(), 1e-9);
    }
}

TEST(SubdivideMesh, AThinWallStaysWhole) {
    for (const bool preserves : {false, true}) {
        const Mesh box = Shapes::Box({1.0, 1.0, 0.1});
        // At a limit of pi with all selected, MarkCreases isn't called. The volume below therefore
        // shows that the edges of the box hold without it, whether or not the former surface is
        // the target.
        EXPECT_EQ(Subdivide(box, {.SizeMax = 0.08, .PreserveGeometry = preserves}), Success);
        Testing::ExpectSolid(box);
        EXPECT_EQ(Testing::CountFlatTriangles(box), 0u);
        EXPECT_LE(LongestEdge(box), 0.08);
        EXPECT_NEAR(box.ComputeVolume(), 0.1, 1e-9);
    }
}

// An edge marked in both of its triangles counts twice. That does no harm where sums before and
// after are compared, and it shows if one side loses its mark.
double LengthOfMarks(const Mesh& mesh) {
    double length = 0.0;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k)
            if (t->GetAttribEdge(k)) length += (t->Corner(Data::Primitive::NextCorner(k)) - t->Corner(k)).Length();
    return length;
}

TEST(SubdivideMesh, TheSidesOfACurvedWallDoNotComeToCross) {
    // Stretching z by 200 turns the thin tube into a wall at most 0.2 thick and up to 40 high.
    // Each of the 60 sections spans 2 * 30 * sin(3 degrees) = 3.14, more than 2.5, so the cuts
    // must go into the curve.
    Mesh ring(Shapes::Mapped(Shapes::Torus(30.0, 0.1, 60, 4),
                             [](const GPointDouble& p) { return GPointDouble(p.x, p.y, 200.0 * p.z); }));
    // Marks one cross-section by hand. With the limit at pi and all selected, these marks are kept
    // as the creases.
    for (Triangle* const t : ring.GetTriangles())
        for (int k = 0; k < 3; ++k)
            if (t->Corner(k).y == 0.0 && t->Corner(Data::Primitive::NextCorner(k)).y == 0.0) t->SetAttribEdge(k, 1);
    const double marked = LengthOfMarks(ring);
    const Data::Surface::Details::HarmJudge judge(ring.Convert(), 10.0);
    EXPECT_EQ(Subdivide(ring, {.SizeMax = 2.5, .PreserveGeometry = true}), Success);
    Testing::ExpectSolid(ring, 0);
    EXPECT_LE(LongestEdge(ring), 2.5);
    EXPECT_TRUE(judge.FindTwisted(ring.Convert()).empty());
    // Guards the next check: had the exact comparison with 0 found no edges, 0 would equal 0 and
    // prove nothing.
    EXPECT_GT(marked, 100.0);
    EXPECT_NEAR(LengthOfMarks(ring), marked, 1e-9 * marked);
}

TEST(SubdivideMesh, HardInput) {
    for (const auto& [name, original] : Testing::HardInput::Meshes()) {
        if (original.IsEmpty()) continue;
        SCOPED_TRACE(name);
        const Mesh mesh = original.Clone();
        const double size = original.ComputeMaxDimension() / 7.0;
        EXPECT_EQ(Subdivide(mesh, {size, true, {0.35}}), Success);
        Testing::ExpectSound(mesh, Testing::CountDoubledEdges(original));
        EXPECT_LE(LongestEdge(mesh), size * (1 + 1e-12));
        // Looser than elsewhere, as mending bad triangles may change the area a little.
        EXPECT_NEAR(mesh.ComputeSurface(), original.ComputeSurface(), 0.01 * original.ComputeSurface());
    }
}

TEST(SubdivideMesh, KeepsAwayFromBorders) {
    Mesh mesh = Shapes::Sheet(6, 4);
    for (Triangle* const t : mesh.GetTriangles())
        if (t->Corner(0).x + t->Corner(1).x + t->Corner(2).x > 12) t->Flags = 0;
    const unsigned before = mesh.GetVertexCount();
    EXPECT_EQ(Subdivide(mesh, {0.3, false, {1.0}, nullptr, {{{0, 2, 0}, {4, 2, 0}}}}), Success);
    EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
    EXPECT_EQ(mesh.GetTriangleCount() - mesh.CountSelectedTriangles(), 16u);
    EXPECT_GT(mesh.GetVertexCount(), before + 100);
    // Starts behind the former vertices, which may lie on the borders; this relies on new ones
    // being added at the end.
    for (unsigned i = before; i < mesh.GetVertexCount(); ++i) {
        const auto& p = mesh.GetVertex(i).Position;
        // Distances to the four sides of the selected square and to the extra border at y = 2;
        // 0.15 is half the size.
        EXPECT_GE(std::min({p.x, 4 - p.x, p.y, 4 - p.y, std::abs(p.y - 2)}), 0.15 - 1e-12);
    }
}

TEST(SubdivideMesh, PutsNewVerticesOntoTheFormerSurface) {
    Mesh torus = Shapes::Torus();
    torus.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const auto farthest = [&torus](bool preserves) {
        const Mesh mesh = torus.Clone();
        EXPECT_EQ(Subdivide(mesh, {.SizeMax = 0.2, .LimitAngle = {0.7}, .PreserveGeometry = preserves}), Success);
        double distance = 0.0;
        for (const MeshVertex* const v : mesh.GetVertices()) {
            const auto foot = Projection::ProjectPointOnMesh::Compute({torus, v->Position}).Output.ProjectedPoint;
            distance = std::max(distance, (foot - v->Position).Length());
        }
        return distance;
    };
    // Without the target some vertex must leave the torus, or the second check would pass even if
    // the option did nothing.
    EXPECT_GT(farthest(false), 1e-3);
    EXPECT_LT(farthest(true), 1e-9);
}

TEST(SubdivideMesh, KeepsTheTextureInItsPlaceAndAStopChangesNothing) {
    const Testing::HandledExceptions handled;
    for (const double stop : {0.5, 2.0}) {
        SCOPED_TRACE(stop);
        Mesh mesh = Shapes::Sheet(12, 12, [](double x, double y) { return 0.1 * std::sin(x) * std::cos(y); });
        Testing::DrapeTexture(mesh);
        Testing::StoppingGauge gauge(stop);
        SubdivideMesh::InOut inOut{&mesh};
        const auto code = SubdivideMesh::Compute({.SizeMax = 0.7, .SplitFree = true, .Thermo = &gauge}, inOut);
        // The gauge is to stop the run at 0.5, while 2.0 is never reached. A stopped run must
        // leave the 12 * 12 * 2 = 288 triangles; a full one has to split, as the sides of the
        // cells are longer than 0.7.
        EXPECT_EQ(code == SubdivideMesh::ExitCode::Success, stop > 1.0);
        EXPECT_EQ(mesh.GetTriangleCount() == 288, stop < 1.0);
        EXPECT_LT(Testing::FarthestTextureShift(mesh), 0.01);
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation
