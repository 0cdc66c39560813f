// To be defined in kyl/partition/PolylinePoints.cpp, from a clone of each polyline, which keeps the caller's as it is.
// In space: MultilineExt::RemoveNullSegments. From above: GMultiLine::FilterDirection_Private along z. Line is the
// caller's component, not the clone's.
#include "kyl/partition/PolylinePoints.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Partition::Segment {

std::vector<PolylinePoints> DistinctPoints(const std::vector<Data::Line::Multiline>&) {
    NotBuiltYet("points of polylines");
}
std::vector<PolylinePoints> DistinctPoints(const Data::Line::Multiline&) { NotBuiltYet("points of a polyline"); }
std::vector<PolylinePoints> DistinctPoints2D(const std::vector<Data::Line::Multiline>&) {
    NotBuiltYet("points of polylines, seen from above");
}

}  // namespace kyl::Partition::Segment
