/*
 * Checks the filters of GCloud that sort out points by orientation, by a reference object or by
 * density, on made-up clouds whose right answer follows from geometry. Several tests share one
 * shape: on a sphere about the origin, seen from far above, the angle between a point's normal and
 * the way to the scanner is the point's angle from the vertical. A cloud goes through a filter,
 * and the outputs or marks are held against that angle or a plain condition on the coordinates.
 * Points near a limit may fall on either side, hence the allowed numbers of errors.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>

#include "kyl/algo/filter/GCloudCleaning_internal.h"
#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Cloud {
namespace {

using ExtraData::CloudInspectionExtraData;
using ExtraData::CloudProjDirExtraData;
using ExtraData::CloudScoreExtraData;
using Testing::Random;

constexpr double Degree = std::numbers::pi / 180.0;

// The upper half of a sphere about the origin, from a scanner far above; in two subsets, with frames that turn.
GCloud HalfSphere(int count) {
    // Scanner and points are laid out in world coordinates, taken into the frame of the part by
    // the inverse, and brought back by the turn at the end. The world shape is thus a plain half
    // sphere, but mixing up local and world directions would spoil the results.
    GCloud cloud;
    Random random;
    for (int part = 0; part < 2; ++part) {
        GCloud other;
        Matrix3x4 turn;
        turn.InitRot(GPointDouble(), GVector3(1.0, 2.0, 3.0), 1.0 + part, 0);
        const Matrix3x4 back = turn.Inverse();
        const GPointDouble scanner = back * GPointDouble(0.0, 0.0, 1e5);
        other.NewPatch(std::size_t(part + 1), &scanner, nullptr, nullptr);
        for (int i = 0; i < count / 2; ++i) {
            // Equal steps of height cut equal areas from a sphere, so an evenly drawn z spreads
            // the points evenly. The share within an angle a of the vertical is 1 - cos a: about
            // 13% for 30 degrees, 50% for 60.
            const double z = random.Number(), ring = std::sqrt(1.0 - z * z),
                         angle = 2.0 * std::numbers::pi * random.Number();
            const double radius = 1.0 + 0.0005 * random.Number();
            other.AddPointInMemory(
                back * GPointDouble(radius * ring * std::cos(angle), radius * ring * std::sin(angle), radius * z));
        }
        other *= turn;
        cloud += other;
    }
    return cloud;
}

// In degrees; the point must not be the origin. (0.6, 0, 0.8) gives acos 0.8, about 36.9. From a
// height of 1e5, the scanner's direction differs from the vertical by less than 0.001 degrees, so
// the vertical can stand for it.
double AngleFromAbove(const GPointDouble& p) { return std::acos(p.z / GVector3(p).Length()) / Degree; }

// Few points are in the wrong part, but for those near the limit.
void ExpectSplitByAngle(const GCloud& cloud, const GCloud& selected, const GCloud& rejected, double angle) {
    // No point may get lost or land in both outputs.
    EXPECT_EQ(selected.GetNumber() + rejected.GetNumber(), cloud.GetNumber());
    const auto count = [](const GCloud& part, double low, double high) {
        std::size_t n = 0;
        for (const GPointDouble& p : CloudRange(part, Component::Coordinate())) {
            const double own = AngleFromAbove(p);
            n += own >= low && own < high;
        }
        return n;
    };
    // In degrees. For a limit of 30, selected points from 34 up and rejected ones below 26 count
    // as errors, and what lies between isn't judged. Of 20,000 points, 40 may be wrong on each
    // side.
    constexpr double Accuracy = 4.0;
    EXPECT_LE(count(selected, angle + Accuracy, 180.0), cloud.GetNumber() / 500);
    EXPECT_LE(count(rejected, 0.0, angle - Accuracy), cloud.GetNumber() / 500);
    // An empty cloud would pass all the checks above.
    EXPECT_GT(selected.GetNumber(), 0u);
    EXPECT_GT(rejected.GetNumber(), 0u);
}

TEST(GCloudCleaning, ByLocalNormals) {
    const GCloud cloud = HalfSphere(20'000);
    for (const double angle : {30.0, 60.0}) {
        SCOPED_TRACE(angle);
        GCloud selected, rejected;
        EXPECT_EQ(cloud.CleanWithLocalNormal(angle, &selected, &rejected, nullptr), 0);
        ExpectSplitByAngle(cloud, selected, rejected, angle);
        // The normals found on the way stay with the output; the source must not gain any.
        EXPECT_FALSE(selected.BuildNormalTable().empty());
        EXPECT_TRUE(cloud.BuildNormalTable().empty());
    }
    // Limits outside of 0 to 90 degrees aren't errors: up to 0 nothing is selected, from 90 on
    // everything. The outputs start as full copies, which shows that their old points are
    // replaced, not added to.
    for (const double angle : {-1.0, 0.0, 90.0, 120.0}) {
        SCOPED_TRACE(angle);
        GCloud selected = cloud, rejected = cloud;
        EXPECT_EQ(cloud.CleanWithLocalNormal(angle, &selected, &rejected, nullptr), 0);
        EXPECT_EQ(selected.GetNumber(), angle < 90.0 ? 0 : cloud.GetNumber());
        EXPECT_EQ(rejected.GetNumber(), angle < 90.0 ? cloud.GetNumber() : 0);
    }

    GCloud selected;
    // Code 1 stands for a call without any output, and below also for one that was stopped; 2
    // means that no scanner position is known.
    EXPECT_EQ(cloud.CleanWithLocalNormal(30.0, nullptr, nullptr, nullptr), 1);
    GCloud unknown = cloud;
    unknown.DeleteAttributes(General::GetFactoryTypeId<Attribute::CloudPatch>());
    EXPECT_EQ(unknown.CleanWithLocalNormal(30.0, &selected, nullptr, nullptr), 2);
    const Testing::HandledExceptions handled;
    const Testing::QuietLog quiet;
    General::Thermometer progress;
    progress.RequestStop();
    EXPECT_EQ(cloud.CleanWithLocalNormal(30.0, &selected, nullptr, &progress), 1);
}

// ---- By a reference object

TEST(GCloudCleaning, RefusesObjectsWithoutSurface) {
    GCloud cloud = HalfSphere(1000), selected, rejected;
    Feature::FPlane plane({}, {0, 0, 1});
    EXPECT_EQ(cloud.CleanWithObjectOrientation(plane, nullptr, nullptr, 0, 30.0, 0.0, nullptr), 1);
    // A limit of 180 degrees lets every point pass.
    EXPECT_EQ(cloud.CleanWithObjectOrientation(plane, &selected, &rejected, 0, 180.0, 0.0, nullptr), 0);
    EXPECT_EQ(selected.GetNumber(), 1000u);
    EXPECT_EQ(rejected.GetNumber(), 0u);
    cloud.DeleteAttributes(General::GetFactoryTypeId<Attribute::CloudPatch>());
    EXPECT_EQ(cloud.CleanWithObjectOrientation(plane, &selected, nullptr, 0, 30.0, 0.0, nullptr), 2);
    // The cloud still lacks its scanner positions, yet the answer is 3 and not 2: the kind of
    // object is judged first.
    plane.Type = Feature::GFeatureType::Line;
    EXPECT_EQ(cloud.CleanWithObjectOrientation(plane, &selected, nullptr, 0, 30.0, 0.0, nullptr), 3);
    // Calls that return early must leave this setting on, too.
    EXPECT_TRUE(cloud.AutoCompacts);
}

// The object lies straight above or below all points, and the nearer the higher they are.
TEST(GCloudCleaning, ByTheWayToAnObject) {
    const GCloud cloud = HalfSphere(20'000);
    // Builds by hand what MarkAlignedPoints expects of a compared cloud: normals, a way to the
    // object and a distance for each point.
    const auto compare = [&](double side) {
        GCloud compared(cloud);
        compared.SetType(GCloud::FloatValue, 0.0f, 0.0f, nullptr, true);
        compared.ComputePointNormals(0.0, 0, nullptr);
        const CloudRange points(compared, Component::Coordinate(), Component::WriteExtraData<CloudProjDirExtraData>(),
                                Component::WriteExtraData<CloudInspectionExtraData>());
        for (auto point = points.begin(); point != points.end(); ++point) {
            auto&& [world, way, distance] = *point;
            // Ways are kept in the frame of the subset, so the world direction is turned back,
            // without the shift. A side of 0 gives a zero vector: no way at all.
            const GVector3 local = point.GetCursor().GetInverseMatrix().Linear() * GVector3(0.0, 0.0, side);
            way = Math::Algebra::GPointSimple(GPointDouble(local));
            // From about 0 at the top to 1 at the rim, so a limit of 0.5 keeps the points with z
            // from 0.5 up.
            distance.SetValueFloat(float(1.0 - world.z));
        }
        return compared;
    };
    const double angle = 40.0, cosine = std::cos(angle * Degree);
    // With scanning directions, the slope of the surface doesn't matter, so all points or none
    // pass unless the distance decides. With normals, those within 40 degrees of the vertical
    // pass. In the last case, the zero way would have a cosine of 0, above the limit of -0.5; it
    // must fail nevertheless, as there is nothing to compare.
    const struct {
        const char* name;
        double side;
        OrientationLimits limits;
        std::function<bool(const GPointDouble&)> expected;
    } cases[] = {
        {"scanner, towards the object", 1.0, {cosine, 0.0, false, false}, [](const GPointDouble&) { return true; }},
        {"scanner, away from it", -1.0, {cosine, 0.0, false, false}, [](const GPointDouble&) { return false; }},
        {"scanner, near", 1.0, {cosine, 0.5, false, false}, [](const GPointDouble& p) { return p.z >= 0.5; }},
        {"normals", 1.0, {cosine, 0.0, true, false}, [&](const GPointDouble& p) { return AngleFromAbove(p) < angle; }},
        {"normals, away", -1.0, {cosine, 0.0, true, false}, [](const GPointDouble&) { return false; }},
        {"normals, either way",
         -1.0,
         {cosine, 0.0, true, true},
         [&](const GPointDouble& p) { return AngleFromAbove(p) < angle; }},
        {"no match", 0.0, {-0.5, 0.0, true, false}, [](const GPointDouble&) { return false; }},
    };
    for (const auto& [name, side, limits, expected] : cases) {
        SCOPED_TRACE(name);
        const std::vector<std::uint8_t> marks = MarkAlignedPoints(compare(side), limits, nullptr);
        ASSERT_EQ(marks.size(), cloud.GetNumber());
        int wrong = 0;
        // Marks go by point index, so the copy that was compared must keep the order of the cloud.
        for (std::size_t i = 0; i < marks.size(); ++i) wrong += (marks[i] != 0) != expected(cloud.GetPoint(i));
        // Scanning directions leave no room for errors. Normals are estimates: near 40 degrees, a
        // ring one degree wide holds about 224 of the 20,000 points, so the limit may be off by a
        // little less than that.
        EXPECT_LT(wrong, limits.UseNormals ? 200 : 1);
    }
}

// The object is a floor at the height 0.
TEST(GCloudCleaning, ByTheOrientationOfAnObject) {
    GCloud cloud = HalfSphere(20'000);
    const auto floor = [](double from) {
        return Testing::Shapes::FromArrays({{from, -9, 0}, {9, -9, 0}, {9, 9, 0}, {from, 9, 0}},
                                           {{0, 1, 2}, {0, 2, 3}});
    };
    Surface::GPolyhedron whole = floor(-9.0), half = floor(0.0);
    // Two layers, the upper one facing up and the lower one down, with all points between them.
    // They are equally far from z = 0.5, where the nearest layer changes.
    Surface::GPolyhedron sheet = Testing::Shapes::FromArrays({{-9, -9, 1.1},
                                                              {9, -9, 1.1},
                                                              {9, 9, 1.1},
                                                              {-9, 9, 1.1},
                                                              {-9, -9, -0.1},
                                                              {9, -9, -0.1},
                                                              {9, 9, -0.1},
                                                              {-9, 9, -0.1}},
                                                             {{0, 1, 2}, {0, 2, 3}, {4, 6, 5}, {4, 7, 6}});
    // The normal of the tilted plane is 45 degrees off the vertical, just beyond the limit of 40
    // used below.
    Feature::FPlane plane({}, GVector3::ZDir), tilted({}, {1, 0, 1}), ceiling({0, 0, 1.2}, GVector3::ZDir);
    GCloud points;
    // A grid of 100 by 100 that reaches past the sphere on all sides. The division is one of
    // integers and gives the row: i = 250 is column 50 of row 2, at (0, -1.44).
    for (int i = 0; i < 100 * 100; ++i)
        points.AddPointInMemory(GPointDouble(i % 100 * 0.03 - 1.5, i / 100 * 0.03 - 1.5, 0));
    points.SetScanningDirection(GVector3::ZDir);

    enum { ByNormals = 1, FacingOnly = 2, WithBorders = 4 };
    const auto isFlat = [](const GPointDouble& p) { return AngleFromAbove(p) < 40.0; };
    // What counts is whether the object's surface faces the scanner, not on which side of it a
    // point lies: the floor is below the points and the ceiling above, and both match. Points
    // nearest to the lower layer of the sheet fail, unless only facing triangles are compared.
    // Points beside the half floor fail, unless borders are allowed.
    const struct {
        const char* name;
        GComp& object;
        int flags;
        double maxDistance;
        std::function<bool(const GPointDouble&)> expected;
    } cases[] = {
        {"mesh, by normals", whole, ByNormals, 0.0, isFlat},
        {"mesh, near", whole, 0, 0.5, [](const GPointDouble& p) { return p.z <= 0.5; }},
        {"not beside a mesh", half, 0, 0.0, [](const GPointDouble& p) { return p.x > 0.0; }},
        {"beside it too", half, WithBorders, 0.0, [](const GPointDouble&) { return true; }},
        {"nearer side of a sheet", sheet, 0, 0.0, [](const GPointDouble& p) { return p.z > 0.5; }},
        {"side that faces the scanner", sheet, FacingOnly, 0.0, [](const GPointDouble&) { return true; }},
        {"plane, by normals", plane, ByNormals, 0.0, isFlat},
        {"plane that doesn't face the scanner", tilted, 0, 0.0, [](const GPointDouble&) { return false; }},
        {"plane, near, from below", ceiling, 0, 0.5, [](const GPointDouble& p) { return p.z >= 0.7; }},
        {"cloud, by normals", points, ByNormals, 0.0, isFlat},
        {"cloud, near", points, 0, 0.5, [](const GPointDouble& p) { return p.z <= 0.5; }},
    };
    for (const auto& [name, object, flags, maxDistance, expected] : cases) {
        SCOPED_TRACE(name);
        GCloud selected, rejected;
        ASSERT_EQ(cloud.CleanWithObjectOrientation(object, &selected, &rejected, flags, 40.0, maxDistance, nullptr), 0);
        EXPECT_EQ(selected.GetNumber() + rejected.GetNumber(), cloud.GetNumber());
        int wrong = 0;
        for (const GPointDouble& p : CloudRange(selected, Component::Coordinate())) wrong += !expected(p);
        // Both outputs are searched, so a point counts as wrong whether it was kept or rejected by
        // mistake.
        for (const GPointDouble& p : CloudRange(rejected, Component::Coordinate())) wrong += expected(p);
        EXPECT_LT(wrong, flags & ByNormals ? 200 : 5);
    }
}

// ---- By the normals of voxels

TEST(GCloudCleaning, ByScanningDirections) {
    enum { WithoutDirection = 1, WithoutNormal = 2, Remove = 4, Score = 8, FromPosition = 16 };
    const GCloud original = HalfSphere(20'000);
    const double angle = 50.0;
    {
        GCloud cloud = original, removed;
        // With Remove, the cloud keeps only the points that passed, so it takes the part of the
        // selected ones in the check below. The range from 0 to 0 means all points.
        EXPECT_EQ(cloud.FilterWithScanDir(angle, Remove | Score | FromPosition, 0, 0, &removed, nullptr), 0);
        ExpectSplitByAngle(original, cloud, removed, angle);
        double error = 0.0;
        for (auto&& [p, score] :
             CloudRange(removed, Component::Coordinate(), Component::ReadExtraData<CloudScoreExtraData>())) {
            // The score is the cosine of the angle to the scanner: about 0.5 for a point at 60
            // degrees.
            error += std::abs(score - std::cos(AngleFromAbove(p) * Degree));
        }
        EXPECT_LT(error / double(removed.GetNumber()), 0.02);
    }
    {
        // A part of the points only; the others stay, and so does what the output held.
        GCloud cloud = original, removed;
        removed.AddPointInMemory(GPointDouble(9.0, 9.0, 9.0));
        EXPECT_EQ(cloud.FilterWithScanDir(0.0, FromPosition, 100, 200, &removed, nullptr), 0);
        // At a limit of 0, nearly any tilt is too much. The range holds 100 points, its end
        // excluded, and the output had one already: at most 101.
        EXPECT_GT(removed.GetNumber(), 95u);
        EXPECT_LE(removed.GetNumber(), 101u);
        // Without Remove, the points are copied to the output but stay in the cloud.
        EXPECT_EQ(cloud.GetNumber(), original.GetNumber());
        // An empty range that doesn't start at 0 is refused.
        EXPECT_EQ(cloud.FilterWithScanDir(0.0, 0, 200, 200, &removed, nullptr), 1);
    }
    // Without a scanner, the points can't be judged.
    for (const int flags : {0, int(WithoutDirection)}) {
        SCOPED_TRACE(flags);
        GCloud cloud = original, removed;
        cloud.DeleteAttributes(General::GetFactoryTypeId<Attribute::CloudPatch>());
        EXPECT_EQ(cloud.FilterWithScanDir(angle, flags | Score, 0, 0, &removed, nullptr), 0);
        // Points without a direction are sorted out only when the flag asks for it; their score is
        // -1 either way.
        EXPECT_EQ(removed.GetNumber(), flags ? original.GetNumber() : 0);
        for (const double score : CloudRange(std::as_const(cloud), Component::ReadExtraData<CloudScoreExtraData>())) {
            ASSERT_EQ(score, -1.0);
        }
    }
}

// With densities, the normals of stray points aren't trusted.
TEST(GCloudCleaning, StrayPointsHaveNoNormal) {
    enum { WithoutNormal = 2, Remove = 4, WeighDensity = 32 };
    GCloud cloud;
    const GPointDouble scanner(0.5, 0.5, 1000.0);
    cloud.NewPatch(1, &scanner, nullptr, nullptr);
    Random random;
    for (int i = 0; i < 20'000; ++i)
        cloud.AddPointInMemory(GPointDouble{random.Number(), random.Number(), 0.0005 * random.Number()});
    for (int i = 0; i < 50; ++i)
        cloud.AddPointInMemory(GPointDouble{random.Number(), random.Number(), 0.1 + random.Number()});
    // A limit of 90 degrees spares the flat layer, which faces the scanner, so that points go for
    // want of a normal. With no output given, they are just dropped.
    EXPECT_EQ(cloud.FilterWithScanDir(90.0, WithoutNormal | Remove | WeighDensity, 0, 0, nullptr, nullptr), 0);
    // The layer may lose some points, but fewer than 1000.
    EXPECT_GT(cloud.GetNumber(), 19'000u);
    for (const GPointDouble& p : CloudRange(std::as_const(cloud), Component::Coordinate())) ASSERT_LT(p.z, 0.1);
}

// ---- By density

TEST(GCloudCleaning, ByDensity) {
    GCloud cloud;
    Random random;
    for (int i = 0; i < 20'000; ++i) cloud.AddPointInMemory(GPointDouble{random.Number(), random.Number(), 0.0});
    // One above the other, at least 1 apart: each is alone within the size of 0.1.
    for (int i = 0; i < 30; ++i) cloud.AddPointInMemory(GPointDouble{random.Number(), random.Number(), 1.0 + i});
    const double size = 0.1;
    const int minimum = 10;
    cloud.NormalTableCreate(0.5, nullptr, 0);
    GCloud isolated, dense;
    EXPECT_EQ(cloud.DensityCheck(size, minimum, &isolated, &dense, nullptr), 0);
    // The check must not leave the normal table behind that was made before it.
    EXPECT_EQ(cloud.NormalTableGet(), nullptr);
    for (const GPointDouble& p : CloudRange(isolated, Component::Coordinate())) {
        int count = 0;
        for (const GPointDouble& q : CloudRange(cloud, Component::Coordinate())) {
            // Counts by brute force within half the size, the point itself included. The layer has
            // about 157 points in such a circle, and about 39 at a corner, far more than the
            // minimum of 10.
            count += (p - q).SquareLength() <= size * size / 4.0;
        }
        ASSERT_LE(count, minimum);
    }
    std::size_t strays = 0;
    for (const GPointDouble& p : CloudRange(isolated, Component::Coordinate())) strays += p.z > 0.5;
    EXPECT_EQ(strays, 30u);
    EXPECT_GT(dense.GetNumber(), 18'000u);
    // Not an equality: a point may be in neither output.
    EXPECT_LE(isolated.GetNumber() + dense.GetNumber(), cloud.GetNumber());

    // With a minimum of 0, no point is isolated. The outputs are used again, so their former
    // points must be gone.
    EXPECT_EQ(cloud.DensityCheck(size, 0, &isolated, &dense, nullptr), 0);
    EXPECT_EQ(isolated.GetNumber(), 0u);
    EXPECT_EQ(dense.GetNumber(), cloud.GetNumber());
    EXPECT_EQ(cloud.DensityCheck(0.0, minimum, &isolated, &dense, nullptr), 3);
    // A refused size still empties the outputs.
    EXPECT_EQ(dense.GetNumber(), 0u);
    EXPECT_EQ(cloud.DensityCheck(size, minimum, nullptr, nullptr, nullptr), 2);
    EXPECT_EQ(GCloud().DensityCheck(size, minimum, &isolated, nullptr, nullptr), 1);
}

}  // namespace
}  // namespace kyl::Data::Cloud
