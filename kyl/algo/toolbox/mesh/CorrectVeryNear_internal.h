#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshToolbox::Details {

// Whether CorrectVeryNear, with a distance of 0, might change anything. Looks at every vertex, which takes far less
// time than making the search octree that the correction needs.
bool HasVertexToCorrect(const Mesh& mesh, const std::vector<Multiline>& lines);

}  // namespace kyl::Algo::MeshToolbox::Details
