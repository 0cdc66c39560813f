// What the user does with a view: standard directions, zooming, turning, and keeping a plane level.
#include <algorithm>

#include "kyl/graphics/Camera.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/Trigo.h"

namespace kyl::Graphics {

using Math::Utility::s_AbsoluteAccuracy;

namespace {

constexpr double SteepestView = 89.0;  // straight at the reference plane, "level" would mean nothing

// The near and far distances that go with a change of the field of view.
constexpr double ZoomNear = 0.1, ZoomFar = 1000.0;

}  // namespace

// ---- Direction and distance

void Camera::SetDirection(const GVector3& direction, bool keepPosition) {
    m_View.IsMatrixValid = false;
    if (!direction.IsValid()) return;
    Math::Algebra::Matrix3x3 turn;
    // z is across x, so after this turn it is across the new direction, and SetUp finds a part to
    // keep even for a view along z.
    turn.InitRot(direction, GVector3::XDir);
    const GVector3 toTarget = direction * (m_View.Direction.Length() / direction.Length());
    if (keepPosition) {
        m_View.Target = m_View.Position + toTarget;
    } else {
        m_View.Position = m_View.Target - toTarget;
    }
    UpdateDirection();
    SetUp(turn * GVector3::ZDir);
}

void Camera::SetDirIso(bool keepPosition) {
    SetDirection({-1.0, 1.0, -1.0}, keepPosition);
    // Replaces what SetDirection chose. Across this direction (-1, 1, 1) leaves (-1, 1, 2)
    // normalized, the same as z would, so z stands upright on the screen.
    SetUp({-1.0, 1.0, 1.0});
}

void Camera::SetDistanceToTarget(double distance, bool moveTarget) {
    if (distance == 0.0) return;
    if (m_View.Direction.Length() > s_AbsoluteAccuracy) {
        const GVector3 toTarget = m_View.NormedDirection * std::abs(distance);
        if (moveTarget) {
            m_View.Target = m_View.Position + toTarget;
        } else {
            m_View.Position = m_View.Target - toTarget;
        }
    }
    UpdateDirection();
}

void Camera::SetDistanceToTarget(const GPointDouble& point) {
    const double depth = Dot(point - m_View.Position, m_View.NormedDirection);
    // Written as a negation so that a depth that isn't a number returns too.
    if (!(std::abs(depth) > s_AbsoluteAccuracy)) return;  // the target would fall into the eye
    // For a point 3 behind the eye, the eye goes back by 6 and then has the point 3 before it.
    if (depth < 0.0) m_View.Position += m_View.NormedDirection * (2.0 * depth);
    m_View.Target = m_View.Position + m_View.NormedDirection * std::abs(depth);
    UpdateDirection();
}

// ---- Zooming

void Camera::ZoomOn(const GPointDouble& centre, const double* size, const double* distance) {
    if (size) ZoomFactorSet(*size, 1.0);
    // The eye moves along, which keeps the direction. After that a given distance wins over the
    // size; a size of 10 alone gives 20.
    SetTarget(centre, true);
    if (size || distance) SetDistanceToTarget(distance ? *distance : 2.0 * *size, false);
}

void Camera::ZoomAll(const GPointDouble& centre, double size) {
    if (!IsValid()) Init();
    ZoomOn(centre, &size, nullptr);
}

void Camera::ZoomFactorSet(double referenceSize, double factor) {
    if (IsPerspective()) return;
    m_Lens.HalfSize = factor == 0.0 ? referenceSize : referenceSize / factor;
    m_Lens.AreMatricesValid = false;
}

void Camera::SetFoVZoom(bool on) {
    m_Lens.ZoomsByFieldOfView = on;
    if (!on) UpdatePerspective(60.0, ZoomNear, ZoomFar);
}

void Camera::SetRatioZoom(bool on) { m_Lens.ZoomsByRatio = on; }

void Camera::ZoomMagnify(double amount, const GPointDouble& point) {
    if (!IsPerspective()) {
        ZoomOrtho(amount, point);
    } else if (m_Lens.ZoomsByFieldOfView) {
        // The amount is in degrees here: 5 takes 60 to 55. A step that would leave the range
        // between 0 and 180 keeps the present angle.
        const double wanted = GetFieldOfView() - amount;
        UpdatePerspective(wanted > 0.0 && wanted < 180.0 ? wanted : GetFieldOfView(), ZoomNear, ZoomFar);
    } else {
        MoveTowards(amount, point);
    }
}

void Camera::ZoomOrtho(double amount, const GPointDouble& point) {
    // An amount of 1 gives 1.2, and from 20 on the step stays at 5.
    const double step = std::min(5.0, 1.0 + 0.2 * std::abs(amount));
    const double factor = amount > 0.0 ? step : 1.0 / step;
    ZoomFactorSet(m_Lens.HalfSize, factor);
    // At a factor of 1.2 the eye moves sideways by a sixth of the way to the point. The point's
    // distance from the screen's centre shrinks to 5/6, as the half size does, so its pixel stays.
    const GVector3 shift = (point - m_View.Position) * (1.0 - 1.0 / factor), left = GetLeft();
    SetPosition(m_View.Position + Dot(shift, m_View.Up) * m_View.Up + Dot(shift, left) * left, true);
}

void Camera::MoveTowards(double amount, const GPointDouble& point) {
    GVector3 towards = point - m_View.Position;
    const double distance = towards.Normalize();
    if (!m_Lens.ZoomsByRatio) {
        SetPosition(m_View.Position + towards * (amount * (m_Lens.Far - m_Lens.Near) * 0.0002), true);
        return;
    }
    m_View.IsMatrixValid = false;
    // For near 0.01 and far 1000 this is 0.05. From there on zooming in does nothing, while
    // backing off still works.
    const double closest = 5.0 * std::min(m_Lens.Far / 10000.0, m_Lens.Near);
    if (distance <= closest && amount >= 0.0) return;
    const double step = 1.0 + 0.05 * std::abs(amount);
    // An amount of 1 shortens a distance of 105 to 100, and -1 lengthens 100 to 105.
    const double wanted = std::max(closest, amount > 0.0 ? distance / step : distance * step);
    // A target at the point stays there while the eye nears it; any other target moves along with
    // the eye. Both keep the direction, and so the point under the cursor.
    const bool isTarget = (point - m_View.Target).equals({});
    SetPosition(point - towards * wanted, !isTarget);
}

// ---- Turning

// By value, since centre and axis may be members.
void Camera::Turn(GPointDouble centre, GVector3 axis, double angle) {
    Math::Algebra::Matrix3x3 turn;
    if (turn.InitRot(axis, angle, 1) != 0) return;
    m_View.Position = centre + turn * (m_View.Position - centre);
    m_View.Target = centre + turn * (m_View.Target - centre);
    UpdateDirection();
    SetUp(turn * m_View.Up);
}

void Camera::TurnArcball(const GPointDouble& centre, double pan, double tilt, double roll) {
    if (pan == 0.0 && tilt == 0.0 && roll == 0.0) return;
    const GPointDouble around = centre;  // it may be the target, which moves
    Turn(around, GetPanAxis(), pan);
    if (tilt != 0.0) Turn(around, GetLeft(), LimitTilt(-tilt));
    // With a reference plane the caller's roll gives way to the one that levels the view, except
    // when looking along the normal, where no roll is level.
    if (IsUsingReferencePlane() && !GVector3::IsCollinear(m_View.NormedDirection, m_View.ReferenceNormal)) {
        roll = GetLevelAngle();
    }
    if (std::abs(roll) > 1e-10) Turn(around, m_View.Direction, roll);
    m_View.IsMatrixValid = false;
}

void Camera::TurnEye(double pan, double tilt, double roll) {
    // Pan and tilt have the opposite signs of those in TurnArcball, where the eye goes round the
    // centre instead of turning on the spot.
    Turn(m_View.Position, GetPanAxis(), -pan);
    if (tilt != 0.0) Turn(m_View.Position, IsUsingReferencePlane() ? GetLevelTiltAxis() : GetLeft(), LimitTilt(tilt));
    if (IsUsingReferencePlane()) roll = GetLevelAngle();
    if (std::abs(roll) > 0.0) Turn(m_View.Position, m_View.Direction, roll);
    m_View.IsMatrixValid = false;
}

// ---- The reference plane

Camera::GVector3 Camera::GetPanAxis() const { return IsUsingReferencePlane() ? m_View.ReferenceNormal : m_View.Up; }

Camera::GVector3 Camera::GetLevelTiltAxis() const {
    GVector3 axis;
    // The product of normal and direction lies in the plane, so it is level even while the camera
    // is rolled. Along the normal it vanishes, and the left vector serves instead.
    const bool isAlongNormal = axis.VectProdParal(m_View.ReferenceNormal, m_View.NormedDirection) != 0;
    return isAlongNormal ? GetLeft() : axis;
}

// Of a tilt downwards, as much as leaves the view no steeper than allowed.
double Camera::LimitTilt(double angle) const {
    if (!IsUsingReferencePlane()) return angle;
    const double cosine = Dot(m_View.NormedDirection, m_View.ReferenceNormal.Normalized());
    // This is 0 for a level view and 90 for one straight against the normal. At 80, a tilt of 20
    // is cut to 9; at 90, even a tilt of 0 becomes -1.
    const double downwards = Math::Trigo::ACos(cosine) / Degree - 90.0;
    return std::clamp(angle, -SteepestView - downwards, SteepestView - downwards);
}

// The roll that brings the left vector into the reference plane.
double Camera::GetLevelAngle() const {
    // The product is the sine of the left vector's rise above the plane: in a level view 0.5 means
    // 30 degrees, and the answer is -30.
    return -std::asin(Dot(m_View.ReferenceNormal.Normalized(), GetLeft())) / Degree;
}

void Camera::SetReferencePlane() {
    m_View.ReferenceNormal = FixedReferenceNormal.value_or(m_View.Up);
    if (IsUsingReferencePlane()) PrepareForReferencePlane();
}

void Camera::UseReferencePlane(const GVector3& normal) {
    m_View.ReferenceNormal = FixedReferenceNormal.value_or(normal);
    UseReferencePlane(true);
}

void Camera::UseReferencePlane(bool on) {
    m_View.UsesReferencePlane = on;
    if (on) PrepareForReferencePlane();
}

void Camera::PrepareForReferencePlane() {
    if (Cross(m_View.ReferenceNormal, m_View.NormedDirection).Length() > s_AbsoluteAccuracy) {
        SetUp(m_View.ReferenceNormal);
    }
    // LimitTilt changes 0 only for a view that is too steep: straight against the normal it gives
    // -1, which leaves 89 degrees.
    Turn(m_View.Position, GetLevelTiltAxis(), LimitTilt(0.0));
    m_View.IsMatrixValid = false;
}

}  // namespace kyl::Graphics
