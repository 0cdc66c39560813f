/*
 * Save calls NotBuiltYet before it touches its input, so nothing is written.
 */
#include "kyl/io/feature/FSD.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::IO::Feature {

FSD::ExitCodeSave FSD::Save(const SaveInput&) { NotBuiltYet("native file of features"); }

}  // namespace kyl::IO::Feature
