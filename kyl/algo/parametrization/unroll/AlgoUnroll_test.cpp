/*
 * Unrolls tubes whose flat image can be worked out by hand, and compares: a straight tube of
 * radius 2 must give a rectangle 4 pi wide, and a quarter bend the same along its axis. The
 * helpers build a mesh and, from its vertices, a cloud, so that both kinds of input are held
 * against the same numbers. Other tests look at the work around unrolling: lengthening the axis,
 * measuring the radius and finding the seam. The last ones give unusable axes, a stop and hard
 * input, where the answer must be null, or sound and finite.
 */
#include "kyl/algo/parametrization/unroll/AlgoUnroll.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/DebugTools.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/texture/KylTextureMap.h"

namespace AlgoUnroll {
namespace {

using namespace kyl;
using namespace kyl::Testing;
using std::numbers::pi;
using FlatMesh = std::unique_ptr<GPolyhedron>;
using FlatCloud = std::unique_ptr<GCloud>;

// The seam for the bends, whose axes run level or climb gently. For an upright axis it is parallel
// to the axis, which RefusalsAndStopsGiveNull makes use of.
const GVector3 Down(0, 0, -1);

// Point i of the cloud is vertex i of the mesh; the check of point 5 in the first test relies on
// this order.
PointCloud CloudOf(const GPolyhedron& mesh) {
    PointCloud cloud;
    for (const GPointDouble& p : VerticesOf(mesh)) cloud.AddPoint(p);
    return cloud;
}

GBBox BoxOf(const std::vector<GPointDouble>& points) {
    GBBox box;
    for (const GPointDouble& p : points) box.Update(p);
    return box;
}

// One piece without a hole, with no triangle across the image.
void ExpectOneSheet(const GPolyhedron& flat, double area, double tolerance) {
    ExpectSound(flat);
    // A sheet without holes has Euler number 1, a tube that is still closed has 0. So this fails
    // if the cut doesn't run from end to end.
    EXPECT_EQ(EulerNumber(flat), 1);
    // The tolerance is a fraction of the area, not an absolute value.
    EXPECT_NEAR(flat.GetSurface(), area, tolerance * area);
    // The images are 4 pi, about 12.6, wide in y, while a facet of the coarsest tube checked here,
    // with 24 around, takes 4 pi / 24 = 0.52. A triangle that joins both edges of the image would
    // far exceed 2.
    for (const Triangle* t : flat.Triangles)
        ASSERT_LT(BoxOf({t->Corner(0), t->Corner(1), t->Corner(2)}).GetDiagonal().y, 2.0);
}

// Of radius 2 along z, from 0 to 10, with a dent of 0.05 towards +y at z = 5.
GPolyhedron DentedTube(const GPointDouble& origin) {
    // The dent is made before the tube is moved to its origin. At map coordinates, rounding could
    // otherwise spoil the comparison with 1e-6.
    return Shapes::Mapped(Shapes::Tube(2.0, 10.0, 32, 10), [&](const GPointDouble& p) {
        return origin + GVector3((p - GPointDouble(0, 2, 5)).Length() < 1e-6 ? GPointDouble(0, 1.95, 5) : p);
    });
}

// A tube of radius 2 around a quarter circle of radius 20, which climbs by the slope.
struct Bend {
    // The tube is built straight, with z from 0 to pi / 2, and z then serves as the angle along
    // the bend. The axis gets 51 points over the same range, so its chords stay within 20 * (1 -
    // cos(pi / 200)) = 0.0025 of the true curve.
    explicit Bend(double slope, int around = 24, int along = 20) {
        const auto centre = [&](double a) { return GPointDouble(20 * std::cos(a), 20 * std::sin(a), 20 * slope * a); };
        for (int i = 0; i <= 50; ++i) axis.InsertLast(centre(pi / 100 * i), 0.0);
        mesh = Shapes::Mapped(Shapes::Tube(2.0, pi / 2, around, along), [&](const GPointDouble& p) {
            // The x, y and z of the straight tube go to out, Cross(tangent, out) and tangent.
            // These are right-handed, so the triangles keep their orientation. Without a slope,
            // Cross(tangent, out) is -z: the floor of the bend comes from y = 2.
            const GVector3 out(std::cos(p.z), std::sin(p.z), 0), tangent = GVector3(-out.y, out.x, slope).Normalized();
            return centre(p.z) + out * p.x + Cross(tangent, out) * p.y;
        });
    }
    GMultiLine axis;
    GPolyhedron mesh;
};

TEST(AlgoUnroll, TubeBecomesARectangleThatShowsItsDent) {
    // The dent angle is counted from the side opposite the seam. With the seam at angle 0.3 that
    // side is at pi + 0.3, and the dent at pi / 2 is pi / 2 + 0.3 away from it. With the seam at
    // -y the dent lies right opposite, at 0.
    const struct {
        const char* name;
        GPointDouble origin;
        GVector3 seam;
        double dentAngle;
    } cases[] = {
        {"seam along edges", {}, {1, 0, 0}, pi / 2},
        {"seam across triangles, slanted", {}, {3 * std::cos(0.3), 3 * std::sin(0.3), 1}, pi / 2 + 0.3},
        {"map coordinates", HardInput::MapOrigin, {0, -1, 0}, 0.0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const GPolyhedron tube = DentedTube(c.origin);
        const PointCloud cloud = CloudOf(tube);
        // The axis is one unit short of the tube at both ends, yet the images must be 10 long.
        const GMultiLine axis{c.origin + GVector3(0, 0, 1), c.origin + GVector3(0, 0, 9)};
        const FlatMesh mesh(FlattenCylindricPoly(tube, axis, 2.0, c.seam, true, nullptr));
        const FlatCloud points(FlattenCylindricCloud(&cloud.Convert(), &axis, 2.0, c.seam, true, nullptr));
        ASSERT_TRUE(mesh && points);
        ExpectOneSheet(*mesh, 40 * pi, 0.005);
        // In the image z grows away from the axis, so the outside of the tube must face up.
        EXPECT_GT(mesh->GetAverageNormal().z, 0.0);
        for (const auto& images : {VerticesOf(*mesh), FinitePointsOf(*points)}) {
            const GBBox box = BoxOf(images);
            // The dent is the lowest point of the image: its distance of 1.95 less the radius of 2
            // gives z = -0.05. It sits halfway along the tube, hence in the middle of the box in
            // x.
            const GPointDouble dent = std::ranges::min(images, {}, &GPointDouble::z);
            ExpectNear(dent, {box.GetCenter().x, 2 * c.dentAngle, -0.05}, 1e-4);
            EXPECT_NEAR(box.GetDiagonal().x, 10.0, 1e-4);
        }
        EXPECT_EQ(points->GetNumber(), cloud.GetPointCount());
        // The input must come out of the unrolling as it went in.
        ExpectNear(cloud.GetPoint(5), tube.Vertices[5]->Position, 1e-5);
    }
}

TEST(AlgoUnroll, BentTubes) {
    for (const double slope : {0.0, 0.2}) {
        SCOPED_TRACE(slope);
        const Bend bend(slope);
        // The cloud comes from a finer tube. Over a length of 31.4, 100 rows are 0.31 apart, so
        // the slab in which GetGeneralRadius collects points holds several; 20 rows would be 1.57
        // apart.
        const PointCloud cloud = CloudOf(Bend(slope, 60, 100).mesh);
        EXPECT_NEAR(GetGeneralRadius(&bend.mesh, bend.axis, nullptr), 2.0, 0.02);
        EXPECT_NEAR(GetGeneralRadius(&cloud.Convert(), bend.axis, nullptr), 2.0, 0.02);

        const FlatMesh mesh(FlattenCylindricPoly(bend.mesh, bend.axis, 2.0, Down, true, nullptr));
        const FlatCloud points(FlattenCylindricCloud(&cloud.Convert(), &bend.axis, 2.0, Down, true, nullptr));
        ASSERT_TRUE(mesh && points);
        ExpectOneSheet(*mesh, 4 * pi * bend.axis.GetLength(), 0.01);
        // In the middle of a facet the mesh is 2 * (1 - cos(pi / 24)) = 0.017 closer to the axis
        // than at its corners. Cloud points are all corners, so their bound can be tighter.
        EXPECT_LT(BoxOf(VerticesOf(*mesh)).GetDiagonal().z, 0.04);  // the cut runs over the flat triangles
        EXPECT_LT(BoxOf(FinitePointsOf(*points)).GetDiagonal().z, 0.01);
    }
}

// The slope makes the cut turn around the axis, so it crosses edges at shallow angles, and the
// noise varies where it does so. Both produce very thin triangles, which are easily turned over or
// given wrong texture coordinates.
TEST(AlgoUnroll, SliversAtTheCutStayUprightAndTextured) {
    using Data::ExtraData::TriangleUVCoords;
    const int type = General::GetFactoryTypeId<TriangleUVCoords>();
    const auto uvOf = [&](Triangle* t) { return static_cast<TriangleUVCoords*>(t->ExtraData.GetExtraData(type)); };
    Random random;
    for (const double slope : {0.1, 0.15, 0.2, 0.25}) {
        const Bend bend(slope, 24, 40);
        GPolyhedron rough =
            Shapes::Mapped(bend.mesh, [&](const GPointDouble& p) { return p + random.Vector(-0.03, 0.03); });
        rough.AddTriangleExtraData(type, nullptr);
        // The coordinates depend on the position alone, so triangles that share a corner agree on
        // it, on either side of the cut too.
        for (Triangle* t : rough.Triangles)
            for (unsigned short k = 0; k < 3; ++k) uvOf(t)->SetCoords(k, {t->Corner(k).x / 25, t->Corner(k).y / 25});
        const FlatMesh flat(FlattenCylindricPoly(rough, bend.axis, 2.0, Down, false, nullptr));
        ASSERT_TRUE(flat);
        ExpectOneSheet(*flat, 4 * pi * bend.axis.GetLength(), 0.01);
        // A negative z means that a triangle was turned over in the image.
        EXPECT_EQ(std::ranges::count_if(flat->Triangles, [](const Triangle* t) { return t->GetNormal(0).z < 0; }), 0)
            << slope;
        // The first triangle at a vertex sets its coordinates, and later ones must agree with
        // them.
        std::vector<std::optional<Math::Algebra::Point2D>> known(flat->Vertices.size());  // the texture has no seam
        for (Triangle* t : flat->Triangles) {
            for (unsigned short k = 0; k < 3; ++k) {
                auto& uv = known[t->Vertex[k]->TableIndex];
                if (!uv) uv = uvOf(t)->GetCoords(k);
                ASSERT_LT((*uv - uvOf(t)->GetCoords(k)).Length(), 1e-3);  // outside a bend, near vertices merge
            }
        }
    }
}

// The seam is at an angle of about 0.1 and a facet spans 2 pi / 8 = 0.79, so the cut passes
// through the triangles instead of along their edges. The number left without a side is read from
// the debug log, whose wording must match to the letter.
TEST(AlgoUnroll, EachTriangleAtTheCutGetsASide) {
    const DebugToolsOn tools;
    const GMultiLine axis{GPointDouble(0, 0, -1), GPointDouble(0, 0, 4)};
    EXPECT_TRUE(FlatMesh(FlattenCylindricPoly(Shapes::Tube(2.0, 3.0, 8, 2), axis, 2.0, {1, 0.1, 0}, true, nullptr)));
    EXPECT_NE(tools.Log().find("Nb unknow tri : 0"), std::string::npos);
}

TEST(AlgoUnroll, SeamLiesBelowTheAxis) {
    const Bend bend(0.0, 40, 100);
    // Below the level axis lies a circle of radius 20 at z = -2; the expression is the distance
    // from it. A quarter of that circle is 10 pi long.
    const auto expectBelow = [](const GMultiLine& line, double tolerance) {
        EXPECT_NEAR(line.GetLength(), 10 * pi, 1.0);
        for (const GPointDouble& p : line.GetPoints())
            ASSERT_LT(std::hypot(std::hypot(p.x, p.y) - 20, p.z + 2), tolerance);
    };
    const auto lines = GetProjectedAxisThroughMesh(bend.mesh, bend.axis, Down, nullptr);
    ASSERT_EQ(lines.size(), 1u);
    expectBelow(*lines[0], 0.01);
    expectBelow(*std::unique_ptr<GMultiLine>(
                    GetProjectedAxisThroughCloud(CloudOf(bend.mesh).Convert(), bend.axis, Down, nullptr)),
                0.05);

    // Without a floor the seam is estimated, and there is nothing to cut.
    const GPolyhedron vault = Shapes::Without(bend.mesh, [](const GPointDouble& p) { return p.z < -1.0; });
    // The walls that remain are still at distance 2 from the axis, so the estimate by mean
    // distance finds the missing floor.
    expectBelow(*GetProjectedAxisThroughMesh(vault, bend.axis, Down, nullptr).at(0), 0.05);
    std::vector<std::unique_ptr<GMultiLine>> cutLines;
    GVector3 seam;
    EXPECT_EQ(OpenPolyUnderAxis(vault, bend.axis, cutLines, seam, nullptr), nullptr);
    ExpectNear(seam, Down);
    // The vault is open already, so its image must have the area of the vault itself.
    ExpectOneSheet(*FlatMesh(FlattenCylindricPoly(vault, bend.axis, 2.0, Down, false, nullptr)), vault.GetSurface(),
                   0.01);
}

TEST(AlgoUnroll, AxisGrowsBeyondTheObject) {
    const GPolyhedron tube = Shapes::Tube(2.0, 10.0);
    const PointCloud cloud = CloudOf(tube);
    // With a null mesh the same numbers must come from the cloud.
    for (const GPolyhedron* mesh : {&tube, static_cast<const GPolyhedron*>(nullptr)}) {
        GMultiLine axis{GPointDouble(0, 0, -1), GPointDouble(0, 0, 9)};
        ExtendAxis(axis, {1, 0, 0}, mesh, &cloud.Convert());
        ASSERT_EQ(axis.GetPointCount(), 3u);
        // The tube reaches 1 beyond the axis, and 1.1 * 1 is added to z = 9. The lower end at -1
        // is beyond the tube already and stays.
        ExpectNear(axis.GetPoint(2), {0, 0, 10.1}, 1e-6);
        ExtendAxis(axis, {1, 0, 0.25}, mesh, &cloud.Convert());  // planes along this direction still cut the upper end
        ASSERT_EQ(axis.GetPointCount(), 4u);
        // The plane leans, so it still meets the rim at z = 10 from an end at 10.1. One step is
        // added, 1.33 times the last segment of 1.1, and from there the plane misses the tube.
        ExpectNear(axis.GetPoint(3), {0, 0, 10.1 + 1.1 * 1.33}, 1e-6);
    }
}

TEST(AlgoUnroll, ProjectedTexturesBecomeStatic) {
    using Data::ExtraData::TriangleUVCoords;
    const int type = General::GetFactoryTypeId<TriangleUVCoords>();
    GPolyhedron tube = Shapes::Tube(2.0, 10.0, 16, 2);
    tube.TextureNumberSet(tube.AddTexture(new Texture::KylTextureMap), true);
    tube.AddTriangleExtraData(type, nullptr);
    for (Triangle* t : tube.Triangles)
        for (unsigned short k = 0; k < 3; ++k)
            static_cast<TriangleUVCoords*>(t->ExtraData.GetExtraData(type))->SetCoords(k, {0.75, t->Corner(k).z / 10});
    // The axis already extends beyond the tube and starts at z = -1, so x in the image is z + 1.
    // That is why v, set to z / 10, is expected as (x - 1) / 10, while u goes from 0.75 to 1 -
    // 0.75.
    const FlatMesh flat(
        FlattenCylindricPoly(tube, {GPointDouble(0, 0, -1), GPointDouble(0, 0, 11)}, 2.0, {1, 0.1, 0}, false, nullptr));
    ASSERT_TRUE(flat);
    EXPECT_EQ(flat->GetNumberOfStaticTextures(), 1u);
    EXPECT_FALSE(flat->HasProjectedTextures());
    for (const Triangle* t : flat->Triangles) {
        const auto* const uv = static_cast<const TriangleUVCoords*>(t->ExtraData.GetExtraData(type));
        ASSERT_TRUE(uv);
        EXPECT_EQ(t->Texture, 0);
        for (unsigned short k = 0; k < 3; ++k)
            EXPECT_LT((uv->GetCoords(k) - Math::Algebra::Point2D{0.25, (t->Corner(k).x - 1) / 10}).Length(), 1e-6);
    }
}

// In turn: a radius of 0, an axis of one point, a seam parallel to the axis, and an object that is
// neither mesh nor cloud.
TEST(AlgoUnroll, RefusalsAndStopsGiveNull) {
    const Bend bend(0.0);
    const PointCloud cloud = CloudOf(bend.mesh);
    const GMultiLine point{GPointDouble()};
    EXPECT_EQ(FlattenCylindricPoly(bend.mesh, bend.axis, 0.0, Down, true, nullptr), nullptr);
    EXPECT_EQ(FlattenCylindricCloud(&cloud.Convert(), &point, 2.0, Down, true, nullptr), nullptr);
    const GMultiLine upright{GPointDouble(0, 0, -1), GPointDouble(0, 0, 11)};
    EXPECT_EQ(FlattenCylindricPoly(Shapes::Tube(2.0, 10.0), upright, 2.0, Down, true, nullptr), nullptr);
    EXPECT_EQ(GetGeneralRadius(&bend.axis, bend.axis, nullptr), 0.0);
    const HandledExceptions handled;
    // BentTubes unrolls the same bend with success, so a null here comes from the stop.
    StoppingGauge gauge;
    EXPECT_EQ(FlattenCylindricPoly(bend.mesh, bend.axis, 2.0, Down, true, &gauge), nullptr);
    EXPECT_EQ(FlattenCylindricCloud(&cloud.Convert(), &bend.axis, 2.0, Down, true, &gauge), nullptr);
}

TEST(AlgoUnroll, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const GMultiLine axis{c.At(-1, 0.1, 0.2), c.At(1, 0.1, 0.2)};
        const FlatCloud flat(FlattenCylindricCloud(&cloud.Convert(), &axis, c.size, Down, true, nullptr));
        ASSERT_TRUE(flat);
        // Points that aren't finite may stay so, but no finite point may be lost or become
        // infinite.
        EXPECT_EQ(FinitePointsOf(*flat).size(), FinitePointsOf(cloud.Convert()).size());
        EXPECT_TRUE(std::isfinite(GetGeneralRadius(&cloud.Convert(), axis, nullptr)));
        const std::unique_ptr<GMultiLine> seam(GetProjectedAxisThroughCloud(cloud.Convert(), axis, Down, nullptr));
        EXPECT_TRUE(seam && IsFinite(*seam));
    });
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const GMultiLine axis{c.At(-1, 0.1, 0.2), c.At(1, 0.1, 0.2)};
        const FlatMesh flat(FlattenCylindricPoly(mesh.Convert(), axis, c.size, Down, true, nullptr));
        if (c.Succeeds(flat != nullptr)) c.ExpectSound(*flat);
        EXPECT_TRUE(std::isfinite(GetGeneralRadius(&mesh.Convert(), axis, nullptr)));
        for (const auto& seam : GetProjectedAxisThroughMesh(mesh.Convert(), axis, Down, nullptr))
            EXPECT_TRUE(IsFinite(*seam));
    });
    const GPolyhedron tube = Shapes::Tube(2.0, 3.0, 8, 2);
    OnHardLines([&](Multiline& axis, const HardCase&) {
        // Some of these axes can't be used, so null is accepted; a mesh that does come back must
        // be sound.
        if (const FlatMesh flat{FlattenCylindricPoly(tube, axis.Convert(), 2.0, {0.2, 1, 0.1}, true, nullptr)})
            ExpectSound(*flat);
    });
}

}  // namespace
}  // namespace AlgoUnroll
