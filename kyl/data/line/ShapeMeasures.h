// Measures of the shape of a polyline: its centres, how round it is, its plane, and which way it turns.
#pragma once

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::MultilineToolbox {

// The mean of the vertices, without the repeated one of a closed polyline; the origin without any.
GPointDouble ComputeInertiaCenter(const Multiline& line);

// The centre of mass of the polyline as a wire; without length, its first point. False when it is empty.
bool ExtractLinearCentroid(const Multiline& line, GPointDouble& centroid);

// 1 - V / D, for the changes of the distance to the mean point from one point to the next: their variance V, and the
// largest of them D. So it is at most 1, depends on the unit, and counts as round when it is above 0. -1 for a polyline
// that is open or lies on a line.
double ComputeCircularity(const Multiline& line);

// Whether both lie in one plane, by the rule of Multiline::IsPlanar. They also do when all points lie on a line.
bool AreCoplanar(const Multiline& a, const Multiline& b);

// Whether their border normals point to the same side. False when one has no length.
bool HaveSameOrientation(const Multiline& a, const Multiline& b);

namespace Details {

// The unit normal around which the polyline runs anticlockwise, seen from its inertia centre. One that encloses next to
// nothing from there is seen from its side instead, so that a straight line has a normal, and its reverse the opposite
// one. firstHalf: only as far as the middle one of the samples that ResampleCurve takes at this step, which gives a
// figure of eight the normal of its first loop. Null when there is none.
GVector3 ComputeBorderNormal(const Multiline& line, double step, bool firstHalf);

}  // namespace Details
}  // namespace kyl::Algo::MultilineToolbox
