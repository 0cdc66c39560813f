/*
 * Both the compaction and the test whether it is due end in NotBuiltYet; the integers behind the
 * two pointers stay unwritten.
 */
#include "kyl/data/cloud/GCloudSubset.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

void GCloudSubset::Compact() { NotBuiltYet("compaction of a subset"); }
bool GCloudSubset::ShoudBeCompacted(std::uint64_t*, std::int64_t*) const { NotBuiltYet("compaction of a subset"); }

}  // namespace kyl::Data::Cloud
