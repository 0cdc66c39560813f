// Plain searches in a few points: the nearest one, and a short way through all.
//
// Without in3D, distances are taken in x and y alone.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::General::Util1 {

// The index of the first of the nearest points, and its squared distance. Without a point: 0, and the largest number of
// the points' type.
unsigned NearestPoint(const GPointSimple& point, const GPointSimple* const* points, unsigned count,
                      double& squareDistance, bool in3D);
unsigned NearestPoint(const GPointDouble& point, const GPointDouble* const* points, unsigned count,
                      double& squareDistance, bool in3D);

// Reorders the table so that the open polyline through its points gets shorter, until no single point can be moved and
// no inner stretch reversed with a gain: not always the shortest of all. At most 100 passes. Half a million points
// along a curve take a second or two when they come nearly in order. In disorder, the time grows with the square of
// their number: then chain them first, by CloudExtractChainMultiline.
void ShortestLength(Collection::TableSimpleOf<GPointDouble>& points, bool in3D);

// The same after a few changes to a path that was short: tries the points in these places, and those beside each move.
void ShortestLength(Collection::TableSimpleOf<GPointDouble>& points, bool in3D,
                    const std::vector<std::uint32_t>& changedPlaces);

}  // namespace kyl::General::Util1
