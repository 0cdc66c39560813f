// Undoes cuts that turned out to be needless.
#pragma once

#include <vector>

#include "kyl/data/surface/boolean/arrangement/Cells_internal.h"

namespace kyl::Data::Surface::Details {

// The outer facets, with as few pieces as it takes for each triangle. First come those that are whole.
std::vector<Facet> Merge(const std::vector<Facet>& facets, const Edges& edges, const std::vector<bool>& isOuter,
                         const GridSurface& solids);

}  // namespace kyl::Data::Surface::Details
