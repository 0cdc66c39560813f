/*
 * Checks how open borders in triangle meshes get closed: by a planar method, by a spatial one, by
 * the two combined, and along borders given as polylines. A case builds a small mesh with a known
 * gap, takes the border as a MeshHole or a Multiline, runs Compute, and compares exit code, area,
 * triangle or vertex count and soundness with values worked out by hand. Compute changes the mesh
 * and the hole it is handed, so cases that must not influence each other build their own pair. A
 * MeshHole refers to vertices and triangles of its mesh, so the mesh has to be complete before the
 * hole is taken and has to outlive it. The helpers at the top supply the shapes that recur; the
 * later groups go from single ears and patch checks up to whole polylines.
 */
#include "kyl/algo/reconstruction/hole/FillHole.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>

#include "kyl/algo/reconstruction/FillContours.h"
#include "kyl/algo/reconstruction/hole/FillHole2D.h"
#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"
#include "kyl/algo/reconstruction/hole/HoleEdgeLists_internal.h"
#include "kyl/algo/reconstruction/hole/HolePatch_internal.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/SubMesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using ExitCode = FillHole::ExitCode;
using Points = std::vector<GPointDouble>;

// An upright wall, open at the top along the rim, which turns anticlockwise; and open at its foot, far below.
struct Vase {
    Data::Surface::Mesh Mesh;
    MeshHole Hole;
    // Doubles as the index of the first patch triangle, since new triangles are appended behind
    // the wall. A rim of 4 points gives 8 wall triangles, numbered 0 to 7, and the lid begins at
    // 8.
    unsigned WallTriangles;

    // Vertices 0 to n - 1 are the rim in the given order, and n to 2n - 1 the foot below it. Other
    // code relies on this numbering to find the foot vertex of rim point i at n + i.
    explicit Vase(const Points& rim) : WallTriangles(2 * unsigned(rim.size())) {
        Points points = rim;
        std::vector<Shapes::Corners> corners;
        const unsigned n = unsigned(rim.size());
        for (unsigned i = 0; i < n; ++i) {
            points.emplace_back(rim[i].x, rim[i].y, -9.0);
            // Two triangles per side, with the last side wrapping round: for n = 4 and i = 3 they
            // are {0, 3, 7} and {7, 4, 0}. The wall runs along the rim from i + 1 to i, so a lid
            // that matches it runs from i to i + 1 and faces upwards when the rim turns
            // anticlockwise.
            corners.insert(corners.end(), {{(i + 1) % n, i, n + i}, {n + i, n + (i + 1) % n, (i + 1) % n}});
        }
        Mesh = Shapes::FromArrays(points, corners);
        // Vertex 0 lies on the rim, which selects the upper border; the foot is a free border as
        // well, but starts at vertex n. The hole is taken last because it refers into Mesh.
        Hole = MeshHole(Mesh.GetVertex(0));
    }
};

// The angle grows steadily while the radius varies between 1 and 1 + roughness, so seen from above
// the outline can't cross itself. It is stretched threefold along x. Each point draws two numbers,
// first for the radius and then for the height, and the second is drawn even if height is 0. So a
// seed gives the same outline whatever the height.
Points Star(unsigned count, unsigned seed, double roughness, double height = 0.0) {
    Random random(seed);
    std::uniform_real_distribution<double> real(0.0, 1.0);
    Points rim;
    for (unsigned i = 0; i < count; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / count, radius = 1.0 + roughness * real(random);
        rim.emplace_back(3.0 * radius * std::cos(angle), radius * std::sin(angle), height * real(random));
    }
    return rim;
}

// Consumes the mesh and returns what is left once the triangles whose centre satisfies the
// predicate are gone. The predicate is asked once per triangle, in table order, which matters to
// callers that answer by random numbers.
Mesh Without(GPolyhedron&& mesh, const std::function<bool(const GPointDouble& centre)>& goes) {
    // Gathered first and removed together, as removing them inside the loop would change the table
    // it walks through.
    std::vector<Triangle*> gone;
    for (Triangle* t : mesh.Triangles)
        if (goes((t->Corner(0) + t->Corner(1) + t->Corner(2)) * (1.0 / 3))) gone.push_back(t);
    mesh.RemoveTriFromPoly(gone);
    // Vertices that lost their last triangle go too, so that vertex counts in the tests refer to
    // the remaining surface only.
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    return Mesh(std::move(mesh));
}

// The window is 5 by 3 squares, so 30 of 200 triangles go and 170 stay. Of 121 vertices the 8
// inside the window go, which leaves 113. Its border has 16 edges, that of the sheet 40.
Mesh SheetWithWindow() {
    return Without(Shapes::Sheet(10, 10),
                   [](const GPointDouble& p) { return p.x > 2 && p.x < 7 && p.y > 3 && p.y < 6; });
}

// Takes the last hole of the list. The tests count on the outline of a sheet coming before the
// window within it; where the order can't be relied on, they look for the smallest size
// themselves.
MeshHole SmallestHole(Mesh& mesh) { return MeshHole_Helpers::ExtractAllHoles(mesh, nullptr).back(); }

void ExpectManifold(const Mesh& mesh) {
    Testing::ExpectSound(mesh);
    EXPECT_EQ(mesh.IsManifold(), Mesh::ExitCodeManifold::Manifold);
}

// The lid has the area of the polygon and faces upwards everywhere: so nothing overlaps.
TEST(FillHole2D, CoversPolygonsOnce) {
    // A U-shaped outline of area 5 with points in the middle of straight sides. An ear at such a
    // point, like the one at (1, 0, 0), has no area and must not be cut.
    const Points comb{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {3, 1, 0}, {3, 2, 0},
                      {2, 2, 0}, {2, 1, 0}, {1, 1, 0}, {1, 2, 0}, {0, 2, 0}, {0, 1, 0}};
    // The point (1, 1) lies on the line between its neighbours (2, 0) and (0, 2). Only the
    // diagonal from (0, 0) to (1, 1) gives two triangles with area; the other one would leave a
    // flat triangle.
    const Points wedge{{0, 0, 0}, {2, 0, 0}, {1, 1, 0}, {0, 2, 0}};
    for (const Points& rim :
         {comb, wedge, Star(3, 1, 0), Star(64, 1, 0), Star(300, 2, 2), Star(200, 3, 0.5, 0.05), Star(600, 4, 0.5)}) {
        // Signed area from the cross products of successive corners. For the wedge they are 0, 2,
        // 2 and 0, and half their sum is 2. Heights don't enter, so for an uneven rim this is the
        // area seen from above.
        double area = 0.0;
        for (std::size_t i = 0; i < rim.size(); ++i)
            area += 0.5 * Cross(GVector3(rim[i]), GVector3(rim[(i + 1) % rim.size()])).z;
        // Variants 0 to 3 run with DoVoronoi and 4 to 7 without it, and variant 1 also stops at
        // intersections. Odd ones look along +z, even ones along -z with a length of 2: neither
        // the sign nor the length of the direction may change the outcome.
        for (int variant = 0; variant < 8; ++variant) {
            SCOPED_TRACE(testing::Message() << rim.size() << " edges, variant " << variant);
            Vase vase(rim);
            // Moves the first cell of the border on by one per turn, so variant 3 begins at the
            // fourth cell. The lid has to be right wherever the border starts.
            for (int turn = 0; turn < variant; ++turn)
                vase.Hole.GetContour()->Reset(vase.Hole.GetContour()->First->Next, vase.Hole.Size());
            FillHole2DExt::Input input{
                .StopIfIntersection = variant == 1, .DoVoronoi = variant < 4, .SetInternalAttribute = true};
            // Only variant 0 of a level rim goes without a direction. An uneven rim gets one each
            // time, because its area is compared as seen along z.
            if (variant != 0 || rim[0].z != 0.0) input.ViewDirection = GVector3(0, 0, variant % 2 ? 1 : -2);
            ASSERT_EQ(FillHole2DExt::Compute(input, {&vase.Mesh, &vase.Hole}), ExitCode::Success);
            EXPECT_TRUE(vase.Hole.IsEmpty());
            // A polygon of n corners falls into n - 2 triangles if no vertex is added: the comb
            // with 12 corners into 10.
            ASSERT_EQ(vase.Mesh.GetTriangleCount(), vase.WallTriangles + rim.size() - 2);
            double covered = 0.0;
            for (unsigned i = vase.WallTriangles; i < vase.Mesh.GetTriangleCount(); ++i) {
                const Triangle& t = vase.Mesh.GetTriangle(i);
                // The normal isn't scaled to unit length here: it is twice as long as the triangle
                // is large, hence the factor 0.5 in the sum below. The bound also rules out
                // triangles without area.
                EXPECT_GT(t.GetNormal(0).z, 1e-9);
                EXPECT_TRUE(t.Neighbor[0] && t.Neighbor[1] && t.Neighbor[2] && t.Flags & Triangle::InternalFlag);
                covered += 0.5 * t.GetNormal(0).z;
            }
            EXPECT_NEAR(covered, area, 1e-9);
            ExpectManifold(vase.Mesh);
        }
    }
}

// The rim is a rhombus with sides of about 3.16 and diagonals of 6 and 2. With the short diagonal
// a side remains the longest edge, below 4; with the long one it would be 6.
TEST(FillHole2D, TakesTheShortDiagonal) {
    Vase vase({{-3, 0, 0}, {0, -1, 0}, {3, 0, 0}, {0, 1, 0}});
    ASSERT_EQ(FillHole2D::Compute({}, {&vase.Mesh, &vase.Hole}), ExitCode::Success);
    EXPECT_LT(vase.Mesh.GetTriangle(vase.WallTriangles).LongestEdge(), 4.0);
}

TEST(FillHole2D, FollowsScanningDirectionsFromEitherEnd) {
    for (const double sign : {1.0, -1.0}) {
        Mesh mesh = SheetWithWindow();
        mesh.Translate({0, 0, -20});  // from a scanner in the origin
        // The directions run from the origin to the vertex or, with sign -1, back to it. Both must
        // lead to the same flat patch, which brings the sheet back to its full area of 100.
        for (auto* v : mesh.GetVertices()) v->ScanningDirectionSet(sign * GVector3(v->Position).Normalized());
        MeshHole hole = SmallestHole(mesh);
        EXPECT_EQ(FillHole2D::Compute({}, {&mesh, &hole}), ExitCode::Success);
        EXPECT_NEAR(mesh.ComputeSurface(), 100.0, 1e-9);
    }
}

TEST(FillHole2D, TellsFoldsAlsoByABorderThatRunsTheOtherWay) {
    for (const bool isClockwise : {true, false}) {
        Mesh mesh = SheetWithWindow();
        MeshHole hole = SmallestHole(mesh);
        // Reversing the border and clearing IsHoleClockwise belong together: the flag tells
        // Compute which way the border runs relative to the mesh. The level patch must not be
        // taken for a fold in either case.
        if (!isClockwise) hole.GetContour()->Reverse();
        const FillHole2DExt::Input input{
            .StopIfIntersection = true, .IsHoleClockwise = isClockwise, .StopIfFolding = true};
        EXPECT_EQ(FillHole2DExt::Compute(input, {&mesh, &hole}), ExitCode::Success);
        EXPECT_NEAR(mesh.ComputeSurface(), 100.0, 1e-9);
        ExpectManifold(mesh);
    }
}

// A tetrahedron without two sides: the short diagonal of its hole is an edge already.
TEST(FillHole2D, AvoidsEdgesThatExist) {
    // The two triangles share the edge between vertices 1 and 3, of length 2. The hole runs
    // through all four vertices, and its other diagonal, between 0 and 2, has length 6. A patch
    // that used the edge 1-3 again would put four triangles on it.
    const Points points{{-3, 0, 1}, {0, -1, 0}, {3, 0, 1}, {0, 1, 0}};
    for (const bool isSimulation : {true, false}) {
        Mesh mesh(Shapes::FromArrays(points, {{0, 3, 1}, {1, 3, 2}}));
        MeshHole hole(mesh.GetVertex(1));
        EXPECT_EQ(FillHole2DExt::Compute({.IsSimulation = isSimulation}, {&mesh, &hole}), ExitCode::Success);
        EXPECT_TRUE(hole.IsEmpty());
        // The real run has to add at least one vertex to the four and close the mesh. The
        // simulated run empties the hole but leaves the mesh with four vertices and open.
        EXPECT_EQ(mesh.GetVertexCount() > 4, !isSimulation);
        EXPECT_EQ(mesh.IsClosed(), !isSimulation);
        EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
        EXPECT_EQ(mesh.Convert().HasTopologicalError(nullptr), GPolyhedron::ExitCodeTopologicalError::NoError);
    }
}

// Each case gets a fresh sheet, and each must leave it at 170 triangles, whether Compute refuses
// or only simulates. The limit of 1.2 is too short even for an ear at a corner of the window,
// whose third side measures 1.41. The last two cases differ in IsHoleClockwise only: looking from
// below fits once the border is said to run the other way.
TEST(FillHole2D, Refusals) {
    const GVector3 up(0, 0, 1);
    const struct {
        const char* name;
        FillHole2DExt::Input input;
        ExitCode code;
    } cases[] = {
        {"no length", {.MaxTriLength = -1.0}, ExitCode::InvalidMaxTriLength},
        {"too short", {.MaxTriLength = 1.2}, ExitCode::FillingFailed},
        {"seen from behind", {.ViewDirection = up, .CheckDirection = false}, ExitCode::FillingFailed},
        {"convex without a view", {.DoConvexContour = true}, ExitCode::UnexpectedError},
        {"simulated", {.ViewDirection = up, .Tension = 1.0, .IsSimulation = true}, ExitCode::Success},
        {"simulated from below", {.ViewDirection = -up, .IsSimulation = true}, ExitCode::FillingFailed},
        {"along the border", {.ViewDirection = -up, .IsHoleClockwise = false, .IsSimulation = true}, ExitCode::Success},
    };
    for (const auto& [name, input, code] : cases) {
        const HandledExceptions handled;
        Mesh mesh = SheetWithWindow();
        MeshHole hole = SmallestHole(mesh);
        EXPECT_EQ(FillHole2DExt::Compute(input, {&mesh, &hole}), code) << name;
        EXPECT_EQ(mesh.GetTriangleCount(), 170u) << name;
    }
}

// The first ear of a square hole, free or with a post in its way.
TEST(TriangleCreation2D, ClosesAnEar) {
    using Details::TriangleCreation2D;
    // The number of triangles expected follows from the flags: one for a single ear, two for a
    // double one, none if it is simulated or blocked. The same number is expected in the list of
    // triangles made.
    const struct {
        bool isDouble, isSimulation, isBlocked;
        unsigned triangles;
    } cases[] = {{false, false, false, 1}, {true, false, false, 2}, {true, true, false, 0}, {false, false, true, 0}};
    for (const auto& [isDouble, isSimulation, isBlocked, triangles] : cases) {
        SCOPED_TRACE(testing::Message() << isDouble << isSimulation << isBlocked);
        Vase vase({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}});
        Data::Surface::MeshExt mesh(vase.Mesh);
        KylContTriExtList& border = *vase.Hole.GetContour();
        Details::KylContTriExtCell& ear = *border.First;
        // The ear is spanned by the cell, the next one and the one after that. Here `side` is the
        // edge that would close it and `toCorner` leads to the corner to be cut off. Both are
        // measured before the call, which may move that corner.
        const GPointDouble a = ear.BorderVertex->Position;
        const GVector3 side = ear.Next->Next->BorderVertex->Position - a;
        const GVector3 toCorner = ear.Next->BorderVertex->Position - a;
        // The centre of the post has weights 0.25, 0.5 and 0.25 on the three corners of the ear,
        // so it lies well inside. Shifting the cube by half its side puts that centre in the plane
        // of the ear, with 0.05 above and below.
        const GPolyhedron post = Shapes::Cube(0.1, a + 0.25 * side + 0.5 * toCorner - GVector3(0.05, 0.05, 0.05));

        std::vector<Triangle*> near, made;
        // Owns the vertices of a simulated step. It is declared after the vase, so it dies first,
        // and the border must have let go of those vertices by then.
        std::vector<std::unique_ptr<MeshVertex>> simulated;
        // Only the post is listed as an obstacle. Without it the list is empty, and the check for
        // intersections has nothing to find.
        if (isBlocked) near.assign(post.Triangles.begin(), post.Triangles.end());
        const TriangleCreation2D::Input input{.IsSimulation = isSimulation, .StopIfIntersection = true, .Tension = 1.0};
        TriangleCreation2D::InOut inOut{&mesh, &ear, nullptr, &near, &made, &simulated};
        EXPECT_NE(
            (isDouble ? TriangleCreation2D::AddDoubleTriangles : TriangleCreation2D::AddSingleTriangle)(input, inOut),
            isBlocked);
        EXPECT_EQ(mesh.GetTriangleCount(), vase.WallTriangles + triangles);
        ASSERT_EQ(made.size(), triangles);
        for (const Triangle* const t : made) EXPECT_GT(t->GetNormal(1).z, 0.9);
        if (isDouble) {  // the new corner lies over the ear
            // With unit sides the closing edge is 1.414 long, so a tension of 1 lifts the new
            // corner by 0.04 * 1.414, about 0.057. Seen from above it has weights 0.4, 0.2 and 0.4
            // on the corners of the ear, close to the closing edge.
            const GVector3 moved = ear.Next->BorderVertex->Position - (a + 0.4 * side + 0.2 * toCorner);
            EXPECT_NEAR((moved - GVector3(0, 0, 0.04 * side.Length())).Length(), 0.0, 1e-9);
        }
        if (isSimulation) border.Delete();  // its vertex goes
        ExpectSound(vase.Mesh);
    }
}

// Without a queue and without memory, as long as the patch isn't refined.
TEST(FillHole3D, ChoosesAsIfAllEarsWereJudgedAnew) {
    using namespace Details;
    // The seed sets the shape as well: the roughness grows up to 1.95, the height cycles through
    // 0, 0.3 and 0.6, and each fourth seed adds a wall thickness. Seed 8 has roughness 0.4, height
    // 0.6 and a wall of 0.5.
    for (unsigned seed = 0; seed < 40; ++seed) {
        const Points rim = Star(40, seed, 0.05 * seed, 0.3 * (seed % 3));
        const std::optional<double> wall = seed % 4 ? std::nullopt : std::optional(0.5);
        // Two equal vases: one is filled by Compute, the other by the plain search below, which
        // judges all remaining ears before each cut. Both must make the same triangles in the same
        // order.
        Vase fast(rim), slow(rim);
        FillHole3DExt::Compute({.ForceFilling = true, .WallThickness = wall}, {&fast.Mesh, &fast.Hole});
        KylContTriExtList& border = *slow.Hole.GetContour();
        const std::optional<GVector3> front = FindFrontOfHole(border);
        HolePatch patch(slow.Mesh, border, nullptr, {});
        // Stops at three corners, as the last triangle leaves no choice.
        for (KylContTriExtCell* start = border.First; border.Count > 3;) {
            KylContTriExtCell* best = nullptr;
            double highest = 0.0, priority = 0.0;
            // Up to three rounds, each laxer than the one before. The first wants ears that fit
            // and are free. The second takes ears that aren't astray if the hole has a front, and
            // otherwise also ears that don't fit but aren't folded, if free. The third takes what
            // is left. In none of them may an ear join two vertices that are linked already.
            for (int round = 0; round < 3 && !best; ++round) {
                // Goes once round the border, so `start` is back at its cell afterwards and the
                // next round sees the ears in the same order. Since a better ear needs a strictly
                // higher priority, the first of equals wins, and this order decides ties.
                for (unsigned i = 0; i < border.Count; ++i, start = start->Next) {
                    // CornerPriority has to stand first in the condition. It also writes the
                    // priority, which later rounds use for ears it turned down; if it were
                    // skipped, the value of the previous ear would be used instead.
                    const bool fits = CornerPriority(*start, &priority) || (round == 1 && !IsEarFolded(*start));
                    const bool isFree =
                        round == 1 && front ? !IsEarAstray(*start, *front) : fits && !IsEarBlocked(*start, wall);
                    if ((round == 2 || isFree) && priority > highest && !IsHoleVertexAlreadyLinked(*start))
                        best = start, highest = priority;
                }
            }
            ASSERT_TRUE(best && patch.AddSingleTriangle(*best, false));
            // After the cut the cell borders on the new triangle. Looking up the same table index
            // in the other mesh compares the order of creation as well as the corners.
            const Triangle& same = fast.Mesh.GetTriangle(best->BorderTriangle->TableIndex);
            for (int k = 0; k < 3; ++k)
                ASSERT_EQ(same.Vertex[k]->TableIndex, best->BorderTriangle->Vertex[k]->TableIndex) << seed;
            // The corner that was cut off leaves the border, after which best->Next is the far end
            // of the ear. The next search begins there, as it must to settle ties in the same way.
            border.RemoveCell(best->Next);
            start = best->Next;
        }
    }
}

// The two questions, whether an ear is astray and whether it is blocked, are asked twice: once
// against the whole border and once with the help of RemainingCorners. The answers have to agree
// while the border shrinks from 600 corners to 200.
TEST(FillHole3D, LongHolesFindWhatIsInTheWayBySearch) {
    using namespace Details;
    constexpr std::uint32_t Count = 600;
    for (const double roughness : {0.0, 0.001, 0.5}) {
        SCOPED_TRACE(roughness);
        Vase vase(Star(Count, 1, roughness, 0.1 * roughness));
        KylContTriExtList& border = *vase.Hole.GetContour();
        const GVector3 front = FindFrontOfHole(border).value();
        HoleEars ears(border);
        RemainingCorners corners(ears);
        unsigned astray = 0, blocked = 0;
        // Ears are cut whether or not they are good ones, and no triangles are made. After each
        // cut the loop moves on to the next ear, so the first time round about every other corner
        // goes.
        for (std::uint32_t ear = 0; border.Count > Count / 3; ear = ears.Next(ear)) {
            const KylContTriExtCell& cell = ears.Cell(ear);
            const bool isAstray = IsEarAstray(cell, front), isBlocked = IsEarBlocked(cell, {});
            ASSERT_EQ(IsEarAstray(cell, front, nullptr, &corners), isAstray);
            ASSERT_EQ(IsEarBlocked(cell, {}, nullptr, &corners), isBlocked);
            astray += isAstray;
            blocked += isBlocked;
            // Has to be read before the cut, after which the ear is followed by another corner.
            // Removing it from `corners` keeps the search in step with the border; otherwise it
            // would go on finding a corner that is gone.
            const std::uint32_t corner = ears.Next(ear);
            ears.Cut(ear);
            corners.Remove(corner);
        }
        // Keeps the comparison meaningful: on rough rims more than 60 of the 400 ears must be
        // astray and more than 60 blocked. On the smooth rim at least one of the two counts stays
        // at 60 or below.
        EXPECT_EQ(std::min(astray, blocked) > Count / 10, roughness > 0.0) << astray << " " << blocked;
    }
}

// As a scan has them. The patch is refined, since the rim isn't level.
TEST(FillHole3D, KeepsTheNormalsOfVerticesFarFromTheHole) {
    Vase vase(Star(60, 1, 0.5, 3.0));
    // Vertex 60 is the first of the foot, 9 below the level from which the rim rises. Filling adds
    // to the mesh at the rim, but must neither recompute this normal nor change its kind. The
    // tolerance leaves room for the rounding of compressed normals.
    MeshVertex& foot = vase.Mesh.GetVertex(60);
    foot.SetCompressedNormal(GVector3::XDir, MeshVertex::NormalKind::Measured);
    EXPECT_EQ(FillHole3D::Compute({.ForceFilling = true}, {&vase.Mesh, &vase.Hole}), ExitCode::Success);
    EXPECT_EQ(foot.GetCompressedNormalType(), int(MeshVertex::NormalKind::Measured));
    EXPECT_NEAR((foot.GetCompressedNormal() - GVector3::XDir).Length(), 0.0, 0.01);
}

// Nearly all corners of the rim are too blunt to be acceptable.
TEST(FillHole3D, ForcedEarsStayWithinASmoothRim) {
    // Nine waves between the radii 70 and 130, drawn with 1000 points, so neighbouring edges are
    // almost in line.
    Points rim;
    for (int i = 0; i < 1000; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / 1000, radius = 100.0 + 30.0 * std::sin(9.0 * angle);
        rim.emplace_back(radius * std::cos(angle), radius * std::sin(angle), 0.0);
    }
    Vase spatial(rim), planar(rim);
    for (Vase* const vase : {&spatial, &planar})  // the wall becomes a level collar
        for (unsigned i = 0; i < 1000; ++i) vase->Mesh.GetVertex(1000 + i).Position = rim[i] * 1.01;
    EXPECT_EQ(FillHole3D::Compute({.ForceFilling = true}, {&spatial.Mesh, &spatial.Hole}), ExitCode::Success);
    EXPECT_EQ(FillHole2D::Compute({}, {&planar.Mesh, &planar.Hole}), ExitCode::Success);
    // Both collars are equal, so the surfaces differ only if the patches do. An ear cut outside
    // the rim would be covered again by others and add to the spatial one.
    EXPECT_NEAR(spatial.Mesh.ComputeSurface(), planar.Mesh.ComputeSurface(), 1e-6);
}

// Beside an upright wall, ears within the rim bend as much as those outside.
TEST(FillHole3D, ForcedLidCoversAWavyVaseOnce) {
    for (const double noise : {0.0, 0.03}) {
        SCOPED_TRACE(noise);
        Random random(1);
        // Gives one of 201 even steps from -noise to +noise: a remainder of 50 with noise 0.03
        // becomes -0.015. With noise 0 the numbers are still drawn, but the rim is smooth and
        // level.
        const auto jitter = [&] { return noise * (double(random() % 201) / 100.0 - 1.0); };
        Points rim;
        for (int i = 0; i < 1500; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / 1500;
            const double radius = 100.0 + 30.0 * std::sin(9.0 * angle) + jitter();
            rim.emplace_back(radius * std::cos(angle), radius * std::sin(angle), jitter());
        }
        Vase vase(rim);
        const double wall = vase.Mesh.ComputeSurface();
        EXPECT_EQ(FillHole3D::Compute({.ForceFilling = true}, {&vase.Mesh, &vase.Hole}), ExitCode::Success);
        // The area within r = 100 + 30 sin(9a) is half the integral of r squared, pi * (10000 +
        // 450), or about 32830. The tolerance of 50 covers the straight edges and the noise; a lid
        // that folds over itself would exceed it.
        EXPECT_NEAR(vase.Mesh.ComputeSurface() - wall, std::numbers::pi * (100.0 * 100.0 + 0.5 * 30.0 * 30.0), 50.0);
        ExpectManifold(vase.Mesh);
    }
}

// The corners of a round hole lie on the circle around each of its ears, and so in the way of none.
TEST(FillHole3D, RoundHolesInMetresOnAMap) {
    // The hole has a radius of one millimetre at coordinates in the millions. Doubles of about 5.4
    // million lie roughly 1e-9 apart, a millionth of that radius, so the corners miss their common
    // circle by rounding. This must not make them obstacles.
    const GVector3 place(512'345.678, 5'412'345.678, 321.5);
    for (unsigned n = 4; n < 16; ++n) {
        Points points;
        std::vector<Shapes::Corners> corners;
        for (unsigned i = 0; i < n; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / n;
            const GVector3 outwards(std::cos(angle), std::sin(angle), 0.0);
            points.insert(points.end(),
                          {GPointDouble(place + 0.001 * outwards), GPointDouble(place + 0.002 * outwards)});
            // Even vertices lie on the inner ring, odd ones on the outer. For n = 4 and i = 3 the
            // triangles are {6, 7, 1} and {6, 1, 0}. Vertex 0 is an inner one, so the hole taken
            // from it is the inner border.
            const unsigned a = 2 * i, b = 2 * ((i + 1) % n);
            corners.insert(corners.end(), {{a, a + 1, b + 1}, {a, b + 1, b}});
        }
        Mesh washer = Shapes::FromArrays(points, corners);
        MeshHole hole(washer.GetVertex(0));
        EXPECT_EQ(FillHole3D::Compute({}, {&washer, &hole}), ExitCode::Success) << n << " edges";
    }
}

// A bent rim has a low lid and a high one, and a small cube is in the way of either.
// A bent rim has a low lid and a high one, and a small cube is in the way of either.
TEST(FillHole3D, GoesAroundWhatIsInTheWay) {
    // The rim is at height 0 in two opposite corners and at 0.4 in the others. The middle of the
    // lid is thus at 0 with one diagonal and at 0.4 with the other, and the cube is centred on
    // each of these points in turn.
    for (const double height : {0.0, 0.4}) {
        Vase vase({{0, 0, 0}, {1, 0, 0.4}, {1, 1, 0}, {0, 1, 0.4}});
        vase.Mesh.AddMesh(Mesh(Shapes::Cube(0.1, {0.45, 0.45, height - 0.05})), false, nullptr);
        EXPECT_EQ(FillHole3D::Compute({.ForceFilling = true, .StopIfIntersection = true}, {&vase.Mesh, &vase.Hole}),
                  ExitCode::Success);
        EXPECT_FALSE(vase.Mesh.Convert().HasSelfIntersection(nullptr, nullptr)) << height;
    }
}

// A stop at the start, early or later on gives UnexpectedError and may leave a partial patch. The
// hole must still match the border of the mesh then, because the second call goes on with the same
// hole object and has to finish the job.
TEST(FillHole3D, GoesOnAfterAStop) {
    const Testing::HandledExceptions handled;
    for (const double place : {0.0, 0.3, 0.6}) {
        SCOPED_TRACE(place);
        Mesh mesh = Without(Shapes::Sphere(3), [](const GPointDouble& centre) { return centre.z > 0.5; });
        std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
        ASSERT_EQ(holes.size(), 1u);
        StoppingGauge gauge(place);
        EXPECT_EQ(FillHole3D::Compute({.ForceFilling = true, .ProgressBar = &gauge}, {&mesh, &holes[0]}),
                  ExitCode::UnexpectedError);
        EXPECT_EQ(FillHole3D::Compute({.ForceFilling = true}, {&mesh, &holes[0]}), ExitCode::Success);
        ExpectSolid(mesh);
    }
}

// Admits is meant as a shortcut for CheckTriangleInsertion over the whole list, so both are asked
// about the same 600 random triangles on each mesh. The slivers all meet in vertex 0, which makes
// their neighbourhoods long and crowded.
TEST(NearTriangles, AdmitWhatTheWholeListAdmits) {
    Points umbrella{{0, 0, 1}};  // of slivers, with a wavy rim
    std::vector<Shapes::Corners> slivers;
    for (unsigned i = 1; i <= 300; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / 300;
        umbrella.emplace_back(std::cos(angle), std::sin(angle), 0.2 * std::sin(9.0 * angle));
        // The last sliver closes the ring: for i = 300 the corners are 0, 300 and 1.
        slivers.push_back({0, i, i % 300 + 1});
    }
    const GPolyhedron torus = Shapes::Torus(), fan = Shapes::FromArrays(umbrella, slivers);
    for (const GPolyhedron* const mesh : {&torus, &fan}) {
        SCOPED_TRACE(mesh == &fan ? "fan" : "torus");
        const std::vector<Triangle*> all(mesh->Triangles.begin(), mesh->Triangles.end());
        const Details::NearTriangles near(all);
        Random random(1);
        int admitted = 0;
        for (int i = 0; i < 600; ++i) {
            // Two consecutive vertices and an apex 2 to 41 places after `first`. A reach of 2
            // makes the apex the second corner itself, so triangles without area are among the
            // questions. In the fan, odd passes use the centre as apex instead.
            const auto first = random() % 200, reach = 2 + random() % 40;
            MeshVertex* const apex = mesh->Vertices[mesh == &fan && i % 2 ? 0 : first + reach];
            std::array<MeshVertex*, 3> corners{mesh->Vertices[first + 1], mesh->Vertices[first + 2], apex};
            std::array<MeshVertex, 3> above{*corners[0], *corners[1], *corners[2]};  // a third pass over the mesh
            // Raised copies replace the corners in each third pass. Being other objects in other
            // places, they share no vertex with the mesh, so a triangle that meets it must be
            // judged by geometry alone.
            for (std::size_t k = 0; k < 3 && i % 3 == 0; ++k) above[k].Position.z += 0.1, corners[k] = &above[k];
            const Details::LooseTriangle t(corners[0], corners[1], corners[2]);
            ASSERT_EQ(near.Admits(t), Data::Surface::CheckTriangleInsertion(all, t)) << i;
            admitted += near.Admits(t);
        }
        // Both answers must come up often enough; a check that admitted everything or nothing
        // would fail here.
        EXPECT_TRUE(admitted > 50 && admitted < 550) << admitted;
    }
}

TEST(NearTriangles, MayRefuseWhatCoversATriangleInItsPlane) {
    // The longest side runs from (4, 0) to (0, 4), so a point of the plane with x and y positive
    // lies within the triangle if x + y is below 4. The cases below are placed by this: (1, 2) is
    // inside, (4, 4) beyond that side.
    GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {0, 4, 0}}, {{0, 1, 2}});
    const Details::NearTriangles near({mesh.Triangles[0]}, Details::NearTriangles::Covering::Refused);
    const struct {
        Points Corners;
        bool Fits;
    } cases[] = {
        {{{1, 1, 0}, {2, 1, 0}, {1, 2, 0}}, false},       // within it
        {{{-9, -9, 0}, {19, -9, 0}, {0, 19, 0}}, false},  // around it
        {{{4, 0, 0}, {0, 4, 0}, {-1, -1, 0}}, false},     // folded back at an edge
        {{{4, 0, 0}, {0, 4, 0}, {4, 4, 0}}, true},        // across that edge
        {{{1, 0, 0}, {3, 0, 0}, {2, -2, 0}}, true},       // beside the middle of an edge
        {{{1, 1, 1}, {2, 1, 1}, {1, 2, 1}}, true},        // above it
    };
    for (const auto& [corners, fits] : cases) {
        // These are new vertices even where they lie on corners of the mesh. A common edge
        // therefore has to be recognised by its place, not by its vertices.
        MeshVertex a(corners[0]), b(corners[1]), c(corners[2]);
        EXPECT_EQ(near.Admits(Details::LooseTriangle(&a, &b, &c)), fits) << corners[2].x << ' ' << corners[2].y;
    }
}

TEST(PatchCheck, KnowsAPatchThatLiesOnItself) {
    using Covering = Details::NearTriangles::Covering;
    // A cube far from the patches, so that a misfit can only come from the patch itself.
    Mesh elsewhere(Shapes::Cube(1.0, {20, 20, 20}));
    const struct {
        GPointDouble Last;
        Covering Rule;
        std::vector<std::uint32_t> Misfits;
    } cases[] = {{{-1, -1, 0}, Covering::Refused, {1}},
                 {{-1, -1, 0}, Covering::Allowed, {}},
                 {{4, 4, 0}, Covering::Refused, {}}};
    for (const auto& c : cases) {
        // The two triangles share the edge between (4, 0) and (0, 4). With the last corner at (-1,
        // -1) the second folds back over the first, with (4, 4) it lies beside it. Only the
        // second, index 1, is reported; with Covering::Allowed the fold passes.
        const GPolyhedron patch = Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, c.Last}, {{0, 1, 2}, {2, 1, 3}});
        EXPECT_EQ(Details::PatchCheck(elsewhere, {}, c.Rule).FindMisfits(patch, 2), c.Misfits);
    }
}

TEST(PatchCheck, KnowsAPatchThatFoldsBackOntoTheTriangleBeyondItsBorder) {
    using Covering = Details::NearTriangles::Covering;
    const GPointDouble a(0, 0, 0), b(4, 0, 0), c(0, 4, 0);
    Mesh mesh(Shapes::FromArrays({a, b, c, {4, 4, 0}}, {{0, 1, 2}, {2, 1, 3}}));
    const auto countMisfits = [&](const GPointDouble& tip, Covering rule) {
        // Triangle 1 is handed over separately and doesn't count as an obstacle: the tip (3, 3)
        // lies right on it, and still no misfit is expected. A new check per call keeps the
        // results independent of each other.
        Details::PatchCheck check(mesh, {&mesh.GetTriangle(1)}, rule);
        return check.FindMisfits(Shapes::FromArrays({b, c, tip}, {{1, 0, 2}}), 1).size();
    };
    // The patch shares the edge from b to c with triangle 0. Its tip (1, 1) is on the near side,
    // as 1 + 1 is below 4, and so covers that triangle; (3, 3) is on the far side.
    EXPECT_EQ(countMisfits({1, 1, 0}, Covering::RefusedBesideHole), 1);
    EXPECT_EQ(countMisfits({1, 1, 5e-5}, Covering::RefusedBesideHole), 1);  // as files round
    EXPECT_EQ(countMisfits({3, 3, 0}, Covering::RefusedBesideHole), 0);
    EXPECT_EQ(countMisfits({1, 1, 0}, Covering::Allowed), 0);
}

// Of three triangles over each other, one moves. What stays was found to fit before.
TEST(PatchCheck, LooksAgainAtWhatHasChanged) {
    Mesh ground(Shapes::FromArrays({{0, 0, 0}, {9, 0, 0}, {0, 9, 0}}, {{0, 1, 2}}));
    // One check serves all the calls below, so what it remembers of the previous patch is part of
    // what is tested.
    Details::PatchCheck check(ground, {});
    const auto misfitsWith = [&](double low, double high) {
        // The first triangle stays at height 1 above the ground at 0, and only the second one
        // moves. From 0.5 to 3 it passes through height 1, from -0.5 to 0.5 through the ground.
        return check.FindMisfits(
            Shapes::FromArrays({{1, 1, 1}, {3, 1, 1}, {1, 3, 1}, {2, 1, low}, {2, 2, high}, {1, 2, high}},
                               {{0, 1, 2}, {3, 4, 5}}),
            2);
    };
    const std::vector<std::uint32_t> none, second{1};
    EXPECT_EQ(misfitsWith(2, 3), none);
    EXPECT_EQ(misfitsWith(0.5, 3), second);     // cuts the first one
    EXPECT_EQ(misfitsWith(-0.5, 0.5), second);  // the mesh
    // Back in its first position the second triangle must fit again: a misfit found earlier may
    // not stick to it.
    EXPECT_EQ(misfitsWith(2, 3), none);
}

// A pole stands in a level hole. The planar attempt gets some way, and leaves nothing behind.
TEST(FillHole, StopsAtIntersections) {
    const auto make = [] {
        Mesh mesh = SheetWithWindow();
        // The cube reaches from z = -0.2 to 0.3 inside the window, so a level lid would have to
        // pass through it.
        mesh.AddMesh(Mesh(Shapes::Cube(0.5, {4.2, 4.3, -0.2})), false, nullptr);
        return mesh;
    };
    Mesh planar = make(), spatial = make(), both = make(), careless = make();
    MeshHole hole = SmallestHole(planar);
    EXPECT_NE(FillHole2D::Compute({.StopIfIntersection = true}, {&planar, &hole}), ExitCode::Success);
    // The mesh `careless` is still unfilled at this point and serves as the measure. The planar
    // method alone keeps the triangles it made before it met the pole.
    EXPECT_GT(planar.GetTriangleCount(), careless.GetTriangleCount());
    hole = SmallestHole(spatial);
    EXPECT_EQ(FillHole3D::Compute({.ForceFilling = true, .StopIfIntersection = true}, {&spatial, &hole}),
              ExitCode::IntersectionDetected);
    hole = SmallestHole(both);
    EXPECT_EQ(FillHole::Compute({.StopIfIntersection = true}, {&both, &hole}), ExitCode::IntersectionDetected);
    EXPECT_TRUE(ListHelpers::CheckIntegrity(hole));
    // The combined method must end with just what the spatial one gives from a fresh mesh, so the
    // triangles of its planar attempt have to be taken back first.
    EXPECT_TRUE(both.Convert() == spatial.Convert());
    for (const Mesh& mesh : {planar, spatial, both}) ExpectManifold(mesh);
    hole = SmallestHole(careless);
    EXPECT_EQ(FillHole::Compute({}, {&careless, &hole}), ExitCode::Success);
    EXPECT_EQ(careless.IsManifold(), Mesh::ExitCodeManifold::NotManifold);
}

// A wall in a vase goes from rim to rim. A patch may end on it, but not pass where the wall has an edge, too.
TEST(FillHole, AWallThatStandsOutKeepsAVaseOpen) {
    // The first wall hangs below the rim and ends in the edge from (0, 0, 0) to (2, 0, 0), which a
    // lid may touch. The second has another triangle above that edge, so a lid would pass through
    // the wall there.
    const std::vector<Shapes::Corners> below = {{0, 1, 2}}, through = {{0, 1, 2}, {1, 0, 3}};
    // The small scale makes the vase two thousandths wide. The answers must not depend on fixed
    // distances.
    for (const double scale : {1.0, 0.001})
        for (const auto& [wall, code] :
             {std::pair(below, ExitCode::Success), {through, ExitCode::IntersectionDetected}}) {
            SCOPED_TRACE(testing::Message() << wall.size() << " triangles, times " << scale);
            const Vase vase({{0, -1, 0}, {2, -1, 0}, {2, 0, 0}, {2, 1, 0}, {0, 1, 0}, {0, 0, 0}});
            Mesh mesh = Shapes::Mapped(
                Shapes::Together(vase.Mesh.Convert(),
                                 Shapes::FromArrays({{0, 0, 0}, {2, 0, 0}, {1, 0, -4}, {1, 0, 4}}, wall)),
                [&](const GPointDouble& p) { return p * scale; });
            MeshHole hole(mesh.GetVertex(0));
            EXPECT_EQ(FillHole::Compute({.StopIfIntersection = true}, {&mesh, &hole}), code);
        }
}

// Two walls were cut where they pass through each other, and a window in one of them ends there.
TEST(FillHole, AHoleMayEndAtAWall) {
    const GPolyhedron wall = Shapes::Patch(4, 4, [](double u, double v) { return GPointDouble(4 * u, 0, 4 * v); });
    const auto isInWindow = [](const GPointDouble& p) { return p.x > 2 && p.x < 3 && p.z > 1 && p.z < 3; };
    // The second wall stands in the plane x = 2, which is also the left side of the window. The
    // patch touches it along that side, and this must not count as an intersection.
    Mesh mesh = Shapes::Together(Shapes::Without(wall, isInWindow),
                                 Shapes::Mapped(wall, [](const auto& p) { return GPointDouble(2, p.x - 2, p.z); }));
    MeshHole hole = SmallestHole(mesh);
    EXPECT_EQ(FillHole::Compute({.StopIfIntersection = true}, {&mesh, &hole}), ExitCode::Success);
    // Two walls of 16 each: the window of area 2 is closed once and nothing is covered twice.
    EXPECT_NEAR(mesh.ComputeSurface(), 32.0, 1e-9);
}

TEST(FillHole, TheOutlineOfASheetStaysOpen) {
    const auto isHole = [](double x, double y) { return std::hypot(x - 4, y - 4) < 1; };
    const auto isOutsideL = [](double x, double y) { return x > 4 && y > 4; };
    const auto isOutsideU = [](double x, double y) { return x > 2 && x < 6 && y > 3; };
    const auto flat = [](double) { return 0.0; };
    // Only the round hole may be closed, hence `closed` is 1 there and 0 elsewhere. The areas are
    // those to be left at the end: the L lacks 4 by 4 of 64, the U 4 by 5, and the roof is the U
    // stretched by its slope, 44 * 1.097, about 48.2.
    const struct {
        const char* name;
        std::function<bool(double x, double y)> isGone;
        std::function<double(double x)> height;
        double area;
        int closed;
    } cases[] = {{"with a hole", isHole, flat, 64, 1},
                 {"L-shaped", isOutsideL, flat, 48, 0},
                 {"U-shaped", isOutsideU, flat, 44, 0},
                 {"slightly bent", isOutsideL, [](double x) { return 0.3 * std::sin(x); }, 49.1, 0},
                 {"a roof", isOutsideU, [](double x) { return 0.45 * std::abs(x - 4); }, 44 * std::hypot(1, 0.45), 0}};
    for (const auto& [name, isGone, height, area, closed] : cases)
        for (const double scale : {1.0, 0.001}) {
            SCOPED_TRACE(testing::Message() << name << ", times " << scale);
            Mesh mesh = Shapes::Mapped(
                Shapes::Without(Shapes::Sheet(8, 8), [&](const GPointDouble& p) { return isGone(p.x, p.y); }),
                [&](const GPointDouble& p) { return GPointDouble(height(p.x) + 50, p.x, p.y) * scale; });
            int count = 0;
            for (MeshHole& hole : MeshHole::AllOf(mesh))
                count += FillHole::Compute({.StopIfIntersection = true}, {&mesh, &hole}) == ExitCode::Success;
            EXPECT_EQ(count, closed);
            // Areas shrink with the square of the scale, so dividing by it makes both scales
            // comparable with the same number.
            EXPECT_NEAR(mesh.ComputeSurface() / (scale * scale), area, 0.1);
            ExpectSound(mesh);
        }
}

// One vase stands upside down on the other, rim on rim.
TEST(FillHole, PartsThatTouchGetAPatchEachInOnePlace) {
    // Together the vases have four borders: two rims in the same place at z = 0, and a foot at -9
    // and one at 9. The two patches at z = 0 lie on each other, yet neither may be refused as an
    // intersection.
    const Vase vase({{0, 0, 0}, {3, 0, 0}, {4, 2, 0}, {2, 3, 0}, {-1, 2, 0}});
    Mesh mesh = Shapes::Together(vase.Mesh.Convert(), Shapes::Mapped(vase.Mesh.Convert(), [](const GPointDouble& p) {
                                     return GPointDouble(p.x, p.y, -p.z);
                                 }));
    for (MeshHole& hole : MeshHole::AllOf(mesh)) {
        General::Thermometer gauge;
        EXPECT_EQ(FillHole::Compute({.StopIfIntersection = true, .ProgressBar = &gauge}, {&mesh, &hole}),
                  ExitCode::Success);
        // A gauge of its own for each hole has to arrive at exactly 1, also where one method hands
        // over to another.
        EXPECT_EQ(gauge.GetPosition(), 1.0);
    }
    EXPECT_TRUE(mesh.IsClosed());
}

// As a cut through a part of a few millimetres, in metres: its roundings have edges as short as the absolute accuracy.
TEST(FillHole, SmallMeshes) {
    const GPolyhedron tube = Shapes::Mapped(Shapes::Cylinder(1.0, 2.0, 300, 2), [](const GPointDouble& p) {
        // Pulls the halves apart by 1 to each side. The 300 edges of the round are about 0.02
        // long, while those that crossed x = 0 become about 2, so the border mixes very short
        // edges with long ones.
        return GPointDouble(p.x + (p.x > 0.0 ? 1.0 : -1.0), p.y, p.z);  // two half tubes with walls between them
    });
    const auto isLid = [](const GPointDouble& p) { return p.z > 1.99; };
    ExpectSameWhenSmall(Shapes::Without(tube, isLid), [](Mesh mesh, double) {
        std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
        EXPECT_FALSE(holes.empty());
        for (MeshHole& hole : holes)
            EXPECT_EQ(FillHole::Compute({.StopIfIntersection = true}, {&mesh, &hole}), ExitCode::Success);
        return CornersOf(mesh);
    });
}

TEST(FillHole, ClosesHolesThatTouch) {
    for (unsigned seed = 0; seed < 10; ++seed) {
        Random random(seed);
        // About one triangle in 25 goes, so that some of the holes touch at vertices. The seed
        // fixes which ones.
        Mesh mesh = Without(Shapes::Sphere(3), [&](const GPointDouble&) { return random() % 25 == 0; });
        if (mesh.CountPieces(true) > 1) continue;  // an island makes the hole a ring, which no one border closes
        for (MeshHole& hole : MeshHole_Helpers::ExtractAllHoles(mesh, nullptr))
            EXPECT_EQ(FillHole::Compute({.StopIfIntersection = true}, {&mesh, &hole}), ExitCode::Success);
        EXPECT_TRUE(mesh.IsClosed());
        ExpectManifold(mesh);
    }
}

// Each side of the common point has a vertex of its own, so that both holes have one border.
TEST(FillHole, HolesThatTouchWithoutACommonVertex) {
    // Cutting squares of 1 and 9 from the 64 leaves an area of 54. Of 81 vertices the 4 inside the
    // larger square go and the common point is doubled, which makes 78. As soon as filling joins
    // the two copies there are 77. A limit of 1.5 allows ears with a third side of 1.41 but no
    // wide ones, so part is filled; with 0.5 nothing is.
    const struct {
        std::optional<double> MaxTriLength;
        ExitCode Code;
        double Area;
        unsigned Vertices;
    } cases[] = {{{}, ExitCode::Success, 64.0, 77},
                 {1.5, ExitCode::FillingFailed, 57.0, 77},
                 {0.5, ExitCode::FillingFailed, 54.0, 78}};
    for (const auto& [longest, code, area, vertices] : cases) {
        SCOPED_TRACE(area);
        Mesh mesh = Without(Shapes::Sheet(8, 8), [](const GPointDouble& p) {
            return (p.x > 1 && p.x < 2 && p.y > 1 && p.y < 2) || (p.x > 2 && p.x < 5 && p.y > 2 && p.y < 5);
        });
        // Gives each fan of triangles around the common point a vertex of its own there. Only then
        // does one border of 4 + 12 = 16 edges run round both squares.
        Data::Surface::Details::SeparateFans(mesh.Convert(), Data::Surface::Details::FanOf::Links);
        std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
        ASSERT_EQ(holes.size(), 2u);
        EXPECT_EQ(holes[1].Size(), 16u);
        EXPECT_EQ(FillHole::Compute({.MaxTriLength = longest}, {&mesh, &holes[1]}), code);
        EXPECT_EQ(holes[1].IsEmpty(), code == ExitCode::Success);
        // After a failure the hole must still describe what is left open, including the vertices
        // that were replaced on the way.
        EXPECT_TRUE(holes[1].IsEmpty() || ListHelpers::CheckIntegrity(holes[1]));
        EXPECT_NEAR(mesh.ComputeSurface(), area, 1e-9);
        EXPECT_EQ(mesh.GetVertexCount(), vertices);
        EXPECT_EQ(CountPinchedVertices(mesh), 0u);
        ExpectManifold(mesh);
    }
}

// Both borders between the ends of a strip can be filled, and the ends still not joined.
TEST(FillHole, AStripWhoseEndsTouch) {
    // Vertices 8 and 9 repeat the places of 1 and 0. The strip is thus not joined by its vertices:
    // its eight triangles have a single border of 10 edges, which passes the common place once at
    // either end.
    Mesh mesh(
        Shapes::FromArrays({{9.12, 2.1, -22.99},
                            {9.15, 2.1, -22.99},
                            {-5.15, 0.67, -2.2},
                            {0.15, 1.16, -9.88},
                            {-6.4, 0.43, -2.2},
                            {-0.95, 0.85, -9.88},
                            {0.98, 0.21, -2.2},
                            {3.48, 0.64, -9.88},
                            {9.15, 2.1, -22.99},
                            {9.12, 2.1, -22.99}},
                           {{5, 1, 0}, {1, 5, 3}, {5, 4, 3}, {3, 4, 2}, {3, 2, 6}, {3, 6, 7}, {9, 3, 7}, {9, 7, 8}}));
    MeshHole hole = std::move(MeshHole::AllOf(mesh).at(0));
    EXPECT_EQ(FillHole::Compute({}, {&mesh, &hole}), ExitCode::Success);
    EXPECT_TRUE(hole.IsEmpty());
    ExpectSound(mesh);
}

// Where the best ear is cut off each time, a border may be left that no further one fits.
TEST(FillHole, TellsOfDeadEnds) {
    int deadEnds = 0;
    for (unsigned seed = 0; seed < 30; ++seed) {
        SCOPED_TRACE(seed);
        // Rims of 24, 44 and 64 corners, with heights up to 4, so that most ears are steep and get
        // in each other's way.
        const unsigned count = 24 + 20 * (seed % 3);
        Vase vase(Star(count, seed, 1.0, 4.0));
        const ExitCode code = FillHole::Compute({.StopIfIntersection = true}, {&vase.Mesh, &vase.Hole});
        if (code == ExitCode::Success) {
            EXPECT_TRUE(vase.Hole.IsEmpty());
            continue;
        }
        EXPECT_EQ(code, ExitCode::IntersectionDetected);
        ++deadEnds;
        EXPECT_GE(vase.Hole.Size(), 3u);
        // The foot contributes `count` free edges and the remaining hole the rest. Any other
        // number would mean that the hole and the mesh no longer agree on what is open.
        EXPECT_EQ(CountFreeEdges(vase.Mesh), count + vase.Hole.Size());
        EXPECT_FALSE(vase.Mesh.Convert().HasSelfIntersection(nullptr, nullptr));
        ExpectManifold(vase.Mesh);
    }
    // Without a single dead end among the seeds, the checks above would not have run at all.
    EXPECT_GT(deadEnds, 0);
}

// A box lacks its top and two ends. Along its border all bends are right angles, but for a trace.
TEST(FillHole, ABoxIsClosedAlsoWhereItsCornersAreRounded) {
    Random random(1);
    std::uniform_real_distribution<double> trace(-1e-6, 1e-6);
    // Takes the faces at z = 12, x = 0 and x = 12 away: the centres of their triangles lie on
    // these planes, and no others come within 0.1 of them. What is left open is one border that
    // bends round the box.
    const GPolyhedron trough =
        Shapes::Without(Shapes::GriddedCube(12, 12), [](auto& p) { return p.z > 11.9 || std::abs(p.x - 6) > 5.9; });
    Mesh box(Shapes::Mapped(trough, [&](auto& p) {
        // The braces matter: they draw the three numbers from left to right, whereas arguments in
        // parentheses may be evaluated in any order, and the box would differ between compilers.
        return p + GVector3{trace(random), trace(random), trace(random)};
    }));
    MeshHole hole = MeshHole::AllOf(box).front();
    EXPECT_EQ(FillHole::Compute({.StopIfIntersection = true}, {&box, &hole}), ExitCode::Success);
    EXPECT_NEAR(box.ComputeVolume(), 12 * 12 * 12, 0.01);
    ExpectManifold(box);
}

// Two tubes with square ends hang together by two opposite corners, between which both patches would like an edge. The
// second gets a vertex of its own there.
TEST(FillHole, HolesThatTouchTwiceShareNoEdge) {
    const Points points = {{0, 0, 0},  {2, -3, 0}, {4, 0, 0}, {2, 3, 0}, {0, 0, -9}, {2, -3, -9}, {4, 0, -9},
                           {2, 3, -9}, {2, -3, 1}, {2, 3, 1}, {0, 0, 9}, {2, -3, 9}, {4, 0, 9},   {2, 3, 9}};
    // The rims share vertices 0 and 2 and have two others each, the upper ones raised by 1. The
    // distance from 0 to 2 is 4, shorter than that between the other two, 6. If both patches used
    // this diagonal, four triangles would meet at one edge.
    const std::array<std::array<unsigned, 4>, 2> rims = {{{0, 1, 2, 3}, {0, 9, 2, 8}}},
                                                 ends = {{{4, 5, 6, 7}, {10, 13, 12, 11}}};
    std::vector<Shapes::Corners> corners;
    for (const std::size_t tube : {0, 1})
        for (std::size_t i = 0; i < 4; ++i) {
            const unsigned a = rims[tube][i], b = rims[tube][(i + 1) % 4], c = ends[tube][i],
                           d = ends[tube][(i + 1) % 4];
            corners.insert(corners.end(), {{b, a, c}, {c, d, b}});
        }
    Mesh mesh = Shapes::FromArrays(points, corners);
    // Four sides of two triangles make 8 per tube, so triangle 8 is the first of the second one.
    // The holes are named by triangles because vertices 0 and 2 lie on both rims.
    for (const unsigned firstOfTube : {0u, 8u}) {
        MeshHole hole(&mesh.GetTriangle(firstOfTube), -1);
        EXPECT_EQ(FillHole::Compute({.StopIfIntersection = true}, {&mesh, &hole}), ExitCode::Success);
    }
    ExpectSound(mesh);
}

// A triangle hangs in a hole by its three corners.
TEST(FillHole, HolesAroundAnIslandAreFilledBesideIt) {
    // The centre of a single triangle. The centres of its three neighbours are 0.47, 0.75 and 0.75
    // away, so the bounds of 0.1 and 0.8 take just these and leave the triangle itself. Of 72
    // triangles 69 remain.
    const GPointDouble middle(3 + 2.0 / 3, 3 + 1.0 / 3, 0);
    Mesh mesh = Without(Shapes::Sheet(6, 6), [&](const GPointDouble& p) {
        const double distance = (p - middle).Length();
        return distance > 0.1 && distance < 0.8;
    });
    ASSERT_EQ(mesh.GetTriangleCount(), 69u);
    std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
    ASSERT_EQ(holes.size(), 4u);
    // Skips the first hole, the outline of the sheet. The other three are single triangles, each
    // sharing an edge with the island.
    for (std::size_t i = 1; i < holes.size(); ++i) {
        EXPECT_EQ(holes[i].Size(), 3u);
        EXPECT_EQ(FillHole::Compute({}, {&mesh, &holes[i]}), ExitCode::Success);
    }
    EXPECT_NEAR(mesh.ComputeSurface(), 36.0, 1e-9);
    EXPECT_EQ(mesh.CountPieces(true), 1u);
    ExpectManifold(mesh);
}

TEST(FillHole, TensionContinuesTheSurface) {
    for (const bool isPlanar : {true, false}) {
        const auto topOf = [&](double tension) {
            Mesh mesh = Without(Shapes::Sphere(4), [](const GPointDouble& p) { return p.z > 0.93; });
            // Tension shapes the patch by the normals at the border, so they have to be brought up
            // to date after the cap was cut off.
            mesh.UpdateNormals();
            MeshHole hole = SmallestHole(mesh);
            EXPECT_EQ(isPlanar ? FillHole::Compute({.Tension = tension}, {&mesh, &hole})
                               : FillHole3D::Compute({.ForceFilling = true, .Tension = tension}, {&mesh, &hole}),
                      ExitCode::Success);
            EXPECT_TRUE(mesh.IsClosed());
            ExpectManifold(mesh);
            return mesh.ComputeBoundingBox().GetUpperPt().z;
        };
        // The cut is near z = 0.93 on a sphere of radius 1. Without tension the lid stays about
        // level with it; with a tension of 1 it must rise to the missing pole.
        EXPECT_LT(topOf(0.0), 0.95);
        EXPECT_NEAR(topOf(1.0), 1.0, 0.04);
    }
}

// Ears along its edges are hardly higher than it is rough. Fine rims are shaped with some of their vertices only.
TEST(FillHole, TensionCurvesAPatchInAWavyRoughRimWithoutFolds) {
    const struct {
        unsigned count;
        double roughness;
    } rims[] = {{1002, 0.0006}, {200, 0.0157}};
    for (const auto& [count, roughness] : rims) {
        Testing::Random random(1);
        std::vector<GPointDouble> points;
        // The inner ring comes first, so vertex v is the hole's and count + v its partner further
        // out. For count = 200 the last pair of triangles is {199, 399, 200} and {199, 200, 0}.
        for (const double width : {1.0, 1.02})
            for (unsigned v = 0; v < count; ++v) {
                const double angle = 2.0 * std::numbers::pi * v / count;
                // The radius swings between 0.55 and 1.45 while the height goes up and down three
                // times, a rim that is far from any plane.
                const double r = width * (1.0 + 0.45 * std::sin(2.0 * angle));
                const double height = 0.49 * width * std::sin(3.0 * angle) + random.Number(0.0, roughness);
                points.emplace_back(r * std::cos(angle), r * std::sin(angle), height);
            }
        std::vector<Shapes::Corners> triangles;
        for (unsigned v = 0; v < count; ++v) {
            const unsigned next = (v + 1) % count;
            triangles.insert(triangles.end(), {{v, count + v, count + next}, {v, count + next, next}});
        }
        Mesh mesh(Shapes::FromArrays(points, triangles));
        MeshHole hole(mesh.GetVertex(0));
        ASSERT_EQ(FillHole::Compute({.Tension = 1.0}, {&mesh, &hole}), FillHole::ExitCode::Success);
        EXPECT_GT(mesh.GetVertexCount(), 2 * count);
        for (const Triangle* const t : mesh.Convert().Triangles)
            for (const Triangle* const n : t->Neighbor)
                if (n && n->TableIndex >= triangles.size()) {
                    // A limit on folds: the normals of neighbours must enclose less than 120
                    // degrees. Pairs are looked at as soon as the neighbour is a patch triangle,
                    // which includes the seam between ring and patch.
                    ASSERT_GT(Dot(t->GetNormal(1), n->GetNormal(1)), -0.5) << count;
                }
    }
}

TEST(FillHole, TensionBringsBackWhatIsMissing) {
    // What lies within `radius` of `middle` is cut out, and `distance` tells how far a point is
    // from the ideal surface. For the sphere, 1.38 from the pole reaches down to 1 - 1.38 * 1.38 /
    // 2, about z = 0.05, so nearly half is missing. In the flat face the cut is 6.45 wide around x
    // = 14, just up to the edge at 20.
    const struct {
        const char* name;
        GPolyhedron whole;
        GPointDouble middle;  // of what is cut out
        double radius;
        std::function<double(const GPointDouble&)> distance;
    } cases[] = {
        {"half a sphere", Shapes::Sphere(4), {0, 0, 1}, 1.38, [](auto& p) { return GVector3(p).Length() - 1.0; }},
        {"a pipe's side",
         Shapes::Tube(5, 30, 60, 60),
         {5, 0, 15},
         6.5,
         [](auto& p) { return std::hypot(p.x, p.y) - 5; }},
        {"the top of a ring",
         Shapes::Torus(10, 4, 96, 48),
         {10, 0, 4},
         4.0,
         [](auto& p) { return std::hypot(std::hypot(p.x, p.y) - 10, p.z) - 4; }},
        {"a flat face up to its edge",
         Shapes::GriddedCube(20, 20),
         {14, 10, 30},
         11.9,
         [](auto& p) { return p.z - 20; }},
    };
    for (const auto& [name, whole, middle, radius, distance] : cases) {
        SCOPED_TRACE(name);
        // Works on a copy, because Without consumes what it is given.
        Mesh mesh = Without(GPolyhedron(whole), [&](const GPointDouble& p) { return (p - middle).Length() < radius; });
        mesh.UpdateNormals();
        const std::uint32_t before = mesh.GetVertexCount();
        MeshHole hole = MeshHole::AllOf(mesh).front();
        ASSERT_EQ(FillHole::Compute({.Tension = 1.0}, {&mesh, &hole}), ExitCode::Success);
        ExpectManifold(mesh);
        EXPECT_GT(mesh.GetVertexCount(), before + 100);
        double farthest = 0.0;
        // New vertices stand behind the old ones, so only those of the patch are measured. For the
        // half sphere, 0.02 * 1.38 allows a deviation of about 0.028.
        for (std::uint32_t i = before; i < mesh.GetVertexCount(); ++i)
            farthest = std::max(farthest, std::abs(distance(mesh.GetVertex(i).Position)));
        EXPECT_LT(farthest, 0.02 * radius);
    }
}

// Of a ball, the lid of a bowl brings back what is missing, and more with more tension. Ears that the mean plane would
// make cut the teeth of the border where that leans outwards: then the lid is made in space, by the same normals.
TEST(FillHole, NoTensionTurnsAPatchInsideOut) {
    // A flat lid at height h would give a share of (2 + 3h - h^3) / 4. That is 0.5 for h = 0, so
    // 0.98 demands a real dome. For h = 0.3 it is 0.718, so with a tension of -5 the upper bound
    // of 0.7 demands a dent, and the lower one of 0.1 keeps the bowl from turning inside out.
    const struct {
        double height, tension, least, most;  // volumes, as shares of the ball's
        bool stops;
    } cases[] = {{0.0, 1.0, 0.98, 1.03, false},  {0.0, 1.25, 1.05, 1.3, false},  {0.0, 3.0, 1.15, 1.5, false},
                 {-0.2, 1.0, 0.95, 1.05, false}, {-0.4, 1.0, 0.95, 1.05, false}, {-0.8, 2.0, 0.5, 1.1, false},
                 {-0.6, 1.0, 0.8, 1.05, true},   {0.3, -5.0, 0.1, 0.7, false}};
    for (const auto& [height, tension, least, most, stops] : cases) {
        SCOPED_TRACE(testing::Message() << height << ", tension " << tension);
        Mesh bowl = Without(Shapes::Sphere(4), [&](const GPointDouble& p) { return p.z > height; });
        bowl.UpdateNormals();
        MeshHole hole = MeshHole::AllOf(bowl).front();
        ASSERT_EQ(FillHole::Compute({.StopIfIntersection = stops, .Tension = tension}, {&bowl, &hole}),
                  ExitCode::Success);
        ExpectManifold(bowl);
        const double share = bowl.ComputeVolume() / (4.0 / 3.0 * std::numbers::pi);
        EXPECT_TRUE(share > least && share < most) << share;
    }
}

// Triangles without area lie at both ends of the hole. Between their normals, a curved patch would fly off farther with
// each round, and never be fine enough.
TEST(FillHole, APatchThatNeverSettlesStaysLevel) {
    const GPolyhedron sheet = Shapes::Without(
        Shapes::Sheet(8, 8), [](const GPointDouble& p) { return p.x > 2 && p.x < 6 && p.y > 3 && p.y < 5; });
    Mesh mesh = Shapes::Mapped(sheet, [](const GPointDouble& p) {
        // Left and right of the window, the points at y = 3, 4 and 5 all move to y = 4. The
        // triangles between them lose their area and have no proper normal, and they border on
        // both ends of the hole.
        return std::abs(p.x - 4) >= 2 && std::abs(p.y - 4) <= 1 ? GPointDouble(p.x, 4, 0) : p;
    });
    mesh.UpdateNormals();
    std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
    MeshHole& hole = *std::ranges::min_element(holes, {}, &MeshHole::Size);
    ASSERT_EQ(FillHole::Compute({.Tension = 1.0}, {&mesh, &hole}), ExitCode::Success);
    // Exactly zero: the patch has to stay in the plane of the sheet, not just close to it.
    for (const MeshVertex* const v : mesh.Convert().Vertices) ASSERT_EQ(v->Position.z, 0.0);
}

// A small cube hovers over the flat patch, and in the way of the curved one. In either case the triangles are even.
TEST(FillHole, APatchIsOnlyCurvedWhereItCutsNothing) {
    for (const bool stops : {false, true}) {
        Mesh mesh = Without(Shapes::Sphere(4), [](const GPointDouble& p) { return p.z > 0.93; });
        // The cube spans z = 0.96 to 1.01. The flat lid near 0.93 passes below it, and a dome that
        // reaches up to 1 runs into it.
        mesh.AddMesh(Mesh(Shapes::Cube(0.05, {-0.02, -0.02, 0.96})), false, nullptr);
        mesh.UpdateNormals();
        MeshHole hole = SmallestHole(mesh);
        const std::uint32_t before = mesh.GetVertexCount();
        EXPECT_EQ(FillHole::Compute({.StopIfIntersection = stops, .Tension = 1.0}, {&mesh, &hole}), ExitCode::Success);
        // Holds for both runs, so the flat patch that takes the place of the curved one must be
        // refined as well.
        EXPECT_GT(mesh.GetVertexCount(), before + 20);
        EXPECT_TRUE(mesh.IsClosed());
        // Without StopIfIntersection the dome is kept although it cuts the cube; with it, the
        // result must be free of intersections.
        EXPECT_EQ(mesh.Convert().HasSelfIntersection(nullptr, nullptr), !stops);
    }
}

TEST(FillHole, HolesWithoutRoomForATriangle) {
    Mesh mesh(Shapes::Cube());
    MeshHole hole;
    EXPECT_EQ(FillHole::Compute({}, {&mesh, &hole}), ExitCode::InvalidHole);
    // Parts two neighbours along their common edge by clearing the links on both sides. That
    // leaves a hole of two edges between the same two vertices, in which no triangle has room.
    Triangle &t = mesh.GetTriangle(0), &other = *t.Neighbor[0];
    *std::ranges::find(other.Neighbor, &t) = t.Neighbor[0] = nullptr;
    hole = MeshHole(&t, 0);
    // The length is checked before anything is done, so the hole remains usable for the next call.
    // That one closes it by joining the edges, and the cube keeps its 12 triangles.
    EXPECT_EQ(FillHole::Compute({.MaxTriLength = -1.0}, {&mesh, &hole}), ExitCode::InvalidMaxTriLength);
    EXPECT_EQ(FillHole::Compute({}, {&mesh, &hole}), ExitCode::Success);
    EXPECT_TRUE(mesh.IsClosed());
    EXPECT_EQ(mesh.GetTriangleCount(), 12u);
}

// The outline of a sheet would be left open anyway when intersections matter. The invalid length
// has to be reported all the same, not hidden by that other reason.
TEST(FillHole, AnInvalidLengthIsToldOfAnyBorder) {
    Mesh sheet(Shapes::Sheet(2, 2));
    MeshHole outline = SmallestHole(sheet);
    EXPECT_EQ(FillHole::Compute({.MaxTriLength = 0.0, .StopIfIntersection = true}, {&sheet, &outline}),
              ExitCode::InvalidMaxTriLength);
}

// ---- Holes that are given as polylines

auto Fill(Mesh& mesh, const FillContours::Input& input) {
    FillContours::InOut inOut{&mesh};
    return FillContours::Compute(input, inOut);
}

TEST(FillContours, FillsWhatLiesOnFreeEdges) {
    for (const bool isPlanar : {true, false}) {
        Mesh mesh = SheetWithWindow();
        const Multiline window = SmallestHole(mesh).ToMultiline();
        Points reversed;
        for (const GPointDouble& p : window) reversed.insert(reversed.begin(), p);
        // Only one of the two lines along the window can be filled. The others have no hole to
        // close: one is empty, one has two points away from the mesh, and one is a single point.
        const std::vector contours{Multiline(reversed), Multiline(), Multiline(Points{{0, 0, 5}, {1, 0, 5}}), window,
                                   Multiline(Points{{1, 1, 1}})};
        const auto [output, code] = Fill(mesh, {contours, true, isPlanar});
        EXPECT_EQ(code, FillContours::ExitCode::Success);
        std::vector<unsigned> sizes;
        for (const Multiline& line : output.UnfilledContours) sizes.push_back(line.GetPointCount());
        // Unfilled lines come back from last to first: the single point, the window, and the line
        // of two points. The window counts 17, as a closed line repeats its first point after 16
        // edges. The empty line isn't returned.
        EXPECT_EQ(sizes, (std::vector<unsigned>{1, 17, 2}));
        EXPECT_NEAR(mesh.ComputeSurface(), 100.0, 1e-9);
        EXPECT_EQ(mesh.GetVertexCount(), 113u);
        ExpectManifold(mesh);
    }
}

// Vertices of the seam give way to those of the other half, which the search octree has to learn. Those that have
// another triangle elsewhere stay.
TEST(FillContours, FillsAWindowAcrossAnUnweldedSeam) {
    const auto halfOf = [](bool isLeft) {
        // Each half keeps its own side of x = 20 and lacks its part of the square from 19 to 21.
        // Put together but not joined, they have two vertices at each point of the seam.
        return Shapes::Without(Shapes::Sheet(40, 40), [=](const GPointDouble& p) {
            return (p.x < 20.0) != isLeft || std::max(std::abs(p.x - 20.0), std::abs(p.y - 20.0)) < 1.0;
        });
    };
    Mesh mesh(Shapes::Together(halfOf(true), halfOf(false)));
    GPolyhedron& polyhedron = mesh.Convert();
    // A copy, because the loop adds vertices to the table it would otherwise walk through.
    const std::vector<MeshVertex*> vertices(polyhedron.Vertices.begin(), polyhedron.Vertices.end());
    for (MeshVertex* const v : vertices) {
        // Both halves have a vertex at (20, 19, 0), a corner of the window. Each gets an upright
        // triangle of its own, so it is still in use after the patch has chosen one of the two.
        if (!(v->Position == GPointDouble(20, 19, 0))) continue;
        auto *const a = new MeshVertex(GPointDouble(20, 19, 1)), *const b = new MeshVertex(GPointDouble(20, 18, 1));
        for (MeshVertex* const end : {a, b}) polyhedron.Vertices.RecordNewElm(end);
        polyhedron.InsertInTable(new Triangle(v, a, b));
        a->TriUsing = b->TriUsing = polyhedron.Triangles[polyhedron.Triangles.size() - 1];
    }
    // Built after the extra triangles and before the filling: the tree has to be complete at
    // first, and has to follow when vertices are replaced.
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const double area = mesh.ComputeSurface();
    const std::vector window{Multiline(Points{{19, 19, 0},
                                              {19, 20, 0},
                                              {19, 21, 0},
                                              {20, 21, 0},
                                              {21, 21, 0},
                                              {21, 20, 0},
                                              {21, 19, 0},
                                              {20, 19, 0},
                                              {19, 19, 0}})};
    EXPECT_EQ(Fill(mesh, {.Contours = window, .IsFilling2D = true}).ExitCode, FillContours::ExitCode::Success);
    EXPECT_NEAR(mesh.ComputeSurface(), area + 4.0, 1e-9);
    ExpectSound(mesh);
}

// The border passes their common place twice, each time with another vertex. Neither is in the way of the other's ears.
TEST(FillContours, HolesThatTouchAreFilledWhereverTheyLie) {
    for (const GVector3& place : {GVector3(), GVector3(512'345.678, 5'412'345.678, 321.5)}) {
        for (const auto& [isPlanar, createsVertices] : {std::pair{true, false}, {false, false}, {true, true}}) {
            SCOPED_TRACE(testing::Message() << "at " << place.x << (isPlanar ? ", in a plane" : ", in space")
                                            << (createsVertices ? ", where edges may be missing" : ""));
            Mesh mesh = Without(Shapes::Sheet(8, 8), [](const GPointDouble& p) {
                return (p.x > 1 && p.x < 2 && p.y > 1 && p.y < 2) || (p.x > 2 && p.x < 5 && p.y > 2 && p.y < 5);
            });
            mesh.Translate(place);
            Data::Surface::Details::SeparateFans(mesh.Convert(), Data::Surface::Details::FanOf::Links);
            // The line round both squares, which goes through (2, 2) twice. As a polyline it
            // carries places only, so it has to be matched with the right vertex on each pass.
            const std::vector holes{MeshHole::AllOf(mesh).at(1).ToMultiline()};
            const auto [output, code] = Fill(mesh, {.Contours = holes,
                                                    .ReturnUnfilledContours = true,
                                                    .IsFilling2D = isPlanar,
                                                    .CreateMissingVertices = createsVertices});
            EXPECT_TRUE(output.UnfilledContours.empty());
            // Full again, 54 + 10. The tolerance is wider than for other sheets, because
            // coordinates in the millions leave fewer digits for the area.
            EXPECT_NEAR(mesh.ComputeSurface(), 64.0, 1e-6);
            ExpectManifold(mesh);
        }
    }
}

TEST(FillContours, CreatesMissingVertices) {
    // The first three points lie on one side of the sheet and the other three where the mesh has
    // nothing. The sheet with its 9 vertices and area 4 gains 3 vertices and an area of 3.5, which
    // gives the 12 and 7.5 below.
    const std::vector porch{Multiline(Points{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {2.5, -1, 0}, {1, -2, 0}, {0, -1, 0}})};
    for (const bool isPlanar : {true, false}) {
        Mesh mesh(Shapes::Sheet(2, 2));
        EXPECT_TRUE(Fill(mesh, {porch, true, isPlanar, true, true}).Output.UnfilledContours.empty());
        EXPECT_EQ(mesh.GetVertexCount(), 12u);
        EXPECT_NEAR(mesh.ComputeSurface(), 7.5, 1e-9);
        EXPECT_EQ(mesh.CountPieces(false), 1u);
        ExpectManifold(mesh);
    }
    Mesh mesh(Shapes::Sheet(2, 2));
    const std::vector<MeshHole> holes = MeshHole_Helpers::ConvertFromMultilines(mesh, porch);
    ASSERT_EQ(holes.size(), 1u);
    EXPECT_EQ(holes[0].Size(), 6u);
    EXPECT_FALSE(ListHelpers::CheckIntegrity(holes[0])) << "four edges have no triangle";
    // The middle place lies halfway along an edge, not on a vertex, so only two of the three are
    // found.
    EXPECT_EQ(MeshHole_Helpers::FindCorrespondingVertices(mesh, {{1, 0, 0}, {0.5, 0, 0}, {2, 2, 0}}).size(), 2u);
}

// Three sectors meet in a point, each with a vertex of its own, and the second contour begins at one of them.
TEST(FillContours, LeavesVerticesThatFurtherContoursNeed) {
    Points points{{0, 0, 0}};
    std::vector<Shapes::Corners> corners;
    for (unsigned i = 0; i < 6; ++i) {
        const double angle = std::numbers::pi * i / 3.0;
        points.emplace_back(std::cos(angle), std::sin(angle), 0.0);
        // Every other sector gets a triangle: {0, 1, 2}, {0, 3, 4} and {0, 5, 6}. The gaps between
        // them meet in the centre.
        if (i % 2 == 0) corners.push_back({0, i + 1, i + 2});
    }
    points.emplace_back(1.0, -0.5, 0.0);  // the mesh has no such edges
    const auto through = [&](const std::vector<int>& indices) {
        Points places;
        for (const int i : indices) places.push_back(points[i]);
        return Multiline(places);
    };
    for (const bool isPlanar : {true, false}) {
        Mesh mesh = Shapes::FromArrays(points, corners);
        Data::Surface::Details::SeparateFans(mesh.Convert(), Data::Surface::Details::FanOf::Links);
        // The first line goes round two of the gaps and passes the centre in between; the second
        // starts and ends there too. Filling the first joins vertices at the centre, and the one
        // that the second line relies on must survive.
        const std::vector contours{through({0, 3, 2, 0, 5, 4, 0}), through({0, 7, 6, 0})};
        EXPECT_EQ(Fill(mesh, {contours, true, isPlanar, true, true}).ExitCode, FillContours::ExitCode::Success);
    }
}

TEST(FillContours, MakesOutlinesConvex) {
    const Mesh bay = Without(Shapes::Sheet(6, 6), [](const GPointDouble& p) { return p.x > 1 && p.x < 4 && p.y > 2; });
    const Mesh dart(Shapes::FromArrays({{0, 0, 0}, {1, 1, 0}, {2, 0, 0}, {1, 3, 0}}, {{0, 1, 3}, {1, 2, 3}}));
    // Copies the mesh, since it is filled. The bay lacks 3 by 4 of 36, and the dart has an area of
    // 2 and a notch of 1, so the expected areas are those of the convex outlines.
    for (auto [mesh, area] : {std::pair{bay, 36.0}, {dart, 3.0}}) {
        const std::vector outline{SmallestHole(mesh).ToMultiline()};
        FillContours::Input input{.Contours = outline, .ReturnUnfilledContours = true, .DoConvexContour = true};
        const HandledExceptions handled;
        EXPECT_EQ(Fill(mesh, input).ExitCode, FillContours::ExitCode::UnexpectedError);
        // This direction lies in the plane of the sheet, from where the outline has no area. It is
        // refused like the missing one; both calls leave the mesh as it was, so the same outline
        // serves for the third.
        input.ViewDirection = GVector3(1, 0, 0);
        EXPECT_EQ(Fill(mesh, input).ExitCode, FillContours::ExitCode::UnexpectedError);
        EXPECT_EQ(handled.Count<Exception::BadDirectionPoly>(), 2);
        input.ViewDirection = GVector3(0, 0, -1);
        // The outer border stays open on purpose once it is convex, and is returned as the one
        // unfilled line.
        EXPECT_EQ(Fill(mesh, input).Output.UnfilledContours.size(), 1u);
        EXPECT_NEAR(mesh.ComputeSurface(), area, 1e-9);
        ExpectManifold(mesh);
    }
}

TEST(FillContours, TellsOfAStop) {
    Mesh mesh = SheetWithWindow();
    const std::vector window{SmallestHole(mesh).ToMultiline()};
    General::Thermometer progress;
    // Asked for before the start, so the filling has no chance to finish.
    progress.RequestStop();
    const HandledExceptions handled;
    const auto [output, code] =
        Fill(mesh, {.Contours = window, .ReturnUnfilledContours = true, .IsFilling2D = true, .ProgressBar = &progress});
    EXPECT_EQ(code, FillContours::ExitCode::HoleFailed);
    ASSERT_EQ(output.UnfilledContours.size(), 1u);
    // The line must come back whole: 16 edges and the repeated first point make 17, the same as
    // for the window that is still in the mesh.
    EXPECT_EQ(output.UnfilledContours[0].GetPointCount(), SmallestHole(mesh).Size() + 1);
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
