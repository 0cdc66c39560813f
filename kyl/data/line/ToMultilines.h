// From a table of polylines to the handles that algorithms take.
#pragma once

#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Conversion {

// A handle for each polyline, in the order of the table. They share the polylines and never delete them: those must
// outlive the handles and their copies.
std::vector<Multiline> ToMultilines(const Collection::TableSimpleOf<GMultiLine>& table);

}  // namespace kyl::Data::Conversion
