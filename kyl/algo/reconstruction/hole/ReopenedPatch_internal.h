// Second thoughts on a patch. Who cuts off the best ear, again and again, may end with a border that no further one
// fits. Then the patch is opened around it, and closed by the best of all triangulations, if any fits.
#pragma once

#include <optional>

#include "kyl/algo/reconstruction/hole/HolePatch_internal.h"

namespace kyl::Algo::Reconstruction::Details {

// What is left of the border is empty then, or else unchanged. The patch must have been made with StopIfIntersection,
// without new vertices. No inner edge is longer than the square root of the maximum.
bool CloseReopened(HolePatch& patch, KylContTriExtList& left, const std::optional<double>& squareMaximum);

}  // namespace kyl::Algo::Reconstruction::Details
