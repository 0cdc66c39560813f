/*
 * Projects a polyline onto one triangle segment by segment, by finding the chord that a segment
 * sweeps on the triangle and turning it into a polyline. ProjectMultilineOnTriangle collects what
 * ProjectionSegmentOnTriangle yields for each pair of neighbouring points.
 * ProjectionSegmentOnPlanes stands apart from that path: it moves both ends onto the unbounded
 * plane and clips them by depth.
 */
#include "kyl/algo/projection/ProjectMultilineOnTriangle.h"

#include "kyl/algo/projection/SweptSegment.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/geometry/Projection.h"

namespace kyl::Algo::Projection {

int Details::ProjectionSegmentOnPlanes(Triangle& triangle, const GPointDouble& a, const GPointDouble& b,
                                       const GVector3& direction, bool isSigned, GPointDouble& projectedA,
                                       GPointDouble& projectedB) {
    using Math::Projection::ProjPtPlane;
    const GVector3 normal = std::as_const(triangle).GetNormal(0);
    if (ProjPtPlane(projectedA, triangle.Corner(0), normal, a, direction) != 0 ||
        ProjPtPlane(projectedB, triangle.Corner(0), normal, b, direction) != 0) {
        return OnPlane::Parallel;
    }
    // A negative depth means that the plane lies behind that end. With mixed signs, the end behind
    // gives way to the point where the segment pierces the plane: depths of -1 and 3 give -1 / -4
    // = 0.25, a quarter of the way from a to b.
    const double depthA = Dot(projectedA - a, direction), depthB = Dot(projectedB - b, direction);
    if (!isSigned || (depthA >= 0.0 && depthB >= 0.0)) return OnPlane::Projected;
    if (depthA < 0.0 && depthB < 0.0) return OnPlane::Behind;
    (depthA < 0.0 ? projectedA : projectedB) = a + depthA / (depthA - depthB) * (b - a);
    return OnPlane::Projected;
}

bool Details::ProjectionSegmentOnTriangle(Triangle& triangle, const GPointDouble& a, const GPointDouble& b,
                                          const GVector3& direction, bool isSigned, bool storeLocation,
                                          GMultiLine& piece) {
    if (const std::optional<Chord> chord = SweptSegment(a, b, direction).ChordOn(triangle, isSigned)) {
        piece = chord->ToPiece(storeLocation);
        // A chord that doesn't give both points falls through to the clearing below, so no single
        // point is left in the piece.
        if (piece.GetPointCount() == 2) return true;
    }
    piece.Clear();
    return false;
}

bool ProjectMultilineOnTriangle(Triangle& triangle, const Multiline& line, const GVector3& direction, bool isSigned,
                                bool storeLocation, std::vector<Multiline>& pieces) {
    for (unsigned i = 1; i < line.GetPointCount(); ++i) {
        GMultiLine piece;
        if (Details::ProjectionSegmentOnTriangle(triangle, line[i - 1], line[i], direction, isSigned, storeLocation,
                                                 piece)) {
            pieces.emplace_back(std::move(piece));
        }
    }
    return !pieces.empty();
}

}  // namespace kyl::Algo::Projection
