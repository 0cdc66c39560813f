// MeshSmoothing as a step of longer work, which looks after what the mesh carries.
#pragma once

#include "kyl/algo/polish/smoothing/MeshSmoothing.h"

namespace kyl::Algo::Polish {

MeshSmoothing::ExitCode SmoothAsStep(const MeshSmoothing::Input& in, Data::Surface::Mesh& mesh);

}  // namespace kyl::Algo::Polish
