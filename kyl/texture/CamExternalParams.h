// The pose of a camera that took a photograph: where it stood, and how it was turned.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Texture {

class CamExternalParams {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using Matrix3x3 = Math::Algebra::Matrix3x3;
    using Matrix3x4 = Math::Algebra::Matrix3x4;

    CamExternalParams() { Reset(); }
    CamExternalParams(const Matrix3x3& orientation, const GPointDouble& position) {
        SetTransformation(orientation, position);
    }

    // Its columns are the camera's axes in the world: it looks along -z, with y up. They may be scaled.
    const Matrix3x3& GetOrientation() const { return m_Orientation; }
    const GPointDouble& GetPosition() const { return m_Position; }
    // From the world into the frame of the image: z forwards, y down. All zero for a singular orientation.
    const Matrix3x4& GetProjectionMatrix() const { return m_ProjectionMatrix; }

    void Reset() { SetTransformation({}, {}); }
    void SetTransformation(const Matrix3x3& orientation, const GPointDouble& position);
    void SetPosition(const GPointDouble& position) { SetTransformation(m_Orientation, position); }
    void SetOrientation(const Matrix3x3& orientation) { SetTransformation(orientation, m_Position); }
    // By the angles of the opposite rotation, from the world to the image; see Matrix3x3::InitRot.
    void SetOrientation(double a, double b, double c, short unit, short order);
    void GetWorld2ImageAngles(double& a, double& b, double& c) const;  // of unit 0 and order 0
    // From a matrix that leads into the frame of the image, or else into that of the orientation.
    void FromWorld2CameraMatrix(const Matrix3x4& matrix, bool imageConvention);

    GPointDouble GetPointInCameraCoordinates(const GPointDouble& point) const { return m_ProjectionMatrix * point; }
    // The same, divided by its z. For a point that isn't in front of the camera, three times the largest double.
    GPointDouble GetPointInHomogeneousCoordinates(const GPointDouble& point) const;

    // They return 0, and throw PrematureEOF or VersionError.
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message);
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const;

private:
    Matrix3x3 m_Orientation;
    GPointDouble m_Position;
    Matrix3x4 m_ProjectionMatrix;
};

}  // namespace kyl::Texture
