// The projections of a camera, its viewport, and the matrices that a view draws with.
#include <algorithm>
#include <limits>

#include "kyl/graphics/Camera.h"

namespace kyl::Graphics {

namespace {

using Row = std::array<double, 4>;

// Writes the matrix column after column, so a transform works on column vectors and the element of
// row 0, column 3 lands in out[12].
void StoreByColumns(const std::array<Row, 4>& rows, double* out) {
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column) out[4 * column + row] = rows[row][column];
}

}  // namespace

// ---- Matrices

void Camera::ComputeFrustum(double left, double right, double bottom, double top, double near, double far,
                            double* out) {
    // The four bounds are taken at distance 1 before the eye, so they are slopes and near doesn't
    // scale them: with right = 2 the edge at distance 5 is at 10. The eye looks along -z. With
    // near 2 and far 10, z = -2 gives (3 - 5) / 2 = -1 and z = -10 gives (15 - 5) / 10 = 1. No two
    // opposite bounds may be equal, as their difference is a divisor.
    const double width = right - left, height = top - bottom, depth = far - near;
    StoreByColumns(
        {Row{2.0 / width, 0.0, (right + left) / width, 0.0}, Row{0.0, 2.0 / height, (top + bottom) / height, 0.0},
         Row{0.0, 0.0, -(far + near) / depth, -2.0 * far * near / depth}, Row{0.0, 0.0, -1.0, 0.0}},
        out);
}

void Camera::ComputeFrustumSymmetric(double right, double top, double near, double far, double* out) {
    ComputeFrustum(-right, right, -top, top, near, far, out);
}

// The angle is in degrees and spans the shorter side of the picture. At 90 degrees the tangent is
// 1: a ratio of 2 gives right = 2 and top = 1, a ratio of 0.5 gives right = 1 and top = 2.
void Camera::ComputePerspective(double fieldOfView, double widthPerHeight, double near, double far, double* out) {
    const double tangent = std::tan(0.5 * fieldOfView * Degree);
    ComputeFrustumSymmetric(tangent * std::max(widthPerHeight, 1.0), tangent / std::min(widthPerHeight, 1.0), near, far,
                            out);
}

void Camera::ComputeOrtho(double left, double right, double bottom, double top, double near, double far, double* out) {
    const double width = right - left, height = top - bottom, depth = far - near;
    StoreByColumns(
        {Row{2.0 / width, 0.0, 0.0, -(right + left) / width}, Row{0.0, 2.0 / height, 0.0, -(top + bottom) / height},
         Row{0.0, 0.0, -2.0 / depth, -(far + near) / depth}, Row{0.0, 0.0, 0.0, 1.0}},
        out);
}

// The volume reaches equally far before and behind the eye, so depth 0 falls on the plane of the
// eye itself.
void Camera::ComputeOrthoSymmetric(double right, double top, double depth, double* out) {
    ComputeOrtho(-right, right, -top, top, -depth, depth, out);
}

void Camera::ComputeLookAt(const GPointDouble& eye, const GVector3& target, const GVector3& up, double* out) {
    // z points from the target back to the eye. Up needn't be perpendicular to the view, since
    // Cross(z, x) below makes the true one, but it mustn't be parallel to it, or the cross product
    // vanishes.
    const GVector3 z = (GVector3(eye) - target).Normalized(), x = Cross(up.Normalized(), z).Normalized();
    const auto along = [&](const GVector3& axis) { return Row{axis.x, axis.y, axis.z, -Dot(axis, GVector3(eye))}; };
    StoreByColumns({along(x), along(Cross(z, x)), along(z), Row{0.0, 0.0, 0.0, 1.0}}, out);
}

const double* Camera::GetProjectionMatrix() {
    UpdateAspectRatio();
    // Both matrices are made at once, which is why SetProjectionMode can switch between them
    // without clearing this flag.
    if (!m_Lens.AreMatricesValid) {
        const auto [right, top] = m_Lens.Reach(m_Lens.HalfSize);
        ComputeOrthoSymmetric(right, top, m_Lens.Depth, m_Lens.Ortho.data());
        const auto [rightTangent, topTangent] = m_Lens.Reach(m_Lens.Tangent);
        ComputeFrustumSymmetric(rightTangent, topTangent, m_Lens.Near, m_Lens.Far, m_Lens.Perspective.data());
        m_Lens.AreMatricesValid = true;
    }
    return GetProjectionMatrixConst();
}

// Gives the matrix as it was last computed. After a change of lens or viewport,
// GetProjectionMatrix has to run first.
const double* Camera::GetProjectionMatrixConst() const {
    return IsPerspective() ? m_Lens.Perspective.data() : m_Lens.Ortho.data();
}

const double* Camera::GetModelViewMatrix(const GVector3& offset) {
    // The offset counts only when the matrix has to be made anew; a valid matrix is returned
    // whatever offset is passed. UpdateModelView forces another one.
    if (!m_View.IsMatrixValid) UpdateModelView(offset);
    return m_View.ModelView.data();
}

void Camera::UpdateModelView(const GVector3& offset) {
    ComputeModelView(m_View.ModelView.data(), offset);
    m_View.IsMatrixValid = true;
}

void Camera::ComputeModelView(double* out, const GVector3& offset) const {
    // The offset is taken off the eye instead of being added to the matrix, so the drawn points
    // are expected relative to that offset.
    GPointDouble eye = m_View.Position - offset;
    // An orthographic eye sees as far backwards as forwards: at the depth of the offset it is amid the scene.
    if (!IsPerspective()) eye -= m_View.NormedDirection * Dot(GVector3(eye), m_View.NormedDirection);
    ComputeLookAt(eye, GVector3(eye + m_View.Direction), m_View.Up, out);
}

// ---- What is seen

void Camera::SetProjectionMode(bool perspective) {
    if (IsProjectionModeLocked) return;
    m_Lens.IsPerspective = perspective;
    // The eye of the model view depends on the mode, see ComputeModelView, so the old matrix can't
    // be kept.
    m_View.IsMatrixValid = false;
}

double Camera::GetFieldOfView() const { return 2.0 * std::atan(m_Lens.Tangent) / Degree; }

// The unnamed bounds have no effect: the volume stays symmetric about the line of sight.
void Camera::UpdateOrtho(double, double right, double, double top, double, double far) {
    const double aspect = m_Lens.Aspect;
    m_Lens.HalfSize = aspect > 1.0 ? std::min(top / aspect, right) : std::min(top, right / aspect);
    m_Lens.Depth = far;
    m_Lens.AreMatricesValid = false;
}

void Camera::UpdatePerspective(double fieldOfView, double near, double far) {
    m_Lens.Tangent = std::tan(0.5 * fieldOfView * Degree);
    m_Lens.Near = near;
    m_Lens.Far = far;
    m_Lens.AreMatricesValid = false;
}

void Camera::SetClipping(const GPointDouble& centre, double radius) {
    // Near and far follow from the sphere around the scene. At distance 100 and radius 10 the eye
    // is outside: near is 0.5 * 90 = 45 and far 20000. At distance 11 it is within 1.2 radii: near
    // falls to radius / 10000 = 0.001 and far is 2000.
    const double distance = (centre - m_View.Position).Length();
    const bool isOutside = distance > 1.2 * radius;
    const double near = std::max(radius / 10000.0, isOutside ? 0.5 * (distance - radius) : 0.0);
    const double far = 200.0 * (isOutside ? distance : radius);
    // Depth is compared too, because UpdateOrtho changes it without touching Far.
    if (near == m_Lens.Near && far == m_Lens.Far && far == m_Lens.Depth) return;
    m_Lens.Near = near;
    m_Lens.Far = m_Lens.Depth = far;
    m_Lens.AreMatricesValid = false;
}

// ---- The viewport

void Camera::SetViewportSize(std::uint16_t width, std::uint16_t height) {
    if (width == m_Lens.Width && height == m_Lens.Height) return;
    m_Lens.Width = width;
    m_Lens.Height = height;
    UpdateAspectRatio();
    m_Lens.AreMatricesValid = false;
}

void Camera::UpdateAspectRatio() {
    // Aspect is height per width, 0.75 for 800 x 600. A width of zero keeps the last ratio, which
    // avoids the division.
    if (m_Lens.Width != 0) m_Lens.Aspect = double(m_Lens.Height) / m_Lens.Width;
}

double Camera::GetScaleWinObj(const GPointDouble* point) const {
    // The result is in pixels per unit of length, counted along the shorter side: 600 pixels over
    // a half size of 500 give 0.6.
    if (!IsPerspective()) {
        if (m_Lens.HalfSize < Math::Utility::ZERO_FLT) return std::numeric_limits<float>::max();
        return 0.5 * std::min(m_Lens.Width, m_Lens.Height) / m_Lens.HalfSize;
    }
    // Between the depth and the distance, so that the scale stays finite beside the eye.
    const GVector3 toPoint = point ? *point - m_View.Position : GVector3();
    // For a point 3 ahead and 4 aside this is (3 + 5) / 2 = 4. Without a point it is 0, and the
    // scale for depth 1 is returned.
    const double depth = 0.5 * (std::abs(Dot(toPoint, m_View.NormedDirection)) + toPoint.Length());
    return depth >= Math::Utility::s_AbsoluteAccuracy ? GetPerspScaleWinObj() / depth : GetPerspScaleWinObj();
}

double Camera::GetPerspScaleWinObj() const { return 0.5 * std::min(m_Lens.Width, m_Lens.Height) / m_Lens.Tangent; }

Camera::GPointDouble Camera::GetScreenCenter() const {
    if (!IsPerspective()) return m_View.Position;
    return m_View.Position + m_View.NormedDirection * (0.5 * (m_Lens.Near + m_Lens.Far));
}

Camera::GPointDouble Camera::GetPointUnderPixel(double x, double y) const {
    // In perspective the half size grows with the distance, so it is taken at the target. The
    // result therefore lies in the plane through the target that faces the camera.
    const double halfSize = IsPerspective() ? m_Lens.Tangent * m_View.Direction.Length() : m_Lens.HalfSize;
    const double pixel = 2.0 * halfSize / std::min(m_Lens.Width, m_Lens.Height);
    // Pixels count from the upper left corner, hence the opposite signs for x and y. The middle of
    // the viewport gives the target.
    return m_View.Target + GetRight() * ((x - 0.5 * m_Lens.Width) * pixel) +
           m_View.Up.Normalized() * ((0.5 * m_Lens.Height - y) * pixel);
}

}  // namespace kyl::Graphics
