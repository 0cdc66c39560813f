// Two lines that run side by side, and the shortest rungs between them.
#pragma once

#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Deformation {

struct Rung {
    unsigned OnFirst = 0, OnSecond = 0;  // indices of points
};

// Leads from the starts of both lines to their ends, over every point of either. The lines run alike, as
// GMultiLine::Orient leaves them. Between two rings the rungs may start anywhere, and the last is the first again.
std::vector<Rung> PairFacingPoints(const Multiline& first, const Multiline& second);

// The band of triangles over these rungs, which faces either way. Empty when no area lies between the lines.
Mesh StripBetween(const Multiline& first, const Multiline& second);

}  // namespace kyl::Algo::Deformation
