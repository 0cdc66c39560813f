// The camera is kept as a view (position, target and the upward direction) and a lens. Matrices follow from both, and
// are made again only when something has changed.
#include "kyl/graphics/Camera.h"

#include "kyl/data/GCompFactory.h"
#include "kyl/foundation/Record.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Graphics {

using Data::BinCode;

namespace {

const Data::RegisterComponent<Camera> Registration(Data::StoredType::Camera);

constexpr std::uint8_t Version = 1;  // of the block, and of the body within it

// Answers Ended when no byte is left, and Skipped for any other version, older or newer. The
// readers call it before they assign the view or the lens.
int ReadVersion(IO::ReadWrite& stream) {
    std::uint8_t version = 0;
    if (stream.ReadNext(&version, sizeof version) != 0) return BinCode::Ended;
    return version == Version ? BinCode::Done : BinCode::Skipped;
}

}  // namespace

// ---- Life

Camera::Camera(const GPointDouble& viewDirection, const GPointDouble& position, double zoomFactor, double referenceSize,
               const double* modelMatrix, short width, short height)
    : Camera() {
    SetViewportSize(std::uint16_t(width), std::uint16_t(height));
    // Works because the delegated constructor left the camera orthographic. A reference size of
    // 100 with a factor of 4 gives a half size of 25.
    ZoomFactorSet(referenceSize, zoomFactor);

    // For a view along z, z can't be the upward direction, so y takes its place, reversed when
    // looking down: (0, 0, -1) gets (0, -1, 0).
    const bool isVertical = std::abs(viewDirection.x) <= 1e-12 && std::abs(viewDirection.y) <= 1e-12;
    const GVector3 up = !isVertical ? GVector3::ZDir : viewDirection.z >= 0.0 ? GVector3::YDir : -GVector3::YDir;
    Matrix3x3 toEye;
    // Turns the view direction into -z and the upward one into y, so the rows are the axes of the
    // eye: the second points up, the third backwards.
    toEye.InitRot(-GVector3::ZDir, GVector3::YDir, GVector3(viewDirection), up);
    const double* const m = modelMatrix;
    // The model matrix is stored by columns, so its first row is at 0, 4 and 8. Its translation
    // isn't used. With a pure rotation the target ends up at distance 1.
    toEye *= Matrix3x3(m[0], m[4], m[8], m[1], m[5], m[9], m[2], m[6], m[10]);

    m_View.Position = position;
    m_View.Target = position - toEye.Row(2);
    m_View.Up = toEye.Row(1);
    UpdateDirection();
}

Camera::Camera(const Camera& other) : GComp() { *this = other; }

Camera& Camera::operator=(const Camera& other) {
    if (!other.IsValid()) return *this;
    m_View = other.m_View;
    m_Lens = other.m_Lens;
    IsProjectionModeLocked = other.IsProjectionModeLocked;
    return *this;
}

void Camera::Init() {
    m_View = {};
    m_Lens = {};
    IsProjectionModeLocked = false;
    m_View.Position = {1.0, -1.0, 1.0};
    // SetUp needs the direction, here (-1, 1, -1), and keeps what is across it: (1, 1, 1) becomes
    // (1, 2, 1) normalized.
    UpdateDirection();
    SetUp({1.0, 1.0, 1.0});
}

bool Camera::IsValid() const {
    return m_View.Position.IsValid() && m_View.Target.IsValid() && m_View.Direction.IsValid() && m_View.Up.IsValid();
}

// The weights are arbitrary: changes shall not cancel each other.
double Camera::GetSignature() const {
    // The direction is left out since it follows from position and target. Beside the viewport,
    // the lens counts with the projection in use: a new near distance leaves an orthographic
    // signature as it is.
    const double view = m_Lens.Width * 0.00192743 * m_Lens.Height * m_Lens.Height +
                        m_View.UsesReferencePlane * 45.71523 +
                        Dot(GVector3(m_View.Position), {1.0, 1.0457914, 0.9932749}) -
                        Dot(GVector3(m_View.Target), {1.87654, 0.9457914, 1.0932749}) +
                        Dot(m_View.Up, {182.654, 94.257914, 109.132749}) +
                        Dot(m_View.ReferenceNormal, {482.654, 91.257914, 104.132749});
    if (!IsPerspective()) return view + m_Lens.HalfSize * 62.512893 + 82.514493 + m_Lens.Depth * 66.522493;
    return view + m_Lens.ZoomsByRatio * 75.158901627 + m_Lens.Tangent * 231.153333627 + m_Lens.Near * 62.1111158901627 +
           m_Lens.Far * 31.2222158901627;
}

// ---- Where it stands and looks

void Camera::UpdateDirection() {
    m_View.Direction = m_View.Target - m_View.Position;
    m_View.NormedDirection = m_View.Direction.Normalized();
    m_View.IsMatrixValid = false;
}

void Camera::SetPosition(const GPointDouble& position, bool moveTarget) {
    if (!position.IsValid()) return;
    // A reference from GetTarget would change in the next statement, before it is stored as the
    // position.
    const GPointDouble to = position;  // it may be the target itself
    // With the eye at z = 0 and the target at z = 5, a new position at z = 5 pushes the target to
    // z = 10, so the direction doesn't become null.
    if (moveTarget || to == m_View.Target) m_View.Target += to - m_View.Position;
    m_View.Position = to;
    UpdateDirection();
}

void Camera::SetTarget(const GPointDouble& target, bool movePosition) {
    if (!target.IsValid()) return;
    const GPointDouble to = target;
    if (movePosition || to == m_View.Position) m_View.Position += to - m_View.Target;
    m_View.Target = to;
    UpdateDirection();
}

void Camera::SetUp(const GVector3& up) {
    GVector3 left;
    // Nonzero means parallel: no left vector exists then, and the former upward direction stays.
    if (left.VectProdParal(up, m_View.Direction) != 0) return;
    const GVector3 across = Cross(m_View.Direction, left.Normalized()).Normalized();
    if (!across.IsValid()) return;
    m_View.Up = across;
    m_View.IsMatrixValid = false;
}

Camera::Matrix3x4 Camera::GetCoordSys() const {
    Matrix3x4 frame;
    frame.SetColumn(0, GetRight());
    frame.SetColumn(1, m_View.Up.Normalized());
    frame.SetColumn(2, -m_View.NormedDirection);
    frame.t = GVector3(m_View.Position);
    return frame;
}

void Camera::operator+=(const GVector3& translation) {
    if (!m_View.Position.IsValid()) return;
    m_View.Position += translation;
    m_View.Target += translation;
    m_View.IsMatrixValid = false;
}

bool Camera::operator*=(const Matrix3x4& matrix) {
    if (!GComp::operator*=(matrix)) return false;
    // Computed first, since SetPosition shifts the target when the new position falls on the old
    // target. SetUp comes last because it measures against the new direction.
    const GPointDouble target = matrix * m_View.Target;
    SetPosition(matrix * m_View.Position, false);
    SetTarget(target, false);
    SetUp(matrix * m_View.Up);
    return true;
}

// ---- Streams

int Camera::BinSave(IO::ReadWrite& stream, Thermometer* progress, char* message) const try {
    IO::FileBlocWrite block(stream, Data::StoredType::Camera);
    if (const int result = GComp::BinSave(stream, progress, message); result != BinCode::Done) return result;
    Record::Write(stream, Version);
    const int result = SaveInExternalFile(stream, progress, message);
    Record::Expect(block.Complete());
    return result;
} catch (...) {
    HandleException();
    throw;
}

int Camera::BinRead(IO::ReadWrite& stream, Thermometer* progress, char* message) try {
    if (GComp::BinRead(stream, progress, message) != BinCode::Done) throw Exception::VersionError();
    if (const int result = ReadVersion(stream); result != BinCode::Done) return result;
    return LoadFromExternalFile(stream, progress, message);
} catch (...) {
    HandleException();
    throw;
}

int Camera::SaveInExternalFile(IO::ReadWrite& stream, Thermometer*, char*) const try {
    if (!IsValid()) return BinCode::Failed;
    // The order of these writes is the format: LoadFromExternalFile reads the same fields in the
    // same order. The direction isn't written, as reading recomputes it.
    Record::Write(stream, Version, m_View.Target, m_View.Position, m_View.Up, m_View.ReferenceNormal,
                  m_View.UsesReferencePlane, m_View.ModelView);
    Record::Write(stream, m_Lens.IsPerspective, m_Lens.Reach(m_Lens.HalfSize), m_Lens.Depth, m_Lens.Ortho);
    Record::Write(stream, m_Lens.ZoomsByRatio, GetFieldOfView(), m_Lens.Near, m_Lens.Far, m_Lens.Perspective);
    return BinCode::Done;
} catch (...) {
    HandleException();
    throw;
}

int Camera::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer*, char*) try {
    if (const int result = ReadVersion(stream); result != BinCode::Done) return result;
    // The fields are read into locals, so a read that throws leaves the camera unchanged. The lens
    // starts as a copy of the present one to keep the viewport.
    View view;
    Lens lens = m_Lens;
    std::uint8_t usesReferencePlane, isPerspective, zoomsByRatio;
    double right, top, fieldOfView;
    Record::Read(stream, view.Target, view.Position, view.Up, view.ReferenceNormal, usesReferencePlane, view.ModelView);
    Record::Read(stream, isPerspective, right, top, lens.Depth, lens.Ortho);
    Record::Read(stream, zoomsByRatio, fieldOfView, lens.Near, lens.Far, lens.Perspective);
    view.UsesReferencePlane = usesReferencePlane != 0;
    lens.IsPerspective = isPerspective != 0;
    lens.ZoomsByRatio = zoomsByRatio != 0;
    // Undoes Reach: for a half size of 10, an aspect of 2 stores 10 and 20, an aspect of 0.5
    // stores 20 and 10.
    lens.HalfSize = std::min(right, top);
    lens.Tangent = UsualTangent;

    m_View = view;
    m_Lens = lens;
    UpdateDirection();
    // Tested after UpdateDirection, because the direction counts as well. A stored view that isn't
    // valid gives the camera of Init, without a viewport, and the answer is still Done.
    if (!IsValid()) Init();
    InvalidateModelViewAndProjectionMatrix();  // the stored ones may be those of an earlier view
    return BinCode::Done;
} catch (...) {
    HandleException();
    throw;
}

}  // namespace kyl::Graphics
