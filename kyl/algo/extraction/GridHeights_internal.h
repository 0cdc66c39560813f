// The heights of meshes over a grid, for callers that know the meshes' outline.
#pragma once

#include "kyl/algo/extraction/ExtractGridFromMeshes.h"

namespace kyl::Algo::Extraction::Details {

// As ExtractGridFromMeshes, but without the borders, whose outline mostly takes longer than all else.
Container::Result<ExtractGridFromMeshes::Output, ExtractGridFromMeshes::ExitCode> ExtractGridHeights(
    const ExtractGridFromMeshes::Input& iParam);

}  // namespace kyl::Algo::Extraction::Details
