// Clouds against meshes.
#include "kyl/algo/inspection/GCompHelper.h"

#include <algorithm>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/Inspections.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Data {
namespace {

using namespace Testing::Clouds;
using namespace Testing::Inspections;
using namespace ExtraData;
namespace Shapes = Testing::Shapes;
using Cloud::CloudRange;
namespace Component = Cloud::Component;

// Around a sheet of 4 by 4: over a face, below one, on it, beside a free edge, beyond a corner, far above.
const Points Probes{{1.25, 1.5, 0.5}, {2.5, 2.25, -1}, {0.5, 0.25, 0}, {-3, 1.5, 4}, {7, 8, 0}, {3.5, 3.25, 20}};

// A look at every triangle gives the size of each deviation, and the formula of an ideal torus
// gives its sign. The second place lies millions of units from the origin, where a coordinate in
// single precision could be off by 0.25, against a tolerance of 2e-5.
TEST(CloudAgainstMesh, AgreesWithALookAtEveryTriangle) {
    for (const GVector3& place : {GVector3(), GVector3(6e5, 5.6e6, 300)}) {
        GPolyhedron torus = Shapes::Torus();
        PointCloud cloud = InCube(2500, 3.0), other = InCube(2500, 3.0, 2);
        cloud.AddCloud(other);  // two subsets, whose frames differ
        torus += place;
        cloud.Translate(place);
        cloud.Convert().SetFlagGlobal(100, 200, false);
        const auto inspected = Inspection{.Mask = ProjMask_StoreProjPoint}.Cloud(torus, cloud);
        ASSERT_TRUE(inspected);
        const Points points = PointsOf(cloud), feet = Stored<CloudProjPointExtraData>(*inspected);
        const Values values = ValuesOf(*inspected);
        ASSERT_EQ(values.size(), points.size());
        for (std::size_t i = 0; i < points.size(); ++i) {
            double least = 1e30;
            signed char where;
            GVector3 normal;
            for (const auto* t : torus.Triangles)
                least = std::min(least, t->SquareDistPtTri(points[i], where, normal, least));
            const GPointDouble p = points[i] - place;
            // The distance from the circle of radius 2 amid the tube, less the tube's radius of
            // 0.5: (3, 0, 0) gives 0.5 and (2, 0, 0) gives -0.5. The flat triangles depart from
            // this round shape, hence the tolerance of 0.05.
            const double roughly = std::hypot(std::hypot(p.x, p.y) - 2.0, p.z) - 0.5;
            // The root has no sign, so this checks the size alone. A wrong sign fails in the next
            // line, unless the deviation is below about 0.025.
            ASSERT_NEAR(std::abs(values[i]), std::sqrt(least), 2e-5);
            ASSERT_NEAR(values[i], roughly, 0.05);
            ASSERT_NEAR((feet[i] - points[i]).Length(), std::sqrt(least), 2e-5);
        }
        EXPECT_NEAR(inspected->GetValMin(), std::ranges::min(values), 1e-6);
        EXPECT_NEAR(inspected->GetValMax(), std::ranges::max(values), 1e-6);
        // The values belong to the result alone: the cloud that was inspected still has none.
        EXPECT_EQ(cloud.Convert().GetType(), GCloud::NoValue);
    }
}

// Each row holds what the six probes should get, in their order. Without options the fourth has
// its foot at (0, 1.5, 0) on the border, and its distances of 3 and 4 make a deviation of 5; the
// fifth is 3 and 4 away from the corner (4, 4, 0), which makes 5 again.
TEST(CloudAgainstMesh, Options) {
    // Along a direction, the deviation is the length of the way to the sheet: (3, 0, -4) falls by
    // 0.8 per unit of length, so a height of 0.5 gives 0.5 / 0.8 = 0.625. From the fourth probe
    // the way ends at x = 0, just on the sheet; from the last it ends at x = 18.5, outside, which
    // gives None.
    const struct {
        const char* name;
        Inspection inspection;
        Values expected;
    } cases[] = {
        {"none", {}, {0.5, -1, 0, 5, 5, 20}},
        {"a greatest distance", {.DistMax = 1.0}, {0.5, -1, 0, None, None, None}},
        {"an offset", {.Offset = 0.25, .DistMax = 0.75}, {0.25, None, -0.25, None, None, None}},
        {"an offset inwards", {.Offset = -0.5, .DistMax = 0.6}, {1.0, -0.5, 0.5, None, None, None}},
        {"no borders", {.Mask = ProjMask_ExcludeBorders}, {0.5, -1, 0, None, None, 20}},
        {"scores that aren't there", {.Mask = ProjMask_UseScores}, {0.5, -1, 0, 5, 5, 20}},
        {"along a direction", {.Direction = {3, 0, -4}}, {0.625, -1.25, 0, 5, None, None}},
        {"and not against it", {.Mask = ProjMask_ForwardOnly, .Direction = {0, 0, 1}}, {None, -1, 0, None, None, None}},
    };
    const GPolyhedron sheet = Shapes::Sheet(4, 4);
    // An offset is subtracted from the deviation: -1 - (-0.5) = -0.5. The greatest distance
    // doesn't limit the reported value alone, as the first probe keeps its 1.0 under a limit of
    // 0.6.
    for (const auto& [name, inspection, expected] : cases)
        EXPECT_TRUE(AreNear(ValuesOf(*inspection.Cloud(sheet, From(Probes))), expected)) << name;

    // With no foot in reach there are no values to take limits from, and both are 0.
    const auto nothing = Inspection{.DistMax = 1.0}.Cloud(sheet, From({{0, 0, 9}}));
    EXPECT_EQ(std::pair(nothing->GetValMin(), nothing->GetValMax()), std::pair(0.0f, 0.0f));
    // An empty mesh leaves the point without a value, and an empty cloud gives an empty result;
    // neither counts as a failure that returns null.
    EXPECT_TRUE(AreNear(ValuesOf(*Inspection().Cloud(GPolyhedron(), From({{0, 0, 9}}))), {None}));
    EXPECT_EQ(Inspection().Cloud(sheet, {})->GetNumber(), 0u);

    // The first point is 1 above the sheet, and its score turns that into 1.5. The second is 9
    // away, beyond the limit of 2, and gets no value in spite of its score.
    PointCloud scored = From({{1, 1, 1}, {1, 1, 9}});
    for (double& score : CloudRange(scored, Component::WriteExtraData<CloudScoreExtraData>())) score = 1.5;
    EXPECT_TRUE(
        AreNear(ValuesOf(*Inspection{.DistMax = 2.0, .Mask = ProjMask_UseScores}.Cloud(sheet, scored)), {1.5, None}));
}

// The gauge must end at exactly 1.0 whether the deviations go to the vertices of the sheet or to
// the points. The points touch a single row of cells, and there must be a result nonetheless.
TEST(CloudAgainstMesh, TheGaugeComesToItsEnd) {
    GPolyhedron sheet = Shapes::Sheet(20, 20);
    PointCloud scan;
    for (int i = 1; i < 20; ++i) scan.AddPoint({double(i), 10.3, 0.1});
    for (const int mode : {GCompHelper::CompareMode_OnReference, GCompHelper::CompareMode_OnCompared}) {
        Thermometer gauge;
        // CompareInspect hands over its result as a plain pointer that the caller owns.
        const std::unique_ptr<GComp> result(GCompHelper::CompareInspect(
            &sheet, &scan.Convert(), 0.0, 1.0, 0, mode, &gauge, nullptr, nullptr, nullptr, 0, nullptr, -2.0));
        EXPECT_TRUE(result);
        EXPECT_EQ(gauge.GetPosition(), 1.0);
    }
}

// A stop asked for at 0.7, 0.8 or 0.9 of the way must still give null instead of a result that is
// partly done, so the late stages have to heed the gauge as well.
TEST(CompareInspect, AStopIsHeededToTheEnd) {
    const GPolyhedron sheet = Shapes::Sheet(20, 20);
    PointCloud scan;
    for (int i = 1; i < 60; ++i)
        for (int j = 1; j < 60; ++j) scan.AddPoint({i / 3.0, j / 3.0, 0.1});
    for (const double moment : {0.7, 0.8, 0.9}) {
        // The lambda refers to the very gauge it is passed to. It touches it only once the
        // fraction has reached the moment, so a report of 0 while the gauge is being built would
        // do no harm.
        Thermometer gauge("", [&](double fraction, const auto&) {
            if (fraction >= moment) gauge.RequestStop();
        });
        EXPECT_FALSE(Inspection{.Progress = &gauge}.Run(sheet, scan.Convert(), CompareMode_OnReference)) << moment;
    }
}

// A point in a wall is nearest to its far side, which the scanner can't have seen.
TEST(CloudAgainstMesh, AngleLimits) {
    // The point is 0.25 above the bottom and 0.75 below the top, so the value tells which face was
    // chosen. The walls are 0.5 away, but their normals are at right angles to the z axis, and a
    // cosine of 0 fails the limit of 0.5.
    const GPolyhedron cube = Shapes::Cube();
    PointCloud scanned = From({{0.5, 0.5, 0.25}}), withNormals = From({{0.5, 0.5, 0.25}});
    scanned.Convert().SetScanningDirection(GVector3::ZDir);
    for (auto&& normal : CloudRange(withNormals, Component::WriteNormal)) normal = GVector3::ZDir;
    // Without ProjMask_UseMaxCos the nearest face is found first and judged afterwards, so a bad
    // angle leaves no value. With it, such faces are passed over during the search, and the top is
    // found instead. For normals of points the check after the search takes the cosine without its
    // sign, so -1 at the bottom passes; within the search the sign counts.
    const struct {
        const char* name;
        const PointCloud& cloud;
        int mask;
        double minCosine, expected;
    } cases[] = {
        {"no limit", scanned, ProjMask_UseMaxCos, -1.0, -0.25},
        {"after the search", scanned, 0, 0.5, None},
        {"within it", scanned, ProjMask_UseMaxCos, 0.5, -0.75},
        {"no scanner", withNormals, ProjMask_UseMaxCos, 0.5, -0.25},
        {"normals after the search count either way", withNormals, ProjMask_MaxCosOnNormals, 0.5, -0.25},
        {"normals within it", withNormals, ProjMask_MaxCosOnNormals | ProjMask_UseMaxCos, 0.5, -0.75},
    };
    // A cloud with neither a scanning direction nor the flag for its normals is not limited at
    // all, which is why "no scanner" keeps the bottom.
    for (const auto& [name, cloud, mask, minCosine, expected] : cases) {
        const Inspection inspection{.Mask = mask, .MinCosine = minCosine};
        EXPECT_TRUE(AreNear(ValuesOf(*inspection.Cloud(cube, cloud)), {expected})) << name;
    }
}

TEST(CloudAgainstMesh, FeetAndShiftedPoints) {
    const PointCloud cloud = From(Probes);
    // The three points that are already in this cloud must be gone afterwards: the inspection
    // replaces its content and doesn't append to it.
    PointCloud feet = InCube(3, 1.0), shifted;
    const auto inspected =
        Inspection{.Offset = 0.5, .DistMax = 9.0, .Mask = ProjMask_StoreProjDir, .Feet = &feet, .Shifted = &shifted}
            .Cloud(Shapes::Sheet(4, 4), cloud);
    const GPointDouble up(0, 0, 1);
    // The stored direction is the normal of the sheet, even for the two probes beside it whose way
    // to the foot is slanted. The last one, without a foot, has a default vector.
    EXPECT_TRUE(AreAt(Stored<CloudProjDirExtraData>(*inspected), {up, up, up, up, up, {}}));
    EXPECT_TRUE(AreAt(PointsOf(feet), {{1.25, 1.5, 0}, {2.5, 2.25, 0}, Probes[2], {0, 1.5, 0}, {4, 4, 0}, Probes[5]}));
    // The value of a foot tells where it lies: 0 on a face, 1 on a border edge, 2 at a corner. It
    // is 3 where nothing was found within 9, and the point itself then takes the place of its
    // foot.
    EXPECT_TRUE(AreNear(ValuesOf(feet.Convert()), {0, 0, 0, 1, 2, 3}));
    EXPECT_EQ(feet.Convert().GetValMax(), 3.0f);
    // The offset takes 0.5 off each signed deviation, so points above move towards their feet and
    // the one below moves away. The fourth, 5 from its foot, goes a tenth of (3, 0, -4) and
    // arrives at (-2.7, 1.5, 3.6). A point without a foot stays.
    EXPECT_TRUE(
        AreAt(PointsOf(shifted),
              {{1.25, 1.5, 0}, {2.5, 2.25, -1.5}, {0.5, 0.25, -0.5}, {-2.7, 1.5, 3.6}, {6.7, 7.6, 0}, Probes[5]}));
    EXPECT_TRUE(AreNear(ValuesOf(shifted.Convert()), {0, -1.5, -0.5, 4.5, 4.5, None}));
    EXPECT_EQ(std::pair(shifted.Convert().GetValMin(), shifted.Convert().GetValMax()), std::pair(-1.5f, 4.5f));
    EXPECT_EQ(PointsOf(cloud), Probes);
}

// A deviation counts at the corners of the triangle under it, by the barycentric weights of its
// foot. The first foot gives 0.5, 0.25 and 0.25 to vertices 0, 1 and 2, the second 0.5 each to 0
// and 1. Vertex 0 thus gets (0.5 * 1 + 0.5 * 4) / 1 = 2.5, and vertex 1 gets (0.25 * 1 + 0.5 * 4)
// / 0.75 = 3. Vertex 3 has no weight and hence no value.
TEST(CloudAgainstMesh, VerticesGetWeightedMeans) {
    // Also with triangles of a millimetre, in metres.
    for (const double s : {1.0, 0.001}) {
        GPolyhedron square = Shapes::FromArrays({{0, 0, 0}, {s, 0, 0}, {0, s, 0}, {s, s, 0}}, {{0, 1, 2}, {1, 3, 2}});
        const PointCloud cloud = From({{0.25 * s, 0.25 * s, 1}, {0.5 * s, -1e-4 * s, 4}});
        // A greatest distance of 0.0 sets no limit: these points count although they are a
        // thousand and more times as far away as the small triangles are long.
        const auto shown =
            square.CompareInspectWithCloud(cloud.Convert(), 0.0, 0, nullptr, nullptr, nullptr, 0, nullptr, -2.0);
        ASSERT_TRUE(shown);
        EXPECT_TRUE(AreNear(ValuesOf(*shown), {2.5, 3.0, 1.0, None}));
        float min = 0.0f, max = 0.0f;
        EXPECT_EQ(shown->GetGradientRange(min, max), 0);
        EXPECT_TRUE(AreNear({min, max}, {1.0, 3.0}));
        EXPECT_EQ(square.GetType(), GPolyhedron::NoValue);
    }
}

// The top of a box of 12 triangles. No vertex lies in the dent.
TEST(CompareInspect, AModelWithLongTrianglesShowsEachDeviation) {
    // The rim of the dent is 2 from the centre and the corners are 7, so values at the corners
    // alone would hide it. Vertices have to be added where those of the model can't carry the
    // deviations, but not for an even one. In the tilted case the cut at sharp edges is enough to
    // add some.
    const struct {
        const char* name;
        double (*deviation)(double x, double y);
        double unit;
        int sharpEdges;
        bool showsOnCorners = false;
    } cases[] = {
        {"even", [](double, double) { return 1.0; }, 1.0, 0, true},
        {"a dent", [](double x, double y) { return std::hypot(x - 5, y - 5) < 2.0 ? -1.0 : 0.0; }, 0.001, 0},
        {"a bent corner", [](double x, double y) { return std::max(0.0, (x + y) / 4 - 4.0); }, 1.0, 0},
        {"tilted", [](double x, double) { return x / 10.0; }, 0.001, 1},
    };
    for (const auto& [name, deviation, unit, sharpEdges, showsOnCorners] : cases) {
        const GPolyhedron model = Shapes::Cube(10.0 * unit, {0.0, 0.0, -10.0 * unit});
        GPolyhedron scan = Shapes::Sheet(50, 50);
        PointCloud points;
        Values heights;
        // Each vertex is moved onto the top, which lies at a height of 0, and copied to the cloud.
        // Mesh and cloud thus describe the same surface and must meet the same expectations.
        for (auto* const v : scan.Vertices) {
            const double x = v->Position.x / 5.0, y = v->Position.y / 5.0;
            heights.push_back(deviation(x, y));
            points.AddPoint(v->Position = GPointDouble(x, y, heights.back()) * unit);
        }
        for (const GComp* const compared : std::initializer_list<const GComp*>{&scan, &points.Convert()}) {
            SCOPED_TRACE(name);
            const auto shown = Inspection{.DistMax = 3.0 * unit, .SharpEdges = sharpEdges}.Run<GPolyhedron>(
                model, *compared, CompareMode_OnReference);
            ASSERT_TRUE(shown);
            Values values = ValuesOf(*shown);
            // None is a great number and would otherwise be taken for the maximum.
            std::erase_if(values, [](double value) { return value > 0.5 * None; });
            EXPECT_NEAR(std::ranges::min(values) / unit, std::ranges::min(heights), 0.15);
            EXPECT_NEAR(std::ranges::max(values) / unit, std::ranges::max(heights), 0.15);
            EXPECT_EQ(shown->Vertices.size() == 8u, showsOnCorners);
            // Added vertices follow those of the model, which stay where they were. After a cut at
            // sharp edges the faces have corners of their own, so the order isn't checked then.
            for (std::uint32_t i = 0; i < 8 && !sharpEdges; ++i)
                EXPECT_EQ(shown->Vertices[i]->Position, model.Vertices[i]->Position);
        }
    }
}

// Lines of a scanner run over half of the upper skin of a thin sheet.
TEST(CompareInspect, VerticesHaveValuesWhereThePartWasScanned) {
    for (const double unit : {1.0, 0.001}) {
        PointCloud scan;
        for (double y = 0.1; y < 20.0; y += 0.2)
            for (double x = 0.5; x < 10.0; x += 1.0) scan.AddPoint(GPointDouble(x, y, 1.2) * unit);
        // The lines are 1 apart. With 40 cells the vertices are 0.5 apart, so some lie between two
        // lines and need a value all the same; with one cell, half of a face 20 long has no data.
        for (const int cells : {1, 4, 40}) {
            SCOPED_TRACE(testing::Message() << cells << " cells in a unit of " << unit);
            const GPolyhedron model = Shapes::Box(GVector3(20.0, 20.0, 1.0) * unit, cells);
            const auto shown = Inspection().Run<GPolyhedron>(model, scan.Convert(), CompareMode_OnReference);
            ASSERT_TRUE(shown);
            int greyWhereScanned = 0, valuedElsewhere = 0;
            for (const auto* const v : shown->Vertices) {
                const auto& [x, y, z] = v->Position / unit;
                const bool isOnTop = z > 0.999;
                // The negated comparison also counts NaN. The last line runs at x = 9.5, so
                // vertices up to 10 are within half a line's distance of it; between 10 and 11.5
                // either outcome is accepted.
                if (isOnTop && x <= 10.0)
                    greyWhereScanned += !(std::abs(v->Colour.GetValueFloat() / unit - 0.2) < 1e-3);
                if (!isOnTop || x > 11.5) valuedElsewhere += v->Colour.HasValue();
            }
            EXPECT_EQ(greyWhereScanned, 0);
            EXPECT_EQ(valuedElsewhere, 0);
        }
    }
}

// A scan of the whole sheet, and one of its left half with a hundred times as many points.
TEST(CompareInspect, ADetailedScanLeavesNoGapsBesideIt) {
    // Vertices are 0.25 apart, the points of the right half 0.5. One spacing for the whole scan
    // would follow the dense half, as 81,681 points on 20 by 20 are about 0.07 apart on average,
    // and would be too short a reach here.
    PointCloud scan = From(Testing::Grid(41, 41, 1, 0.5, {0.0, 0.0, 0.2}));
    for (const GPointDouble& p : Testing::Grid(200, 400, 1, 0.05, {0.0, 0.0, 0.2})) scan.AddPoint(p);
    const GPolyhedron model = Shapes::Mapped(Shapes::Sheet(80, 80), [](const GPointDouble& p) { return p * 0.25; });
    const auto shown = Inspection().Run<GPolyhedron>(model, scan.Convert(), CompareMode_OnReference);
    ASSERT_TRUE(shown);
    EXPECT_TRUE(AreNear(ValuesOf(*shown), Values(shown->Vertices.size(), 0.2)));
}

// Chance leaves a few wide gaps between them, and more at the border of the model.
TEST(CompareInspect, ScatteredPointsLeaveHardlyAnyVertexWithoutAValue) {
    // A circle of radius 2 about a vertex holds 6.3 points on average and none with a chance of
    // 0.002. About 19 of the 10,201 vertices of each run therefore have no point that near.
    const GPolyhedron model = Shapes::Sheet(100, 100);
    std::ptrdiff_t grey = 0;
    for (const unsigned seed : {1, 2, 3, 4, 5, 6, 7, 8}) {
        Testing::Random random(seed);
        PointCloud scan;
        for (int i = 0; i < 5000; ++i) scan.AddPoint(random.Point({0.0, 0.0, 0.2}, {100.0, 100.0, 0.2}));
        const auto shown = Inspection().Run<GPolyhedron>(model, scan.Convert(), CompareMode_OnReference);
        ASSERT_TRUE(shown);
        grey += std::ranges::count_if(shown->Vertices, [](const auto* v) { return !v->Colour.HasValue(); });
    }
    EXPECT_LE(grey, 12);  // of 80,000
}

// Its faces end before the edges of the model, where no points fall.
TEST(CompareInspect, APartThatIsTooSmallLeavesNoEdgesWithoutValues) {
    // The scanned cube reaches from 1 to 9, the model from 0 to 10. The feet leave a strip two
    // cells wide along each edge, whose vertices must still get the -1 of the faces.
    const GPolyhedron model = Shapes::GriddedCube(20, 10.0);
    PointCloud scan;
    for (const GPointDouble& p : Testing::Grid(17, 17, 1, 0.5, {1.0, 1.0, 0.0}))
        for (const double level : {1.0, 9.0})
            for (const GPointDouble& q : Points{{p.x, p.y, level}, {level, p.x, p.y}, {p.y, level, p.x}})
                scan.AddPoint(q);
    const auto shown = Inspection().Run<GPolyhedron>(model, scan.Convert(), CompareMode_OnReference);
    ASSERT_TRUE(shown);
    EXPECT_TRUE(AreNear(ValuesOf(*shown), Values(shown->Vertices.size(), -1.0)));
}

// Both of its long faces were scanned, and what belongs to the edge lies across their normals.
TEST(CompareInspect, AKnifeEdgeHasValuesLikeItsFaces) {
    const GPolyhedron blade =
        Shapes::FromArrays({{0, 0, 0}, {0, 20, 0}, {20, 0, 1}, {20, 20, 1}, {20, 0, -1}, {20, 20, -1}},
                           {{0, 2, 3}, {0, 3, 1}, {0, 5, 4}, {0, 1, 5}, {2, 4, 5}, {2, 5, 3}, {0, 4, 2}, {1, 3, 5}});
    PointCloud scan;
    for (const GPointDouble& p : Testing::Grid(40, 40, 1, 0.5, {0.25, 0.25, 0.0})) {
        // The height of the blade's face plus 0.1 or 0.3. At a slope of 1 in 20 the deviation
        // along the normal is 0.0999 instead of 0.1, well within the tolerance.
        const double height = p.x / 20.0 + (p.y < 10.0 ? 0.1 : 0.3);
        for (const double side : {1.0, -1.0}) scan.AddPoint(GPointDouble(p.x, p.y, side * height));
    }
    const auto shown = Inspection().Run<GPolyhedron>(blade, scan.Convert(), CompareMode_OnReference);
    ASSERT_TRUE(shown);
    int onEdge = 0;
    for (const auto* const v : shown->Vertices) {
        // Near y = 10 the means may mix both heights, so these vertices are left out.
        if (v->Position.x > 1e-6 || std::abs(v->Position.y - 10.0) < 2.0) continue;
        ++onEdge;
        EXPECT_NEAR(v->Colour.GetValueFloat(), v->Position.y < 10.0 ? 0.1 : 0.3, 0.01) << v->Position.y;
    }
    // The blade has just two vertices on this edge. The count makes sure that others were added
    // and that the loop has checked them.
    EXPECT_GT(onEdge, 8);
}

// All within the greatest deviation was measured, however little of it there is, and nothing beyond.
TEST(CompareInspect, NarrowRidgesShow) {
    for (const double unit : {1.0, 0.001}) {
        for (const int cells : {1, 40}) {  // long triangles, and short ones
            // Width and length of the ridge in points, which are 0.5 apart. The last pair is a
            // patch of four among 1,601.
            for (const auto& [wide, along] : {std::pair(1, 19), {2, 9}, {2, 2}}) {
                PointCloud scan;
                for (int i = 0; i < 40; ++i) {
                    for (int j = 0; j < 40; ++j) {
                        const bool isOnRidge = i >= 20 && i < 20 + wide && j >= 10 && j < 10 + along;
                        scan.AddPoint(GPointDouble(0.25 + 0.5 * i, 0.25 + 0.5 * j, isOnRidge ? 4.0 : 0.0) * unit);
                    }
                }
                // At 13 above the top this point is beyond the greatest distance of 8 and must not
                // raise any value.
                scan.AddPoint(GPointDouble(5.0, 5.0, 13.0) * unit);
                const auto shown = Inspection{.DistMax = 8.0 * unit}.Run<GPolyhedron>(
                    Shapes::Box(GVector3(20.0, 20.0, 5.0) * unit, cells, GPointDouble(0.0, 0.0, -5.0) * unit),
                    scan.Convert(), CompareMode_OnReference);
                ASSERT_TRUE(shown);
                std::vector<double> values = ValuesOf(*shown);
                std::erase(values, None);
                // Means may draw in the flat surroundings, so the full height of 4 isn't required,
                // but nothing may exceed it.
                EXPECT_GT(std::ranges::max(values) / unit, 1.5) << cells << " cells, " << wide << " by " << along;
                EXPECT_LT(std::ranges::max(values) / unit, 4.01);
            }
        }
    }
}

// Ten of its points lie along each of the new edges.
TEST(CompareInspect, MeansOfADenseScanHaveLittleNoise) {
    // The noise of a mean falls with the root of the number of points, so a quarter of it takes
    // about 16 points for each vertex. The vertices must also be close enough together to follow
    // the sine.
    constexpr double Noise = 0.3;
    const GPolyhedron strip =
        Shapes::FromArrays({{0, 0, 0}, {100, 0, 0}, {0, 2, 0}, {100, 2, 0}}, {{0, 1, 2}, {1, 3, 2}});
    const auto heightAt = [](double x) { return std::sin(x / 10.0); };
    Testing::Random random;
    PointCloud scan;
    for (const GPointDouble& p : Testing::Grid(1000, 20, 1, 0.1, {0.05, 0.05, 0.0}))
        scan.AddPoint(GPointDouble(p.x, p.y, heightAt(p.x) + random.Gaussian(Noise)));
    const auto shown = Inspection().Run<GPolyhedron>(strip, scan.Convert(), CompareMode_OnReference);
    ASSERT_TRUE(shown);
    EXPECT_GT(shown->Vertices.size(), 200u);
    double squares = 0.0;
    for (const auto* const v : shown->Vertices)
        squares += std::pow(v->Colour.GetValueFloat() - heightAt(v->Position.x), 2);
    EXPECT_LT(std::sqrt(squares / shown->Vertices.size()), 0.25 * Noise);
}

// All its points have their feet on the lower edges.
TEST(CompareInspect, ATableTellsNothingOfTheWallsOfAPart) {
    // A point of the table such as (-5, 10, -3) is nearest to (0, 10, 0) on the lower edge. Its
    // deviation must not spread up the wall, where nothing was measured.
    const GPolyhedron model = Shapes::Box({20.0, 20.0, 5.0}, 20);
    PointCloud scan = From(Testing::Grid(41, 41, 1, 0.5, {0.0, 0.0, 5.1}));
    for (const GPointDouble& p : Testing::Grid(121, 121, 1, 0.5, {-20.0, -20.0, -3.0})) {
        if (std::max(std::abs(p.x - 10.0), std::abs(p.y - 10.0)) > 10.0) scan.AddPoint(p);
    }
    const auto shown = Inspection().Run<GPolyhedron>(model, scan.Convert(), CompareMode_OnReference);
    ASSERT_TRUE(shown);
    const auto isAmidWall = [](const auto* v) { return v->Position.z > 2.0 && v->Position.z < 4.0; };
    for (const auto* const v : shown->Vertices) ASSERT_FALSE(isAmidWall(v) && v->Colour.HasValue());
}

// Four values are expected, one for each vertex of the square: the same 0.5 everywhere gives no
// reason to divide the triangles, though the points are much closer together than the vertices.
TEST(CompareInspect, AModelThatWasScannedEvenlyKeepsItsTriangles) {
    const GPolyhedron square = Shapes::FromArrays({{0, 0, 0}, {9, 0, 0}, {0, 9, 0}, {9, 9, 0}}, {{0, 1, 2}, {1, 3, 2}});
    const PointCloud scan = From(Testing::Grid(10, 10, 1, 1.0, {0.0, 0.0, 0.5}));
    const auto shown = Inspection().Run<GPolyhedron>(square, scan.Convert(), CompareMode_OnReference);
    ASSERT_TRUE(shown);
    EXPECT_TRUE(AreNear(ValuesOf(*shown), Values(4, 0.5)));
}

// Each column of a scanner begins far away, where its points lie much farther apart than elsewhere.
TEST(CompareInspect, ADentShowsHoweverManyPointsAColumnHas) {
    const GPolyhedron floor =
        Shapes::FromArrays({{0, 0, 0}, {10, 0, 0}, {0, 10, 0}, {10, 10, 0}}, {{0, 1, 2}, {1, 3, 2}});
    // Whoever takes every 32nd point finds the same row in each column of 32, but moves on by one
    // row per column of 31. The dent must show with either count.
    for (const int rows : {31, 32}) {
        PointCloud scan;
        for (int column = 0; column < 300; ++column) {
            for (int row = 0; row < rows; ++row) {
                // The cube crowds the points towards x = 0: the first two rows are 0.9 apart,
                // those near the dent about 0.2.
                const double x = 10.0 * std::pow(1.0 - (row + 0.5) / rows, 3), y = column / 30.0;
                scan.AddPoint({x, y, std::hypot(x - 1.0, y - 5.0) < 0.5 ? -0.05 : 0.0});
            }
        }
        const auto shown = Inspection{.DistMax = 0.5}.Run<GPolyhedron>(floor, scan.Convert(), CompareMode_OnReference);
        ASSERT_TRUE(shown);
        EXPECT_NEAR(std::ranges::min(ValuesOf(*shown)), -0.05, 0.005) << rows;
    }
}

// The deviations are larger than the model, and the dent is a fortieth of them. It has to be told
// by the differences between points.
TEST(CompareInspect, ADentShowsOnAPartFarOffItsModel) {
    const GPolyhedron square = Shapes::FromArrays({{0, 0, 0}, {9, 0, 0}, {0, 9, 0}, {9, 9, 0}}, {{0, 1, 2}, {1, 3, 2}});
    PointCloud scan;
    for (const GPointDouble& p : Testing::Grid(91, 91, 1, 0.1, {0.0, 0.0, 20.0}))
        scan.AddPoint(p - GVector3(0.0, 0.0, std::hypot(p.x - 4.5, p.y - 4.5) < 1.0 ? 0.5 : 0.0));
    const auto shown = Inspection().Run<GPolyhedron>(square, scan.Convert(), CompareMode_OnReference);
    ASSERT_TRUE(shown);
    EXPECT_NEAR(std::ranges::min(ValuesOf(*shown)), 19.5, 0.01);
}

// Its vertices are still there.
TEST(CompareInspect, ADentShowsOnAModelFromWhichAFarPartWasDeleted) {
    // No triangle uses the last vertex, yet a box around all vertices is 1e6 long. A length taken
    // as a share of it would be far too great: even a ten-thousandth is 100, against a square of
    // 9.
    const GPolyhedron square =
        Shapes::FromArrays({{0, 0, 0}, {9, 0, 0}, {0, 9, 0}, {9, 9, 0}, {1e6, 0, 0}}, {{0, 1, 2}, {1, 3, 2}});
    const GPolyhedron scan = Shapes::Patch(90, 90, [](double u, double v) {
        return GPointDouble(9 * u, 9 * v, std::hypot(9 * u - 4.5, 9 * v - 4.5) < 1.0 ? -0.5 : 0.0);
    });
    PointCloud points;
    for (const auto* const v : scan.Vertices) points.AddPoint(v->Position);
    for (const GComp* const compared : std::initializer_list<const GComp*>{&scan, &points.Convert()}) {
        const auto shown = Inspection{.DistMax = 1.0}.Run<GPolyhedron>(square, *compared, CompareMode_OnReference);
        ASSERT_TRUE(shown);
        EXPECT_NEAR(std::ranges::min(ValuesOf(*shown)), -0.5, 0.01);
    }
}

// Points over the top deviate by 0.1, those beside the wall by 0.3. A vertex shared by both faces
// could get a mean such as 0.2, but after the cut each face has vertices of its own, so only the
// two pure values and None may occur.
TEST(CloudAgainstMesh, EachFaceGetsItsOwnMeansWhenCutAtSharpEdges) {
    Points points;  // over two faces that meet, and none over their edge
    for (const GPointDouble& p : Shapes::ToArrays(Shapes::Sheet(20, 20)).points) {
        points.emplace_back((p.x + 0.5) / 21, (p.y + 0.5) / 21, 1.1);
        points.emplace_back(1.3, (p.x + 0.5) / 21, (p.y + 0.5) / 21);
    }
    const PointCloud cloud = From(points);
    const auto shown =
        Inspection{.SharpEdges = 1}.Run<GPolyhedron>(Shapes::Cube(), cloud.Convert(), CompareMode_OnReference);
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->GetNumberOfPieces(true), 6);
    for (const double value : ValuesOf(*shown))
        EXPECT_TRUE(AreNear({value}, {0.1}) || AreNear({value}, {0.3}) || AreNear({value}, {None})) << value;
    // The two scanned faces have eight corners between them, so more than 50 values take added
    // vertices.
    EXPECT_GT(std::ranges::count_if(ValuesOf(*shown), [](double value) { return value < 1.0; }), 50);
}

TEST(CloudAgainstMesh, ExactNormalsMakeTheMeshRound) {
    Surface::Mesh ball(Shapes::Sphere(2));
    PointCloud cloud = From(Testing::SurfacePoints::Sphere(3000, 1.05));
    // The ball is held by reference and inspected anew at each call, so the second call sees the
    // normals that are set in between.
    const auto values = [&] {
        return ValuesOf(*std::unique_ptr<GCloud>(
            cloud.Convert().CompareInspectWithMesh(ball, 1.0, 0, nullptr, nullptr, nullptr, 0, nullptr, -2.0)));
    };
    // The flat triangles must miss the round shape by more than 0.01 somewhere, or the second
    // check would prove nothing about the normals.
    EXPECT_FALSE(AreNear(values(), Values(3000, 0.05), 0.01));
    // On a unit sphere about the origin, the position of a vertex is also its normal.
    for (auto* const v : ball.Convert().Vertices) v->SetCompressedNormal(GVector3(v->Position), 0);
    EXPECT_TRUE(AreNear(values(), Values(3000, 0.05), 0.002));
}

// Unsuitable input ends in null and not in an exception for the caller. Each of the first four
// calls leaves one handled E_InconsistentValue: a line as the reference, an unknown mode with a
// cloud and with a mesh, and a mesh held against a cloud.
TEST(CompareInspect, FailuresGiveNothing) {
    const Testing::QuietLog quiet;
    const Testing::HandledExceptions handled;
    const GPolyhedron cube = Shapes::Cube();
    const PointCloud cloud = InCube(5000, 1.0);
    EXPECT_FALSE(Inspection().Cloud(Line::GMultiLine(), cloud));
    EXPECT_FALSE(Inspection().Run(cube, cloud.Convert(), 3));
    EXPECT_FALSE(Inspection().Run(cube, cube, 3));
    EXPECT_FALSE(Inspection().Run(cloud.Convert(), cube, CompareMode_OnCompared));
    EXPECT_EQ(handled.Count<Exception::E_InconsistentValue>(), 4);

    // With its octree, the mesh is first looked at for the points.
    cube.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    // The stop is requested before the run begins. Whether the reference is a mesh or a cloud, the
    // result is null and the cloud for the feet stays empty.
    General::Thermometer stopped;
    stopped.RequestStop();
    PointCloud feet;
    const Inspection inspection{.Feet = &feet, .Progress = &stopped};
    EXPECT_FALSE(inspection.Cloud(cube, cloud));
    EXPECT_FALSE(inspection.Cloud(cloud.Convert(), cloud));
    EXPECT_TRUE(feet.IsEmpty());
}

}  // namespace
}  // namespace kyl::Data
