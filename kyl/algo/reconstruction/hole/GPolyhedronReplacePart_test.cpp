/*
 * Runs ReplacePart_Private on shapes whose result can be worked out by hand, and compares area,
 * volume, free edges or Euler number. A helper turns a condition on corners into the unselected
 * region, starts the replacement and returns its code; the last test marks a single triangle
 * itself. Where a run is refused, the mesh is checked as well, since a piece that fails has to
 * keep its triangles.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;
using Outcome = GPolyhedron::ReplaceResult;

// The region has the triangles with a corner for which the condition holds.
short Replace(GPolyhedron& mesh, double tension, const std::function<bool(const GPointDouble&)>& isInRegion) {
    // What is unselected gets replaced. Flags are only cleared here, so the mesh has to come in
    // with the rest selected.
    for (Triangle* const t : mesh.Triangles)
        if (isInRegion(t->Corner(0)) || isInRegion(t->Corner(1)) || isInRegion(t->Corner(2)))
            t->Flags &= std::uint8_t(~Triangle::SelectedFlag);
    return mesh.ReplacePart_Private(tension);
}

double FromCentre(const GPointDouble& p) { return std::hypot(p.x - 8.0, p.y - 8.0); }

TEST(ReplacePart, ABumpLeavesThePlaneAndOtherPiecesStay) {
    const auto bump = [](double x, double y) { return std::max(0.0, 3.0 - FromCentre({x, y, 0})); };
    // The cube lies wholly above z = 0, so none of it stays selected. Such a piece is passed over
    // and keeps its area of 6, while the sheet becomes flat again with 16 * 16 = 256.
    GPolyhedron mesh = Shapes::Together(Shapes::Sheet(16, 16, bump), Shapes::Cube(1.0, {20, 0, 5}));
    ASSERT_EQ(Replace(mesh, 0.0, [](const GPointDouble& p) { return p.z > 0.0; }), Outcome::Done);
    ExpectSound(mesh);
    EXPECT_NEAR(mesh.GetSurface(), 256.0 + 6.0, 1e-9);
    EXPECT_EQ(CountFreeEdges(mesh), 64u);
    EXPECT_EQ(mesh.CountSelectedTriangles(), mesh.Triangles.size());
}

TEST(ReplacePart, AHoleInTheRegionIsClosedWithTheIslandOnItAndOthersStayOpen) {
    GPolyhedron mesh = Shapes::Without(Shapes::Sheet(16, 16), [](const GPointDouble& c) {
        return FromCentre(c) < 1.0 || (int(c.x) == 1 && int(c.y) == 1);
    });
    // The ring takes corners 3.2 to 4.8 from the centre and so doesn't touch the hole there. Once
    // it is gone, the selected island between them is a part of its own, and only the largest part
    // is kept. The missing cell at (1, 1) has no removed vertex on its border and stays open: 4
    // free edges, and 256 - 1 of area.
    ASSERT_EQ(Replace(mesh, 0.0, [](const GPointDouble& p) { return std::abs(FromCentre(p) - 4.0) < 0.8; }), 0);
    EXPECT_EQ(CountFreeEdges(mesh), 64u + 4u);
    EXPECT_NEAR(mesh.GetSurface(), 255.0, 1e-9);
}

TEST(ReplacePart, ARegionThatReachesTheBorderLeavesItAsItWas) {
    GPolyhedron mesh = Shapes::Sheet(16, 16, [](double x, double y) { return x == 3.0 && y == 8.0 ? 2.0 : 0.0; });
    // Triangles that touch x = 0 have to stay, or the opening would join the outer border. An
    // Euler number of 1 and 64 free edges show a sheet with that one border.
    ASSERT_EQ(Replace(mesh, 0.0, [](const GPointDouble& p) { return p.x < 6.0 && std::abs(p.y - 8.0) < 3.0; }), 0);
    ExpectSound(mesh);
    EXPECT_EQ(CountFreeEdges(mesh), 64u);
    EXPECT_EQ(EulerNumber(mesh), 1);
    for (const GPointDouble& p : VerticesOf(mesh)) ASSERT_LT(p.z, 0.1);
}

TEST(ReplacePart, TensionRoundsThePatchOfASphere) {
    const GPolyhedron sphere = Shapes::Sphere(3);
    const auto lossWith = [&](double tension) {
        GPolyhedron mesh = sphere;
        EXPECT_EQ(Replace(mesh, tension, [](const GPointDouble& p) { return p.z > 0.85; }), Outcome::Done);
        ExpectSolid(mesh);
        return std::abs(sphere.GetVolume() - mesh.GetVolume());
    };
    // A flat patch cuts the cap off; tension has to win back more than half of that volume.
    EXPECT_LT(lossWith(1.0), 0.5 * lossWith(0.0));
}

TEST(ReplacePart, RefusesToCutOffMostOfAPiece) {
    GPolyhedron mesh = Shapes::Sphere(3);
    const std::size_t count = mesh.Triangles.size();
    // Removing the cross leaves four parts with about a quarter of the surface each. Twice the
    // largest is then about half of the rest, less than the whole that is required.
    const auto isOnCross = [](const GPointDouble& p) { return std::min(std::abs(p.x), std::abs(p.y)) < 0.1; };
    EXPECT_EQ(Replace(mesh, 0.0, isOnCross), Outcome::Failure);
    EXPECT_EQ(mesh.Triangles.size(), count);
    ExpectSolid(mesh);
}

TEST(ReplacePart, LeavesNoOpeningBesideTurnedTriangles) {
    const GPolyhedron sphere = Shapes::Sphere(2);
    std::vector<unsigned> corners;
    for (const Triangle* const t : sphere.Triangles) {
        for (const MeshVertex* const v : t->Vertex) corners.push_back(v->TableIndex);
        if (t->TableIndex % 5 == 0) std::swap(corners.end()[-1], corners.end()[-2]);
    }
    Mesh mesh = Algo::Reconstruction::CreateMesh::Compute({VerticesOf(sphere), corners}).Output;
    // The code isn't checked, as a refusal is allowed here. Either way no triangle may lack a
    // neighbour.
    Replace(mesh.Convert(), 0.0, [](const GPointDouble& p) { return p.z > 0.8; });
    for (const Triangle* const t : mesh.Convert().Triangles) ASSERT_EQ(std::ranges::count(t->Neighbor, nullptr), 0);
}

// The sheet goes on as a strip, which turns under it and ends with its tip within the bump.
TEST(ReplacePart, RefusesAPatchThatCrossesTheMesh) {
    GPolyhedron mesh = Shapes::Patch(33, 16, [](double u, double v) -> GPointDouble {
        // Up to s = 16 this is the sheet; then it drops to z = -4, runs back to x = 8 and rises to
        // z = 1 at s = 33. There the width is down to 0.05 * 16 = 0.8. A flat patch at z = 0 would
        // cut through it.
        const double s = 33.0 * u, y = 8.0 + 16.0 * (v - 0.5) * std::clamp((28.0 - s) / 12.0, 0.05, 1.0);
        if (s <= 16.0) return {s, y, std::max(0.0, 3.0 - FromCentre({s, y, 0.0}))};
        if (s <= 20.0) return {16.0, y, 16.0 - s};
        return s <= 28.0 ? GPointDouble(36.0 - s, y, -4.0) : GPointDouble(8.0, y, s - 32.0);
    });
    const std::size_t count = mesh.Triangles.size();
    // The tip has z <= 1 and lies within 0.4 of the centre, so it fails both alternatives and
    // isn't replaced. The bump passes throughout: its height is 3 minus the distance, above 1.5
    // wherever the distance is at most 1.
    const auto isOnBump = [](const GPointDouble& p) { return p.z > 0.0 && (p.z > 1.5 || FromCentre(p) > 1.0); };
    EXPECT_EQ(Replace(mesh, 0.0, isOnBump), Outcome::Failure);
    EXPECT_EQ(mesh.Triangles.size(), count);
    EXPECT_FALSE(mesh.HasSelfIntersection(nullptr, nullptr));
}

TEST(ReplacePart, NeedsBothKindsOfTriangles) {
    GPolyhedron cube = Shapes::Cube();
    // This call has to come first: the helper doesn't select again, and the next one clears all
    // flags.
    EXPECT_EQ(Replace(cube, 0.0, [](const GPointDouble&) { return false; }), Outcome::AllSelected);
    EXPECT_EQ(Replace(cube, 0.0, [](const GPointDouble&) { return true; }), Outcome::NoneSelected);
    ExpectSolid(cube);
}

TEST(ReplacePart, LeavesHardMeshesSound) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        const std::size_t count = mesh.Triangles.size();
        if (count < 2) return;
        mesh.Triangles[count / 2]->Flags &= std::uint8_t(~Triangle::SelectedFlag);
        c.Succeeds(mesh.ReplacePart_Private(0.0) == Outcome::Done);
        // One triangle closes the opening that one triangle left, and a refusal keeps the old one,
        // so the count holds in both cases.
        EXPECT_EQ(mesh.Triangles.size(), count);
    });
}

}  // namespace
}  // namespace kyl::Data::Surface
