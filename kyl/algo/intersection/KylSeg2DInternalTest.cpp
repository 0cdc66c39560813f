/*
 * Builds a KylSeg2D from each pair of end points and passes on what Intersect returns; the
 * caller's array needs room for two points.
 */
#include "kyl/algo/intersection/KylSeg2DInternalTest.h"

#include "kyl/partition/segment/KylSeg2D.h"

using kyl::GPointDouble;
using kyl::Partition::Segment::KylSeg2D;

unsigned int KylSeg2DInternalTest::Intersect(const GPointDouble& a0, const GPointDouble& a1, const GPointDouble& b0,
                                             const GPointDouble& b1, GPointDouble* const intersections) {
    KylSeg2D a(a0, a1), b(b0, b1);
    return a.Intersect(b, intersections);
}
