/*
 * Fills holes in generated shapes and checks the meshes that come out. FillAll takes every hole of
 * a mesh through the whole algorithm, while the later tests hand small patches made by hand
 * straight to the fusion stage, or look at the tetrahedra before any surface grows. The mesh is
 * changed in place, so a test that compares with the state before keeps the shape, a clone or a
 * count. The expected numbers of free edges, triangles and bodies follow from how the shapes are
 * built.
 */
#include "kyl/algo/reconstruction/hole/FillHoleVolumic.h"

#include <gtest/gtest.h>

#include "kyl/algo/reconstruction/hole/FillHoleVolumicStages.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/volume/PolyVolumeTriangleInserter.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using ExitCode = FillHoleVolumic::ExitCode;

// The defaults set practically no limit to the length of new edges and leave the patches without
// tension. The mesh is changed even where a caller ignores the result.
auto FillAll(Mesh& mesh, double maxSqEdgeLength = 1e38, double tension = 0.0) {
    FillHoleVolumic::InOut inOut{mesh};
    return FillHoleVolumic::Compute({MeshHole::AllOf(mesh), maxSqEdgeLength, tension}, inOut);
}

// Around the centres of the faces of the icosahedron that it stems from.
GPolyhedron SphereWithTwentyHoles() {
    // Each face normal gives the middle of one hole, and the index of the face its size: the
    // radius grows from 0.06 for face 0 to 0.06 + 0.008 * 19 = 0.212 for the last, so that one run
    // meets small and large holes.
    const GPolyhedron icosahedron = Shapes::Sphere(0);
    return Shapes::Without(Shapes::Sphere(4), [&](const GPointDouble& p) {
        return std::ranges::any_of(icosahedron.Triangles, [&](const Triangle* t) {
            return (GVector3(p) - t->GetNormal(1)).Length() < 0.06 + 0.008 * t->TableIndex;
        });
    });
}

// As a cut through it leaves a pipe, with a toothed rod in it.
GPolyhedron PipeAroundRod() {
    // A mirrored tube keeps its shape but its triangles are turned round. That makes the wall of
    // radius 1.5 face the axis, as the inside of a pipe must.
    const auto mirrored = [](const GPointDouble& p) { return GPointDouble(-p.x, p.y, p.z); };
    const auto toothed = [](const GPointDouble& p) {
        // The factor runs from 0.5 to 1.5, nine times around. The rod of radius 0.9 so reaches
        // from 0.45 to 1.35 and stays clear of the inner wall at 1.5; a larger amplitude would
        // make the input cross itself.
        const double reach = 1.0 + 0.5 * std::sin(9.0 * std::atan2(p.y, p.x));
        return GPointDouble(reach * p.x, reach * p.y, p.z);
    };
    return Shapes::Together(Shapes::Together(Shapes::Tube(2.0, 3.0), Shapes::Mapped(Shapes::Tube(1.5, 3.0), mirrored)),
                            Shapes::Mapped(Shapes::Tube(0.9, 3.0, 90), toothed));
}

TEST(FillHoleVolumic, ClosesHolesWithoutCrossingsOrNewVertices) {
    const auto uneven = [](const GPointDouble& p) {
        return GPointDouble(p.x, p.y, p.z + 0.05 * std::sin(40.0 * p.x + 70.0 * p.y));
    };
    // A power of two scales the coordinates without rounding, so only the size differs from the
    // shape that is also tested at full scale.
    const auto tiny = [](const GPointDouble& p) { return p * 0x1p-16; };
    // At radius 2 this lifts a point by 2e-15. The rim is flat for any practical purpose, yet its
    // points no longer lie exactly in one plane.
    const auto rounded = [](const GPointDouble& p) {
        return GPointDouble(p.x, p.y, p.z + 1e-15 * std::hypot(p.x, p.y));
    };
    // Its squares are cut by either diagonal in the tetrahedra.
    const auto saddle = [](const GPointDouble& p) {
        // At 4 along x the surface rises by 16 / 12, about 1.33, and at 4 along y it sinks by as
        // much, so no plane holds the rim of the hole.
        return GPointDouble(p.x, p.y, p.z + (p.x * p.x - p.y * p.y) / 12.0);
    };
    // The value 9 for the lower half lies outside the ranges asked for below, which keeps holes to
    // the upper side.
    const auto fromAxis = [](const GPointDouble& p) { return p.z > 0.0 ? std::hypot(p.x, p.y) : 9.0; };
    const auto isInGap = [](const GPointDouble& p) { return p.x > 0.0 && std::abs(p.y) < 0.4 && p.z > 0.0; };
    const struct {
        const char* name;
        GPolyhedron mesh;
        // Vertices minus edges plus faces, summed over the closed bodies: 2 for a ball, 0 for a
        // ring. The pipe around the rod gives 0 + 2. The island must also give 2, since a lid on
        // each of its two rims would leave two bodies and give 4.
        int eulerNumber;
    } cases[] = {
        {"twenty holes", SphereWithTwentyHoles(), 2},
        {"map coordinates", Shapes::Moved(SphereWithTwentyHoles(), {4e5, 5e6, 300}), 2},
        {"tube", Shapes::Tube(1.0, 3.0), 2},
        {"pipe around a rod", PipeAroundRod(), 2},
        {"uneven cut", Shapes::Mapped(PipeAroundRod(), uneven), 2},
        {"rounded cut", Shapes::Mapped(PipeAroundRod(), rounded), 2},
        {"tiny", Shapes::Mapped(PipeAroundRod(), tiny), 2},
        {"twenty tiny holes", Shapes::Mapped(SphereWithTwentyHoles(), tiny), 2},
        {"boxes that touch",
         Shapes::Without(Shapes::Together(Shapes::Cube(), Shapes::Cube(1.0, {1, 1, 0})),
                         [](auto& p) { return p.z == 1.0; }),
         4},
        {"boxes side by side",
         Shapes::Without(Shapes::Together(Shapes::Cube(), Shapes::Cube(1.0, {1, 0.3, 0})),
                         [](auto& p) { return p.z == 1.0; }),
         4},
        {"torus", Shapes::Without(Shapes::Torus(2.0, 0.5, 48, 24), isInGap), 0},
        {"island", Shapes::Without(Shapes::Sphere(3), [&](auto& p) { return std::abs(fromAxis(p) - 0.4) < 0.12; }), 2},
        {"flat",
         Shapes::Without(Shapes::GriddedCube(10, 2.0, {-1, -1, -1}), [&](auto& p) { return fromAxis(p) < 0.6; }), 2},
        {"saddle",
         Shapes::Without(Shapes::Mapped(Shapes::GriddedCube(40, 20.0, {-10, -10, -10}), saddle),
                         [](const GPointDouble& p) { return GVector3(p.x, p.y, p.z - 10).Length() < 5.0; }),
         2},
        // Some notches are one triangle deep, and their ends are joined in the mesh.
        {"ragged half",
         Shapes::Without(Shapes::Sphere(3),
                         [](auto& p) { return p.z + 0.02 * std::sin(40.0 * p.x + 70.0 * p.y) > 0.0; }),
         2},
        {"over an edge", Shapes::Without(Shapes::GriddedCube(10, 2.0, {-1, -1, -1}), isInGap), 2},
    };
    for (const auto& [name, shape, eulerNumber] : cases) {
        SCOPED_TRACE(name);
        Mesh mesh{GPolyhedron(shape)};
        const auto [output, code] = FillAll(mesh);
        EXPECT_EQ(code, ExitCode::Success);
        EXPECT_EQ(output.OpenEdges, 0u);
        ExpectSolid(mesh, eulerNumber);
        ExpectSound(output.Mesh);
        // The shape itself was only copied, so it still has the count from before the filling.
        EXPECT_EQ(mesh.GetVertexCount(), shape.Vertices.size());
        // A closed mesh with the right Euler number may still run through itself, for instance
        // where a lid of the pipe cuts the rod.
        EXPECT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
    }
}

TEST(FillHoleVolumic, LeavesOpenWhatIsTooWideOrBlocked) {
    Mesh wide(Shapes::Tube(1.0, 3.0));
    // Each rim has 32 edges. The limit allows a length of 0.5, and a chord over two edges, about
    // 0.39, would pass; both rims must stay whole all the same, so no partial patch may be left
    // behind.
    EXPECT_EQ(FillAll(wide, 0.25).Output.OpenEdges, 64u);
    EXPECT_EQ(CountFreeEdges(wide), 64u);

    Mesh pierced(Shapes::Together(Shapes::Tube(1.0, 3.0), Shapes::Cylinder(0.2, 1.0, 8, 1)));
    // The radius tells the vertices of the cylinder, at most 0.2 from the axis, from those of the
    // tube at 1. Only the cylinder moves, and then stands in the way at one end.
    for (MeshVertex* const v : pierced.Convert().Vertices)
        if (std::hypot(v->Position.x, v->Position.y) < 0.5) v->Position.z -= 0.5;
    // One rim stays open, and the other is closed as usual: a blocked hole must not spoil the
    // rest.
    EXPECT_EQ(FillAll(pierced).Output.OpenEdges, 32u);
    EXPECT_FALSE(pierced.Convert().HasSelfIntersection(nullptr, nullptr));
}

// Its outline could only be closed by what lies on it; the hole and the island in it are filled all the same.
TEST(FillHoleVolumic, AFlatSheetKeepsItsOutline) {
    // The larger of the two offsets makes square outlines: the gap lies between a 2 by 2 island
    // and a 6 by 6 hole.
    const auto fromMiddle = [](const GPointDouble& p) { return std::max(std::abs(p.x - 5.0), std::abs(p.y - 5.0)); };
    Mesh sheet(Shapes::Without(Shapes::Sheet(10, 10),
                               [&](const GPointDouble& p) { return fromMiddle(p) > 1.0 && fromMiddle(p) < 3.0; }));
    EXPECT_EQ(FillAll(sheet).Output.OpenEdges, 40u);
    // The gap has 36 - 4 = 32 units of area and the rest 68. A second layer on the sheet would
    // give more than 100.
    EXPECT_NEAR(sheet.ComputeSurface(), 100.0, 1e-9);
    ExpectSound(sheet);
}

TEST(FillHoleVolumic, TensionCurvesThePatches) {
    Mesh flat(SphereWithTwentyHoles()), curved = flat.Clone();
    // Only the copy that gets tension has its normals updated, and this happens before the
    // filling.
    curved.UpdateNormals();
    FillAll(flat);
    ASSERT_EQ(FillAll(curved, 1e38, 1.0).ExitCode, ExitCode::Success);
    ExpectSolid(curved);
    const double whole = Mesh(Shapes::Sphere(4)).ComputeVolume();
    // Flat patches cut off the caps of the sphere. The curved ones must win back more than half of
    // that volume, and the absolute value also refuses patches that bulge too far.
    EXPECT_LT(std::abs(whole - curved.ComputeVolume()), 0.5 * (whole - flat.ComputeVolume()));

    // A small cube hovers over the flat patch, and in the way of the curved one.
    const GPolyhedron open = Shapes::Without(Shapes::Sphere(4), [](const GPointDouble& p) { return p.z > 0.93; });
    // The cube spans z from 0.96 to 1.01, above the rim near 0.93 and across the top of the sphere
    // at 1. The hole must be closed even so, without touching the cube.
    Mesh guarded(Shapes::Together(open, Shapes::Cube(0.05, {-0.02, -0.02, 0.96})));
    guarded.UpdateNormals();
    EXPECT_EQ(FillAll(guarded, 1e38, 1.0).Output.OpenEdges, 0u);
    EXPECT_FALSE(guarded.Convert().HasSelfIntersection(nullptr, nullptr));
}

TEST(FillHoleVolumic, RefusesBadInput) {
    Mesh empty, tube(Shapes::Tube(1.0, 3.0));
    EXPECT_EQ(FillAll(empty).ExitCode, ExitCode::EmptyMesh);
    EXPECT_EQ(FillAll(tube, -1.0).ExitCode, ExitCode::NegativeLength);
    FillHoleVolumic::InOut inOut{tube};
    EXPECT_EQ(FillHoleVolumic::Compute({{}}, inOut).ExitCode, ExitCode::EmptyHoles);
    std::vector<MeshHole> holes = MeshHole_Helpers::ExtractAllHoles(tube, nullptr);
    // One hole without any cells among good ones makes the whole call fail, and the good ones must
    // then stay open too.
    holes.emplace_back();
    EXPECT_EQ(FillHoleVolumic::Compute({holes}, inOut).ExitCode, ExitCode::ExceptionOccurred);
    EXPECT_EQ(CountFreeEdges(tube), 64u);
}

// A pyramid that lacks half of its base. The patch has the other diagonal, or covers only a part of the border.
TEST(FillHoleVolumic, FusionReplacesWhatAPatchCovers) {
    const std::vector<GPointDouble> points = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0.5, 0.5, 1}};
    const std::vector<Shapes::Corners> sides = {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}};
    const auto fuse = [&](Mesh& mesh, const std::vector<Shapes::Corners>& patch, bool checkBorderMatch) {
        Mesh filled(Shapes::FromArrays(points, patch));
        Data::Surface::SubMesh all(mesh.Convert());
        // The patch has vertices of its own, which are matched to those of the mesh by position.
        // The result is the number of triangles added.
        return FillHoleVolumic_internal_helper::FuseOriginalAndFilled(filled, all, mesh, checkBorderMatch).size();
    };
    std::vector<Shapes::Corners> withHalf = sides;
    withHalf.push_back({0, 2, 1});
    Mesh half(Shapes::FromArrays(points, withHalf)), open(Shapes::FromArrays(points, sides));
    // The border of the patch meets free edges at 2-3 and 3-0, but at 0-1 and 1-2 it meets the
    // half base. That triangle is replaced, and two new ones take its place.
    EXPECT_EQ(fuse(half, {{0, 3, 1}, {1, 3, 2}}, true), 2u);
    ExpectSolid(half);
    // The edge 3-1 has no partner in the mesh, so only two of the three edges are matched. The
    // strict check refuses this, and the lenient one below accepts it.
    EXPECT_EQ(fuse(open, {{0, 3, 1}}, true), 0u);
    EXPECT_EQ(fuse(open, {{0, 3, 1}}, false), 1u);
    // Of four free edges the patch closes two and brings a new one: 4 - 2 + 1 = 3.
    EXPECT_EQ(CountFreeEdges(open), 3u);
}

// A ring between a frame and an island, but for one triangle: only its outer loop lies wholly on the mesh.
TEST(FillHoleVolumic, APatchIsStitchedWhereverItMeetsTheMesh) {
    const std::vector<GPointDouble> points = {{-4, -3, 0}, {4, -3, 0}, {0, 5, 0},  {-1, -1, 0}, {1, -1, 0},
                                              {0, 1, 0},   {0, 0, -5}, {0, -2, 0}, {0, -2, 1},  {0.1, -2, 1}};
    // The last triangle is there for its corner 7, which the ring uses. A piece with a vertex that
    // the mesh lacks would be dropped.
    Mesh mesh(Shapes::FromArrays(points, {{1, 0, 6}, {2, 1, 6}, {0, 2, 6}, {3, 4, 5}, {7, 8, 9}}));
    Mesh filled(
        Shapes::FromArrays(points, {{0, 1, 7}, {0, 7, 3}, {1, 4, 7}, {1, 2, 4}, {2, 5, 4}, {2, 0, 5}, {0, 3, 5}}));
    filled.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
    Data::Surface::SubMesh all(mesh.Convert());
    // The inner loop 3-5-4-7 finds partners for only two of its four edges, so the outer loop
    // alone gets the piece accepted. The two are stitched nevertheless; left unstitched they would
    // add four free edges to the count below.
    ASSERT_EQ(FillHoleVolumic_internal_helper::FuseOriginalAndFilled(filled, all, mesh, true).size(), 7u);
    EXPECT_EQ(CountFreeEdges(mesh), 6u);  // of the gap, and of the triangle that lends the mesh its tip
}

TEST(FillHoleVolumic, AStopLeavesTheMeshAsItWas) {
    const HandledExceptions handled;
    for (const double fraction : {0.0, 0.1, 0.5}) {
        Mesh mesh(SphereWithTwentyHoles());
        const std::size_t count = mesh.GetTriangles().size();
        StoppingGauge gauge(fraction);
        FillHoleVolumic::InOut inOut{mesh};
        EXPECT_EQ(FillHoleVolumic::Compute({.Holes = MeshHole::AllOf(mesh), .ProgressBar = &gauge}, inOut).ExitCode,
                  ExitCode::ExceptionOccurred);
        EXPECT_EQ(mesh.GetTriangles().size(), count);
        // An equal count alone wouldn't show triangles that had been exchanged or lost their
        // neighbours.
        ExpectSound(mesh);
    }
}

TEST(PolyVolumeFillHoleHelpers, ForcedTrianglesAreFoundAgain) {
    using namespace PolyVolumeFillHoleHelpers;
    Mesh mesh(Shapes::Tube(1.0, 1.0, 8, 2));
    SubMesh all(mesh.Convert());
    GPolyVolum volume(all.ComputeBoundingBox(), 2.0);
    PolyVolumeTriangleInserter inserter(volume);
    GPolyCont contour;
    ASSERT_TRUE(InitFromMesh(inserter, volume, contour, all, true, nullptr));
    for (const Triangle* const t : all.GetTriangles()) {
        Data::Primitive::GTetFace face;
        // The list holds the triangles that the tetrahedra refused. Any other must be a face
        // there, and the map must lead from that face back to the same triangle.
        if (std::ranges::count(contour.triangleMap->triangles, t)) continue;
        ASSERT_TRUE(TriangleExistsInTetrahedrization(*t, volume, &face));
        EXPECT_EQ(contour.triangleMap->FindTriangle({face.Tetrah, face.Face}), t);
    }
    const MeshVertex stranger(GPointDouble(0.1, 0.2, 0.3));
    // One vertex unknown to the tetrahedra empties the whole result, though the other is known.
    EXPECT_TRUE(ConvertFromMeshVertexToTetraVertex({all.GetVertices()[0], &stranger}, volume).empty());
    EXPECT_TRUE(CheckInvertedTrianglesOnBorder(mesh));
    // The two triangles run along their common edge in opposite directions, as they should, but
    // the second folds back over the first at an angle of about 6 degrees.
    EXPECT_FALSE(CheckInvertedTrianglesOnBorder(
        Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 1, 0.1}}, {{0, 1, 2}, {1, 0, 3}})));
}

TEST(HardMeshes, FillHoleVolumic) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        Mesh filled = mesh.Clone();
        const auto [output, code] = FillAll(filled);
        c.ExpectSound(filled);
        // Fusion may delete triangles that a patch replaces, but the mesh must not end up with
        // fewer than before.
        EXPECT_GE(filled.GetTriangleCount(), mesh.GetTriangleCount());
        if (CountFreeEdges(mesh) > 0 && c.Succeeds(code == ExitCode::Success, {"no area"})) {
            // The reported and the counted edges need only agree on whether anything is open, not
            // on the number.
            EXPECT_EQ(output.OpenEdges == 0, CountFreeEdges(filled) == 0);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
