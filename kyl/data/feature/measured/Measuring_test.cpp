// The measured shapes: which points their zones take, what their fits find, and where their nominal elements come from.
#include <gtest/gtest.h>

#include <functional>

#include "kyl/data/feature/measured/MF_Circle.h"
#include "kyl/data/feature/measured/MF_Cone.h"
#include "kyl/data/feature/measured/MF_Cylinder.h"
#include "kyl/data/feature/measured/MF_Plane.h"
#include "kyl/data/feature/measured/MF_RegularPolygon.h"
#include "kyl/data/feature/measured/MF_RoundSlot.h"
#include "kyl/data/feature/measured/MF_Sphere.h"
#include "kyl/data/feature/measured/MF_SquareSlot.h"
#include "kyl/data/primitive/GPointComp.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Scans.h"

namespace kyl::Data::Feature {
namespace {

namespace Clouds = Testing::Clouds;
namespace Scans = Testing::Scans;
using Feature = std::shared_ptr<MFeature>;

constexpr GPointDouble O;
constexpr GVector3 X(1, 0, 0), Z(0, 0, 1);

template <class Measured>
std::shared_ptr<Measured> With(const auto& nominal) {
    auto feature = std::make_shared<Measured>();
    feature->SetNominal(nominal);
    return feature;
}

void SetZone(MFeature& feature, float margin, float halfThickness) {
    feature.ZoneEnabled = true, feature.ZoneType = 1;
    feature.ZoneMargin = margin, feature.ZoneHalfThickness = halfThickness;
}

std::unique_ptr<GGroup> TableOf(std::initializer_list<const GComp*> members) {
    auto table = std::make_unique<GGroup>(1);
    for (const GComp* const member : members) table->Members.Add(member->GetCopy());
    return table;
}

// ---- Zones

TEST(Measuring, ZonesTakeTheirPoints) {
    const Feature plane = With<MF_Plane>(FPlane(O, Z, X, 6, 2)), circle = With<MF_Circle>(FCircle(O, Z, 3));
    const Feature cylinder = With<MF_Cylinder>(FCylinder(O, Z, 3, 2)), sphere = With<MF_Sphere>(FSphere(O, 3));
    const Feature cone = With<MF_Cone>(FCone(O, Z, 3, 1, 4)), widening = With<MF_Cone>(FCone(O, Z, 1, 3, 4));
    const Feature polygon = With<MF_RegularPolygon>(FRegularPolygon(O, Z, X, 6, 4));
    const Feature square = With<MF_SquareSlot>(FSquareSlot(O, Z, X, 6, 2));
    const Feature round = With<MF_RoundSlot>(FRoundSlot(O, Z, X, 6, 2));
    using std::abs;
    const auto all = [](double, double, double, double) { return true; };
    const struct {
        const char* Name;
        Feature Measured;
        float Margin, HalfThickness;
        std::function<bool(double x, double y, double z, double r)> Holds;  // r is the distance from the z axis
    } cases[] = {
#define WHERE(condition)                                                                                              \
    [&]([[maybe_unused]] double x, [[maybe_unused]] double y, [[maybe_unused]] double z, [[maybe_unused]] double r) { \
        return condition;                                                                                             \
    }
        {"plane, box", plane, 0.5f, 1.5f, WHERE(abs(x) < 3.5 && abs(y) < 1.5 && abs(z) < 1.5)},
        {"plane, prism", plane, 0, -1, WHERE(abs(x) < 3 && abs(y) < 1)},
        {"plane, slab", plane, -1, 0.5f, WHERE(abs(z) < 0.5)},
        {"plane, none", plane, -1, 0, all},
        {"circle, ring", circle, 0.5f, 1.5f, WHERE(abs(r - 3) < 0.5 && abs(z) < 1.5)},
        {"circle, tube", circle, 0.5f, 0, WHERE(abs(r - 3) < 0.5)},
        {"circle, slab", circle, 0, 0.25f, WHERE(abs(z) < 0.25)},
        {"circle, none", circle, 0, -1, all},
        {"cylinder, its length", cylinder, 0.5f, 0, WHERE(abs(r - 3) < 0.5 && abs(z - 1) < 1)},
        {"cylinder, endless", cylinder, 0.5f, -1, WHERE(abs(r - 3) < 0.5)},
        {"cylinder, slab", cylinder, -1, 0.5f, WHERE(abs(z - 1) < 1.5)},
        {"cylinder, none", cylinder, 0, -1, all},
        {"sphere, shell", sphere, 0.25f, 5, WHERE(abs(std::hypot(r, z) - 3) < 0.25)},
        {"sphere, none", sphere, 0, 5, all},
        {"cone, slab", cone, -1, 0.5f, WHERE(abs(z - 2) < 2.5)},
        {"cone, shell", cone, 0.5f, -1, WHERE(abs(z - 2) < 2 && abs(r - (3 - z / 2)) < 0.5)},
        {"cone, longer shell", cone, 0.5f, 0.5f, WHERE(abs(z - 2) < 2.5 && abs(r - (2.8 - 0.4 * z)) < 0.5)},
        {"cone, widening", widening, 0.5f, 0, WHERE(abs(z - 2) < 2 && abs(r - (1 + z / 2)) < 0.5)},
        {"cone, closed at the top", cone, 1.25f, 0, WHERE(abs(z - 2) < 2 && abs(r - (3 - z / 2)) < 1.25)},
        {"cone, solid", cone, 3, 0, WHERE(abs(z - 2) < 2 && r < 6 - z / 2)},
        {"cone, none", cone, 0, -1, all},
        {"polygon, box", polygon, 9, 1.5f, WHERE(abs(x) < 2 && abs(y) < 2 && abs(z) < 1.5)},
        {"square slot, prism", square, 9, -1, WHERE(abs(x) < 3 && abs(y) < 1)},
        {"square slot, none", square, 0, 0, all},
        {"round slot, prism", round, 9, -1, WHERE(std::hypot(std::max(abs(x) - 2, 0.0), y) < 1)},
        {"round slot, slab", round, -1, 0.5f, WHERE(abs(z) < 0.5)},
#undef WHERE
    };
    PointCloud scan = Clouds::InCube(3000, 5.0);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        ASSERT_EQ(c.Measured->SetMeasuredOn(&scan.Convert()), 0);
        SetZone(*c.Measured, c.Margin, c.HalfThickness);
        ASSERT_EQ(c.Measured->ExtractCloud(), 0);
        const auto holds = [&](const GPointDouble& p) { return c.Holds(p.x, p.y, p.z, std::hypot(p.x, p.y)); };
        EXPECT_TRUE(Clouds::PointsOf(c.Measured->MeasuredCloud) == Clouds::PointsOf(scan, holds));
    }
}

TEST(Measuring, TooFewPointsChangeNothing) {
    const struct {
        Feature Measured;
        int Fewest;
    } cases[] = {{With<MF_Plane>(FPlane(O, Z, X, 6, 2)), 3},    {With<MF_Circle>(FCircle(O, Z, 3)), 3},
                 {With<MF_Cylinder>(FCylinder(O, Z, 3, 2)), 4}, {With<MF_Sphere>(FSphere(O, 3)), 4},
                 {With<MF_Cone>(FCone(O, Z, 3, 1, 4)), 5},      {With<MF_RoundSlot>(FRoundSlot(O, Z, X, 6, 2)), 3}};
    for (const auto& [feature, fewest] : cases) {
        SCOPED_TRACE(int(feature->NominalFeature->Type));
        PointCloud enough = Clouds::InCube(fewest, 1.0), few = Clouds::InCube(fewest - 1, 1.0);
        EXPECT_EQ(feature->ExtractCloud(), 2);
        feature->SetMeasuredOn(&enough.Convert());
        SetZone(*feature, 0.01f, 0.01f);
        EXPECT_EQ(feature->ExtractCloud(), 2);
        feature->ZoneType = 0;
        EXPECT_EQ(feature->ExtractCloud(), 0);

        feature->ZoneType = 1;
        feature->DeleteFeature(MF_NOMINAL);
        EXPECT_EQ(feature->UpdateMeasuredFeature(nullptr, nullptr), 1);
        feature->SetMeasuredOn(&few.Convert());
        EXPECT_EQ(feature->UpdateMeasuredFeature(nullptr, nullptr), 2);
        EXPECT_EQ(feature->MeasuredCloud.GetPointCount(), std::size_t(fewest));
        EXPECT_FALSE(feature->ActualFeature);
    }
}

// ---- Fits

// Each shape lies a little off its nominal one, with a few stray points near it and another part farther away.
TEST(Measuring, FindsTheShapeInAScan) {
    constexpr int Count = 2000, Strays = 5;
    constexpr double Noise = 0.01;
    Scans::Bench bench(7, Scans::OnTheMap);
    const GPointDouble at = bench.Centre(), near = bench.At(0.1, 0.05, -0.05);
    const GVector3 axis = bench.Axis(), about = axis + 0.005 * bench.XDir();
    const auto sheet = [](double u, double v) { return GPointDouble(12 * u - 6, 8 * v - 4, 0); };
    const struct {
        Feature Measured;
        Scans::Shape Shape;
        std::shared_ptr<GFeature> Truth;
        double Distance;  // that the deviations lie around
    } cases[] = {
        {With<MF_Plane>(FPlane(near, about, bench.XDir(), 12, 8)), sheet,
         std::make_shared<FPlane>(at, axis, bench.XDir(), 12, 8), 0},
        {With<MF_Circle>(FCircle(near, about, 5.1)), Scans::Arc(5), std::make_shared<FCircle>(at, axis, 5), 5},
        {With<MF_Cylinder>(FCylinder(near, about, 5.1, 9)), Scans::Pipe(5, 8),
         std::make_shared<FCylinder>(at, axis, 5, 8), 5},
        {With<MF_Sphere>(FSphere(near, 5.1)), Scans::Cap(5), std::make_shared<FSphere>(at, 5), 5},
        {With<MF_Cone>(FCone(near, about, 6, 2, 8)), Scans::Cone(6, -std::atan(0.5) / Scans::Degree, 8),
         std::make_shared<FCone>(at, axis, 6, 2, 8), 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(int(c.Truth->Type));
        PointCloud scan = bench.Scan(c.Shape, Count, Noise), rejected;
        const auto stray = [&](double u, double v) {
            return c.Shape(u, 0.2 + 0.4 * v) * 1.08 + GVector3(0, 0, c.Truth->Type == GFeatureType::Plane ? 0.4 : 0.0);
        };
        scan.AddCloud(bench.Scan(stray, Strays, 0.0));
        scan.AddCloud(bench.Scan(Scans::Cap(20), 500, 0.0));

        MFeature& feature = *c.Measured;
        feature.SetMeasuredOn(&scan.Convert());
        SetZone(feature, 1.2f, 1.0f);
        feature.RejectedPointCount = Strays + 0.9f;
        for (const bool keep : {true, false}) {  // the second time there is an actual element already
            feature.KeepMeasuredCloud = keep;
            ASSERT_EQ(feature.UpdateMeasuredFeature(&rejected, nullptr), 0);
            ASSERT_TRUE(feature.IsInitialized(MF_ACTUAL));
            EXPECT_LT((feature.GetCenter(MF_ACTUAL) - at).Length(), 0.05);
            EXPECT_LT(Scans::SineBetween(feature.GetNormalDir(MF_ACTUAL), c.Truth->Normal), 0.002);
            EXPECT_NEAR(feature.ActualFeature->GetSurface() / c.Truth->GetSurface(), 1.0, 0.015);
            EXPECT_NEAR(feature.StdDeviation, Noise, 0.15 * Noise);
            EXPECT_EQ(rejected.GetPointCount(), std::size_t(Strays));
            EXPECT_EQ(feature.MeasuredCloud.GetPointCount(), keep ? std::size_t(Count) : 0u);
        }
        const auto expectDeviations = [&](const auto* measured) {
            if (!measured) return;
            EXPECT_NEAR(measured->LowestDeviation, c.Distance - 3.5 * Noise, 1.5 * Noise);
            EXPECT_NEAR(measured->HighestDeviation, c.Distance + 3.5 * Noise, 1.5 * Noise);
            EXPECT_NEAR(std::abs(rejected.Convert().GetValMax()), 0.4, 0.05);
        };
        expectDeviations(dynamic_cast<MF_Plane*>(&feature)), expectDeviations(dynamic_cast<MF_Circle*>(&feature));
        expectDeviations(dynamic_cast<MF_Cylinder*>(&feature)), expectDeviations(dynamic_cast<MF_Sphere*>(&feature));
        EXPECT_EQ(scan.Convert().GetValMax(), 0.0f);  // the scan itself gets no values
    }
}

// The result of measuring on a cloud.
const auto& Measure(auto& feature, PointCloud scan) {
    feature.MeasuredOnTable = TableOf({&scan.Convert()});
    EXPECT_EQ(feature.UpdateMeasuredFeature(nullptr, nullptr), 0);
    return *feature.getResult();
}

// Whichever way the fits turn: else the deviations of a plane would change their signs.
TEST(Measuring, TheActualElementFacesTheWayOfTheNominalOne) {
    for (unsigned seed = 1; seed <= 10; ++seed) {
        SCOPED_TRACE(seed);
        Scans::Bench bench(seed);
        const GPointDouble at = bench.Centre();
        const GVector3 axis = bench.Axis(), x = bench.XDir();
        const auto bumpy = [](double u, double v) {
            return GPointDouble(12 * u - 6, 8 * v - 4, std::hypot(u - 0.5, v - 0.5) < 0.1 ? 0.5 : 0.0);
        };
        const auto plane = With<MF_Plane>(FPlane(at, axis, x, 12, 8));
        const auto circle = With<MF_Circle>(FCircle(at, axis, 5)), ring = With<MF_Circle>(FCircle(at, axis, 5));
        const auto slot = With<MF_SquareSlot>(FSquareSlot(at, axis, x, 30, 10));
        const auto cone = With<MF_Cone>(FCone(at + 8 * axis, -axis, 2, 6, 8));  // it widens
        ring->CreateMethod = MF_CreateMethod_Circle::BestCircularity;
        Measure(*plane, bench.Scan(bumpy, 1000, 0.002));
        Measure(*circle, bench.Scan(Scans::Arc(5), 300, 0.002));
        Measure(*ring, bench.Scan(Scans::Arc(5), 300, 0.002));
        Measure(*slot, bench.Scan(Scans::Rectangle(30, 10), 500, 0.002));
        Measure(*cone, bench.Scan(Scans::Cone(6, -std::atan(0.5) / Scans::Degree, 8), 500, 0.002));
        for (const Feature& f : std::initializer_list<Feature>{plane, circle, ring, slot, cone})
            EXPECT_GT(Dot(f->GetNormalDir(MF_ACTUAL), f->GetNormalDir(MF_NOMINAL)), 0.99)
                << int(f->ActualFeature->Type);
        EXPECT_NEAR(plane->HighestDeviation, 0.5, 0.05);
        EXPECT_NEAR(plane->LowestDeviation, 0.0, 0.05);
        EXPECT_NEAR(cone->GetBaseRadius(MF_ACTUAL), 2.0, 0.05);
    }
}

TEST(MF_Plane, GetsTheSizeOfItsPoints) {
    const PointCloud scan = Clouds::From({{-3, 0, 0}, {1, 0, 0}, {1, 2, 0}, {-3, 2, 0}, {1, 1, 0}});
    MF_Plane feature;
    feature.SetNominal(FPlane(O, Z, X, 1, 1));
    const auto sizeOf = [](const FPlane& plane) {
        return std::tuple(plane.Center, plane.XDir, plane.Length, plane.Width);
    };
    EXPECT_EQ(sizeOf(Measure(feature, scan)), std::tuple(GPointDouble(-1, 1, 0), X, 4.0, 2.0));
    feature.IsCenterFixed = true;
    EXPECT_EQ(sizeOf(Measure(feature, scan)), std::tuple(O, X, 6.0, 4.0));

    feature.SetNominal(FPlane(O, {0, 1, -0.1}, {0, 0.1, 1}, 1, 1));  // its XDir is too steep to be followed
    EXPECT_NEAR(std::abs(Measure(feature, scan).XDir.x), 1.0, 1e-9);
}

TEST(Measuring, KeepsWhatIsFixed) {
    Scans::Bench bench(3);
    const GPointDouble near = bench.At(0.1, 0.0, 0.0);
    const GVector3 about = (bench.Axis() + 0.02 * bench.XDir()).Normalized();
    const PointCloud arc = bench.Scan(Scans::Arc(5), 300, 0.001), pipe = bench.Scan(Scans::Pipe(5, 8), 500, 0.001);
    const PointCloud ball = bench.Scan(Scans::Cap(5), 300, 0.001);
    for (const int fixed : {0, 1, 2, 4, 7}) {
        SCOPED_TRACE(fixed);
        const auto fix = [&](auto& feature) -> auto& {
            feature.IsCenterFixed = fixed & 1, feature.IsRadiusFixed = fixed & 2;
            if constexpr (requires { feature.IsNormalFixed; }) feature.IsNormalFixed = fixed & 4;
            return feature;
        };
        const FCircle circle = Measure(fix(*With<MF_Circle>(FCircle(near, about, 5.25))), arc);
        const FCylinder cylinder = Measure(fix(*With<MF_Cylinder>(FCylinder(near, about, 5.25, 8))), pipe);
        const FSphere sphere = Measure(fix(*With<MF_Sphere>(FSphere(near, 5.25))), ball);
        for (const GVector3& off :
             {circle.Center - near, Cross(cylinder.Center - near, cylinder.Normal), sphere.Center - near}) {
            EXPECT_EQ(off.Length() < 1e-6, bool(fixed & 1));
        }
        for (const double radius : {circle.Radius, cylinder.Radius, sphere.Radius})
            EXPECT_EQ(radius == 5.25, bool(fixed & 2));
        for (const GVector3& normal : {circle.Normal, cylinder.Normal})
            EXPECT_EQ((normal - about).Length() < 1e-6, bool(fixed & 4));
    }
}

TEST(MF_Circle, MethodsOfItsFit) {
    PointCloud scan = Scans::Bench(1).Scan(Scans::Arc(5), 1000, 0.0);
    scan.AddCloud(Scans::Bench(1).Scan(Scans::Arc(6), 50, 0.0));
    MF_Circle squares, ring(MF_CreateMethod_Circle::BestCircularity), none(MF_CreateMethod_Circle(1));
    EXPECT_NEAR(Measure(squares, scan).Radius, 5.05, 0.01);
    EXPECT_NEAR(Measure(ring, scan).Radius, 5.5, 0.01);
    none.SetMeasuredOn(&scan.Convert());
    EXPECT_EQ(none.UpdateMeasuredFeature(nullptr, nullptr), 0);
    EXPECT_FALSE(none.getResult());
}

TEST(MF_Circle, RunsThroughHoles) {
    const FCircle a({5, 0, 2}, Z, 1), b({0, 5, 2}, Z, 1);
    MF_Circle c, pitch;
    c.ActualFeature.reset(new FCircle({-3, -4, 2}, Z, 1));
    pitch.MeasuredOnTable = TableOf({&a, &b, &c});
    ASSERT_EQ(pitch.UpdateMeasuredFeature(nullptr, nullptr), 0);
    EXPECT_NEAR(pitch.GetRadius(MF_ACTUAL), 5.0, 1e-5);

    pitch.MeasuredOnTable = TableOf({&a});  // a single one counts with its outline
    ASSERT_EQ(pitch.UpdateMeasuredFeature(nullptr, nullptr), 0);
    EXPECT_NEAR(pitch.GetRadius(MF_ACTUAL), 1.0, 1e-5);
}

TEST(MF_Cone, Angles) {
    const auto cone = With<MF_Cone>(FCone(O, Z, 1, 3, 2));
    EXPECT_DOUBLE_EQ(cone->GetAngleDegree(MF_NOMINAL), -45.0);
    cone->SetAngle(MF_NOMINAL, std::atan(0.25));
    EXPECT_DOUBLE_EQ(cone->GetTopRadius(MF_NOMINAL), 0.5);
    EXPECT_EQ(cone->GetAngle(MF_ACTUAL), 0.0);
}

TEST(Measuring, PolygonsAndSquareSlotsAreFittedOrSayWhyNot) {
    Scans::Bench bench(5);
    PointCloud hexagon = bench.Scan(Scans::Polygon(6, 13, 0), 500, 0.002), rejected;
    PointCloud rectangle = bench.Scan(Scans::Rectangle(30, 10), 500, 0.002);
    const auto polygon = With<MF_RegularPolygon>(FRegularPolygon(O, bench.Axis(), bench.XDir(), 6, 12));
    EXPECT_NEAR(Measure(*polygon, hexagon).Size, 13.0, 0.002);
    EXPECT_NEAR(polygon->StdDeviation, 0.002, 0.0005);
    polygon->IsInnerDiameterFixed = true;
    EXPECT_NEAR(Measure(*polygon, hexagon).Size, 12.0, 1e-9);
    polygon->DeleteFeature(MF_NOMINAL);  // which tells the number of sides
    EXPECT_NE(polygon->UpdateMeasuredFeature(nullptr, nullptr), 0);
    EXPECT_FALSE(polygon->IsInitialized(MF_ACTUAL));

    const auto slot = With<MF_SquareSlot>(FSquareSlot(O, Z, X, 31, 10.01));
    rectangle.AddPoint(bench.At(1, 1, 0));
    slot->SetMeasuredOn(&rectangle.Convert());
    slot->RejectedPointCount = 1, slot->IsWidthFixed = true;
    ASSERT_EQ(slot->UpdateMeasuredFeature(&rejected, nullptr), 0);
    EXPECT_NEAR(slot->GetLength(MF_ACTUAL), 30.0, 0.002);
    EXPECT_NEAR(slot->GetWidth(MF_ACTUAL), 10.01, 1e-9);
    EXPECT_NEAR(rejected.Convert().GetValMax(), 4.0, 0.01);
    slot->CreateMethod = {};  // fits nothing
    EXPECT_NEAR(Measure(*slot, hexagon).Length, 30.0, 0.002);
    EXPECT_EQ(slot->StdDeviation, 0.0);
}

TEST(MF_RoundSlot, GivesThePointsTheirDistances) {
    MF_RoundSlot feature;
    feature.ActualFeature.reset(new FRoundSlot(O, Z, X, 6, 2));
    EXPECT_EQ(Measure(feature, Clouds::From({{3, 0, 0}, {0, 1, 0}, {0, -1.5, 0}})).Length, 6.0);
    EXPECT_NEAR(feature.MeasuredCloud.Convert().GetValMax(), 0.5, 1e-4);
}

// ---- Nominal elements

TEST(Measuring, NominalElementsComeFromTheirTables) {
    const FPlane plane(O, Z, X, 6, 2);
    const FCircle circle(O, Z, 5);
    const FCylinder cylinder(O, Z, 5, 8);
    const FSphere sphere(O, 5);
    const FCone cone(O, Z, 13, 5, 8);
    const FSquareSlot slot(O, Z, X, 6, 2);
    const Primitive::GPointComp point;
    const PointCloud corners = Clouds::From({{3, 1, 0}, {-3, 1, 0}, {-3, -1, 0}, {3, -1, 0}});
    const PointCloud funnel = Scans::Bench(2).Scan(Scans::Cone(5, 45, 8), 3000, 0.0);
    const struct {
        const char* Name;
        Feature Measured;
        const GComp* Member;
        int Result;
        const GFeature* Like;
    } cases[] = {
        {"a plane", With<MF_Plane>(FPlane()), &plane, 0, &plane},
        {"a plane from points", With<MF_Plane>(FPlane()), &corners.Convert(), 0, &plane},
        {"a plane from one point", With<MF_Plane>(plane), &point, 2, nullptr},
        {"a circle from its outline", With<MF_Circle>(FCircle()), &circle, 0, &circle},
        {"a circle from one point", With<MF_Circle>(circle), &point, 2, nullptr},
        {"a cylinder", With<MF_Cylinder>(FCylinder()), &cylinder, 0, &cylinder},
        {"a cylinder from points", With<MF_Cylinder>(cylinder), &funnel.Convert(), 1, nullptr},
        {"a sphere", With<MF_Sphere>(FSphere()), &sphere, 0, &sphere},
        {"a sphere from points", With<MF_Sphere>(sphere), &funnel.Convert(), 1, nullptr},
        {"a cone", With<MF_Cone>(FCone()), &cone, 0, &cone},
        {"a cone from points", With<MF_Cone>(FCone()), &funnel.Convert(), 0, &cone},
        {"a slot stays", With<MF_SquareSlot>(slot), &circle, 0, &slot},
        {"a slot from one point", With<MF_SquareSlot>(slot), &point, 2, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        c.Measured->NominalTable = TableOf({c.Member});
        EXPECT_EQ(c.Measured->UpdateNominalFeature(), c.Result);
        const GFeature* const nominal = c.Measured->GetElm(MF_NOMINAL);
        ASSERT_EQ(bool(nominal), bool(c.Like));
        EXPECT_NEAR(nominal ? nominal->GetSurface() / c.Like->GetSurface() : 1.0, 1.0, 0.01);

        c.Measured->ClearNominalTable();
        EXPECT_EQ(c.Measured->UpdateNominalFeature(), 1);
        EXPECT_FALSE(c.Measured->NominalFeature);
    }
}

}  // namespace
}  // namespace kyl::Data::Feature
