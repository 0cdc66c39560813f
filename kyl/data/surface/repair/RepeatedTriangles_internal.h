// Triangles that are there more than once.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/MeshCore.h"

namespace kyl::Data::Surface::Details {

struct MeshShape;

// Where two solids stand wall to wall and one is inside out, the wall is there twice the same way round. Without the
// copy one of them would be open. The same holds for a copy that has a back: the two are a closed leaf, unless the
// caller takes backs away later on. Where walls go, such a leaf goes whole. With Stay, backs on a surface that goes on
// around them go, too.
enum class CommonWalls { Stay, StayWithoutBacks, Go };

struct RepeatedTriangle {
    // Its own, and that of the first one with the same corners in the same order; for a back, of the first one that
    // faces the other way.
    std::uint32_t Index, First;
};
std::vector<RepeatedTriangle> FindRepeatedTriangles(const MeshShape& shape, CommonWalls walls = CommonWalls::Stay);

// Of triangles with the same corners, the one that stays gets the neighbours of the others. Whether any went.
bool RemoveRepeatedTriangles(MeshCore& mesh, CommonWalls walls = CommonWalls::Stay);

}  // namespace kyl::Data::Surface::Details
