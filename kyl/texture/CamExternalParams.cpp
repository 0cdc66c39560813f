/*
 * Keeps a camera's orientation and position in step with the matrix that leads from the world into
 * the image. SetTransformation alone writes the three, so the other setters, the import of a
 * matrix and loading all end there. Files hold only orientation and position, and loading derives
 * the matrix again.
 */
#include "kyl/texture/CamExternalParams.h"

#include "kyl/foundation/Record.h"

namespace kyl::Texture {

namespace {

constexpr Matrix3x3 HalfTurnAboutX(1, 0, 0, 0, -1, 0, 0, 0, -1);  // between the camera's frame and the image's

constexpr std::int32_t Transposed = 1, Newest = 2;
constexpr Record::Versions Versions[] = {{Transposed, -1}, {Newest, 18}};

}  // namespace

void CamExternalParams::SetTransformation(const Matrix3x3& orientation, const GPointDouble& position) {
    m_Orientation = orientation;
    m_Position = position;
    // The half turn flips y and z, so a point at z = -5 before the camera gets the depth 5.
    m_ProjectionMatrix = Matrix3x4(m_Orientation * HalfTurnAboutX, GVector3(m_Position)).Inverse();
}

void CamExternalParams::SetOrientation(double a, double b, double c, short unit, short order) {
    Matrix3x3 toImage;
    toImage.InitRot(a, b, c, unit, order);
    // The angles describe the way from world to image; for a rotation the transpose is the
    // inverse.
    SetOrientation(toImage.Transpose());
}

void CamExternalParams::GetWorld2ImageAngles(double& a, double& b, double& c) const {
    m_Orientation.Transpose().GetEuler(a, b, c);
}

void CamExternalParams::FromWorld2CameraMatrix(const Matrix3x4& matrix, bool imageConvention) {
    const Matrix3x4 toWorld = matrix.Inverse();
    SetTransformation(imageConvention ? toWorld.Linear() * HalfTurnAboutX : toWorld.Linear(), GPointDouble(toWorld.t));
}

GPointDouble CamExternalParams::GetPointInHomogeneousCoordinates(const GPointDouble& point) const {
    constexpr double Nowhere = std::numeric_limits<double>::max();
    const GPointDouble seen = GetPointInCameraCoordinates(point);
    // A NaN depth fails this comparison too, and so does the 0 that a singular orientation gives.
    return seen.z >= 1e-6 ? seen / seen.z : GPointDouble(Nowhere, Nowhere, Nowhere);
}

int CamExternalParams::SaveInExternalFile(IO::ReadWrite& stream, Thermometer*, char*) const try {
    const bool isTransposed = Record::WriteVersion(stream, Versions) == Transposed;
    Record::Write(stream, isTransposed ? m_Orientation.Transpose() : m_Orientation, m_Position);
    return 0;
} catch (...) {
    HandleException();
    throw;
}

int CamExternalParams::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer*, char*) try {
    Reset();
    const auto version = Record::Read<std::int32_t>(stream);
    if (version > Newest) throw Exception::VersionError();
    // Read in a statement of its own, because the order in which arguments are evaluated isn't
    // fixed.
    const auto stored = Record::Read<Matrix3x3>(stream);
    SetTransformation(version == Transposed ? stored.Transpose() : stored, Record::Read<GPointDouble>(stream));
    return 0;
} catch (...) {
    HandleException();
    throw;
}

}  // namespace kyl::Texture
