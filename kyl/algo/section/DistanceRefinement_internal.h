// For sections by round surfaces, which are iso-lines of a distance. A mesh has that at its vertices, and large
// triangles say little about it: a cylinder may pass through the middle of one that has all its corners outside.
#pragma once

#include "kyl/algo/section/GradientLines.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Section {

// The mesh itself; or, where the distance bends too much between the corners of triangles that the values may meet, a
// copy in which these are cut up. The surface is the same. The field is a distance from something, which is convex if
// that is, as an axis; if not, there is one value. A negative count of values stands for all.
Mesh RefineForDistance(const Mesh& mesh, const InterfaceForGradLines& distance, bool isConvex, const IsoValues& iso,
                       Thermometer* progress);

}  // namespace kyl::Algo::Section
