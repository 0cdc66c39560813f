#include "kyl/foundation/Dump.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::DebugTool {

using namespace Data;
using Collection::Span;
using Math::Algebra::GPointDouble;
using Name = const std::string&;

void DumpFull::Object(Name, const DumpableObject&) { NotBuiltYet("dump of an object"); }
void DumpFull::Feature(Name, const Feature::GFeature&) { NotBuiltYet("dump of a feature"); }
void DumpFull::ListOfFeatures(Name, Span<const Feature::GFeature* const>) { NotBuiltYet("dump of features"); }
void DumpFull::Point(Name, const GPointDouble&) { NotBuiltYet("dump of a point"); }
void DumpFull::Cloud(Name, Span<const GPointDouble>) { NotBuiltYet("dump of points"); }
void DumpFull::Cloud(Name, const Cloud::PointCloud&) { NotBuiltYet("dump of a cloud"); }
void DumpFull::Cloud(Name, const Cloud::GCloud&) { NotBuiltYet("dump of a cloud"); }
void DumpFull::Mesh(Name, const Surface::Mesh&) { NotBuiltYet("dump of a mesh"); }
void DumpFull::Mesh(Name, const Surface::GPolyhedron&) { NotBuiltYet("dump of a mesh"); }
void DumpFull::Multiline(Name, const GPointDouble&, const GPointDouble&) { NotBuiltYet("dump of a segment"); }
void DumpFull::Multiline(Name, const Line::GMultiLine&) { NotBuiltYet("dump of a polyline"); }
void DumpFull::Multiline(Name, const Line::Multiline&) { NotBuiltYet("dump of a polyline"); }
void DumpFull::ListOfMultilines(Name, const Collection::TableSimpleOf<const Line::GMultiLine>&) {
    NotBuiltYet("dump of polylines");
}
void DumpFull::ListOfMultilines(Name, Span<const Line::GMultiLine>) { NotBuiltYet("dump of polylines"); }
void DumpFull::ListOfMultilines(Name, Span<const Line::Multiline>) { NotBuiltYet("dump of polylines"); }
void DumpFull::SurfacePoint(Name, const Feature::FSurfacePoint&) { NotBuiltYet("dump of a surface point"); }

}  // namespace kyl::DebugTool
