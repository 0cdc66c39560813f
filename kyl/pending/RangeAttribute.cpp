/*
 * Ends the writing and reading of patches, stripes and tiles, and of the attribute sets made for
 * them, in NotBuiltYet. The two methods of the set are templates, defined here and instantiated at
 * the end for these three types.
 */
#include "kyl/data/cloud/attribute/RangeAttribute.h"

#include "kyl/data/cloud/GCloudAttributeSet.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {
namespace Attribute {

int CloudPatch::SaveInExternalFile(IO::ReadWrite&) const { NotBuiltYet("writing a patch"); }
int CloudPatch::LoadFromExternalFile(IO::ReadWrite&) { NotBuiltYet("reading a patch"); }
int CloudStripe::SaveInExternalFile(IO::ReadWrite&) const { NotBuiltYet("writing a stripe"); }
int CloudStripe::LoadFromExternalFile(IO::ReadWrite&) { NotBuiltYet("reading a stripe"); }
int CloudTile::SaveInExternalFile(IO::ReadWrite&) const { NotBuiltYet("writing a tile"); }
int CloudTile::LoadFromExternalFile(IO::ReadWrite&) { NotBuiltYet("reading a tile"); }

}  // namespace Attribute

template <class T>
int GCloudAttributeSet<T>::SaveInExternalFile(IO::ReadWrite&, General::Thermometer*, char*) const {
    NotBuiltYet("writing range attributes");
}
template <class T>
int GCloudAttributeSet<T>::LoadFromExternalFile(IO::ReadWrite&, General::Thermometer*, char*) {
    NotBuiltYet("reading range attributes");
}
// The template bodies stand in this source, so other sources can link only to instantiations made
// here. A further attribute type needs its own KYL_INSTANTIATE line, or its users fail to link.
#define KYL_INSTANTIATE(T)                                                                                      \
    template int GCloudAttributeSet<T>::SaveInExternalFile(IO::ReadWrite&, General::Thermometer*, char*) const; \
    template int GCloudAttributeSet<T>::LoadFromExternalFile(IO::ReadWrite&, General::Thermometer*, char*);
// Expands to two explicit instantiations, SaveInExternalFile and LoadFromExternalFile of the set
// for CloudPatch.
KYL_INSTANTIATE(Attribute::CloudPatch)
KYL_INSTANTIATE(Attribute::CloudStripe)
KYL_INSTANTIATE(Attribute::CloudTile)
#undef KYL_INSTANTIATE

}  // namespace kyl::Data::Cloud
