/*
 * Compares clouds and meshes with planes, cylinders, spheres and a circle placed so that each
 * expected deviation can be worked out by hand. An Inspection holds the options of a run; its
 * result goes through ValuesOf, or Stored for the data kept with the points, and is compared
 * within a tolerance. The first tests measure directly from the feature, the later ones need a
 * mesh in its place, and the last swaps the reference and the side that gets the values. None
 * marks a point without a deviation.
 */
#include "kyl/algo/inspection/CompareInspect.h"

#include <algorithm>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/Inspections.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Data::Feature {
namespace {

using namespace Testing::Clouds;
using namespace Testing::Inspections;

// The plane lies at height 0 and faces up, so a probe's signed distance is simply its z.
FPlane Floor() { return {{}, GVector3::ZDir, GVector3::XDir, 10.0, 10.0}; }

Values ValuesThatExist(const GPolyhedron& mesh) {
    Values values = ValuesOf(mesh);
    // None is far above any real deviation here, so half of it separates the two without an exact
    // comparison.
    std::erase_if(values, [](double value) { return value > 0.5 * None; });
    return values;
}

TEST(CloudAgainstFeature, Options) {
    const Points probes{{1, 0, -0.2}, {2, 0, 0}, {3, 0, 0.4}, {4, 0, 0.5}};
    PointCloud plain = From(probes), fromBelow = From(probes), withNormals = From(probes);
    fromBelow.Convert().SetScanningDirection(-GVector3::ZDir);
    // The exchange hands out the downward normal once and XDir from then on, so only the first
    // probe has a normal along the plane's, and that one points the opposite way.
    GVector3 next = -GVector3::ZDir;
    for (auto&& normal : Cloud::CloudRange(withNormals, Cloud::Component::WriteNormal))
        normal = std::exchange(next, GVector3::XDir);
    // In the offset cases the limit is the maximum plus the size of the offset. For -0.5 and 0.45
    // that is 0.95, so a distance of 0.4 counts as 0.9, but 0.5 would be 1.0 and is refused. Seen
    // from below, the cosine is -1 and no point passes; with normals alone its sign is ignored,
    // and the first probe stays.
    const struct {
        const char* name;
        const PointCloud& cloud;
        Inspection inspection;
        Values expected;
    } cases[] = {
        {"none", plain, {}, {-0.2, 0, 0.4, 0.5}},
        {"the offset widens the range", plain, {.Offset = 0.1, .DistMax = 0.25}, {-0.3, -0.1, 0.3, None}},
        {"whichever way it points", plain, {.Offset = -0.5, .DistMax = 0.45}, {0.3, 0.5, 0.9, None}},
        {"no angles without a scanner", plain, {.MinCosine = 0.5}, {-0.2, 0, 0.4, 0.5}},
        {"scanned from behind", fromBelow, {.MinCosine = 0.5}, Values(4, None)},
        {"normals, either way",
         withNormals,
         {.Mask = ProjMask_MaxCosOnNormals, .MinCosine = 0.5},
         {-0.2, None, None, None}},
    };
    for (const auto& [name, cloud, inspection, expected] : cases)
        EXPECT_TRUE(AreNear(ValuesOf(*inspection.Cloud(Floor(), cloud)), expected)) << name;
}

TEST(CloudAgainstFeature, WithoutALimitAllDeviationsCount) {
    const FPlane floor = Floor();
    // A maximum of 0 stands for no limit, so the far point must keep its 50. This calls Compute
    // directly, with the mode that returns a clone of the cloud, hence the cast to GCloud.
    const std::unique_ptr<GComp> inspected(
        Algo::Inspection::CompareInspect::Compute(&floor, From({{1, 0, -0.2}, {4, 0, 50}}), 0.0, 0.0,
                                                  CompareMode_OnCompared, nullptr, nullptr, nullptr, 0, -2.0));
    EXPECT_TRUE(AreNear(ValuesOf(dynamic_cast<const GCloud&>(*inspected)), {-0.2, 50}));
}

TEST(CloudAgainstFeature, FeetAndShiftedPoints) {
    const FCylinder pipe({}, GVector3::ZDir, 2.0, 10.0);
    PointCloud cloud = From({{3, 0, 1}, {0, 9, 2}}), feet, shifted;
    // The limit is 1.25. The first point is 1 from the pipe and gets 0.75; the second is 7 away,
    // and its 6.75 is refused.
    const Inspection inspection{.Offset = 0.25,
                                .DistMax = 1.0,
                                .Mask = ProjMask_StoreProjPoint | ProjMask_StoreProjDir,
                                .Feet = &feet,
                                .Shifted = &shifted};
    const auto inspected = inspection.Cloud(pipe, cloud);
    EXPECT_TRUE(AreAt(Stored<ExtraData::CloudProjPointExtraData>(*inspected), {{2, 0, 1}, {0, 2, 2}}));
    // The refused point has a zero direction, although its foot was stored above.
    EXPECT_TRUE(AreAt(Stored<ExtraData::CloudProjDirExtraData>(*inspected), {{1, 0, 0}, {}}));
    EXPECT_TRUE(AreAt(PointsOf(feet), {{2, 0, 1}, {0, 2, 2}}));
    // The feet carry a location instead of a deviation: 0 for a measured point and 3 for a refused
    // one.
    EXPECT_TRUE(AreNear(ValuesOf(feet.Convert()), {0, 3}));
    // Both points move 0.25 towards the pipe, including the one without a value.
    EXPECT_TRUE(AreAt(PointsOf(shifted), {{2.75, 0, 1}, {0, 8.75, 2}}));
    EXPECT_TRUE(AreNear(ValuesOf(shifted.Convert()), {0.75, None}));

    // These feet come from the distance and not from a pick, so they lie straight below the
    // points.
    const auto onFloor = Inspection{.Mask = ProjMask_StoreProjPoint}.Cloud(Floor(), cloud);
    EXPECT_TRUE(AreAt(Stored<ExtraData::CloudProjPointExtraData>(*onFloor), {{3, 0, 0}, {0, 9, 0}}));

    // Colours stay beside the values.
    cloud.Convert().SetColor(1.0f, 0.0f, 0.0f, true);
    inspection.Cloud(pipe, cloud);
    EXPECT_EQ(feet.Convert().GetAddressOfColorValue(1)->GetColorRef(), 0xFF);
    // Beside a colour the value is compressed to the range, so it comes back less exactly and
    // needs the wider tolerance.
    EXPECT_TRUE(AreNear(ValuesOf(feet.Convert()), {0, 3}, 0.05));
    // The outputs are clones, so moving their points must leave the inspected cloud where it was.
    EXPECT_TRUE(AreAt(PointsOf(cloud), {{3, 0, 1}, {0, 9, 2}}));
}

// Near the bottom of a ball, but scanned from above.
TEST(CloudAgainstFeature, ASearchByAngleGoesOverAMesh) {
    PointCloud cloud = From({{0, 0, -0.5}});
    cloud.Convert().SetScanningDirection(GVector3::ZDir);
    // The nearest surface is the bottom, 0.5 away, but its normal is opposite to the scanning
    // direction. Only the top faces within the limit, at 1.5 from the point, and the value is
    // negative because the point is inside. The tolerance allows for the flat triangles of the
    // mesh.
    const Inspection inspection{.Mask = ProjMask_UseMaxCos, .MinCosine = 0.99};
    EXPECT_TRUE(AreNear(ValuesOf(*inspection.Cloud(FSphere({}, 1.0), cloud)), {-1.5}, 0.02));
}

TEST(CloudAgainstFeature, TheFeatureGetsValuesAsAMesh) {
    const PointCloud cloud = From(Testing::SurfacePoints::Sphere(5000, 10.5));
    const auto shown = Inspection().Run<GPolyhedron>(FSphere({}, 10.0), cloud.Convert(), CompareMode_OnReference);
    ASSERT_TRUE(shown);
    const Values values = ValuesThatExist(*shown);
    EXPECT_GT(values.size(), 0.99 * shown->Vertices.size());  // nine times as many as points
    // The cloud's radius is 10.5 and the feature's 10, so each vertex that found a point should
    // show 0.5.
    EXPECT_TRUE(AreNear(values, Values(values.size(), 0.5), 0.005));
}

TEST(CloudAgainstFeature, AnOutlineHasNoMeshToGetValues) {
    const Testing::QuietLog quiet;
    const Testing::HandledExceptions handled;
    const FCircle rim({}, GVector3::ZDir, 10.0);
    PointCloud cloud = From(Testing::SurfacePoints::Sphere(50, 10.5));
    cloud.Convert().SetScanningDirection(GVector3::ZDir);
    // A circle can tell its distance from a point, so this direction needs no mesh and succeeds.
    EXPECT_TRUE(Inspection().Cloud(rim, cloud));
    // The three runs from here on need a mesh of the circle. It has no surface, so MeshOf throws
    // and each run ends in null.
    EXPECT_FALSE(Inspection().Run(rim, cloud.Convert(), CompareMode_OnReference));
    EXPECT_FALSE(Inspection().Run(rim, Testing::Shapes::Sphere(1, 10.0), CompareMode_OnReference));
    EXPECT_FALSE((Inspection{.Mask = ProjMask_UseMaxCos, .MinCosine = 0.5}.Cloud(rim, cloud)));
    // The count shows that the runs failed for this reason and not for some other.
    EXPECT_EQ(handled.Count<Exception::E_InconsistentValue>(), 3);
}

TEST(MeshAgainstFeature, AllFourWays) {
    const FSphere ball({}, 1.0);
    const GPolyhedron larger = Testing::Shapes::Sphere(4, 1.02);
    for (const int mode : {CompareMode_OnReference, CompareMode_OnCompared}) {
        for (const bool isBallReference : {true, false}) {
            SCOPED_TRACE(testing::Message() << mode << isBallReference);
            const auto shown = isBallReference ? Inspection().Run<GPolyhedron>(ball, larger, mode)
                                               : Inspection().Run<GPolyhedron>(larger, ball, mode);
            ASSERT_TRUE(shown);
            // The size tells which shape carries the values: the ball, 2.0 across, if it is the
            // reference in the first mode or the compared one in the second, otherwise the mesh
            // with 2.04.
            EXPECT_NEAR(shown->GetMaxDimension(), isBallReference == (mode == CompareMode_OnReference) ? 2.0 : 2.04,
                        0.01);
            const Values values = ValuesThatExist(*shown);  // at the poles, vertices lie closer than samples
            EXPECT_GT(values.size(), 0.95 * shown->Vertices.size());
            // The sign follows the reference and not the mode: the larger mesh lies 0.02 outside
            // the ball, and the ball 0.02 inside the mesh.
            EXPECT_TRUE(AreNear(values, Values(values.size(), isBallReference ? 0.02 : -0.02), 0.003));
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Feature
