// What a segment in which two triangles meet means for their meshes: do the surfaces cross there, or only touch?
//
// Whatever asks for a normal leaves a MeshMeshIntersectionTriangleExtraData on the triangle, for the caller to delete.
#pragma once

#include <array>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Intersection::Details {

using ContactSegment = std::array<GPointDouble, 2>;

enum class Contact {
    None = 0,             // the surfaces touch and part again, lie on each other, or another pair reports the crossing
    AlongTwoBorders = 1,  // free edges of both triangles
    AlongBorder = 2,      // a free edge of one
    Crossing = 3,
    UnsureOnFirst = 4,  // one of the above, but the segment's place on that triangle needed a finer tolerance
    UnsureOnSecond = 5,
};
// Lenient: surfaces that touch along an edge count as crossing. A link to a neighbour that doesn't lead back is
// cleared, and its edge taken for a free one.
Contact ClassifyContactSegment(Triangle& a, Triangle& b, const ContactSegment& segment, bool isLenient,
                               double accuracy = Math::Utility::s_AbsoluteAccuracy);

enum class Located { AtOnce = 0, InOneCorner = 1, AfterRetry = 2 };
// places: of the two ends, i + 1 at corner i, -(j + 1) on edge j, else 0. edgeCode: j + 1 when both lie on edge j,
// else 0. A tolerance of 0 stands for the square of the absolute accuracy.
Located LocateSegmentOnTriangle(const Triangle& t, const ContactSegment& segment, std::array<int, 2>& places,
                                int& edgeCode, double squareTolerance);

// On which side of t's plane a corner of u lies: 1 that of the normal, -1 the other, 0 when the two triangles stay
// within the accuracy of each other beside the segment.
int ComputeVertexSide(Triangle& t, const ContactSegment& segment, Triangle& u, int corner, double accuracy);

const GVector3& KeptNormal(Triangle& t);  // of length 1; null for a triangle without area

}  // namespace kyl::Algo::Intersection::Details
