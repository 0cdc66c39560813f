// Geometric routines that many older operations call by these names.
//
// "out" may be any of the points given.
#pragma once

#include "kyl/math/geometry/ContourProjection.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/RoundIntersection.h"
#include "kyl/math/Trigo.h"

namespace kyl::General::Util1 {

using Math::Distance::SquareDistLine3D;
using Math::Intersection::IntLine2D;
using Math::Intersection::IntLine3DPlanar;
using Math::Intersection::IntSphereLine;
using Math::Projection::ProjLineContour;
using Math::Projection::ProjLineEdge;
using Math::Trigo::FastACos;

struct CirclesMeet {
    enum : short {
        Nowhere = 0,
        InPoint = 1,      // which goes to both p1 and p2
        InTwoPoints = 2,  // p1 lies left of the way from c2 to c1, p2 right
        Everywhere = 3,
    };
};
// Where two circles meet, in x and y. p1 and p2 may be null.
short IntCircleCircle2D(const Math::Algebra::GPointDouble& c1, double r1, const Math::Algebra::GPointDouble& c2,
                        double r2, Math::Algebra::GPointDouble* p1, Math::Algebra::GPointDouble* p2);

// The point with the least sum of squared distances to n lines, whose directions have length 1. 1 found; 0 when all
// lines are parallel: out stays.
int IntLine3DBest(Math::Algebra::GPointDouble& out, const Math::Algebra::GPointDouble* points,
                  const Math::Algebra::GVector3* directions, int n);

// The nearest point on the side of the cylinder between c1 and c2, beyond its ends on the circle there. 1 for a point
// on the axis: out is its foot there, or beyond an end the centre of the circle.
int ProjPtCylinder(Math::Algebra::GPointDouble& out, const Math::Algebra::GPointDouble& c1,
                   const Math::Algebra::GPointDouble& c2, double r, const Math::Algebra::GPointDouble& p);

// Like ProjPtLine, but the foot is taken in x and y; its height is that of the line there. The direction's x and y have
// length 1 together.
double ProjPtLine2D(Math::Algebra::GPointDouble& out, const Math::Algebra::GPointDouble& p,
                    const Math::Algebra::GPointDouble& a, const Math::Algebra::GPointDouble& b, int mode);
double ProjPtLine2D(Math::Algebra::GPointDouble& out, const Math::Algebra::GPointDouble& p,
                    const Math::Algebra::GPointDouble& a, const Math::Algebra::GVector3& direction, int mode);

// The volume of a tetrahedron; negative when p3 lies on the side that the normal of the triangle p0 p1 p2 points to.
inline double VolumeTetra(const Math::Algebra::GPointDouble& p0, const Math::Algebra::GPointDouble& p1,
                          const Math::Algebra::GPointDouble& p2, const Math::Algebra::GPointDouble& p3) {
    return -Dot(p1 - p0, Cross(p2 - p0, p3 - p0)) / 6.0;
}

}  // namespace kyl::General::Util1
