/*
 * Builds cameras with a known pose and lens, projects random points through them, and checks that
 * the fits bring the known values back from a spoiled start. Camera makes the map, PickPoints
 * fills it with places and their images, and ExpectSamePose or WorstPixel judges the result.
 * PickPoints projects through the camera that the map holds at that moment, so the true lens, pose
 * and projection must be set before it and spoiled only after it. The vector it returns shares its
 * points with the map, so moving a point there moves the map's too.
 */
#include "kyl/texture/Calibration.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/math/Matrix.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/texture/ProjectionModel.h"

namespace kyl::Texture {
namespace {

using namespace Testing;
using Keep = KylTextureMap::Keep;
using Estimate = KylTextureMap::Estimate;
using Result = KylTextureMap::CameraResult;
using Points = std::vector<KylTexRefPoint*>;

Matrix3x3 Turn(const GVector3& axis, double degrees) {
    Matrix3x3 turn;
    // The 1 makes InitRot take degrees, while the angles checked further down, of unit 0, are
    // radians.
    turn.InitRot(axis, degrees, 1);
    return turn;
}

KylTextureMap Camera(ProjectionType type, const CamExternalParams& pose) {
    KylTextureMap map;
    map.Projection = type;
    map.Width = 6000;
    map.Height = 4000;
    CamInternalParams& lens = map.GetInternalParams();
    // Image and sensor are both 3:2, so pixels are square: 36 / 6000 = 24 / 4000 = 0.006. A test
    // that later sets FocalX alone leaves FocalY at this value.
    lens.FocalX = lens.FocalY = type == ProjectionType::Fisheye ? 6.0 : 35.0;
    lens.SensorWidth = 36.0;
    lens.SensorHeight = 24.0;
    map.SetExternalParams(pose);
    return map;
}

void Pick(KylTextureMap& map, const GPointDouble& p, const double* uv) {
    auto* const point = new KylTexRefPoint;
    point->Point = p;
    point->ImagePoint = {uv[0], uv[1], 0.0};
    map.AddRefPoint(point);
}

// Gives the map exact reference points, about 10 away.
Points PickPoints(KylTextureMap& map, Random& random, std::size_t count = 30) {
    const CamExternalParams& pose = map.GetExternalParams();
    // Counts what the map already holds, so a candidate that is turned down just costs another
    // try.
    while (map.GetRefPointTable().size() < count) {
        const double away = random.Number(6.0, 14.0);
        const GVector3 ray = random.Direction() * away;
        // The camera looks along -z, so a positive z lies behind it. An equirectangular image
        // shows that half as well and keeps such rays.
        if (ray.z > 0.0 && map.Projection != ProjectionType::Equirectangular) continue;
        const GPointDouble p = pose.GetPosition() + pose.GetOrientation() * ray;
        double uv[2];
        if (map.ProjectPtToImage(p, uv, 0, map.Projection == ProjectionType::Perspective)) Pick(map, p, uv);
    }
    return {map.GetRefPointTable().begin(), map.GetRefPointTable().end()};
}

// Compares the axes and not the angles, because in gimbal lock different angles give the same
// rotation.
void ExpectSamePose(const CamExternalParams& a, const CamExternalParams& b, double tolerance) {
    ExpectNear(a.GetPosition(), b.GetPosition(), tolerance);
    for (int j = 0; j < 3; ++j) ExpectNear(a.GetOrientation().Column(j), b.GetOrientation().Column(j), tolerance);
}

// ---- Perspective cameras

TEST(Calibration, BringsBackAPose) {
    Random random;
    // The remainders mix the cases: every fourth run starts 170 degrees off and the others 3,
    // every third has a distorted lens, and every second stands at the map origin. Run 8, for one,
    // has to undo the large turn through a distorted lens.
    for (int i = 0; i < 12; ++i) {
        SCOPED_TRACE(i);
        // The first looks along x, where the angles of a pose are in gimbal lock.
        const CamExternalParams truth{i == 0 ? Turn(GVector3::YDir, 90) : random.Motion().Linear(),
                                      i % 2 ? HardInput::MapOrigin : random.Point()};
        KylTextureMap map = Camera(ProjectionType::Perspective, truth);
        CamInternalParams& lens = map.GetInternalParams();
        // The lens is a reference into the map, so this must come before PickPoints for the images
        // to show the distortion.
        if (i % 3 == 2) lens.K[1] = -0.05, lens.P1 = 1e-3, lens.PrincipalX = 0.1;
        const Points points = PickPoints(map, random);
        const Matrix3x3 turned = Turn(random.Direction(), i % 4 ? 3.0 : 170.0) * truth.GetOrientation();
        const GPointDouble moved = truth.GetPosition() + random.Direction() * 0.3;

        // Each start is wrong only in what its fit may change; an error in the other part could
        // not be corrected and would spoil the result.
        CamExternalParams both(turned, moved), position(truth.GetOrientation(), moved);
        CamExternalParams orientation(turned, truth.GetPosition());
        EXPECT_TRUE(OptimizePoseFromRefPoints(points, lens, both));
        EXPECT_TRUE(OptimizePositionFromRefPoints(points, lens, position));
        EXPECT_TRUE(OptimizeOrientationFromRefPoints(points, lens, orientation));
        for (const CamExternalParams& pose : {both, position, orientation}) ExpectSamePose(pose, truth, 1e-7);
        // The part that isn't sought must come back exactly, hence the equality here and the
        // tolerance of 0 below.
        EXPECT_EQ(position.GetOrientation(), truth.GetOrientation());
        ExpectNear(orientation.GetPosition(), truth.GetPosition(), 0.0);
    }
}

TEST(Calibration, APoseIsFoundOnTheRightSideOfAWall) {
    Random random;
    for (int i = 0; i < 10; ++i) {
        SCOPED_TRACE(i);
        const CamExternalParams truth{random.Motion().Linear(), random.Point()};
        const Matrix3x3& axes = truth.GetOrientation();
        // The normal of the wall, tilted against the line of sight so that the points have
        // different depths.
        const GVector3 acrossWall = axes * GVector3(0.3, 0.2, -1);
        KylTextureMap map = Camera(ProjectionType::Perspective, truth);
        while (map.GetRefPointTable().size() < 12) {
            // At 35 mm the sensor reaches 18 / 35 = 0.514 sideways and 12 / 35 = 0.343 up and
            // down, so these rays stay inside the image.
            const GVector3 ray = axes * GVector3{random.Number(-0.5, 0.5), random.Number(-0.3, 0.3), -1};
            // Stretches the ray until its product with the normal is 10, which puts every point on
            // one plane. The divisor lies between 1 - 0.15 - 0.06 = 0.79 and 1.21, so it can't be
            // zero.
            const GPointDouble p = truth.GetPosition() + 10.0 / Dot(ray, acrossWall) * ray;
            double uv[2];
            if (map.ProjectPtToImage(p, uv, 0, true)) Pick(map, p, uv);
        }
        const Points points(map.GetRefPointTable().begin(), map.GetRefPointTable().end());
        // Starts looking almost the opposite way, with the wall behind the camera, so the fit must
        // turn round and not settle there.
        CamExternalParams pose{Turn(random.Direction(), 170) * axes, truth.GetPosition() + random.Direction() * 0.3};
        EXPECT_TRUE(OptimizePoseFromRefPoints(points, map.GetInternalParams(), pose));
        ExpectSamePose(pose, truth, 1e-6);
    }
}

TEST(Calibration, BringsBackALens) {
    Random random;
    const CamExternalParams pose(random.Motion().Linear(), {3, 4, 5});
    // The copy is made while the map has no points, so each of the two gets points of its own,
    // seen through its own lens.
    KylTextureMap map = Camera(ProjectionType::Perspective, pose), shifted = map;
    CamInternalParams lens = map.GetInternalParams();
    // Only FocalX is made wrong, 36.75 for 35, as that is the one the fit starts from. It must
    // write its result to both.
    lens.FocalX *= 1.05;
    EXPECT_LT(OptimizeFocalFromRefPoints(PickPoints(map, random), pose, lens), 1e-9);
    EXPECT_NEAR(lens.FocalX, 35.0, 1e-8);
    EXPECT_EQ(lens.FocalY, lens.FocalX);

    shifted.GetInternalParams().PrincipalX = 0.2;
    shifted.GetInternalParams().PrincipalY = -0.1;
    lens.FocalX = 37.0;
    // The width stays at the true 36. Since the fit keeps it, the ratios it finds turn into the
    // true height, focal length and principal point, and these can be compared directly.
    lens.SensorHeight = 25.0;
    EXPECT_TRUE(OptimizeInternalFromRefPoints(PickPoints(shifted, random), pose, lens));
    ExpectNear(GVector3(lens.SensorWidth, lens.SensorHeight, lens.FocalY), {36, 24, 35}, 1e-7);
    ExpectNear(GVector3(lens.PrincipalX, lens.PrincipalY, 0), {0.2, -0.1, 0}, 1e-7);
}

TEST(Calibration, LeavesAnExactCameraAndOneWithTooFewPoints) {
    Random random;
    CamExternalParams pose(random.Motion().Linear(), {3, 4, 5});
    KylTextureMap map = Camera(ProjectionType::Perspective, pose);
    Points points = PickPoints(map, random);
    CamInternalParams lens = map.GetInternalParams();
    // The counts must fall: resize then only drops points, where growing would append null
    // pointers.
    for (const std::size_t count : {30, 2, 0}) {
        points.resize(count);
        EXPECT_FALSE(OptimizePoseFromRefPoints(points, lens, pose));
        EXPECT_FALSE(OptimizePositionFromRefPoints(points, lens, pose));
        EXPECT_FALSE(OptimizeOrientationFromRefPoints(points, lens, pose));
        EXPECT_FALSE(OptimizeInternalFromRefPoints(points, pose, lens));
        EXPECT_EQ(lens, map.GetInternalParams());
        // The first pass fails because the pose is already exact. Moving it by 0.1 leaves
        // something to gain, so the later passes can fail only for having too few points.
        pose.SetPosition({3.1, 4, 5});
    }
    // Without points the sum of distances is empty, so it is 0 and not an error value.
    EXPECT_EQ(OptimizeFocalFromRefPoints({}, pose, lens), 0.0);
}

TEST(Calibration, TabulatesWhatIsKnown) {
    Random random;
    // A turn by -90 degrees about z. The table holds the angles of the opposite rotation, in
    // radians, so a position's row must end in 0, 0, pi / 2.
    KylTextureMap map = Camera(ProjectionType::Perspective, {Turn(GVector3::ZDir, -90), {3, 4, 5}});
    map.GetInternalParams().P2 = 1e-4;
    const Points points = PickPoints(map, random, 2);
    for (const auto& [type, last] : {std::pair(OptimisationMatrixType::Pose, GVector3(9, 9, 9)),
                                     {OptimisationMatrixType::Position, {0, 0, std::numbers::pi / 2}},
                                     {OptimisationMatrixType::Orientation, {3, 4, 5}}}) {
        Math::Algebra::Matrix rows(2, 26);
        // The fill shows which cells are written: for a whole pose the three columns after the
        // first 23 must still hold 9.
        rows.InitValue(9.0);
        GetPoseEstimationLVMMatrix(rows, points, map.GetInternalParams(), map.GetExternalParams(), type);
        // Looks at the second row, so that a table with only its first row filled fails. Columns
        // 4, 5 and 22 are v, FocalX and P2.
        ExpectNear(GVector3(rows[1][4], rows[1][5], rows[1][22]), {points[1]->ImagePoint.y, 35.0, 1e-4});
        ExpectNear(GVector3(rows[1][23], rows[1][24], rows[1][25]), last);
    }
    // 2x - 6 is 0 at x = 3.
    EXPECT_NEAR(EstimateAXmB(2, -6, 0), 3.0, 1e-12);
}

// ---- Panoramas and fisheyes

constexpr ProjectionType WideTypes[] = {ProjectionType::Equirectangular, ProjectionType::Fisheye};

double WorstPixel(const KylTextureMap& map) {
    double worst = 0.0;
    for (const KylTexRefPoint* const point : map.GetRefPointTable()) {
        // A start far outside the image: if a projection fails and leaves it as it is, the point
        // counts as at least (9 - 1) * 6000 = 48000 pixels off, and doesn't pass unnoticed.
        double uv[2] = {9, 9};
        map.ProjectPtToImage(point->Point, uv, 0, false);
        worst = std::max(
            worst, std::hypot((uv[0] - point->ImagePoint.x) * map.Width, (uv[1] - point->ImagePoint.y) * map.Height));
    }
    return worst;
}

TEST(ProjectionModel, IsToldByThePointsAlone) {
    Random random;
    for (int i = 0; i < 16; ++i) {
        SCOPED_TRACE(i);
        const GVector3 axis = random.Direction();
        // The camera looks at most 10 degrees away from straight down, with any heading.
        const Matrix3x3 tilt = Turn(axis, random.Number(0, 10));
        const CamExternalParams truth{tilt * Turn(GVector3::ZDir, random.Number(0, 360)),
                                      i % 4 == 0 ? HardInput::MapOrigin : random.Point()};
        KylTextureMap map = Camera(WideTypes[i % 2], truth);
        PickPoints(map, random, 12);
        // Wipes projection, pose and lens once the points are picked. Only the points and the
        // image size are left to tell them.
        map.Projection = ProjectionType::Perspective;
        map.SetExternalParams({});
        map.SetInternalParams({});

        GPointDouble position;
        GVector3 direction;
        // Nothing is kept and no projection is asked for, so the call must also choose the type.
        ASSERT_EQ(map.ComputeTransformation(position, direction, 0, 0), Result::Done);
        EXPECT_EQ(map.Projection, WideTypes[i % 2]);
        ExpectSamePose(map.GetExternalParams(), truth, 1e-6);
        ExpectNear(position, truth.GetPosition(), 1e-6);
        ExpectNear(direction, -truth.GetOrientation().Column(2), 1e-6);
        EXPECT_LT(WorstPixel(map), 1e-3);
    }
}

TEST(ProjectionModel, OfAFisheyeIsSoughtFromItsKnownPlace) {
    Random random;
    for (int i = 0; i < 40; ++i) {
        SCOPED_TRACE(i);
        const CamExternalParams truth(Turn(GVector3::ZDir, random.Number(0, 360)), HardInput::MapOrigin);
        KylTextureMap map = Camera(ProjectionType::Fisheye, truth);
        map.GetInternalParams().FocalX = map.GetInternalParams().FocalY = 12.0;
        map.Offset = {500, -300, 200};
        // The points move by the offset but the pose doesn't: a map's pose is meant in the frame
        // without it. Were the offset not taken off, the start would be some 616 units from its
        // place and not 1.
        for (KylTexRefPoint* const point : PickPoints(map, random, 12)) point->Point += map.Offset;
        map.SetExternalParams(
            {Turn(random.Direction(), 160) * truth.GetOrientation(), truth.GetPosition() + random.Direction()});
        GPointDouble position;
        GVector3 direction;
        ASSERT_EQ(map.ComputeTransformation(position, direction, 0, Estimate::Fisheye), Result::Done);
        ExpectSamePose(map.GetExternalParams(), truth, 1e-6);
    }
}

TEST(ProjectionModel, APhotographStaysOneAndMayCorrectItsFocalLength) {
    Random random;
    // Goes through the four combinations of a known position and orientation. The focal length is
    // never marked as kept.
    for (const int kept : {0, int(Keep::Position), int(Keep::Orientation), Keep::Position | Keep::Orientation}) {
        SCOPED_TRACE(kept);
        const CamExternalParams truth(random.Motion().Linear(), HardInput::MapOrigin);
        KylTextureMap map = Camera(ProjectionType::Perspective, truth);
        map.GetInternalParams().K[1] = -0.05;
        map.Offset = {5, -3, 2};
        for (KylTexRefPoint* const point : PickPoints(map, random, 12)) point->Point += map.Offset;
        // What is kept starts at its true value, since the call won't correct it; the rest starts
        // 40 degrees or 1 unit off.
        map.SetExternalParams({Turn(random.Direction(), kept & Keep::Orientation ? 0 : 40) * truth.GetOrientation(),
                               truth.GetPosition() + GVector3(kept & Keep::Position ? 0 : 1, 0, 0)});
        // Starts 20 percent too long, except where only the position is kept. FocalY still holds
        // 35, so the check below also finds out whether a wrong length gets copied into it.
        map.GetInternalParams().FocalX = kept == Keep::Position ? 35.0 : 42.0;
        GPointDouble position;
        GVector3 direction;
        ASSERT_EQ(map.ComputeTransformation(position, direction, std::uint16_t(kept), 0), Result::Done);
        EXPECT_EQ(map.Projection, ProjectionType::Perspective);
        ExpectSamePose(map.GetExternalParams(), truth, 1e-6);
        EXPECT_NEAR(map.GetInternalParams().FocalY, 35.0, 1e-6);
    }
}

TEST(ProjectionModel, KeepsWhatIsKnownAndTakesOffTheOffset) {
    Random random;
    for (const ProjectionType type : WideTypes) {
        // Runs through the values below Keep::All, so in each run something is left to find.
        for (std::uint16_t kept = 0; kept < Keep::All; ++kept) {
            SCOPED_TRACE(kept);
            const CamExternalParams truth(random.Motion().Linear(), HardInput::MapOrigin);
            KylTextureMap map = Camera(type, truth);
            CamInternalParams& lens = map.GetInternalParams();
            // Coverage and principal point are set before the points are picked and not spoiled
            // later, so they are known values that the call has to respect.
            lens.HorizontalCoverage = 0.8, lens.VerticalCoverage = 0.6, lens.VerticalOffset = 0.1;
            lens.PrincipalX = 0.3, lens.PrincipalY = 0.2;
            map.Offset = {5, -3, 2};
            for (KylTexRefPoint* const point : PickPoints(map, random, 12)) point->Point += map.Offset;
            map.SetExternalParams({Turn(random.Direction(), kept & Keep::Orientation ? 0 : 20) * truth.GetOrientation(),
                                   truth.GetPosition() + GVector3(kept & Keep::Position ? 0 : 1, 0, 0)});
            // Comes after PickPoints, because lens refers to the map's own lens and would
            // otherwise change the images.
            if (!(kept & Keep::Focal)) lens.FocalX *= 1.2;

            const int partial = CoverageMode::Separate | CoverageMode::PartialWidth | CoverageMode::PartialHeight;
            const int forced = type == ProjectionType::Fisheye ? Estimate::Fisheye : Estimate::Equirectangular;
            GPointDouble position;
            GVector3 direction;
            // The shift binds tighter than the bar, so the coverage flags land above the
            // projection's bits in one number.
            ASSERT_EQ(map.ComputeTransformation(position, direction, kept, forced | partial << Estimate::CoverageShift),
                      Result::Done);
            ExpectSamePose(map.GetExternalParams(), truth, 1e-6);
            // Projects the stored points with the new pose and no offset, so the call must have
            // taken the offset off the points too, not just off a working copy.
            EXPECT_LT(WorstPixel(map), 1e-2);
            EXPECT_FALSE(map.Offset.IsValid());
        }
    }
}

TEST(ProjectionModel, OfAFisheyeLooksAtTheWallAndNotAwayFromIt) {
    Random random;
    KylTextureMap map = Camera(ProjectionType::Fisheye, {});
    for (int i = 0; i < 10; ++i) {
        // Both corners have z = -4, so the points lie on a wall 4 below a camera that looks down
        // from the origin.
        const GPointDouble p = random.Point({-5, -5, -4}, {5, 5, -4});
        double uv[2];
        map.ProjectPtToImage(p, uv, 0, false);
        Pick(map, p, uv);
    }
    // Mirrored in the plane z = -4, the origin becomes z = -8. A point (x, y, -4) is then as far
    // away as before, but lies behind the camera.
    map.SetExternalParams({Matrix3x3(), {0, 0, -8}});  // its mirror image
    ProjectionModel model{map.GetInternalParams(), map.GetExternalParams()};
    const Points points(map.GetRefPointTable().begin(), map.GetRefPointTable().end());
    ASSERT_TRUE(EstimateFisheyeTransformation(model, {}, points, 6000, 4000, {1, 1, 1}, 0));
    ExpectSamePose(model.External, {}, 1e-6);
}

TEST(ProjectionModel, TellsItsErrorAndCoverage) {
    Random random;
    for (const ProjectionType type : WideTypes) {
        KylTextureMap map = Camera(type, {Turn(random.Direction(), 40), {1, 2, 3}});
        const Points points = PickPoints(map, random, 4);
        // Spoils one image by 0.01 of the width, which is 60 pixels or 3.6 degrees of a panorama.
        points[0]->ImagePoint.x += 0.01;
        ProjectionModel model{map.GetInternalParams(), map.GetExternalParams()};
        if (type == ProjectionType::Fisheye) {
            // With everything kept nothing is fitted, so Error is that of the given camera. Four
            // points give eight differences, of which one is 60, and their root mean square is 60
            // / sqrt(8), about 21.2 pixels.
            ASSERT_TRUE(EstimateFisheyeTransformation(model, {}, points, 6000, 4000, {}, Keep::All));
            EXPECT_NEAR(model.Error, 60.0 / std::sqrt(8.0), 1e-9);
            continue;
        }
        ASSERT_TRUE(EstimateEquirectangularTransformation(model, {}, points, Keep::All, 0));
        // The same mean for a panorama, but of sines of angles: 0.01 of a full turn is 0.02 pi.
        EXPECT_NEAR(model.Error, std::sin(0.02 * std::numbers::pi) / std::sqrt(8.0), 1e-12);

        points[0]->ImagePoint.x -= 0.01;
        for (KylTexRefPoint* const point : points) point->ImagePoint.y += 1.0;  // the same rows of the image
        // Starts 1 unit too high, so that the fit has something to correct from the shifted rows.
        model.External.SetPosition({1, 2, 4});
        ASSERT_TRUE(EstimateEquirectangularTransformation(model, {}, points, 0, 0));
        ExpectSamePose(model.External, map.GetExternalParams(), 1e-7);

        model.Internal.HorizontalCoverage = 0.5;
        // Only the height is flagged as partial, so the 0.5 set for the width must give way to a
        // full 1.
        EstimateEquirectangularTransformation(model, {}, points, Keep::All, CoverageMode::PartialHeight);
        EXPECT_EQ(model.Internal.HorizontalCoverage, 1.0);
        EXPECT_EQ(model.Internal.VerticalCoverage, 0.75);
    }
}

TEST(ProjectionModel, ChecksTheCameraOfAMap) {
    Random random;
    KylTextureMap map = Camera(ProjectionType::Perspective, {Turn(GVector3::XDir, 90), {1, 2, 3}});
    GPointDouble position;
    GVector3 direction;
    // Without points there is nothing to fit, and the call just reports the camera. Turned by 90
    // degrees about x, its view along -z becomes +y.
    EXPECT_EQ(map.ComputeTransformation(position, direction, 0, 0), Result::Done);
    ExpectNear(position, {1, 2, 3});
    ExpectNear(direction, {0, 1, 0});

    PickPoints(map, random, 2);
    const KylTextureMap before = map;
    // Two points are too few to find the projection, but enough when the type is given and the
    // camera already fits them.
    EXPECT_EQ(map.ComputeTransformation(position, direction, 0, 0), Result::Missing);
    EXPECT_EQ(map.ComputeTransformation(position, direction, 0, Estimate::Perspective), Result::Done);
    EXPECT_TRUE(map == before);

    map.GetInternalParams().FocalX = 0.0;
    // The same zero focal length gives two results: it contradicts a request to keep it, and is
    // missing when everything is to be kept.
    EXPECT_EQ(map.ComputeTransformation(position, direction, Keep::Focal, 0), Result::Inconsistent);
    EXPECT_EQ(map.ComputeTransformation(position, direction, Keep::All, 0), Result::Missing);
    // A failed call must clear its outputs; they still held the values of the successful call
    // above.
    ExpectNear(position, {});
    ExpectNear(direction, {});
}

TEST(Calibration, SurvivesHardPoints) {
    Random random;
    for (const auto& [name, places] : HardInput::PointSets()) {
        SCOPED_TRACE(name);
        KylTextureMap map = Camera(ProjectionType::Perspective, {Matrix3x3(), {0, 0, 5}});
        for (std::size_t i = 0; i < places.size(); ++i) {
            const double uv[2] = {random.Number(), random.Number()};
            // Takes the first eight places and, of the rest, only the extreme ones. The negated
            // comparison lets NaN through, which a plain test for at least 1e12 would drop.
            if (i < 8 || !(GVector3(places[i]).Length() < 1e12)) Pick(map, places[i], uv);
        }
        const Points points(map.GetRefPointTable().begin(), map.GetRefPointTable().end());
        CamExternalParams pose = map.GetExternalParams();
        CamInternalParams lens = map.GetInternalParams();
        // The images are random, so no camera fits and the returned flags don't matter. The later
        // fits go on from whatever pose and lens the earlier ones leave.
        OptimizePoseFromRefPoints(points, lens, pose);
        OptimizeInternalFromRefPoints(points, pose, lens);
        OptimizeFocalFromRefPoints(points, pose, lens);
        GPointDouble position;
        GVector3 direction;
        EXPECT_EQ(map.ComputeTransformation(position, direction, 0, 0) != 0,
                  name == "one point" || name == "not finite");
        // One sum is enough, since a NaN or an infinity in a single term makes the whole not
        // finite.
        EXPECT_TRUE(std::isfinite((pose.GetPosition() - position).Length() + direction.Length() + lens.FocalX));
        EXPECT_GT(lens.FocalX, 0.0);
    }
}

}  // namespace
}  // namespace kyl::Texture
