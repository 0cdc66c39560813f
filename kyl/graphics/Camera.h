// The camera of a 3D view: an eye that looks at a target, with an orthographic and a perspective projection. As a
// component it can be stored with the geometry that it shows.
//
//     Camera camera;
//     camera.SetViewportSize(800, 600);
//     camera.ZoomAll(centre, radius);
//     camera.SetClipping(centre, radius);
//     Draw(camera.GetProjectionMatrix(), camera.GetModelViewMatrix(offset));
//     ...
//     const GCompSel pick(camera.GetPointUnderPixel(x, y), camera, 3.0 / camera.GetScaleWinObj(nullptr), 0, nullptr);
//
// Angles are in degrees. Matrices are 16 doubles, column after column, for a graphics interface whose eye looks along
// -z and sees depths from -1 to 1. Sizes and the field of view are those of the viewport's smaller side.
// For one thread at a time.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "kyl/data/GComp.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Memory.h"

namespace kyl::Graphics {

class Camera : public Data::GComp, public AllocatedObject {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Matrix3x4 = Math::Algebra::Matrix3x4;

    bool IsProjectionModeLocked = false;  // then SetOrtho, SetPerspective and SwapProjectionMode do nothing
    // Stands in for any other normal when the reference plane is set. Neither copied nor stored, and Init keeps it.
    std::optional<GVector3> FixedReferenceNormal;

    // ---- Life, and the component (Camera.cpp)
    Camera() { Init(); }
    // Orthographic, looking along the view direction at a scene that the model matrix has turned.
    Camera(const GPointDouble& viewDirection, const GPointDouble& position, double zoomFactor, double referenceSize,
           const double* modelMatrix, short width, short height);
    Camera(const Camera& other);
    Camera& operator=(const Camera& other);  // ignored when the other one isn't valid

    void Init();  // orthographic, from (1, -1, 1) to the origin, without a viewport
    bool IsValid() const;
    double GetSignature() const;  // changes with the view: for those who keep what they drew

    GComp* GetCopy() const override { return new Camera(*this); }
    void operator+=(const GVector3& translation) override;
    bool operator*=(const Matrix3x4& matrix) override;               // the reference plane stays
    int IsSelected(Selection::GCompSelRect&) override { return 0; }  // a camera isn't seen, so never picked
    int IsSelected(Selection::GCompSel&) override { return 0; }

    // They answer a BinCode; saving fails for a camera that isn't valid. The viewport isn't stored, and a camera that
    // is read has a field of view of 60 degrees. A stream that breaks off throws PrematureEOF, one
    // that holds no component VersionError, and both change nothing.
    int BinSave(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const override;
    int BinRead(IO::ReadWrite& stream, General::Thermometer* progress, char* message) override;
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const;
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message);

    // ---- Where it stands and looks (Camera.cpp)
    const GPointDouble& GetPosition() const { return m_View.Position; }
    const GPointDouble& GetTarget() const { return m_View.Target; }
    const GVector3& GetDirection() const { return m_View.Direction; }  // from the position to the target
    const GVector3& GetNormedDirection() const { return m_View.NormedDirection; }
    const GVector3& GetUp() const { return m_View.Up; }
    GVector3 GetLeft() const { return Cross(m_View.Up, m_View.Direction).Normalized(); }
    GVector3 GetRight() const { return -GetLeft(); }
    Matrix3x4 GetCoordSys() const;  // into the world, from the frame of right, up and backwards at the eye

    // The other point moves along if asked to, and when the two would meet. A point that isn't valid is ignored.
    void SetPosition(const GPointDouble& position, bool moveTarget);
    void SetTarget(const GPointDouble& target, bool movePosition);
    void SetUp(const GVector3& up);  // its part across the direction; ignored when it has none

    // ---- Projection and matrices (CameraProjection.cpp)
    bool IsPerspective() const { return m_Lens.IsPerspective; }
    void SetOrtho() { SetProjectionMode(false); }
    void SetPerspective() { SetProjectionMode(true); }
    void SwapProjectionMode() { SetProjectionMode(!IsPerspective()); }

    double GetOrthoHalfSize() const { return m_Lens.HalfSize; }
    double GetOrthoDepth() const { return m_Lens.Depth; }  // so far it sees before the eye, and behind it
    double GetFieldOfView() const;
    double GetNear() const { return m_Lens.Near; }
    double GetFar() const { return m_Lens.Far; }
    // The volume is symmetric: only right, top and far count.
    void UpdateOrtho(double left, double right, double bottom, double top, double near, double far);
    void UpdatePerspective(double fieldOfView, double near, double far);
    void SetClipping(const GPointDouble& centre, double radius);  // near, far and depth for a scene in that sphere

    std::uint16_t GetViewportWidth() const { return m_Lens.Width; }
    std::uint16_t GetViewportHeight() const { return m_Lens.Height; }
    double GetAspectRatio() const { return m_Lens.Aspect; }  // height / width
    bool IsViewportInitialized() const { return m_Lens.Width != NoViewport && m_Lens.Height != NoViewport; }
    void SetViewportSize(std::uint16_t width, std::uint16_t height);
    void UpdateAspectRatio();

    // Pixels per unit of length. In perspective about those at the point, or when that is null at depth 1.
    double GetScaleWinObj(const GPointDouble* point) const;
    double GetPerspScaleWinObj() const;
    GPointDouble GetScreenCenter() const;  // the middle of the volume that is seen
    // Where picks and lassos begin: the place under a pixel, in the plane through the target that faces the camera.
    // Pixels count from the upper left corner of the viewport.
    GPointDouble GetPointUnderPixel(double x, double y) const;

    // These matrices are kept until the camera changes.
    const double* GetProjectionMatrix();
    const double* GetProjectionMatrixConst() const;  // as it was last computed
    // For coordinates from which the offset was subtracted. Another offset takes UpdateModelView.
    const double* GetModelViewMatrix(const GVector3& offset);
    void UpdateModelView(const GVector3& offset);
    void ComputeModelView(double* out, const GVector3& offset) const;
    void InvalidateModelViewAndProjectionMatrix() { m_View.IsMatrixValid = m_Lens.AreMatricesValid = false; }

    // The sides of a frustum are given at depth 1. No volume may be empty.
    static void ComputeFrustum(double left, double right, double bottom, double top, double near, double far,
                               double* out);
    static void ComputeFrustumSymmetric(double right, double top, double near, double far, double* out);
    static void ComputePerspective(double fieldOfView, double widthPerHeight, double near, double far, double* out);
    static void ComputeOrtho(double left, double right, double bottom, double top, double near, double far,
                             double* out);
    static void ComputeOrthoSymmetric(double right, double top, double depth, double* out);
    static void ComputeLookAt(const GPointDouble& eye, const GVector3& target, const GVector3& up, double* out);

    // ---- Navigation (CameraNavigation.cpp)
    // The distance stays, and either position or target. Up is z, turned as x is into the direction: SetUp levels it.
    void SetDirection(const GVector3& direction, bool keepPosition);
    void SetDirFront(bool keepPosition) { SetDirection(GVector3::XDir, keepPosition); }
    void SetDirBack(bool keepPosition) { SetDirection(-GVector3::XDir, keepPosition); }
    void SetDirLeft(bool keepPosition) { SetDirection(-GVector3::YDir, keepPosition); }
    void SetDirRight(bool keepPosition) { SetDirection(GVector3::YDir, keepPosition); }
    void SetDirTop(bool keepPosition) { SetDirection(GVector3::ZDir, keepPosition); }
    void SetDirBottom(bool keepPosition) { SetDirection(-GVector3::ZDir, keepPosition); }
    void SetDirIso(bool keepPosition);

    void SetDistanceToTarget(double distance, bool moveTarget);  // 0 is ignored, and so is the sign
    // Moves the target to the depth of the point. The eye backs off from a point behind it.
    void SetDistanceToTarget(const GPointDouble& point);
    void SetCentering(bool) { UpdateDirection(); }

    // Looks at the centre from the distance, or else from twice the size; orthographic, it sees so far to each side.
    // Both may be null.
    void ZoomOn(const GPointDouble& centre, const double* size, const double* distance);
    void ZoomAll(const GPointDouble& centre, double size);  // a camera that isn't valid starts anew
    double ZoomFactorGet(double referenceSize) const { return referenceSize / m_Lens.HalfSize; }
    void ZoomFactorSet(double referenceSize, double factor);  // only when orthographic; 0 counts as 1
    // One step of the wheel, in for a positive amount. The point under the cursor stays there, unless it is the field
    // of view that zooms.
    void ZoomMagnify(double amount, const GPointDouble& point);
    void SetFoVZoom(bool on);  // turning it off brings back 60 degrees
    void switchFoVZoom() { SetFoVZoom(!m_Lens.ZoomsByFieldOfView); }
    void SetRatioZoom(bool on);  // by a ratio of the distance from the point, as at first; else by steps of one length

    // About the vertical, then about the horizontal, then about the direction: around a centre, or on the spot.
    void TurnArcball(const GPointDouble& centre, double pan, double tilt, double roll);
    void TurnEye(double pan, double tilt, double roll);

    // While a reference plane is in use it stays level on the screen, and is seen at no more than 89 degrees.
    bool IsUsingReferencePlane() const { return m_View.UsesReferencePlane; }
    const GVector3& GetReferenceNormal() const { return m_View.ReferenceNormal; }
    void SetReferencePlane();  // the one that is level now
    void UseReferencePlane(const GVector3& normal);
    void UseReferencePlane(bool on);
    void SwapUseReferencePlane() { UseReferencePlane(!IsUsingReferencePlane()); }

private:
    using Matrix = std::array<double, 16>;
    static constexpr Matrix Identity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    static constexpr std::uint16_t NoViewport = 65535;
    static constexpr double UsualTangent = 0.5773502691896257;  // of half of 60 degrees
    static constexpr double Degree = 0.017453292519943295;

    struct View {
        GPointDouble Target, Position;
        GVector3 Direction, NormedDirection, Up;
        GVector3 ReferenceNormal = GVector3::ZDir;
        bool UsesReferencePlane = false;
        bool IsMatrixValid = false;
        Matrix ModelView = Identity;
    };
    struct Lens {
        bool IsPerspective = false;
        std::uint16_t Width = NoViewport, Height = NoViewport;
        double Aspect = 1.0;
        double HalfSize = 500.0, Depth = 1000.0;
        double Tangent = UsualTangent;  // of half the field of view
        double Near = 0.01, Far = 1000.0;
        bool ZoomsByFieldOfView = false;
        bool ZoomsByRatio = true;  // of the distance from the point; otherwise by steps of one length
        bool AreMatricesValid = false;
        Matrix Ortho = Identity, Perspective = Identity;

        // To the right and to the top, for that much on the smaller side.
        std::array<double, 2> Reach(double smaller) const {
            return Aspect > 1.0 ? std::array{smaller, smaller * Aspect} : std::array{smaller / Aspect, smaller};
        }
    };

    void UpdateDirection();  // after each change of position or target
    void SetProjectionMode(bool perspective);

    void ZoomOrtho(double amount, const GPointDouble& point);
    void MoveTowards(double amount, const GPointDouble& point);
    void Turn(GPointDouble centre, GVector3 axis, double angle);
    GVector3 GetPanAxis() const;
    GVector3 GetLevelTiltAxis() const;
    double LimitTilt(double angle) const;
    double GetLevelAngle() const;
    void PrepareForReferencePlane();

    View m_View;
    Lens m_Lens;
};

}  // namespace kyl::Graphics
