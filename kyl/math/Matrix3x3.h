// A 3x3 matrix: the rotations, scalings and linear maps of the library.
//
// M * p is the image of a point or vector, A * B applies B first. A rotation built from a frame has the frame's
// axes as its rows: it takes world coordinates into the frame, and its transpose takes them back.
// Operations that return an int give 0, or 1 when they fail.
#pragma once

#include <functional>
#include <utility>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Algebra {

class Quaternion;

struct Matrix3x3 {
    double m[3][3] = {{1.0, 0.0, 0.0}, {0.0, 1.0, 0.0}, {0.0, 0.0, 1.0}};

    constexpr Matrix3x3() = default;               // the identity
    explicit constexpr Matrix3x3(void**) : m{} {}  // the null matrix
    constexpr Matrix3x3(double m00, double m01, double m02, double m10, double m11, double m12, double m20, double m21,
                        double m22)
        : m{{m00, m01, m02}, {m10, m11, m12}, {m20, m21, m22}} {}

    constexpr GVector3 Row(int i) const { return {m[i][0], m[i][1], m[i][2]}; }
    constexpr GVector3 Column(int j) const { return {m[0][j], m[1][j], m[2][j]}; }
    constexpr void SetRow(int i, const GVector3& v) { m[i][0] = v.x, m[i][1] = v.y, m[i][2] = v.z; }
    constexpr void SetColumn(int j, const GVector3& v) { m[0][j] = v.x, m[1][j] = v.y, m[2][j] = v.z; }

    constexpr void InitNull() { *this = Matrix3x3(nullptr); }
    constexpr void InitIdentity() { *this = Matrix3x3(); }
    constexpr void InitVal(double m00, double m01, double m02, double m10, double m11, double m12, double m20,
                           double m21, double m22) {
        *this = Matrix3x3(m00, m01, m02, m10, m11, m12, m20, m21, m22);
    }

    // Rotations about an axis of space, in radians, anticlockwise when looking down the axis.
    void InitRotOx(double angle);
    void InitRotOy(double angle);
    void InitRotOz(double angle);
    // About z: turns the xy direction of v onto +x, or that of b onto that of a.
    int InitRotOz(const GVector3& v);
    int InitRotOz(const GPointDouble& p) { return InitRotOz(GVector3(p)); }
    int InitRotOz(const GVector3& a, const GVector3& b);
    int InitRotOz(const GPointDouble& a, const GPointDouble& b) { return InitRotOz(GVector3(a), GVector3(b)); }

    int InitLandmarkZ(const GVector3& z);  // a frame whose third axis is z
    // A frame with axis axisA along a and axis axisB towards b; 0, 1, 2 stand for x, y, z.
    // A null a stands for that axis itself; for a b parallel to a, any frame along a. With equal axes nothing happens.
    void InitFromVect(const GVector3& a, int axisA, const GVector3& b, int axisB);

    // unit 0: radians, else degrees. An angle of 0 gives the identity, and 1 like a null axis.
    int InitRot(const GVector3& axis, double angle, int unit);
    int InitRot(const GVector3& u, const GVector3& w);  // turns w onto u
    int InitRot(const GPointDouble& u, const GPointDouble& w) { return InitRot(GVector3(u), GVector3(w)); }
    // Turns the frame (w1, w2) onto the frame (u1, u2).
    int InitRot(const GVector3& u1, const GVector3& u2, const GVector3& w1, const GVector3& w2);
    int InitRot(const GPointDouble& u1, const GPointDouble& u2, const GPointDouble& w1, const GPointDouble& w2) {
        return InitRot(GVector3(u1), GVector3(u2), GVector3(w1), GVector3(w2));
    }
    struct AngleUnit {
        enum : short { Radians = 0, Degrees = 1, Grads = 2 };
    };
    struct AngleOrder {  // XYZ is (Rx Ry Rz) transposed
        enum : short { XYZ = 0, YXZ = 1, ZXY = 2 };
    };
    // From three angles.
    int InitRot(double a1, double a2, double a3, short unit, short order);
    int InitQuaternion(const double* q);  // w, x, y, z; the rotation, times the length of q
    int InitQuaternion(const Quaternion& q);

    constexpr Matrix3x3 Transpose() const {
        return {m[0][0], m[1][0], m[2][0], m[0][1], m[1][1], m[2][1], m[0][2], m[1][2], m[2][2]};
    }
    constexpr double Determinant() const { return Dot(Row(0), Cross(Row(1), Row(2))); }
    Matrix3x3 Inverse() const;  // all zero when the determinant is 0
    constexpr Matrix3x3 TimesTranspose(const Matrix3x3& b) const;

    struct AngleResult {
        enum : int { Found = 0, Degenerate = 1, UnknownOrder = 2 };
    };
    // The angles that rebuild the matrix with InitRot, in radians; its columns may have any length, which "scales"
    // receives.
    int GetEuler(double& a1, double& a2, double& a3, double* scales = nullptr) const;  // in the order XYZ
    int AngleGet(short order, double& a1, double& a2, double& a3, double* scales = nullptr) const;
    // Converts angles[0], of orders[0] and units[0], to angles[1].
    static int AnglePhotogrammetric(const short (&orders)[2], const short (&units)[2], double (&angles)[2][3]);
    int GetQuaternion(double* q) const;                     // w, x, y, z
    void ToAxisAngle(GVector3& axis, double& angle) const;  // from 0 to pi
    GVector3 GetScaleXYZ() const;                           // the lengths of the columns

    // The columns made orthonormal, from the first on. Dependent columns give infinities or NaN.
    void ComputeGramSchmidtOrtho(Matrix3x3& out) const;
    // this = u * s * w, with a rotation w and a diagonal s of falling magnitudes; the last one may be negative. A
    // singular matrix has null columns in u.
    void ComputeSVD(Matrix3x3& u, Matrix3x3& s, Matrix3x3& w) const;
    // Rotation (or mirror) and scale: this = first * second. Both null when the matrix isn't such a product.
    std::pair<Matrix3x3, Matrix3x3> DecomposeTransform() const;
    void Interpolate(double t, const Matrix3x3& a, const Matrix3x3& b);  // the rotation a part t of the way from a to b

    // a * x = rhs. A singular matrix leaves x alone.
    static int Solve3Equations(const Matrix3x3& a, const GVector3& rhs, GVector3& x);

    bool IsNull() const;
    bool IsOrthonormal(bool checkDeterminant) const;
    bool IsRotationTransform() const { return IsOrthonormal(false); }
    bool IsScaleTransform() const { return IsDiagonalAndPositive(); }
    bool IsDiagonalAndPositive() const;  // a negative element beside the diagonal passes

    constexpr Matrix3x3& operator*=(const Matrix3x3& b);
    friend constexpr bool operator==(const Matrix3x3& a, const Matrix3x3& b) {  // exact
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j) {
                if (!(a.m[i][j] == b.m[i][j])) return false;
            }
        }
        return true;
    }
};

constexpr GVector3 operator*(const Matrix3x3& a, const GVector3& v) {
    return {a.m[0][0] * v.x + a.m[0][1] * v.y + a.m[0][2] * v.z, a.m[1][0] * v.x + a.m[1][1] * v.y + a.m[1][2] * v.z,
            a.m[2][0] * v.x + a.m[2][1] * v.y + a.m[2][2] * v.z};
}
constexpr GPointDouble operator*(const Matrix3x3& a, const GPointDouble& p) { return GPointDouble(a * GVector3(p)); }
constexpr Matrix3x3 operator*(const Matrix3x3& a, const Matrix3x3& b) {
    Matrix3x3 product(nullptr);
    for (int j = 0; j < 3; ++j) product.SetColumn(j, a * b.Column(j));
    return product;
}
constexpr Matrix3x3 Matrix3x3::TimesTranspose(const Matrix3x3& b) const { return *this * b.Transpose(); }
constexpr Matrix3x3& Matrix3x3::operator*=(const Matrix3x3& b) { return *this = *this * b; }

inline GPointDouble& GPointDouble::operator*=(const Matrix3x3& matrix) { return *this = matrix * *this; }

}  // namespace kyl::Math::Algebra

// Exact, element by element, row by row.
template <>
struct std::less<kyl::Math::Algebra::Matrix3x3> {
    constexpr bool operator()(const kyl::Math::Algebra::Matrix3x3& a, const kyl::Math::Algebra::Matrix3x3& b) const {
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j) {
                if (a.m[i][j] != b.m[i][j]) return a.m[i][j] < b.m[i][j];
            }
        }
        return false;
    }
};
