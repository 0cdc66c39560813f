// Rotations as quaternions: for trajectories, camera poses and registrations.
//
// a * b applies b first. No operation normalises: a rotation is a quaternion of length 1. Angles are given in one of
// three units, or as complex numbers (cosine, sine), which are exact for whole quarter turns.
#pragma once

#include <array>
#include <complex>
#include <cstddef>

#include "kyl/math/Matrix3x3.h"

namespace kyl::Math::Algebra {

enum class QuatIndex { X, Y, Z, W };
enum class ScalarAngleDomain { Radians, HalfTurns, Degrees };
enum class EulerOrder {
    XYZ,
    XZY,
    YXZ,
    YZX,
    ZXY,
    ZYX
};  // the axes of three rotations whose product is taken in this order

class Quaternion {
public:
    constexpr Quaternion() = default;  // the identity
    constexpr Quaternion(double x, double y, double z, double w) : m_Coeffs{x, y, z, w} {}

    constexpr double& operator[](QuatIndex i) { return m_Coeffs[std::size_t(i)]; }
    constexpr double operator[](QuatIndex i) const { return m_Coeffs[std::size_t(i)]; }
    constexpr double x() const { return m_Coeffs[0]; }
    constexpr double y() const { return m_Coeffs[1]; }
    constexpr double z() const { return m_Coeffs[2]; }
    constexpr double w() const { return m_Coeffs[3]; }
    friend constexpr bool operator==(const Quaternion&, const Quaternion&) = default;  // exact

    // With isHalfAngle the rotation is twice the angle. The axis should have length 1: the quaternion's vector part is
    // the axis times a sine.
    static Quaternion FromAngleAxis(double angle, const GVector3& axis, ScalarAngleDomain unit, bool isHalfAngle);
    static Quaternion FromAngleAxis(std::complex<double> angle, const GVector3& axis, bool isHalfAngle);
    // The angles stand in the order x, y, z, whatever the order of the rotations.
    static Quaternion FromEuler(const std::array<double, 3>& angles, EulerOrder order, ScalarAngleDomain unit,
                                bool isHalfAngle);
    static Quaternion FromEuler(const std::array<std::complex<double>, 3>& angles, EulerOrder order, bool isHalfAngle);
    static Quaternion FromMatrix(const Matrix3x3& rotation);
    // Turns a onto b, the short way. The identity when one is null.
    static Quaternion RotationBetweenVectors(const GVector3& a, const GVector3& b);

    constexpr Quaternion operator*(const Quaternion& b) const {
        return {w() * b.x() + x() * b.w() + y() * b.z() - z() * b.y(),
                w() * b.y() - x() * b.z() + y() * b.w() + z() * b.x(),
                w() * b.z() + x() * b.y() - y() * b.x() + z() * b.w(),
                w() * b.w() - x() * b.x() - y() * b.y() - z() * b.z()};
    }
    constexpr Quaternion& operator*=(const Quaternion& b) { return *this = *this * b; }
    constexpr Quaternion Conjugate() const { return {-x(), -y(), -z(), w()}; }
    constexpr double Dot(const Quaternion& b) const { return x() * b.x() + y() * b.y() + z() * b.z() + w() * b.w(); }
    constexpr GVector3 Transform(const GVector3& v) const {
        const GVector3 axis(x(), y(), z()), u = 2.0 * Cross(axis, v);
        return v + w() * u + Cross(axis, u);
    }

    double AngularDistance(const Quaternion& b, ScalarAngleDomain unit) const;  // from 0 to half a turn
    Quaternion Slerp(double t, const Quaternion& b) const;                      // a part t of the way to b
    Quaternion Slerp(double t) const { return Quaternion().Slerp(t, *this); }   // from the identity to this

    Matrix3x3 ToMatrix() const;
    // The angles about x, y and z. The first rotation of the order lies in [0, pi], the others in [-pi, pi].
    std::array<double, 3> ToEuler(EulerOrder order, ScalarAngleDomain unit) const;
    std::array<std::complex<double>, 3> ToEuler(EulerOrder order) const;

private:
    std::array<double, 4> m_Coeffs{0.0, 0.0, 0.0, 1.0};  // x, y, z, w
};

}  // namespace kyl::Math::Algebra
