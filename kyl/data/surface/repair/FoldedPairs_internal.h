// Finds folds: neighbouring triangles that lie on each other.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// The table indices of neighbours that lie on each other, the lower one first, in ascending order: they face opposite
// ways, within a thousandth of a radian. Triangles without area are in no pair. Links run between triangles that are
// oriented alike. With marks, only those with a marked one.
std::vector<std::pair<std::uint32_t, std::uint32_t>> FindFoldedPairs(const MeshCore& mesh,
                                                                     const std::vector<char>& isMarked = {});
// The same of two neighbours by their normals, whatever the lengths of these.
bool LieOnEachOther(const GVector3& a, const GVector3& b);
// The same of two triangles with an edge in one place, though each may have its own vertices there, and face any way.
bool AreFolded(const Triangle& a, const Triangle& b);

}  // namespace kyl::Data::Surface::Details
