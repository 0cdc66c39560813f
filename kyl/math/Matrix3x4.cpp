// Turns, mirrors and scalings about a point. Each is a linear map, with a translation that leaves the point where it
// is.
#include "kyl/math/Matrix3x4.h"

namespace kyl::Math::Algebra {

namespace {

// R applied about the point c.
Matrix3x4 About(const GPointDouble& c, const Matrix3x3& r) { return Matrix3x4(r, c - r * c); }

// A scaling by three factors along the axes of a frame.
Matrix3x3 ScaleAlong(const Matrix3x3& frame, double sx, double sy, double sz) {
    // The frame takes a vector into its own coordinates, the diagonal scales it there and the
    // transpose takes it back; that last step is an inverse only while the frame's rows are
    // orthonormal. With a third row n and the factors 1, 1, -1 the product is v - 2 (v . n) n, a
    // mirror.
    return frame.Transpose() * Matrix3x3(sx, 0, 0, 0, sy, 0, 0, 0, sz) * frame;
}

}  // namespace

int Matrix3x4::InitRot(const GPointDouble& c, const GVector3& axis, double angle, int unit) {
    Matrix3x3 r;
    // On failure r is dropped, so the caller gets a plain identity and not a half-made matrix.
    const int failure = r.InitRot(axis, angle, unit);
    *this = failure ? Matrix3x4() : About(c, r);
    return failure;
}

int Matrix3x4::InitRot(const GPointDouble& c, const GPointDouble& p, double angle, int unit) {
    // Points equal within the tolerance pass a null axis, which makes the rotation fail; their
    // difference would be a direction made of rounding noise.
    return InitRot(c, Utility::EqualR(c, p) ? GVector3() : p - c, angle, unit);
}

int Matrix3x4::InitRot(const GPointDouble& c, const GPointDouble& a, const GPointDouble& b) {
    // With c as first point on both sides, the translation becomes c - r * c, and only the
    // directions to a and b count.
    return InitAlign(c, a, c, b);
}

void Matrix3x4::InitRotX(const GPointDouble& c, double angle) {
    Matrix3x3 r;
    r.InitRotOx(angle);
    *this = About(c, r);
}
void Matrix3x4::InitRotY(const GPointDouble& c, double angle) {
    Matrix3x3 r;
    r.InitRotOy(angle);
    *this = About(c, r);
}
void Matrix3x4::InitRotZ(const GPointDouble& c, double angle) {
    Matrix3x3 r;
    r.InitRotOz(angle);
    *this = About(c, r);
}

// Scaling by -1 sends p to 2c - p: about (1, 2, 3), the point (2, 3, 4) goes to (0, 1, 2).
void Matrix3x4::InitMirrorPnt(const GPointDouble& c) { InitScale(c, -1.0); }

void Matrix3x4::InitMirrorPlane(const GPointDouble& origin, const GVector3& normal) {
    Matrix3x3 frame;
    // Only the third axis matters, since the other two are scaled by 1.
    frame.InitLandmarkZ(normal);
    *this = About(origin, ScaleAlong(frame, 1.0, 1.0, -1.0));
}
void Matrix3x4::InitMirrorPlane(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3) {
    InitMirrorPlane(p1, GVector3(p1, p2, p3, false));
}
void Matrix3x4::InitMirrorAxis(const GPointDouble& p1, const GPointDouble& p2) {
    Matrix3x3 frame;
    // Two sign changes make this a half turn about the line, so unlike the other mirrors it keeps
    // the orientation.
    frame.InitLandmarkZ(p2 - p1);
    *this = About(p1, ScaleAlong(frame, -1.0, -1.0, 1.0));
}

void Matrix3x4::InitScale(const GPointDouble& c, double s) { InitScaleXYZ(c, s, s, s); }
void Matrix3x4::InitScaleXYZ(const GPointDouble& c, double sx, double sy, double sz) {
    *this = About(c, Matrix3x3(sx, 0, 0, 0, sy, 0, 0, 0, sz));
}

int Matrix3x4::InitScaleAxis(const GPointDouble& c, const GVector3& axis, double s) {
    Matrix3x3 frame;
    // A factor of 0 would flatten space and leave no inverse, so it counts as a failure; negative
    // factors pass.
    const int failure = frame.InitLandmarkZ(axis) || s == 0.0;
    *this = failure ? Matrix3x4() : About(c, ScaleAlong(frame, 1.0, 1.0, s));
    return failure;
}
int Matrix3x4::InitScalePlane(const GPointDouble& c, const GVector3& normal, double s) {
    Matrix3x3 frame;
    const int failure = frame.InitLandmarkZ(normal) || s == 0.0;
    *this = failure ? Matrix3x4() : About(c, ScaleAlong(frame, s, s, 1.0));
    return failure;
}

int Matrix3x4::InitAlign(const GPointDouble& a1, const GPointDouble& a2, const GPointDouble& a3, const GPointDouble& b1,
                         const GPointDouble& b2, const GPointDouble& b3) {
    Matrix3x3 r;
    // The targets come first: r turns the directions of b onto those of a. The translation a1 - r
    // * b1 then sends b1 exactly where a1 is, whatever the lengths of the sides.
    const int failure = r.InitRot(a2 - a1, a3 - a1, b2 - b1, b3 - b1);
    *this = failure ? Matrix3x4() : Matrix3x4(r, a1 - r * b1);
    return failure;
}

int Matrix3x4::InitAlign(const GPointDouble& a1, const GPointDouble& a2, const GPointDouble& b1,
                         const GPointDouble& b2) {
    Matrix3x3 r;
    // Two directions leave the spin about the line open; the matrix's own InitRot settles it.
    const int failure = r.InitRot(a2 - a1, b2 - b1);
    *this = failure ? Matrix3x4() : Matrix3x4(r, a1 - r * b1);
    return failure;
}

void Matrix3x4::Interpolate(double s, const Matrix3x4& a, const Matrix3x4& b) {
    // Outside 0 to 1 the nearer end is copied whole, without rounding.
    if (s <= 0.0) {
        *this = a;
    } else if (s >= 1.0) {
        *this = b;
    } else {
        // The translation is blended apart from the linear part, so a centre that a and b both
        // keep may drift in between. It is also read before this object is written, so a or b may
        // be this object.
        const GVector3 translation = (1.0 - s) * a.t + s * b.t;
        Matrix3x3 r;
        r.Interpolate(s, a, b);
        *this = Matrix3x4(r, translation);
    }
}

void Matrix3x4::GetScaleXYZ(double& sx, double& sy, double& sz) const {
    const GVector3 scale = GetScaleXYZ();
    sx = scale.x, sy = scale.y, sz = scale.z;
}

Matrix3x4 Matrix3x4::Inverse() const {
    // From q = R p + t follows p = R' q - R' t, with R' the inverse of R.
    const Matrix3x3 inverse = Matrix3x3::Inverse();
    return Matrix3x4(inverse, -(inverse * t));
}

}  // namespace kyl::Math::Algebra
