// The vertices that give a polyline its shape, and the finite differences along it that find them.
//
// Indices are those of vertices: the repeated point of a closed polyline has none. Both searches tell whether the list
// holds two or more, and are false for fewer than two vertices.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::MultilineToolbox {

// Appends vertex 0, those where the value of the Laplacian has a local extreme, and the end of an open polyline.
bool ComputeCharacteristicPoints(const Multiline& line, std::vector<std::uint32_t>& indices);

// Replaces the list. A chord grows from vertex 0 until a vertex lies farther than maxSag from its line, or it has
// turned by more than a right angle. The farthest vertex and the chord's end are listed, and there the next chord
// starts. Vertex 0 and the end of an open polyline are always listed.
bool ComputeCharacteristicPoints(const Multiline& line, const double& maxSag, std::vector<std::uint32_t>& indices);

namespace Details {

// For each vertex, how fast the arc length grows with x, with y and with z, on the longer of its two segments. 0 for an
// axis along which that segment runs no farther than the absolute accuracy.
void ComputeGeodesicGradientsOnMultiline(const Multiline& line, std::vector<GVector3>& gradients, bool normalize);

// For each vertex and axis, the steeper of the two difference quotients of those gradients, towards the vertex before
// and the one after. The value is the sum of the three, before they are normalised.
void ComputeGeodesicLaplaciansOnMultiline(const Multiline& line, std::vector<GVector3>& laplacians,
                                          std::vector<double>& values, bool normalize);

// The largest distance from the line through two vertices to one between them, and the first vertex that has it.
// Indices go on round the polyline. 0 when the two are at one place; -1, and no vertex written, with none between them.
double ComputeMaxSagInArc(const Multiline& line, std::uint32_t first, std::uint32_t last, std::uint32_t& farthest);

}  // namespace Details
}  // namespace kyl::Algo::MultilineToolbox
