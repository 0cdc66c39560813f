// Lets polylines that follow one another, as sections do, run alike and start near each other.
#pragma once

#include <span>

#include "kyl/data/line/GMultiLine.h"

namespace kyl::Data::Line {

// Each from the second one on as by GMultiLine::AlignWithReference, with the one before.
void AlignInOrder(std::span<GMultiLine* const> lines);

}  // namespace kyl::Data::Line
