// Triangles that are there more than once.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"

namespace kyl::Data::Surface::Details {

struct RepeatedTriangle {
    std::uint32_t Index, First;  // its own, and that of the first one with the same corners in the same order
};

// Where two solids stand wall to wall and one is inside out, the wall is there twice the same way round. Without the
// copy one of them would be open.
enum class CommonWalls { Stay, Go };

std::vector<RepeatedTriangle> FindRepeatedTriangles(const MeshShape& shape, CommonWalls walls = CommonWalls::Stay);

// Takes them out. The first ones get their neighbours. Whether there were any.
bool RemoveRepeatedTriangles(MeshCore& mesh, CommonWalls walls = CommonWalls::Stay);

}  // namespace kyl::Data::Surface::Details
