// The texts in brackets are to be written as they stand, then the numbers that follow them. To be defined in
// kyl/foundation/ArgumentContent.cpp.
#include "kyl/foundation/ArgumentContent.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::DebugTool {

template <>
void ArgumentContent(std::ostream&, const Scanner::Trajectory&) {
    NotBuiltYet("trace of a trajectory: (Trajectory::Pose)5 / (Trajectory::Duration)2.5");
}

}  // namespace kyl::DebugTool
