// Each becomes a handle, or several, and then goes the way of kyl/io/DumpGeometry.cpp.
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/platform/File.h"
#include "kyl/platform/TableSimple.h"

namespace kyl::DebugTool {

using namespace Data;
using Collection::Span;
using Math::Algebra::GPointDouble;
using Name = const std::string&;

// The point, then the segment from it along its normal, under the name name_normal.
void DumpFull::SurfacePoint(Name, const Feature::FSurfacePoint&) {
    if (IsActivated()) NotBuiltYet("surface point");
}

void DumpEmpty::_DumpCloudWithDirections(DumpEmpty& tool, Name, const Cloud::GCloud&, bool, bool) {
    if (tool.IsActivated()) NotBuiltYet("polylines along the directions of a cloud");
}

}  // namespace kyl::DebugTool
