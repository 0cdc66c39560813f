// Lines projected on a flat convex contour, such as a triangle or the face of a cube.
//
// The contour is given by its corners, in any order around it; edge i runs from corner i to the next one. A place on it
// is told by a code: 0 inside, k + 1 at corner k, -(k + 1) on edge k between its ends.
// Mesh triangles: kyl/data/primitive/ContourProjection.h.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Projection {

// What the contour has of the projection of the segment from a to b; with "line", of the whole line through them.
// Without a direction the projection is square to the contour. Where such a line passes an edge at a slant, the contour
// is closest to it beside the crossing: that place is given then.
// 0 nothing; 1 one point; 2 a segment. Each of the following may be null.
//   out[2]         its ends, in the direction from a to b
//   codes[2]       where they lie; 0 without a result
//   parameters[2]  their places on the line: 0 at a, 1 at b; the largest double when there are none, as for a line
//                  along the direction
//   inner          a corner that the result passes between its ends; 0 also without one, -1 without a result
int ProjLineContour(std::span<const Algebra::GPointDouble> contour, const Algebra::GVector3* direction,
                    const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, bool line,
                    Algebra::GPointDouble* out, int* codes = nullptr, double* parameters = nullptr,
                    int* inner = nullptr);

// A part of an edge with the segment or line beside it: both ends in the direction from a to b, with the places of the
// line that are square to the edge there.
struct EdgePiece {
    std::array<Algebra::GPointDouble, 2> Ends;
    std::array<int, 2> Codes;
    std::array<double, 2> Parameters;
};
// The parts of the contour's edges that are closest to a segment, or line, running outside the contour (seen square to
// it): for each edge the part that has the line square beside it. Parts no longer than twice the absolute accuracy
// don't count.
std::vector<EdgePiece> ProjLineOnEdges(std::span<const Algebra::GPointDouble> contour, const Algebra::GPointDouble& a,
                                       const Algebra::GPointDouble& b, bool line);

// The same parts, gathered; the result is their number. Each of the following may be null.
//   out         replaced by the parts that hang together with the first one
//   codes       replaced by the codes along the chain that begins with the first part: a corner shared by two parts
//               stands once
//   parameters  appended: the first and the last place of that chain on the line
//   distance    the smallest squared distance between the segment, or line, and a part; unchanged without one
int ProjLineEdge(std::span<const Algebra::GPointDouble> contour, const Algebra::GPointDouble& a,
                 const Algebra::GPointDouble& b, bool line, Data::Line::Multiline* out, std::vector<int>* codes,
                 std::vector<double>* parameters, double* distance);

}  // namespace kyl::Math::Projection
