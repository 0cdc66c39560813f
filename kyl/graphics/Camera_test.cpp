/*
 * Tests the camera from outside: how it moves, turns and zooms, what its matrices draw where, and
 * how it is stored and read. Most cases start from the same camera at the origin, looking along x,
 * and change it step by step, so the order of the calls within a test matters. Places are checked
 * by sending points through the model view and the projection to screen coordinates. Where a call
 * has to be refused, the signature is compared before and after. The storage tests work on the raw
 * bytes, cutting or changing them at fixed offsets.
 */
#include "kyl/graphics/Camera.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <random>

#include "kyl/data/GCompFactory.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Random.h"

namespace kyl::Graphics {
namespace {

using Data::BinCode;
using Testing::MemoryStream;

constexpr double Degree = 0.017453292519943295;
// The body is the tail of a stored camera. Offsets in the tests below count from its start, and
// two more bytes stand directly before it.
constexpr std::size_t BodySize = 532;

// T is deduced from the first argument alone, so the expected value can be a braced list. A NaN
// fails, since no comparison with it is true.
template <class T>
testing::AssertionResult IsNear(const T& a, const std::type_identity_t<T>& b) {
    if ((a - b).Length() < 1e-9) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "it is " << a.x << " " << a.y << " " << a.z;
}

// From the origin along x, with z up.
Camera AlongX(bool perspective) {
    Camera camera;
    camera.SetViewportSize(800, 600);
    // With true the eye stays where it is and the target moves. The camera ends at the origin with
    // its target at (10, 0, 0), and its right side points along -y.
    camera.SetPosition({0, 0, 0}, true);
    camera.SetDirFront(true);
    camera.SetDistanceToTarget(10.0, true);
    if (perspective) camera.SetPerspective();
    return camera;
}

GPointDouble Apply(const double* m, const GPointDouble& p) {
    // The elements are stored by columns, so a row is gathered in steps of four. Dividing by the
    // fourth row does the perspective; for a model view that row gives 1.
    const auto row = [&](int r) { return m[r] * p.x + m[4 + r] * p.y + m[8 + r] * p.z + m[12 + r]; };
    return GPointDouble(row(0), row(1), row(2)) / row(3);
}

// Where a point is drawn, each coordinate from -1 to 1.
GPointDouble OnScreen(Camera& camera, const GPointDouble& p) {
    return Apply(camera.GetProjectionMatrix(), Apply(camera.GetModelViewMatrix({}), p));
}

// Degrees below the horizontal, with z as the vertical: 90 is straight down.
double Downwards(const Camera& camera) { return -std::asin(camera.GetNormedDirection().z) / Degree; }

std::string Stored(const Camera& camera) {
    MemoryStream stream;
    // EXPECT rather than ASSERT, because ASSERT returns without a value and works only in void
    // functions.
    EXPECT_EQ(camera.BinSave(stream, nullptr, nullptr), BinCode::Done);
    return stream.Bytes;
}

TEST(Camera, NeverLosesItsDirection) {
    Camera camera;
    EXPECT_TRUE(IsNear(camera.GetUp(), GVector3(1, 2, 1).Normalized()));
    EXPECT_FALSE(camera.IsViewportInitialized());

    // A target on the eye, or an eye on the target, would leave no direction. Both calls have to
    // change nothing.
    camera.SetTarget(camera.GetPosition(), false);
    EXPECT_TRUE(IsNear(camera.GetPosition(), {2, -2, 2}));
    camera.SetPosition(camera.GetTarget(), false);
    EXPECT_TRUE(IsNear(camera.GetTarget(), {0, 0, 0}));

    // Each call below would spoil the view: an up along the direction, a NaN, a zero direction, a
    // zero distance, and a point beside the eye whose depth is 0. The unchanged signature shows
    // that they are refused.
    const double signature = camera.GetSignature();
    camera.SetUp(camera.GetNormedDirection() * 0.7);
    camera.SetPosition({NAN, 0, 0}, false);
    camera.SetDirection({}, true);
    camera.SetDistanceToTarget(0.0, true);
    camera.SetDistanceToTarget(camera.GetPosition() + camera.GetLeft());
    EXPECT_EQ(camera.GetSignature(), signature);
}

TEST(Camera, IsMadeFromADirectionAndTheTurnOfTheModel) {
    // By columns: it takes x to y, and y to -x.
    const double quarterAboutZ[16] = {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    const Camera side({2, 0, 0}, {1, 2, 3}, 4.0, 100.0, quarterAboutZ, 800, 600);
    // The direction is turned back by the matrix, from x to -y, and set to unit length: (1, 2, 3)
    // + (0, -1, 0).
    EXPECT_TRUE(IsNear(side.GetTarget(), {1, 1, 3}));
    EXPECT_TRUE(IsNear(side.GetUp(), {0, 0, 1}));
    // The size 100 is divided by the factor 4. The camera below has a factor of 0 and keeps 100.
    EXPECT_EQ(side.GetOrthoHalfSize(), 25.0);
    EXPECT_EQ(side.GetAspectRatio(), 0.75);

    // Looking along z, up can't be z as well, so it has to come from another axis.
    const Camera above({0, 0, -1}, {}, 0.0, 100.0, quarterAboutZ, 800, 600);
    EXPECT_TRUE(IsNear(above.GetDirection(), {0, 0, -1}));
    EXPECT_TRUE(IsNear(above.GetUp(), {-1, 0, 0}));
    EXPECT_EQ(above.GetOrthoHalfSize(), 100.0);
}

TEST(Camera, SeesTheSameWhenItMovesWithTheScene) {
    Camera camera = AlongX(true);
    const GPointDouble p(7, 1, 2), before = OnScreen(camera, p);
    const Matrix3x4 turn({1, 2, 3}, {0, 5, 1}, 70.0, 1);
    ASSERT_TRUE(camera *= turn);
    // Camera and point move alike, so the point has to stay in its place on the screen.
    EXPECT_TRUE(IsNear(OnScreen(camera, turn * p), before));
    camera += {5, 6, 7};
    EXPECT_TRUE(IsNear(OnScreen(camera, turn * p + GVector3(5, 6, 7)), before));
    // The coordinate system is the inverse of the model view: it takes the point back from the eye
    // to the scene.
    EXPECT_TRUE(IsNear(camera.GetCoordSys() * Apply(camera.GetModelViewMatrix({}), p), p));

    Matrix3x4 shear;
    // A shear doesn't keep angles, so the camera refuses it and stays as it was.
    shear.m[0][1] = 0.5;
    const double signature = camera.GetSignature();
    EXPECT_FALSE(camera *= shear);
    EXPECT_EQ(camera.GetSignature(), signature);
}

TEST(Camera, DrawsTheCornersOfItsVolumeInTheCornersOfTheScreen) {
    Camera camera = AlongX(false);
    // The half size of 500 belongs to the shorter side. At 800 x 600 that is the height, and the
    // half width is 500 / 0.75. Since right is -y, the right edge has a negative y.
    EXPECT_TRUE(IsNear(OnScreen(camera, {1000, -500 / 0.75, 500}), {1, 1, 1}));
    EXPECT_EQ(camera.GetScaleWinObj(nullptr), 0.6);
    camera.SetViewportSize(600, 800);
    EXPECT_TRUE(IsNear(OnScreen(camera, {-1000, 500, 500 / 0.75}), {-1, 1, -1}));
    // In this tall viewport min(4 / (800 / 600), 3) = 3 is the half width, so the half height is
    // 4. The depth is 5.
    camera.UpdateOrtho(0, 3, 0, 4, 0, 5);
    EXPECT_TRUE(IsNear(OnScreen(camera, {5, -3, 4}), {1, 1, 1}));

    camera.SwapProjectionMode();
    camera.UpdatePerspective(90.0, 2.0, 50.0);
    // The tangent of 45 degrees is 1, so on the near plane at 2 the half width is 2 and the half
    // height 2 / 0.75.
    EXPECT_TRUE(IsNear(OnScreen(camera, {2, -2, 2 / 0.75}), {1, 1, -1}));
    EXPECT_TRUE(IsNear(OnScreen(camera, {50, 50, 0}), {-1, 0, 1}));
    EXPECT_TRUE(IsNear(camera.GetScreenCenter(), {26, 0, 0}));
    const GPointDouble aside(3, 4, 0);
    // The shorter side has 600 pixels, so the scale is 300 at depth 1. The point counts with depth
    // (3 + 5) / 2 = 4.
    EXPECT_NEAR(camera.GetScaleWinObj(&aside), 300.0 / 4.0, 1e-9);

    double m[16];
    Camera::ComputePerspective(90.0, 2.0, 1.0, 9.0, m);
    EXPECT_TRUE(IsNear(Apply(m, {2, 1, -1}), {1, 1, -1}));
    Camera::ComputeFrustum(1, 2, 3, 5, 2, 10, m);
    // The bounds hold at distance 1. At distance 2 the left one is at 1 * 2 = 2 and the upper one
    // at 5 * 2 = 10.
    EXPECT_TRUE(IsNear(Apply(m, {2, 10, -2}), {-1, 1, -1}));
    Camera::ComputeOrtho(1, 2, 3, 5, 2, 10, m);
    EXPECT_TRUE(IsNear(Apply(m, {2, 3, -10}), {1, -1, 1}));

    // A locked mode ignores the request without any error.
    camera.IsProjectionModeLocked = true;
    camera.SetOrtho();
    EXPECT_TRUE(camera.IsPerspective());
}

TEST(Camera, FindsThePlaceUnderAPixel) {
    for (const bool perspective : {false, true}) {
        // One wide and one tall viewport, because the size of a pixel comes from the shorter side.
        for (const auto& [width, height] : {std::pair(800, 600), std::pair(300, 900)}) {
            Camera camera = AlongX(perspective);
            camera.SetViewportSize(std::uint16_t(width), std::uint16_t(height));
            camera.TurnArcball({1, 2, 3}, 20, 30, 40);
            const GPointDouble p = camera.GetPointUnderPixel(0.25 * width, 0.1 * height);
            // A quarter of the width is 2 * 0.25 - 1 = -0.5, and a tenth from the top is 1 - 2 *
            // 0.1 = 0.8.
            EXPECT_NEAR(OnScreen(camera, p).x, -0.5, 1e-9);
            EXPECT_NEAR(OnScreen(camera, p).y, 0.8, 1e-9);
            EXPECT_NEAR(Dot(p - camera.GetTarget(), camera.GetDirection()), 0.0, 1e-6);
        }
    }
}

TEST(Camera, KeepsItsMatrixForTheOffsetThatItWasMadeWith) {
    Camera camera = AlongX(true);
    EXPECT_TRUE(IsNear(Apply(camera.GetModelViewMatrix({100, 0, 0}), {}), {0, 0, -100}));
    // The matrix is still valid, so the offset of 7 isn't looked at and the origin remains 100
    // ahead.
    EXPECT_TRUE(IsNear(Apply(camera.GetModelViewMatrix({7, 0, 0}), {}), {0, 0, -100}));
    camera.UpdateModelView({7, 0, 0});
    EXPECT_TRUE(IsNear(Apply(camera.GetModelViewMatrix({}), {}), {0, 0, -7}));
    // Changing the mode drops the matrix, so the next offset counts. Its share along the view is
    // taken out, which leaves the origin at depth 0, 2 to the left and 3 up.
    camera.SetOrtho();  // then the eye is at the depth of the offset
    EXPECT_TRUE(IsNear(Apply(camera.GetModelViewMatrix({100, 2, 3}), {}), {-2, 3, 0}));
}

TEST(Camera, FitsNearAndFarToTheScene) {
    Camera camera = AlongX(false);
    camera.SetClipping({100, 0, 0}, 10.0);
    // The distance is 100 and the radius 10: half of the 90 to the sphere.
    EXPECT_EQ(camera.GetNear(), 45.0);
    EXPECT_EQ(camera.GetFar(), 20000.0);
    camera.SetClipping({11, 0, 0}, 10.0);
    // At distance 11 the eye is within 1.2 radii, so near is 10 / 10000.
    EXPECT_EQ(camera.GetNear(), 0.001);
    EXPECT_EQ(camera.GetOrthoDepth(), 2000.0);

    camera.UpdateOrtho(0, 1, 0, 1, 0, 5);
    // Makes the matrices valid for the depth of 5. If SetClipping then failed to drop them, the
    // point at 2000 would be drawn far outside.
    camera.GetProjectionMatrix();
    camera.SetClipping({11, 0, 0}, 10.0);  // changes the depth alone
    EXPECT_TRUE(IsNear(OnScreen(camera, {2000, 0, 0}), {0, 0, 1}));
}

TEST(Camera, StandardDirections) {
    const struct {
        void (Camera::*set)(bool);
        GVector3 direction, up;
    } cases[] = {{&Camera::SetDirFront, {1, 0, 0}, {0, 0, 1}}, {&Camera::SetDirBack, {-1, 0, 0}, {0, 0, 1}},
                 {&Camera::SetDirLeft, {0, -1, 0}, {0, 0, 1}}, {&Camera::SetDirRight, {0, 1, 0}, {0, 0, 1}},
                 {&Camera::SetDirTop, {0, 0, 1}, {-1, 0, 0}},  {&Camera::SetDirBottom, {0, 0, -1}, {1, 0, 0}},
                 {&Camera::SetDirIso, {-1, 1, -1}, {-1, 1, 2}}};
    for (const auto& [set, direction, up] : cases) {
        // With false the target stays at (10, 0, 0) and the eye swings round it at the distance of
        // 10.
        Camera camera = AlongX(false);
        (camera.*set)(false);
        EXPECT_TRUE(IsNear(camera.GetPosition(), GPointDouble(10, 0, 0) - direction.Normalized() * 10.0));
        EXPECT_TRUE(IsNear(camera.GetUp(), up.Normalized()));
    }
}

TEST(Camera, MovesToWhatItShallSee) {
    Camera camera = AlongX(false);
    camera.SetDistanceToTarget({4, 9, 9});
    // Only the depth of the point counts, here 4 along x; the eye stays.
    EXPECT_TRUE(IsNear(camera.GetTarget(), {4, 0, 0}));
    camera.SetDistanceToTarget({-5, 9, 9});
    // This point is behind the eye. The target goes to its depth, and the eye backs off to 5
    // before it, so that the direction is kept.
    EXPECT_TRUE(IsNear(camera.GetPosition(), {-10, 0, 0}));
    EXPECT_TRUE(IsNear(camera.GetTarget(), {-5, 0, 0}));

    camera.ZoomAll({1, 2, 3}, 4.0);
    // The eye goes to 8 before the centre, twice the radius, and still looks along x.
    EXPECT_TRUE(IsNear(camera.GetPosition(), {-7, 2, 3}));
    EXPECT_EQ(camera.ZoomFactorGet(8.0), 2.0);
}

TEST(Camera, ZoomsOnThePointUnderTheCursor) {
    const GPointDouble cursor(8, 3, -2);
    const struct {
        bool perspective;
        // Opposite amounts give reciprocal factors. In the orthographic cases a single step is
        // limited to 5 and 1 / 5.
        double amount, magnification;
    } cases[] = {{false, 10, 3},     {false, 50, 5}, {false, -10, 1 / 3.0},
                 {false, -100, 0.2}, {true, 20, 2},  {true, -20, 0.5}};
    for (const auto& [perspective, amount, magnification] : cases) {
        SCOPED_TRACE(amount);
        Camera camera = AlongX(perspective);
        const GPointDouble before = OnScreen(camera, cursor);
        const double scale = camera.GetScaleWinObj(&cursor);
        camera.ZoomMagnify(amount, cursor);
        EXPECT_NEAR(camera.GetScaleWinObj(&cursor) / scale, magnification, 1e-12);
        // The scale changes, but the point under the cursor has to stay under it.
        EXPECT_NEAR(OnScreen(camera, cursor).x, before.x, 1e-12);
        EXPECT_NEAR(OnScreen(camera, cursor).y, before.y, 1e-12);
    }

    Camera camera = AlongX(true);
    // Halving the distance twenty times would leave about 0.00001. The zoom stops at 0.05 from the
    // target instead.
    for (int i = 0; i < 20; ++i) camera.ZoomMagnify(20.0, camera.GetTarget());
    EXPECT_TRUE(IsNear(camera.GetPosition(), {9.95, 0, 0}));
    EXPECT_TRUE(IsNear(camera.GetTarget(), {10, 0, 0}));
    camera.UpdatePerspective(60.0, 1.0, 1001.0);
    // Without the ratio a step has a fixed length, here 4 backwards, and the target moves along
    // with the eye.
    camera.SetRatioZoom(false);
    camera.ZoomMagnify(-20.0, camera.GetTarget());
    EXPECT_TRUE(IsNear(camera.GetPosition(), {5.95, 0, 0}));
    EXPECT_TRUE(IsNear(camera.GetTarget(), {6, 0, 0}));

    camera.switchFoVZoom();
    camera.ZoomMagnify(70.0, cursor);
    camera.ZoomMagnify(15.0, cursor);
    // 60 - 15 = 45: the step of 70, which would leave no angle at all, has no effect.
    EXPECT_NEAR(camera.GetFieldOfView(), 45.0, 1e-9);
    camera.switchFoVZoom();
    // Switching back restores the angle from before.
    EXPECT_NEAR(camera.GetFieldOfView(), 60.0, 1e-9);
}

TEST(Camera, Turns) {
    const struct {
        bool onTheSpot;
        GVector3 angles;
        GPointDouble position;
        GVector3 direction, up;
    } cases[] = {{false, {90, 0, 0}, {10, -10, 0}, {0, 1, 0}, {0, 0, 1}},
                 {false, {0, 90, 0}, {10, 0, -10}, {0, 0, 1}, {-1, 0, 0}},
                 {false, {0, 0, 90}, {0, 0, 0}, {1, 0, 0}, {0, -1, 0}},
                 {true, {90, 0, 0}, {0, 0, 0}, {0, -1, 0}, {0, 0, 1}},
                 {true, {0, 90, 0}, {0, 0, 0}, {0, 0, -1}, {1, 0, 0}},
                 {true, {90, 0, 90}, {0, 0, 0}, {0, -1, 0}, {-1, 0, 0}}};
    for (const auto& [onTheSpot, a, position, direction, up] : cases) {
        Camera camera = AlongX(true);
        // Round the target the eye moves and keeps its distance of 10; on the spot only the
        // direction turns. The same pan and tilt turn the view in opposite senses in the two ways.
        onTheSpot ? camera.TurnEye(a.x, a.y, a.z) : camera.TurnArcball(camera.GetTarget(), a.x, a.y, a.z);
        EXPECT_TRUE(IsNear(camera.GetPosition(), position));
        EXPECT_TRUE(IsNear(camera.GetDirection(), direction * 10.0));
        EXPECT_TRUE(IsNear(camera.GetUp(), up));
    }
}

TEST(Camera, KeepsTheReferencePlaneLevel) {
    Camera camera = AlongX(true);
    camera.SetDirBottom(true);
    camera.UseReferencePlane(GVector3(0, 0, 3));
    // The camera looked straight down, where no level left side is defined by the plane. It is
    // held at 89 degrees. The normal needn't have unit length.
    EXPECT_NEAR(Downwards(camera), 89.0, 1e-9);
    camera.TurnEye(0, -9, 0);
    EXPECT_NEAR(Downwards(camera), 80.0, 1e-9);
    camera.TurnArcball({1, 2, 3}, 0, -20, 0);
    // 80 + 20 would tip the view over, so it stops at 89 again.
    EXPECT_NEAR(Downwards(camera), 89.0, 1e-9);

    // A fixed seed gives the same turns in each run with the same library.
    Testing::Random random(1);
    std::uniform_real_distribution<double> angle(-120.0, 120.0);
    for (int i = 0; i < 500; ++i) {
        const double pan = angle(random), tilt = angle(random), roll = angle(random);
        i % 2 ? camera.TurnEye(pan, tilt, roll) : camera.TurnArcball({1, 2, 3}, pan, tilt, roll);
        // After each turn the left side is level, up points above the plane and the tilt keeps its
        // limit, even when a roll was asked for.
        ASSERT_NEAR(camera.GetLeft().z, 0.0, 1e-9);
        ASSERT_GT(camera.GetUp().z, 0.0);
        ASSERT_LT(std::abs(Downwards(camera)), 89.0 + 1e-9);
    }

    camera.FixedReferenceNormal = GVector3::YDir;
    camera.SetReferencePlane();
    EXPECT_NEAR(camera.GetLeft().y, 0.0, 1e-9);
    // A copy doesn't take over the fixed normal.
    EXPECT_FALSE(Camera(camera).FixedReferenceNormal);
}

TEST(Camera, ComesBackThroughTheFactory) {
    Camera camera = AlongX(true);
    camera.TurnArcball({1, 2, 3}, 10, 20, 30);
    camera.UseReferencePlane(GVector3::YDir);
    camera.SetClipping({100, 0, 0}, 10.0);
    // Has the matrices computed before the camera is stored.
    OnScreen(camera, {});
    MemoryStream stream(Stored(camera));
    const std::string body = stream.Bytes.substr(stream.Bytes.size() - BodySize);
    EXPECT_EQ(stream.Bytes.substr(stream.Bytes.size() - BodySize - 2, 3), "d\1\1");
    // Pins the layout of the body by some fields: the x of the eye, the half width and half
    // height, the angle and the far distance.
    for (const auto& [offset, expected] : {std::pair(25, camera.GetPosition().x),
                                           {227, 500 / 0.75},
                                           {235, 500.0},
                                           {380, 60.0},
                                           {396, camera.GetFar()}}) {
        double value;
        // Copied bytewise, because the offsets aren't aligned for a double.
        std::memcpy(&value, body.data() + offset, sizeof value);
        EXPECT_NEAR(value, expected, 1e-9) << offset;
    }

    int type = 0;
    Data::GComp* component = nullptr;
    ASSERT_EQ(Data::IGCompFactory::GetInstance()->ReadComponent(stream, type, component, nullptr), BinCode::Done);
    // The factory hands out a bare pointer, and the test takes over its ownership.
    const std::unique_ptr<Camera> read(dynamic_cast<Camera*>(component));
    ASSERT_TRUE(read);
    EXPECT_EQ(type, 98);
    // The read camera is given the same viewport before the signatures are compared.
    read->SetViewportSize(800, 600);
    EXPECT_EQ(read->GetSignature(), camera.GetSignature());
    // Storing the read camera again has to give the very same bytes.
    EXPECT_EQ(Stored(*read), stream.Bytes);
}

TEST(Camera, DrawsWithTheViewThatWasRead) {
    Camera saved = AlongX(true), read = AlongX(false);
    saved.UpdatePerspective(30.0, 1.0, 10.0);
    std::string bytes = Stored(saved);         // its matrices were never computed
    bytes[bytes.size() - BodySize + 379] = 0;  // zooms by steps of one length
    MemoryStream stream(bytes.substr(bytes.size() - BodySize));
    // Fills the matrices of the old view, so that the check below fails if reading doesn't drop
    // them.
    OnScreen(read, {});
    ASSERT_EQ(read.LoadFromExternalFile(stream, nullptr, nullptr), BinCode::Done);
    EXPECT_TRUE(IsNear(OnScreen(read, {10, 0, 10 * std::tan(30 * Degree)}), {0, 1, 1}));
    read.ZoomMagnify(1000.0, {0, 5, 0});
    EXPECT_TRUE(IsNear(read.GetTarget(), {10, 1.8, 0}));
}

TEST(Camera, DamagedStreams) {
    const Testing::QuietLog quiet;
    const std::string stored = Stored(AlongX(true)), whole = stored.substr(stored.size() - BodySize - 2);
    // First the stream is cut after each number of bytes, then each byte in turn is replaced.
    for (std::size_t i = 0; i < whole.size(); ++i) {
        Camera camera;
        MemoryStream cut(whole.substr(0, i));
        // A cut within the two bytes after the first is reported by a code; other cuts throw.
        if (i == 1 || i == 2) {
            EXPECT_EQ(camera.BinRead(cut, nullptr, nullptr), BinCode::Ended);
        } else {
            EXPECT_THROW(camera.BinRead(cut, nullptr, nullptr), Exception::PrematureEOF);
        }
        // A read that fails midway mustn't leave parts of the stream in the camera.
        EXPECT_EQ(camera.GetSignature(), Camera().GetSignature());

        MemoryStream changed(whole);
        changed.Bytes[i] = '\x7F';
        if (i == 0) {
            EXPECT_THROW(camera.BinRead(changed, nullptr, nullptr), Exception::VersionError);
        } else {
            // Damage in the second or third byte has the object skipped. Damage in the body is
            // read as a value, and the camera has to be valid afterwards all the same.
            EXPECT_EQ(camera.BinRead(changed, nullptr, nullptr), i < 3 ? BinCode::Skipped : BinCode::Done);
        }
        EXPECT_TRUE(camera.IsValid());
    }
}

TEST(Camera, OneThatIsNotValidIsNeitherSavedNorAssigned) {
    Camera lost, camera = AlongX(true);
    // So far out the camera no longer counts as valid. Saving reports that, and the assignment
    // leaves the other camera in perspective.
    lost += {1e300, 0, 0};
    MemoryStream stream;
    EXPECT_EQ(lost.BinSave(stream, nullptr, nullptr), BinCode::Failed);
    camera = lost;
    EXPECT_TRUE(camera.IsPerspective());
    // ZoomAll sets the place anew and so makes the camera usable again.
    lost.ZoomAll({}, 1.0);
    EXPECT_TRUE(lost.IsValid());
}

}  // namespace
}  // namespace kyl::Graphics
