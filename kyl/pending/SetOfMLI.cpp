/*
 * Save ignores its input and goes straight to NotBuiltYet.
 */
#include "kyl/io/line/SetOfMLI.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::IO::Line {

SetOfMLI::ExitCodeSave SetOfMLI::Save(const SaveInput&) { NotBuiltYet("native file of polylines"); }

}  // namespace kyl::IO::Line
