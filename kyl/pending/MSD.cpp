/*
 * Save ends in NotBuiltYet, so no mesh file is begun.
 */
#include "kyl/io/surface/MSD.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::IO::Surface {

MSD::ExitCodeSave MSD::Save(const SaveInput&) { NotBuiltYet("native file of a mesh"); }

}  // namespace kyl::IO::Surface
