// Most rotations are built as L^T * Rz * L: L is a frame with its third axis along the axis of rotation.
// Frames are orthonormal, so their inverse is their transpose.
#include "kyl/math/Matrix3x3.h"

#include <numbers>

#include "kyl/math/Scalars_internal.h"
#include "kyl/math/solver/DenseMath.h"
#include "kyl/math/solver/Svd.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::Math::Algebra {

using std::numbers::pi;
using Utility::s_AbsoluteAccuracy;
using Utility::ZERO_DBLE;

namespace {

constexpr double Grad = pi / 200.0;

// Radians in an AngleUnit; 0 for an unknown one.
double RadiansPerUnit(int unit) {
    using Unit = Matrix3x3::AngleUnit;
    return unit == Unit::Radians ? 1.0 : unit == Unit::Degrees ? Degree : unit == Unit::Grads ? Grad : 0.0;
}

Matrix3x3 AboutX(double angle) {
    Matrix3x3 m;
    m.InitRotOx(angle);
    return m;
}
Matrix3x3 AboutY(double angle) {
    Matrix3x3 m;
    m.InitRotOy(angle);
    return m;
}
Matrix3x3 AboutZ(double angle) {
    Matrix3x3 m;
    m.InitRotOz(angle);
    return m;
}

Matrix3x3 FromColumns(const GVector3& x, const GVector3& y, const GVector3& z) {
    return {x.x, y.x, z.x, x.y, y.y, z.y, x.z, y.z, z.z};
}

}  // namespace

void Matrix3x3::InitRotOx(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    InitVal(1, 0, 0, 0, c, -s, 0, s, c);
}
void Matrix3x3::InitRotOy(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    InitVal(c, 0, s, 0, 1, 0, -s, 0, c);
}
void Matrix3x3::InitRotOz(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    InitVal(c, -s, 0, s, c, 0, 0, 0, 1);
}

int Matrix3x3::InitRotOz(const GVector3& v) {
    InitIdentity();
    const double length = std::sqrt(v.x * v.x + v.y * v.y);
    if (length < ZERO_DBLE) return 1;
    const double c = v.x / length, s = v.y / length;
    InitVal(c, s, 0, -s, c, 0, 0, 0, 1);
    return 0;
}

int Matrix3x3::InitRotOz(const GVector3& a, const GVector3& b) {
    InitIdentity();
    Matrix3x3 fromA, fromB;
    if (fromA.InitRotOz(a) || fromB.InitRotOz(b)) return 1;
    *this = fromA.Transpose() * fromB;
    return 0;
}

int Matrix3x3::InitLandmarkZ(const GVector3& z) {
    GVector3 axisZ = z;
    if (axisZ.Normalize() < ZERO_DBLE) {
        InitIdentity();
        return 1;
    }
    const bool steep = std::abs(axisZ.x) < 1.0 / 64.0 && std::abs(axisZ.y) < 1.0 / 64.0;
    const GVector3 axisX = Cross(steep ? GVector3::YDir : GVector3::ZDir, axisZ).Normalized();
    SetRow(0, axisX);
    SetRow(1, Cross(axisZ, axisX));
    SetRow(2, axisZ);
    return 0;
}

void Matrix3x3::InitFromVect(const GVector3& a, int axisA, const GVector3& b, int axisB) {
    if (axisA == axisB || axisA < 0 || axisA > 2 || axisB < 0 || axisB > 2) return;
    GVector3 first = a.Normalized();
    if (first.equals({})) first[axisA] = 1.0;

    // Of parallel vectors the cross product is null but for rounding: then it isn't a direction.
    const bool inOrder = axisB == (axisA + 1) % 3;
    GVector3 third = inOrder ? Cross(first, b) : Cross(b, first);
    if (third.MaxAbs() <= 1e-15 * b.MaxAbs() || third.Length() < ZERO_DBLE) {
        Matrix3x3 frame;
        frame.InitLandmarkZ(first);
        for (int i = 0; i < 3; ++i) SetRow((axisA + 1 + i) % 3, frame.Row(i));
        return;
    }
    third = PartAcross(third.Normalized(), first).Normalized();
    SetRow(axisA, first);
    SetRow(axisB, inOrder ? Cross(third, first) : Cross(first, third));
    SetRow(3 - axisA - axisB, third);
}

int Matrix3x3::InitRot(const GVector3& axis, double angle, int unit) {
    Matrix3x3 frame;
    if (angle == 0.0 || frame.InitLandmarkZ(axis)) {
        InitIdentity();
        return 1;
    }
    *this = frame.Transpose() * AboutZ(unit == AngleUnit::Radians ? angle : angle * Degree) * frame;
    return 0;
}

int Matrix3x3::InitRot(const GVector3& u, const GVector3& w) {
    InitIdentity();
    GVector3 axis;
    if (axis.VectProdParal(u, w)) {
        if (u.SquareLength() < ZERO_DBLE || w.SquareLength() < ZERO_DBLE) return 1;
        if (Dot(u, w) >= 0.0) return 0;
        axis = Cross(u, GVector3::YDir);
        if (axis.SquareLength() < ZERO_DBLE) axis = Cross(u, GVector3::XDir);
        return InitRot(axis, 180.0, AngleUnit::Degrees);
    }
    // Between nearly opposite vectors the cross product is short and imprecise: keep what is truly across.
    Matrix3x3 frame, turn;
    if (frame.InitLandmarkZ(PartAcross(axis, u.Normalized()))) return 1;
    if (turn.InitRotOz(frame * u, frame * w)) return 1;
    *this = frame.Transpose() * turn * frame;
    return 0;
}

int Matrix3x3::InitRot(const GVector3& u1, const GVector3& u2, const GVector3& w1, const GVector3& w2) {
    Matrix3x3 first, frame, turn;
    if (first.InitRot(u1, w1) || frame.InitLandmarkZ(u1)) {
        InitIdentity();
        return 1;
    }
    turn.InitRotOz(frame * u2, frame * (first * w2));  // the identity when there is nothing to turn
    *this = frame.Transpose() * turn * frame * first;
    return 0;
}

int Matrix3x3::InitRot(double a1, double a2, double a3, short unit, short order) {
    InitIdentity();
    const double scale = RadiansPerUnit(unit);
    if (scale == 0.0 || order < AngleOrder::XYZ || order > AngleOrder::ZXY) return 1;
    const Matrix3x3 x = AboutX(a1 * scale), y = AboutY(a2 * scale), z = AboutZ(a3 * scale);
    *this = (order == AngleOrder::XYZ ? x * y * z : order == AngleOrder::YXZ ? y * x * z : z * x * y).Transpose();
    return 0;
}

int Matrix3x3::InitQuaternion(const double* q) {
    const double quaternion[4] = {q[0], q[1], q[2], q[3]};
    Utility::DenseMath::QuaternionToMatrix3x3(quaternion, m);
    return 0;
}

int Matrix3x3::GetQuaternion(double* q) const {
    double quaternion[4];
    Utility::DenseMath::Matrix3x3ToQuaternion(m, quaternion);
    std::copy_n(quaternion, 4, q);
    return 0;
}

Matrix3x3 Matrix3x3::Inverse() const {
    const double determinant = Determinant();
    if (determinant == 0.0) return Matrix3x3(nullptr);
    const GVector3 r0 = Row(0), r1 = Row(1), r2 = Row(2);
    return FromColumns(Cross(r1, r2) / determinant, Cross(r2, r0) / determinant, Cross(r0, r1) / determinant);
}

// In each of the three orders one angle, the middle one, is read from its sine. Of the two others, a is read from
// elements that hold its sine and cosine times the cosine of the middle one. Near a quarter turn these are mostly
// rounding, and both others turn about nearly the same axis, so that only their sum is sure. So b is read from a row of
// the matrix with a turned back: it makes up for what a has wrong. At the quarter turn a gets the whole, and b stays 0.
namespace {

struct SineCosine {
    double sine, cosine;
    double Angle() const { return std::atan2(sine, cosine); }
    double SquareLength() const { return sine * sine + cosine * cosine; }
};

// What a row with a turned back has for b is upright * cos(a) + across * sin(a).
struct RowForB {
    SineCosine upright, across;
    double AngleAfter(double a) const {
        const double c = std::cos(a), s = std::sin(a);
        return SineCosine{c * upright.sine + s * across.sine, c * upright.cosine + s * across.cosine}.Angle();
    }
};

constexpr double Rounding = 1e-13;  // of a squared cosine: the middle axis is turned by a right angle
// As in IsOrthonormal: rotations from files have few digits. False for a NaN.
bool IsOne(double x) { return std::abs(x - 1.0) <= s_AbsoluteAccuracy; }

int AnglesFrom(double sineOfMiddle, double squareOfItsCosine, SineCosine fromA, const RowForB& rowForB,
               SineCosine wholeTurn, double& middle, double& a, double& b) {
    if (!IsOne(sineOfMiddle * sineOfMiddle + squareOfItsCosine)) return 1;
    if (squareOfItsCosine < Rounding) {
        if (!IsOne(wholeTurn.SquareLength())) return 1;
        middle = std::copysign(pi / 2.0, sineOfMiddle);
        a = wholeTurn.Angle();
        return 0;
    }
    middle = std::atan2(sineOfMiddle, std::sqrt(squareOfItsCosine));
    a = fromA.Angle();
    b = rowForB.AngleAfter(a);

    // A second set of angles gives the same rotation. The one that turns less in total is wanted.
    const auto towardsZero = [](double angle) { return angle > 0.0 ? angle - pi : angle + pi; };
    const double middle2 = middle < 0.0 ? -pi - middle : pi - middle, a2 = towardsZero(a), b2 = towardsZero(b);
    if (std::abs(middle2) + std::abs(a2) + std::abs(b2) <= std::abs(middle) + std::abs(a) + std::abs(b)) {
        middle = middle2, a = a2, b = b2;
    }
    return 0;
}

}  // namespace

int Matrix3x3::AngleGet(short order, double& a1, double& a2, double& a3, double* scales) const {
    a1 = a2 = a3 = 0.0;
    const GVector3 lengths = GetScaleXYZ();
    if (scales) scales[0] = lengths.x, scales[1] = lengths.y, scales[2] = lengths.z;
    if (order < AngleOrder::XYZ || order > AngleOrder::ZXY) return AngleResult::UnknownOrder;
    if (!(lengths.x > 0.0 && lengths.y > 0.0 && lengths.z > 0.0)) return AngleResult::Degenerate;

    const Matrix3x3 unit = FromColumns(Column(0) / lengths.x, Column(1) / lengths.y, Column(2) / lengths.z);
    const auto& r = unit.m;
    const SineCosine x{-r[2][1], r[2][2]}, y{r[2][0], r[2][2]}, z{-r[1][0], r[1][1]};
    const auto squareLength = [&](int i, int j, int k, int l) { return r[i][j] * r[i][j] + r[k][l] * r[k][l]; };
    switch (order) {
        case AngleOrder::XYZ: {
            const RowForB forZ{{r[0][1], r[1][1]}, {r[0][2], r[1][2]}};
            const SineCosine whole{r[2][0] < 0.0 ? -r[0][1] : r[0][1], r[1][1]};
            return AnglesFrom(r[2][0], squareLength(0, 0, 1, 0), x, forZ, whole, a2, a1, a3);
        }
        case AngleOrder::YXZ: {
            const RowForB forZ{{-r[1][0], r[0][0]}, {r[1][2], -r[0][2]}};
            return AnglesFrom(-r[2][1], squareLength(0, 1, 1, 1), y, forZ, {-r[0][2], r[0][0]}, a1, a2, a3);
        }
        default: {
            const RowForB forY{{r[2][0], r[0][0]}, {r[2][1], r[0][1]}};
            return AnglesFrom(r[1][2], squareLength(1, 0, 1, 1), z, forY, {r[0][1], r[0][0]}, a1, a3, a2);
        }
    }
}

int Matrix3x3::GetEuler(double& a1, double& a2, double& a3, double* scales) const {
    return AngleGet(AngleOrder::XYZ, a1, a2, a3, scales);
}

int Matrix3x3::AnglePhotogrammetric(const short (&orders)[2], const short (&units)[2], double (&angles)[2][3]) {
    // The order ZXY sees space with y and z exchanged by a quarter turn.
    Matrix3x3 rotation;
    if (rotation.InitRot(angles[0][0], angles[0][1], angles[0][2], units[0], orders[0])) return 1;
    if (orders[0] == AngleOrder::ZXY) rotation = AboutX(-pi / 2.0) * rotation;
    if (orders[1] == AngleOrder::ZXY) rotation = AboutX(pi / 2.0) * rotation;
    if (rotation.AngleGet(orders[1], angles[1][0], angles[1][1], angles[1][2])) return 1;

    const double unit = RadiansPerUnit(units[1]);
    if (unit == 0.0) return 1;
    for (double& angle : angles[1]) angle /= unit;
    return 0;
}

void Matrix3x3::ToAxisAngle(GVector3& axis, double& angle) const {
    const GVector3 twist(m[2][1] - m[1][2], m[0][2] - m[2][0], m[1][0] - m[0][1]);  // 2 sin(angle) times the axis
    // The cosine alone, from the trace, would lose angles below 1e-8: centimetres, where maps have their coordinates.
    angle = std::atan2(twist.Length(), m[0][0] + m[1][1] + m[2][2] - 1.0);
    if (angle == 0.0) {
        axis = GVector3::XDir;
        return;
    }
    if (angle < pi - s_AbsoluteAccuracy) {
        axis = twist.Normalized();
        return;
    }
    // A half turn has no twist: its axis shows in the symmetric part, 2 * axis * transposed axis - 1.
    const int i = m[0][0] >= m[1][1] && m[0][0] >= m[2][2] ? 0 : m[1][1] >= m[2][2] ? 1 : 2;
    const int j = (i + 1) % 3, k = (i + 2) % 3;
    axis[i] = std::sqrt(m[i][i] - m[j][j] - m[k][k] + 1.0) / 2.0;
    axis[j] = (m[i][j] + m[j][i]) / (4.0 * axis[i]);
    axis[k] = (m[i][k] + m[k][i]) / (4.0 * axis[i]);
    // Just short of a half turn the sign of the axis still matters.
    if (Dot(axis, twist) < -1e-12) axis = -axis;
}

GVector3 Matrix3x3::GetScaleXYZ() const { return {Column(0).Length(), Column(1).Length(), Column(2).Length()}; }

void Matrix3x3::ComputeGramSchmidtOrtho(Matrix3x3& out) const {
    const GVector3 x = Column(0) / Column(0).Length();
    const GVector3 acrossX = PartAcross(Column(1), x), y = acrossX / acrossX.Length();
    const GVector3 acrossBoth = PartAcross(PartAcross(Column(2), x), y);
    out = FromColumns(x, y, acrossBoth / acrossBoth.Length());
}

void Matrix3x3::ComputeSVD(Matrix3x3& u, Matrix3x3& s, Matrix3x3& w) const {
    Matrix3x3 left, right;
    double values[3] = {}, work[3];
    Utility::SvdDecompose(&m[0][0], 3, 3, &left.m[0][0], values, &right.m[0][0], work);

    const GVector3 r0 = right.Column(0).Normalized(), r1 = right.Column(1).Normalized();
    GVector3 r2 = right.Column(2).Normalized();
    if (Dot(Cross(r0, r1), r2) < 0.0) {
        r2 = -r2;
        values[2] = -values[2];
    }
    u = left;
    s.InitVal(values[0], 0, 0, 0, values[1], 0, 0, 0, values[2]);
    w.SetRow(0, r0), w.SetRow(1, r1), w.SetRow(2, r2);
}

std::pair<Matrix3x3, Matrix3x3> Matrix3x3::DecomposeTransform() const {
    const GVector3 s = GetScaleXYZ();
    const Matrix3x3 rotation = FromColumns(Column(0) / s.x, Column(1) / s.y, Column(2) / s.z);
    const Matrix3x3 scale(s.x, 0, 0, 0, s.y, 0, 0, 0, s.z);
    if (scale.IsDiagonalAndPositive() && rotation.IsOrthonormal(false)) return {rotation, scale};
    return {Matrix3x3(nullptr), Matrix3x3(nullptr)};
}

void Matrix3x3::Interpolate(double t, const Matrix3x3& a, const Matrix3x3& b) {
    if (t <= 0.0) {
        *this = a;
    } else if (t >= 1.0) {
        *this = b;
    } else {
        GVector3 axis;
        double angle = 0.0;
        b.TimesTranspose(a).ToAxisAngle(axis, angle);
        Matrix3x3 part;
        part.InitRot(axis, t * angle, AngleUnit::Radians);
        *this = part * a;
    }
}

int Matrix3x3::Solve3Equations(const Matrix3x3& a, const GVector3& rhs, GVector3& x) {
    const double determinant = a.Determinant();
    if (std::abs(determinant) < ZERO_DBLE) return 1;
    GVector3 solution;
    for (int i = 0; i < 3; ++i) {
        Matrix3x3 replaced = a;
        replaced.SetColumn(i, rhs);
        solution[i] = replaced.Determinant() / determinant;
    }
    x = solution;
    return 0;
}

bool Matrix3x3::IsNull() const { return *this == Matrix3x3(nullptr); }

bool Matrix3x3::IsOrthonormal(bool checkDeterminant) const {
    if (IsNull()) return false;  // whatever the accuracy
    const auto isNear = [](double x, double wanted) { return std::abs(x - wanted) < s_AbsoluteAccuracy; };
    for (int i = 0; i < 3; ++i) {
        if (!isNear(Row(i).SquareLength(), 1.0) || !isNear(Dot(Row(i), Row((i + 1) % 3)), 0.0)) return false;
    }
    return !checkDeterminant || isNear(Determinant(), 1.0);
}

bool Matrix3x3::IsDiagonalAndPositive() const {
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) {
            if (i == j ? !(m[i][j] > 0.0) : m[i][j] > 0.0) return false;
        }
    }
    return true;
}

}  // namespace kyl::Math::Algebra
