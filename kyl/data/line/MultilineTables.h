// Between lists of polyline handles and tables of pointers to polylines. Both keep the order.
#pragma once

#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Line {

// The table borrows the polylines from the handles.
Collection::TableSimpleOf<GMultiLine> ToGMultiLineTable(const std::vector<Multiline>& lines);

// The handles take the polylines over, and the table is empty then.
std::vector<Multiline> ToMultilineVector(Collection::TableSimpleOf<GMultiLine>& table);

}  // namespace kyl::Data::Line
