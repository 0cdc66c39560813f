#include <gtest/gtest.h>

#include <numbers>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;
using Meshes = std::vector<std::unique_ptr<GPolyhedron>>;

// Of radius 50, and 50 apart: a quarter of each lies in the other.
constexpr double SphereArea = 4.0 * std::numbers::pi * 50.0 * 50.0;
GPolyhedron TwoSpheres() {
    const GPolyhedron sphere = Shapes::Sphere(3, 50.0);
    return Shapes::Together(sphere, Shapes::Moved(sphere, GVector3(3.0, 2.0, 6.0) * (50.0 / 7.0)));
}

Meshes Split(const GPolyhedron& mesh, GPolyhedron::SelfIntersectionChoice choice) {
    GPolyhedron::TriangleGroups intersecting, pieces;
    Meshes meshes;
    mesh.SelfIntersectionSplit(intersecting, pieces, &meshes, choice, nullptr, nullptr);
    return meshes;
}

TEST(SelfIntersectionSplit, RemovalLeavesTheOuterSkin) {
    const auto skin =
        Shapes::Together(TwoSpheres(), Shapes::Cube(5.0, {200.0, 0.0, 0.0})).RemoveSelfIntersection(nullptr);
    ASSERT_TRUE(skin);
    ExpectSolid(*skin);
    EXPECT_FALSE(skin->HasSelfIntersection(nullptr, nullptr));
    EXPECT_NEAR(skin->GetSurface(), 1.5 * SphereArea, 0.03 * SphereArea);
}

TEST(SelfIntersectionSplit, RemovalFailsRatherThanOpenASolid) {
    const GPolyhedron pushedThrough = Shapes::Mapped(Shapes::GriddedCube(4, 4.0), [](const GPointDouble& p) {
        return p == GPointDouble(2.0, 2.0, 4.0) ? GPointDouble(2.3, 2.1, -2.0) : p;
    });
    const GPolyhedron tooCoarse = Shapes::Together(Shapes::Cube(10.0), Shapes::Cube(10.0, {6.0, 4.0, 3.0}));
    const GPolyhedron sheet = Shapes::Moved(Shapes::Sheet(1, 1), {50.0, 0.0, 0.0});  // crosses nothing
    const GPolyhedron steep = Shapes::Sheet(1, 1, [](double x, double) { return x - 0.4; });
    const GPolyhedron sheets = Shapes::Together(sheet, Shapes::Moved(steep, {50.0, 0.0, 0.0}));
    for (const GPolyhedron& mesh :
         {pushedThrough, tooCoarse, Shapes::Together(tooCoarse, sheet), Shapes::Together(pushedThrough, sheets)}) {
        ASSERT_TRUE(mesh.HasSelfIntersection(nullptr, nullptr));
        EXPECT_FALSE(mesh.RemoveSelfIntersection(nullptr));
    }
}

TEST(SelfIntersectionSplit, WithoutAValidChoiceAllGroupsAreRebuilt) {
    for (const double unit : {1.0, 1e-4}) {
        const GPolyhedron spheres = Shapes::Mapped(TwoSpheres(), [=](const GPointDouble& p) { return p * unit; });
        const Meshes meshes = Split(spheres, [](const std::vector<const GPolyhedron*>& candidates, void*) {
            EXPECT_EQ(candidates.size(), 4u);
            EXPECT_EQ(std::ranges::count_if(candidates, [](const auto* mesh) { return mesh->Vertices.empty(); }), 2);
            return 4;
        });
        ASSERT_EQ(meshes.size(), 2u) << unit;
        const double sphere = SphereArea * unit * unit;
        const double first = meshes[0]->GetSurface(), second = meshes[1]->GetSurface();
        EXPECT_NEAR(std::max(first, second), 1.5 * sphere, 0.03 * sphere);
        EXPECT_NEAR(std::min(first, second), 0.5 * sphere, 0.03 * sphere);
    }
}

TEST(SelfIntersectionSplit, WhatIsMeshedAnewHasTheValuesOfItsPlace) {
    GPolyhedron spheres = TwoSpheres();
    spheres.SetType(GPolyhedron::FloatValue);
    const auto valueAt = [](const GPointDouble& p) { return 200.0 + p.x + p.y + p.z; };
    for (MeshVertex* const v : spheres.Vertices) v->Colour.SetValueFloat(float(valueAt(v->Position)));
    for (const auto& mesh : Split(spheres, GPolyhedron::SelfInt_Undefined)) {
        const auto isOff = [&](const MeshVertex* v) {
            return std::abs(v->Colour.GetValueFloat() - valueAt(v->Position)) > 1.0;  // an edge is 7.5 long
        };
        EXPECT_LT(std::ranges::count_if(mesh->Vertices, isOff), mesh->Vertices.size() / 50);
    }
}

// The tip of the needle is all crossing triangles, so nothing continues the sheet.
TEST(SelfIntersectionSplit, APieceThatIsNotJoinedIsOnlyWelded) {
    const GPolyhedron needle = Shapes::FromArrays({{2.6, 2.2, -1.0}, {2.8, 2.2, -1.0}, {2.7, 2.2, 1.0}}, {{0, 1, 2}});
    const Meshes meshes = Split(Shapes::Together(Shapes::Sheet(5, 5), needle), GPolyhedron::SelfInt_Undefined);
    ASSERT_EQ(meshes.size(), 1u);
    ExpectSound(*meshes[0]);
    EXPECT_EQ(meshes[0]->Vertices.size(), 36u);
    EXPECT_NEAR(meshes[0]->GetSurface(), 24.5, 1e-12);
}

TEST(SelfIntersectionSplit, DetectionAloneGivesTheLargestSetsFirst) {
    const GPolyhedron mesh = Shapes::Together(Shapes::Cube(5.0, {200.0, 0.0, 0.0}), TwoSpheres());
    GPolyhedron::TriangleGroups intersecting, pieces;
    mesh.SelfIntersectionSplit(intersecting, pieces, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(intersecting.size(), 2u);
    ASSERT_EQ(pieces.size(), 5u);
    for (unsigned i = 1; i < 5; ++i) EXPECT_GE(pieces[i - 1].size(), pieces[i].size());
}

TEST(SelfIntersectionSplit, ChoiceBySize) {
    const GPolyhedron empty, small = Shapes::Tetrahedron(), large = Shapes::Cube();
    bool yes = true, no = false;
    EXPECT_EQ(GPolyhedron::SelfInt_Boolean({&small, &large, &large}, &yes), 1);
    EXPECT_EQ(GPolyhedron::SelfInt_Boolean({&large, &small, &small}, &no), 1);
    EXPECT_EQ(GPolyhedron::SelfInt_Boolean({&empty}, &yes), -1);
    EXPECT_EQ(GPolyhedron::SelfInt_Boolean({}, &no), -1);
    EXPECT_EQ(GPolyhedron::SelfInt_Boolean({&small}, nullptr), -1);
}

TEST(SelfIntersectionSplit, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto clean = mesh.Convert().RemoveSelfIntersection(nullptr);
        if (clean) c.ExpectSound(*clean);
        if (mesh.Convert().HasSelfIntersection(nullptr, nullptr)) return;
        ASSERT_TRUE(clean);
        EXPECT_EQ(CornersOf(*clean), CornersOf(mesh));
    });
}

}  // namespace
}  // namespace kyl::Data::Surface
