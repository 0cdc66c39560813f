// The stripes of a scanned cloud.
//
//     StripeGroups groups;
//     ExtractStripes(cloud, groups);
//     for (const auto* group : groups)
//         for (const StripeData* stripe : *group) ...
#pragma once

#include "kyl/Fwd.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/scanner/sensor/StripeData.h"

namespace kyl::Scanner {

using StripeGroups = Collection::TableSimpleDOf<Collection::TableSimpleDOf<StripeData>>;

// Appends a group for each patch, up to that of the last stripe, and one at least. A stripe has its points in world
// coordinates, one run over all of them, and what the cloud knows of its scanner. Always true.
bool ExtractStripes(const PointCloud& cloud, StripeGroups& groups);

}  // namespace kyl::Scanner
