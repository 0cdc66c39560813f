// Triangles without area, for editors that must neither make them nor multiply them.
//
// A cap has a corner on its longest edge, as where a T-junction was closed. A needle has two corners in one place.
#pragma once

#include <limits>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// Up to this relative height a triangle has no area. Rounding lifts a point 1e-9 off its line in map coordinates, which
// is this much of an edge of a millimetre.
constexpr double FlatHeight = 1e-6;

// The height over the longest edge, divided by that edge: 0.87 at best; 0 also for a point.
double RelativeHeight(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c);
bool IsFlat(const Triangle& t, double flatHeight = FlatHeight);  // also with a corner that is no number

// A flip leads a marked line over the cap's corner. Those who know the line by its edges would lose it.
enum class MarkedLines { Follow, Keep };

// Gets rid of the caps among the triangles, and of those next to them, by flipping their longest edge: the surface
// stays the same, and so do marked lines. Only selected triangles take part. A cap on a free edge is deleted if that is
// allowed. Triangles that have changed are appended to the list, and deleted ones leave it. The surface moves by the
// height of a cap, which counts where the edge is long.
constexpr double AnyHeight = std::numeric_limits<double>::infinity();
void RemoveCaps(GPolyhedron& mesh, std::vector<Triangle*>& triangles, bool deleteOnFreeEdges,
                MarkedLines marked = MarkedLines::Follow, double mostHeight = AnyHeight);

}  // namespace kyl::Data::Surface::Details
