// Cuts a section down to what matters around its position. See DesignLine.h.
#pragma once

#include "kyl/algo/designline/DesignLine.h"

namespace kyl::Algo::DesignLine {

// Readies a section for measuring: clips it, gives it segments from about 0.001 to 0.5, and lets it turn anticlockwise
// around the position's direction. CuttingFailed as for ClipMultiLine; Failed when too little is left; Exception.
int ClipSection(GMultiLine& clipped, const GMultiLine& section, const KylDLSectionPosition& position, double radius);

// Keeps the stretch from the first vertex in the sphere to the last one, and prolongs it to the sphere at both ends.
// Nothing is cut from a line that has no vertex inside, or only the one at its end.
// CuttingFailed: it is closed and wholly inside, or its crossing with the sphere isn't found.
int ClipMultiLine(GMultiLine& line, const GPointDouble& centre, double radius);

// Whether the line, on its way past the point, turns anticlockwise around the normal or not at all.
bool CheckNormalDirection(const GPointDouble& point, const GVector3& normal, const GMultiLine& line);

// The length of the section between two points. The others, which may be null, receive their projections and the
// curvilinear coordinates of these, in the section's order. NotOnSection: a point is more than 0.01 away. Exception.
int ComputeArcInterval(const GMultiLine& section, const GPointDouble& a, const GPointDouble& b, double& length,
                       GPointDouble* first = nullptr, GPointDouble* second = nullptr, double* firstCoordinate = nullptr,
                       double* secondCoordinate = nullptr);

// A radius to clip with: five times that length, with its result.
int GetDefaultClippingWidth(const GMultiLine& section, const GPointDouble& a, const GPointDouble& b, double& width);

// Cuts a section at the nearest sharp vertex on either side of the centre, short of it by the margin. A vertex is sharp
// where the chords before and after it, over a length of 1 or a tenth of the section if that is less, meet at a cosine
// of at most maxCosine. Failed: the margin doesn't fit.
int FilterSharpSides(GMultiLine& filtered, const GMultiLine& section, const GPointDouble& centre, double maxCosine,
                     double margin);

}  // namespace kyl::Algo::DesignLine
