// A polyline through the vertices of the hole in order, given to the tool by the same name. To be defined in
// kyl/data/primitive/GContHole.cpp.
#include "kyl/data/primitive/GContHole.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Primitive {

void GContHole::Dump(DebugTool::DumpEmpty&, const std::string&, const PathMaker&) const {
    NotBuiltYet("dump of a hole contour");
}

}  // namespace kyl::Data::Primitive
