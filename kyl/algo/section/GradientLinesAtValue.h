// The iso-lines of one value of a field, through given triangles.
#pragma once

#include <vector>

#include "kyl/algo/section/ChainingMode.h"
#include "kyl/algo/section/InterfaceForGradLines.h"

namespace kyl::Algo::Section {

class ClosedPieces;

// A vertex whose value is nearer than this to an iso value lies on the line: the absolute accuracy, or that which is
// given if it is finer and not 0; and the square of the absolute one for a field with a period.
double SnappingTolerance(double accuracy, double period);

// Appends new polylines, which are the caller's, and returns their number.
//
// "values" holds the field by the TableIndex of vertices, and is read for the corners of the triangles only. These are
// those that the value may meet, each once and in the order of their TableIndex; the list is emptied. Polylines with
// fewer points than their minimum are dropped, before the others are chained. "accuracy" is that of the values at
// crossings, and the distance at which points become one. The period is 0 for a field without one.
//
// A vertex that only touches the value gives nothing, and an edge that lies on it is traced once; of a plateau at the
// value that is the rim. Lines end at free edges: on the solids, pieces of the mesh without such, all are closed, and
// an edge or a part of a rim that makes no ring gives nothing.
int GradientLinesAtValue(const InterfaceForGradLines& field, const double* values, double isoValue, int minClosed,
                         int minOpen, ChainingMode mode, double offset, std::vector<const Triangle*>& triangles,
                         std::vector<GMultiLine*>& output, double accuracy, double period, const ClosedPieces& solids);

// Where the field has the iso value on the edge from a to b, to the same bit in whichever order they are given. With a
// period, their values are within half of it from the iso value. False when there is no such place.
bool Gradient2Vrtx(const InterfaceForGradLines& field, double isoValue, const MeshVertex& a, double valueA,
                   const MeshVertex& b, double valueB, unsigned maxRefinements, double accuracy, double period,
                   GPointDouble& crossing);

}  // namespace kyl::Algo::Section
