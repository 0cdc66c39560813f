/*
 * Measures synthetic scans and meshes, whose true geometry is known, from nominal points that
 * mostly lie a little beside it, and compares the results with that truth. On the usual path
 * Shifted places the part, Scan or ToMesh turns it into data, NominalAt, NominalFlange or
 * NominalCutEdge give the points asked for, Measure runs them, and ExpectOn or ExpectNear judge
 * the outcome. Nominal and shifted geometry share the motion Design and differ by Off, so handing
 * back the nominal point would fail. The tests on hard clouds and meshes know no true point, and
 * ask just for an acceptable exit code and finite numbers.
 */
#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/measured/MF_ExtendedSurfacePoint.h"
#include "kyl/data/feature/qzmm/ProcessingSpecificities.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Flange.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/OrientedClouds.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Data::Feature::QZMM {
namespace {

using namespace Testing;

// Directions in the flange's own frame: the sheet lies at z = 0 and runs towards negative x, the
// wall hangs down at x = 0, and y follows the bend.
constexpr GVector3 Up = GVector3::ZDir, Out = GVector3::XDir, Along = GVector3::YDir;
// It has no part along y, so a measured point must keep the nominal y, which ExpectOn checks much
// more tightly than the distance to the surface.
constexpr GVector3 Off(0.2, 0.0, -0.22);  // the real part from the nominal one: 0.3
constexpr auto Automotive = ComputationMethod::Automotive;

const Matrix3x4 Design = Random(5).Motion(1000.0);

// Replaces whatever Place the flange came with and keeps its other settings, such as Depth. Off is
// turned by Design first, so the shift runs along the flange's own axes: in nominal coordinates
// the sheet then lies at z = -0.22 and the wall at x = 0.2.
Flange Shifted(Flange flange = {}) {
    flange.Place = Design;
    flange.Place.t += Design.Linear() * Off;
    return flange;
}

// Takes flange coordinates and stores the point in those of the data. The common default for y
// puts the points of a feature into one section plane; tests that need a point outside that plane
// pass another y.
MF_SurfacePoint NominalAt(double x, double z, const GVector3& normal, double y = 0.03) {
    MF_SurfacePoint point;
    point.SetNominal(FSurfacePoint(Design * GPointDouble(x, y, z), Design.Linear() * normal, 0.0));
    return point;
}

// All the points that any code may ask for. TNG_PT lies on the sheet, or else on the flange.
MF_ExtendedSurfacePoint NominalFlange(ProcessingName code) {
    // The middle of a bend of radius 2 that touches both faces, so its centre is (-2, -2). Along
    // the slanted normal that gives x = z = -2 + 2 * 0.707 = -0.586.
    const GVector3 slant = (Up + Out).Normalized();
    const double onBend = 2.0 * slant.x - 2.0;
    MF_ExtendedSurfacePoint f;
    f.SetInputData(PRE_PROBING_PT1, NominalAt(-10, 0, Up));
    f.SetInputData(PRE_PROBING_FORM_PT1, NominalAt(-10, 0, Up));
    f.SetInputData(FORM_PT1, NominalAt(-7, 0, Up));
    f.SetInputData(PRE_PROBING_PT2, NominalAt(0, -3.5, Out));
    f.SetInputData(PRE_PROBING_MID_PT, NominalAt(0, -3.5, Out));
    f.SetInputData(FORM_PT2, NominalAt(0, -3, Out));
    f.SetInputData(MID_PT, NominalAt(0, -3, Out));
    f.SetInputData(PRE_PROBING_TNG_PT, NominalAt(onBend, onBend, slant));
    f.SetInputData(ON_SECTION_PT, NominalAt(onBend, onBend, slant));
    f.SetInputData(TNG_PT, code == QZ_PROCESSING_BF ? NominalAt(onBend, onBend, slant) : NominalAt(-6, 0, Up));
    for (const SurfacePointTypeId type : {CORNER_PT, CORNER_PLN, CORNER_TNG_PT, EDGE_MID_PT})
        f.SetInputData(type, NominalAt(0, 0, Along));
    if (code == QZ_PROCESSING_AC || code == QZ_PROCESSING_BP) f.SetInputData(SECTION_PLN, NominalAt(0, 0, Along));
    return f;
}

MF_ExtendedSurfacePoint NominalCutEdge(double probeX, double cutZ) {
    MF_ExtendedSurfacePoint f;
    f.SetInputData(PRE_PROBING_PT1, NominalAt(probeX, 0, Up));
    f.SetInputData(FORM_PT1, NominalAt(-7, 0, Up));
    // At cutZ = -0.6 the pre-probing point lies at -1.2 and the cut point at -0.6. At cutZ = 0
    // doubling gives 0 again, so the 0.01 in x below is what keeps the two points apart.
    f.SetInputData(PRE_PROBING_CUT_PT, NominalAt(0, 2 * cutZ, Out));
    f.SetInputData(CUT_PT, NominalAt(cutZ == 0.0 ? 0.01 : 0.0, cutZ, Out));
    return f;
}

int Measure(MFeature& feature, ProcessingName code, GComp& data, OutputInformation* output = nullptr) {
    InputParameter params(code);
    return feature.SpecificCompute(Automotive, &params, output, &data);
}

// Corners lie where the two faces would meet, all else on the surface.
void ExpectOn(const Flange& part, const MF_ExtendedSurfacePoint& feature, std::size_t count) {
    EXPECT_EQ(feature.OutputData.size(), count);
    for (const auto& [type, point] : feature.OutputData) {
        SCOPED_TRACE(ProcessingSpecificities::GetSurfacePointTypeName(type));
        const GPointDouble own = part.Place.Inverse() * point.Center;
        // A rounded flange has no surface at the corner: with radius 2 the bend passes 2 * 1.414 -
        // 2 = 0.83 away from it. So corners are measured against the line x = z = 0 of the part's
        // frame instead, with y left out.
        const bool isCorner = type == CORNER_PT || type == CORNER_TNG_PT || type == EDGE_MID_PT;
        EXPECT_NEAR(isCorner ? std::hypot(own.x, own.z) : part.Distance(point.Center), 0.0, 0.05);
        EXPECT_NEAR(own.y, 0.03, 1e-3);
    }
}

TEST(SurfacePoint, IsWhereItsNormalMeetsTheSheet) {
    const Flange part = Shifted();
    PointCloud scan = part.Scan(0.1, 0.01);
    Mesh mesh = part.ToMesh(0.5);
    for (GComp* const data : std::initializer_list<GComp*>{&scan.Convert(), &mesh.Convert()}) {
        for (const double height : {0.0, -0.5}) {  // above the sheet, and below it
            MF_SurfacePoint point = NominalAt(-8, height, Up);
            OutputInformation output;
            output.SurfaceOutputs.emplace();
            ASSERT_EQ(Measure(point, QZ_PROCESSING_AA, *data, &output), 0) << output.Message;
            ExpectNear(point.GetCenter(MF_ACTUAL), Design * GPointDouble(-8, 0.03, Off.z), 0.03);
            ExpectNear(point.GetNormalDir(MF_ACTUAL), point.GetNormalDir(MF_NOMINAL), 1e-12);
            ExpectNear(output.SurfaceOutputs->Line.GetLastPoint(), point.GetCenter(MF_ACTUAL), 1e-9);
            EXPECT_GT(output.SurfaceOutputs->Cloud.GetPointCount(), 10u);
        }
    }
}

// Of a sheet that was scanned on both sides, flat or curved, also when the nominal point lies within the metal.
TEST(SurfacePoint, IsOnTheSkinThatItsNormalLeaves) {
    for (const double thickness : {0.4, 0.8}) {
        for (const double curvature : {0.0, 0.1}) {
            Random random(3);
            PointCloud scan;
            for (int i = 0; i < 4000; ++i) {
                const double x = random.Number(-2.0, 2.0), y = random.Number(-2.0, 2.0);
                const double z = curvature * x * x / 2.0 - (i % 2 ? thickness : 0.0);
                scan.AddPoint(Design * GPointDouble(x, y, z + random.Gaussian(0.01)));
            }
            // With a thickness of 0.4, the height -0.3 is 0.1 from the lower skin and 0.3 from the
            // upper. The upper one is still expected, so the normal has to decide and not the
            // distance.
            for (const double height : {0.3, -0.1, -0.3}) {
                SCOPED_TRACE(testing::Message() << thickness << ", " << curvature << ", " << height);
                MF_SurfacePoint point = NominalAt(0.0, height, Up);
                ASSERT_EQ(Measure(point, QZ_PROCESSING_AA, scan.Convert()), 0);
                ExpectNear(point.GetCenter(MF_ACTUAL), Design * GPointDouble(0, 0.03, 0), 0.03);
            }
        }
    }
}

// With triangles far wider than the sphere that is measured, and another sheet that faces it.
TEST(SurfacePoint, IsOnTheNearestSheetOfALargeMesh) {
    GPolyhedron sheet = Shapes::Sheet(75, 50), facing = sheet;
    sheet *= Matrix3x4({20, 0, 0, 0, 20, 0, 0, 0, 20}, {});
    facing *= Matrix3x4({20, 0, 0, 0, 20, 0, 0, 0, 20}, GVector3(0, 0, 6));
    // The group must not delete its members, since both polyhedra are local variables.
    GGroup data(GGroup::Deletes::None);
    data.Members.Add(&sheet), data.Members.Add(&facing);
    for (const double height : {0.3, -0.3}) {
        MF_SurfacePoint point;
        point.SetNominal(FSurfacePoint({507, 413, height}, Up, 0.0));
        ASSERT_EQ(Measure(point, QZ_PROCESSING_AA, data), 0);
        ExpectNear(point.GetCenter(MF_ACTUAL), {507, 413, 0}, 1e-6);
    }
}

TEST(SurfacePoint, LeavesOutTheBackOfTheSheet) {
    Flange front, back;
    back.Place.t = {0.05, 0.05, -0.6};
    PointCloud scan;
    for (const auto& [side, view] : {std::pair(front, Up), std::pair(back, -Up)}) {
        PointCloud patch;
        patch.NewPatch(0, nullptr, &view, nullptr);
        for (const GPointDouble& p : Clouds::PointsOf(side.Scan(0.1, 0.0))) patch.AddPoint(p);
        scan.AddCloud(Clouds::WithNormals(patch, [normal = view](const GPointDouble&) { return normal; }));
    }
    MF_SurfacePoint point;
    point.SetNominal(FSurfacePoint({-8.03, 0.04, 0.3}, Up, 0.0));
    ASSERT_EQ(Measure(point, QZ_PROCESSING_AA, scan.Convert()), 0);
    // Points of the back lie at -0.6. If just one in a hundred entered an average, it would move
    // the result by 0.006, sixty times the tolerance.
    EXPECT_NEAR(point.GetCenter(MF_ACTUAL).z, 0.0, 1e-4);
}

TEST(SurfacePoint, TellsWhyItFails) {
    PointCloud scan = Shifted().Scan(0.1, 0.01), sparse = Shifted().Scan(0.5, 0.01);
    MF_SurfacePoint beside = NominalAt(5, 0, Up), point = NominalAt(-8.25, 0, Up);
    EXPECT_EQ(Measure(beside, QZ_PROCESSING_AA, scan.Convert()), QZ_EXIT_CODE__NO_POINTS_TO_PROCESS);
    EXPECT_EQ(Measure(point, QZ_PROCESSING_MA, scan.Convert()), QZ_EXIT_CODE__CRITICAL_ERROR);
    EXPECT_EQ(Measure(point, QZ_PROCESSING_AA, sparse.Convert()), QZ_EXIT_CODE__TOO_SPARSE_INPUT_DATA);
    EXPECT_EQ(point.getResult(), nullptr);

    InputParameter forced(QZ_PROCESSING_AA);
    forced.SetValue(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION, true);
    // No data is passed, so the run must rely on what the point kept from an earlier call to
    // Measure, the last of which used the sparse scan. Forcing turns the refusal of that scan into
    // a warning, and a point is then expected.
    EXPECT_EQ(point.SpecificCompute(Automotive, &forced, nullptr, nullptr), QZ_EXIT_CODE__OK_WITH_WARNING);
    EXPECT_NEAR(Shifted().Distance(point.GetCenter(MF_ACTUAL)), 0.0, 0.03);
}

TEST(ExtendedSurfacePoint, EachCodeFindsTheShiftedFlange) {
    const Flange part = Shifted();
    PointCloud scan = part.Scan(0.1, 0.01);
    const GPointDouble first = scan.GetPoint(0);
    const struct {
        ProcessingName Code;
        std::size_t Count;
        bool TakesLines;
    } cases[] = {{QZ_PROCESSING_AC, 1, false}, {QZ_PROCESSING_BA, 4, false}, {QZ_PROCESSING_BD, 5, false},
                 {QZ_PROCESSING_BF, 4, true},  {QZ_PROCESSING_BH, 5, true},  {QZ_PROCESSING_BM, 5, true},
                 {QZ_PROCESSING_BN, 6, true},  {QZ_PROCESSING_BP, 6, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(ProcessingSpecificities::GetProcessingName(c.Code));
        MF_ExtendedSurfacePoint feature = NominalFlange(c.Code);
        OutputInformation output;
        EXPECT_EQ(Measure(feature, c.Code, scan.Convert(), &output), 0) << output.Message;
        ExpectOn(part, feature, c.Count);

        SCOPED_TRACE("with lines");
        // The roles 0, 1 and 2 are the top, the corner and the outermost line. They are taken from
        // the shifted part, so they describe the measured flange and not the nominal one.
        feature.SetInputData(LineForSplineComputationTypeId(0), part.Line(-6, 0));
        feature.SetInputData(LineForSplineComputationTypeId(1), part.Line(0, 0));
        feature.SetInputData(LineForSplineComputationTypeId(2), part.Line(0, -2));
        EXPECT_EQ(Measure(feature, c.Code, scan.Convert(), &output), c.TakesLines                 ? 0
                                                                     : c.Code == QZ_PROCESSING_AC ? 8
                                                                                                  : 23)
            << output.Message;
        if (c.TakesLines) ExpectOn(part, feature, c.Count);

        // Exact equality: a run that moved the scan and moved it back with a rounding error would
        // fail here.
        EXPECT_EQ((scan.GetPoint(0) - first).Length(), 0.0);
        // Addresses are compared, so a copy of the scan in the table would not do.
        EXPECT_EQ(*feature.MeasuredOnTable->Members.begin(), &scan.Convert());
    }
}

TEST(ExtendedSurfacePoint, NoStrayIsTheHighestPointOfASection) {
    const Flange part = Shifted();
    PointCloud scan = part.Scan(0.1, 0.01);
    Random random;
    for (int i = 0; i < 30; ++i) scan.AddPoint(part.Place * random.Point({-10, -2, 1}, {3, 2, 4}));
    MF_ExtendedSurfacePoint feature = NominalFlange(QZ_PROCESSING_AC);
    ASSERT_EQ(Measure(feature, QZ_PROCESSING_AC, scan.Convert()), 0);
    ExpectOn(part, feature, 1);
}

TEST(ExtendedSurfacePoint, AHemIsClosedFromItsTwoFaces) {
    const Flange top = Shifted({.Depth = 2.0});
    Flange underside = top;
    // Half a turn about a line parallel to x at z = -2 takes z to -4 - z. The sheet at 0 gets a
    // twin at -4, and the two walls meet at -2, the outermost line of the hem.
    underside.Place = top.Place * Matrix3x4(GPointDouble(0, 0, -2), GPointDouble(1, 0, -2), 180.0, 1);
    PointCloud scan = top.Scan(0.1, 0.01);
    scan.AddCloud(underside.Scan(0.1, 0.01));

    MF_ExtendedSurfacePoint feature = NominalFlange(QZ_PROCESSING_BH);
    feature.SetInputData(PRE_PROBING_MID_PT, NominalAt(0, -2, Out));
    feature.SetInputData(MID_PT, NominalAt(0, -2, Out));
    feature.SetInputData(TNG_PT, NominalAt(-7, -4, -Up));
    // The underside is at -4, so this point is about 2 away, while the reach that the section code
    // returns comes to a quarter of the radius 2, thus 0.5.
    feature.SetInputData(MID_TNG_PT, NominalAt(-7, -6, -Up));  // optional, and too far off
    // Stands for a leftover from an earlier run. The run has to remove it, as the last check
    // expects no output for this type.
    feature.OutputData[MID_TNG_PT] = FSurfacePoint();
    unsigned role = 0;
    // The order gives the roles: top, corner, outermost and underneath. Without the fourth line
    // the section would go straight down instead of following the underside.
    for (const Multiline& line : {top.Line(-6, 0), top.Line(0, 0), top.Line(0, -2), top.Line(-6, -4)})
        feature.SetInputData(LineForSplineComputationTypeId(role++), line);
    ASSERT_EQ(Measure(feature, QZ_PROCESSING_BH, scan.Convert()), 0);
    ExpectNear(feature.OutputData.at(PRE_PROBING_MID_PT).Center, top.Place * GPointDouble(0, 0.03, -2), 0.05);
    ExpectNear(feature.OutputData.at(MID_PT).Center, top.Place * GPointDouble(0, 0.03, -2), 0.01);
    ExpectNear(feature.OutputData.at(TNG_PT).Center, top.Place * GPointDouble(-7, 0.03, -4), 0.01);
    EXPECT_EQ(feature.GetOutputData(MID_TNG_PT), nullptr);
}

TEST(ExtendedSurfacePoint, ACutEdgeIsFoundInEveryWay) {
    const Flange sheet = Shifted({.Radius = 0.0, .Depth = 0.0}), thick = Shifted({.Radius = 0.0, .Depth = 3.0});
    PointCloud face = sheet.Scan(0.1, 0.01), withWall = thick.Scan(0.1, 0.01);
    Mesh accurate = sheet.ToMesh(0.5);
    const struct {
        const char* Name;
        GComp& Data;
        bool HasLine;
    } ways[] = {
        {"edge line", face.Convert(), true}, {"mesh", accurate.Convert(), false}, {"wall", withWall.Convert(), false}};
    for (const auto& way : ways) {
        for (const auto& [probeX, cutZ] : {std::pair(-9.0, -0.6), {-9.0, 0.0}, {-7.0, -0.6}}) {
            SCOPED_TRACE(::testing::Message() << way.Name << " " << probeX << " " << cutZ);
            MF_ExtendedSurfacePoint feature = NominalCutEdge(probeX, cutZ);
            if (way.HasLine) feature.SetInputData(LINE_FOR_RIGHT_ANGLE_COMPUTATION, sheet.Line(0, 0));
            OutputInformation output;
            EXPECT_EQ(Measure(feature, QZ_PROCESSING_BK, way.Data, &output), 0) << output.Message;
            // Judged against the thick part even where the data hold no wall, since the cut points
            // then lie on a wall that the section code has drawn.
            ExpectOn(thick, feature, 4);
            ExpectNear(feature.OutputData[CUT_PT].Center, sheet.Place * GPointDouble(0, 0.03, cutZ), 0.05);
        }
    }
}

// Its normal only grazes the sheet there, or a little below; in line with the points on the face it is only if that is
// flat.
TEST(ExtendedSurfacePoint, ACutPointMayLieOnTheCornerOfABentSheet) {
    const double spacing = 0.1, edge = 0.3;
    for (const double curvature : {0.0, 0.0025, 0.01, -0.01}) {
        Random random(3);
        PointCloud scan;
        const auto add = [&](double x, double y, double below) {
            const GPointDouble p(x, y, -curvature * x * x / 2.0 - below);
            const double off = random.Gaussian(0.01);
            scan.AddPoint(Design * (p + off * random.Direction()));
        };
        for (double y = -5.0; y < 5.0; y += spacing) {
            for (double x = edge; x > -13.0; x -= spacing) add(x, y, 0.0);
            for (double below = spacing; below < 0.8; below += spacing) add(edge, y, below);
        }
        // Without the cut, and with more of the sheet, which bends away.
        Mesh face(Shapes::Patch(200, 20, [&](double u, double v) {
            const double x = edge - 50.0 * u;
            return Design * GPointDouble(x, 5.0 - 10.0 * v, -curvature * x * x / 2.0);
        }));
        for (const double depth : {0.0, 0.06, 0.4}) {
            for (GComp* const data : std::initializer_list<GComp*>{&scan.Convert(), &face.Convert()}) {
                SCOPED_TRACE(testing::Message() << curvature << ", " << depth << ", " << (data == &scan.Convert()));
                // The slope of the sheet at x is -curvature * x, which gives the normal (curvature
                // * x, 0, 1) before scaling. At x = -9 and a curvature of 0.01 that is (-0.09, 0,
                // 1) at z = -0.405.
                const auto onFace = [&](double x) {
                    return NominalAt(x, -curvature * x * x / 2.0, GVector3(curvature * x, 0, 1).Normalized());
                };
                // Made inside the innermost loop, so the edge line that is set for the second run
                // can't reach the first run on the other data.
                MF_ExtendedSurfacePoint feature;
                feature.SetInputData(PRE_PROBING_PT1, onFace(-9.0));
                feature.SetInputData(FORM_PT1, onFace(-5.0));
                feature.SetInputData(PRE_PROBING_CUT_PT, NominalAt(0, 0, Out));
                feature.SetInputData(CUT_PT, NominalAt(0, -depth, Out));
                ASSERT_EQ(Measure(feature, QZ_PROCESSING_BK, *data), 0);
                ExpectNear(feature.OutputData.at(CUT_PT).Center, Design * GPointDouble(edge, 0.03, -depth), 0.05);

                feature.SetInputData(LINE_FOR_RIGHT_ANGLE_COMPUTATION,
                                     Multiline{Design * GPointDouble(edge, -5, 0), Design * GPointDouble(edge, 5, 0)});
                ASSERT_EQ(Measure(feature, QZ_PROCESSING_BK, *data), 0);
                ExpectNear(feature.OutputData.at(CUT_PT).Center, Design * GPointDouble(edge, 0.03, -depth), 0.05);
            }
        }
    }
}

TEST(ExtendedSurfacePoint, ACutPointMayLieOnTheCornerOfALeaningWall) {
    for (const double lean : {-0.1, 0.1}) {
        PointCloud scan;
        for (double y = -5.0; y < 5.0; y += 0.1) {
            for (double x = 0.3; x > -13.0; x -= 0.1) scan.AddPoint(Design * GPointDouble(x, y, 0));
            for (double below = 0.1; below < 0.8; below += 0.1)
                scan.AddPoint(Design * GPointDouble(0.3 + lean * below, y, -below));
        }
        MF_ExtendedSurfacePoint feature = NominalCutEdge(-9.0, 0.0);
        // The normal (1, 0, lean) is square to the wall, which runs along (lean, 0, -1). From the
        // origin it passes x = 0.3 at z = 0.03 for a lean of 0.1, just above the corner, and at z
        // = -0.03 for -0.1, just below it. Both are close enough to the corner for the tolerance.
        for (const SurfacePointTypeId type : {PRE_PROBING_CUT_PT, CUT_PT})
            feature.SetInputData(type, NominalAt(0, 0, GVector3(1, 0, lean).Normalized()));
        ASSERT_EQ(Measure(feature, QZ_PROCESSING_BK, scan.Convert()), 0) << lean;
        ExpectNear(feature.OutputData.at(CUT_PT).Center, Design * GPointDouble(0.3, 0.03, 0), 0.05);

        // With the line, the wall is no longer taken from the scan but drawn square to the cut
        // normal, so it has to lean as well.
        feature.SetInputData(LINE_FOR_RIGHT_ANGLE_COMPUTATION,
                             Multiline{Design * GPointDouble(0.3, -5, 0), Design * GPointDouble(0.3, 5, 0)});
        ASSERT_EQ(Measure(feature, QZ_PROCESSING_BK, scan.Convert()), 0) << lean;
        ExpectNear(feature.OutputData.at(CUT_PT).Center, Design * GPointDouble(0.3, 0.03, 0), 0.05);
    }
}

TEST(ExtendedSurfacePoint, AnEdgeLineGivesThePointOfASection) {
    const Flange part = Shifted();
    PointCloud scan = part.Scan(0.5, 0.0);
    const GPointDouble first = scan.GetPoint(0);
    MF_ExtendedSurfacePoint feature = NominalFlange(QZ_PROCESSING_AC);
    feature.SetInputData(LINE_FOR_RIGHT_ANGLE_COMPUTATION, part.Line(0, 0));
    ASSERT_EQ(Measure(feature, QZ_PROCESSING_AC, scan.Convert()), 0);
    // The scan is too coarse for such a tolerance. The point is where the line passes through the
    // section plane, so it lies at the corner, which the rounded bend doesn't reach.
    ExpectNear(feature.OutputData.at(ON_SECTION_PT).Center, part.Place * GPointDouble(0, 0.03, 0), 1e-9);
    EXPECT_EQ((scan.GetPoint(0) - first).Length(), 0.0);

    // The added point leads back to the side where the line started, so the line passes the plane
    // a second time and the crossing is ambiguous.
    feature.InputLineData.begin()->second.InsertBack(part.Line(1, 0)[0], 0.0);  // crosses twice
    EXPECT_EQ(Measure(feature, QZ_PROCESSING_AC, scan.Convert()), QZ_EXIT_CODE__IMPOSSIBLE_TO_PROJECT);
}

TEST(ExtendedSurfacePoint, RefusesPointsThatDontGoTogether) {
    PointCloud scan = Shifted().Scan(0.1, 0.01);
    // Each case replaces one point of a feature that would otherwise succeed. In turn: a point
    // without nominal, one 0.47 beside the section plane, a corner that faces up instead of along,
    // a point far below the wall, and a second face parallel to the first, so that the two have no
    // line of intersection.
    const struct {
        SurfacePointTypeId Type;
        MF_SurfacePoint Point;
        const char* Message;
    } cases[] = {
        {FORM_PT2, MF_SurfacePoint(), "missing input point"},
        {FORM_PT2, NominalAt(0, -3, Out, 0.5), "input points are not coplanar"},
        {CORNER_PT, NominalAt(0, 0, Up), "input points 'CORNER_PT' and 'CORNER_PLN' have different normals"},
        {FORM_PT2, NominalAt(0, -30, Out), "error during AA computation for point 'FORM_PT2'"},
        {FORM_PT2, NominalAt(-5, 0, Up), "impossible to compute edge point"},
    };
    for (const auto& c : cases) {
        MF_ExtendedSurfacePoint feature = NominalFlange(QZ_PROCESSING_BD);
        feature.SetInputData(c.Type, c.Point);
        OutputInformation output;
        EXPECT_GT(Measure(feature, QZ_PROCESSING_BD, scan.Convert(), &output), 1);
        EXPECT_EQ(output.Message, c.Message);
        EXPECT_EQ(feature.GetOutputData(CORNER_PT), nullptr);
    }
}

TEST(ExtendedSurfacePoint, AFlippedContourNeedsNoPlaneAndItsFileReplays) {
    const TempFolder folder;
    const Flange part = Shifted();
    PointCloud scan = part.Scan(0.1, 0.01);
    MF_ExtendedSurfacePoint feature = NominalFlange(QZ_PROCESSING_BD);
    // It lies 0.97 beside the section plane, more than the 0.47 that is refused as not coplanar
    // without the flipped contour setting.
    feature.SetInputData(FORM_PT2, NominalAt(0, -3, Out, 1.0));
    InputParameter params(QZ_PROCESSING_BD);
    params.SetValue(QZ_COMPUTATION_STRATEGY__IS_A_FLIPPED_CONTOUR, true);
    // This shift would carry the part back onto its nominal place. The corner is still expected in
    // the scan's own coordinates, so the shift must not show in the result.
    params.SetValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT, Design.Linear() * -Off);
    OutputInformation output;
    output.ContourPointOutputs.emplace();
    ASSERT_EQ(feature.SpecificCompute(Automotive, &params, &output, &scan.Convert()), 0);
    const GPointDouble corner = feature.OutputData.at(CORNER_PT).Center;
    ExpectNear(corner, part.Place * GPointDouble(0, 0.03, 0), 0.05);
    EXPECT_EQ(output.ContourPointOutputs->Surfaces.size(), 4u);
    EXPECT_EQ(output.ContourPointOutputs->EdgePoints.at(1).Kind, EdgePointData::Role::OfFormPoints);

    ProcessingSpecificities::SaveInputDataInQZI(feature, folder / "run.qzi", params);
    InputParameter stored;
    GFeature* nominal = nullptr;
    std::map<unsigned, std::unique_ptr<FSurfacePoint>> points;
    GGroup* data = nullptr;
    ProcessingSpecificities::LoadInputData(folder / "run.qzi", stored, nominal, points, data);
    // The loaded group comes as a raw pointer that has to be freed here. The owner is declared
    // before replay and so outlives it.
    const std::unique_ptr<GGroup> owner(data);
    MF_ExtendedSurfacePoint replay;
    for (const auto& [type, point] : points) replay.InputData[SurfacePointTypeId(type)].SetNominal(*point);
    ASSERT_EQ(replay.SpecificCompute(Automotive, &stored, nullptr, data), 0);
    ExpectNear(replay.OutputData.at(CORNER_PT).Center, corner, 1e-9);
}

TEST(SurfacePoints, HardInputGivesAKnownCodeOrAPoint) {
    const auto tryOn = [](GComp& data, const HardCase& c) {
        MF_ExtendedSurfacePoint section;
        MF_SurfacePoint& point = section.InputData[ON_SECTION_PT];
        point.SetNominal(FSurfacePoint(c.At(0.1, 0.1, 2), Up, 0.0));
        section.InputData[SECTION_PLN].SetNominal(FSurfacePoint(c.At(0.1, 0.1, 2), Along, 0.0));
        InputParameter params(QZ_PROCESSING_AA);
        // The limits follow the size of the case, so that they fit small and large data alike: a
        // size of 10 gives 4, 2 and 1.
        params.SetValue(QZ_CLOUD_EXTRACTION_STRATEGY__SPHERE_SIZE, c.size * 0.4);
        params.SetValue(QZ_COMPUTATION_STRATEGY__MAX_AVERAGE_DISTANCE, c.size * 0.2);
        params.SetValue(QZ_COMPUTATION_STRATEGY__MAX_DISTANCE_PT_PT, c.size * 0.1);
        int code = point.SpecificCompute(Automotive, &params, nullptr, &data);
        // Success needs a finite point. Otherwise the code has to be 12 or more, so a value from 1
        // to 11, or a negative one, fails the test.
        EXPECT_TRUE(code == 0 ? IsFinite(point.GetCenter(MF_ACTUAL)) : code >= 12) << code;
        params.SetProcessingName(QZ_PROCESSING_AC);
        code = section.SpecificCompute(Automotive, &params, nullptr, &data);
        EXPECT_TRUE(code == 0 ? IsFinite(section.OutputData.at(ON_SECTION_PT).Center) : code >= 12) << code;
    };
    OnHardClouds([&](PointCloud& cloud, const HardCase& c) { tryOn(cloud.Convert(), c); });
    OnHardMeshes([&](Mesh& mesh, const HardCase& c) { tryOn(mesh.Convert(), c); });
}

// Forced and not, and with an offset: whatever step ends the run, the caller's points haven't moved.
TEST(ExtendedSurfacePoint, HardCloudsGiveAKnownCodeAndStayWhereTheyAre) {
    unsigned turn = 0;
    OnHardClouds([&](PointCloud& cloud, const HardCase& c) {
        // Just the finite points are kept, since NaN differs from itself and would make the final
        // comparison fail without a change.
        const std::vector<GPointDouble> before = FinitePointsOf(cloud.Convert());
        for (const ProcessingName code : {QZ_PROCESSING_BA, QZ_PROCESSING_BD, QZ_PROCESSING_BF, QZ_PROCESSING_BH,
                                          QZ_PROCESSING_BN, QZ_PROCESSING_BP, QZ_PROCESSING_BK}) {
            MF_ExtendedSurfacePoint feature = code == QZ_PROCESSING_BK ? NominalCutEdge(-9, -0.6) : NominalFlange(code);
            for (auto& [type, point] : feature.InputData) {
                // Brings the nominal back to flange coordinates and squeezes it into the case: x =
                // -10 and 0 become 0.23 and 0.9, z = -3.5 and 0 become 0.17 and 0.4. The second
                // coordinate is the same for each point, which keeps them in one plane.
                const GPointDouble p = Design.Inverse() * point.GetCenter(MF_NOMINAL);
                const GVector3 normal = Design.Inverse().Linear() * point.GetNormalDir(MF_NOMINAL);
                point.SetNominal(FSurfacePoint(c.At(0.9 + p.x / 15, 0.1, 0.4 + p.z / 15), normal, 0.0));
            }
            InputParameter params(code);
            params.SetValue(QZ_CLOUD_EXTRACTION_STRATEGY__SPHERE_SIZE, c.size * 0.4);
            params.SetValue(QZ_COMPUTATION_STRATEGY__MAX_AVERAGE_DISTANCE, c.size * 0.2);
            params.SetValue(QZ_COMPUTATION_STRATEGY__MAX_DISTANCE_PT_PT, c.size * 0.1);
            params.SetValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT, Off * (c.size / 30));
            // Seven codes are tried on each cloud. As that is odd, a code that is forced on one
            // cloud is not forced on the next.
            params.SetValue(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION, ++turn % 2 == 0);
            EXPECT_NE(feature.SpecificCompute(Automotive, &params, nullptr, &cloud.Convert()),
                      QZ_EXIT_CODE__UNKNOWN_ERROR)
                << code;
            for (const auto& [type, point] : feature.OutputData) EXPECT_TRUE(IsFinite(point.Center)) << code;
            EXPECT_EQ(*feature.MeasuredOnTable->Members.begin(), &cloud.Convert());
        }
        EXPECT_TRUE(FinitePointsOf(cloud.Convert()) == before);
    });
}

}  // namespace
}  // namespace kyl::Data::Feature::QZMM
