/*
 * Checks on small meshes how several meshes are oriented alike, how a folded triangle is unfolded
 * and when two triangles may switch their common edge. The meshes are turned, folded or marked in
 * a known way, so the outcome is known beforehand. Many result codes are compared as plain
 * numbers, which ties the tests to the values of the enumerators. Where an octree takes part, it
 * is created before the edits and the invariants are checked after them.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <set>

#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;

TEST(OrientMeshes, TellsHowSureItIs) {
    // The second sheet is folded about the first one's border, the y axis, and then moved.
    const struct {
        const char* name;
        double fold;
        GVector3 shift;
        bool isInverted;
        int code;
    } cases[] = {
        {"side by side", 0.0, {}, false, 0},
        {"side by side, inverted", 0.0, {}, true, 1},
        {"with a gap", 0.0, {-0.005, 0.3, 0.0}, true, 1},
        {"at a sharp fold, where the normals object", 2.4, {}, false, 2},
        {"at a sharp fold, inverted", 2.4, {}, true, 3},
        {"overlapping", 0.0, {1.5, 0.4, 0.002}, true, 1},
        {"one on the other", 0.0, {4.0, 0.0, 0.002}, true, 1},
        {"far apart", 0.0, {-1.0, 0.0, 0.0}, false, 4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GPolyhedron first = Shapes::Sheet(4, 4), second = Shapes::Sheet(4, 4);
        second += GVector3(-4.0, 0.0, 0.0);
        const double cosine = std::cos(c.fold), sine = std::sin(c.fold);
        second *= Matrix3x4(Math::Algebra::Matrix3x3(cosine, 0, sine, 0, 1, 0, -sine, 0, cosine), c.shift);
        const GVector3 normal = second.GetAverageNormal();
        if (c.isInverted) second.Invert(0);

        std::vector<GPolyhedron*> meshes{&first, &second};
        short results[2];
        // A tolerance of 0 takes a 500th of the common diagonal. Sheets side by side span 8 x 4,
        // which gives about 0.018: the gap of 0.005 is bridged, that of 1 isn't.
        EXPECT_EQ(GPolyhedron::Orient_Private(meshes, results, nullptr, 0.0), c.code);
        // The first mesh isn't inverted, but a contradiction shows on both, as each votes on the
        // other: code 3 leaves 2 here.
        EXPECT_EQ(results[0], c.code & 2);
        EXPECT_EQ(results[1], c.code);
        EXPECT_GT(Dot(second.GetAverageNormal(), normal), 0.99);
    }
}

// Scans end so beside the sharp edges of a part.
TEST(OrientMeshes, RaggedBordersTellWhereFacesMeetAtAnAngle) {
    for (const double fold : {1.2, std::numbers::pi / 2, 2.0}) {
        const GPolyhedron flat = Shapes::Sheet(4, 4);
        GPolyhedron first(flat), second = Shapes::Mapped(flat, [&](const GPointDouble&p) {
                                     // Border vertices at even y are drawn back by 0.05, which
                                     // gives the edges a cosine of about 0.9988 with the straight
                                     // border: too little for the limit of 0.9999, but well above
                                     // the 0.7 for steep faces. Those at odd y stay on the fold,
                                     // within reach of the search.
                                     const double x = p.x - 4.0 - (p.x == 4.0 && int(p.y) % 2 == 0 ? 0.05 : 0.0);
                                     return GPointDouble(x * std::cos(fold), p.y, -x * std::sin(fold));
                                 });
        for (const bool isInverted : {false, true}) {
            if (isInverted) second.Invert(0);
            std::vector<GPolyhedron*> meshes{&first, &second};
            EXPECT_EQ(GPolyhedron::Orient_Private(meshes, nullptr, nullptr, 0.0) & 1, isInverted) << fold;
        }
    }
}

TEST(OrientMeshes, JoinsLooseTrianglesOfAnyClosedShape) {
    Testing::Random random(1);
    for (const GPolyhedron& shape : {Shapes::Cube(), Shapes::Tetrahedron(), Shapes::Sphere(2), Shapes::Torus()}) {
        Collection::TableSimpleDOf<GPolyhedron> parts;
        for (const Triangle* const t : shape.Triangles) {
            // The first part sets the orientation. The second is always inverted, so the expected
            // code is 1 whatever the random numbers give.
            const bool isInverted = parts.size() == 1 || (!parts.empty() && random() % 2);
            parts.Add(new GPolyhedron(
                Shapes::FromArrays({t->Corner(0), t->Corner(1), t->Corner(2)},
                                   {isInverted ? Shapes::Corners{0, 2, 1} : Shapes::Corners{0, 1, 2}})));
        }
        std::vector<GPolyhedron*> meshes(parts.begin(), parts.end());
        EXPECT_EQ(GPolyhedron::Orient_Private(meshes, nullptr, nullptr, 0.0), 1);
        meshes[1]->Invert(0);
        GPolyhedron whole;
        whole.AddCompound(parts, 1, nullptr);
        EXPECT_NEAR(whole.GetVolume(nullptr, false), shape.GetVolume(), 1e-9);
    }
}

TEST(CorrectFacetOrientation, UnfoldsATriangle) {
    using Record = Algo::Polish::iS3_ReorgInfoTri;
    for (const bool withRecords : {false, true}) {
        // The first triangle lies on the second one, upside down.
        GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {2, -1, 0}, {2, -4, 0}, {5, 3, 0}, {-1, 3, 0}},
                                              {{0, 1, 2}, {1, 0, 3}, {2, 1, 4}, {0, 2, 5}});
        mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
        // The first triangle's normal points along -z, those of the others along +z. Its corner
        // (2, -1) lies inside the second, so the edge between these two is the one to switch.
        Triangle &folded = *mesh.Triangles[0], &under = *mesh.Triangles[1];
        Record::Table records;
        void* const table = withRecords ? &records : nullptr;
        mesh.Vertices[0]->Scratch = table;
        EXPECT_EQ(GPolyhedron::CorrectFacetOrientation(under, table, 1), 0);
        folded.SetAttribEdge(0, 1);
        // A marked edge isn't switched, so the call fails until the mark is gone.
        EXPECT_EQ(GPolyhedron::CorrectFacetOrientation(folded, table, 1), 6);
        folded.SetAttribEdge(0, 0);
        EXPECT_EQ(GPolyhedron::CorrectFacetOrientation(folded, table, 1), 5);
        for (const Triangle* const t : mesh.Triangles) EXPECT_GT(t->GetNormal(0).z, 0.0);
        if (withRecords) {
            // After the switch just one of the two triangles still has vertex 0, the one with
            // Scratch set.
            ASSERT_EQ(records.size(), 1u);
            EXPECT_EQ(Record::Of(&folded)->Normal, GVector3::ZDir);
            // With its record the triangle was taken out of the octree, and it has to be back
            // before the invariants are checked.
            mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait)->InsertTriangle(&folded);
        }
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    }
}

TEST(SwitchEdge, KeepsLinksMarksAndTheOctree) {
    GPolyhedron mesh = Shapes::Torus();
    mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    Triangle& marked = *mesh.Triangles[0];
    marked.SetAttribEdge(1, 1);
    // The mark is set from both sides; the neighbour may number the edge differently, so its index
    // is looked up.
    marked.Neighbor[1]->SetAttribEdge(marked.Neighbor[1]->GetEdge(marked.Vertex[1], marked.Vertex[2]), 1);
    EXPECT_EQ(GPolyhedron2::SwitchEdge(&marked, marked.Neighbor[1], 1), 2);
    std::vector<Triangle*> changed;
    mesh.Inserted = &changed;
    Testing::Random random(1);
    for (int i = 0; i < 300; ++i) {
        Triangle* const t = mesh.Triangles[random() % 40];
        GPolyhedron2::SwitchEdge(t, t->Neighbor[random() % 3], 3);
    }
    EXPECT_GE(changed.size(), 40u);
    // A triangle that is switched several times is still listed once.
    EXPECT_EQ(std::set(changed.begin(), changed.end()).size(), changed.size());
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_EQ(mesh.CheckIntegrity(nullptr, 0, nullptr), 0);  // marks agree
    // The two sides of the one marked edge, which has outlasted the switches.
    EXPECT_EQ(std::count_if(mesh.Triangles.begin(), mesh.Triangles.end(),
                            [](const Triangle* t) { return t->Flags & Triangle::EdgeFlags; }),
              2);
}

TEST(SwitchEdge, Refusals) {
    GPolyhedron tetrahedron = Shapes::Tetrahedron();
    // The corners of a tetrahedron are all joined already, so the switch would make a second edge
    // between the same two.
    EXPECT_EQ(GPolyhedron2::SwitchEdge(tetrahedron.Triangles[0], tetrahedron.Triangles[1], 0), 2);
    GPolyhedron roof = Shapes::FromArrays({{0, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {1, 0, 0}}, {{0, 1, 2}, {1, 0, 3}});
    // The new edge from (-1, 0, 0) to (1, 0, 0) would run through the corner (0, 0, 0) and leave a
    // triangle without area.
    EXPECT_EQ(GPolyhedron2::SwitchEdge(roof.Triangles[0], roof.Triangles[1], 0), 3);
    EXPECT_EQ(GPolyhedron2::SwitchEdge(roof.Triangles[0], tetrahedron.Triangles[1], 0), 1);
}

TEST(SwitchEdge, JoinsTwoTipsWithHundredsOfTrianglesOnlyOnce) {
    constexpr unsigned Around = 300, Top = Around, Bottom = Around + 1;
    std::vector<GPointDouble> points;
    std::vector<Shapes::Corners> triangles;
    for (unsigned i = 0; i < Around; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / Around;
        points.push_back({std::cos(angle), std::sin(angle), 0.0});
        triangles.push_back({Top, i, (i + 1) % Around});
        triangles.push_back({Bottom, (i + 1) % Around, i});
    }
    points.insert(points.end(), {{0, 0, 1}, {0, 0, -1}});
    const GPolyhedron mesh = Shapes::FromArrays(points, triangles);
    // Triangles 2i and 2i + 1 share edge i of the rim. Switching the first pair joins the two
    // tips.
    EXPECT_EQ(GPolyhedron2::SwitchEdge(mesh.Triangles[0], mesh.Triangles[1], 0), GPolyhedron2::SwitchResult::Done);
    // Each of these pairs would join the tips again. Pairs 1 and 299 lie on either side of the new
    // edge, and pair 150 is halfway around.
    for (const unsigned far : {2u, Around, 2 * Around - 2})
        EXPECT_EQ(GPolyhedron2::SwitchEdge(mesh.Triangles[far], mesh.Triangles[far + 1], 0),
                  GPolyhedron2::SwitchResult::Forbidden);
}

}  // namespace
}  // namespace kyl::Data::Surface
