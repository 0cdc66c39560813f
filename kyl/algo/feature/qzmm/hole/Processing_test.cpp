// Whole runs on holes and studs: in a tilted sheet with a spacing of 0.1 and a noise of 0.01, the nominal being 0.3
// off.
#include <gtest/gtest.h>

#include <filesystem>

#include "kyl/algo/feature/qzmm/hole/Processing_internal.h"
#include "kyl/algo/feature/qzmm/NormalFilter_internal.h"
#include "kyl/data/feature/fitted/FSurfacePoint.h"
#include "kyl/data/feature/measured/MF_Circle.h"
#include "kyl/data/feature/measured/MF_Cone.h"
#include "kyl/data/feature/measured/MF_Cylinder.h"
#include "kyl/data/feature/measured/MF_RegularPolygon.h"
#include "kyl/data/feature/measured/MF_RoundSlot.h"
#include "kyl/data/feature/measured/MF_Sphere.h"
#include "kyl/data/feature/measured/MF_SquareSlot.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Refusals.h"
#include "kyl/testing/Sheet.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Data::Feature::QZMM {
namespace {

using namespace Testing;
using enum GFeatureType;

// A feature in the frame of a sheet, with all sizes larger by "more".
using Shape =
    std::function<std::unique_ptr<GFeature>(const GPointDouble& c, const GVector3& n, const GVector3& x, double more)>;

// The base type as the result lets lambdas that make different features all fit into Shape.
template <class F, class... Args>
std::unique_ptr<GFeature> New(const Args&... args) {
    return std::make_unique<F>(args...);
}

// This is a radius, whereas the slots below take full lengths and widths. With 0.2 more, the
// nominal circle is 0.2 larger on every side, but a slot only 0.1.
const Shape Round = [](auto c, auto n, auto, double more) { return New<FCircle>(c, n, 5.0 + more); };
const Shape Oblong = [](auto c, auto n, auto x, double more) {
    return New<FRoundSlot>(c, n, x, 14.0 + more, 8.0 + more);
};
const Shape Box = [](auto c, auto n, auto x, double more) {
    return New<FSquareSlot>(c, n, x, 12.0 + more, 8.0 + more);
};
Shape Regular(unsigned sides) {
    return [=](auto c, auto n, auto x, double more) { return New<FRegularPolygon>(c, n, x, sides, 9.0 + more); };
}
Shape Pin(double length) {
    return [=](auto c, auto n, auto, double more) { return New<FCylinder>(c, n, 5.0 + more, length); };
}
// A length of 1.2 gives a top radius of 4.76. The taper z / 5 of the scanned peg has to agree with
// this.
Shape Peg(double length) {  // narrows by a fifth of its height
    return [=](auto c, auto n, auto, double more) { return New<FCone>(c, n, 5.0 + more, 5.0 - length / 5.0, length); };
}
// A sphere is made without a direction, but its ring band needs one, and ExpectFound compares it.
const Shape Ball = [](auto c, auto n, auto, double more) {
    auto ball = New<FSphere>(c, 5.0 + more);
    ball->SetNormalDir(n);
    return ball;
};

// The first size is the one that ExpectFound holds to the strict tolerance for a solid, so a
// radius has to stand there and the length behind it. Flat shapes other than the circle give half
// sizes, which are doubled to match the numbers of the shapes above.
std::vector<double> SizesOf(const GFeature& f) {
    if (const auto* cone = dynamic_cast<const FCone*>(&f)) return {cone->BaseRadius, cone->TopRadius, cone->Length};
    if (const auto* cylinder = dynamic_cast<const FCylinder*>(&f)) return {cylinder->Radius, cylinder->Length};
    if (const auto* sphere = dynamic_cast<const FSphere*>(&f)) return {sphere->Radius};
    if (f.Type == Circle) return {f.GetFirstDimension()};
    return {2.0 * f.GetFirstDimension(), 2.0 * f.GetSecondDimension()};
}

struct Inspection {
    Sheet sheet;
    Shape shape;
    // Made from the sheet, as is the offset below, so the sheet has to stay declared before both.
    PointCloud scan = sheet.Scan();
    // In the sheet's own axes this is (0.2, -0.2, 0.1). The last number is the height at which
    // results on the nominal plane are expected.
    GVector3 off = 0.3 * sheet.Along(2.0, -2.0, 1.0);
    InputParameter params;
    OutputInformation output;
    std::unique_ptr<MFeature> feature;

    explicit Inspection(const Sheet& sheet_ = {}, const Shape& shape_ = Round) : sheet(sheet_), shape(shape_) {
        // Around the nominal radius of 5.2 these two give a band from 6.2 to 8.2, clear of the
        // edge at 5 even with the nominal 0.3 off.
        Set(QZ_COMPUTATION_STRATEGY__R1, 1.0).Set(QZ_COMPUTATION_STRATEGY__R2, 3.0);
        Set(QZ_COMPUTATION_STRATEGY__H1, 0.2).Set(QZ_COMPUTATION_STRATEGY__H2, 1.2);
    }
    // Returns the object so that calls can be chained up to Run. What is set stays set for the
    // later runs of the same inspection.
    Inspection& Set(InputParameterId id, const auto& value) { return params.SetValue(id, value), *this; }

    // Every run makes a new nominal and a new measured feature, so no result is left over from the
    // run before. The parameters and the output are kept. The code is a plain number so that tests
    // can count through a family of codes.
    int Run(unsigned code, GComp* data = nullptr) {
        // The nominal differs from the truth in everything that is to be found: it is off, its x
        // axis is turned by 0.01, and it is larger by 0.2. Returning it unchanged would fail the
        // test.
        auto nominal = shape(sheet.At(0, 0, 0) + off, sheet.Along(0, 0, 1), sheet.Along(1.0, 0.01, 0.0), 0.2);
        // Has to be called before the next line moves the nominal away.
        feature.reset(nominal->CreateNewMeasuredFeature(0));
        feature->NominalFeature = std::move(nominal);
        params.SetProcessingName(ProcessingName(code));
        return feature->SpecificCompute(ComputationMethod::Automotive, &params, &output, data ? data : &scan.Convert());
    }
    void ExpectFound(double centerTolerance, double sizeTolerance, double height = 0.0) const {
        // A failed assertion leaves this function only, not the test that called it. It keeps the
        // lines below from using a null feature.
        ASSERT_TRUE(feature->ActualFeature) << output.Message.ToUTF8();
        const GFeature& actual = *feature->ActualFeature;
        // The truth, without offset or surplus. The height is for codes that put the centre on the
        // nominal plane and not on the sheet.
        const auto exact = shape(sheet.At(0, 0, height), sheet.Along(0, 0, 1), sheet.Along(1, 0, 0), 0.0);
        ExpectNear(actual.Center, exact->Center, centerTolerance);
        ExpectNear(actual.Normal, exact->Normal, 0.01);
        // A circle and the solids are round about their axis, so their x axis says nothing.
        if (actual.IsPlanar() && actual.Type != Circle) ExpectNear(actual.XDir, exact->XDir, 0.02);
        for (std::size_t i = 0; i < SizesOf(*exact).size(); ++i)
            EXPECT_NEAR(SizesOf(actual)[i], SizesOf(*exact)[i], actual.IsPlanar() || i == 0 ? sizeTolerance : 0.1) << i;
    }
    // Zero without a result makes a comparison fail, where a null pointer would end the whole run.
    double Radius() const { return feature->ActualFeature ? feature->ActualFeature->GetFirstDimension() : 0.0; }
    // The condition is given the point in the sheet's own axes, whatever its pose. Only positions
    // are put back, so scanning directions have to be set after this.
    void KeepPoints(const std::function<bool(const GPointDouble& inSheet)>& keeps) {
        const PointCloud all = std::exchange(scan, {});
        for (const GPointDouble& p : all)
            if (keeps(sheet.Pose.Inverse() * p)) scan.AddPoint(p);
    }
};

TEST(Holes, AreMeasuredOnTheirWallOrOnTheirInnermostPoints) {
    // The wall goes 1.5 down and the levels take it from 0.2 to 1.2, so neither the bend at the
    // sheet nor the lower end takes part.
    Inspection walled({.Wall = -1.5});
    ASSERT_EQ(walled.Run(QZ_PROCESSING_CAm), 0);
    walled.ExpectFound(0.005, 0.005);
    const HoleData& data = *walled.output.HoleOutputs;
    EXPECT_NEAR(data.BestFitRms, 0.01, 0.002);
    // The points that are handed over carry their distances from the fit as values, and the
    // largest of them has to match the deviation that is reported.
    EXPECT_NEAR(data.BestFitPoints.Convert().GetValMax(), data.BestFitMaxDeviation, 0.01);
    // At a spacing of 0.1 there are 100 points to a unit of area. The band from 6.2 to 8.2 thus
    // holds about 9048 of them.
    EXPECT_NEAR(double(data.RingBandPoints.GetPointCount()), std::numbers::pi * (8.2 * 8.2 - 6.2 * 6.2) * 100, 50);
    // The distances must have been written to a copy: the scan itself has no values afterwards.
    EXPECT_EQ(walled.scan.Convert().GetType(), GCloud::NoValue);

    Inspection bare;
    ASSERT_EQ(bare.Run(QZ_PROCESSING_CAnm), 0);
    bare.ExpectFound(0.05, 0.15);
    // The innermost points of a scan lie at or beyond the edge, so that without a wall the hole
    // comes out slightly too large.
    EXPECT_GT(bare.Radius(), 5.0);
    EXPECT_EQ(bare.output.ExtractionCount, 1);
    // The same scan asked for a wall that it lacks. The result must be gone, yet the clouds still
    // come out, which is the call of FillOutputInformation without a feature.
    EXPECT_EQ(bare.Run(QZ_PROCESSING_CAm), QZ_EXIT_CODE__CANNOT_EVALUATE_INNER_WALL_CYLINDER);
    EXPECT_FALSE(bare.feature->ActualFeature);
    EXPECT_FALSE(bare.output.HoleOutputs->RingBandPoints.IsEmpty());
    // The code is one for slots, and the feature is a circle.
    EXPECT_EQ(bare.Run(QZ_PROCESSING_DGnm), QZ_EXIT_CODE__CRITICAL_ERROR);
}

// Their innermost points lie a third of a millimetre apart, and there is dust in them.
TEST(Holes, AreNoLargerInACoarseScan) {
    for (const auto& [code, shape, outline] : {std::tuple(QZ_PROCESSING_CAnm, Round, Outlines::Circle(5.0)),
                                               {QZ_PROCESSING_GAnm, Regular(6), Outlines::Polygon(6, 9.0)}}) {
        SCOPED_TRACE(code);
        Inspection run({.Outline = outline, .Spacing = 0.3}, shape);
        Random random;
        // The dust lies in the sheet's plane, 2 inside the circle's edge and all in one direction.
        // Taken for the edge, it would pull the shape to that side.
        for (int i = 0; i < 10; ++i) run.scan.AddPoint(run.sheet.At(3.0, random.Number(0.0, 0.5), 0.0));
        ASSERT_EQ(run.Run(code), 0) << run.output.Message.ToUTF8();
        run.ExpectFound(0.1, 0.2);
    }
}

// Three spacings away, a speck is no part of the sheet yet.
TEST(Holes, AreNotMeasuredOnSpecksBesideTheirEdge) {
    Inspection run({.Spacing = 0.3});
    Random random;
    // At a radius of 4 the specks are 1 away from the edge, or 3.3 spacings. All four lie in one
    // quarter, so that they would shift the centre and not merely shrink the circle.
    for (const double angle : {1.6, 2.1, 2.6, 3.1}) {
        const GPointDouble speck = run.sheet.At(4.0 * std::cos(angle), 4.0 * std::sin(angle), 0.0);
        for (int i = 0; i < 12; ++i) run.scan.AddPoint(speck + 0.05 * random.Vector());
    }
    ASSERT_EQ(run.Run(QZ_PROCESSING_CAnm), 0) << run.output.Message.ToUTF8();
    run.ExpectFound(0.1, 0.2);
}

// As where passes overlap on one side only: what lies thinly there is no dust.
TEST(Holes, MayBeScannedFarMoreThinlyOnOneSide) {
    for (const auto& [code, wall] : {std::pair(QZ_PROCESSING_DGm, -1.5), {QZ_PROCESSING_DGnm, 0.0}}) {
        Inspection run({.Outline = Outlines::RoundSlot(14.0, 8.0), .Wall = wall, .Margin = 2.5}, Oblong);
        Random random;
        // Where x is negative, a tenth of the points stays: 10 to a unit of area instead of 100,
        // and so about 0.32 apart. A measure of density taken over the whole scan would call these
        // dust.
        run.KeepPoints([&](const GPointDouble& p) { return p.x > 0.0 || random.Number(0.0, 1.0) < 0.1; });
        ASSERT_EQ(run.Run(code), 0) << run.output.Message.ToUTF8();
        run.ExpectFound(0.2, 0.5);  // there, the points lie 0.3 apart
    }
}

// The ends of a short slot are as near to its centre as its sides, as good as.
TEST(Holes, ShortSlotsKeepTheirEnds) {
    const Shape slot = [](auto c, auto n, auto x, double more) {
        return New<FRoundSlot>(c, n, x, 6.0 + more, 3.0 + more);
    };
    for (unsigned seed = 1; seed <= 6; ++seed) {
        SCOPED_TRACE(seed);
        Inspection run({.Outline = Outlines::RoundSlot(6.0, 3.0), .Spacing = 0.2, .Seed = seed}, slot);
        // Each seed changes the noise and also the direction of the nominal's offset, so that the
        // ends aren't found by one lucky position.
        run.off = 0.05 * run.sheet.Along(seed, -2.0, 1.0);
        ASSERT_EQ(run.Run(QZ_PROCESSING_DGnm), 0) << run.output.Message.ToUTF8();
        run.ExpectFound(0.1, 0.15);
    }
}

// On its lines, the points lie five times as close as the lines do.
TEST(Holes, LinesOfAScannerTellDustFromTheSheet) {
    for (const auto& [code, shape, outline] : {std::tuple(QZ_PROCESSING_CAnm, Round, Outlines::Circle(5.0)),
                                               {QZ_PROCESSING_EGnm, Box, Outlines::Rectangle(12.0, 8.0)}}) {
        SCOPED_TRACE(code);
        Inspection run({.Outline = outline, .Spacing = 0.05}, shape);
        run.KeepPoints([](const GPointDouble& p) { return std::lround((0.96 * p.y - 0.28 * p.x) / 0.05) % 5 == 0; });
        Random random;
        // The dust lies well inside both outlines. Its points are about as close to each other as
        // those of one line, so their distance alone doesn't tell them apart.
        for (int i = 0; i < 30; ++i) run.scan.AddPoint(run.sheet.At(2.5, -0.5, 0.0) + 0.3 * random.Vector());
        ASSERT_EQ(run.Run(code), 0) << run.output.Message.ToUTF8();
        run.ExpectFound(0.05, 0.15);
    }
}

// Each shape has six codes: square to the sheet, askew, and askew on the nominal plane; each without a wall and with
// one.
TEST(Holes, EveryCodeOfAFlatShapeMeasuresIt) {
    // Each entry names the first of its six codes, which follow one another in the enumeration. A
    // wall of 1.5 instead of -1.5 rises from the sheet.
    const std::tuple<unsigned, Shape, Outline2D, double> families[] = {
        {QZ_PROCESSING_CAnm, Round, Outlines::Circle(5.0), -1.5},
        {QZ_PROCESSING_DGnm, Oblong, Outlines::RoundSlot(14.0, 8.0), -1.5},
        {QZ_PROCESSING_EGnm, Box, Outlines::Rectangle(12.0, 8.0), -1.5},
        {QZ_PROCESSING_GAnm, Regular(6), Outlines::Polygon(6, 9.0), -1.5},
        {QZ_PROCESSING_GAnm, Regular(4), Outlines::Polygon(4, 9.0), -1.5},
        {QZ_PROCESSING_HAnm, Round, Outlines::Circle(5.0), 1.5},
        {QZ_PROCESSING_IGnm, Oblong, Outlines::RoundSlot(14.0, 8.0), 1.5},
    };
    for (const auto& [first, shape, outline, wall] : families) {
        for (unsigned i = 0; i < 6; ++i) {
            SCOPED_TRACE(first + i);
            // Within a family the odd numbers are the codes with a wall, those from 2 on are
            // askew, and those from 4 on are askew on the nominal plane.
            const bool hasWall = i % 2 == 1;
            Inspection run({.Outline = outline,
                            .Wall = hasWall ? wall : 0.0,
                            .Twist = i >= 2 ? 0.25 : 0.0,
                            .Margin = 2.5,
                            .Seed = first + i},
                           shape);
            // Given to the codes that aren't askew as well: it must not change their results.
            run.Set(QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL, run.sheet.SheetNormal());
            ASSERT_EQ(run.Run(first + i), 0) << run.output.Message.ToUTF8();
            // The last two codes put the centre on the nominal plane, which lies 0.1 above the
            // sheet. Without a wall the tolerances are wider, as the edge is known only to about a
            // spacing.
            run.ExpectFound(hasWall ? 0.01 : 0.05, hasWall ? 0.03 : 0.3, i >= 4 ? 0.1 : 0.0);
        }
    }
}

TEST(Studs, EveryCodeOfASolidShapeMeasuresIt) {
    const Sheet pin{.Wall = 3.0, .HasTop = true, .Margin = 2.5};
    Sheet peg = pin, ball = pin;
    // Takes a fifth of the height off the radius, as Peg does.
    peg.Taper = [](double z) { return z / 5.0; };
    // The outline of a ball of radius 5 whose centre lies in the sheet. At a height of 3 its
    // radius is 4, so 1 is taken off.
    ball.Taper = [](double z) { return 5.0 - std::sqrt(25.0 - z * z); };
    const Sheet bore{.Wall = -1.5, .Margin = 2.5};
    const std::tuple<ProcessingName, Sheet, Shape> cases[] = {
        {QZ_PROCESSING_LA, peg, Peg(1.2)}, {QZ_PROCESSING_LB, pin, Pin(1.2)},  {QZ_PROCESSING_LC, ball, Ball},
        {QZ_PROCESSING_LD, pin, Pin(1.2)}, {QZ_PROCESSING_LE, bore, Pin(1.2)}, {QZ_PROCESSING_LF, peg, Peg(3.0)},
        {QZ_PROCESSING_LG, pin, Pin(3.0)}, {QZ_PROCESSING_LH, pin, Pin(2.5)},  {QZ_PROCESSING_LEH, bore, Pin(1.2)},
    };
    for (const auto& [code, sheet, shape] : cases) {
        SCOPED_TRACE(code);
        Inspection run(sheet, shape);
        if (code == QZ_PROCESSING_LF || code == QZ_PROCESSING_LG) {
            // These two take their plane from the top of the stud. The negative R1 keeps the
            // points within 5 + 0.2 - 1 = 4.2, so that they stay on the top even of the peg, whose
            // radius there is 4.4.
            run.Set(QZ_COMPUTATION_STRATEGY__R1, -1.0).Set(QZ_COMPUTATION_STRATEGY__FEATURE_ELEVATION, 3.0);
            run.Set(QZ_COMPUTATION_STRATEGY__H1, 0.7).Set(QZ_COMPUTATION_STRATEGY__H2, 2.0);
            // Without it the levels would run upwards from the top, where there is nothing.
            // Inverted, 0.7 to 2.0 is the wall below it.
            run.Set(QZ_COMPUTATION_STRATEGY_INVDIRECTION_OFFSET, true);
        } else if (code == QZ_PROCESSING_LH) {
            // Counted from the sheet, these levels enclose the top at 3. The negative R3 then
            // keeps the wall out of its plane, and H3 and H4 count down from there, to the heights
            // 1 to 2.5.
            run.Set(QZ_COMPUTATION_STRATEGY__H1, 2.5).Set(QZ_COMPUTATION_STRATEGY__H2, 3.5);
            run.Set(QZ_COMPUTATION_STRATEGY__R3, -1.0).Set(QZ_COMPUTATION_STRATEGY__R4, 1.0);
            run.Set(QZ_COMPUTATION_STRATEGY__H3, -2.0).Set(QZ_COMPUTATION_STRATEGY__H4, -0.5);
        }
        ASSERT_EQ(run.Run(code), 0) << run.output.Message.ToUTF8();
        run.ExpectFound(0.02, 0.03, code == QZ_PROCESSING_LEH ? 0.1 : 0.0);
    }
}

TEST(Holes, ASolidPartNeedsNoNormalsAndMayHaveThem) {
    for (const auto& [thickness, hasNormals] : {std::pair(1.0, false), {6.0, false}, {1.0, true}}) {
        SCOPED_TRACE(testing::Message() << thickness << (hasNormals ? " with normals" : ""));
        Inspection run({.Wall = -thickness, .HasNormals = hasNormals});
        Sheet back{.HasNormals = hasNormals, .Seed = 2};
        // The second skin is a sheet of its own, shifted by the thickness, and the wall reaches
        // exactly down to it. Its other seed gives it a noise of its own.
        back.Pose.t -= thickness * run.sheet.SheetNormal();
        run.scan.AddCloud(back.Scan());
        for (const double depth : {1.2, 0.8}) {  // to beyond the thinner sheet's far skin, and to before it
            run.Set(QZ_COMPUTATION_STRATEGY__H2, depth);
            ASSERT_EQ(run.Run(QZ_PROCESSING_CAm), 0) << run.output.Message.ToUTF8();
            run.ExpectFound(0.01, 0.01);
        }
        // Without the wall the innermost points have to come from the near skin, although the wall
        // and the far one lie within the band as well.
        ASSERT_EQ(run.Run(QZ_PROCESSING_CAnm), 0) << run.output.Message.ToUTF8();
        run.ExpectFound(0.05, 0.05);
    }
}

TEST(Holes, LieOnTheNearerSkinOfASheet) {
    // The skins are at 0 and -0.8. From 0.2 the upper one is nearer by far; from -0.3, between the
    // two, it is 0.3 away and the lower one 0.5. Both times the result must lie at 0.
    for (const double height : {0.2, -0.3}) {
        Inspection run({.Spacing = 0.15});
        Sheet back{.Spacing = 0.15, .Seed = 2};
        back.Pose.t -= 0.8 * run.sheet.SheetNormal();
        run.scan.AddCloud(back.Scan());
        run.off = height * run.sheet.SheetNormal();
        ASSERT_EQ(run.Run(QZ_PROCESSING_CAnm), 0) << run.output.Message.ToUTF8();
        run.ExpectFound(0.05, 0.2);
    }
}

TEST(Holes, NormalsLeaveOutTheOtherSkin) {
    Inspection run({.Wall = -1.5, .HasNormals = true});
    Sheet back{.Outline = Outlines::Circle(5.2), .Wall = 0.9, .HasNormals = true};
    Matrix3x4 flip;
    // Half a turn about an axis at -0.3 takes a height z to -0.6 - z. The second sheet thus faces
    // down at -0.6, and its wall of 0.9 ends at -1.5, level with that of the first.
    flip.InitRotX({0.0, 0.0, -0.3}, std::numbers::pi);
    back.Pose = back.Pose * flip;
    run.scan.AddCloud(back.Scan());
    // Starts below the second sheet at -0.6, so that from there to 1.2 only the two walls are
    // left, of radii 5.0 and 5.2.
    run.Set(QZ_COMPUTATION_STRATEGY__H1, 0.7);
    ASSERT_EQ(run.Run(QZ_PROCESSING_CAm), 0);
    run.ExpectFound(0.01, 0.01);
    // The counter-check: with the filter off both walls are fitted together, and the radius comes
    // out between them. Without this the first result might not be owed to the normals.
    ASSERT_EQ(run.Set(QZ_COMPUTATION_STRATEGY__DO_NOT_FILTER_CLOUD, true).Run(QZ_PROCESSING_CAm), 0);
    EXPECT_GT(run.Radius(), 5.05);
}

TEST(Holes, TakeAllOfTheirWallWhereItMayNotBeFiltered) {
    constexpr std::size_t Dust = 30;
    Inspection run({.Wall = -1.5});
    Random random;
    // The dust is 1 inside the wall and within its levels, so only a filter can keep it out.
    for (std::size_t i = 0; i < Dust; ++i) run.scan.AddPoint(run.sheet.At(4.0, 0.0, -0.7) + 0.1 * random.Vector());
    const auto countPoints = [&run]() -> std::size_t {
        EXPECT_EQ(run.Run(QZ_PROCESSING_CAm), 0) << run.output.Message.ToUTF8();
        return run.output.HoleOutputs->BestFitPoints.GetPointCount();
    };
    const std::size_t filtered = countPoints();
    run.Set(QZ_COMPUTATION_STRATEGY__DO_NOT_FILTER_CLOUD, true);
    // Demands the exact number: all of the dust comes back, and the filter can't have taken a
    // single point of the wall before.
    EXPECT_EQ(countPoints(), filtered + Dust);
}

TEST(Holes, ScansFromSeveralSidesGetTheirNormals) {
    Inspection run({.Wall = -1.5, .Margin = 2.0, .Spacing = 0.15});
    PointCloud views;
    // Four scanners, each looking down at 45 degrees from another side.
    for (const GVector3& toScanner : {GVector3(1, 0, 1), {-1, 0, 1}, {0, 1, 1}, {0, -1, 1}}) {
        Inspection view(run.sheet);
        view.KeepPoints([&](const GPointDouble& p) {
            // Keeps the quarter of the hole that faces this scanner. For the one at +x that is
            // where -x is at least as large as y either way, since the wall there looks towards
            // +x.
            return -(p.x * toScanner.x + p.y * toScanner.y) >= std::max(std::abs(p.x), std::abs(p.y));
        });
        // Has to follow KeepPoints, which puts back positions only.
        view.scan.Convert().SetScanningDirection(run.sheet.Along(toScanner.x, toScanner.y, toScanner.z));
        views.AddCloud(view.scan);
    }
    ASSERT_EQ(run.Run(QZ_PROCESSING_CAm, &views.Convert()), 0);
    run.ExpectFound(0.01, 0.01);
    EXPECT_TRUE(HasNormals(run.output.HoleOutputs->BestFitPoints));
    // The normals must have been estimated in a copy. The caller's cloud still has none.
    EXPECT_FALSE(HasNormals(views));
}

// Without noise the deviations from the plane are zero or mere rounding, and a quotient of them
// could give NaN. The first round keeps the sheet in the world's axes, where the zeros are exact.
TEST(Holes, APerfectlyFlatSheetGivesNumbers) {
    Random random;
    for (int i = 0; i < 6; ++i) {
        Inspection run({.Outline = Outlines::Rectangle(12.0, 8.0),
                        .Margin = 2.0,
                        .Spacing = 0.15,
                        .Noise = 0.0,
                        .Pose = i == 0 ? Matrix3x4() : random.Motion()},
                       Box);
        // The last two rounds give the normal reversed and three times as long. It still describes
        // the same plane, so the results may not differ.
        run.Set(QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL, run.sheet.SheetNormal() * (i < 4 ? 1.0 : -3.0));
        ASSERT_EQ(run.Run(i % 2 ? QZ_PROCESSING_EHnm : QZ_PROCESSING_EGnm), 0);
        run.ExpectFound(0.1, 0.45);
    }
}

TEST(Holes, ASparseScanIsRefusedUnlessForced) {
    Inspection run({.Wall = -1.5, .Spacing = 0.5});
    EXPECT_EQ(run.Run(QZ_PROCESSING_CAm), QZ_EXIT_CODE__TOO_SPARSE_INPUT_DATA);
    EXPECT_NEAR(run.output.AveragePointDistance, 0.5, 0.03);
    // Forced, the same run goes on with a warning. The radius is still good, since many points of
    // the wall make up for their distance from each other.
    EXPECT_EQ(run.Set(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION, true).Run(QZ_PROCESSING_CAm),
              QZ_EXIT_CODE__OK_WITH_WARNING);
    EXPECT_NEAR(run.Radius(), 5.0, 0.01);
}

TEST(Holes, ANominalFarOffGetsASecondPass) {
    Inspection run({.Margin = 7.0, .Spacing = 0.15});
    // The far edge of the hole is now 7.5 from the nominal centre. With R1 = 3 the band starts at
    // 5.2 + 3 = 8.2 and so still lies wholly on the sheet.
    run.off = 2.5 * run.sheet.Along(1, 1, 0);
    run.Set(QZ_COMPUTATION_STRATEGY__R1, 3.0).Set(QZ_COMPUTATION_STRATEGY__R2, 4.0);
    ASSERT_EQ(run.Run(QZ_PROCESSING_CAnm), 0);
    // The first pass finds the centre 2.5 off, which is a warning, and the second one starts from
    // there.
    EXPECT_EQ(run.output.ExtractionCount, 2);
    run.ExpectFound(0.05, 0.2);
}

TEST(Holes, ASheetThatWasNotPunchedHasNone) {
    // The opening has a bottom only 0.001 below the sheet, far less than the noise, so that the
    // scan is that of a closed sheet.
    Inspection run({.Wall = -0.001, .HasTop = true, .Margin = 2.5});
    EXPECT_EQ(run.Run(QZ_PROCESSING_CAnm), QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS);
    run.shape = Box;
    EXPECT_EQ(run.Run(QZ_PROCESSING_EGnm), QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS);
    EXPECT_FALSE(run.feature->ActualFeature);

    // Nor has a model, whether it is closed or has a border of its own.
    const auto square = [&](double z) {
        return std::array{run.sheet.At(-15, -15, z), run.sheet.At(15, -15, z), run.sheet.At(15, 15, z),
                          run.sheet.At(-15, 15, z)};
    };
    std::vector<GPointDouble> points;
    // Puts the upper corners at 0 to 3 and the lower ones at 4 to 7, on which the triangles below
    // rely.
    for (const double z : {0.0, -2.0})
        for (const GPointDouble& p : square(z)) points.push_back(p);
    // The plate is one square of two triangles and has an open border, its outer one. The block
    // has all six faces, twelve triangles, and so no border at all.
    Mesh plate(points, {0, 1, 2, 0, 2, 3}), block(points, {0, 1, 2, 0, 2, 3, 4, 6, 5, 4, 7, 6, 0, 4, 5, 0, 5, 1,
                                                           1, 5, 6, 1, 6, 2, 2, 6, 7, 2, 7, 3, 3, 7, 4, 3, 4, 0});
    for (const int byDistance : {0, 1}) {
        run.Set(QZ_COMPUTATION_STRATEGY__FORCE_FEATURE_POINT_EXTRACTION_METHOD, byDistance);
        for (GComp* const data :
             std::initializer_list<GComp*>{&run.scan.Convert(), &plate.Convert(), &block.Convert()}) {
            for (const auto& [shape, code] : {std::pair(Round, QZ_PROCESSING_CAnm), {Oblong, QZ_PROCESSING_DGnm}}) {
                run.shape = shape;
                // The codes above this one are the failures. Which of them it is may differ with
                // the data and the shape.
                EXPECT_GT(run.Run(code, data), QZ_EXIT_CODE__OK_WITH_WARNING) << code;
                EXPECT_FALSE(run.feature->ActualFeature);
            }
        }
    }
}

TEST(Holes, LongSlotsKeepTheirLength) {
    for (const bool isNoisy : {false, true}) {
        for (const auto& [length, width] : {std::pair(40.0, 4.0), {60.0, 6.0}}) {
            SCOPED_TRACE(testing::Message() << length << (isNoisy ? ", noisy" : ", accurate"));
            const double l = length, w = width;
            // An assertion that fails in here ends this call only, and the other slots are still
            // measured.
            const auto expectFound = [&](const auto& outline, const Shape& slot, unsigned code, double sizeTolerance) {
                Inspection run({.Outline = outline, .Spacing = 0.15}, slot);
                run.Set(QZ_COMPUTATION_STRATEGY__NOISY_DATA, isNoisy);
                ASSERT_EQ(run.Run(code), 0) << run.output.Message.ToUTF8();
                run.ExpectFound(0.1, sizeTolerance);
            };
            // In a slot of 40 by 4, one degree is 0.35 wide at the ends but only 0.035 at the
            // middle of the sides. That is much less than the spacing of 0.15, so most directions
            // there meet no point of the very edge.
            expectFound(
                Outlines::RoundSlot(l, w),
                [=](auto c, auto n, auto x, double more) { return New<FRoundSlot>(c, n, x, l + more, w + more); },
                QZ_PROCESSING_DGnm, 0.2);
            expectFound(
                Outlines::Rectangle(l, w),
                [=](auto c, auto n, auto x, double more) { return New<FSquareSlot>(c, n, x, l + more, w + more); },
                QZ_PROCESSING_EGnm, 0.3);
        }
    }
}

// Across it the sheet dips by more than the wall's first level.
TEST(Holes, AreMeasuredInCurvedSheets) {
    for (const double radius : {100.0, -100.0}) {
        SCOPED_TRACE(radius);
        const auto expect = [&](Inspection run, ProcessingName code) {
            ASSERT_EQ(run.Run(code), 0) << run.output.Message.ToUTF8();
            const auto exact =
                run.shape(run.sheet.At(0, 0, 0), run.sheet.Along(0, 0, 1), run.sheet.Along(1, 0, 0), 0.0);
            const GFeature& actual = *run.feature->ActualFeature;
            // Only the distance across the axis counts. The plane is fitted to a band that curves
            // away from the centre, so its height there isn't that of the sheet.
            EXPECT_LT(Cross(actual.Center - exact->Center, exact->Normal).Length(), 0.02);
            ExpectNear(actual.Normal, exact->Normal, 0.01);
            for (std::size_t i = 0; i < SizesOf(*exact).size(); ++i)
                EXPECT_NEAR(SizesOf(actual)[i], SizesOf(*exact)[i], 0.01);
        };
        const Sheet sheet{.Wall = -1.5, .Radius = radius, .Spacing = 0.15};
        Sheet slotted = sheet, wide = sheet;
        // Over a distance d the sheet dips by about d * d / 200: by 0.5 at the edge of the circle
        // and by 1.1 at the ends of the slot, against a first level of 0.2.
        slotted.Outline = Outlines::RoundSlot(30.0, 8.0), wide.Outline = Outlines::Circle(10.0);
        expect(Inspection(slotted, [](auto c, auto n, auto x,
                                      double more) { return New<FRoundSlot>(c, n, x, 30.0 + more, 8.0 + more); }),
               QZ_PROCESSING_DGm);
        expect(Inspection(wide, [](auto c, auto n, auto, double more) { return New<FCircle>(c, n, 10.0 + more); }),
               QZ_PROCESSING_CAm);
    }
}

TEST(Studs, ThoseMeasuredFromTheirTopNeedTheirRangesToo) {
    Inspection run({.Spacing = 1.0}, Pin(3.0));
    // The missing level has to be reported ahead of any complaint about the data, although this
    // scan is coarser than the one refused as too sparse above.
    run.params.UnSetValue(QZ_COMPUTATION_STRATEGY__H2);
    EXPECT_EQ(run.Set(QZ_COMPUTATION_STRATEGY__FEATURE_ELEVATION, 3.0).Run(QZ_PROCESSING_LG),
              QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_PARAMETER);
}

TEST(Holes, ABorderElsewhereInAMeshIsNotTheirs) {
    Inspection run({.Spacing = 5.0});
    std::vector<GPointDouble> points;
    std::vector<unsigned> corners;
    // A rectangle between the radii 5 and 12. Turned about the axis it closes on itself, so the
    // washer has no open border.
    constexpr double Section[][2] = {{5, 0}, {12, 0}, {12, -1}, {5, -1}};  // of a closed washer
    for (unsigned i = 0; i < 240; ++i) {
        const double angle = (i / 4) * std::numbers::pi / 30.0, r = Section[i % 4][0];
        points.push_back(run.sheet.At(r * std::cos(angle), r * std::sin(angle), Section[i % 4][1]));
        // The next corner of the same section, where the fourth is followed by the first: 7 gives
        // 4.
        const unsigned next = i - i % 4 + (i + 1) % 4;
        // Two triangles join this side of the section to the next section. The remainder joins the
        // last of the 60 sections to the first.
        for (const unsigned k : {i, next, next + 4, i, next + 4, i + 4}) corners.push_back(k % 240);
    }
    // A loose triangle 8 beyond the washer has the only open border of the mesh. The hole must
    // come from the washer all the same.
    for (const GPointDouble& p : {run.sheet.At(20, 0, 0), run.sheet.At(24, 0, 0), run.sheet.At(20, 4, 0)})
        corners.push_back(unsigned(points.size())), points.push_back(p);
    Mesh part(points, corners);
    run.Set(QZ_COMPUTATION_STRATEGY__ANGLE_IN_DEGREES_TO_FILTER_RING_BAND_NORMALS, 45.0);
    ASSERT_EQ(run.Run(QZ_PROCESSING_CAnm, &part.Convert()), 0) << run.output.Message.ToUTF8();
    run.ExpectFound(0.05, 0.05);
}

TEST(Holes, AFailedFitIsNoResult) {
    Inspection run({.Spacing = 0.2});
    for (const auto& [shape, code] : {std::pair(Box, QZ_PROCESSING_EGnm),
                                      {Oblong, QZ_PROCESSING_DGnm},
                                      {Regular(6), QZ_PROCESSING_GAnm},
                                      {Round, QZ_PROCESSING_CAnm}}) {
        PointCloud two;
        // Two points determine none of the four shapes. As additional data they replace the
        // innermost points, so the good scan around them can't help.
        two.AddPoint(run.sheet.At(5, 0, 0)), two.AddPoint(run.sheet.At(0, 5, 0));
        run.params.SetAdditionalData(two);
        run.shape = shape;
        EXPECT_EQ(run.Run(code), QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE) << code;
        EXPECT_FALSE(run.feature->ActualFeature);
    }
    run.Set(QZ_COMPUTATION_STRATEGY__BESTFIT_METHOD, 4);
    EXPECT_EQ(run.Run(QZ_PROCESSING_CAnm), QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE);
    EXPECT_EQ(run.Set(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION, true).Run(QZ_PROCESSING_CAnm),
              QZ_EXIT_CODE__OK_WITH_WARNING);
    // The forced fit falls back on the nominal, hence the exact comparison: 5.0 and the 0.2 that
    // Run adds.
    EXPECT_EQ(run.Radius(), 5.2);
}

TEST(Holes, AFlatSheetIsNoWall) {
    Inspection run({.Wall = -1.0, .Margin = 4.0, .Spacing = 0.2, .Noise = 0.05});
    // Leaves the wall only where x is above 4, about a fifth of the way round. The rest of what
    // remains is the sheet.
    run.KeepPoints([](const GPointDouble& p) { return p.z > -0.1 || p.x > 4.0; });
    // From a level of 0 on, the sheet's own noise of 0.05 counts as wall. A cylinder through those
    // points would be a number without meaning, so the fit must fail instead of giving one.
    run.Set(QZ_COMPUTATION_STRATEGY__H1, 0.0).Set(QZ_GLOBAL_STRATEGY__ACCURATE_CALCULATION, false);
    EXPECT_EQ(run.Run(QZ_PROCESSING_CAm), QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE) << run.Radius();
}

TEST(Holes, TheCircleIsFittedByTheMethodAskedFor) {
    Inspection run({.Margin = 2.0});
    const auto radiusBy = [&](InputParameterId id, int value) {
        EXPECT_EQ(run.Set(id, value).Run(QZ_PROCESSING_CAnm), 0) << value;
        run.ExpectFound(0.1, 0.25);
        return run.Radius();
    };
    constexpr auto method = QZ_COMPUTATION_STRATEGY__BESTFIT_METHOD;
    // All four fits see the same scan. The method 3 is run last on purpose of the order: it is
    // still set when the other extraction is compared with its radius below.
    const double inner = radiusBy(method, 1), outer = radiusBy(method, 2), consensus = radiusBy(method, 4),
                 mean = radiusBy(method, 3);
    EXPECT_LT(inner, mean - 0.01);
    EXPECT_GT(outer, mean + 0.01);
    EXPECT_NEAR(consensus, mean, 0.03);
    EXPECT_LT(radiusBy(QZ_COMPUTATION_STRATEGY__FORCE_FEATURE_POINT_EXTRACTION_METHOD, 1), mean);

    // A gap in the edge calls for the inner circle.
    Inspection torn({.Margin = 2.0});
    // Removes the edge over about 52 degrees. No method is set here, so the smaller radius shows
    // that the default has changed over to the inner circle.
    torn.KeepPoints([](const GPointDouble& p) { return p.x < 4.5; });
    ASSERT_EQ(torn.Run(QZ_PROCESSING_CAnm), 0);
    EXPECT_LT(torn.Radius(), mean - 0.01);
}

TEST(Holes, AdditionalDataTakeThePlaceOfTheInnermostPoints) {
    Inspection run({.Spacing = 0.15});
    const auto rimOf = [&](int count) {
        PointCloud rim;
        for (int i = 0; i < count; ++i) {
            const double angle = i * 2.0 * std::numbers::pi / count;
            // The rim lies 0.3 above the sheet, so the centre is right only if the points are
            // projected onto the plane first.
            rim.AddPoint(run.sheet.At(5 * std::cos(angle), 5 * std::sin(angle), 0.3));
        }
        return rim;
    };
    constexpr auto method = QZ_COMPUTATION_STRATEGY__BESTFIT_METHOD;
    run.params.SetAdditionalData(rimOf(3000));  // too many for consensus to try all triplets
    ASSERT_EQ(run.Set(method, 4).Run(QZ_PROCESSING_CAnm), 0);
    run.ExpectFound(0.002, 0.001);
    PointCloud rim = rimOf(300);
    run.params.SetAdditionalData(rim);
    ASSERT_EQ(run.Set(method, -1).Run(QZ_PROCESSING_CAnm), 0);
    run.ExpectFound(0.002, 0.001);

    // This point is far outside the bigger shape. By default that is merely logged, and the filter
    // has to remove it before the fit.
    rim.AddPoint(run.sheet.At(40, 0, 0));
    run.params.SetAdditionalData(rim);
    ASSERT_EQ(run.Set(QZ_COMPUTATION_STRATEGY__FILTER_ADDITIONAL_DATA, true).Run(QZ_PROCESSING_CAnm), 0);
    run.ExpectFound(0.002, 0.001);
    // 301 points went in, so at least the stray one must be gone.
    EXPECT_LE(run.output.FilteredAdditionalData->GetNumber(), 300u);
    EXPECT_EQ(run.Set(DiagnosticsParameter, Processing::StrictAdditionalData).Run(QZ_PROCESSING_CAnm),
              QZ_EXIT_CODE__BAD_INPUT_DATA);
}

TEST(Holes, AMeshGivesItsBorderAlsoWhenItLiesOff) {
    Inspection run({.Spacing = 5.0});
    const GVector3 shift(20.0, -3.0, 0.5);
    std::vector<GPointDouble> points;
    std::vector<unsigned> corners;
    for (unsigned i = 0; i < 60; ++i) {
        const double angle = i * std::numbers::pi / 30.0;
        for (const double r : {5.0, 12.0}) points.push_back(run.sheet.At(r * std::cos(angle), r * std::sin(angle), 0));
        // Even indices are on the inner circle, odd ones on the outer. Each step adds two
        // triangles, and the remainder closes the ring.
        for (const unsigned k : {0, 1, 3, 0, 3, 2}) corners.push_back((2 * i + k) % 120);
    }
    Mesh ring(points, corners);
    ASSERT_EQ(run.Run(QZ_PROCESSING_CAnm, &ring.Convert()), 0);
    // The corners of the border lie exactly on the circle, but the middles of its edges 0.007
    // inside. The tolerance is smaller than that, so the fit has to rest on the corners.
    run.ExpectFound(0.001, 0.001);

    // Now the nominal is off by the shift, which the parameter makes known. The result is expected
    // where the mesh lies, not beside the nominal.
    run.off += shift;
    ASSERT_EQ(run.Set(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT, shift).Run(QZ_PROCESSING_CAnm, &ring.Convert()), 0);
    run.ExpectFound(0.001, 0.001);
}

TEST(Holes, ADebugRunLeavesAFileThatRepeatsIt) {
    const TempFolder folder;
    Inspection run({.Wall = -1.5, .Margin = 2.0, .Spacing = 0.2, .HasNormals = true});
    run.Set(QZ_GLOBAL_STRATEGY__DEBUG_MODE, true).Set(QZ_GLOBAL_STRATEGY__LOG_ON_CONSOLE, false);
    run.Set(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY, IO::FilePath(folder.Path()));
    run.Set(QZ_COMPUTATION_STRATEGY__FORCE_FEATURE_POINT_EXTRACTION_METHOD, 1);
    ASSERT_EQ(run.Run(QZ_PROCESSING_CAnm), 0) << run.output.Message.ToUTF8();
    ASSERT_EQ(run.Run(QZ_PROCESSING_CDm), 0) << run.output.Message.ToUTF8();

    std::string path;
    // Both runs write into this folder, so the code in the name picks the file of the second.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.Path()))
        if (entry.path().extension() == ".qzi" && entry.path().string().find("_CDm") != std::string::npos)
            path = entry.path();
    InputParameter params;
    GFeature* nominal = nullptr;
    GGroup* data = nullptr;
    std::map<unsigned, std::unique_ptr<FSurfacePoint>> points;
    ProcessingSpecificities::LoadInputData(path, params, nominal, points, data);
    // Loading hands out plain pointers. This one takes over the data, and the measured feature
    // below takes over the nominal.
    const std::unique_ptr<GGroup> owner(data);
    MF_Circle again;
    again.NominalFeature.reset(nominal);
    // The loaded parameters still ask for a debug run, which would write files again.
    params.SetValue(QZ_GLOBAL_STRATEGY__DEBUG_MODE, false);
    ASSERT_EQ(again.SpecificCompute(ComputationMethod::Automotive, &params, nullptr, data), 0);
    // So close a match needs the points, the nominal and the parameters all to survive the file
    // without being rounded.
    ExpectNear(again.GetCenter(MF_ACTUAL), run.feature->GetCenter(MF_ACTUAL), 1e-9);
    EXPECT_NEAR(again.GetRadius(MF_ACTUAL), run.Radius(), 1e-9);
}

TEST(Holes, RefinementKeepsThePointsNearTheFit) {
    const FCircle circle({}, GVector3::ZDir, 5.0);
    PointCloud points, kept;
    // The points rise above the circle's plane as they go outwards. Their distances must come out
    // as if they didn't: 0.1, 0, 2 and 0.05 from the outline.
    for (const double r : {4.9, 5.0, 7.0, 5.05}) points.AddPoint({0.0, r, r});
    const auto leftOut = [&](EControlFeatureComputationPolicy policy, double reference, double threshold) {
        return DumpStatsDistPointCloudToFeatureIntoGeometryAutomotiveFeature({}, points, &circle, policy, reference,
                                                                             threshold, kept);
    };
    using enum EControlFeatureComputationPolicy;
    // Within 0.07 of the radius there are only 5.0 and 5.05. Two are fewer than three, so all four
    // are kept and none counts as left out.
    EXPECT_EQ(leftOut(DistanceToAxis, 5.0, 0.07), 0.0);  // too few would stay
    // Now just the point at 7.0 is out, one of four.
    EXPECT_EQ(leftOut(DistanceToOutline, 0.0, 0.5), 25.0);
    EXPECT_EQ(leftOut(DistanceToAxis, 5.0, 0.5), 25.0);
    // The third point kept is the last one given: the order stays, and the cloud is filled anew by
    // each call rather than added to.
    EXPECT_NEAR(kept.GetPoint(2).y, 5.05, 1e-5);

    Inspection run({.Margin = 2.0, .Spacing = 0.2});
    ASSERT_EQ(run.Set(DiagnosticsParameter, Processing::RefineOnInsidePoints).Run(QZ_PROCESSING_CAnm), 0);
    // A spacing of 0.2 puts 25 points on a unit of area, so a ring from 5 to 6 holds about 860.
    // The 36 runs of sections alone would give far fewer than 500.
    EXPECT_GT(run.output.HoleOutputs->BestFitPoints.GetPointCount(), 500u);
}

TEST(Holes, ASquareSlotTakesOnlyTheCompleteCloud) {
    MF_SquareSlot slot;
    InputParameter params;
    OutputInformation output;
    PointCloud scan;
    // Starts with no data set at all, and each step below removes one reason for the refusal, so
    // the messages show the order of the checks.
    const auto extract = [&] { return RefusalOf([&] { slot.ExtractCloud_EG(params, output); }); };
    EXPECT_EQ(extract(), "12 error during global point cloud creation");
    slot.SetMeasuredOn(&scan.Convert());
    EXPECT_EQ(extract(), "12 error during local point cloud creation");
    params.SetValue(QZ_CLOUD_EXTRACTION_STRATEGY__USE_COMPLETE_CLOUD, true);
    EXPECT_EQ(extract(), "13 point cloud does not contain any points from the cloud");
    // Added to the scan that the slot already refers to, so it needn't be set again.
    scan.AddPoint({1, 2, 3});
    EXPECT_EQ(extract(), "14 point cloud does not contain enough points from the cloud");
    // The cloud has been filled although the call was refused.
    EXPECT_EQ(slot.MeasuredCloud.GetPointCount(), 1u);
}

// Forced, so that every step meets them.
TEST(Holes, HardCloudsGiveAStatedCodeOrAFiniteResult) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // The sheet serves only to place the nominal at the origin of the hard case. Its own scan
        // isn't used, as the cloud is handed to Run.
        Inspection run({.Spacing = 5.0, .Pose = Matrix3x4(Matrix3x3(), GVector3(c.origin))});
        run.off = {};
        // The levels and radii grow with the cloud, so the steps have points to work on at any
        // scale.
        run.Set(QZ_COMPUTATION_STRATEGY__R1, 0.1 * c.size).Set(QZ_COMPUTATION_STRATEGY__R2, c.size);
        run.Set(QZ_COMPUTATION_STRATEGY__H1, 0.0).Set(QZ_COMPUTATION_STRATEGY__H2, c.size);
        run.Set(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION, true);
        const std::pair<ProcessingName, Shape> cases[] = {
            {QZ_PROCESSING_CAnm, Round}, {QZ_PROCESSING_CDm, Round},       {QZ_PROCESSING_DGnm, Oblong},
            {QZ_PROCESSING_EGm, Box},    {QZ_PROCESSING_GAnm, Regular(5)}, {QZ_PROCESSING_LA, Peg(1.0)},
            {QZ_PROCESSING_LC, Ball},    {QZ_PROCESSING_LE, Pin(1.0)}};
        for (const auto& [code, shape] : cases) {
            // Holds the shape by reference, so it may be used only within this round of the loop.
            // It ignores the surplus, which would mean nothing at these scales.
            run.shape = [&](auto center, auto n, auto x, double) {
                auto feature = shape(center, n, x, 0.0);
                Matrix3x4 scale;
                // The shapes are about 15 large, so this fits them to the cloud: a radius of 5
                // becomes a third of its size.
                scale.InitScale(center, c.size / 15.0);
                *feature *= scale;
                return feature;
            };
            const auto result = ExitCode(run.Run(code, &cloud.Convert()));
            // A refusal is a good answer here, but it has to be one of the stated codes.
            EXPECT_NE(result, QZ_EXIT_CODE__UNKNOWN_ERROR) << code;
            if (result > QZ_EXIT_CODE__OK_WITH_WARNING) continue;
            ASSERT_TRUE(run.feature->ActualFeature) << code;
            // A run that claims success must also give finite numbers, even though it was forced
            // past its checks.
            EXPECT_TRUE(IsFinite(run.feature->GetCenter(MF_ACTUAL))) << code;
            for (const double size : SizesOf(*run.feature->ActualFeature)) EXPECT_TRUE(std::isfinite(size)) << code;
        }
    });
}

}  // namespace
}  // namespace kyl::Data::Feature::QZMM
