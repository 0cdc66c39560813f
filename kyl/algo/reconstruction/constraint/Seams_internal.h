// Seams: free edges that lie on each other. A line across one would get its vertex on one side only.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction {

// Welds the vertices of seams, and links the triangles there; unless more than two of them would meet in an edge.
// After a stop, nothing has changed.
void CloseSeams(Mesh& mesh, Thermometer* onlyForStop = nullptr);

// Links those that share their vertices already. Triangles that face opposite ways stay apart. The gauge may be null.
void LinkSeams(Mesh& mesh, Thermometer* progress);

}  // namespace kyl::Algo::Reconstruction
