// An affine transform: the rigid motions, mirrors and scalings applied to clouds, meshes and features.
//
// A point p goes to M * p = R * p + t, a vector v to R * v; R is the matrix itself taken as a Matrix3x3.
// Constructions about a centre keep that centre in place. Operations that return an int give 0, or 1 when they fail.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Math::Algebra {

struct Matrix3x4 : Matrix3x3 {
    GVector3 t;

    constexpr Matrix3x4() = default;  // the identity
    explicit constexpr Matrix3x4(const Matrix3x3& linear, const GVector3& translation = {})
        : Matrix3x3(linear), t(translation) {}
    // The rotation about the line from p1 to p2; the identity when the points are equal or the angle is 0.
    Matrix3x4(const GPointDouble& p1, const GPointDouble& p2, double angle, short unit) {
        InitRot(p1, p2, angle, unit);
    }

    constexpr Matrix3x3& Linear() { return *this; }
    constexpr const Matrix3x3& Linear() const { return *this; }

    constexpr void InitIdentity() { *this = Matrix3x4(); }
    // All other constructions inherited from Matrix3x3, InitNull among them, leave the translation alone.

    // unit 0: radians, else degrees.
    int InitRot(const GPointDouble& c, const GVector3& axis, double angle, int unit);
    int InitRot(const GPointDouble& c, const GPointDouble& p, double angle, int unit);  // about the line from c to p
    int InitRot(const GPointDouble& c, const GPointDouble& a, const GPointDouble& b);   // about c, turns b onto a
    void InitRotX(const GPointDouble& c, double angle);
    void InitRotY(const GPointDouble& c, double angle);
    void InitRotZ(const GPointDouble& c, double angle);

    void InitMirrorPnt(const GPointDouble& c);
    void InitMirrorPlane(const GPointDouble& origin, const GVector3& normal);
    void InitMirrorPlane(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3);
    void InitMirrorAxis(const GPointDouble& p1, const GPointDouble& p2);

    void InitScale(const GPointDouble& c, double s);
    void InitScaleXYZ(const GPointDouble& c, double sx, double sy, double sz);
    int InitScaleAxis(const GPointDouble& c, const GVector3& axis, double s);
    int InitScalePlane(const GPointDouble& c, const GVector3& normal, double s);

    // The rigid motion that takes b1 onto a1, the direction b1 b2 onto a1 a2, and the plane of b1 b2 b3 onto that of a.
    int InitAlign(const GPointDouble& a1, const GPointDouble& a2, const GPointDouble& a3, const GPointDouble& b1,
                  const GPointDouble& b2, const GPointDouble& b3);
    int InitAlign(const GPointDouble& a1, const GPointDouble& a2, const GPointDouble& b1, const GPointDouble& b2);

    void Interpolate(double s, const Matrix3x4& a, const Matrix3x4& b);  // a part s of the way from a to b
    using Matrix3x3::GetScaleXYZ;
    void GetScaleXYZ(double& sx, double& sy, double& sz) const;  // the lengths of the linear part's columns
    bool IsNull() const { return Matrix3x3::IsNull() && t.equals({}); }
    Matrix3x4 Inverse() const;  // all zero when the linear part is singular

    constexpr Matrix3x4& operator*=(const Matrix3x4& b);
    friend constexpr bool operator==(const Matrix3x4& a, const Matrix3x4& b) {  // exact
        return a.Linear() == b.Linear() && a.t.equals(b.t);
    }
};
static_assert(sizeof(Matrix3x4) == 96);

constexpr GPointDouble operator*(const Matrix3x4& a, const GPointDouble& p) { return a.Linear() * p + a.t; }
constexpr GVector3 operator*(const Matrix3x4& a, const GVector3& v) { return a.Linear() * v; }
constexpr Matrix3x4 operator*(const Matrix3x4& a, const Matrix3x4& b) {
    return Matrix3x4(a.Linear() * b.Linear(), a.Linear() * b.t + a.t);
}
constexpr Matrix3x4 operator*(const Matrix3x4& a, const Matrix3x3& b) { return Matrix3x4(a.Linear() * b, a.t); }
constexpr Matrix3x4 operator*(const Matrix3x3& a, const Matrix3x4& b) { return Matrix3x4(a * b.Linear(), a * b.t); }
constexpr Matrix3x4& Matrix3x4::operator*=(const Matrix3x4& b) { return *this = *this * b; }

inline GPointDouble& GPointDouble::operator*=(const Matrix3x4& matrix) { return *this = matrix * *this; }

}  // namespace kyl::Math::Algebra

// Exact: the linear part row by row, then the translation.
template <>
struct std::less<kyl::Math::Algebra::Matrix3x4> {
    constexpr bool operator()(const kyl::Math::Algebra::Matrix3x4& a, const kyl::Math::Algebra::Matrix3x4& b) const {
        if (!(a.Linear() == b.Linear())) return std::less<kyl::Math::Algebra::Matrix3x3>()(a, b);
        return std::less<kyl::Math::Algebra::GVector3>()(a.t, b.t);
    }
};
