/*
 * Measures joints between two panels of known gap and flush and compares what comes out with those
 * dimensions. Panels makes the input as exact or noisy sections, point clouds or meshes; Joint
 * groups it, runs the feature on it and reads the value back. Two sections yield the nominal
 * value, a cloud or mesh the actual one, and a group with both yields both. A run that can't be
 * trusted has to end in a specific exit code or, where forced, in a warning. Some tests go below
 * the feature, to the bare contour, the plane finding and splitting of clouds, and the searches
 * along a section.
 */
#include <gtest/gtest.h>

#include "kyl/algo/feature/section/CaseRun_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/measured/MF_Contour.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Panels.h"

namespace kyl::Data::Feature {
namespace {

using namespace QZMM;
using Testing::ExpectNear;
using Testing::Panels;

constexpr ProcessingName AllCodes[] = {QZ_PROCESSING_MA, QZ_PROCESSING_MB, QZ_PROCESSING_MC, QZ_PROCESSING_MD,
                                       QZ_PROCESSING_NA};
constexpr int CannotCompute = QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE;

// The flush belongs to NA. The other four codes share one expected value, because the flanges are
// parallel and the shortest way between them is the gap as well.
double Expected(const Panels& panels, ProcessingName code) {
    return code == QZ_PROCESSING_NA ? panels.flush : panels.gap;
}

// The noise moves points in x and z and leaves y alone, so that the section of unmoved panels
// stays in its plane. The generator comes by reference and advances, which gives a second section
// from it other noise than the first.
Multiline NoisySection(const Panels& panels, Panels::Side side, double spacing, double noise, Testing::Random& random) {
    std::vector<GPointDouble> points = panels.Profile(side, spacing);
    for (GPointDouble& p : points) p += GVector3{random.Gaussian(noise), 0.0, random.Gaussian(noise)};
    return Multiline(points);
}

// One feature with the parameters and output of its runs. Settings made on Params between runs
// apply to the next one, and results of an earlier run stay in Feature until then, which some
// tests rely on.
struct Joint {
    MF_Contour Feature;
    InputParameter Params;
    OutputInformation Output;

    // Both master points are set, so the same object can take sections, which need the nominal
    // one, or a scan, which needs the actual one. MD gets its point on the flange, the other codes
    // on the top. The points are taken from the panels here, so a motion has to be set on them
    // before.
    Joint(const Panels& panels, ProcessingName code) : Params(code) {
        Params.SetLogLevel({});
        Feature.SetNominal(FContour());
        for (const ContourInputTypeId key : {NOMINAL_MASTER_PT, ACTUAL_MASTER_PT})
            Feature.SetInputData(key, code == QZ_PROCESSING_MD ? panels.OnFlange() : panels.OnTop());
    }
    // The group doesn't own its members, since they are objects of the caller that must outlive
    // the call. It stays alive until the computation has returned, whose exit code is passed on
    // unchanged.
    int Run(std::initializer_list<GComp*> members) {
        GGroup group(GGroup::Deletes::None);
        for (GComp* const member : members) group.Members.Add(member);
        Feature.SetMeasuredOn(group);
        return Feature.SpecificCompute(ComputationMethod::Automotive, &Params, &Output, nullptr);
    }
    // Taking the lines by value lets callers pass temporaries and const lines, and gives the group
    // addresses that hold for the whole run.
    int Run(Multiline first, Multiline second) { return Run({&first.Convert(), &second.Convert()}); }
    int Run(const Panels& panels) { return Run(panels.Section(Panels::Master), panels.Section(Panels::Gauge)); }
    double Nominal() const { return Feature.getNominal()->getGap_Or_Flushness_Or_Radius(); }
    double Actual() const { return Feature.getResult()->getGap_Or_Flushness_Or_Radius(); }
    GPointDouble PointOf(ContourOutputTypeId id) const { return Feature.getNominal()->GetOutputData(id)->Point; }
};

TEST(GapAndFlush, ExactSectionsInAnyOrderAndPlace) {
    for (const double flush : {0.5, -0.5}) {
        for (const ProcessingName code : AllCodes) {
            SCOPED_TRACE(testing::Message() << "code " << code << ", flush " << flush);
            Panels panels{.flush = flush};
            Joint plain(panels, code);
            ASSERT_EQ(plain.Run(panels), 0) << plain.Output.Message;
            EXPECT_NEAR(plain.Nominal(), Expected(panels, code), 0.02);

            // The bits of the variant choose what is changed: 1 reverses the master, 2 the gauge,
            // 4 swaps the two. A positive flush goes through 1, 3, 5 and 7, a negative one through
            // 1, 4 and 7, so both reach 7, where everything is changed at once and the joint lies
            // farthest away.
            for (unsigned variant = 1; variant<8; variant += flush> 0.0 ? 2 : 3) {
                // The motion has to be set before the sections and the Joint are made, as all of
                // them, master point included, must lie in the same place.
                panels.motion = Testing::Random(variant).Motion(variant == 7 ? 5e6 : 100.0);
                Multiline first = panels.Section(Panels::Master), second = panels.Section(Panels::Gauge);
                if (variant & 1) first.Reverse();
                if (variant & 2) second.Reverse();
                if (variant & 4) std::swap(first, second);
                Joint moved(panels, code);
                ASSERT_EQ(moved.Run(first, second), 0) << variant << moved.Output.Message;
                // Compared with the unmoved result and not with the true value, so the limit can
                // be four times tighter than the one above.
                EXPECT_NEAR(moved.Nominal(), plain.Nominal(), 0.005) << variant;
            }
        }
    }
}

TEST(GapAndFlush, MBTakesTheShortestWayBetweenTheSections) {
    const Panels panels{.gap = 1.0, .radius = 0.5, .top = 40.0, .flange = 15.0};
    Joint joint(panels, QZ_PROCESSING_MB);
    ASSERT_EQ(joint.Run(panels), 0);
    const auto& [first, second] = joint.Feature.getNominal()->getContour().Sections;
    // A start value far above the gap of 1.0, which the first close pair of points replaces. The
    // loops try each pair of points of the two measured sections, which is slow but shares no code
    // with the search under test.
    double least = panels.top;
    for (const GPointDouble& p : first.Section)
        for (const GPointDouble& q : second.Section) least = std::min(least, (q - p).Length());
    EXPECT_NEAR(joint.Nominal(), least, 0.001);
}

TEST(GapAndFlush, OutputsShowWhatWasMeasured) {
    const Panels panels;
    for (const ProcessingName code : AllCodes) {
        SCOPED_TRACE(code);
        Joint joint(panels, code);
        // The optional outputs must exist before the run, which fills them; they are dereferenced
        // below.
        joint.Output.ContourOutputs.emplace();
        joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ON_REFINED_SPLINE, true);
        // The gauge goes in first, and the checks below still expect the master's data on the
        // master's side.
        ASSERT_EQ(joint.Run(panels.Section(Panels::Gauge), panels.Section(Panels::Master)), 0) << joint.Output.Message;
        EXPECT_NEAR(joint.Nominal(), Expected(panels, code), 0.03);
        // The ends of the gauge's bend. Its top lies at z = -0.5 and its flange at x = 2, so a
        // bend of radius 2 around (4, -2.5) begins at (4, -0.5) and ends at (2, -2.5). The wide
        // tolerance allows for where on the arc the end is detected.
        ExpectNear(joint.PointOf(GAUGE_REP_PT1), {4.0, 0.0, -0.5}, 0.7);
        ExpectNear(joint.PointOf(GAUGE_REP_PT2), {2.0, 0.0, -2.5}, 0.7);
        // The flanges lie at x = -2 and x = 2, which makes the gap of 4.
        EXPECT_LT(joint.PointOf(MASTER_GAP_PT).x, -1.9);
        EXPECT_GT(joint.PointOf(GAUGE_GAP_PT).x, 1.9);

        ContourData& shown = *joint.Output.ContourOutputs;
        EXPECT_NEAR(shown.distLine.GetLength(), joint.Nominal(), 1e-6);
        EXPECT_EQ(shown.referenceLine.has_value(), code == QZ_PROCESSING_MC || code == QZ_PROCESSING_NA);
        // The lines of master and gauge must point the same way, not just be parallel, hence 1.0
        // without an absolute value. The distance line stands at right angles to them.
        const auto direction = [](const Multiline& line) { return (line.GetLastPoint() - line[0]).Normalized(); };
        EXPECT_NEAR(Dot(direction(shown.masterLine), direction(shown.gaugeLine)), 1.0, 1e-9);
        EXPECT_NEAR(Dot(direction(shown.masterLine), direction(shown.distLine)), 0.0, 1e-6);
        // The section begins at the outer end of the top, far from the joint, and runs towards the
        // flange. The upward first normals checked below rest on the same order.
        EXPECT_LT(shown.masterSection[0].x, -11.0);
        // The used part of the gauge is its bend: a quarter circle of radius 2 is 2 * pi / 2 = pi
        // long. The tolerance matches the loosely found ends, 0.7 for each of the two.
        EXPECT_NEAR(shown.usedGaugeSection.GetLength(), std::numbers::pi, 1.4);

        const FContour::Contour contour = joint.Feature.getNominal()->getContour();
        std::size_t sampleCount = 0;
        for (const ContourSection& section : contour.Sections) {
            // Normals and curvatures are looked up by the index of the point, so the three must
            // have the same length.
            ASSERT_EQ(section.Normals.size(), section.Section.GetPointCount());
            ASSERT_EQ(section.Curvatures.size(), section.Normals.size());
            ExpectNear(section.Normals.front(), GVector3::ZDir, 0.01);
            sampleCount += section.Normals.size();
        }
        EXPECT_GT(shown.splineErrors.GetPointCount(), sampleCount);
        // Negative start values, so that a range that was not written fails the check for least >=
        // 0.
        float least = -1.0f, most = -1.0f;
        EXPECT_EQ(std::as_const(shown.splineErrors).Convert().GetGradientRange(least, most), 0);
        EXPECT_TRUE(least >= 0.0f && most > 0.001f && most < 0.05f) << least << " to " << most;
    }
}

TEST(GapAndFlush, ChoiceOfTheGaugePoint) {
    using Choice = FContour::GaugePoint;
    const Panels panels;
    const double end = panels.top + panels.radius;  // the gap of MA at the far edge of the gauge, beyond the true one
    // The gap is taken from the master's flange at x = -2 to the chosen gauge point. Rep1 at x = 4
    // gives 6 whatever the offset says, an offset of 3 gives 9. Offsets past an end stop there: -6
    // would give 0 but stays at the gauge's flange with 4, and 99 stops at the far edge. For NA an
    // offset along the flat top changes nothing, while -99 ends far down the flange.
    const struct {
        ProcessingName Code;
        int Kind;
        double Offset, Value, Tolerance;
    } cases[] = {
        {QZ_PROCESSING_MA, Choice::Rep1, 3.0, 6.0, 0.7},         {QZ_PROCESSING_MA, Choice::Offset, 0.0, 6.0, 0.7},
        {QZ_PROCESSING_MA, Choice::Offset, 3.0, 9.0, 0.7},       {QZ_PROCESSING_MA, Choice::Offset, -6.0, 4.0, 0.02},
        {QZ_PROCESSING_MA, Choice::Offset, 99.0, 4 + end, 0.02}, {QZ_PROCESSING_NA, Choice::Rep1, 0.0, 0.5, 0.02},
        {QZ_PROCESSING_NA, Choice::Offset, 3.0, 0.5, 0.02},      {QZ_PROCESSING_NA, Choice::Offset, -99.0, 8.5, 0.03},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        Joint joint(panels, c.Code);
        const bool isGap = c.Code == QZ_PROCESSING_MA;
        // MA and NA have parameters of their own for the kind of point and the offset, so a case
        // has to set the pair that belongs to its code.
        joint.Params.SetValue(isGap ? QZ_COMPUTATION_STRATEGY_FG_MA_CASE : QZ_COMPUTATION_STRATEGY_FG_NA_CASE, c.Kind);
        joint.Params.SetValue(isGap ? QZ_COMPUTATION_STRATEGY_FG_MA_OFFSET : QZ_COMPUTATION_STRATEGY_FG_NA_OFFSET,
                              c.Offset);
        ASSERT_EQ(joint.Run(panels), 0) << joint.Output.Message;
        EXPECT_NEAR(joint.Nominal(), c.Value, c.Tolerance);
    }
}

TEST(GapAndFlush, NoValueIsAFailureEvenWhenForced) {
    const Panels panels;
    const Multiline master = panels.Section(Panels::Master), gauge = panels.Section(Panels::Gauge);
    // A gauge with a flat top and no bend, so it has no radius end points.
    const Multiline straight{{2, 0, 0}, {12, 0, 0}};
    for (const ProcessingName code : AllCodes) {
        for (const bool isForced : {false, true}) {
            SCOPED_TRACE(testing::Message() << "code " << code << ", forced " << isForced);
            Joint joint(panels, code);
            joint.Params.SetValue(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION, isForced);
            ASSERT_EQ(joint.Run(master, gauge), 0);  // its radius end points must not serve the next runs
            const bool needsGaugeBend = code == QZ_PROCESSING_MC || code == QZ_PROCESSING_MD;
            // Forcing helps the codes that can do without the bend of the gauge, and the result is
            // then marked by 1. MC and MD have nothing to measure from and fail in either case.
            EXPECT_EQ(joint.Run(master, straight), isForced && !needsGaugeBend ? 1 : CannotCompute);
            // An empty section and one of a single point have no direction, so forcing must not
            // turn them into a value.
            EXPECT_EQ(joint.Run(master, Multiline()), CannotCompute);
            EXPECT_EQ(joint.Run(master, Multiline{{2, 0, 0}}), CannotCompute);
            if (code != QZ_PROCESSING_MA && code != QZ_PROCESSING_NA) continue;
            // Kinds for which there is no gauge point. Both parameters are set although a code
            // reads just its own; a good pair of sections must then fail even when forced.
            joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_MA_CASE, 3);
            joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_NA_CASE, -1);
            EXPECT_EQ(joint.Run(master, gauge), CannotCompute);
        }
    }
}

TEST(GapAndFlush, DoubtfulValuesCanBeForced) {
    // A gap this small also comes about when the master point lies on the wrong side, so it is
    // refused by default. Forcing keeps the value and reports the doubt as a warning.
    const Panels touching{.gap = 0.05};
    Joint joint(touching, QZ_PROCESSING_MA);
    EXPECT_EQ(joint.Run(touching), CannotCompute);
    EXPECT_EQ(joint.Output.Message, "MA - Gap value too small - Master Point located on the wrong side?");
    joint.Params.SetValue(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION, true);
    EXPECT_EQ(joint.Run(touching), QZ_EXIT_CODE__OK_WITH_WARNING);
    EXPECT_NEAR(joint.Nominal(), 0.05, 0.02);

    Joint strict({}, QZ_PROCESSING_MA);
    // A limit that even the exact sections can't meet, because the gap point is computed and lies
    // off the contour by more than 1e-9.
    strict.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_GAP_TO_CONTOUR_MAX_DISTANCE, 1e-9);
    EXPECT_EQ(strict.Run(Panels()), CannotCompute);
    EXPECT_EQ(strict.Output.Message, "MA - Gap point on Master side too far from contour");
}

TEST(GapAndFlush, WrongInputIsRefused) {
    constexpr int Missing = QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_PARAMETER;
    const Panels panels;
    Multiline master = panels.Section(Panels::Master), gauge = panels.Section(Panels::Gauge);
    GComp *const a = &master.Convert(), *const b = &gauge.Convert();
    Joint joint(panels, QZ_PROCESSING_MB);
    // Four members are refused by their number. Three are a permitted number, but the third has to
    // be a scan or mesh beside two sections, so a third line is refused by its type.
    EXPECT_EQ(joint.Run({a, b, a, b}), Missing);
    EXPECT_EQ(joint.Output.Message, "wrong number of input parameters for MB feature");
    EXPECT_EQ(joint.Run({a, b, a}), Missing);
    EXPECT_EQ(joint.Output.Message, "incorrect type of input data for MB feature");

    PointCloud scan = panels.Scan(0.3, 0.0);
    // A fresh feature has no master points, unlike the one that Joint has set up. Sections then
    // lack the nominal point and the scan lacks the actual one, as the message tells.
    joint.Feature = MF_Contour();
    joint.Feature.SetNominal(FContour());
    EXPECT_EQ(joint.Run({a, b}), Missing);
    EXPECT_EQ(joint.Run({&scan.Convert()}), Missing);
    EXPECT_EQ(joint.Output.Message, "missing actual master point");
    EXPECT_NE(Joint(panels, QZ_PROCESSING_AA).Run({a, b}), 0);
}

TEST(GapAndFlush, TheCallersSectionsAndEarlierCopiesStay) {
    const Panels panels;
    Multiline master(panels.Profile(Panels::Master, 0.7)), gauge = panels.Section(Panels::Gauge);
    // Reversed, so that putting the section in order in place would show in the caller's points.
    master.Reverse();
    const std::vector<GPointDouble> before = master.Convert().GetPoints();
    Joint joint(panels, QZ_PROCESSING_MB);
    ASSERT_EQ(joint.Run(master, gauge), 0);
    // The copy is taken between two runs, so a second run that cleared or reused shared sections
    // would empty it.
    const MF_Contour copy = joint.Feature;
    ASSERT_EQ(joint.Run(master, gauge), 0);
    EXPECT_EQ(master.Convert().GetPoints(), before);
    EXPECT_FALSE(copy.getNominal()->getContour().Sections[0].Section.IsEmpty());
}

TEST(GapAndFlush, AnOffsetOfTheDataLeavesTheResultWithThem) {
    const Panels panels;
    const GVector3 offset(100, -20, 5);
    // Moves the data by -shift and passes shift as the offset, while the master points stay where
    // they were. With (100, -20, 5) a point at (2, 0, -2.5) lies at (-98, 20, -7.5) in the data,
    // and the result must lie there too and not in the frame of the master point.
    const auto run = [&](const GVector3& shift) {
        PointCloud scan = panels.Scan(0.35, 0.0);
        Multiline master = panels.Section(Panels::Master), gauge = panels.Section(Panels::Gauge);
        // A named list, because it is used for the move and for the run. It holds pointers to the
        // locals above, which must live until the run is over.
        const std::initializer_list<GComp*> data{&master.Convert(), &gauge.Convert(), &scan.Convert()};
        for (GComp* const member : data) *member += -shift;
        Joint joint(panels, QZ_PROCESSING_MB);
        if (!shift.equals({})) joint.Params.SetValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT, shift);
        EXPECT_EQ(joint.Run(data), 0) << joint.Output.Message;
        // The measured objects end with this call, so callers may read the points and sections of
        // the copy but not what it was measured on.
        return MF_Contour(joint.Feature);
    };
    const MF_Contour plain = run({}), shifted = run(offset);
    // Two sections and a scan give a nominal and an actual contour, and both must follow the data.
    // The first pair fixes the type of the list, which lets the second be written in braces.
    for (const auto& [expected, found] :
         {std::pair(plain.getNominal(), shifted.getNominal()), {plain.getResult(), shifted.getResult()}}) {
        for (const ContourOutputTypeId id : {MASTER_REP_PT1, GAUGE_GAP_PT})
            ExpectNear(found->GetOutputData(id)->Point, expected->GetOutputData(id)->Point - offset, 1e-3);
        // Master and Gauge of Panels serve as indices into the two sections of a contour.
        for (const auto side : {Panels::Master, Panels::Gauge})
            ExpectNear(found->getContour().Sections[side].Section[0],
                       expected->getContour().Sections[side].Section[0] - offset, 1e-3);
    }
}

TEST(GapAndFlush, AContourAloneNeedsNoParametersAndNoOrder) {
    const Panels panels;
    FContour contour;
    OutputInformation output;
    // Without sections and a master point the call fails instead of using the null parameters. The
    // same object must work once these are filled in.
    EXPECT_EQ(contour.Compute_MA(output, nullptr), CannotCompute);
    contour.getContour().MasterPoint = panels.OnTop();
    for (const auto side : {Panels::Master, Panels::Gauge})
        (contour.getContour().Sections[side].Section = panels.Section(side)).Reverse();
    EXPECT_EQ(contour.Compute_MA(output, nullptr), 0);
    EXPECT_NEAR(contour.getGap_Or_Flushness_Or_Radius(), 4.0, 0.02);
}

TEST(GapAndFlush, SearchesAlongASection) {
    const auto along = [](std::initializer_list<double> xs) {
        std::vector<GPointDouble> points;
        for (const double x : xs) points.push_back({x, 0.0, 0.0});
        return Multiline(points);
    };
    // A later maximum is accepted after a dip that is short or shallow. Here five vertices fall
    // from 9 to 4 before the 10 at index 7, which wins. In the next line, searched backwards, six
    // fall from 9 to 3, so the search stays with the 9. In the third six fall as well, but just
    // from 1.07 to 1.01, and the 2 at the end is found. Equal ends give no vertex.
    EXPECT_EQ(FindFarthestVertex(along({0, 9, 8, 7, 6, 5, 4, 10}), 0, 7), 7u);
    EXPECT_EQ(FindFarthestVertex(along({10, 3, 4, 5, 6, 7, 8, 9, 0}), 8, 0), 7u);
    EXPECT_EQ(FindFarthestVertex(along({0, 1.07, 1.06, 1.05, 1.04, 1.03, 1.02, 1.01, 2}), 0, 8), 8u);
    EXPECT_FALSE(FindFarthestVertex(along({0, 1}), 1, 1));

    Collection::TableClusterBinOf<double> curvatures;
    for (const double curvature : {0.1, 0.5, 0.15, 0.05, 0.25, 0.3, 0.05, 0.4}) curvatures.New(curvature);
    const Multiline line = along({0, 1, 2, 3, 4, 5, 6, 7});
    // The vertices 1 and 2 are strongly curved and vertex 3 no longer is; x = 2 lies midway
    // between 1 and 3.
    EXPECT_EQ(FindHighCurvatureMiddle(line, {3, 1, 0}, curvatures).x, 2.0);
    // Reaching up to vertex 7 takes in the second run, which begins at 4 and has dropped to 0.05
    // at 6. Its middle, 5, is preferred to the earlier run.
    EXPECT_EQ(FindHighCurvatureMiddle(line, {7, 1, 0}, curvatures).x, 5.0);
    // With the same curvatures the second run now extends from 4 to 4.2, just 0.2 long, so the
    // answer goes back to the first one.
    const Multiline rippled = along({0, 1, 2, 3, 4, 4.1, 4.2, 7});  // the second run is too short to be an edge
    EXPECT_EQ(FindHighCurvatureMiddle(rippled, {7, 1, 0}, curvatures).x, 2.0);
}

TEST(GapAndFlush, ScansByWayOfCloudsAndOfMeshes) {
    const Panels panels{.top = 5.0, .length = 2.5, .motion = Testing::Random(3).Motion(500.0)};
    PointCloud scan = panels.Scan(0.1, 0.01);
    for (const bool onMesh : {false, true}) {
        // One Joint serves both codes, so the second run meets the results of the first. That
        // works because MA and NA use the same master point on the top; MD would need another.
        Joint joint(panels, QZ_PROCESSING_MA);
        joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH, onMesh);
        for (const ProcessingName code : {QZ_PROCESSING_MA, QZ_PROCESSING_NA}) {
            SCOPED_TRACE(testing::Message() << "code " << code << ", on mesh " << onMesh);
            joint.Params.SetProcessingName(code);
            ASSERT_EQ(joint.Run({&scan.Convert()}), 0) << joint.Output.Message;
            EXPECT_NEAR(joint.Actual(), Expected(panels, code), 0.06);
        }
    }
}

TEST(GapAndFlush, SectionsOfScatteredPointsDontRunBack) {
    const Panels panels{.top = 10.0, .motion = Testing::Random(3).Motion(1000.0)};
    Testing::Random random(3);
    PointCloud scan;
    for (const auto side : {Panels::Master, Panels::Gauge}) {
        // Points thrown at random over the surface have no rows to follow, so neighbours along the
        // section may lie in the wrong order. Each gets up to 0.01 of jitter in every direction.
        for (int i = 0; i < 8000; ++i) {
            const double arc = random.Number(0.0, panels.ProfileLength()), along = random.Number(-2.0, 2.0);
            scan.AddPoint(panels.At(side, arc, along) + GVector3(random.Point(-0.01, 0.01)));
        }
    }
    Joint joint(panels, QZ_PROCESSING_MC);
    joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH, false);
    ASSERT_EQ(joint.Run({&scan.Convert()}), 0) << joint.Output.Message;
    EXPECT_NEAR(joint.Actual(), 4.0, 0.06);
    for (const ContourSection& section : joint.Feature.getResult()->getContour().Sections)
        EXPECT_NEAR(section.Section.GetLength(), panels.ProfileLength(), 0.5);
}

// The scans fill bands, which sections would run around.
TEST(GapAndFlush, ScansWithNoiseAsWideAsTheirSpacing) {
    const Panels panels{.top = 10.0, .length = 4.5};
    for (const unsigned seed : {1, 2, 15, 17}) {
        for (const double spacing : {0.15, 0.3}) {
            PointCloud scan = panels.Scan(spacing, 0.2, seed);
            // Each point then occurs twice, at distance zero from its double. The clone keeps the
            // cloud from being read while it grows.
            if (seed == 2) scan.AddCloud(scan.Clone());  // joined with itself
            for (const ProcessingName code : AllCodes) {
                SCOPED_TRACE(testing::Message() << "code " << code << ", spacing " << spacing << ", seed " << seed);
                Joint joint(panels, code);
                joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH, false);
                ASSERT_EQ(joint.Run({&scan.Convert()}), 0) << joint.Output.Message;
                EXPECT_NEAR(joint.Actual(), Expected(panels, code), 0.33);
            }
        }
    }
}

TEST(GapAndFlush, AMeshBesideNominalSections) {
    // The two gaps differ, so that a mix-up of nominal and actual values can't pass. The master
    // point of the nominal panels serves for both.
    const Panels nominal, actual{.gap = 3.5, .length = 3.0};
    Multiline master = nominal.Section(Panels::Master), gauge = nominal.Section(Panels::Gauge);
    Mesh mesh = actual.Surface(0.3);
    for (const double smoothing : {-1.0, 0.02}) {
        Joint joint(nominal, QZ_PROCESSING_MC);
        joint.Params.SetValue(QZ_COMPUTATION_STRATEGY__MAX_DEVIATION, smoothing);
        ASSERT_EQ(joint.Run({&master.Convert(), &gauge.Convert(), &mesh.Convert()}), 0) << joint.Output.Message;
        EXPECT_NEAR(joint.Nominal(), 4.0, 0.02);
        EXPECT_NEAR(joint.Actual(), 3.5, 0.05);
    }
}

TEST(GapAndFlush, ThePlaneIsFoundAndKept) {
    // At length 6 the scan reaches farther across the joint than along it, so its longest extent
    // alone doesn't tell the direction of the joint.
    for (const double length : {6.0, 40.0}) {
        SCOPED_TRACE(length);
        const Panels panels{.length = length, .motion = Testing::Random(unsigned(length)).Motion(500.0)};
        PointCloud scan = panels.Scan(0.35, 0.01);
        Joint joint(panels, QZ_PROCESSING_MB);
        // The empty braces leave the cross section plane open, which makes the run find it from
        // the scan.
        joint.Feature.SetInputData(ACTUAL_MASTER_PT, {panels.OnTop().Point, panels.OnTop().SurfaceNormal, {}});
        ASSERT_EQ(joint.Run({&scan.Convert()}), 0) << joint.Output.Message;
        EXPECT_NEAR(joint.Actual(), 4.0, 0.1);
        // The plane that was found is written back to the input data. Its normal may point either
        // way along the joint, hence the absolute value, and may be off by 1 degree.
        const GVector3 found = joint.Feature.GetInputData(ACTUAL_MASTER_PT)->CrossSectionPlane;
        EXPECT_GT(std::abs(Dot(found, panels.Turned(GVector3::YDir))), std::cos(std::numbers::pi / 180));
    }
}

// Scanners often miss it in a narrow joint. The line was then laid along the end of the bend.
TEST(GapAndFlush, NoGapIsMeasuredFromAFlangeThatWasNotScanned) {
    const Panels panels;
    const Multiline gauge = panels.Section(Panels::Gauge);
    for (const double flange : {-1.0, -0.5, 1.0, 2.0}) {
        SCOPED_TRACE(flange);
        std::vector<GPointDouble> points = panels.Profile(Panels::Master, 0.1);
        // The master's bend ends at z = -2. A flange of -1 keeps points down to z = -1 and -0.5
        // down to -1.5, both still within the bend, so there is no flange to measure from. 1 and 2
        // leave that much of it, which is enough.
        std::erase_if(points, [&](const GPointDouble& p) { return p.z < -panels.radius - flange; });
        Joint joint(panels, QZ_PROCESSING_MA);
        EXPECT_EQ(joint.Run(Multiline(points), gauge), flange < 0.0 ? CannotCompute : 0);
        // A refused run leaves the value at zero, so the point it rejected can't be taken for a
        // gap.
        EXPECT_NEAR(joint.Nominal(), flange < 0.0 ? 0.0 : panels.gap, 0.05);

        // The bare contour has to refuse the same sections by itself, without the checks of the
        // feature around it.
        FContour contour;
        OutputInformation output;
        contour.getContour().MasterPoint = panels.OnTop();
        contour.getContour().Sections[Panels::Master].Section = Multiline(points);
        contour.getContour().Sections[Panels::Gauge].Section = gauge;
        EXPECT_EQ(contour.Compute_MA(output, nullptr), flange < 0.0 ? CannotCompute : 0);
    }
}

// Each flange lies within the reach of what smooths the other one.
TEST(GapAndFlush, NoiseDoesNotDrawThePanelsOfANarrowJointTogether) {
    const Panels panels{.gap = 1.5, .top = 10.0, .length = 4.5};
    for (const unsigned seed : {18, 34, 35}) {
        PointCloud scan = panels.Scan(0.15, 0.2, seed);
        for (const ProcessingName code : {QZ_PROCESSING_MA, QZ_PROCESSING_MB}) {
            SCOPED_TRACE(testing::Message() << "code " << code << ", seed " << seed);
            Joint joint(panels, code);
            joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH, false);
            ASSERT_EQ(joint.Run({&scan.Convert()}), 0) << joint.Output.Message;
            EXPECT_NEAR(joint.Actual(), 1.5, 0.15);
        }
    }
}

// What smoothing leaves of the noise would take half of the gap. Or a flange falls off, and the gap looks far too wide.
TEST(GapAndFlush, AJointTooNarrowForItsNoiseGivesACodeOrTheGap) {
    const Panels panels{.gap = 1.2};
    for (unsigned seed = 1; seed <= 10; ++seed) {
        PointCloud scan = panels.Scan(0.2, 0.3, seed);
        Joint joint(panels, QZ_PROCESSING_MB);
        // This is the one code that counts as a refusal. After any other the value is checked, so
        // a wrong code doesn't slip through unless the gap is right as well.
        if (joint.Run({&scan.Convert()}) == QZ_EXIT_CODE__CRITICAL_ERROR) continue;
        EXPECT_NEAR(joint.Actual(), 1.2, 0.4) << seed;
    }
}

TEST(GapAndFlush, RipplesOfNoiseAreNoBends) {
    // Tight and wide bends with noise to match, since a ripple is easier to take for a bend where
    // the real one curves less. The second entry also has the gauge above the master.
    for (const auto& [radius, noise, seed] : {std::tuple(2.0, 0.03, 1u), {2.0, 0.03, 2u}, {4.0, 0.01, 3u}}) {
        const Panels panels{.flush = seed == 2 ? -0.5 : 0.5, .radius = radius, .top = 10.0, .length = 4.5};
        PointCloud scan = panels.Scan(0.1, noise, seed);
        for (const ProcessingName code : {QZ_PROCESSING_MC, QZ_PROCESSING_NA}) {
            SCOPED_TRACE(testing::Message() << "code " << code << ", seed " << seed);
            Joint joint(panels, code);
            joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH, false);
            ASSERT_EQ(joint.Run({&scan.Convert()}), 0) << joint.Output.Message;
            EXPECT_NEAR(joint.Actual(), Expected(panels, code), 0.06);
        }
    }
}

// Smoothing would make all of these gaps 0.04 too small.
TEST(GapAndFlush, ASlightlyNoisyScanKeepsItsBends) {
    const Panels panels{.top = 10.0, .length = 4.5};
    constexpr int Scans = 8;
    // The mean of eight scans is checked, because the scatter of a single one would hide so small
    // a bias. Averaging cuts it by the root of 8, about 2.8. A loss of 0.04 gives 3.96, just
    // outside the lower limit of 4.0 - 0.037 = 3.963.
    for (const double noise : {0.02, 0.028}) {
        double sum = 0.0;
        for (unsigned seed = 1; seed <= Scans; ++seed) {
            PointCloud scan = panels.Scan(0.3, noise, seed);
            Joint joint(panels, QZ_PROCESSING_MB);
            joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH, false);
            ASSERT_EQ(joint.Run({&scan.Convert()}), 0) << joint.Output.Message;
            sum += joint.Actual();
        }
        EXPECT_NEAR(sum / Scans, 4.0, 0.037) << noise;
    }
}

// The swings of the noise are as sharp as the bends, and there are more of them.
TEST(GapAndFlush, HeavyNoiseGivesACodeOrTheGap) {
    const Panels panels{.top = 10.0, .length = 4.5};
    int measured = 0;
    for (unsigned seed = 1; seed <= 6; ++seed) {
        PointCloud scan = panels.Scan(0.3, 0.2, seed);
        Joint joint(panels, QZ_PROCESSING_MC);
        joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH, false);
        // Any code other than 0 is accepted for a single scan, but at least four of the six must
        // be measured, or refusing everything would pass.
        if (joint.Run({&scan.Convert()}) != 0) continue;
        ++measured;
        EXPECT_NEAR(joint.Actual(), 4.0, 0.4) << seed;
    }
    EXPECT_GE(measured, 4);
}

// The flush is read far from the master, so the line there must not be a short one that ends at the first ripple.
TEST(GapAndFlush, NoiseHardlyTurnsTheLineOfAFlush) {
    const Panels panels{.top = 10.0};
    for (unsigned seed = 25; seed <= 32; ++seed) {
        Testing::Random random(seed);
        // Both sections draw from one generator, the master first, so a seed gives the same pair
        // each time and the two carry different noise.
        const Multiline master = NoisySection(panels, Panels::Master, 0.3, 0.1, random),
                        gauge = NoisySection(panels, Panels::Gauge, 0.3, 0.1, random);
        Joint joint(panels, QZ_PROCESSING_NA);
        ASSERT_EQ(joint.Run(master, gauge), 0) << seed;
        EXPECT_NEAR(joint.Nominal(), 0.5, 0.4) << seed;
    }
}

TEST(GapAndFlush, NoiseIsNoEndOfAWideBend) {
    // The quarter circle is 6 * pi / 2 = 9.4 long, about 31 points at a spacing of 0.3. So many
    // noisy points in one bend give many chances to see its end too early.
    const Panels panels{.gap = 5.0, .radius = 6.0, .top = 10.0};
    for (unsigned seed = 1; seed <= 40; ++seed) {
        Testing::Random random(seed);
        const Multiline master = NoisySection(panels, Panels::Master, 0.3, 0.02, random),
                        gauge = NoisySection(panels, Panels::Gauge, 0.3, 0.02, random);
        for (const ProcessingName code : AllCodes) {
            SCOPED_TRACE(testing::Message() << "code " << code << ", seed " << seed);
            Joint joint(panels, code);
            ASSERT_EQ(joint.Run(master, gauge), 0);
            EXPECT_NEAR(joint.Nominal(), Expected(panels, code), 0.2);
        }
    }
}

TEST(GapAndFlush, AFoldedSectionIsMeasuredOnlyWhenForced) {
    const Panels panels{.top = 10.0};
    std::vector<GPointDouble> points = panels.Profile(Panels::Gauge, 0.3);
    // Points 10 to 14 are turned round, the end of the range being exclusive. The order is then 9,
    // 14, 13, 12, 11, 10, 15: a jump of 1.5 ahead, 1.2 back, and 1.5 ahead again.
    std::reverse(points.begin() + 10, points.begin() + 15);
    const Multiline master = panels.Section(Panels::Master), gauge(points);
    Joint joint(panels, QZ_PROCESSING_MD);
    EXPECT_EQ(joint.Run(master, gauge), CannotCompute);
    EXPECT_EQ(joint.Output.Message, "Unable to compute smoothed section");
    joint.Params.SetValue(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION, true);
    EXPECT_EQ(joint.Run(master, gauge), QZ_EXIT_CODE__OK_WITH_WARNING);
    // The fold lies away from what MD measures, so the forced value is still a good one.
    EXPECT_NEAR(joint.Nominal(), 4.0, 0.05);
}

TEST(GapAndFlush, TheNoiseOfOverlappingPassesDoesNotCrumpleTheSections) {
    const Panels panels{.top = 2.0, .flange = 1.0, .length = 0.6};
    constexpr double Spacing = 0.1, Noise = 0.03;
    PointCloud scan = panels.Scan(Spacing, Noise, 1), master, gauge;
    // A second pass over the same surface with other noise. Close neighbours now differ mainly by
    // their noise, which tempts a section to zigzag.
    scan.AddCloud(panels.Scan(Spacing, Noise, 2));

    const InputParameter params(QZ_PROCESSING_MA);
    OutputInformation output;
    const GPointDouble onTop = panels.OnTop().Point;
    GPointDouble point;
    GVector3 normal = GVector3::YDir;
    // The first call fills the point, the plane normal and the two clouds, and the second cuts
    // these clouds with that plane, so the order is fixed. The normal goes in as the direction
    // along the joint.
    MF_Contour::FindFlushAndGapSectionPlane(params, output, &scan.Convert(), &onTop, point, normal, master, gauge);
    Multiline section, other;
    MF_Contour::SectionMasterAndGaugeClouds(params, master, gauge, point, normal, section, other);
    // Crumpling lengthens a section, so its length against the exact one is the measure.
    EXPECT_NEAR(section.GetLength() / panels.Section(Panels::Master).GetLength(), 1.0, 0.04);
}

// A slot across the plane divides the master there, but it stays one panel.
TEST(GapAndFlush, ALongNoisyScanIsSmoothedOnlyAroundTheGivenPlane) {
    const Panels panels{.length = 30.0};
    PointCloud scan, master, gauge;
    for (const GPointDouble& p : panels.Scan(0.2, 0.05))
        if (p.x < -8.0 || p.x > -6.0 || std::abs(p.y) > 8.0) scan.AddPoint(p);
    OutputInformation output;
    const GPointDouble onTop = panels.OnTop().Point;
    GPointDouble point;
    GVector3 normal = GVector3::YDir;
    MF_Contour::FindFlushAndGapSectionPlane(InputParameter(QZ_PROCESSING_MA), output, &scan.Convert(), &onTop, point,
                                            normal, master, gauge);
    // The master has to hold the parts on both sides of the slot, from the outer end of the top to
    // near the flange. Dropping the outer part as a panel of its own would raise the lower bound.
    EXPECT_LT(master.ComputeBoundingBox().GetLowerPt().x, -11.0);
    EXPECT_GT(master.ComputeBoundingBox().GetUpperPt().x, -2.5);
    // Root mean square of z over the flat top, where z = 0 is exact and z is thus the error
    // itself. The limit at x = -5 keeps the bend out. If no point matches, the result is not a
    // number and both checks fail.
    const auto noiseOfTop = [&](double from, double to) {
        double squares = 0.0, count = 0.0;
        for (const GPointDouble& p : master)
            if (p.x < -5.0 && p.y > from && p.y < to) squares += p.z * p.z, ++count;
        return std::sqrt(squares / count);
    };
    // Near the plane at least half of the noise of 0.05 must be gone, while 10 and more away from
    // it the points keep all of theirs.
    EXPECT_LT(noiseOfTop(-2.0, 2.0), 0.025);
    EXPECT_NEAR(noiseOfTop(10.0, 15.0), 0.05, 0.005);
}

TEST(GapAndFlush, ASectionThatRunsBackOverItselfIsRefused) {
    const Panels panels;
    std::vector<GPointDouble> points = panels.Profile(Panels::Gauge, 0.1);
    // Each point goes in front of the one before, so the section starts at 3.0 along the profile,
    // runs back to its beginning and then covers the same stretch again.
    for (int i = 1; i <= 30; ++i) points.insert(points.begin(), panels.At(Panels::Gauge, 0.1 * i, 0.0));
    EXPECT_EQ(Joint(panels, QZ_PROCESSING_MC).Run(panels.Section(Panels::Master), Multiline(points)), CannotCompute);
}

TEST(GapAndFlush, PanelsAreSplitWithTheMasterFirst) {
    const InputParameter params(QZ_PROCESSING_MA);
    OutputInformation output;
    GPointDouble point;
    GVector3 normal = GVector3::YDir;
    PointCloud master, gauge;
    // The outputs are shared by the calls, so a split has to replace what the last one left in the
    // clouds. Which panel becomes the master depends on the given point alone.
    const auto split = [&](double gap, const GPointDouble& masterPoint) {
        PointCloud scan = Panels{.gap = gap, .top = 1.0, .flange = 1.0, .length = 0.5}.Scan(0.05, 0.0);
        MF_Contour::FindFlushAndGapSectionPlane(params, output, &scan.Convert(), &masterPoint, point, normal, master,
                                                gauge);
    };
    for (const double x : {-3.0, 3.0}) {
        split(0.45, {x, 0.0, 0.0});  // only half the distance parts them
        // The product is positive when the cloud lies on the same side as the master point, which
        // covers both signs of x in one check.
        EXPECT_GT(master.ComputeCentroid().x * x, 0.0);
        EXPECT_LT(gauge.ComputeCentroid().x * x, 0.0);
        EXPECT_EQ(point.x, x);
    }
    // At 0.2 the panels are just four spacings of 0.05 apart and can't be told from one surface,
    // which is reported by an exception and not by a code.
    EXPECT_THROW(split(0.2, {}), E_QZMM_Exception);
}

TEST(GapAndFlush, HardInput) {
    // No particular value is expected of such input. The run must end in one of three codes, and
    // the value must be finite even after a failure, as callers can read it then too.
    const auto expectSound = [](int code, double value) {
        EXPECT_TRUE(code == 0 || code == QZ_EXIT_CODE__CRITICAL_ERROR || code == CannotCompute) << code;
        EXPECT_TRUE(std::isfinite(value));
    };
    const Panels panels;
    Testing::OnHardLines([&](Multiline& line, const Testing::HardCase&) {
        for (const ProcessingName code : {QZ_PROCESSING_MB, QZ_PROCESSING_MD, QZ_PROCESSING_NA}) {
            Joint joint(panels, code);
            const int result = joint.Run(line, panels.Section(Panels::Gauge));
            expectSound(result, joint.Nominal());
        }
    });
    const auto onScan = [&](GComp& scan, const Testing::HardCase& c) {
        for (const bool isPlaneGiven : {false, true}) {
            Joint joint(panels, QZ_PROCESSING_MB);
            // The distance is scaled with the size of the case, so that very small and very large
            // input meets the same relative limit.
            joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_GAP_TO_CONTOUR_MAX_DISTANCE_EXPLODE, 0.08 * c.size);
            joint.Params.SetValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH, isPlaneGiven);
            // The flag becomes the y component: 1.0 gives a plane across y, 0.0 a zero vector,
            // which leaves the plane to be found. The same flag chooses the way over a mesh, so
            // two runs cover both settings of each, though not all four combinations.
            joint.Feature.SetInputData(ACTUAL_MASTER_PT, {c.origin, GVector3::ZDir, {0.0, double(isPlaneGiven), 0.0}});
            const int result = joint.Run({&scan});
            expectSound(result, joint.Actual());
        }
    };
    Testing::OnHardClouds([&](PointCloud& cloud, const Testing::HardCase& c) { onScan(cloud.Convert(), c); });
    Testing::OnHardMeshes([&](Mesh& mesh, const Testing::HardCase& c) { onScan(mesh.Convert(), c); });
}

}  // namespace
}  // namespace kyl::Data::Feature
