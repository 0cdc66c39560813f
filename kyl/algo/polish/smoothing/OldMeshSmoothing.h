// The older smoothing of meshes: moves the selected vertices towards the middle of their neighbours.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::Polish {

// The factor, from 0 to 1, tells how far a vertex goes at once. Mode 1 moves freely, mode 2 along the normals and at
// most the given displacement. A flip budget of 0 or more also flips edges, for which the tolerance tells what is
// parallel; sharp ones stay, and in mode 2 so do those whose flip would move the surface farther than that. Edges at
// which triangles meet at an angle between the last two, in degrees, are split. Where triangles would come to cross or
// lie on each other, as in thin walls, vertices go less far or stay. Textures, colours and extra data stay in their
// places. 0 done; 1 an argument is out of range, and nothing was changed; 2 failed.
unsigned OldMeshSmoothing(Data::Surface::GPolyhedron& mesh, double factor, unsigned iterations, int mode,
                          double maximumDisplacement, int flipBudget, double parallelTolerance,
                          General::Thermometer* progress, double lowAngle, double highAngle);

}  // namespace kyl::Algo::Polish
