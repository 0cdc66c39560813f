/*
 * Save calls NotBuiltYet at once; the cloud isn't written anywhere.
 */
#include "kyl/io/cloud/NSD.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::IO::Cloud {

NSD::ExitCodeSave NSD::Save(const SaveInput&) { NotBuiltYet("native file of a cloud"); }

}  // namespace kyl::IO::Cloud
