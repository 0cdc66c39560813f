// The intersection of two segments of the plane, for test programs that have no grid of segments.
#pragma once

#include "kyl/Fwd.h"

class KylSeg2DInternalTest {
public:
    // What KylSeg2D::Intersect gives for the segments from a0 to a1 and from b0 to b1. It writes up to two points.
    static unsigned int Intersect(const kyl::GPointDouble& a0, const kyl::GPointDouble& a1, const kyl::GPointDouble& b0,
                                  const kyl::GPointDouble& b1, kyl::GPointDouble* const intersections);
};
