// The steps that check, cut and separate the points around a feature.
#include <gtest/gtest.h>

#include "kyl/algo/feature/qzmm/DataAround_internal.h"
#include "kyl/algo/feature/qzmm/NormalFilter_internal.h"
#include "kyl/algo/feature/qzmm/Skins_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/qzmm/ProcessingSpecificities.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/OrientedClouds.h"
#include "kyl/testing/Refusals.h"
#include "kyl/testing/Sheet.h"

namespace kyl::Data::Feature::QZMM {
namespace {

using namespace Testing;
using Steps = ProcessingSpecificities;

// With 2 * half + 1 points along x and y, around the origin.
PointCloud Lattice(int half, double spacing, const std::function<double(double x, double y)>& height) {
    PointCloud cloud;
    // Coordinates are multiples of a whole number, so no rounding adds up and the lattice is
    // symmetrical: half = 20 gives 41 * 41 = 1681 points, half = 0 just the origin.
    for (int i = -half; i <= half; ++i)
        for (int j = -half; j <= half; ++j)
            cloud.AddPoint({i * spacing, j * spacing, height(i * spacing, j * spacing)});
    return cloud;
}
PointCloud Lattice(int half, double spacing, double z = 0.0) {
    return Lattice(half, spacing, [=](double, double) { return z; });
}

// GoogleTest makes a new object for each test, so settings and output from one don't reach the
// next.
struct SharedSteps : testing::Test {
    InputParameter params;
    OutputInformation output;

    // The density check below passes everything when this is off, as the end of the first test
    // shows.
    SharedSteps() { params.SetValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA, true); }
};

TEST_F(SharedSteps, DensityMustStayBelowItsLimit) {
    params.SetValue(QZ_COMPUTATION_STRATEGY__MAX_AVERAGE_DISTANCE, 0.25);
    const auto check = [&](const PointCloud& cloud) {
        return RefusalOf([&] { Steps::CheckDensityWithKdTree(params, output, cloud, true); });
    };
    // An empty cloud is accepted, and the distance keeps -1, the mark for not measured.
    EXPECT_EQ(check({}), "");
    EXPECT_EQ(output.AveragePointDistance, -1.0);
    EXPECT_EQ(check(Lattice(20, 0.125)), "");
    EXPECT_NEAR(output.AveragePointDistance, 0.125, 1e-6);
    // Just above the limit of 0.25. The message starts with the exit code, 15.
    EXPECT_EQ(check(Lattice(4, 0.2501)), "15 average point spacing too big");
    params.SetValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA, false);
    // Twenty times the limit, yet accepted, since data that isn't noisy is not held to it.
    EXPECT_EQ(check(Lattice(4, 5.0)), "");
}

TEST_F(SharedSteps, RunsSeeOnlyThePointsNearTheirAxis) {
    PointCloud scan = Lattice(20, 0.5);
    scan.AddPoint({3, 4, 50});
    // The cloud belongs to scan; a group that deleted its members would free it a second time.
    GGroup data(GGroup::Deletes::None);
    data.Members.Add(&scan.Convert());
    const auto countAround = [&](const GPointDouble& point, const GVector3& axis, double reach) {
        // The reach counts across the axis, not along it, so the point at height 50 is found from
        // height 7. Neighbours at 0.5 lie within 0.6, the diagonal ones at 0.707 don't.
        const DataAround near(&data, point, axis, reach);
        return dynamic_cast<const GCloud&>(**near.Group().Members.begin()).GetNumber();
    };
    EXPECT_EQ(countAround({3, 4, 7}, GVector3::ZDir, 0.6), 6u);  // the middle one, its four neighbours, and that above
    // Without an axis nothing is cut off.
    EXPECT_EQ(countAround({3, 4, 7}, {}, 0.6), scan.GetPointCount());
    // The lattice ends at x = 10, so no point is near 90. The run then gets the whole scan, not an
    // empty one.
    EXPECT_EQ(countAround({90, 4, 7}, GVector3::ZDir, 0.6), scan.GetPointCount());
    EXPECT_EQ(scan.GetPointCount(), 41u * 41u + 1u);
}

TEST_F(SharedSteps, MeshesAreCheckedForTheirLongestEdge) {
    params.SetValue(QZ_COMPUTATION_STRATEGY__MAX_AVERAGE_DISTANCE, 2.0);
    // 7 * 7 points span 6 * 6 squares of two triangles each, which makes 72. The longest edge,
    // 0.707, passes, and the spacing in the output stays at -1.
    EXPECT_EQ(Steps::Compute2DMesh(params, output, Lattice(3, 0.5), GVector3::ZDir, true, false).GetTriangleCount(),
              72u);
    EXPECT_EQ(output.AdjacentPointSpacing, -1.0);

    // Forced, the check notes its message and the mesh is returned all the same.
    params.SetValue(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION, true);
    EXPECT_FALSE(Steps::Compute2DMesh(params, output, Lattice(3, 1.0), GVector3::ZDir, true, false).IsEmpty());
    // The longest edge is the diagonal of a square with side 1.
    EXPECT_NEAR(output.AdjacentPointSpacing, std::sqrt(2.0), 1e-6);
    EXPECT_EQ(output.Message, "adjacent point spacing too big");
    EXPECT_TRUE(Steps::Compute2DMesh(params, output, {}, GVector3::ZDir, true, false).IsEmpty());
    // 11 * 11 points at distance 1 cover a square with side 10.
    EXPECT_NEAR(Steps::Compute3DMesh(Lattice(5, 1.0)).ComputeSurface(), 100.0, 5.0);
}

TEST_F(SharedSteps, BestPlaneIsASquareThatFacesTheNominalWay) {
    PointCloud points;
    for (const GPointDouble& p : {GPointDouble(0, 0, 1), {30, 0, 1}, {0, 40, 1}, {5, 5, 1}}) points.AddPoint(p);
    // The plane comes as a raw pointer that the caller has to delete.
    const auto fit = [&] {
        return std::unique_ptr<FPlane>(Steps::ComputeBestPlane(params, output, points, {1, 0, -1}));
    };
    // The middle of the extent, 0 to 30 and 0 to 40, not the mean of the points, whose x would be
    // 8.75.
    ExpectNear(fit()->Center, {15, 20, 1}, 1e-5);
    // The direction (1, 0, -1) only chooses the side: the points lie flat, and of the two normals
    // (0, 0, -1) is the one that agrees with it.
    ExpectNear(fit()->Normal, {0, 0, -1}, 1e-6);
    // The side is the diagonal of the extent: 30 and 40 give 50, and 50 * 50 = 2500.
    EXPECT_NEAR(fit()->GetSurface(), 2500.0, 1e-3);

    // One point now stands off the plane of the others. That is refused only once the stability
    // check is switched on.
    points.AddPoint({20, 20, 2});
    EXPECT_EQ(RefusalOf(fit), "");
    params.SetValue(QZ_COMPUTATION_STRATEGY__CHECK_BEST_PLANE_STABILITY, true);
    EXPECT_EQ(RefusalOf(fit), "11 points are too distant from best plane");
    points = PointCloud();
    EXPECT_EQ(RefusalOf(fit), "20 error during best plane calculation");
}

TEST_F(SharedSteps, RingBandLiesBetweenTwoShapes) {
    const PointCloud cloud = Lattice(3, 1.0);
    // The centre is off the lattice, so the distances differ, and its height of 7 shows that only
    // the distance across the normal counts.
    const auto circle = [](double radius) { return FCircle({0.1, 0.1, 7.0}, GVector3::ZDir, radius); };
    PointCloud inner;
    const auto band = [&](double small, double big, bool keepInner) {
        return Steps::ExtractSubCloudBetweenTwoShapes(params, cloud, circle(small), circle(big), keepInner, &inner);
    };
    // Within 1.7 lie the nine points around the origin, the farthest at 1.556. Only the origin, at
    // 0.141, is within 0.5, which leaves eight for the band.
    EXPECT_EQ(band(0.5, 1.7, true).GetPointCount(), 8u);
    EXPECT_EQ(inner.GetPointCount(), 1u);
    // No point lies within 0.01. Where the inner part needn't be kept apart that is no error, and
    // all nine go into both clouds.
    EXPECT_EQ(band(0.01, 1.7, false).GetPointCount(), 9u);
    EXPECT_EQ(inner.GetPointCount(), 9u);
    EXPECT_EQ(RefusalOf([&] { band(0.01, 1.7, true); }), "19 no points found inside the smaller shape");
    // The farthest corner is 4.38 from the centre, so a radius of 8 leaves nothing outside.
    EXPECT_EQ(RefusalOf([&] { band(8.0, 9.0, true); }), "19 no points found outside the shape");
}

TEST_F(SharedSteps, LevelsFollowThePlaneOrTheCurvedSheet) {
    const auto bent = [](double z) { return [=](double x, double y) { return z + 0.05 * x * x - 0.01 * y * y * y; }; };
    PointCloud flatLayers, bentLayers;  // wider than the ring band; each level has its own number of points
    // The numbers of points tell the layers apart: 5 * 5 = 25 at -1.5 and 3 * 3 = 9 at 2.5. Those
    // at 0 and 1.5 have 13 * 13, but only 9 * 9 = 81 lie within 4.5 of the centre, where the plane
    // and the ring band end.
    for (const auto& [z, half] : {std::pair(-1.5, 2), {0.0, 6}, {1.5, 6}, {2.5, 1}}) {
        flatLayers.AddCloud(Lattice(half, 1.0, z));
        bentLayers.AddCloud(Lattice(half, 1.0, bent(z)));
    }
    const FPlane plane({0, 0, 0}, GVector3::ZDir, GVector3::XDir, 9.0, 9.0);
    const PointCloud ringBand = Lattice(3, 1.5, bent(0.0));
    constexpr auto h1 = QZ_COMPUTATION_STRATEGY__H1, h2 = QZ_COMPUTATION_STRATEGY__H2,
                   inversion = QZ_COMPUTATION_STRATEGY_INVDIRECTION_OFFSET;
    // Between 1 and 2 lies the layer at 1.5 on the upper side and the one at -1.5 on the lower.
    params.SetValue(h1, 1.0), params.SetValue(h2, 2.0);
    const auto between = [&](const GFeature& shape, bool invert, InputParameterId id) {
        return Steps::GetPointCloudBetweenPlane2AndPlane3(params, flatLayers, shape, invert, plane, h1, h2, id);
    };
    for (const bool invert : {false, true}) {
        for (const bool isInverted : {false, true}) {
            params.SetValue(inversion, isInverted);
            // Two inversions cancel each other, so the upper layer is found when both flags agree,
            // the lower when they differ.
            const std::size_t count = invert == isInverted ? 81 : 25;
            const PointCloud band = between(FCircle({}, GVector3::ZDir, 1.0), invert, inversion);
            EXPECT_EQ(band.GetPointCount(), count);
            ExpectNear(band.ComputeCentroid(), {0, 0, invert == isInverted ? 1.5 : -1.5}, 1e-5);
            // The heights are passed in the other order, h2 before h1, and must give the same
            // band.
            EXPECT_EQ(Steps::GetPointCloudBetweenSurface2AndSurface3(params, bentLayers, ringBand, plane, invert, h2,
                                                                     h1, inversion)
                          .GetPointCount(),
                      count);
        }
    }
    const FCylinder stud({0, 0, -9}, GVector3::ZDir, 1.5, 1.0);
    EXPECT_EQ(between(stud, false, DiagnosticsParameter).GetPointCount(), 9u);
    // The band shrinks to the 0.2 between 1.8 and 2.0 and misses all four layers.
    params.SetValue(h1, 1.8);
    EXPECT_EQ(RefusalOf([&] { between(stud, false, inversion); }), "22 no inner points found");
}

TEST_F(SharedSteps, WallsAreToldByTheirNormalsAndScanningDirections) {
    PointCloud ring;  // a third of it faces the axis, a third away, a third up
    for (int i = 0; i < 12; ++i)
        ring.AddPoint({5 * std::cos((i + 0.5) * M_PI / 6), 5 * std::sin((i + 0.5) * M_PI / 6), double(i % 3)});
    // The height tells which normal a point gets: those at 0 face the axis, those at 1 face away,
    // those at 2 look up, four of each.
    ring = Clouds::WithNormals(ring, [](const GPointDouble& p) {
        return p.z > 1.5 ? GVector3::ZDir : GVector3(p.x, p.y, 0.0) * (p.z > 0.5 ? 1.0 : -1.0);
    });
    params.SetValue(QZ_COMPUTATION_STRATEGY__ANGLE_IN_DEGREES_TO_FILTER_HOLE_WALL_NORMALS, 45.0);
    const auto count = [&](const GFeature& nominal, bool oriented) {
        GCloud pointing;
        Steps::SeparateCloudWithTheoreticalNormal(params, ring.Convert(), nominal, {}, GVector3::ZDir, oriented,
                                                  &pointing, nullptr);
        return pointing.GetNumber();
    };
    const FCircle circle({50, 0, 0}, GVector3::ZDir, 5.0);  // its place doesn't count
    const FCylinder cylinder({50, 0, 0}, GVector3::ZDir, 5.0, 1.0);
    // Only the four that face the axis count when oriented; without that, the four that face away
    // count too. Those that look up are 90 degrees off and fail the limit of 45.
    EXPECT_EQ(count(circle, true), 4u);
    EXPECT_EQ(count(circle, false), 8u);
    // A cylinder has no outline in the separation, so this goes by position and direction and must
    // agree with the circle.
    EXPECT_EQ(count(cylinder, true), 4u);
    // All points get one direction, slanting along x. The four that face the axis have x = 4.83,
    // -1.29, -4.83 and 1.29, so the direction points to the axis from one side only, which leaves
    // two.
    ring.Convert().SetScanningDirection(GVector3(1, 0, 1).Normalized());
    EXPECT_EQ(count(circle, true), 2u);
}

TEST_F(SharedSteps, NormalFilterKeepsTheNominalSkin) {
    const auto facing = [](const PointCloud& cloud, double z) {
        return Clouds::WithNormals(cloud, [=](const GPointDouble&) { return GVector3(0, 0, z); });
    };
    const auto kept = [&](const PointCloud& behind) {
        // The front skin has 25 points that face up. A new cloud is built for each call, because
        // the filter replaces what the handle holds.
        PointCloud cloud = facing(Lattice(2, 4.0), 1.0);
        cloud.AddCloud(behind);
        FilterCloudByNominalNormal(params, cloud, FCircle({}, GVector3::ZDir, 8.0), 90.0, "", "");
        return cloud.GetPointCount();
    };
    // The first two lie equally deep behind the front; one is a small patch within 1 of the axis,
    // the other reaches out to 8, as far as the front. The third slopes from -24 to -16.
    const PointCloud parallel = facing(Lattice(1, 1.0, -9.0), 1.0), withWall = facing(Lattice(1, 8.0, -9.0), 1.0),
                     askew = facing(Lattice(1, 8.0, [](double x, double) { return x / 2 - 20; }), 1.0);
    EXPECT_EQ(kept(facing(Lattice(1, 1.0, -1.0), -1.0)), 25u);
    // The normals agree with the nominal one, so without the filter by distance all 25 + 9 points
    // stay.
    EXPECT_EQ(kept(parallel), 34u);
    params.SetValue(QZ_COMPUTATION_STRATEGY__FILTER_CLOUD_WITH_DISTANCE, true);
    EXPECT_EQ(kept(parallel), 25u);
    EXPECT_EQ(kept(withWall), 34u);
    EXPECT_EQ(kept(askew), 25u);

    // Each normal points away from the nominal one, so nothing is left and the filter throws.
    PointCloud back = facing(Lattice(2, 1.0), -1.0);
    EXPECT_EQ(
        RefusalOf([&] { FilterCloudByNominalNormal(params, back, FCircle({}, GVector3::ZDir, 1.0), 90.0, "", ""); }),
        "19 no points found in the filtered cloud");
}

// Two skins are farther apart than the steps of coordinates that a file has rounded, in any unit.
TEST(Skins, AreToldFromRoundedCoordinatesInAnyUnit) {
    for (const double unit : {1.0, 0.001}) {
        // The 882 points give a spacing of about 0.1 on each skin, and FindSkins wants more than
        // half of it between two skins: 0.3 is enough, 0.01 isn't. Both lengths scale with the
        // unit, so the answer must not change.
        for (const double apart : {0.3, 0.01}) {
            PointCloud points;
            for (const GPointDouble& p : Lattice(10, 0.1)) {
                for (const double z : {0.0, -apart}) points.AddPoint((p + GVector3(0.0, 0.0, z)) * unit);
            }
            const std::vector<Skin> skins = FindSkins(points, FPlane({}, GVector3::ZDir));
            EXPECT_EQ(skins.size(), apart > 0.1 ? 2u : 1u) << unit << ", " << apart;
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Feature::QZMM
