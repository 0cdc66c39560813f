// MeshSmoothing as a step of longer work, which looks for harm done by flips and after what the mesh carries. With
// flips, a failure leaves the mesh half smoothed.
#pragma once

#include "kyl/algo/polish/smoothing/MeshSmoothing.h"

namespace kyl::Algo::Polish {

MeshSmoothing::ExitCode SmoothAsStep(const MeshSmoothing::Input& in, Data::Surface::Mesh& mesh);

}  // namespace kyl::Algo::Polish
