// OldMeshSmoothing as a step of longer work, which looks after what the mesh carries. Edges aren't split. Both give the
// codes of OldMeshSmoothing.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::Polish {

// For a caller that looks for crossings.
unsigned SmoothOldWay(Data::Surface::GPolyhedron& mesh, unsigned iterations, Thermometer* progress = nullptr);
unsigned SmoothAlongNormals(Data::Surface::GPolyhedron& mesh, unsigned iterations, double maximumDisplacement,
                            int flipBudget, Thermometer* progress);

}  // namespace kyl::Algo::Polish
