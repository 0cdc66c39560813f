// Rotations are put together from turns about single axes. Angles may also be given as points of the unit circle or in
// half turns: then quarter turns come out without rounding.
#include "kyl/math/Quaternion.h"

#include <Eigen/Geometry>
#include <numbers>

namespace kyl::Math::Algebra {

using std::numbers::pi;
using Complex = std::complex<double>;

namespace {

// Indexed by the value of EulerOrder, so the rows must keep the order of its enumerators.
constexpr std::array<std::array<int, 3>, 6> AxesOf{{{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}}};
constexpr GVector3 Axis[] = {GVector3::XDir, GVector3::YDir, GVector3::ZDir};

// Eigen's constructor takes w first, while Quaternion takes it last.
Eigen::Quaterniond ToEigen(const Quaternion& q) { return {q.w(), q.x(), q.y(), q.z()}; }
Quaternion FromEigen(const Eigen::Quaterniond& q) { return {q.x(), q.y(), q.z(), q.w()}; }
Eigen::Vector3d ToEigen(const GVector3& v) { return {v.x, v.y, v.z}; }
// The entries lie row by row, but Eigen reads by columns unless told; without RowMajor the
// rotation would come out inverted.
Eigen::Matrix3d ToEigen(const Matrix3x3& m) {
    return Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(&m.m[0][0]);
}

double FromRadians(double angle, ScalarAngleDomain unit) {
    switch (unit) {
        case ScalarAngleDomain::HalfTurns:
            return angle / pi;
        case ScalarAngleDomain::Degrees:
            return angle / pi * 180.0;
        default:
            return angle;
    }
}

// Cosine and sine. In half turns, whole quarter turns are exact.
Complex OnCircle(double angle, ScalarAngleDomain unit) {
    // Splits off the nearest whole quarter turn, so that the cosine and sine are taken only of a
    // rest of at most an eighth of a turn. For 0.5 the rest is 0, its point is (1, 0), and case 1
    // turns that into (0, 1) without rounding.
    if (unit == ScalarAngleDomain::HalfTurns) {
        const double quarters = std::nearbyint(2.0 * angle);
        const Complex rest = std::polar(1.0, (angle - quarters / 2.0) * pi);
        // fmod keeps large angles within the range of int, and & 3 brings negative quarters to 0
        // to 3: -1 becomes 3.
        switch (int(std::fmod(quarters, 4.0)) & 3) {
            case 0:
                return rest;
            case 1:
                return {-rest.imag(), rest.real()};
            case 2:
                return -rest;
            default:
                return {rest.imag(), -rest.real()};
        }
    }
    const double radians = unit == ScalarAngleDomain::Degrees ? angle * (pi / 180.0) : angle;
    return {std::cos(radians), std::sin(radians)};
}

// Takes the cosine and sine of half the rotation angle.
Quaternion AboutAxis(Complex half, const GVector3& axis) {
    const GVector3 v = half.imag() * axis;
    return {v.x, v.y, v.z, half.real()};
}

template <class AboutOneAxis>
Quaternion Product(EulerOrder order, AboutOneAxis about) {
    // The rightmost factor acts first: for XYZ the turn about z comes before those about y and x.
    const auto& axes = AxesOf[std::size_t(order)];
    return about(axes[0]) * about(axes[1]) * about(axes[2]);
}

}  // namespace

Quaternion Quaternion::FromAngleAxis(double angle, const GVector3& axis, ScalarAngleDomain unit, bool isHalfAngle) {
    return AboutAxis(OnCircle(isHalfAngle ? angle : angle / 2.0, unit), axis);
}

Quaternion Quaternion::FromAngleAxis(Complex angle, const GVector3& axis, bool isHalfAngle) {
    // The square root of a point on the unit circle halves its angle. It takes the root with a
    // cosine of at least 0, so three quarter turns, (0, -1), become a quarter turn backwards,
    // which is the same rotation.
    return AboutAxis(isHalfAngle ? angle : std::sqrt(angle), axis);
}

Quaternion Quaternion::FromEuler(const std::array<double, 3>& angles, EulerOrder order, ScalarAngleDomain unit,
                                 bool isHalfAngle) {
    return Product(order, [&](int k) { return FromAngleAxis(angles[k], Axis[k], unit, isHalfAngle); });
}

Quaternion Quaternion::FromEuler(const std::array<Complex, 3>& angles, EulerOrder order, bool isHalfAngle) {
    return Product(order, [&](int k) { return FromAngleAxis(angles[k], Axis[k], isHalfAngle); });
}

Quaternion Quaternion::FromMatrix(const Matrix3x3& rotation) {
    // Eigen expects a pure rotation here; scales or mirrors must be taken out before.
    return FromEigen(Eigen::Quaterniond(ToEigen(rotation)));
}

Quaternion Quaternion::RotationBetweenVectors(const GVector3& a, const GVector3& b) {
    const GVector3 from = a.Normalized(), to = b.Normalized(), sum = from + to;
    if (from.equals({}) || to.equals({})) return {};
    // The cross and dot products with the middle direction are the sine and cosine of half the
    // angle, so no angle is needed: x onto y gives z and w of 0.707. The sum shrinks to nothing as
    // the vectors become opposite, and its direction would be noise.
    if (sum.SquareLength() > 2e-12) {
        const GVector3 halfway = sum.Normalized(), axis = Cross(from, halfway);
        return {axis.x, axis.y, axis.z, Algebra::Dot(from, halfway)};
    }
    // Opposite vectors have no middle: any axis across both will do.
    return FromEigen(Eigen::Quaterniond::FromTwoVectors(ToEigen(from), ToEigen(to)));
}

double Quaternion::AngularDistance(const Quaternion& b, ScalarAngleDomain unit) const {
    // q and -q are the same rotation and have the distance 0.
    return FromRadians(ToEigen(*this).angularDistance(ToEigen(b)), unit);
}

Quaternion Quaternion::Slerp(double t, const Quaternion& b) const {
    // Eigen goes the shorter way, so at t = 1 the result may be -b: the same rotation, but not
    // equal under ==.
    return FromEigen(ToEigen(*this).slerp(t, ToEigen(b)));
}

Matrix3x3 Quaternion::ToMatrix() const {
    const Eigen::Matrix3d r = ToEigen(*this).toRotationMatrix();
    return {r(0, 0), r(0, 1), r(0, 2), r(1, 0), r(1, 1), r(1, 2), r(2, 0), r(2, 1), r(2, 2)};
}

std::array<double, 3> Quaternion::ToEuler(EulerOrder order, ScalarAngleDomain unit) const {
    const auto& axes = AxesOf[std::size_t(order)];
    // Eigen gives the angles in the order of the axes passed; the loop puts them back as x, y, z.
    // For ZXY the first angle goes to result[2].
    const Eigen::Vector3d angles = ToEigen(*this).toRotationMatrix().eulerAngles(axes[0], axes[1], axes[2]);
    std::array<double, 3> result;
    for (int i = 0; i < 3; ++i) result[axes[i]] = FromRadians(angles[i], unit);
    return result;
}

std::array<Complex, 3> Quaternion::ToEuler(EulerOrder order) const {
    // These are points for the full angles, so FromEuler must take them with isHalfAngle false.
    // They come from rounded radians, so quarter turns are not exact here.
    const auto angles = ToEuler(order, ScalarAngleDomain::Radians);
    return {OnCircle(angles[0], ScalarAngleDomain::Radians), OnCircle(angles[1], ScalarAngleDomain::Radians),
            OnCircle(angles[2], ScalarAngleDomain::Radians)};
}

int Matrix3x3::InitQuaternion(const Quaternion& q) {
    // The array overload takes w first, unlike the quaternion's own storage.
    const double wxyz[] = {q.w(), q.x(), q.y(), q.z()};
    return InitQuaternion(wxyz);
}

}  // namespace kyl::Math::Algebra
