#include "kyl/math/geometry/KylGeom.h"

#include "kyl/math/geometry/Circles.h"
#include "kyl/math/Matrix3x3.h"

using kyl::Math::Algebra::GPointDouble;
using kyl::Math::Algebra::GVector3;

double KylGeom::AspectRatioSq(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
    GPointDouble centre;
    double inside;
    if (kyl::Math::Extraction::CircleInscribed(centre, inside, a, b, c)) return 0.0;
    return kyl::Math::Extraction::Circle3Points3D(a, b, c) / inside;
}

void KylGeom::ComputeBallBoxInAxisFrame(GPointDouble& low, GPointDouble& high, const GVector3& axis,
                                        const GPointDouble& a, const GPointDouble& b) {
    kyl::Math::Algebra::Matrix3x3 frame;
    frame.InitLandmarkZ(axis);
    const GPointDouble centre = frame * ((a + b) / 2.0);
    const double radius = (b - a).Length() / 2.0;
    const GVector3 diagonal(radius, radius, radius);
    low = centre - diagonal;
    high = centre + diagonal;
}
