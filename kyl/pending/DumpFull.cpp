// To be defined in kyl/io/DumpGeometry.cpp.
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::DebugTool {

using namespace Data;
using Name = const std::string&;

// The point, then the segment from it along its normal, under the name name_normal.
void DumpFull::SurfacePoint(Name, const Feature::FSurfacePoint&) {
    if (IsActivated()) NotBuiltYet("surface point");
}

}  // namespace kyl::DebugTool
