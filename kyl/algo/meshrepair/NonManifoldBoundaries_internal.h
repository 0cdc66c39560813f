// The holes that a mesh will have when some of its triangles are taken out.
#pragma once

#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshRepair::Details {

// The closed lines, through vertices, between the given triangles and the rest of the mesh. Where one runs into the
// border of the mesh, or into links that contradict each other, there is no line. Triangles that touch a line are no
// start for another one.
std::vector<Data::Line::Multiline> ExtractNonManifoldBoundaries(
    const std::vector<const Data::Primitive::Triangle*>& triangles);

bool IsTriangleDegenerated(const Data::Primitive::Triangle& t);  // two corners are the same vertex

}  // namespace kyl::Algo::MeshRepair::Details
