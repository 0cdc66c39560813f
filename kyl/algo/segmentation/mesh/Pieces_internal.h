// How the explosions of a mesh make their pieces.
#pragma once

#include <optional>
#include <vector>

#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Segmentation::Details {

enum class PieceTextures { Drop, Keep };  // and with them the extra data of the triangles

// A new mesh for each list of triangle indices; an empty one for an empty list. Nothing when a piece can't be copied.
std::optional<std::vector<Mesh>> CopyPieces(const Mesh& mesh, const std::vector<std::vector<unsigned>>& lists,
                                            PieceTextures textures);

}  // namespace kyl::Algo::Segmentation::Details
