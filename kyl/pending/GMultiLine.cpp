#include "kyl/data/line/GMultiLine.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Line {

int GMultiLine::IsSelected(Selection::GCompSelRect&) { NotBuiltYet("selection of a polyline"); }
int GMultiLine::IsSelected(Selection::GCompSel&) { NotBuiltYet("pick of a polyline"); }
std::unique_ptr<GMultiLine::SegmentTable> GMultiLine::GetSelectedSegments_Private(const MultiLineList&,
                                                                                  const GPointDouble&, const GVector3&,
                                                                                  double, MultiLineList*) {
    NotBuiltYet("segments of polylines near a ray");
}
std::unique_ptr<GMultiLine::SegmentTable> GMultiLine::GetSelectedSegments_Private(const GPointDouble&, const GVector3&,
                                                                                  double) {
    NotBuiltYet("segments of polylines near a ray");
}

int GMultiLine::DeletePointFarAway_Private(MultiLineTable&, const GPointDouble&, double) {
    NotBuiltYet("parts of polylines near a point");
}

std::unique_ptr<GMultiLine> GMultiLine::GetProjectedMultiline_Private(const GMultiLine&) const {
    NotBuiltYet("polyline laid onto another");
}
void GMultiLine::AlignWithReference(GMultiLine&, const GMultiLine&) { NotBuiltYet("polyline run like another"); }
int GMultiLine::IsPointInSegmentArc(const GPointDouble&, unsigned) const { NotBuiltYet("arc over a segment"); }
short GMultiLine::Orient(GMultiLine&, GMultiLine&, SegmentDirections*, SegmentDirections*, bool*) {
    NotBuiltYet("orientation of two polylines");
}

void GMultiLine::JoinAtEnds(std::unique_ptr<GMultiLine>, int, double, const GVector3*, const std::vector<Triangle*>*) {
    NotBuiltYet("joined polylines");
}
double GMultiLine::ChainByClosestEnds(std::vector<std::unique_ptr<GMultiLine>>&, short, double, const GVector3*,
                                      const std::vector<Triangle*>*) {
    NotBuiltYet("chained polylines");
}

short GMultiLine::ContoursFromLines_Private(const MultiLineList&, MultiLineTable&, CycleTable*,
                                            Collection::TableSimpleOf<MultiLineList>*, GPolyhedron*, double,
                                            Thermometer*, int, std::vector<Node>*) {
    NotBuiltYet("contours from lines");
}

short GMultiLine::ProjectOnPoly_Private(const GPolyhedron&, const GVector3*, MultiLineTable&, short, MultiLineTable*,
                                        GCloud*, Thermometer*) const {
    NotBuiltYet("polyline projected on a mesh");
}
short GMultiLine::ProjectOnPolyBySections_Private(const GPolyhedron&, const GVector3&, MultiLineTable&, short,
                                                  MultiLineTable*, GCloud*) const {
    NotBuiltYet("polyline projected on a mesh by sections");
}

}  // namespace kyl::Data::Line
