/*
 * Compares each selection with a plain measure of the same solid: a function that tells how deep a
 * point lies in it, sampled all over every triangle. The factories below build such pairs for a
 * box, a half-space, a ball and a cylinder, and ExpectAsSampled holds the three selection types
 * against the samples and against each other. The remaining tests cover unfit input, a procedure
 * run directly on the octree, and the entry on the polyhedron itself.
 */
#include "kyl/algo/selection/SelectTrianglesWithFeature.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "kyl/algo/selection/IndexSets.h"
#include "kyl/algo/selection/SelectTrianglesWithBox.h"
#include "kyl/algo/selection/SelectTrianglesWithCylinder.h"
#include "kyl/algo/selection/SelectTrianglesWithPlanes.h"
#include "kyl/algo/selection/SelectTrianglesWithSphere.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/partition/selection/triangle/SelectProcTri.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Selection {
namespace {

using namespace Data::Feature;
using namespace Partition::Selection;
using namespace Testing;
using List = std::vector<unsigned>;
using Type = Details::SolidSelection::Type;

// The selections build no octree themselves, so without this step they would all end in
// NoSpaceTree.
Mesh WithOctree(Data::Surface::GPolyhedron&& shape) {
    Mesh mesh(std::move(shape));
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return mesh;
}

struct Solid {
    std::function<List(const Mesh&, Type)> select;
    std::function<double(const GPointDouble&)> depth;  // of a point: positive inside, and never changing faster than it
};

Solid Box(const GPointDouble& low, const GPointDouble& high) {
    return {
        [=](const Mesh& mesh, Type type) {
            using BoxType = SelectTrianglesWithBox::Type;
            // Indexed by the shared type, whose Inside is 1 and Crossing 2; the box has these two
            // the other way round.
            const BoxType same[] = {BoxType::StrictlyInside, BoxType::Inside, BoxType::Crossing};
            return SelectTrianglesWithBox::Compute({mesh, GBBox(low, high), same[int(type)]}).Output.SelectedTriangles;
        },
        [=](const GPointDouble& p) {
            // The nearest of the six sides decides. In a box from 0 to 2 on each axis, (0.5, 1, 1)
            // has depth 0.5 and (3, 1, 1) has -1.
            return std::min({p.x - low.x, p.y - low.y, p.z - low.z, high.x - p.x, high.y - p.y, high.z - p.z});
        }};
}

Solid HalfSpace(const GPointDouble& point, const GVector3& normal) {
    return {
        [=](const Mesh& mesh, Type type) {
            return SelectTrianglesWithPlanes::Compute({mesh, {FPlane(point, normal)}, type}).Output.SelectedTriangles;
        },
        [=](const GPointDouble& p) { return Dot(p - point, normal.Normalized()); }};
}

Solid Ball(const GPointDouble& centre, double radius) {
    return {
        [=](const Mesh& mesh, Type type) {
            return SelectTrianglesWithSphere::Compute({mesh, FSphere(centre, radius), type}).Output.SelectedTriangles;
        },
        [=](const GPointDouble& p) { return radius - (p - centre).Length(); }};
}

// The axis gives the direction and, by its length, the height. The cross product with the unit
// axis is as long as the point's distance from the axis line, so the least of the three values is
// negative beyond either end and outside the mantle.
Solid Cylinder(const GPointDouble& origin, const GVector3& axis, double radius) {
    return {[=](const Mesh& mesh, Type type) {
                const FCylinder cylinder(origin, axis, radius, axis.Length());
                return SelectTrianglesWithCylinder::Compute({mesh, cylinder, type}).Output.SelectedTriangles;
            },
            [=](const GPointDouble& p) {
                const double along = Dot(p - origin, axis.Normalized());
                return std::min({along, axis.Length() - along, radius - Cross(p - origin, axis.Normalized()).Length()});
            }};
}

// Against points all over each triangle; those that pass the solid by less than the points' spacing may go either way.
void ExpectAsSampled(const Mesh& mesh, const Solid& solid) {
    // Gives 41 points along each side and 861 in a triangle, its corners among them.
    constexpr int steps = 40;
    List strictly = solid.select(mesh, Type::StrictlyInside), crossing = solid.select(mesh, Type::Crossing),
         meeting = solid.select(mesh, Type::Inside);
    // No triangle may be both inside and crossing, and the two lists together must make the third.
    // That one comes in the order of the octree and is sorted for the comparison.
    EXPECT_TRUE(Intersection(strictly, crossing).empty());
    std::ranges::sort(meeting);
    EXPECT_EQ(Union(strictly, crossing), meeting);
    for (const Triangle* t : mesh.GetTriangles()) {
        const GVector3 u = (t->Corner(1) - t->Corner(0)) / steps, v = (t->Corner(2) - t->Corner(0)) / steps;
        double least = 1e9, most = -1e9;
        for (int i = 0; i <= steps; ++i) {
            for (int j = 0; i + j <= steps; ++j) {
                const double depth = solid.depth(t->Corner(0) + i * u + j * v);
                least = std::min(least, depth), most = std::max(most, depth);
            }
        }
        // Needs no leeway: the solids are convex, so a triangle is least deep at one of its
        // corners, and those are sampled. The count must equal 0 or 1, so a triangle listed twice
        // fails as well.
        EXPECT_EQ(std::ranges::count(strictly, t->TableIndex), least > 0.0) << t->TableIndex;
        // The deepest point may fall between samples. With a longest edge of 2 the spacing is at
        // most 0.05: a greatest depth of -0.03 leaves the matter open, while -0.06 means that the
        // triangle can't be met.
        if (most > 0.0 || most < -t->LongestEdge() / steps) {
            EXPECT_EQ(std::ranges::count(meeting, t->TableIndex), most > 0.0) << t->TableIndex;
        }
    }
}

TEST(SelectTrianglesWithFeature, AsSampled) {
    // The sheet has few, large triangles, so that a small solid can pierce one without touching
    // its edges or corners. The cylinder that ends short reaches from z = -1 only to -0.1.
    const Mesh torus = WithOctree(Shapes::Torus()), square = WithOctree(Shapes::Sheet(1, 1));
    const struct {
        const char* name;
        const Mesh& mesh;
        Solid solid;
    } cases[] = {
        {"box", torus, Box({-0.7, -3, -0.2}, {2.1, 1.3, 4})},
        {"box around all", torus, Box({-90, -90, -90}, {90, 90, 90})},
        {"box within a triangle", square, Box({0.7, 0.1, -1}, {0.8, 0.2, 1})},
        {"box in line with an edge", square, Box({1.2, -0.5, -1}, {1.6, 0.5, 1})},
        {"half", torus, HalfSpace({0.1, 0.2, 0.3}, {1, 2, 3})},
        {"half that cuts every triangle", square, HalfSpace({0.5, 0, 0}, {1, 0, 0})},
        {"ball", torus, Ball({1, 0.3, 0.1}, 2.2)},
        {"ball within a triangle", square, Ball({0.75, 0.15, 0.05}, 0.1)},
        {"cylinder", torus, Cylinder({-1, -2, -0.3}, {3, 2.5, 0.7}, 1.4)},
        {"cylinder through a triangle", square, Cylinder({0.75, 0.15, -1}, {0, 0, 2}, 0.05)},
        {"cylinder that ends short", square, Cylinder({0.75, 0.15, -1}, {0, 0, 0.9}, 0.05)},
        {"cylinder along an edge", square, Cylinder({0.3, -0.05, 0}, {0.2, 0, 0}, 0.1)},
        {"cylinder beside, in the plane", square, Cylinder({0.3, -0.5, 0}, {0.2, 0, 0}, 0.1)},
    };
    for (const auto& [name, mesh, solid] : cases) {
        // Adds the case's name to each failure, which would otherwise show just a triangle's
        // index.
        SCOPED_TRACE(name);
        ExpectAsSampled(mesh, solid);
    }
}

TEST(SelectTrianglesWithFeature, UnfitInput) {
    using BoxCode = SelectTrianglesWithBox::ExitCode;
    const Mesh plain(Shapes::Cube()), cube = WithOctree(Shapes::Cube());
    // Without thickness along x. Such a box alone is no error, so the codes expected below show
    // that the mesh is checked first.
    const GBBox flat({0, 0, 0}, {0, 1, 1});
    EXPECT_EQ(SelectTrianglesWithPlanes::Compute({plain, {}}).ExitCode,
              SelectTrianglesWithPlanes::ExitCode::NoSpaceTree);
    // No planes set no bounds, so all 12 triangles of the cube are selected.
    EXPECT_EQ(SelectTrianglesWithPlanes::Compute({cube, {}, Type::Inside}).Output.SelectedTriangles.size(), 12u);
    EXPECT_EQ(SelectTrianglesWithBox::Compute({Mesh(), flat}).ExitCode, BoxCode::EmptyMesh);
    EXPECT_EQ(SelectTrianglesWithBox::Compute({plain, flat}).ExitCode, BoxCode::NoSpaceTree);
    const auto [output, code] = SelectTrianglesWithBox::Compute({cube, flat, SelectTrianglesWithBox::Type::Inside});
    EXPECT_EQ(code, BoxCode::Success);
    EXPECT_TRUE(output.SelectedTriangles.empty());
}

TEST(SelectTrianglesWithFeature, ProceduresMayStopAtTheFirst) {
    const Mesh torus = WithOctree(Shapes::Torus());
    // The two balls around the origin lie on either side of the torus's inner rim: the smaller
    // meets no triangle, the larger does, and Select then answers 1.
    for (const double radius : {1.4, 1.6}) {
        SelPrcTriSph ball(torus.Convert(), radius, {}, SelectProcTri::StopAtFirst);
        const int result =
            Select(Partition::Octree3D::ConstructVoxOcExplo3D(torus), ball, nullptr, nullptr, nullptr, nullptr);
        EXPECT_EQ(result == 1, radius > 1.5);
    }
}

TEST(GetTriInBetweenPlanes, OnASheet) {
    const Data::Surface::GPolyhedron sheet = Shapes::Sheet(10, 2);                 // without an octree so far
    const std::vector<GPointDouble> points{{2.5, 0, 0}, {6.5, 0, 0}, {99, 0, 0}};  // one more than normals
    std::vector<Triangle*> found;
    // The planes keep x from 2.5 to 6.5. Three columns of squares, from 3 to 6, lie wholly between
    // them: 3 by 2 squares of two triangles are 12. The columns from 2 to 3 and from 6 to 7 are
    // cut, which gives 8, and either kind makes 20.
    for (const auto& [mode, count] : {std::pair{1, 12u}, {2, 8u}, {3, 20u}}) {
        EXPECT_EQ(sheet.GetTriInBetweenPlanes(points, {{1, 0, 0}, {-1, 0, 0}}, &found, mode), 0);
        EXPECT_EQ(found.size(), count);
    }
    // With the normals turned, a triangle would have to reach below 2.5 and beyond 6.5 at once.
    // None does, and the answer is 1 and not 0.
    EXPECT_EQ(sheet.GetTriInBetweenPlanes(points, {{-1, 0, 0}, {1, 0, 0}}, &found, 3), 1);
}

}  // namespace
}  // namespace kyl::Algo::Selection
