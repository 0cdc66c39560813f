// Links between the segments of a chain.
#pragma once

#include "kyl/partition/segment/KylSeg2D.h"

namespace kyl::Partition::Segment {

// Links the end of a segment and the start of the next one, both ways.
inline void LinkToNext(KylSeg2D& segment, KylSeg2D& next) { segment.LinkAdd(1, &next, 0, /*bothWays=*/1); }

}  // namespace kyl::Partition::Segment
