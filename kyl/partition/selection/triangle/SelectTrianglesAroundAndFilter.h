// Some of the triangles around one of a mesh.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Partition::Selection {

// Up to maxCount triangles (0 counts as 1), other than the given one, that meet the ball around its centroid and whose
// index the filter accepts: the first that are met, not the nearest. The filter is asked once about each. Nothing is
// found in a mesh without a search octree: it isn't built here. One search of a mesh at a time.
std::vector<const Triangle*> SelectTrianglesAroundAndFilter(const Mesh& mesh, std::uint32_t triangleIndex,
                                                            const std::function<bool(std::uint32_t)>& filter,
                                                            std::uint32_t maxCount, double radius);

}  // namespace kyl::Partition::Selection
