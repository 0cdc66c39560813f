// The plane that clips stripes, tiles and probed points.
#pragma once

#include "kyl/math/Matrix3x4.h"

namespace kyl::Scanner {

class ClippingPlane {
public:
    // The matrix, which may be null, leads from the frame of the points to that of the plane. The plane is brought to
    // the points, so that only those that stay have to be moved. A singular matrix keeps nothing.
    ClippingPlane(const Matrix3x4* matrix, const GVector3& direction, const GPointDouble& point) {
        const Matrix3x4 toPoints = matrix ? matrix->Inverse() : Matrix3x4();
        m_Normal = toPoints * direction;
        m_Height = Dot(m_Normal, GVector3(toPoints * point));
    }

    bool Keeps(const GPointDouble& p) const { return Dot(m_Normal, GVector3(p)) > m_Height; }

private:
    GVector3 m_Normal;
    double m_Height;
};

}  // namespace kyl::Scanner
