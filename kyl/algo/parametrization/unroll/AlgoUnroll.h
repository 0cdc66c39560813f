// Unrolls a tunnel, a pipe or a tank around its axis, which may be bent.
//
//     const double radius = AlgoUnroll::GetGeneralRadius(&cloud, axis, nullptr);
//     const std::unique_ptr<GCloud> flat(AlgoUnroll::FlattenCylindricCloud(&cloud, &axis, radius, down, true,
//     nullptr));
//
// The axis runs along the middle of the object, and has two points or more. The seam direction, of any length, points
// from there to where the object is cut open; it shouldn't be parallel to the axis anywhere. In the image of a point,
//
//     x  is the length of the axis up to the foot of the point, from the start that ExtendAxis gives it
//     y  is the radius times the angle around the axis: 0 opposite the seam, from -pi to pi
//     z  is the distance from the axis less the radius; 0 without keepDeviation
//
// Raw pointers that are returned belong to the caller. Thermometers may be null. An exception, or a stop, is reported
// and gives null, 0 or an empty list, unless said otherwise. The object isn't changed, but may get its search octree:
// no other thread may use it meanwhile.
#pragma once

#include <memory>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data {
class GComp;
}

namespace AlgoUnroll {

using kyl::GCloud;
using kyl::GMultiLine;
using kyl::GPolyhedron;
using kyl::GVector3;
using kyl::Thermometer;

// ---- The axis (AxisTools.cpp)

// Adds points at both ends, straight on, until the object lies between them; also as seen along the reference
// direction. The object is the mesh, or with null the cloud.
void ExtendAxis(GMultiLine& axis, const GVector3& reference, const GPolyhedron* mesh, const GCloud* cloud);

// Of a mesh or a cloud, from one section across the middle of the axis; failing that, at one of its later points. A
// cloud counts up to one unit on either side of the plane, which is much for a bent pipe in metres: there the size that
// NeutralAxisAndHelpLine finds is better. 0 when there is nothing to measure.
double GetGeneralRadius(const kyl::Data::GComp* object, const GMultiLine& axis, Thermometer* progress);

// The seam: the axis, carried onto the object in the seam direction. Where a cloud has no points there, or a mesh no
// triangles, the line keeps their mean distance from the axis.
GMultiLine* GetProjectedAxisThroughCloud(const GCloud& cloud, const GMultiLine& axis, const GVector3& seamDirection,
                                         Thermometer* progress);
std::vector<std::unique_ptr<GMultiLine>> GetProjectedAxisThroughMesh(const GPolyhedron& mesh, const GMultiLine& axis,
                                                                     const GVector3& seamDirection,
                                                                     Thermometer* progress);

// ---- Opening (OpenPoly.cpp)

// A copy of the mesh, cut open below the axis, towards -z. Also gives the lines of the cut, and the direction in which
// it leaves the start of the axis. Null when there is nothing to cut: then the lines stay as they are, and the
// direction is -z. Critical exceptions, such as a stop, come through.
GPolyhedron* OpenPolyUnderAxis(const GPolyhedron& mesh, const GMultiLine& axis,
                               std::vector<std::unique_ptr<GMultiLine>>& cutLines, GVector3& seamDirection,
                               Thermometer* progress);

// ---- Unrolling (Flatten.cpp). Null also for an axis without length, and for a seam direction that is null or runs all
// along the axis.

// The points keep their order, values and extra data; normals and scanning directions aren't unrolled.
GCloud* FlattenCylindricCloud(const GCloud* cloud, const GMultiLine* axis, double radius, const GVector3& seamDirection,
                              bool keepDeviation, Thermometer* progress);

// Null for a radius of 0. The seam direction is first made perpendicular to the start of the axis. Where the axis both
// bends and climbs, the cut turns a little around it, and the edges of the image follow the cut beyond -pi and pi.
// Triangles that become flat, or cross others, are taken out. Projected textures become static ones.
GPolyhedron* FlattenCylindricPoly(const GPolyhedron& mesh, const GMultiLine& axis, double radius,
                                  const GVector3& seamDirection, bool keepDeviation, Thermometer* progress);

}  // namespace AlgoUnroll
