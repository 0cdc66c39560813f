// Gives parts of a mesh the surface back that they had before some work.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// For a mesh that was made from the former one by work that left some of its edges where they were, or only split them,
// such as sharp ones. What lies between these, and holds one of the given triangles, gets its former triangles back. So
// it fits what is beside it, and new vertices on the edges around it stay. False, and nothing has changed, where no
// such edges lie around a triangle, or where more than the share of either mesh would be exchanged.
//
// Values, textures and extra data come from the former mesh, but for those of the vertices on the edges around.
bool PutFormerBack(MeshCore& mesh, const MeshCore& former, const std::vector<std::uint32_t>& triangles,
                   double mostShare);

}  // namespace kyl::Algo::MeshHealing::Details
